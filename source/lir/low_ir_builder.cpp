/*
 * Builds the low-level form of a program inside a `LowIrModule`: functions, blocks, globals,
 * symbols and nodes, which are rows of its tables and name each other by id. Node builders mostly
 * go through `lirNewNode`, which puts the node at the end of the current block, so a function and
 * a block must be current first. Parameters and stack slots go to the start of the entry block
 * instead, and a phi is left for the caller to place. The builders of branches and returns do
 * nothing once the block has its terminator.
 */
#include "lir/low_ir_builder.h"

#include <algorithm>

#include "lir/symbol_names.h"

namespace rung {
namespace {

constexpr std::string_view symbolSeparator = ".";
constexpr std::string_view hostLibraryName = "host";

void placeNode(LowIrModule& module, Id<LirNode> node) {
  module.blocks[module.currentBlock].nodes.push_back(node);
}

// What calls and intrinsics share. The arguments go to the operand pool and leave `a`, `b` and `c`
// free, which is why `lirCallIndirect` can keep its callee in `a`.
Id<LirNode> newCall(LowIrModule& module, LirOpKind kind, LirValueType resultType,
                    LirValues arguments, SourceLocation location) {
  Id<LirNode> id = lirNewNode(module, kind, resultType);
  LirNode& node = module.nodes[id];
  node.operands = module.operandPool.add(arguments);
  node.location = location;
  return id;
}

/// Puts the node behind those at the start of the current function that it `follows`.
template <typename Follows>
void insertAtStart(LowIrModule& module, Id<LirNode> node, Follows follows) {
  // The search halves the block, so the nodes that `follows` accepts must stand together at its
  // start. With two parameters, a slot and an addition there, a new parameter goes to position 2
  // and a new slot to position 3.
  const LirFunction& function = module.functions[module.currentFunction];
  check(!function.blocks.empty(), "parameters and stack slots stand in a function with a body");
  std::vector<Id<LirNode>>& entry = module.blocks[function.blocks[0]].nodes;
  entry.insert(
      std::partition_point(entry.begin(), entry.end(),
                           [&](Id<LirNode> before) { return follows(module.nodes[before].kind); }),
      node);
}

}  // namespace

// The function is added first because its symbol needs the index as its row; then the function
// learns the id of the symbol. It has no blocks until `lirSetFunction` gives it one.
Id<LirFunction> lirNewFunction(LowIrModule& module, Text linkName,
                               LirList<LirValueType> parameterTypes, LirValueType resultType,
                               Text text) {
  Id<LirFunction> id =
      module.functions.add({.linkName = linkName,
                            .text = text,
                            .parameterTypes = {parameterTypes.begin(), parameterTypes.end()},
                            .resultType = resultType});
  module.functions[id].symbol = lirAddSymbol(module, linkName, LirSymbolKind::Function, id.index);
  return id;
}

// The function must be current before the block is made, as `lirNewBlock` adds to the current
// function. Each call adds a block: the entry of a function without blocks, otherwise one more
// behind the others.
void lirSetFunction(LowIrModule& module, Id<LirFunction> function) {
  module.currentFunction = function;
  module.currentBlock = lirNewBlock(module);
}

void lirEmptyFunction(LowIrModule& module, Id<LirFunction> function) {
  // This only takes the blocks off the function's list. Their rows and nodes stay in the module,
  // so ids that are held elsewhere still point to something.
  module.functions[function].blocks.clear();
  lirSetFunction(module, function);
  LirValueType result = module.functions[function].resultType;
  // The block is new and open, so the return is not dropped. A function without a result returns
  // an empty id.
  lirReturn(module, result == LirValueType::None ? Id<LirNode>{} : lirIntConst(module, result, 0));
}

Id<LirBlock> lirNewBlock(LowIrModule& module) {
  Id<LirBlock> block = module.blocks.add({});
  module.functions[module.currentFunction].blocks.push_back(block);
  return block;
}

Id<LirGlobal> lirNewGlobal(LowIrModule& module, Text name, Bytes bytes, int64_t zeroFill,
                           int64_t alignment, bool readOnly) {
  Id<LirGlobal> id = module.globals.add({.name = name,
                                         .bytes = std::move(bytes),
                                         .zeroFill = zeroFill,
                                         .alignment = std::max<int64_t>(alignment, 1),
                                         .readOnly = readOnly});
  module.globals[id].symbol = lirAddSymbol(module, name, LirSymbolKind::Global, id.index);
  return id;
}

void lirAddGlobalRelocation(LowIrModule& module, Id<LirGlobal> global, int64_t offset,
                            Id<LirSymbol> target, int64_t addend) {
  module.globals[global].relocations.push_back({offset, target, addend});
}

// Keeps symbol names unique. If "f" is taken and the new symbol has index 12, it is named "f.12",
// so a caller must not expect to find the symbol under the name it passed. `row` is the index in
// the table that belongs to `kind`. The id is taken from the size of the table beforehand, so no
// other symbol may be added before this one.
Id<LirSymbol> lirAddSymbol(LowIrModule& module, Text name, LirSymbolKind kind, int32_t row) {
  Id<LirSymbol> next{module.symbols.size()};
  if (module.symbolOfName.contains(name)) name = Text(joinTexts(name, symbolSeparator, next.index));
  // The number is put behind the name, so a renamed symbol still has the prefix that makes it
  // shared.
  LirLinkage linkage =
      name.view().starts_with(runtimePrefix) ? LirLinkage::Shared : LirLinkage::Unique;
  module.symbols.add({.name = name, .kind = kind, .linkage = linkage, .row = row});
  module.symbolOfName[name] = next;
  return next;
}

// Gives an empty id, which tests as false, when no symbol has the name.
Id<LirSymbol> lirFindSymbol(const LowIrModule& module, Text name) {
  return module.symbolOfName.valueOr(name, {});
}

void lirSetSymbolFlag(LowIrModule& module, Id<LirSymbol> symbol, LirLinkage linkage) {
  module.symbols[symbol].linkage = linkage;
}

// Declares a function of a library once for each link name; a repeated call gives the known
// symbol. A library that starts with `libraryMarker` is a placeholder: the first declaration with
// another library replaces it, and after that the library stays.
Id<LirSymbol> lirDeclareExternal(LowIrModule& module, Text library, Text name) {
  Text linkName(joinTexts(importPrefix, name));
  if (Id<LirSymbol> known = lirFindSymbol(module, linkName)) {
    const LirSymbol& symbol = module.symbols[known];
    // `row` is an index of `externals` for this kind only, so the kind is tested before the row is
    // used.
    if (symbol.kind == LirSymbolKind::External && !library.view().starts_with(libraryMarker)) {
      Text& recorded = module.externals[Id<LirExternal>{symbol.row}].library;
      if (recorded.view().starts_with(libraryMarker)) recorded = library;
    }
    return known;
  }
  Id<LirExternal> external =
      module.externals.add({.library = library, .name = name, .linkName = linkName});
  Id<LirSymbol> symbol = lirAddSymbol(module, linkName, LirSymbolKind::External, external.index);
  module.externals[external].symbol = symbol;
  return symbol;
}

Id<LirSymbol> lirDeclareImport(LowIrModule& module, int64_t importIndex, Text name, Text glue,
                               bool maySuspend) {
  Id<LirSymbol> symbol = lirDeclareExternal(module, Text(hostLibraryName), name);
  LirExternal& external = module.externals[Id<LirExternal>{module.symbols[symbol].row}];
  // These are set even when the external was known before, so the last declaration counts.
  external.importIndex = importIndex;
  external.glue = glue;
  external.maySuspend = maySuspend;
  return symbol;
}

// Changes the external alone. The symbol keeps its name in the map, so `lirDeclareExternal` still
// finds it by the name it was declared with.
void lirSetLinkName(LowIrModule& module, Id<LirSymbol> symbol, Text linkName) {
  check(module.symbols[symbol].kind == LirSymbolKind::External, "only externals are renamed");
  module.externals[Id<LirExternal>{module.symbols[symbol].row}].linkName = linkName;
}

void lirAddExport(LowIrModule& module, Id<LirFunction> function, Text name) {
  module.exports.push_back({.name = name, .function = function});
}

// Gives the position of the pair with this name. When the name is known, the first text stays and
// the new one is ignored.
int32_t lirInternNamePair(LowIrModule& module, Text name, Text text) {
  for (size_t i = 0; i < module.namePairs.size(); i++) {
    if (module.namePairs[i].name == name) return int32_t(i);
  }
  module.namePairs.push_back({.name = name, .text = text});
  return int32_t(module.namePairs.size()) - 1;
}

void lirExemptFromStackCheck(LowIrModule& module, Id<LirFunction> function) {
  module.noStackCheck.add(function);
}

Id<LirLocationRecord> lirAddLocationRecord(LowIrModule& module, Id<LirFunction> function,
                                           SourceLocation location, Id<LirLocationRecord> parent) {
  return module.locationRecords.add({.function = function, .location = location, .parent = parent});
}

// Makes a node that stands in no block yet. `nodeScopes` grows by a row with each node, so that
// the index of a node fits both tables.
Id<LirNode> lirAppendNode(LowIrModule& module, LirOpKind kind, LirValueType type, Id<LirNode> a,
                          Id<LirNode> b) {
  module.nodeScopes.add({});
  return module.nodes.add({.kind = kind, .type = type, .a = a, .b = b});
}

Id<LirNode> lirNewNode(LowIrModule& module, LirOpKind kind, LirValueType type, Id<LirNode> a,
                       Id<LirNode> b) {
  Id<LirNode> node = lirAppendNode(module, kind, type, a, b);
  placeNode(module, node);
  return node;
}

// The place among the parameters follows the order of the calls; `index` is merely stored.
Id<LirNode> lirParam(LowIrModule& module, int64_t index, LirValueType type) {
  Id<LirNode> node = lirAppendNode(module, LirOpKind::Parameter, type);
  module.nodes[node].immediate = index;
  insertAtStart(module, node, [](LirOpKind kind) { return kind == LirOpKind::Parameter; });
  return node;
}

Id<LirNode> lirIntConst(LowIrModule& module, LirValueType type, int64_t value) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::IntConstant, type);
  module.nodes[node].immediate = value;
  return node;
}

Id<LirNode> lirFloatConst(LowIrModule& module, LirValueType type, double value) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::FloatConstant, type);
  // The node holds the bits of a double for both widths. Rounding first makes it the value that a
  // 32-bit float really has: 0.1 becomes about 0.1000000015.
  if (type == LirValueType::Float32) value = double(float(value));
  module.nodes[node].immediate = std::bit_cast<int64_t>(value);
  return node;
}

Id<LirNode> lirGlobalAddress(LowIrModule& module, Id<LirSymbol> symbol) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::SymbolAddress, LirValueType::Pointer);
  module.nodes[node].symbol = symbol;
  return node;
}

// The slot joins the others in the entry block whatever the current block is, so asking for one
// while building a loop does not put it into the loop. A size or alignment below 1 becomes 1.
Id<LirNode> lirNewStackSlot(LowIrModule& module, int64_t size, int64_t alignment) {
  Id<LirNode> slot = lirAppendNode(module, LirOpKind::StackSlot, LirValueType::Pointer);
  module.nodes[slot].immediate = std::max<int64_t>(size, 1);
  module.nodes[slot].code = int32_t(std::max<int64_t>(alignment, 1));
  insertAtStart(module, slot, [](LirOpKind kind) {
    return kind == LirOpKind::Parameter || kind == LirOpKind::StackSlot;
  });
  return slot;
}

Id<LirNode> lirLoad(LowIrModule& module, LirValueType type, Id<LirNode> address) {
  return lirNewNode(module, LirOpKind::Load, type, address);
}

void lirStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address) {
  lirNewNode(module, LirOpKind::Store, type, value, address);
}

// `code` tells the kinds of loads and stores apart: 1 for this load, 2 and 3 for the two special
// stores below, and what `codeOfTyped` gives for typed ones. Plain ones leave it as it is.
Id<LirNode> lirRawLoad(LowIrModule& module, LirValueType type, Id<LirNode> address) {
  Id<LirNode> node = lirLoad(module, type, address);
  module.nodes[node].code = 1;
  return node;
}

void lirMarkedStore(LowIrModule& module, LirValueType type, Id<LirNode> value,
                    Id<LirNode> address) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::Store, type, value, address);
  module.nodes[node].code = 2;
}

void lirHeaderStore(LowIrModule& module, LirValueType type, Id<LirNode> value,
                    Id<LirNode> address) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::Store, type, value, address);
  module.nodes[node].code = 3;
}

Id<LirNode> lirTypedLoad(LowIrModule& module, LirValueType type, Id<LirNode> address,
                         LirHome home) {
  Id<LirNode> node = lirLoad(module, type, address);
  module.nodes[node].code = codeOfTyped(home);
  return node;
}

void lirTypedStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address,
                   LirHome home) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::Store, type, value, address);
  module.nodes[node].code = codeOfTyped(home);
}

// A count below 1 adds no node, so copies and fills that are built here have at least one byte.
void lirCopy(LowIrModule& module, Id<LirNode> destination, Id<LirNode> source, int64_t byteCount,
             uint8_t types) {
  if (byteCount < 1) return;
  Id<LirNode> node = lirNewNode(module, LirOpKind::Copy, LirValueType::None, destination, source);
  module.nodes[node].immediate = byteCount;
  module.nodes[node].code = types;
}

void lirFill(LowIrModule& module, Id<LirNode> destination, int64_t byteCount, uint8_t value) {
  if (byteCount < 1) return;
  Id<LirNode> node = lirNewNode(module, LirOpKind::Fill, LirValueType::None, destination);
  module.nodes[node].immediate = byteCount;
  // The value is unsigned, so 0xff is stored as 255 and not as -1.
  module.nodes[node].code = value;
}

// With offset 0 the result is the pointer itself and not a new node, so a caller must not change
// it as if it were its own. Otherwise the constant is placed first, since the node behind it uses
// it.
Id<LirNode> lirAddOffset(LowIrModule& module, Id<LirNode> pointer, int64_t offset) {
  if (offset == 0) return pointer;
  Id<LirNode> distance = lirIntConst(module, LirValueType::Int64, offset);
  return lirNewNode(module, LirOpKind::Offset, LirValueType::Pointer, pointer, distance);
}

// The result is an `Int8` whatever the operands are; their type has to be read from the operands.
Id<LirNode> lirIntCompare(LowIrModule& module, LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::IntCompare, LirValueType::Int8, a, b);
  module.nodes[node].code = int32_t(code);
  return node;
}

Id<LirNode> lirFloatCompare(LowIrModule& module, LirCompareCode code, Id<LirNode> a,
                            Id<LirNode> b) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::FloatCompare, LirValueType::Int8, a, b);
  module.nodes[node].code = int32_t(code);
  return node;
}

Id<LirNode> lirSelect(LowIrModule& module, Id<LirNode> condition, Id<LirNode> whenTrue,
                      Id<LirNode> whenFalse, LirValueType type) {
  Id<LirNode> node = lirNewNode(module, LirOpKind::Select, type, condition, whenTrue);
  // `lirNewNode` takes two operands, so the third is set afterwards.
  module.nodes[node].c = whenFalse;
  return node;
}

Id<LirNode> lirCallSymbol(LowIrModule& module, Id<LirSymbol> symbol, LirValueType resultType,
                          LirValues arguments, SourceLocation location) {
  Id<LirNode> call = newCall(module, LirOpKind::Call, resultType, arguments, location);
  module.nodes[call].symbol = symbol;
  return call;
}

// Takes the result type from the function, so that the call and its callee agree.
Id<LirNode> lirCallFunction(LowIrModule& module, Id<LirFunction> function, LirValues arguments,
                            SourceLocation location) {
  const LirFunction& callee = module.functions[function];
  return lirCallSymbol(module, callee.symbol, callee.resultType, arguments, location);
}

Id<LirNode> lirCallIndirect(LowIrModule& module, Id<LirNode> callee, LirValueType resultType,
                            LirValues arguments, SourceLocation location) {
  Id<LirNode> call = newCall(module, LirOpKind::CallIndirect, resultType, arguments, location);
  // `lirUsedValues` finds the callee here, next to the arguments in the pool.
  module.nodes[call].a = callee;
  return call;
}

// Shares the layout of calls, but `code` holds the kind of intrinsic, where a call has its
// convention.
Id<LirNode> lirIntrinsic(LowIrModule& module, LirIntrinsicKind kind, LirValueType resultType,
                         LirValues operands) {
  Id<LirNode> node = newCall(module, LirOpKind::Intrinsic, resultType, operands, {});
  module.nodes[node].code = int32_t(kind);
  return node;
}

// The first terminator of a block wins. Callers may thus end a block without asking whether a
// return or branch already did.
void lirBranch(LowIrModule& module, Id<LirBlock> target) {
  if (lirCurrentBlockTerminated(module)) return;
  Id<LirNode> node = lirNewNode(module, LirOpKind::Branch, LirValueType::None);
  module.nodes[node].target = target;
}

// Gives an empty id when the branch was dropped, so the result must be tested before it is used.
Id<LirNode> lirCondBranch(LowIrModule& module, Id<LirNode> condition, Id<LirBlock> whenTrue,
                          Id<LirBlock> whenFalse) {
  if (lirCurrentBlockTerminated(module)) return {};
  Id<LirNode> node =
      lirNewNode(module, LirOpKind::ConditionalBranch, LirValueType::None, condition);
  module.nodes[node].target = whenTrue;
  module.nodes[node].falseTarget = whenFalse;
  return node;
}

void lirReturn(LowIrModule& module, Id<LirNode> value) {
  if (lirCurrentBlockTerminated(module)) return;
  lirNewNode(module, LirOpKind::Return, LirValueType::None, value);
}

void lirUnreachable(LowIrModule& module) {
  if (lirCurrentBlockTerminated(module)) return;
  lirNewNode(module, LirOpKind::Unreachable, LirValueType::None);
}

// The value at a position belongs to the block at the same position. The caller has to put the phi
// at the start of a block, in front of other kinds of nodes, or `lirBlockPhis` will not see it.
Id<LirNode> lirAppendPhi(LowIrModule& module, LirValueType type, LirList<Id<LirBlock>> blocks,
                         LirValues values) {
  check(blocks.size() == values.size(), "a phi has a value for each block");
  Id<LirNode> phi = lirAppendNode(module, LirOpKind::Phi, type);
  lirSetOperands(module, phi, values);
  lirSetBlocks(module, phi, blocks);
  return phi;
}

// For a phi the number of values must go on matching that of the blocks, because `lirPhiValueFor`
// finds a position in one list and uses it in the other.
void lirSetOperands(LowIrModule& module, Id<LirNode> node, LirValues operands) {
  module.nodes[node].operands = module.operandPool.add(operands);
}

void lirSetBlocks(LowIrModule& module, Id<LirNode> node, LirList<Id<LirBlock>> blocks) {
  module.nodes[node].blocks = module.blockPool.add(blocks);
}

// Replaces each mention of `from`, so a conditional branch with the same block on both sides
// changes twice. The phis of the two blocks are not touched; the caller has to adapt them.
void lirReplaceTarget(LowIrModule& module, Id<LirNode> terminator, Id<LirBlock> from,
                      Id<LirBlock> to) {
  LirNode& node = module.nodes[terminator];
  if (node.target == from) node.target = to;
  if (node.falseTarget == from) node.falseTarget = to;
  std::ranges::replace(lirBlocks(module, node), from, to);  // the cases of a switch
}

void lirSetCallConvention(LowIrModule& module, Id<LirNode> call, LirCallConvention convention) {
  module.nodes[call].code = int32_t(convention);
}

// Stored plus one, which leaves 0 free for a call without a signature: index 0 becomes 1.
void lirSetCallSignature(LowIrModule& module, Id<LirNode> call, Id<LirSignature> signature) {
  module.nodes[call].immediate = int64_t(signature.index) + 1;
}

// Lists the pooled operands and those of `a`, `b` and `c` that are set. The single ones are packed
// without gaps: with only `a` and `c` set they are at 0 and 1. A value that is used twice is
// listed twice.
LirItems<Id<LirNode>> lirUsedValues(const LowIrModule& module, const LirNode& node) {
  LirItems<Id<LirNode>> values{.run = lirOperands(module, node)};
  for (Id<LirNode> operand : {node.a, node.b, node.c}) {
    if (operand) values.single[size_t(values.singles++)] = operand;
  }
  return values;
}

// A block can be listed more than once, for example when both sides of a branch or several cases
// lead to it; `blockSuccessors` removes the repeats.
LirItems<Id<LirBlock>> lirSuccessors(const LowIrModule& module, const LirNode& node) {
  switch (node.kind) {
    case LirOpKind::Branch: return {.single = {node.target}, .singles = 1};
    case LirOpKind::ConditionalBranch:
      return {.single = {node.target, node.falseTarget}, .singles = 2};
    case LirOpKind::Switch:
      // The blocks of the cases come first and `target` last.
      return {
          .run = lirBlocks(module, node), .single = {node.target}, .singles = 1, .runFirst = true};
    // Returns, unreachable ends and nodes that end no block lead nowhere.
    default: return {};
  }
}

bool lirBlockEndsWithTerminator(const LowIrModule& module, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
  // An empty block is still open, and must be ruled out before `back()`.
  return !nodes.empty() && isTerminator(module.nodes[nodes.back()].kind);
}

// Having no current block counts as terminated, which makes the builders of terminators do nothing
// then.
bool lirCurrentBlockTerminated(const LowIrModule& module) {
  return !module.currentBlock || lirBlockEndsWithTerminator(module, module.currentBlock);
}

// Counts the phis up to the first other node. The result is a view of the block's own list, so it
// must not be used after nodes were added there or removed.
std::span<const Id<LirNode>> lirBlockPhis(const LowIrModule& module, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
  size_t count = 0;
  while (count < nodes.size() && module.nodes[nodes[count]].kind == LirOpKind::Phi) count++;
  return {nodes.data(), count};
}

// Gives the value that the phi takes when control comes from `block`, or an empty id if the phi
// does not name it.
Id<LirNode> lirPhiValueFor(const LowIrModule& module, const LirNode& phi, Id<LirBlock> block) {
  constexpr size_t step = 16;  // that are compared at once: some phis have thousands
  std::span<const Id<LirBlock>> blocks = lirBlocks(module, phi);
  const Id<LirBlock>* at = blocks.data();
  const Id<LirBlock>* end = at + blocks.size();
  for (; size_t(end - at) > step; at += step) {
    bool isFound = false;
    // Looks at all 16 without stopping early, which suits vector instructions. With 40 blocks and
    // the wanted one at 20, the first round finds nothing, the second stops with `at` at 16, and
    // `std::find` goes on from there. It also handles the last 16 or fewer.
    for (size_t i = 0; i < step; i++) isFound |= at[i] == block;
    if (isFound) break;
  }
  at = std::find(at, end, block);
  return at == end ? Id<LirNode>{} : lirOperands(module, phi)[size_t(at - blocks.data())];
}

// When the signature has piece types, one operand is a buffer and no argument: 3 operands then
// count as 2.
int64_t lirCallArgumentCount(const LowIrModule& module, const LirNode& call) {
  Id<LirSignature> signature = lirCallSignature(call);
  bool hasBuffer = signature && !module.signatures[signature].pieceTypes.empty();
  return int64_t(call.operands.count) - (hasBuffer ? 1 : 0);
}

bool lirCallMaySuspend(const LowIrModule& module, const LirNode& node) {
  if (!isCall(node.kind)) return false;
  // An indirect call has no symbol to ask, so its own flag decides. For a direct call the flag can
  // say yes, and otherwise the external that it calls is asked.
  if (node.maySuspend || node.kind == LirOpKind::CallIndirect) return node.maySuspend;
  const LirSymbol& symbol = module.symbols[node.symbol];
  // The kind is tested first because `row` means another table for functions and globals. A direct
  // call of a function in the module gives false here unless its node has the flag.
  return symbol.kind == LirSymbolKind::External &&
         module.externals[Id<LirExternal>{symbol.row}].maySuspend;
}

}  // namespace rung
