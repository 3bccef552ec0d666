/*
 * Turns the body of one IR function into low-level IR. The parameters are emitted first, then each
 * local gets a place in memory, the blocks are lowered in order, and the entry block is filled
 * last. The steps share their results through the state: `localSlots`, `localInSharedGlobal` and
 * `addressHomes` run parallel to the locals of the function, `blockMap` to its blocks, and all are
 * built anew for each function. Finding a function with too large a frame is a separate pass that
 * sums the sizes of the locals.
 */
#include "lir/lower/function_lowering.h"

#include "ir/lowering_state.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/instructions.h"
#include "lir/lower/large_slots.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t sharedReceiverSize = 16;
constexpr int64_t pointerSize = 8;

/// Temporaries with the scratch name share one global for each size.
bool isScratchLocal(const IrFunction& function, size_t i) {
  // Parameters are the first locals, so the index tells them apart; a parameter keeps a slot of
  // its own whatever its name is.
  return int64_t(i) >= function.parameterCount && function.locals[i].name == scratchLocalName;
}

/// Gives each local its place. The addresses of shared places are in no block yet.
void addLocalSlots(CodegenState& state, const IrFunction& function) {
  LowIrModule& module = state.module;
  state.localSlots.clear();
  state.localInSharedGlobal.clear();
  for (size_t i = 0; i < function.locals.size(); i++) {
    Id<Type> type = function.locals[i].type;
    int64_t size = typeSizeOf(state, type);
    // A view holds the address of a record, so its slot is one pointer wide: a view of a 40-byte
    // record takes 8 bytes.
    if (function.locals[i].isView) {
      state.localSlots.push_back(lirNewStackSlot(module, pointerSize, pointerSize));
      state.localInSharedGlobal.push_back(false);
      continue;
    }
    bool isShared = isScratchLocal(function, i);
    Id<LirNode> slot;
    if (isShared) {
      // The node is made without a place in a block; `initialiseLocals` puts it into the entry
      // block.
      slot = lirAppendNode(module, LirOpKind::SymbolAddress, Pointer);
      module.nodes[slot].symbol = getNamedGlobal(state, Text(joinTexts(scratchPrefix, size)), size);
    } else {
      slot = lirNewStackSlot(module, size, typeAlignmentOf(state, type));
    }
    state.localSlots.push_back(slot);
    state.localInSharedGlobal.push_back(isShared);
  }
}

/// By local: 1 when it may be read before it is written. Most locals are temporaries that live
/// within one block, which writes them first; they need no value before.
std::vector<uint8_t> findLocalsToClear(const CodegenState& state, const IrFunction& function) {
  constexpr int32_t nowhere = -1;
  std::vector<int32_t> homes(function.locals.size(), nowhere);
  std::vector<uint8_t> needsZero(function.locals.size());
  // `homes` keeps the block of the last mention. A first mention sets the flag when it is a read,
  // a later one when it is in another block, even if it writes. Written and read in block 0 gives
  // 0; written in block 0 and read in block 2 gives 1, because this scan does not follow the
  // control flow.
  auto meet = [&](Id<IrLocal> local, int32_t block, bool isRead) {
    auto i = size_t(local.index);
    if (homes[i] == nowhere ? isRead : homes[i] != block) needsZero[i] = 1;
    homes[i] = block;
  };
  for (int32_t block = 0; block < int32_t(function.blocks.size()); block++) {
    for (Id<IrNode> id : state.program.blocks[function.blocks[size_t(block)]].nodes) {
      // Operands come before the destination, as an instruction reads before it writes: when `x =
      // x + 1` is the first mention of x, it must count as a read.
      for (Id<IrLocal> operand : irOperands(state.program, id)) meet(operand, block, true);
      if (Id<IrLocal> written = state.program.nodes[id].destination) meet(written, block, false);
    }
  }
  return needsZero;
}

/// By local: the home of a value of which every definition gives the address.
std::vector<LirHome> findAddressHomes(const CodegenState& state, const IrFunction& function) {
  std::vector<LirHome> homes(function.locals.size(), LirHome::Unknown);
  std::vector<uint8_t> isDefined(function.locals.size());
  // A parameter already has a definition, the value from the caller, whose home is unknown. A
  // later field address stored in it therefore leaves it Unknown.
  std::fill_n(isDefined.begin(), function.parameterCount, uint8_t{1});
  for (Id<IrBlock> block : function.blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& node = state.program.nodes[id];
      if (!node.destination) continue;
      auto i = size_t(node.destination.index);
      LirHome home = node.kind == IrNodeKind::FieldAddress     ? LirHome::Field
                     : node.kind == IrNodeKind::ElementAddress ? LirHome::Element
                                                               : LirHome::Unknown;
      // The first definition sets the home and later ones must agree. Field followed by Element
      // gives Unknown, and after that no definition can bring a home back.
      bool isSame = isDefined[i] == 0 || homes[i] == home;
      homes[i] = isSame ? home : LirHome::Unknown;
      isDefined[i] = 1;
    }
  }
  return homes;
}

/// Fills the places of the locals: with the parameters, and with zeros.
void initialiseLocals(CodegenState& state, const IrFunction& function,
                      std::span<const Id<LirNode>> parameters) {
  LowIrModule& module = state.module;
  std::vector<Id<LirNode>>& entry = module.blocks[module.currentBlock].nodes;
  // These addresses are used throughout the body, so they must stand in the entry block, which
  // runs before the others.
  for (size_t i = 0; i < function.locals.size(); i++) {
    if (state.localInSharedGlobal[i]) entry.push_back(state.localSlots[i]);
  }
  // An empty struct receiver is not passed, which leaves `parameters` one short. With three
  // declared parameters and two passed, `firstPassed` is 1: local 0 gets the address of the shared
  // global and `parameters[0]` goes to local 1.
  size_t firstPassed = size_t(function.parameterCount) - parameters.size();
  if (firstPassed == 1) {
    Id<LirSymbol> receiver = getNamedGlobal(state, Text(sharedReceiverName), sharedReceiverSize);
    lirStore(module, Pointer, lirGlobalAddress(module, receiver), state.localSlots[0]);
  }
  for (size_t i = 0; i < parameters.size(); i++) {
    storeTypedValue(state, function.locals[firstPassed + i].type, parameters[i],
                    state.localSlots[firstPassed + i]);
  }
  std::vector<uint8_t> needsZero = findLocalsToClear(state, function);
  for (size_t i = size_t(function.parameterCount); i < function.locals.size(); i++) {
    if (!needsZero[i] || state.localInSharedGlobal[i]) continue;
    // A view is cleared as a pointer; zeros for its whole type could run past its 8-byte slot.
    if (function.locals[i].isView) {
      lirStore(module, Pointer, nullPointer(state), state.localSlots[i]);
    } else {
      storeZero(state, state.localSlots[i], function.locals[i].type);
    }
  }
}

/// How many bytes there surely are behind an argument that is an address.
int32_t readableBytes(CodegenState& state, Id<Type> id) {
  const Type& type = state.context.types[id];
  int64_t size = 0;
  if (type.kind == TypeKind::Address) {
    size = typeSizeOf(state, type.first);
  } else if (type.kind == TypeKind::Reference &&
             state.context.declarations[type.declaration].kind ==
                 DeclarationKind::ReferenceRecord) {
    size = extendedObjectSize(state, id);
  }
  // Types other than these two give 0. Sizes that do not fit the 32-bit result are capped, which
  // still understates what is there.
  return int32_t(std::min<int64_t>(size, INT32_MAX));
}

}  // namespace

Id<IrFunction> findOversizedFrame(CodegenState& state) {
  constexpr int64_t largestFrame = int64_t(1) << 30;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    int64_t size = 0;
    for (const IrLocal& local : state.program.functions[id].locals) {
      // Views count with the full size of their type, although their slots are smaller. Two locals
      // of 600 MiB exceed the limit of 1 GiB, while a sum of exactly 1 GiB passes.
      size += typeSizeOf(state, local.type);
      if (size > largestFrame) return id;
    }
  }
  return {};
}

void lowerFunctionToLir(CodegenState& state, Id<IrFunction> id) {
  LowIrModule& module = state.module;
  const IrFunction& function = state.program.functions[id];
  state.currentFunction = id;
  state.textParts = {};
  lirSetFunction(module, state.lirFunctionOf[id]);

  // All parameters come first, so that no other code stands between them.
  int64_t next = 0;
  state.resultPointer = {};
  // The hidden pointer takes parameter number 0 and shifts the others: two ordinary parameters
  // then become numbers 1 and 2.
  if (returnsViaHiddenPointer(state, id)) {
    state.resultPointer = lirParam(module, next++, Pointer);
  }
  bool hasSharedReceiver = hasEmptyStructReceiver(state, id);
  std::vector<Id<LirNode>> parameters;
  for (int32_t i = hasSharedReceiver ? 1 : 0; i < function.parameterCount; i++) {
    Id<Type> type = function.locals[size_t(i)].type;
    parameters.push_back(lirParam(module, next++, valueClassType(state, type)));
    module.nodes[parameters.back()].code = readableBytes(state, type);
  }

  addLocalSlots(state, function);
  // Loads and stores look up these homes, so they must be known before the first block is lowered.
  state.addressHomes = findAddressHomes(state, function);
  Id<LirBlock> entry = module.currentBlock;
  state.blockMap.clear();
  // All blocks exist before any is filled, because a jump may lead to a later one.
  for (size_t i = 0; i < function.blocks.size(); i++) {
    state.blockMap.push_back(lirNewBlock(module));
  }
  for (size_t i = 0; i < function.blocks.size(); i++) {
    module.currentBlock = state.blockMap[i];
    for (Id<IrNode> node : state.program.blocks[function.blocks[i]].nodes) {
      lowerIrInstruction(state, node);
    }
    lirUnreachable(module);
  }
  // The entry comes last: until now it held the frame alone, and new slots took their place there
  // without moving anything.
  module.currentBlock = entry;
  initialiseLocals(state, function, parameters);
  lirBranch(module, state.blockMap[0]);
  // Runs at the very end, when the lowering has added all its slots.
  moveLargeSlotsToHeap(state);
}

}  // namespace rung
