/*
 * Emits the code that packs an object's address and generation into one word, that turns such a
 * word back into a reference or null, and that creates a pool. Both directions read the generation
 * from the memory in front of the object and rely on the shifts of `HandleLayout`, so a change to
 * the packing has to be made in both.
 */
#include "lir/lower/weak_references.h"

#include "lir/lower/record_descriptors.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// No value of the program stands in the same place.
Id<LirNode> loadGeneration(CodegenState& state, Id<LirNode> object) {
  LowIrModule& module = state.module;
  Id<LirNode> generation =
      lirTypedLoad(module, Int32, lirAddOffset(module, object, Object::generation));
  return lirNewNode(module, LirOpKind::ZeroExtend, Int64, generation);
}

/// Whether nothing has to be done when an object of the type dies.
bool isPlainObject(const CodegenState& state, Id<Type> type) {
  // For a reference to a value record, the record inside decides: its object is plain when that
  // record holds nothing counted.
  CompilationContext& context = state.context;
  if (isValueRecordReference(context, type)) {
    return !isRefCountedType(context, structTypeOf(context, type));
  }
  Id<IrRecord> record = recordOf(state, type);
  const Declaration& declaration = context.declarations[context.types[type].declaration];
  if ((record && state.program.records[record].finalizer) || !declaration.functions.empty() ||
      !declaration.events.empty()) {
    return false;
  }
  for (Id<Type> member : memberTypesOf(context, type)) {
    if (needsRefCounting(state, member)) return false;
  }
  return true;
}

}  // namespace

// No test for null is emitted before the generation is read, so the operand has to be an object.
// One at 0x1000 with generation 3 becomes (3 << 45) | 0x200.
Id<LirNode> lowerWeakFromReference(CodegenState& state, const IrNode& node) {
  Id<LirNode> object = operandValue(state, node, 0);
  Id<LirNode> high = arithmetic(state, LirOpKind::ShiftLeft, loadGeneration(state, object),
                                constInt64(state, HandleLayout::generationShift));
  Id<LirNode> low = arithmetic(state, LirOpKind::LogicalShiftRight, object,
                               constInt64(state, HandleLayout::addressShift));
  return arithmetic(state, LirOpKind::Or, high, low);
}

void lowerWeakToReference(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  constexpr int64_t generationBits = 64 - HandleLayout::generationShift;
  Id<LirNode> slot = destinationSlot(state, node);
  Id<LirNode> weak = operandValue(state, node, 0);
  // Null goes in first, because a failed test below jumps straight to `join` and leaves the slot
  // as it is.
  lirStore(module, Pointer, nullPointer(state), slot);
  // Shifting left by 19 pushes the generation out, and shifting right by 16 puts the address back
  // with its three low bits zero: 0x200 in the low part gives 0x1000.
  Id<LirNode> object = arithmetic(
      state, LirOpKind::LogicalShiftRight,
      arithmetic(state, LirOpKind::ShiftLeft, weak, constInt64(state, generationBits)),
      constInt64(state, generationBits - HandleLayout::addressShift));

  Id<LirBlock> join = lirNewBlock(module);
  // Emits a test that leaves for `join` when it fails, and goes on in a new block when it holds.
  // The branch is returned so that it can be marked.
  auto continueWhen = [&](LirCompareCode code, Id<LirNode> a, Id<LirNode> b) {
    Id<LirBlock> next = lirNewBlock(module);
    Id<LirNode> branch = lirCondBranch(module, lirIntCompare(module, code, a, b), next, join);
    module.currentBlock = next;
    return branch;
  };
  // The empty handle gives address 0, which has to be sorted out before the generation is loaded
  // from in front of it.
  continueWhen(LirCompareCode::NotEqual, object, constInt64(state, 0));
  Id<LirNode> expected = arithmetic(state, LirOpKind::LogicalShiftRight, weak,
                                    constInt64(state, HandleLayout::generationShift));
  Id<LirNode> generationTest =
      continueWhen(LirCompareCode::Equal, loadGeneration(state, object), expected);
  // The count behind this test may only be read when it holds.
  module.nodes[generationTest].immediate = 1;
  Id<LirNode> count = lirLoad(module, Int64, object);
  // The generation changes when the object is freed, so it can still match after the count has
  // fallen to 0. Such an object gives null and is not brought back.
  continueWhen(LirCompareCode::SignedGreater, count, constInt64(state, 0));
  // With 1 in the node, the reference is stored without a count of its own; otherwise the slot
  // gets one, which has to be released later. With threads the addition is atomic, as others may
  // change the count at the same time.
  if (node.integer != 1) {
    Id<LirNode> one = constInt64(state, 1);
    if (module.usesThreads) {
      lirIntrinsic(module, LirIntrinsicKind::AtomicAdd, Int64, {object, one});
    } else {
      lirStore(module, Int64, arithmetic(state, LirOpKind::Add, count, one), object);
    }
  }
  lirStore(module, Pointer, object, slot);
  lirBranch(module, join);
  module.currentBlock = join;
}

// The pool learns when it is created how large its objects are and, by the last argument, whether
// they can die without further work: 1 for a plain element, 0 for one with a finalizer, functions,
// events or counted members.
Id<LirNode> lowerPoolNew(CodegenState& state, const IrNode& node) {
  Id<Type> element = typeElementOf(state.context, destinationType(state, node));
  Id<IrRecord> record = recordOf(state, element);
  Id<LirNode> poolDescriptor = builtinDescriptorAddress(state, BuiltinObject::Pool);
  Id<LirNode> elementDescriptor = recordDescriptorAddress(state, record);
  return callRuntimeFunction(
      state, RuntimeFunction::PoolNew,
      {poolDescriptor, elementDescriptor, constInt64(state, extendedObjectSize(state, element)),
       constInt64(state, isPlainObject(state, element) ? 1 : 0)});
}

}  // namespace rung
