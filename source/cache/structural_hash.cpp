/*
 * Turns a function into a pair of 64-bit hashes that do not depend on how the module numbers
 * things. `hashFunctionStructure` first lets `enterPlaces` note where each node and block stands,
 * then `hashNode` mixes those positions in place of ids, and symbols by name or contents.
 * `symbolHash`, `hashSymbol` and `hashGlobal` call each other to follow relocations through data.
 * The context keeps symbol and signature hashes from one function to the next and does not notice
 * later changes to the module, so what was hashed once must stay as it is.
 */
#include "cache/structural_hash.h"

#include <array>

#include "lir/low_ir_builder.h"

namespace rung {
namespace {

// Whatever shapes the code of a function has to be hashed. The bindings below name every field of
// their structs, so that a new one does not compile until somebody has thought about it here.

constexpr int64_t none = -1;

/// Several small numbers in one.
constexpr uint64_t packed(uint64_t high, uint64_t low) { return high << 32 | uint32_t(low); }

// A missing signature counts as -1, which cannot be taken for the length that a present one starts
// with.
void hashSignature(const LowIrModule& module, StructuralHasher& hasher, Id<LirSignature> id) {
  if (!id) return mixValue(hasher, none);
  const auto& [inMemory, pieceTypes, pieceOffsets, resultClass] = module.signatures[id];
  hashBytesInto(hasher, inMemory);
  mixValue(hasher, int64_t(pieceTypes.size()));
  for (LirValueType type : pieceTypes) mixValue(hasher, int64_t(type));
  for (int64_t offset : pieceOffsets) mixValue(hasher, offset);
  mixValue(hasher, int64_t(resultClass));
}

// Covers what a caller has to know about a function. The link name is left to the two callers,
// which mix it in first, and of the blocks it only counts whether there are any.
void hashFunctionSignature(const LowIrModule& module, StructuralHasher& hasher,
                           Id<LirFunction> id) {
  [[maybe_unused]] const auto& [linkName, text, parameterTypes, resultType, blocks, symbol,
                                location, keep, keepInUnit, isRare, convention, signature] =
      module.functions[id];
  mixValue(hasher, int64_t(parameterTypes.size()));
  for (LirValueType type : parameterTypes) mixValue(hasher, int64_t(type));
  mixValue(hasher, int64_t(resultType));
  mixValue(hasher, int64_t(convention));
  // One bit for each fact: a rare function with a body that is marked `keep` gives 1 + 4 + 16 =
  // 21. Gaining or losing a body therefore changes the hash of the callers, too.
  mixValue(hasher, int64_t(keep) | int64_t(keepInUnit) << 1 | int64_t(!blocks.empty()) << 2 |
                       int64_t(module.noStackCheck.contains(id)) << 3 | int64_t(isRare) << 4);
  hashSignature(module, hasher, signature);
}

void hashGlobal(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  const LirSymbol& symbol = context.module.symbols[id];
  // Contents count when the data is internal or `hashesAllData` is set, unless the data lives
  // elsewhere or is just being hashed. Internal data counted this way leaves its name out, so a
  // renamed piece keeps its hash. Where a cycle leads back to the data, its name, `readOnly` and
  // alignment stand for it.
  bool isWhole = (symbol.linkage == LirLinkage::Internal || context.hashesAllData) &&
                 symbol.row >= 0 && !context.symbols[size_t(id.index)].isInProgress;
  if (symbol.linkage != LirLinkage::Internal || !isWhole) hashStringInto(hasher, symbol.name);
  if (symbol.row < 0) return;
  [[maybe_unused]] const auto& [name, bytes, zeroFill, alignment, readOnly, ownSymbol,
                                relocations] = context.module.globals[{symbol.row}];
  mixValue(hasher, int64_t(readOnly));
  mixValue(hasher, alignment);
  if (!isWhole) return;
  // Has to be set before the relocations are followed: data that points to itself, directly or
  // through other data, would otherwise recurse without end.
  context.symbols[size_t(id.index)].isInProgress = true;
  hashBytesInto(hasher, bytes);
  mixValue(hasher, zeroFill);
  mixValue(hasher, int64_t(relocations.size()));
  for (const LirRelocation& relocation : relocations) {
    mixValue(hasher, relocation.offset);
    mixValue(hasher, relocation.addend);
    hashSymbolInto(context, hasher, relocation.target);
  }
  const Text* text = context.module.stringObjects.find(id);
  // Whether there is a text counts separately, so that no text and an empty one differ.
  mixValue(hasher, text != nullptr);
  if (text != nullptr) hashStringInto(hasher, *text);
  context.symbols[size_t(id.index)].isInProgress = false;
}

void hashSymbol(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  const LowIrModule& module = context.module;
  const LirSymbol& symbol = module.symbols[id];
  mixValue(hasher, int64_t(symbol.kind));
  mixValue(hasher, int64_t(symbol.linkage));
  switch (symbol.kind) {
    case LirSymbolKind::Function:
      // The body of a called function does not count, so changing it leaves the hash of its
      // callers alone.
      hashStringInto(hasher, module.functions[{symbol.row}].linkName);
      return hashFunctionSignature(module, hasher, {symbol.row});
    case LirSymbolKind::Global: return hashGlobal(context, hasher, id);
    case LirSymbolKind::External: {
      [[maybe_unused]] const auto& [library, name, linkName, ownSymbol, weak, importIndex, glue,
                                    maySuspend] = module.externals[{symbol.row}];
      // Each string is mixed with its length, so characters that move from one name to the next
      // change the hash.
      for (Text text : {symbol.name, library, name, linkName, glue}) hashStringInto(hasher, text);
      mixValue(hasher, int64_t(weak) | int64_t(maySuspend) << 1);
      return mixValue(hasher, importIndex);
    }
    case LirSymbolKind::Library: return hashStringInto(hasher, symbol.name);
  }
}

/// Where the node or block stands in the function. False when it belongs to another one.
bool findPlace(const std::vector<int32_t>& places, int32_t firstPlace, int32_t index,
               int32_t& position) {
  if (index < 0) {
    position = none;
    return true;
  }
  // Places below `firstPlace` were given out for an earlier function, and 0 was never given out.
  // With `firstPlace` 11, a stored 13 gives position 2, and a stored 7 makes this fail.
  if (size_t(index) >= places.size() || places[size_t(index)] < firstPlace) return false;
  position = places[size_t(index)] - firstPlace;
  return true;
}

/// Signatures are few, and calls many.
uint64_t signatureHash(StructuralHashContext& context, Id<LirSignature> id) {
  if (!id) return 0;
  if (size_t(id.index) >= context.signatures.size()) {
    context.signatures.resize(size_t(context.module.signatures.size()));
  }
  std::optional<uint64_t>& known = context.signatures[size_t(id.index)];
  if (!known) {
    StructuralHasher hasher;
    hashSignature(context.module, hasher, id);
    known = hasher.key;
  }
  return *known;
}

StructuralHasher symbolHash(StructuralHashContext& context, Id<LirSymbol> id) {
  if (size_t(id.index) >= context.symbols.size()) {
    context.symbols.resize(size_t(context.module.symbols.size()));
  }
  if (!context.symbols[size_t(id.index)].isKnown) {
    StructuralHasher own;
    // For data that points to itself, the outer call sets `isInProgress`, and its relocation asks
    // for the same symbol again. That inner call finds the mark still set and returns its hash
    // without keeping it; the outer one has cleared the mark by the time it gets here and stores
    // the full hash.
    hashSymbol(context, own, id);
    // What leads back to data that is being hashed has another hash when it is asked for alone.
    if (context.symbols[size_t(id.index)].isInProgress) return own;
    context.symbols[size_t(id.index)].hash = own;
    context.symbols[size_t(id.index)].isKnown = true;
  }
  return context.symbols[size_t(id.index)].hash;
}

/// 0 for a symbol that others can see, too.
int32_t symbolNumber(StructuralHashContext& context, Id<LirSymbol> id) {
  if (context.module.symbols[id].linkage != LirLinkage::Internal) return 0;
  if (size_t(id.index) >= context.symbolNumbers.size()) {
    context.symbolNumbers.resize(size_t(context.module.symbols.size()));
  }
  int32_t& number = context.symbolNumbers[size_t(id.index)];
  // Numbers go out in the order of first use, and one below `firstNumber` is out of date, as is
  // the 0 of a fresh row. With `firstNumber` 5 and `nextNumber` 7, a symbol that still has number
  // 2 gets 7 and counts as 3.
  if (number < context.firstNumber) number = context.nextNumber++;
  return number - context.firstNumber + 1;
}

/// Mixes all words in one step. The products need not wait for each other, and their sum is as wide
/// as both parts of the hash.
void mixWords(StructuralHasher& hasher, const std::array<uint64_t, 8>& words) {
  using Wide = unsigned __int128;
  // Without salts a zero word would make its product zero and hide whatever its partner holds.
  constexpr std::array<uint64_t, 8> salts{
      0xa4093822299f31d1, 0x082efa98ec4e6c89, 0x452821e638d01377, 0xbe5466cf34e90c6d,
      0xc0ac29b7c97c50dd, 0x3f84d5b5b5470917, 0x9216d5d98979fb1b, 0xd1310ba698dfb5ad};
  Wide sum = 0;
  for (size_t i = 0; i < words.size(); i += 2) {
    // The first factor is widened before the multiplication; otherwise the upper 64 bits, which
    // feed `check`, would be lost. The sum may wrap around.
    sum += Wide(words[i] + salts[i]) * (words[i + 1] + salts[i + 1]);
  }
  mixParts(hasher, uint64_t(sum), uint64_t(sum >> 64));
}

bool hashNode(StructuralHashContext& context, StructuralHasher& hasher, const LirNode& node) {
  const LowIrModule& module = context.module;
  auto nodePlace = [&](Id<LirNode> id, int32_t& position) {
    return findPlace(context.nodes, context.firstPlace, id.index, position);
  };
  auto blockPlace = [&](Id<LirBlock> id, int32_t& position) {
    return findPlace(context.blocks, context.firstPlace, id.index, position);
  };
  [[maybe_unused]] const auto& [kind, type, maySuspend, isSlowPath, code, a, b, c, symbol,
                                immediate, target, falseTarget, operands, blocks, location] = node;
  int32_t places[5];
  if (!nodePlace(a, places[0]) || !nodePlace(b, places[1]) || !nodePlace(c, places[2]) ||
      !blockPlace(target, places[3]) || !blockPlace(falseTarget, places[4])) {
    return false;
  }
  StructuralHasher named = symbol ? symbolHash(context, symbol) : StructuralHasher{};
  int32_t number = symbol ? symbolNumber(context, symbol) : -1;
  // A call counts by the hash of its signature instead of by `immediate`, since the id of a
  // signature depends on what else the module holds.
  uint64_t value =
      isCall(kind) ? signatureHash(context, lirCallSignature(node)) : uint64_t(immediate);
  // The shifts leave eight bits each for `kind` and `type`. In `packed` a missing place, -1, fills
  // its half with ones: places 3 and -1 give 0x00000003ffffffff. The node's `location` is left
  // out, so it does not affect the hash.
  mixWords(hasher, {packed(uint64_t(kind) | uint64_t(type) << 8 | uint64_t(maySuspend) << 16 |
                               uint64_t(isSlowPath) << 17,
                           uint64_t(code)),
                    packed(uint64_t(places[0]), uint64_t(places[1])),
                    packed(uint64_t(places[2]), uint64_t(operands.count)),
                    packed(uint64_t(places[3]), uint64_t(places[4])), value,
                    packed(uint64_t(blocks.count), uint64_t(number)), named.key, named.check});
  // The lengths of both lists are already in the words above, so operands cannot pass for blocks.
  for (Id<LirNode> operand : module.operandPool[operands]) {
    int32_t position;
    if (!nodePlace(operand, position)) return false;
    mixValue(hasher, position);
  }
  for (Id<LirBlock> block : module.blockPool[blocks]) {
    int32_t position;
    if (!blockPlace(block, position)) return false;
    mixValue(hasher, position);
  }
  return true;
}

void enterPlaces(StructuralHashContext& context, Id<LirFunction> function) {
  const LowIrModule& module = context.module;
  if (context.nodes.empty()) context.nodes.reserve(size_t(module.nodes.size()) * 2);
  // Starts over long before the places could overflow. Clearing both lists makes the resize below
  // fill them with 0, which is less than the new `firstPlace` of 1.
  if (context.endPlace > INT32_MAX / 2) {
    context.nodes.clear();
    context.blocks.clear();
    context.endPlace = 1;
  }
  context.nodes.resize(std::max(context.nodes.size(), size_t(module.nodes.size())));
  context.blocks.resize(std::max(context.blocks.size(), size_t(module.blocks.size())));
  // Starting where the last function ended makes its entries invalid without touching them. A
  // function with 3 blocks and 10 nodes that starts at 1 uses 1 to 3 and 1 to 10, and the next one
  // starts at 11.
  context.firstPlace = context.endPlace;
  int32_t nextBlock = context.firstPlace;
  int32_t nextNode = context.firstPlace;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    context.blocks[size_t(block.index)] = nextBlock++;
    for (Id<LirNode> node : module.blocks[block].nodes) {
      context.nodes[size_t(node.index)] = nextNode++;
    }
  }
  context.endPlace = std::max(nextBlock, nextNode);
}

}  // namespace

void hashBytesInto(StructuralHasher& hasher, std::span<const uint8_t> bytes) {
  mixValue(hasher, int64_t(bytes.size()));
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    mixValue(hasher, int64_t(__builtin_bswap64(readRecord<uint64_t>(bytes, 0))));
  }
  if (bytes.empty()) return;
  // One to seven bytes are left. {5} and {0, 5} both give 5 here, and the length mixed in at the
  // start tells them apart.
  uint64_t last = 0;
  for (uint8_t byte : bytes) last = last << 8 | byte;
  mixValue(hasher, int64_t(last));
}

void hashModuleSettings(const LowIrModule& module, StructuralHasher& hasher) {
  // Tables, settings, functions that generated code relies on, and where builders append.
  [[maybe_unused]] const auto& [nodes, nodeScopes, operandPool, blockPool, blocks, locationRecords,
                                signatures, functions, globals, externals, symbols, symbolOfName,
                                stringObjects, libraries, exports, namePairs, fixedDataExports,
                                dispatches, dispatchTables, compactCalls, compactCallTarget,
                                isCalledAtEnd, stackChecks, noStackCheck, threadBlock, usesThreads,
                                mainThreadBlock, threadLookup, platformThreadPointer,
                                x64PlatformThreadPointer, threadEntryFunction, fiberMainFunction,
                                segmentAllocFunction, stackOverflowFunction, cloneStartRoutine,
                                threadTrampoline, fiberSwitchRoutine, fiberEntryRoutine,
                                growthRoutine, growthReturnRoutine, toSystemStackRoutine,
                                fromSystemStackRoutine, suspendFunction, unwindBlock,
                                unwindPushFunction, unwindPopFunction, unwindPeekFunction,
                                currentFunction, currentBlock] = module;
  for (bool flag : {compactCalls, isCalledAtEnd, stackChecks, usesThreads, platformThreadPointer,
                    x64PlatformThreadPointer, fixedDataExports}) {
    mixValue(hasher, flag);
  }
  // Symbols and functions count by name, because their ids may differ between builds. One that is
  // not set still mixes an empty string, so the later ones keep their position.
  for (Id<LirSymbol> symbol : {threadBlock, mainThreadBlock, threadLookup, unwindBlock}) {
    hashStringInto(hasher, symbol ? symbols[symbol].name.view() : "");
  }
  for (Id<LirFunction> function :
       {compactCallTarget, threadEntryFunction, fiberMainFunction, segmentAllocFunction,
        stackOverflowFunction, cloneStartRoutine, threadTrampoline, fiberSwitchRoutine,
        fiberEntryRoutine, growthRoutine, growthReturnRoutine, toSystemStackRoutine,
        fromSystemStackRoutine, suspendFunction, unwindPushFunction, unwindPopFunction,
        unwindPeekFunction}) {
    hashStringInto(hasher, function ? functions[function].linkName.view() : "");
  }
}

void hashSymbolInto(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  mixHash(hasher, symbolHash(context, id));
}

bool hashFunctionStructure(StructuralHashContext& context, StructuralHasher& hasher,
                           Id<LirFunction> id) {
  const LowIrModule& module = context.module;
  const LirFunction& function = module.functions[id];
  // Must come before the first `hashNode`, which looks up every reference among these places.
  enterPlaces(context, id);
  hashStringInto(hasher, function.linkName);
  hashFunctionSignature(module, hasher, id);
  mixValue(hasher, int64_t(function.blocks.size()));
  for (Id<LirBlock> block : function.blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    // The number of nodes marks where a block ends: the same nodes divided differently among the
    // blocks give another hash.
    mixValue(hasher, int64_t(nodes.size()));
    for (Id<LirNode> node : nodes) {
      if (!hashNode(context, hasher, module.nodes[node])) return false;
    }
  }
  return true;
}

// This is the order in which `enterPlaces` counts, so the element at index i is the node that was
// hashed with position i.
std::vector<Id<LirNode>> functionNodeIds(const LowIrModule& module, Id<LirFunction> function) {
  std::vector<Id<LirNode>> ids;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    ids.insert(ids.end(), nodes.begin(), nodes.end());
  }
  return ids;
}

}  // namespace rung
