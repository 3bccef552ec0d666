/*
 * Turns a value of one type into a value of another, and makes copies that share nothing with
 * their source, by emitting IR nodes into the current function. lowerConversion chooses by the
 * kind of the target type; interface targets go through makeInterfaceValue, which may box the
 * value and call lowerConversion again. emitValueCopy chooses between a plain copy, a runtime copy
 * and a save and load pair, and separateValue avoids the full copy where a temporary can be handed
 * over. lowerCopiedArguments applies separateValue to each argument of a call and pins the results
 * until the caller releases them.
 */
#include "ir/conversions.h"

#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "ir/ir_functions.h"
#include "ir/places.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Rows are shared: a linear search for the same interface and type comes first, and a new row is
// added only when it fails. An empty interface is a valid key too and gives a row without
// functions.
Id<IrImplementation> findImplementation(LoweringState& state, Id<IrInterface> interface,
                                        Id<Type> type) {
  for (Id<IrImplementation> id : state.program.implementations.ids()) {
    const IrImplementation& row = state.program.implementations[id];
    if (row.interface == interface && row.type == type) return id;
  }
  IrImplementation row{.interface = interface, .type = type};
  Id<Declaration> declaration = state.context.types[type].declaration;
  if (interface) {
    for (Id<Function> slot : state.program.interfaces[interface].slots) {
      Id<Function> method =
          findMethodByName(state.context, declaration, state.context.functions[slot].name);
      // A slot without a matching method still gets an empty entry, so that entry i of the row
      // belongs to slot i of the interface.
      row.functions.push_back(method ? irFunctionOf(state, method) : Id<IrFunction>{});
    }
  }
  return state.program.implementations.add(std::move(row));
}

Id<IrLocal> makeInterfaceValue(LoweringState& state, Id<IrLocal> value, Id<Type> from, Id<Type> to,
                               SourceLocation location) {
  // A value record has to be boxed first. The box has the reference type, so the conversion starts
  // again from that type.
  if (isValueRecordType(state.context, from)) {
    Id<Type> reference = referenceTypeOf(state.context, from);
    return lowerConversion(state, boxValue(state, reference, value, location), reference, to,
                           location);
  }
  // Stays empty when the source is an interface already; the node then carries the index of the
  // empty id instead of that of a table.
  Id<IrImplementation> implementation{};
  if (kindOf(state, from) != TypeKind::Interface) {
    // A callback type that stands for a function of an interface uses the table of that interface.
    const Declaration& target = state.context.declarations[state.context.types[to].declaration];
    Id<Type> tableType = target.callbackInterface
                             ? state.context.declarations[target.callbackInterface].valueType
                             : to;
    // A type that is not registered as an interface gives an empty id here, and so a row without
    // functions.
    Id<IrInterface> interface = state.program.interfaceByType.valueOr(tableType, {});
    implementation = findImplementation(state, interface, from);
    if (kindOf(state, from) == TypeKind::Struct) {
      if (const Id<IrRecord>* record = state.program.recordByType.find(from)) {
        state.program.records[*record].usedAsInterface = true;
      }
    }
  }
  Id<IrLocal> result = newLocal(state, to);
  IrNode& node =
      state.program.nodes[emitNode(state, IrNodeKind::ToInterface, result, {value}, location)];
  node.type = to;
  node.target = implementation.index;
  return result;
}

/// A copy of a record that carries itself to other threads: `save` gives a handle, and `load` of a
/// fresh object takes it.
Id<IrLocal> copyPortable(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  // Relies on the isPortableRecord test in emitValueCopy: the ids found for save and load are used
  // without a test of their own.
  Id<Type> type = irLocalType(state, value);
  Id<Declaration> declaration = state.context.types[type].declaration;
  bool isValueRecord = isValueRecordReference(state.context, type);
  // Methods of a value record take the address of the payload inside the box, while other records
  // are passed as they are. Both save and load need this.
  auto receiverOf = [&](Id<IrLocal> object) {
    return isValueRecord ? payloadAddress(state, object, type, location) : object;
  };
  Id<Function> save = findMethodByName(state.context, declaration, saveName);
  Id<Function> load = findMethodByName(state.context, declaration, loadName);
  Id<IrLocal> handle =
      emitDirectCall(state, irFunctionOf(state, save), intType, {receiverOf(value)}, location);
  // The fresh object needs constructor arguments although no call supplies them, so each comes
  // from the expression stored with its parameter. Parameters that callers do not give are left
  // out.
  std::vector<IrValue> arguments;
  if (Id<Function> constructor = state.context.declarations[declaration].constructor) {
    for (Id<Parameter> parameter : state.context.functions[constructor].parameters) {
      if (!isGivenByCallers(state.context, parameter)) continue;
      const Parameter& row = state.context.parameters[parameter];
      arguments.push_back(lowerExpressionAs(state, row.typeNode, row.type));
    }
  }
  Id<IrFunction> constructor = isValueRecord ? allocatingConstructor(state, declaration)
                                             : valueConstructor(state, declaration);
  Id<IrLocal> copy = emitDirectCall(state, constructor, type, localsOf(arguments), location);
  // The argument temporaries must live through the constructor call, so they are released only
  // after it.
  releaseTemporaries(state, arguments, location);
  emitDirectCall(state, irFunctionOf(state, load), {}, {receiverOf(copy), handle}, location);
  return copy;
}

}  // namespace

// Types are compared by id. An empty target or an invalid type on either side counts as no
// conversion, so lowerConversion hands such values back untouched.
bool needsConversion(const LoweringState& state, Id<Type> from, Id<Type> to) {
  return to && from != to && !isInvalidType(state.context, from) &&
         !isInvalidType(state.context, to);
}

Id<IrLocal> lowerConversion(LoweringState& state, Id<IrLocal> value, Id<Type> from, Id<Type> to,
                            SourceLocation location) {
  if (!needsConversion(state, from, to)) return value;
  switch (kindOf(state, to)) {
    case TypeKind::Nullable: {
      if (kindOf(state, from) == TypeKind::Null) return emitZeroConstant(state, to, location);
      // Goes from one nullable type to another without a node, even when their ids differ.
      if (kindOf(state, from) == TypeKind::Nullable) return value;
      Id<Type> element = state.context.types[to].first;
      // The value becomes the element type before it is wrapped. For an int going to a nullable
      // interface, this inner call makes the interface value and Wrap then encloses it.
      Id<IrLocal> payload = lowerConversion(state, value, from, element, location);
      Id<IrLocal> result = newLocal(state, to);
      Id<IrNode> wrap = emitNode(state, IrNodeKind::Wrap, result, {payload}, location);
      state.program.nodes[wrap].type = to;
      return result;
    }
    case TypeKind::Interface: return makeInterfaceValue(state, value, from, to, location);
    case TypeKind::Weak: {
      Id<IrLocal> weak =
          emitOperation(state, BuiltinOperation::WeakFromReference, to, {value}, location);
      // The value was owned and the weak result does not take that reference over, so it is given
      // back here, after the operation has read it.
      emitReleaseIfRefCounted(state, value, location);
      return weak;
    }
    default: break;
  }
  // Pointer-sized integers have another width on some targets.
  if (isIntegerType(state.context, from) && isIntegerType(state.context, to)) {
    return emitConvert(state, value, to, location);
  }
  return value;
}

// The order of the tests matters: a type that is not counted gets a plain copy before the question
// of save and load comes up.
Id<IrLocal> emitValueCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  Id<Type> type = irLocalType(state, value);
  if (!isCounted(state, value)) return emitPlainCopy(state, value, location);
  if (isPortableRecord(state.context, type)) {
    return copyPortable(state, value, location);
  }
  return emitOperation(state, BuiltinOperation::CopyValue, type, {value}, location);
}

Id<IrLocal> separateValue(LoweringState& state, IrValue value, SourceLocation location) {
  Id<Type> type = irLocalType(state, value.local);
  // A portable record is excluded even as a temporary, since its copy has to go through save and
  // load.
  bool canTakeOver =
      value.isTemporary && isCounted(state, value.local) && !isPortableRecord(state.context, type);
  if (!canTakeOver) {
    Id<IrLocal> copy = emitValueCopy(state, value.local, location);
    // The temporary is the source of the copy, so its release has to follow. For a value that is
    // no temporary, nothing is released.
    releaseIfTemporary(state, value, location);
    return copy;
  }
  Id<IrLocal> separated =
      emitOperation(state, BuiltinOperation::CopyValue, type, {value.local}, location);
  // The operation just emitted is the last node of the block, so the mark lands on it. The 1 sets
  // it apart from the CopyValue of emitValueCopy, and no release follows on this path.
  state.program.nodes[lastNodeOfCurrentBlock(state)].integer = 1;
  return separated;
}

std::vector<Id<IrLocal>> lowerCopiedArguments(LoweringState& state, Id<SyntaxNode> call,
                                              Id<Function> function,
                                              std::vector<Id<IrLocal>>& copies) {
  std::vector<Id<IrLocal>> operands;
  int position = 0;
  for (Id<Parameter> parameter : state.context.functions[function].parameters) {
    // The position advances before the test below, so skipped parameters count as well. With three
    // parameters of which the second is skipped, the others ask for arguments 0 and 2.
    Id<SyntaxNode> given = argumentForParameter(state.context, call, position++);
    if (!isGivenByCallers(state.context, parameter)) continue;
    const Parameter& row = state.context.parameters[parameter];
    Id<SyntaxNode> node = given ? given : row.typeNode;
    SourceLocation location = syntaxOf(state, node).location;
    Id<Type> type = row.isReadOnly ? row.type : parameterTypeOf(state.context, parameter);
    Id<IrLocal> copy = separateValue(state, lowerExpressionAs(state, node, type), location);
    // Wrapped as a temporary because pinTemporary ignores everything else. The pin is set before
    // the next argument is lowered.
    pinTemporary(state, temporary(copy));
    copies.push_back(copy);
    // A read-only parameter receives an address inside the copy, not the copy. The operands
    // therefore cannot serve for the release; that needs `copies`.
    operands.push_back(row.isReadOnly ? payloadAddress(state, copy, row.type, location) : copy);
  }
  return operands;
}

}  // namespace rung
