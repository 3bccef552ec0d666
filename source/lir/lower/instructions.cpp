#include "lir/lower/instructions.h"

#include "lir/lower/binary_operators.h"
#include "lir/lower/builtin_operations.h"
#include "lir/lower/callbacks.h"
#include "lir/lower/dispatch_calls.h"
#include "lir/lower/foreign_calls.h"
#include "lir/lower/function_lowering.h"
#include "lir/lower/global_initializer.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/interface_casts.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/tagged_foreign_calls.h"
#include "lir/lower/type_helpers.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr LirValueType pointer = LirValueType::Pointer;
constexpr LirValueType int64 = LirValueType::Int64;
constexpr LirValueType int8 = LirValueType::Int8;

constexpr std::string_view virtualMachineLibrary = "vm";
constexpr std::string_view systemLibrary = "system";
constexpr std::string_view servicePrefix = "RuntimeServices.";

Id<LirNode> loadPointer(CodegenState& state, Id<LirNode> address) {
  return lirLoad(state.module, pointer, address);
}

/// What an address type points to; other types stay.
Id<Type> addressedType(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Address ? row.first : type;
}

Id<LirNode> destinationSlot(const CodegenState& state, const IrNode& node) {
  return localSlot(state, node.destination);
}

void lowerConstant(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = node.type ? node.type : localType(state, node.destination);
  LirValueType scalar = lirTypeOf(state, type);
  TypeKind kind = typeKindOf(state.context, type);
  if (node.isZero || kind == TypeKind::Nullable || scalar == LirValueType::None) {
    storeZero(state, destinationSlot(state, node), localType(state, node.destination));
    return;
  }
  Id<LirNode> value;
  if (kind == TypeKind::String) {
    value = stringLiteralConstant(state, node.string);
  } else if (isFloat(scalar)) {
    value = lirFloatConst(module, scalar, node.real);
  } else {
    value = lirIntConst(module, scalar,
                        kind == TypeKind::Bool ? int64_t(node.integer != 0) : node.integer);
  }
  lirStore(module, scalar, value, destinationSlot(state, node));
}

void lowerUnaryOperator(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  LirValueType type = lirTypeOf(state, localType(state, node.destination));
  Id<LirNode> value = operandValue(state, node, 0);
  Id<LirNode> result;
  if (node.operation == IrOperator::Not) {
    result = lirNewNode(module, LirOpKind::Xor, int8, value, boolConst(state, true));
  } else if (node.operation == IrOperator::Complement) {
    result = lirNewNode(module, LirOpKind::Not, type, value);
  } else if (isFloat(type)) {
    result = lirNewNode(module, LirOpKind::FloatNegate, type, value);
  } else {
    result = lirNewNode(module, LirOpKind::Subtract, type, lirIntConst(module, type, 0), value);
  }
  storeLocal(state, node.destination, result);
}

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
    if (node.operation == IrOperator::NotEqual) {
      result = lirNewNode(module, LirOpKind::Xor, int8, result, boolConst(state, true));
    }
  } else {
    Id<LirNode> order =
        compareValues(state, type, operandSlot(state, node, 0), operandSlot(state, node, 1));
    result = lirIntCompare(module, integerCompareCode(node.operation, true), order,
                           constInt64(state, 0));
  }
  storeLocal(state, node.destination, result);
}

void lowerFieldAddress(CodegenState& state, const IrNode& node) {
  Id<Type> type = addressedType(state, operandType(state, node, 0));
  Id<LirNode> address = lirAddOffset(state.module, operandValue(state, node, 0),
                                     fieldOffsetOrHeader(state, type, node.target));
  storeLocal(state, node.destination, address);
}

void lowerElementAddress(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  const Type& container = state.context.types[node.type];
  Id<LirNode> object = operandValue(state, node, 0);
  bool isChecked = node.integer == 0;
  auto elementAt = [&](Id<LirNode> data, Id<LirNode> index) {
    Id<LirNode> size = constInt64(state, typeSizeOf(state, container.first));
    Id<LirNode> offset = lirNewNode(module, LirOpKind::Multiply, int64, index, size);
    return lirNewNode(module, LirOpKind::Offset, pointer, data, offset);
  };
  Id<LirNode> address;
  if (container.kind == TypeKind::Array) {
    Id<LirNode> index = operandAsInt(state, node, 1);
    if (isChecked) checkIndex(state, index, constInt64(state, container.count), node.location);
    address = elementAt(object, index);
  } else if (container.kind == TypeKind::List) {
    Id<LirNode> index = operandAsInt(state, node, 1);
    if (isChecked) {
      Id<LirNode> count =
          lirRawLoad(module, int64, lirAddOffset(module, object, ListLayout::count));
      checkIndex(state, index, count, node.location);
    }
    Id<LirNode> data = lirRawLoad(module, pointer, lirAddOffset(module, object, ListLayout::data));
    address = elementAt(data, index);
  } else if (isWordKeyedWordMap(state, node.type)) {
    Id<LirNode> key = lirLoad(module, int64, operandSlot(state, node, 1));
    address = callRuntimeFunction(state, RuntimeFunction::MapAtWord,
                                  {object, key, int64Const(state, node.location)}, node.location);
  } else {
    address = callRuntimeFunction(
        state, RuntimeFunction::MapAt,
        {object, operandSlot(state, node, 1), int64Const(state, node.location)}, node.location);
  }
  storeLocal(state, node.destination, address);
}

/// A field location is declaration * 65536 + position of the field.
constexpr int64_t fieldsPerDeclaration = 65536;

void lowerLoad(CodegenState& state, Id<IrNode> id, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> address = operandValue(state, node, 0);
  if (const int64_t* location = state.program.fieldReadLocations.find(id)) {
    Id<Declaration> declaration{int32_t(*location / fieldsPerDeclaration)};
    int64_t field = *location % fieldsPerDeclaration;
    Id<Type> type =
        internType(state.context.types, {.kind = TypeKind::Reference, .declaration = declaration});
    int64_t distance =
        extendedFieldLayout(state, type)[size_t(field)] - fieldOffset(state, type, field);
    return storeLocal(state, node.destination, lirAddOffset(module, address, distance));
  }
  copyValue(state, destinationSlot(state, node), address, localType(state, node.destination));
}

void lowerField(CodegenState& state, Id<IrNode> id, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> objectType = operandType(state, node, 0);
  Id<Type> type = addressedType(state, objectType);
  if (state.program.fieldReadLocations.contains(id)) {
    int64_t offset = extendedFieldLayout(state, type)[size_t(node.target)];
    return storeLocal(state, node.destination,
                      lirAddOffset(module, operandValue(state, node, 0), offset));
  }
  bool isInPlace = typeKindOf(state.context, objectType) == TypeKind::Struct;
  Id<LirNode> base = isInPlace ? operandSlot(state, node, 0) : operandValue(state, node, 0);
  Id<LirNode> field = lirAddOffset(module, base, fieldOffset(state, type, node.target));
  copyValue(state, destinationSlot(state, node), field, localType(state, node.destination));
}

Id<LirNode> newObject(CodegenState& state, Id<Type> type, int64_t size) {
  Id<IrRecord> record = state.program.recordByType.valueOr(type, {});
  return callRuntimeFunction(state, RuntimeFunction::ObjectAlloc,
                             {constInt64(state, size), recordTypeDescriptorAddress(state, record)});
}

void lowerAllocation(CodegenState& state, const IrNode& node) {
  Id<LirNode> object =
      node.operands.empty()
          ? newObject(state, node.type, extendedObjectSize(state, node.type))
          : callRuntimeFunction(state, RuntimeFunction::PoolAlloc, {operandValue(state, node, 0)});
  storeLocal(state, node.destination, object);
}

/// Calls the function, whose receiver, if it has one, is the first argument, and stores the result.
void callAndStore(CodegenState& state, const IrNode& node, Id<IrFunction> callee,
                  LirValues arguments) {
  Id<LirNode> resultSlot = node.destination ? destinationSlot(state, node) : Id<LirNode>{};
  Id<LirNode> value = callIrFunction(state, callee, arguments, resultSlot, node.location);
  Id<Type> resultType = state.program.functions[callee].resultType;
  if (node.destination && !isNoValue(state, resultType) &&
      !returnsViaHiddenPointer(state, callee)) {
    lirStore(state.module, valueClassType(state, resultType), value, resultSlot);
  }
}

std::vector<Id<LirNode>> argumentValues(CodegenState& state, const IrNode& node, int first) {
  std::vector<Id<LirNode>> arguments;
  for (int i = first; i < node.operands.count; i++) {
    arguments.push_back(
        argumentValue(state, operandSlot(state, node, i), operandType(state, node, i)));
  }
  return arguments;
}

void lowerCall(CodegenState& state, const IrNode& node) {
  Id<IrFunction> callee{node.target};
  // The receiver of a record without members is not passed, so it needs no value.
  bool skipsReceiver = hasEmptyStructReceiver(state, callee);
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, skipsReceiver ? 1 : 0);
  if (skipsReceiver) arguments.insert(arguments.begin(), Id<LirNode>{});
  callAndStore(state, node, callee, arguments);
}

/// A function of a block with the tag `runtime`: its code stands in the core library.
void lowerServiceCall(CodegenState& state, const IrNode& node, Text name) {
  const Id<IrFunction>* service = state.runtimeFunctions.find(Text(joinTexts(servicePrefix, name)));
  check(service != nullptr, "the core library has the service");
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, 0);
  if (hasEmptyStructReceiver(state, *service)) {
    arguments.insert(arguments.begin(), Id<LirNode>{});
  }
  callAndStore(state, node, *service, arguments);
}

void lowerForeignFunctionCall(CodegenState& state, const IrNode& node) {
  const DeclaredFunction& function =
      state.program.declaredFunctions[Id<DeclaredFunction>{node.target}];
  switch (state.program.libraries[function.library].libraryClass) {
    case ForeignLibraryClass::Runtime: return lowerServiceCall(state, node, function.externalName);
    case ForeignLibraryClass::System:
    case ForeignLibraryClass::File:
    case ForeignLibraryClass::StaticFile: return lowerForeignCall(state, node);
    case ForeignLibraryClass::Host: return lowerHostImportCall(state, node);
    case ForeignLibraryClass::Intrinsic:
      return lowerIntrinsicCall(state, node, function.externalName);
    case ForeignLibraryClass::VirtualMachine:
      return lowerExternalCall(state, node, virtualMachineLibrary);
    case ForeignLibraryClass::Reserved: return lowerExternalCall(state, node, systemLibrary);
  }
}

void lowerToInterface(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> valueType = operandType(state, node, 0);
  Id<LirNode> value = operandSlot(state, node, 0);
  Id<LirNode> object, table;
  if (typeKindOf(state.context, valueType) != TypeKind::Interface && node.target >= 0) {
    table = lirGlobalAddress(module, dispatchTable(state, Id<IrImplementation>{node.target}));
    if (typeKindOf(state.context, valueType) == TypeKind::Reference) {
      object = loadPointer(state, value);
    } else {
      object = newObject(state, valueType, boxedStructSize(state, valueType));
      copyValue(state, lirAddOffset(module, object, ObjectLayout::fields), value, valueType);
    }
  } else {
    object = loadPointer(state, value);
    table = loadPointer(state, lirAddOffset(module, value, InterfaceValueLayout::table));
    Id<IrInterface> interface = state.program.interfaceByType.valueOr(node.type, {});
    // A callback type that stands for a function of an interface uses the table of that interface.
    if (interface && !state.context.declarations[state.program.interfaces[interface].declaration]
                          .callbackInterface) {
      table = lookupInterfaceTable(state, interface, table);
    }
  }
  Id<LirNode> result = destinationSlot(state, node);
  lirStore(module, pointer, object, result);
  lirStore(module, pointer, table, lirAddOffset(module, result, InterfaceValueLayout::table));
}

void lowerIdentityComparison(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = operandType(state, node, 0);
  Id<LirNode> left = loadPointer(state, operandSlot(state, node, 0));
  Id<LirNode> right = loadPointer(state, operandSlot(state, node, 1));
  bool isShared = isFlaggedDeclTypeB(state.context, type);
  Id<LirNode> result;
  if (state.context.target.extraPassWeb && (isShared || isFlaggedDeclTypeA(state.context, type))) {
    // Several objects may stand for one object of another thread.
    Id<LirNode> same = callRuntimeFunction(
        state, RuntimeFunction::SameRecord,
        {left, right, constInt64(state, fieldOffset(state, type, 0)),
         constInt64(state, fieldOffset(state, type, 1)), constInt64(state, isShared ? 1 : 0)});
    result = lirIntCompare(module, LirCompareCode::NotEqual, same, boolConst(state, false));
  } else {
    result = lirIntCompare(module, LirCompareCode::Equal, left, right);
  }
  storeLocal(state, node.destination, result);
}

void lowerWrap(CodegenState& state, const IrNode& node) {
  Id<Type> type = localType(state, node.destination);
  Id<LirNode> slot = destinationSlot(state, node);
  if (!isNullableOfManaged(state, type)) {
    storeZero(state, slot, type);
    lirStore(state.module, int8, boolConst(state, true), slot);
  }
  copyValue(state, nullablePayloadAddress(state, type, slot), operandSlot(state, node, 0),
            operandType(state, node, 0));
}

void lowerFailure(CodegenState& state, const IrNode& node) {
  callRuntimeFunction(state, RuntimeFunction::Fail,
                      {operandValue(state, node, 0), int64Const(state, node.location)},
                      node.location);
  lirUnreachable(state.module);
}

void lowerReturn(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> type = state.program.functions[state.currentFunction].resultType;
  if (node.operands.empty() || isNoValue(state, type)) return lirReturn(module);
  Id<LirNode> slot = operandSlot(state, node, 0);
  if (valueClass(state, type) == ValueClass::Address) {
    lirCopy(module, state.resultPointer, slot, typeSizeOf(state, type));
    return lirReturn(module, state.resultPointer);
  }
  lirReturn(module, argumentValue(state, slot, type));
}

void lowerCallValue(CodegenState& state, const IrNode& node) {
  std::vector<Id<LirNode>> arguments = argumentValues(state, node, 1);
  Id<LirNode> call = lirCallIndirect(state.module, operandValue(state, node, 0), LirValueType::None,
                                     arguments, node.location);
  const TargetRecord& target = state.context.target;
  if (target.platform == Platform::Web && !target.useVirtualMachine && !state.libraryBuild &&
      node.target >= 0) {
    state.module.nodes[call].maySuspend =
        state.context.functions[Id<Function>{node.target}].maySuspend;
  }
}

}  // namespace

void lowerIrInstruction(CodegenState& state, Id<IrNode> id) {
  LowIrModule& module = state.module;
  const IrNode& node = state.program.nodes[id];
  auto slotOf = [&](int i) { return operandSlot(state, node, i); };
  auto blockAt = [&](int32_t position) { return state.blockMap[size_t(position)]; };
  state.currentLocation = node.location;
  switch (node.kind) {
    case IrNodeKind::Constant: return lowerConstant(state, node);
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain: {
      Id<Type> type = localType(state, node.destination);
      copyValue(state, destinationSlot(state, node), slotOf(0), type);
      if (node.kind == IrNodeKind::CopyRetain) {
        retainValueAt(state, type, destinationSlot(state, node));
      }
      return;
    }
    case IrNodeKind::Retain: return retainValueAt(state, operandType(state, node, 0), slotOf(0));
    case IrNodeKind::Release: return releaseValueAt(state, operandType(state, node, 0), slotOf(0));
    case IrNodeKind::Default:
      if (state.localInSharedGlobal[size_t(node.destination.index)] != 0) return;
      return storeZero(state, destinationSlot(state, node), localType(state, node.destination));
    case IrNodeKind::Binary: return lowerBinaryOperator(state, node);
    case IrNodeKind::Unary: return lowerUnaryOperator(state, node);
    case IrNodeKind::Compare: return lowerComparison(state, node);
    case IrNodeKind::Convert:
      return storeLocal(state, node.destination,
                        convertValue(state, operandValue(state, node, 0),
                                     operandType(state, node, 0), node.type));
    case IrNodeKind::LocalAddress: return storeLocal(state, node.destination, slotOf(0));
    case IrNodeKind::FieldAddress: return lowerFieldAddress(state, node);
    case IrNodeKind::ElementAddress: return lowerElementAddress(state, node);
    case IrNodeKind::Load: return lowerLoad(state, id, node);
    case IrNodeKind::Store:
      return copyValue(state, operandValue(state, node, 0), slotOf(1), operandType(state, node, 1));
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
      return copyValue(state, destinationSlot(state, node),
                       nullablePayloadAddress(state, operandType(state, node, 0), slotOf(0)),
                       localType(state, node.destination));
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
      Id<LirFunction> function = declareLirFunction(state, Id<IrFunction>{node.target});
      return storeLocal(state, node.destination,
                        lirGlobalAddress(module, module.functions[function].symbol));
    }
    case IrNodeKind::CallValue: return lowerCallValue(state, node);
  }
}

}  // namespace rung
