/*
 * Translates single IR instructions into low-level IR, appended to the current block. The
 * dispatcher at the end picks the case by the kind of the node; larger cases have a function here
 * or in a neighbouring file. Operands and results live in the slots of locals: scalars are loaded,
 * computed and stored back, while larger values are handled through their addresses. The slots,
 * the block map, the address homes and the result pointer must have been set up for the current
 * function before the first instruction.
 */
#include "lir/lower/instructions.h"

#include "lir/lower/binary_operators.h"
#include "lir/lower/builtin_operations.h"
#include "lir/lower/function_calls.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/interface_values.h"
#include "lir/lower/map_operations.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/number_conversions.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_helpers.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// What an address type points to; other types stay.
Id<Type> addressedType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Address ? row.first : type;
}

void lowerConstant(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  // A type on the node itself goes before that of the destination and decides how the constant is
  // read.
  Id<Type> type = node.type ? node.type : destinationType(state, node);
  LirValueType scalar = lirTypeOf(state, type);
  TypeKind kind = typeKindOf(state.context, type);
  // A constant of a nullable type is its null, and a type without a scalar form has no other
  // constant. The zeros cover the whole type of the destination.
  if (node.isZero || kind == TypeKind::Nullable || scalar == None) {
    storeZero(state, destinationSlot(state, node), destinationType(state, node));
    return;
  }
  Id<LirNode> value;
  if (kind == TypeKind::String) {
    value = stringLiteralConstant(state, node.string);
  } else if (isFloat(scalar)) {
    value = lirFloatConst(module, scalar, node.real);
  } else {
    // A bool becomes exactly 0 or 1, so an integer of 5 is stored as 1. The flip with Xor in
    // `lowerUnaryOperator` relies on this form.
    value = lirIntConst(module, scalar,
                        kind == TypeKind::Bool ? int64_t(node.integer != 0) : node.integer);
  }
  lirStore(module, scalar, value, destinationSlot(state, node));
}

void lowerUnaryOperator(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  LirValueType type = lirTypeOf(state, destinationType(state, node));
  Id<LirNode> value = operandValue(state, node, 0);
  Id<LirNode> result;
  // Xor with 1 turns 0 into 1 and 1 into 0. A bitwise complement would turn 1 into 254, which is
  // no bool.
  if (node.operation == IrOperator::Not) {
    result = lirNewNode(module, LirOpKind::Xor, Int8, value, boolConst(state, true));
  } else if (node.operation == IrOperator::Complement) {
    result = lirNewNode(module, LirOpKind::Not, type, value);
  } else if (isFloat(type)) {
    // Floats need their own negation: 0 - 0.0 gives 0.0, where the negation must give -0.0.
    result = lirNewNode(module, LirOpKind::FloatNegate, type, value);
  } else {
    result = lirNewNode(module, LirOpKind::Subtract, type, lirIntConst(module, type, 0), value);
  }
  storeLocal(state, node.destination, result);
}

// Equality compares bits and needs no sign, but an order does: the byte 255 is greater than 1
// without a sign, and as -1 it is less.
LirCompareCode integerCompareCode(IrOperator operation, bool isSigned) {
  switch (operation) {
    case IrOperator::Equal: return LirCompareCode::Equal;
    case IrOperator::NotEqual: return LirCompareCode::NotEqual;
    case IrOperator::Less:
      return isSigned ? LirCompareCode::SignedLess : LirCompareCode::UnsignedLess;
    case IrOperator::LessOrEqual:
      return isSigned ? LirCompareCode::SignedLessOrEqual : LirCompareCode::UnsignedLessOrEqual;
    case IrOperator::Greater:
      return isSigned ? LirCompareCode::SignedGreater : LirCompareCode::UnsignedGreater;
    case IrOperator::GreaterOrEqual:
      return isSigned ? LirCompareCode::SignedGreaterOrEqual
                      : LirCompareCode::UnsignedGreaterOrEqual;
    default: failCheck("not a comparison");
  }
}

LirCompareCode floatCompareCode(IrOperator operation) {
  switch (operation) {
    case IrOperator::Equal: return LirCompareCode::FloatEqual;
    case IrOperator::NotEqual: return LirCompareCode::FloatNotEqual;
    case IrOperator::Less: return LirCompareCode::FloatLess;
    case IrOperator::LessOrEqual: return LirCompareCode::FloatLessOrEqual;
    case IrOperator::Greater: return LirCompareCode::FloatGreater;
    case IrOperator::GreaterOrEqual: return LirCompareCode::FloatGreaterOrEqual;
    default: failCheck("not a comparison");
  }
}

// Chooses among four ways: scalars by their loaded values, equality of other types through
// `equalValues`, the order of plain tuples through `isBefore`, and the order of the rest through
// `compareValues`. The scalar test must come first, since it also takes the equality of scalars.
void lowerComparison(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = operandType(state, node, 0);
  bool isEquality = node.operation == IrOperator::Equal || node.operation == IrOperator::NotEqual;
  Id<LirNode> result;
  if (isScalarKeyType(state, type)) {
    Id<LirNode> left = operandValue(state, node, 0);
    Id<LirNode> right = operandValue(state, node, 1);
    result = isFloatType(state.context, type)
                 ? lirFloatCompare(module, floatCompareCode(node.operation), left, right)
                 : lirIntCompare(
                       module,
                       integerCompareCode(node.operation, isSignedIntegerType(state.context, type)),
                       left, right);
  } else if (isEquality) {
    result = equalValues(state, type, operandSlot(state, node, 0), operandSlot(state, node, 1));
    // There is one helper for equality, so its result is flipped for the opposite question.
    if (node.operation == IrOperator::NotEqual) {
      result = lirNewNode(module, LirOpKind::Xor, Int8, result, boolConst(state, true));
    }
  } else if (isPlainTuple(state, type)) {
    using enum IrOperator;
    // All four orders come from one strict "before": a > b is before(b, a), a <= b is its
    // opposite, and a >= b is the opposite of before(a, b). For (1, 2) <= (1, 3) the operands are
    // swapped, (1, 3) is not before (1, 2), and the flip gives true.
    bool isSwapped = node.operation == Greater || node.operation == LessOrEqual;
    result = isBefore(state, type, operandSlot(state, node, isSwapped ? 1 : 0),
                      operandSlot(state, node, isSwapped ? 0 : 1));
    if (node.operation == LessOrEqual || node.operation == GreaterOrEqual) {
      result = lirNewNode(module, LirOpKind::Xor, Int8, result, boolConst(state, true));
    }
  } else {
    // The order is a number whose sign carries the answer, so it is compared with zero as a signed
    // value whatever the operands are: Less asks whether it is below 0.
    Id<LirNode> order =
        compareValues(state, type, operandSlot(state, node, 0), operandSlot(state, node, 1));
    result = lirIntCompare(module, integerCompareCode(node.operation, true), order,
                           constInt64(state, 0));
  }
  storeLocal(state, node.destination, result);
}

void lowerFieldAddress(CodegenState& state, const IrNode& node) {
  Id<Type> type = addressedType(state, operandType(state, node, 0));
  // The operand holds the address of the object, and the result is that address moved to the
  // field; nothing is read from the field here.
  Id<LirNode> address = lirAddOffset(state.module, operandValue(state, node, 0),
                                     fieldOffsetOrHeader(state, type, node.target));
  storeLocal(state, node.destination, address);
}

void lowerElementAddress(CodegenState& state, const IrNode& node) {
  const Type& container = state.context.types[node.type];
  Id<LirNode> object = operandValue(state, node, 0);
  // Any other integer in the node leaves out the bounds check for arrays and lists, so whoever
  // sets it must know that the index is in range.
  bool isChecked = node.integer == 0;
  Id<LirNode> address;
  if (container.kind == TypeKind::Array) {
    Id<LirNode> index = operandAsInt(state, node, 1);
    // The count of an array is part of its type and becomes a constant; that of a list has to be
    // loaded from the object when the program runs.
    if (isChecked) checkIndex(state, index, constInt64(state, container.count), node.location);
    address = elementAddress(state, object, index, typeSizeOf(state, container.first));
  } else if (container.kind == TypeKind::List) {
    Id<LirNode> index = operandAsInt(state, node, 1);
    if (isChecked) checkIndex(state, index, loadListCount(state, object), node.location);
    TypeKind element = state.context.types[container.first].kind;
    if (element == TypeKind::List || element == TypeKind::Struct) {
      offerToOptimizer(state, RuntimeFunction::ListFlattenRows);
      offerToOptimizer(state, RuntimeFunction::MemoryFree);
    }
    // Elements of an array start at the object itself, those of a list at the data pointer that is
    // loaded from it. With elements of 24 bytes, index 3 is 72 bytes from that start.
    address = elementAddress(state, loadListData(state, object), index,
                             typeSizeOf(state, container.first));
  } else {
    address = mapElementAddress(state, node);
  }
  storeLocal(state, node.destination, address);
}

/// Of what the operand is the address of.
LirHome addressHome(const CodegenState& state, const IrNode& node, int i) {
  return state.addressHomes[size_t(operandLocal(state, node, i).index)];
}

/// A field location is declaration * 65536 + position of the field.
constexpr int64_t fieldsPerDeclaration = 65536;

void lowerLoad(CodegenState& state, Id<IrNode> id, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> address = operandValue(state, node, 0);
  // For these loads the result is an address inside the object and no value is copied. The
  // location splits by division: 196613 is declaration 3, field 5.
  if (const int64_t* location = state.program.inlineListLoads.find(id)) {
    Id<Declaration> declaration{int32_t(*location / fieldsPerDeclaration)};
    int64_t field = *location % fieldsPerDeclaration;
    Id<Type> type =
        internType(state.context.types, {.kind = TypeKind::Reference, .declaration = declaration});
    // The operand already points to the ordinary field, so only the difference between the two
    // layouts is added. If the field is at 16 and its extended place at 48, the address moves by
    // 32.
    int64_t distance =
        extendedFieldLayout(state, type)[size_t(field)] - fieldOffset(state, type, field);
    return storeLocal(state, node.destination, lirAddOffset(module, address, distance));
  }
  // The home tells `copyValue` what kind of place it reads from; it is Unknown unless all
  // definitions of the address agree.
  copyValue(state, destinationSlot(state, node), address, destinationType(state, node),
            {.from = addressHome(state, node, 0)});
}

void lowerField(CodegenState& state, Id<IrNode> id, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> objectType = operandType(state, node, 0);
  Id<Type> type = addressedType(state, objectType);
  // The counterpart of the special case in `lowerLoad`. Here the operand is the start of the
  // object, so the whole extended offset is added, not a difference.
  if (state.program.inlineListLoads.contains(id)) {
    int64_t offset = extendedFieldLayout(state, type)[size_t(node.target)];
    return storeLocal(state, node.destination,
                      lirAddOffset(module, operandValue(state, node, 0), offset));
  }
  // A struct lies in the slot itself, so the slot is the base. For the other types the slot holds
  // a pointer, which must be loaded first.
  bool isInPlace = typeKindOf(state.context, objectType) == TypeKind::Struct;
  Id<LirNode> base = isInPlace ? operandSlot(state, node, 0) : operandValue(state, node, 0);
  Id<LirNode> field = fieldAddress(state, type, base, size_t(node.target));
  copyValue(state, destinationSlot(state, node), field, destinationType(state, node),
            {.from = LirHome::Field});
}

void lowerAllocation(CodegenState& state, const IrNode& node) {
  // Without an operand the object gets its extended size, which has to cover the places that
  // `extendedFieldLayout` gives; the plain size of the fields could be too small for them.
  Id<LirNode> object =
      node.operands.empty()
          ? newObject(state, node.type, extendedObjectSize(state, node.type))
          : callRuntimeFunction(state, RuntimeFunction::PoolAlloc,
                                {operandValue(state, node, 0), constInt64(state, node.integer)});
  storeLocal(state, node.destination, object);
}

void lowerIdentityComparison(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = operandType(state, node, 0);
  Id<LirNode> left = loadPointer(state, operandSlot(state, node, 0));
  Id<LirNode> right = loadPointer(state, operandSlot(state, node, 1));
  bool isShared = isSharedCellType(state.context, type);
  Id<LirNode> result;
  // Equal pointers decide the question unless the target uses workers and the type is a shared
  // cell or a parallel object. Then the runtime compares, with the offsets of the first two fields
  // to find what it needs.
  if (state.context.target.usesWorkers && (isShared || isParallelObjectType(state.context, type))) {
    // Several objects may stand for one object of another thread.
    Id<LirNode> same = callRuntimeFunction(
        state, RuntimeFunction::SameRecord,
        {left, right, constInt64(state, fieldOffset(state, type, 0)),
         constInt64(state, fieldOffset(state, type, 1)), constInt64(state, isShared ? 1 : 0)});
    // Turns the answer of the runtime into the same kind of bool that the pointer comparison
    // gives.
    result = lirIntCompare(module, LirCompareCode::NotEqual, same, boolConst(state, false));
  } else {
    result = lirIntCompare(module, LirCompareCode::Equal, left, right);
  }
  storeLocal(state, node.destination, result);
}

void lowerWrap(CodegenState& state, const IrNode& node) {
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  // The order matters: zeros written after `markPresent` could erase the mark. Types whose null is
  // all zeros skip the clearing.
  if (!isNullAtZero(state, type)) storeZero(state, slot, type);
  markPresent(state, type, slot);
  copyValue(state, nullablePayloadAddress(state, type, slot), operandSlot(state, node, 0),
            operandType(state, node, 0));
}

void lowerFailure(CodegenState& state, const IrNode& node) {
  callRuntimeFunction(state, RuntimeFunction::Fail,
                      {operandValue(state, node, 0), locationValue(state, node.location)},
                      node.location);
  // Nothing may follow a failure in this block, so it is closed here.
  lirUnreachable(state.module);
}

void lowerReturn(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = state.program.functions[state.currentFunction].resultType;
  if (node.operands.empty() || isNoValue(state, type)) return lirReturn(module);
  Id<LirNode> slot = operandSlot(state, node, 0);
  // A result of this class goes into the memory behind the hidden pointer, which
  // `lowerFunctionToLir` took as the first parameter, and the same pointer is also returned. Other
  // results are returned as a value.
  if (valueClass(state, type) == ValueClass::Address) {
    copyValue(state, state.resultPointer, slot, type);
    return lirReturn(module, state.resultPointer);
  }
  lirReturn(module, argumentValue(state, slot, type));
}

/// The local gets the address of the record instead of a copy.
void lowerView(CodegenState& state, const IrNode& node) {
  if (node.kind == IrNodeKind::Default) return;  // nobody reads it
  // The operand of a load holds the address already; for other kinds the value lies in the slot of
  // the operand, so the address of that slot is taken. As nothing is copied, a later change of the
  // record shows through the view, and the record must stay in place while the view is read.
  Id<LirNode> address =
      node.kind == IrNodeKind::Load ? operandValue(state, node, 0) : operandSlot(state, node, 0);
  // Goes straight to `localSlots`, because it is the pointer in the slot of the view that changes,
  // not the record behind it.
  lirStore(state.module, Pointer, address, state.localSlots[size_t(node.destination.index)]);
  // No bytes are copied, yet the view counts as an owner, so the references inside the record are
  // retained where they lie.
  if (node.kind == IrNodeKind::CopyRetain) {
    retainValueAt(state, destinationType(state, node), address);
  }
}

}  // namespace

void lowerIrInstruction(CodegenState& state, Id<IrNode> id) {
  LowIrModule& module = state.module;
  const IrNode& node = state.program.nodes[id];
  auto slotOf = [&](int i) { return operandSlot(state, node, i); };
  // Jump targets are positions in the list of blocks of the function, not block ids; `blockMap`
  // has the same order.
  auto blockAt = [&](int32_t position) { return state.blockMap[size_t(position)]; };
  state.currentLocation = node.location;
  // Must come before the switch: the slot of a view has room for one pointer, and an ordinary copy
  // would write a whole record there.
  if (node.destination && isView(state, node.destination)) return lowerView(state, node);
  switch (node.kind) {
    case IrNodeKind::Constant: return lowerConstant(state, node);
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain: {
      Id<Type> type = destinationType(state, node);
      // The copy comes before the retain, which works on the value in the destination and would
      // otherwise count what was there before.
      copyValue(state, destinationSlot(state, node), slotOf(0), type);
      if (node.kind == IrNodeKind::CopyRetain) {
        retainValueAt(state, type, destinationSlot(state, node));
      }
      return;
    }
    case IrNodeKind::Retain: return retainValueAt(state, operandType(state, node, 0), slotOf(0));
    case IrNodeKind::Release: return releaseValueAt(state, operandType(state, node, 0), slotOf(0));
    case IrNodeKind::Default:
      // Scratch in a shared global is not cleared, here or at the start of the function, so code
      // that uses it has to write it first.
      if (state.localInSharedGlobal[size_t(node.destination.index)] != 0) return;
      return storeZero(state, destinationSlot(state, node), destinationType(state, node));
    case IrNodeKind::Binary: return lowerBinaryOperator(state, node);
    case IrNodeKind::Unary: return lowerUnaryOperator(state, node);
    case IrNodeKind::Compare: return lowerComparison(state, node);
    case IrNodeKind::Convert:
      // The target type comes from the node, the source type from the operand.
      return storeLocal(state, node.destination,
                        convertValue(state, operandValue(state, node, 0),
                                     operandType(state, node, 0), node.type));
    case IrNodeKind::LocalAddress: return storeLocal(state, node.destination, slotOf(0));
    case IrNodeKind::FieldAddress: return lowerFieldAddress(state, node);
    case IrNodeKind::ElementAddress: return lowerElementAddress(state, node);
    case IrNodeKind::Load: return lowerLoad(state, id, node);
    case IrNodeKind::Store:
      // Operand 0 is the address and operand 1 the value. The home describes the place written to,
      // so it is passed as `to`, where a load passes `from`.
      return copyValue(state, operandValue(state, node, 0), slotOf(1), operandType(state, node, 1),
                       {.to = addressHome(state, node, 0)});
    case IrNodeKind::Field: return lowerField(state, id, node);
    case IrNodeKind::Allocate: return lowerAllocation(state, node);
    case IrNodeKind::Free:
      callRuntimeFunction(state, RuntimeFunction::ObjectFree, {operandValue(state, node, 0)});
      return;
    case IrNodeKind::Call: return lowerCall(state, node);
    case IrNodeKind::CallSlot: return lowerDispatchCall(state, node);
    case IrNodeKind::CallForeign: return lowerForeignFunctionCall(state, node);
    case IrNodeKind::Builtin: return lowerBuiltinOperation(state, node);
    case IrNodeKind::ToInterface: return lowerToInterface(state, node);
    case IrNodeKind::Cast: return lowerInterfaceCast(state, node);
    case IrNodeKind::Same: return lowerIdentityComparison(state, node);
    case IrNodeKind::Wrap: return lowerWrap(state, node);
    case IrNodeKind::HasValue:
      return storeLocal(state, node.destination,
                        nullableHasValue(state, operandType(state, node, 0), slotOf(0)));
    case IrNodeKind::Payload:
      // Nothing here tests whether there is a value; that is the separate `HasValue` instruction,
      // which has to guard this one where null is possible.
      return copyValue(state, destinationSlot(state, node),
                       nullablePayloadAddress(state, operandType(state, node, 0), slotOf(0)),
                       destinationType(state, node));
    case IrNodeKind::Fail: return lowerFailure(state, node);
    case IrNodeKind::Unused: return;
    case IrNodeKind::Jump: return lirBranch(module, blockAt(node.thenBlock));
    case IrNodeKind::Branch:
      lirCondBranch(module, operandValue(state, node, 0), blockAt(node.thenBlock),
                    blockAt(node.elseBlock));
      return;
    case IrNodeKind::Return: return lowerReturn(state, node);
    case IrNodeKind::Unreachable: return lirUnreachable(module);
    case IrNodeKind::FunctionReference: {
      // The address needs just a declaration, so the function may be one whose body is lowered
      // later.
      Id<LirFunction> function = declareLirFunction(state, Id<IrFunction>{node.target});
      return storeLocal(state, node.destination,
                        lirGlobalAddress(module, module.functions[function].symbol));
    }
    case IrNodeKind::CallValue: return lowerCallValue(state, node);
  }
}

}  // namespace rung
