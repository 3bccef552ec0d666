#pragma once

#include <array>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "lir/low_ir_module.h"

// Every function that writes or reads a `LowIrModule` and needs no other state. Builders append to
// the current block of the current function; those of terminators append nothing when the block
// has one already.
namespace rung {

/// Arguments of a builder: a braced list, a vector or a span.
template <typename Value>
struct LirList : std::span<const Value> {
  using std::span<const Value>::span;
  LirList(std::initializer_list<Value> values)  // NOLINT: written in braces at the call
      : std::span<const Value>(values.begin(), values.size()) {}
};
using LirValues = LirList<Id<LirNode>>;

// Functions, blocks, data, symbols

/// Without blocks. The symbol has the name of the function, or a new one when that is taken.
Id<LirFunction> lirNewFunction(LowIrModule& module, Text linkName,
                               LirList<LirValueType> parameterTypes, LirValueType resultType,
                               Text text = {});
/// Makes the function current and opens a new block in it, which becomes current, too.
void lirSetFunction(LowIrModule& module, Id<LirFunction> function);
/// Lets the function do nothing and give 0.
void lirEmptyFunction(LowIrModule& module, Id<LirFunction> function);
/// A new block at the end of the current function. The current block stays.
Id<LirBlock> lirNewBlock(LowIrModule& module);

Id<LirGlobal> lirNewGlobal(LowIrModule& module, Text name, Bytes bytes, int64_t zeroFill,
                           int64_t alignment, bool readOnly);
void lirAddGlobalRelocation(LowIrModule& module, Id<LirGlobal> global, int64_t offset,
                            Id<LirSymbol> target, int64_t addend = 0);

/// Names that begin with the prefix of the run-time library are `Shared`, others `Unique`.
Id<LirSymbol> lirAddSymbol(LowIrModule& module, Text name, LirSymbolKind kind, int32_t row);
/// None when there is no such symbol.
Id<LirSymbol> lirFindSymbol(const LowIrModule& module, Text name);
void lirSetSymbolFlag(LowIrModule& module, Id<LirSymbol> symbol, LirLinkage linkage);

/// The symbol of the slot of a function or of data that `library` has; the same one for equal
/// names. A library whose name begins with the library marker is looked for when the program
/// starts; one without the marker, which makes the program depend on it, replaces it.
Id<LirSymbol> lirDeclareExternal(LowIrModule& module, Text library, Text name);
/// The same for a function of the web host.
Id<LirSymbol> lirDeclareImport(LowIrModule& module, int64_t importIndex, Text name, Text glue,
                               bool maySuspend);
/// Of an external. The symbol keeps its name.
void lirSetLinkName(LowIrModule& module, Id<LirSymbol> symbol, Text linkName);
void lirAddExport(LowIrModule& module, Id<LirFunction> function, Text name);
/// The index of the pair with this name. The text of an existing pair stays.
int32_t lirInternNamePair(LowIrModule& module, Text name, Text text);
void lirExemptFromStackCheck(LowIrModule& module, Id<LirFunction> function);
Id<LirLocationRecord> lirAddLocationRecord(LowIrModule& module, Id<LirFunction> function,
                                           SourceLocation location, Id<LirLocationRecord> parent);

// Nodes

/// A node that stands in no block yet.
Id<LirNode> lirAppendNode(LowIrModule& module, LirOpKind kind, LirValueType type,
                          Id<LirNode> a = {}, Id<LirNode> b = {});
/// A node at the end of the current block.
Id<LirNode> lirNewNode(LowIrModule& module, LirOpKind kind, LirValueType type, Id<LirNode> a = {},
                       Id<LirNode> b = {});
/// Stands at the start of the entry block, whatever block is current.
Id<LirNode> lirParam(LowIrModule& module, int64_t index, LirValueType type);
Id<LirNode> lirIntConst(LowIrModule& module, LirValueType type, int64_t value);
Id<LirNode> lirFloatConst(LowIrModule& module, LirValueType type, double value);
Id<LirNode> lirGlobalAddress(LowIrModule& module, Id<LirSymbol> symbol);
/// At least one byte, aligned to at least one. Stands behind the parameters and slots of the
/// entry block, whatever block is current.
Id<LirNode> lirNewStackSlot(LowIrModule& module, int64_t size, int64_t alignment);
Id<LirNode> lirLoad(LowIrModule& module, LirValueType type, Id<LirNode> address);
void lirStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address);
/// A load and a store of the header word of an object: the count, length or data address of a
/// string or container. Ordinary stores are taken not to change what a marked load reads.
Id<LirNode> lirRawLoad(LowIrModule& module, LirValueType type, Id<LirNode> address);
void lirMarkedStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address);
/// A marked store that surely writes such a word: values of the program are never there.
void lirHeaderStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address);
/// These are typed: what the program's own code writes as one type is never read as another.
Id<LirNode> lirTypedLoad(LowIrModule& module, LirValueType type, Id<LirNode> address,
                         LirHome home = LirHome::Unknown);
void lirTypedStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address,
                   LirHome home = LirHome::Unknown);
/// Nothing when the byte count is below 1; the same for `lirFill`.
void lirCopy(LowIrModule& module, Id<LirNode> destination, Id<LirNode> source, int64_t byteCount,
             uint8_t types = 0);
void lirFill(LowIrModule& module, Id<LirNode> destination, int64_t byteCount, uint8_t value);
/// The pointer itself when the offset is 0.
Id<LirNode> lirAddOffset(LowIrModule& module, Id<LirNode> pointer, int64_t offset);
Id<LirNode> lirIntCompare(LowIrModule& module, LirCompareCode code, Id<LirNode> a, Id<LirNode> b);
Id<LirNode> lirFloatCompare(LowIrModule& module, LirCompareCode code, Id<LirNode> a, Id<LirNode> b);
Id<LirNode> lirSelect(LowIrModule& module, Id<LirNode> condition, Id<LirNode> whenTrue,
                      Id<LirNode> whenFalse, LirValueType type);
Id<LirNode> lirCallSymbol(LowIrModule& module, Id<LirSymbol> symbol, LirValueType resultType,
                          LirValues arguments, SourceLocation location = {});
Id<LirNode> lirCallFunction(LowIrModule& module, Id<LirFunction> function, LirValues arguments,
                            SourceLocation location = {});
Id<LirNode> lirCallIndirect(LowIrModule& module, Id<LirNode> callee, LirValueType resultType,
                            LirValues arguments, SourceLocation location = {});
Id<LirNode> lirIntrinsic(LowIrModule& module, LirIntrinsicKind kind, LirValueType resultType,
                         LirValues operands);
void lirBranch(LowIrModule& module, Id<LirBlock> target);
/// None when the block has a terminator.
Id<LirNode> lirCondBranch(LowIrModule& module, Id<LirNode> condition, Id<LirBlock> whenTrue,
                          Id<LirBlock> whenFalse);
void lirReturn(LowIrModule& module, Id<LirNode> value = {});
void lirUnreachable(LowIrModule& module);
/// Block i of `blocks` brings value i. The caller puts it at the start of its block.
Id<LirNode> lirAppendPhi(LowIrModule& module, LirValueType type, LirList<Id<LirBlock>> blocks,
                         LirValues values);

/// Puts `replace(value)` in the place of each value that the node uses.
template <typename Replace>
void lirReplaceUsedValues(LowIrModule& module, Id<LirNode> id, Replace replace) {
  LirNode& node = module.nodes[id];
  for (Id<LirNode>* value : {&node.a, &node.b, &node.c}) {
    if (*value) *value = replace(*value);
  }
  for (Id<LirNode>& value : module.operandPool[node.operands]) value = replace(value);
}
/// Gives the node new operands.
void lirSetOperands(LowIrModule& module, Id<LirNode> node, LirValues operands);
/// Gives a phi its blocks, a switch its cases.
void lirSetBlocks(LowIrModule& module, Id<LirNode> node, LirList<Id<LirBlock>> blocks);
/// Lets a terminator lead to another block wherever it leads to `from`.
void lirReplaceTarget(LowIrModule& module, Id<LirNode> terminator, Id<LirBlock> from,
                      Id<LirBlock> to);
void lirSetCallConvention(LowIrModule& module, Id<LirNode> call, LirCallConvention convention);
void lirSetCallSignature(LowIrModule& module, Id<LirNode> call, Id<LirSignature> signature);

// Queries

/// Calls `visit` with each node of the function. The lists of nodes must not change.
template <typename Visit>
void lirForEachNode(const LowIrModule& module, const LirFunction& function, Visit visit) {
  for (Id<LirBlock> block : function.blocks) {
    for (Id<LirNode> node : module.blocks[block].nodes) visit(node);
  }
}

inline std::span<const Id<LirNode>> lirOperands(const LowIrModule& module, const LirNode& node) {
  return module.operandPool[node.operands];
}
inline std::span<Id<LirNode>> lirOperands(LowIrModule& module, const LirNode& node) {
  return module.operandPool[node.operands];
}
inline Id<LirNode> lirOperand(const LowIrModule& module, const LirNode& node, int64_t i) {
  return lirOperands(module, node)[size_t(i)];
}
/// The incoming blocks of a phi, the cases of a switch.
inline std::span<const Id<LirBlock>> lirBlocks(const LowIrModule& module, const LirNode& node) {
  return module.blockPool[node.blocks];
}
inline std::span<Id<LirBlock>> lirBlocks(LowIrModule& module, const LirNode& node) {
  return module.blockPool[node.blocks];
}

/// A few ids and a run of them, read as one list.
template <typename Item>
struct LirItems {
  std::span<const Item> run;
  std::array<Item, 3> single{};
  int singles = 0;
  bool runFirst = false;

  int64_t size() const { return int64_t(run.size()) + singles; }
  bool empty() const { return size() == 0; }
  Item operator[](int64_t i) const {
    int64_t inRun = runFirst ? i : i - singles;
    if (inRun >= 0 && inRun < int64_t(run.size())) return run[size_t(inRun)];
    return single[size_t(runFirst ? i - int64_t(run.size()) : i)];
  }

  struct Iterator {
    const LirItems* items;
    int64_t at;
    Item operator*() const { return (*items)[at]; }
    Iterator& operator++() {
      ++at;
      return *this;
    }
    friend bool operator==(const Iterator& x, const Iterator& y) { return x.at == y.at; }
  };
  Iterator begin() const { return {this, 0}; }
  Iterator end() const { return {this, size()}; }
};

/// a, b and c, then the operands.
LirItems<Id<LirNode>> lirUsedValues(const LowIrModule& module, const LirNode& node);
/// Where a terminator may go: the cases of a switch, then `target`, then `falseTarget`. Empty for
/// other nodes.
LirItems<Id<LirBlock>> lirSuccessors(const LowIrModule& module, const LirNode& node);

bool lirBlockEndsWithTerminator(const LowIrModule& module, Id<LirBlock> block);
/// Also true when no block is current.
bool lirCurrentBlockTerminated(const LowIrModule& module);
/// The phis at the start of the block.
std::span<const Id<LirNode>> lirBlockPhis(const LowIrModule& module, Id<LirBlock> block);
/// What the phi gets from the block; none when it does not come from there.
Id<LirNode> lirPhiValueFor(const LowIrModule& module, const LirNode& phi, Id<LirBlock> block);

/// None for calls that need no signature and for other nodes.
inline Id<LirSignature> lirCallSignature(const LirNode& node) {
  return {isCall(node.kind) ? int32_t(node.immediate) - 1 : -1};
}
/// The operands without the address that receives a result in pieces.
int64_t lirCallArgumentCount(const LowIrModule& module, const LirNode& call);
/// Whether the node is a call that is known to wait on the web, whatever its function does.
bool lirCallMaySuspend(const LowIrModule& module, const LirNode& node);

}  // namespace rung
