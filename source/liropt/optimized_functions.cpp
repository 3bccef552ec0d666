#include "liropt/optimized_functions.h"

#include <array>
#include <bit>

#include "liropt/module_passes.h"
#include "support/packed_writer.h"

namespace rung {
namespace {

constexpr std::string_view formatText = "optimised functions 1";

// The bindings below name every field, so that a new one does not compile until it is hashed, too.

StructuralHasher hashOptimizer(const LirOptimizer& optimizer) {
  StructuralHasher hasher;
  hashStringInto(hasher, formatText);
  // Everything from the current function on is work space. Only passes over the whole module ask
  // for `calledLater`.
  [[maybe_unused]] const auto& [module, options, allFacts, known, calledLater, function,
                                countsRounds, copiesLast, graph, blockPosition, replacement, mark,
                                lastMark, functionNodes, newConstants, privateSlots, passCount,
                                places] = optimizer;
  const auto& [rotateLoops, makeSwitches, keepLoopHeaders, groupsValues, thresholds, verifyPasses,
               lastPass] = options;
  for (bool flag : {rotateLoops, makeSwitches, keepLoopHeaders, groupsValues, verifyPasses}) {
    mixValue(hasher, flag);
  }
  mixValue(hasher, lastPass);
  const auto& [any, loop, leafLoop, leaf] = thresholds;
  for (int64_t threshold : {any, loop, leafLoop, leaf}) mixValue(hasher, threshold);
  constexpr size_t functionCount = sizeof(KnownFunctions) / sizeof(Id<LirFunction>);
  for (Id<LirFunction> id : std::bit_cast<std::array<Id<LirFunction>, functionCount>>(known)) {
    hashStringInto(hasher, id ? module.functions[id].linkName.view() : "");
  }
  hashModuleSettings(module, hasher);
  return hasher;
}

void hashFacts(const OptimizedFunctions& functions, StructuralHasher& hasher, Id<LirFunction> id) {
  const LirOptimizer& optimizer = functions.optimizer;
  const auto& [cost, callSites, isLeaf, isQuick, readsText, mayFail, isPure, returnsFlag, writes,
               noReturn, addressTaken, isOpaque, isInCircle, makesObject, pushedBytes, changesMap,
               givesEntry, role, countedType, parameters, returnedParameter] = optimizer.facts[id];
  mixValue(hasher, cost);
  // Passes only ask whether there is one call, two, or more. Otherwise a new call anywhere would
  // change the keys of all that it calls.
  mixValue(hasher, std::min<int64_t>(callSites, 3));
  mixValue(hasher, int64_t(writes.isUnknown) << 32 | writes.types);
  mixValue(hasher, pushedBytes);
  mixValue(hasher, int64_t(role));
  hashStringInto(hasher, countedType);
  mixValue(hasher, int64_t(parameters.size()));
  for (const auto& [isOnlyRead, escapes, writtenBytes, isPrivate, least] : parameters) {
    mixValue(hasher, int64_t(isOnlyRead) | int64_t(escapes) << 1 | int64_t(isPrivate) << 2);
    mixValue(hasher, writtenBytes);
    mixValue(hasher, least);
  }
  mixValue(hasher, returnedParameter);
  int64_t flags = 0;
  for (bool flag :
       {isLeaf, isQuick, readsText, mayFail, isPure, returnsFlag, noReturn, addressTaken, isOpaque,
        isInCircle, makesObject, changesMap, givesEntry, isSpecialFunction(optimizer.module, id),
        optimizer.module.functions[id].text.empty()}) {
    flags = flags << 1 | int64_t(flag);
  }
  mixValue(hasher, flags);
}

/// What a body names, by first use.
void collectNames(OptimizedFunctions& functions, Id<LirFunction> function,
                  OptimizedFunctions::Done& names) {
  const LowIrModule& module = functions.optimizer.module;
  int32_t body = ++functions.lastBody;
  functions.bodyOfSymbol.resize(size_t(module.symbols.size()));
  functions.bodyOfSignature.resize(size_t(module.signatures.size()));
  auto isFirst = [&](std::vector<int32_t>& bodies, int32_t index) {
    return std::exchange(bodies[size_t(index)], body) != body;
  };
  for (Id<LirBlock> block : module.functions[function].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      const LirNode& node = module.nodes[id];
      if (node.symbol && isFirst(functions.bodyOfSymbol, node.symbol.index)) {
        names.symbols.push_back(node.symbol);
      }
      Id<LirSignature> signature = lirCallSignature(node);
      if (signature && isFirst(functions.bodyOfSignature, signature.index)) {
        names.signatures.push_back(signature);
      }
    }
  }
}

/// Adds the names to those of the current function, and their places to the key: it must tell apart
/// whether two bodies name the same data or data that is alike.
void enterNames(OptimizedFunctions& functions, const OptimizedFunctions::Done& names) {
  for (Id<LirSymbol> symbol : names.symbols) {
    if (functions.symbolPositions.add(symbol, int32_t(functions.symbols.size()))) {
      functions.symbols.push_back(symbol);
    }
    mixValue(functions.key, *functions.symbolPositions.find(symbol));
  }
  for (Id<LirSignature> signature : names.signatures) {
    if (functions.signaturePositions.add(signature, int32_t(functions.signatures.size()))) {
      functions.signatures.push_back(signature);
    }
    mixValue(functions.key, *functions.signaturePositions.find(signature));
  }
}

std::vector<Id<LirFunction>> calleesOf(LirOptimizer& optimizer) {
  Set<Id<LirFunction>> known;
  std::vector<Id<LirFunction>> callees;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    Id<LirFunction> callee = calleeFunction(optimizer, node);
    if (callee && known.add(callee)) callees.push_back(callee);
  });
  return callees;
}

/// False when the function has no key.
bool findKey(OptimizedFunctions& functions) {
  LirOptimizer& optimizer = functions.optimizer;
  functions.key = functions.base;
  functions.symbols.clear();
  functions.symbolPositions.clear();
  functions.signatures.clear();
  functions.signaturePositions.clear();
  hashFacts(functions, functions.key, optimizer.function);
  forgetSymbolNumbers(functions.hashes);
  if (!hashFunctionStructure(functions.hashes, functions.key, optimizer.function)) return false;
  OptimizedFunctions::Done own;
  collectNames(functions, optimizer.function, own);
  enterNames(functions, own);
  for (Id<LirFunction> callee : calleesOf(optimizer)) {
    if (callee == optimizer.function) continue;
    OptimizedFunctions::Done& done = functions.done[size_t(callee.index)];
    hashFacts(functions, functions.key, callee);
    if (done.isKnown) {
      mixHash(functions.key, done.key);
      enterNames(functions, done);
      continue;
    }
    // It stands in a circle with this one, or has no body.
    if (!hashFunctionStructure(functions.hashes, functions.key, callee)) return false;
    OptimizedFunctions::Done names;
    collectNames(functions, callee, names);
    enterNames(functions, names);
  }
  return true;
}

// --- Bodies in bytes ---

/// The lowest bit of a number that says how a symbol is named, and stands before its position or
/// the length of its name.
enum class NameForm : uint8_t { Position, Text };

/// Which fields of a node follow. Most have few.
enum NodeFields : uint8_t {
  CodeField = 1,
  FirstValueField = 2,
  OtherValueFields = 4,
  SymbolField = 8,
  ImmediateField = 16,
  TargetFields = 32,
  OperandsField = 64,
  BlocksField = 128,
};

uint8_t fieldsOf(const LirNode& node) {
  return uint8_t((node.code != 0 ? CodeField : 0) | (node.a ? FirstValueField : 0) |
                 (node.b || node.c ? OtherValueFields : 0) | (node.symbol ? SymbolField : 0) |
                 (node.immediate != 0 ? ImmediateField : 0) |
                 (node.target || node.falseTarget ? TargetFields : 0) |
                 (node.operands.count > 0 ? OperandsField : 0) |
                 (node.blocks.count > 0 ? BlocksField : 0));
}

/// Nodes and blocks count from the first of the function.
struct BodyWriter {
  const OptimizedFunctions& functions;
  int32_t firstMark = 0;  // `mark` of the first node
  Map<Id<LirBlock>, int32_t> blockPlaces{};
  PackedWriter& out;
  bool failed = false;

  /// 0 for none, else the position and 1.
  void node(Id<LirNode> id) {
    int32_t number = id ? functions.optimizer.mark[id] - firstMark + 1 : 0;
    failed |= id && number <= 0;
    out.writeUnsignedLeb(uint64_t(number));
  }
  void block(Id<LirBlock> id) {
    int32_t number = id ? blockPlaces.valueOr(id, -1) + 1 : 0;
    failed |= id && number == 0;
    out.writeUnsignedLeb(uint64_t(number));
  }
  void symbol(Id<LirSymbol> id) {
    if (const int32_t* position = functions.symbolPositions.find(id)) {
      return out.writeUnsignedLeb(uint64_t(*position) << 1 | uint64_t(NameForm::Position));
    }
    const LirSymbol& row = functions.optimizer.module.symbols[id];
    failed |= row.linkage == LirLinkage::Internal || row.name.empty();
    out.writeUnsignedLeb(row.name.view().size() << 1 | uint64_t(NameForm::Text));
    out.writeRaw(bytesOf(row.name));
  }
};

void writeNode(BodyWriter& writer, const LirNode& node) {
  const LowIrModule& module = writer.functions.optimizer.module;
  PackedWriter& out = writer.out;
  uint8_t fields = fieldsOf(node);
  out.writeU8(uint8_t(node.kind));
  out.writeU8(
      uint8_t(uint8_t(node.type) << 2 | uint8_t(node.maySuspend) << 1 | uint8_t(node.isSlowPath)));
  out.writeU8(fields);
  if (fields & CodeField) out.writeUnsignedLeb(foldSign(node.code));
  if (fields & FirstValueField) writer.node(node.a);
  if (fields & OtherValueFields) {
    writer.node(node.b);
    writer.node(node.c);
  }
  if (fields & SymbolField) writer.symbol(node.symbol);
  if (Id<LirSignature> signature = lirCallSignature(node)) {
    const int32_t* position = writer.functions.signaturePositions.find(signature);
    writer.failed |= position == nullptr;
    out.writeUnsignedLeb(position != nullptr ? foldSign(*position + 1) : 0);
  } else if (fields & ImmediateField) {
    out.writeUnsignedLeb(foldSign(node.immediate));
  }
  if (fields & TargetFields) {
    writer.block(node.target);
    writer.block(node.falseTarget);
  }
  if (fields & OperandsField) {
    out.writeUnsignedLeb(uint64_t(node.operands.count));
    for (Id<LirNode> operand : module.operandPool[node.operands]) writer.node(operand);
  }
  if (fields & BlocksField) {
    out.writeUnsignedLeb(uint64_t(node.blocks.count));
    for (Id<LirBlock> block : module.blockPool[node.blocks]) writer.block(block);
  }
}

/// False when another build could not read it.
bool writeBody(OptimizedFunctions& functions, PackedWriter& out) {
  LirOptimizer& optimizer = functions.optimizer;
  const LowIrModule& module = optimizer.module;
  const std::vector<Id<LirBlock>>& blocks = currentBlocks(optimizer);
  BodyWriter writer{.functions = functions, .firstMark = optimizer.lastMark + 1, .out = out};
  for (Id<LirBlock> block : blocks) {
    writer.blockPlaces.add(block, int32_t(writer.blockPlaces.size()));
    for (Id<LirNode> node : module.blocks[block].nodes) optimizer.mark[node] = ++optimizer.lastMark;
  }
  out.writeUnsignedLeb(uint64_t(optimizer.lastMark + 1 - writer.firstMark));
  out.writeUnsignedLeb(blocks.size());
  for (Id<LirBlock> block : blocks) {
    out.writeUnsignedLeb(module.blocks[block].nodes.size());
    for (Id<LirNode> id : module.blocks[block].nodes) {
      writeNode(writer, module.nodes[id]);
    }
  }
  return !writer.failed;
}

struct BodyReader {
  const OptimizedFunctions& functions;
  ByteReader in;
  int32_t firstNode = 0;
  int32_t nodeCount = 0;
  int32_t firstBlock = 0;
  int32_t blockCount = 0;

  int32_t count() {
    uint64_t value = in.readUnsignedLeb();
    if (value > in.remaining()) in.failed = true;
    return in.failed ? 0 : int32_t(value);
  }
  int32_t place(int32_t first, int32_t total) {
    uint64_t value = in.readUnsignedLeb();
    if (value > uint64_t(total)) in.failed = true;
    return in.failed || value == 0 ? -1 : first + int32_t(value) - 1;
  }
  Id<LirNode> node() { return {place(firstNode, nodeCount)}; }
  Id<LirBlock> block() { return {place(firstBlock, blockCount)}; }
  Id<LirSymbol> symbol() {
    uint64_t number = in.readUnsignedLeb();
    uint64_t value = number >> 1;
    Id<LirSymbol> found;
    if (NameForm(number & 1) == NameForm::Text) {
      found =
          lirFindSymbol(functions.optimizer.module, findText(textOf(in.readRaw(size_t(value)))));
    } else if (value < functions.symbols.size()) {
      found = functions.symbols[size_t(value)];
    }
    if (!found) in.failed = true;
    return found;
  }
};

struct StoredNode {
  LirNode row;
  std::vector<Id<LirNode>> operands;
  std::vector<Id<LirBlock>> blocks;
};

StoredNode readNode(BodyReader& reader) {
  ByteReader& in = reader.in;
  StoredNode node;
  uint8_t kind = in.readU8();
  uint8_t typeAndFlags = in.readU8();
  uint8_t fields = in.readU8();
  if (kind > uint8_t(LirOpKind::Last) || typeAndFlags >> 2 > uint8_t(LirValueType::Pointer)) {
    in.failed = true;
    return node;
  }
  node.row.kind = LirOpKind(kind);
  node.row.type = LirValueType(typeAndFlags >> 2);
  node.row.maySuspend = (typeAndFlags & 2) != 0;
  node.row.isSlowPath = (typeAndFlags & 1) != 0;
  if (fields & CodeField) node.row.code = int32_t(unfoldSign(in.readUnsignedLeb()));
  if (fields & FirstValueField) node.row.a = reader.node();
  if (fields & OtherValueFields) {
    node.row.b = reader.node();
    node.row.c = reader.node();
  }
  if (fields & SymbolField) node.row.symbol = reader.symbol();
  if (fields & ImmediateField) node.row.immediate = unfoldSign(in.readUnsignedLeb());
  if (isCall(node.row.kind) && node.row.immediate > 0) {
    const std::vector<Id<LirSignature>>& signatures = reader.functions.signatures;
    auto position = size_t(node.row.immediate - 1);
    if (position >= signatures.size()) {
      in.failed = true;
      return node;
    }
    node.row.immediate = signatures[position].index + 1;
  }
  if (fields & TargetFields) {
    node.row.target = reader.block();
    node.row.falseTarget = reader.block();
  }
  int32_t operands = fields & OperandsField ? reader.count() : 0;
  for (; operands > 0; operands--) node.operands.push_back(reader.node());
  int32_t blocks = fields & BlocksField ? reader.count() : 0;
  for (; blocks > 0; blocks--) node.blocks.push_back(reader.block());
  return node;
}

/// False, and the module stays as it is, when the body does not fit it.
bool installBody(OptimizedFunctions& functions, const Bytes& bytes) {
  LowIrModule& module = functions.optimizer.module;
  BodyReader reader{.functions = functions,
                    .in = {.bytes = bytes},
                    .firstNode = module.nodes.size(),
                    .firstBlock = module.blocks.size()};
  reader.nodeCount = reader.count();
  reader.blockCount = reader.count();
  std::vector<StoredNode> nodes;
  std::vector<int32_t> blockSizes;
  for (int32_t block = 0; block < reader.blockCount && !reader.in.failed; block++) {
    blockSizes.push_back(reader.count());
    for (int32_t left = blockSizes.back(); left > 0 && !reader.in.failed; left--) {
      nodes.push_back(readNode(reader));
    }
  }
  if (reader.in.failed || reader.in.remaining() > 0 || int32_t(nodes.size()) != reader.nodeCount) {
    return false;
  }
  for (const StoredNode& node : nodes) {
    Id<LirNode> id = lirAppendNode(module, node.row.kind, node.row.type);
    module.nodes[id] = node.row;
    if (!node.operands.empty()) lirSetOperands(module, id, node.operands);
    if (!node.blocks.empty()) lirSetBlocks(module, id, node.blocks);
  }
  std::vector<Id<LirBlock>> blocks;
  int32_t next = reader.firstNode;
  for (int32_t size : blockSizes) {
    LirBlock block;
    for (; size > 0; size--) block.nodes.push_back({next++});
    blocks.push_back(module.blocks.add(std::move(block)));
  }
  setBlocks(functions.optimizer, std::move(blocks));
  return true;
}

}  // namespace

OptimizedFunctions::OptimizedFunctions(LirOptimizer& run, CodeCache& kept)
    : optimizer(run),
      cache(kept),
      hashes{.module = run.module, .hashesAllData = true},
      base(hashOptimizer(run)),
      done(size_t(run.module.functions.size())) {}

bool restoreOptimizedFunction(OptimizedFunctions& functions) {
  OptimizedFunctions::Done& done = functions.done[size_t(functions.optimizer.function.index)];
  done.isKnown = findKey(functions);
  if (!done.isKnown) return false;
  done.key = functions.key;
  std::optional<Bytes> bytes =
      codeCacheLookup(functions.cache, functions.key.key, functions.key.check);
  return bytes && installBody(functions, *bytes);
}

void storeOptimizedFunction(OptimizedFunctions& functions) {
  if (!functions.done[size_t(functions.optimizer.function.index)].isKnown) return;
  functions.body.length = 0;
  if (writeBody(functions, functions.body)) {
    codeCacheStore(functions.cache, functions.key.key, functions.key.check,
                   functions.body.written());
  }
}

void finishOptimizedFunction(OptimizedFunctions& functions) {
  Id<LirFunction> function = functions.optimizer.function;
  OptimizedFunctions::Done& done = functions.done[size_t(function.index)];
  if (done.isKnown) collectNames(functions, function, done);
}

}  // namespace rung
