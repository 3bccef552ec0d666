/*
 * Writes the code that compares, hashes, orders and prints values, both inline and as helper
 * functions for a type. `equalValues`, `compareValues`, `hashValue` and `appendValueText` take
 * addresses, handle simple kinds with a few nodes or a library call, and call a helper for
 * composed ones. The body of such a helper walks the members and goes back to these four, so
 * nested types unfold step by step. The two sides must agree on which kinds are composed, or a
 * helper would call itself without end. Code goes to `module.currentBlock`, which the writers move
 * as they branch. The element variants at the end serve the descriptors and guard against
 * containers that change during a call.
 */
#include "lir/lower/type_helpers.h"

#include "lir/lower/branching.h"
#include "lir/lower/function_declarations.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/number_conversions.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/language_words.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

// Odd, so multiplying modulo 2^64 maps different inputs to different products.
constexpr int64_t hashMultiplier = int64_t(0x9e3779b97f4a7c15);
constexpr int64_t aggregateHashStart = int64_t(0x840048c8b01a50e4);
constexpr int64_t aggregateHashMultiplier = 0x100000001b3;
constexpr std::string_view absentText = "null";
constexpr std::string_view openingText = "(";
constexpr std::string_view closingText = ")";
constexpr std::string_view successText = "success(";
constexpr std::string_view failureText = "failure(";
constexpr std::string_view memberSeparator = ", ";
constexpr std::string_view oneMemberMarker = ",";
constexpr std::string_view nameValueText = "=";

/// A function that the record has for the purpose; none for other types.
Id<IrFunction> ownFunction(const CodegenState& state, Id<Type> type,
                           Id<IrFunction> IrRecord::*purpose) {
  // Types without a record give the empty id, which callers test like a missing function.
  Id<IrRecord> record = recordOf(state, type);
  return record ? state.program.records[record].*purpose : Id<IrFunction>{};
}

// Through these kinds a function can reach objects outside the value it was given.
bool leadsToObject(const CompilationContext& context, Id<Type> type) {
  return anyInside(context, type, [&](Id<Type> part) {
    switch (typeKindOf(context, part)) {
      case TypeKind::Reference:
      case TypeKind::Interface:
      case TypeKind::Registration:
      case TypeKind::Weak: return true;
      default: return false;
    }
  });
}

/// Whether the container of the value could change while the function runs that a record in the
/// type has for the purpose: it gets there through an object, or outside code calls back.
bool mayChangeContainer(CodegenState& state, Id<Type> type, Id<IrFunction> IrRecord::*purpose,
                        Set<Id<Type>>& met) {
  // A type met again answers false, which ends the walk for recursive types; its first visit
  // already contributes the real answer.
  if (!met.add(type)) return false;
  // A boxed record is looked up as its struct, where the function and the members are found.
  Id<Type> record = isBoxedRecordType(state, type) ? structTypeOf(state.context, type) : type;
  // A function of the record's own replaces the walk over its members, so the members are not
  // asked here.
  if (ownFunction(state, record, purpose)) {
    return leadsToObject(state.context, type) || mayBeCalledBack(state);
  }
  return anyPart(state.context, record,
                 [&](Id<Type> part) { return mayChangeContainer(state, part, purpose, met); });
}

/// A copy of the value at the address, to be ended with `releaseValueAt`.
Id<LirNode> holdValue(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  Id<LirNode> held = newValueSlot(state, type);
  copyValue(state, held, address, type);
  // The copy needs counts of its own: the container may drop the original while the copy is still
  // in use.
  retainValueAt(state, type, held);
  return held;
}

// Helpers return truth values as 64 bits, while comparisons give a narrower one.
Id<LirNode> widen(CodegenState& state, Id<LirNode> truthValue) {
  return lirNewNode(state.module, LirOpKind::ZeroExtend, Int64, truthValue);
}

// --- Equality ---

void writeEqualityBody(CodegenState& state, Id<Type> type) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  Id<LirNode> a = lirParam(module, 0, Pointer);
  Id<LirNode> b = lirParam(module, 1, Pointer);
  // The common exit for the first difference; its code is written once, at the end of the
  // function.
  Id<LirBlock> different = lirNewBlock(module);
  auto returnTruth = [&](Id<LirNode> truthValue) { lirReturn(module, widen(state, truthValue)); };
  // Goes on in a fresh block when the condition holds, so the tests form a chain that stops at the
  // first false one.
  auto continueWhen = [&](Id<LirNode> condition) {
    Id<LirBlock> next = lirNewBlock(module);
    lirCondBranch(module, condition, next, different);
    module.currentBlock = next;
  };

  switch (row.kind) {
    case TypeKind::Struct: {
      // The left value goes in by address as the receiver, the right one in the form that
      // `argumentValue` gives a parameter.
      if (Id<IrFunction> equals = ownFunction(state, type, &IrRecord::equals)) {
        returnTruth(callIrFunction(state, equals, {a, argumentValue(state, b, type)}));
        break;
      }
      std::vector<Id<Type>> members = memberTypesOf(state.context, type);
      // Members are compared in the order of declaration. A record without members goes straight
      // to the return of 1.
      for (size_t i = 0; i < members.size(); i++) {
        continueWhen(equalValues(state, members[i], fieldAddress(state, type, a, i),
                                 fieldAddress(state, type, b, i)));
      }
      lirReturn(module, constInt64(state, 1));
      break;
    }
    // The library walks the elements and finds their equality through the descriptor of the
    // element type.
    case TypeKind::Array:
      returnTruth(callRuntimeFunction(
          state, RuntimeFunction::ArrayEquals,
          {getTypeDescriptor(state, row.first), a, b, arrayLength(state, type)}));
      break;
    case TypeKind::Nullable: {
      Id<LirNode> hasA = nullableHasValue(state, type, a);
      Id<LirNode> hasB = nullableHasValue(state, type, b);
      Id<LirBlock> both = lirNewBlock(module);
      Id<LirBlock> notBoth = lirNewBlock(module);
      // The payloads are read only when both values are present.
      lirCondBranch(module, lirNewNode(module, LirOpKind::And, Int8, hasA, hasB), both, notBoth);
      module.currentBlock = notBoth;
      // At least one is absent here, so equal flags can only mean that both are: absent and absent
      // gives 1, present and absent gives 0.
      returnTruth(lirIntCompare(module, LirCompareCode::Equal, hasA, hasB));
      module.currentBlock = both;
      returnTruth(equalValues(state, row.first, nullablePayloadAddress(state, type, a),
                              nullablePayloadAddress(state, type, b)));
      break;
    }
    // `getEqualityHelper` sends only structs, arrays and nullables here.
    default: failCheck("no equality for values of this kind");
  }
  // Written for each kind, even where nothing branches to it, so that the block made above has an
  // end.
  module.currentBlock = different;
  lirReturn(module, constInt64(state, 0));
}

// --- Hash ---

Id<LirNode> mixHash(CodegenState& state, Id<LirNode> bits) {
  return arithmetic(state, LirOpKind::Multiply, bits, constInt64(state, hashMultiplier));
}

// Values that `equalValues` calls equal must get the same hash here, so a change to one side needs
// a look at the other.
void writeAggregateHashBody(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  Id<LirNode> start = constInt64(state, aggregateHashStart);
  switch (row.kind) {
    case TypeKind::Struct: {
      // Records that their own `equals` calls equal must meet in a map, whatever their members are.
      if (ownFunction(state, type, &IrRecord::equals)) return lirReturn(module, start);
      Id<LirNode> hash = start;
      std::vector<Id<Type>> members = memberTypesOf(state.context, type);
      // The multiplication after each member makes the order count, so (1, 2) and (2, 1) go
      // through different steps. A record without members keeps the start value.
      for (size_t i = 0; i < members.size(); i++) {
        Id<LirNode> member = hashValue(state, members[i], fieldAddress(state, type, address, i));
        hash =
            arithmetic(state, LirOpKind::Multiply, arithmetic(state, LirOpKind::Xor, hash, member),
                       constInt64(state, aggregateHashMultiplier));
      }
      return lirReturn(module, hash);
    }
    case TypeKind::Array:
      return lirReturn(module, callRuntimeFunction(state, RuntimeFunction::ArrayHash,
                                                   {getTypeDescriptor(state, row.first), address,
                                                    arrayLength(state, type)}));
    case TypeKind::Nullable: {
      Id<LirBlock> present = lirNewBlock(module);
      Id<LirBlock> absent = lirNewBlock(module);
      lirCondBranch(module, nullableHasValue(state, type, address), present, absent);
      module.currentBlock = absent;
      lirReturn(module, start);
      module.currentBlock = present;
      Id<LirNode> payload =
          hashValue(state, row.first, nullablePayloadAddress(state, type, address));
      // A payload that hashes to 0, such as the integer 0, gives the start value like an absent
      // one. That is allowed, since equal hashes do not claim equal values; equality tells the two
      // apart.
      return lirReturn(module, arithmetic(state, LirOpKind::Xor, start, payload));
    }
    default: return lirReturn(module, start);  // no key of a map
  }
}

// --- Order ---

void writeCompareBody(CodegenState& state, Id<Type> type) {
  LowIrModule& module = state.module;
  Id<LirNode> a = lirParam(module, 0, Pointer);
  Id<LirNode> b = lirParam(module, 1, Pointer);
  TypeKind kind = typeKindOf(state.context, type);
  // `compareValues` handles these without a helper, so calling it from here cannot come back.
  if (isScalarKeyType(state, type) || kind == TypeKind::String) {
    return lirReturn(module, compareValues(state, type, a, b));
  }
  if (Id<IrFunction> lessThan = ownFunction(state, type, &IrRecord::lessThan);
      lessThan && kind == TypeKind::Struct) {
    Id<LirBlock> less = lirNewBlock(module);
    Id<LirBlock> notLess = lirNewBlock(module);
    // `less_than` answers only one question, so it is asked a second time with the sides swapped.
    // For 2 and 5 the first call gives -1; for 5 and 2 the second gives 1; for 5 and 5 both say no
    // and the result is 0.
    lirCondBranch(module, callIrFunction(state, lessThan, {a, argumentValue(state, b, type)}), less,
                  notLess);
    module.currentBlock = less;
    lirReturn(module, constInt64(state, -1));
    module.currentBlock = notLess;
    Id<LirNode> greater = callIrFunction(state, lessThan, {b, argumentValue(state, a, type)});
    return lirReturn(module, widen(state, greater));
  }
  // Other types without an order fall through to 0, so all their values count as level.
  if (isTupleType(state.context, type) && recordOf(state, type)) {
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      Id<LirNode> order = compareValues(state, members[i], fieldAddress(state, type, a, i),
                                        fieldAddress(state, type, b, i));
      // The first member that is not level decides: for (1, "b") and (1, "a") the first gives 0
      // and the order of the texts is returned.
      branchOn(module, isNotZero(state, order), [&] { lirReturn(module, order); });
    }
  }
  lirReturn(module, constInt64(state, 0));
}

/// The first members that differ decide. Floats that cannot be compared do not differ.
void writeBeforeBody(CodegenState& state, Id<Type> type) {
  LowIrModule& module = state.module;
  Id<LirNode> a = lirParam(module, 0, Pointer);
  Id<LirNode> b = lirParam(module, 1, Pointer);
  std::vector<Id<Type>> members = memberTypesOf(state.context, type);
  for (size_t i = 0; i < members.size(); i++) {
    Id<Type> member = members[i];
    Id<LirNode> left = fieldAddress(state, type, a, i);
    Id<LirNode> right = fieldAddress(state, type, b, i);
    // Texts and nested tuples take one three-way comparison, whose sign says both whether they
    // differ and which comes first.
    if (!isScalarKeyType(state, member)) {
      Id<LirNode> order = compareValues(state, member, left, right);
      // This local hides the function `isLess` only inside the block; the call further down still
      // means the function.
      Id<LirNode> isLess =
          lirIntCompare(module, LirCompareCode::SignedLess, order, constInt64(state, 0));
      branchOn(module, isNotZero(state, order), [&] { lirReturn(module, widen(state, isLess)); });
      continue;
    }
    // From here on the two names hold the loaded values and no longer the addresses.
    left = loadScalar(state, left, member);
    right = loadScalar(state, right, member);
    Id<LirNode> less = isLess(state, member, left, right);
    // For the last member it makes no difference whether the values are equal or greater, so
    // `less` is the answer: (3, 5) before (3, 4) gives 0.
    if (i + 1 == members.size()) return lirReturn(module, widen(state, less));
    if (isFloatType(state.context, member)) {
      // Two ordered comparisons instead of one for inequality: with a NaN neither holds and the
      // next member decides.
      branchOn(module, less, [&] { lirReturn(module, constInt64(state, 1)); });
      branchOn(module, isGreater(state, member, left, right),
               [&] { lirReturn(module, constInt64(state, 0)); });
    } else {
      branchOn(module, lirIntCompare(module, LirCompareCode::NotEqual, left, right),
               [&] { lirReturn(module, widen(state, less)); });
    }
  }
  // Reached when the last member is a text or a tuple and is level, or when there are no members.
  lirReturn(module, constInt64(state, 0));
}

// --- Text ---

void appendStructText(CodegenState& state, Id<Type> type, Id<LirNode> builder,
                      Id<LirNode> address) {
  const CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[context.types[type].declaration];
  if (Id<IrFunction> toText = ownFunction(state, type, &IrRecord::toText)) {
    // A function that changes its receiver works on a value of its own.
    Id<Function> method = findMethodByName(context, context.types[type].declaration, toTextName);
    bool needsCopy = method && context.functions[method].mayChangeReceiver();
    Id<LirNode> value = needsCopy ? holdValue(state, type, address) : address;
    // The call hands over a text that this code has to release once it is appended.
    Id<LirNode> text = callIrFunction(state, toText, {value});
    callRuntimeFunction(state, RuntimeFunction::TextAppend, {builder, text});
    callRuntimeFunction(state, RuntimeFunction::Release, {text});
    // Comes after the call and the append, which still use the held copy or what it keeps alive.
    if (needsCopy) releaseValueAt(state, type, value);
    return;
  }
  // A record prints like Point(x=1, y=2), a tuple without names like (1, 2).
  bool isTuple = isTupleType(context, type);
  if (!isTuple) callRuntimeWithText(state, builder, declaration.name);
  callRuntimeWithText(state, builder, openingText);
  for (size_t i = 0; i < declaration.members.size(); i++) {
    const Member& member = context.members[declaration.members[i]];
    if (i > 0) callRuntimeWithText(state, builder, memberSeparator);
    if (!isTuple) callRuntimeWithText(state, builder, joinTexts(member.name, nameValueText));
    appendValueText(state, member.type, builder, fieldAddress(state, type, address, i));
  }
  // Sets a tuple of one member apart from a value in brackets: (1,) and not (1).
  if (isTuple && declaration.members.size() == 1) {
    callRuntimeWithText(state, builder, oneMemberMarker);
  }
  callRuntimeWithText(state, builder, closingText);
}

/// The text of a type whose values `appendValueText` does not write itself.
void writeAggregateText(CodegenState& state, Id<Type> type, Id<LirNode> builder,
                        Id<LirNode> address) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  // Continues in `present` when the condition holds; the text for the other case is appended by
  // the caller of the second block.
  auto split = [&](Id<LirNode> condition) {
    std::pair<Id<LirBlock>, Id<LirBlock>> blocks{lirNewBlock(module), lirNewBlock(module)};
    lirCondBranch(module, condition, blocks.first, blocks.second);
    return blocks;
  };
  // The main path is left open at the end, and whoever makes the helper ends it. A branch that
  // finishes early therefore needs its own `lirReturn`.
  switch (row.kind) {
    case TypeKind::Array:
      callRuntimeFunction(
          state, RuntimeFunction::TextArray,
          {builder, getTypeDescriptor(state, row.first), address, arrayLength(state, type)});
      return;
    case TypeKind::Nullable: {
      auto [present, absent] = split(nullableHasValue(state, type, address));
      module.currentBlock = absent;
      callRuntimeWithText(state, builder, absentText);
      lirReturn(module);
      module.currentBlock = present;
      return appendValueText(state, row.first, builder,
                             nullablePayloadAddress(state, type, address));
    }
    // The flag lies at the start of the value and chooses between success(...) and failure(...).
    case TypeKind::Outcome: {
      auto [success, failure] = split(loadFlag(state, address));
      module.currentBlock = failure;
      callRuntimeWithText(state, builder, failureText);
      Id<LirNode> error = lirAddOffset(module, address, resultErrorOffset(state, type));
      callRuntimeFunction(state, RuntimeFunction::TextString, {builder, loadPointer(state, error)});
      callRuntimeWithText(state, builder, closingText);
      lirReturn(module);
      module.currentBlock = success;
      callRuntimeWithText(state, builder, successText);
      // The value follows the flag at the first place its alignment allows: with an alignment of 8
      // it starts at byte 8.
      appendValueText(state, resultValueType(state, type), builder,
                      lirAddOffset(module, address, resultValueAlignment(state, type)));
      return callRuntimeWithText(state, builder, closingText);
    }
    case TypeKind::Struct: return appendStructText(state, type, builder, address);
    case TypeKind::Interface: {
      // An interface value begins with the pointer to its object; a null pointer prints as an
      // absent value.
      Id<LirNode> object = loadPointer(state, address);
      auto [present, absent] = split(isNotNull(state, object));
      module.currentBlock = absent;
      callRuntimeWithText(state, builder, absentText);
      lirReturn(module);
      module.currentBlock = present;
      callRuntimeFunction(state, RuntimeFunction::TextReference, {builder, object});
      return;
    }
    default: return;  // the checker lets nobody print it
  }
}

/// The function that writes a value of the type by itself, with the value as its argument.
std::optional<RuntimeFunction> directTextFunction(const CodegenState& state, Id<Type> type) {
  if (isSignedIntegerType(state.context, type)) return RuntimeFunction::TextInt;
  if (isUnsignedIntegerType(state.context, type)) return RuntimeFunction::TextUint;
  switch (typeKindOf(state.context, type)) {
    case TypeKind::Bool: return RuntimeFunction::TextBool;
    case TypeKind::F64: return RuntimeFunction::TextFloat;
    case TypeKind::F32: return RuntimeFunction::TextFloat32;
    case TypeKind::Char: return RuntimeFunction::TextChar;
    case TypeKind::String: return RuntimeFunction::TextString;
    case TypeKind::Handle: return RuntimeFunction::TextWord;
    case TypeKind::Reference:
    case TypeKind::Registration:
    case TypeKind::Channel: return RuntimeFunction::TextReference;
    case TypeKind::List: return RuntimeFunction::TextList;
    case TypeKind::Map: return RuntimeFunction::TextMap;
    default: return {};
  }
}

/// With the code for floats, signed or unsigned integers.
Id<LirNode> compareScalars(CodegenState& state, Id<Type> type, LirCompareCode forFloats,
                           LirCompareCode forSigned, LirCompareCode forOthers, Id<LirNode> a,
                           Id<LirNode> b) {
  // The sign matters for the order: the byte 0xFF is -1 as signed and 255 as unsigned, so it lies
  // on different sides of 1.
  if (isFloat(lirTypeOf(state, type))) return lirFloatCompare(state.module, forFloats, a, b);
  bool isSigned = isSignedIntegerType(state.context, type);
  return lirIntCompare(state.module, isSigned ? forSigned : forOthers, a, b);
}

}  // namespace

// Takes loaded values. Equality does not depend on the sign, so the type of the node is enough and
// no source type is needed.
Id<LirNode> equalScalars(CodegenState& state, Id<LirNode> a, Id<LirNode> b) {
  LowIrModule& module = state.module;
  return isFloat(module.nodes[a].type) ? lirFloatCompare(module, LirCompareCode::FloatEqual, a, b)
                                       : lirIntCompare(module, LirCompareCode::Equal, a, b);
}

// Takes loaded values, not addresses, and gives a truth value that has to be widened before a
// helper returns it.
Id<LirNode> isLess(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b) {
  using enum LirCompareCode;
  return compareScalars(state, type, FloatLess, SignedLess, UnsignedLess, a, b);
}

Id<LirNode> isGreater(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b) {
  using enum LirCompareCode;
  return compareScalars(state, type, FloatGreater, SignedGreater, UnsignedGreater, a, b);
}

// Both arguments are addresses of values, and the result is a truth value fit for a branch.
// Strings, lists and maps are left to the library, which gets the pointers stored there.
Id<LirNode> equalValues(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b) {
  LowIrModule& module = state.module;
  auto callWithPointers = [&](RuntimeFunction function) {
    return callRuntimeFunction(state, function, {loadPointer(state, a), loadPointer(state, b)});
  };
  switch (typeKindOf(state.context, type)) {
    case TypeKind::Weak:
      return callRuntimeFunction(state, RuntimeFunction::HandleEquals,
                                 {lirLoad(module, Int64, a), lirLoad(module, Int64, b)});
    case TypeKind::String: return callWithPointers(RuntimeFunction::StringEquals);
    case TypeKind::List: return callWithPointers(RuntimeFunction::ListEquals);
    case TypeKind::Map: return callWithPointers(RuntimeFunction::MapEquals);
    // Two interface values are equal when they hold the same object; its contents are not looked
    // at.
    case TypeKind::Interface:
      return lirIntCompare(module, LirCompareCode::Equal, loadPointer(state, a),
                           loadPointer(state, b));
    default: break;
  }
  bool isPlain = isScalarKeyType(state, type);
  // References, registrations, channels and pools are compared by the word they hold, so it is
  // identity that counts.
  if (!isPlain) {
    TypeKind kind = typeKindOf(state.context, type);
    isPlain = kind == TypeKind::Reference || kind == TypeKind::Registration ||
              kind == TypeKind::Channel || kind == TypeKind::Pool;
  }
  if (isPlain) {
    return equalScalars(state, loadScalar(state, a, type), loadScalar(state, b, type));
  }
  // The helper returns 64 bits, which are turned back into a truth value here.
  return isNotZero(state, lirCallFunction(module, getEqualityHelper(state, type), {a, b}));
}

// Takes addresses and gives a 64-bit order whose sign counts. Strings and scalars must be settled
// before the helper is asked for, because its body comes back here for them.
Id<LirNode> compareValues(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b) {
  LowIrModule& module = state.module;
  if (typeKindOf(state.context, type) == TypeKind::String) {
    return callRuntimeFunction(state, RuntimeFunction::StringCompare,
                               {loadPointer(state, a), loadPointer(state, b)});
  }
  if (!isScalarKeyType(state, type)) {
    return lirCallFunction(module, getCompareHelper(state, type), {a, b});
  }
  Id<LirNode> left = loadScalar(state, a, type);
  Id<LirNode> right = loadScalar(state, b, type);
  Id<LirNode> less = isLess(state, type, left, right);
  Id<LirNode> greater = isGreater(state, type, left, right);
  // Subtracting the truth values gives -1, 0 or 1: for 3 and 5 it is 0 - 1 = -1. Subtracting the
  // numbers themselves could overflow. Floats that cannot be compared give 0 - 0 = 0.
  return arithmetic(state, LirOpKind::Subtract, widen(state, greater), widen(state, less));
}

// Accepts tuples built from scalars, texts and other such tuples, at any depth. A named record as
// a member makes the answer false; a tuple without members passes.
bool isPlainTuple(const CodegenState& state, Id<Type> type) {
  if (!isTupleType(state.context, type) || !recordOf(state, type)) return false;
  return std::ranges::all_of(memberTypesOf(state.context, type), [&](Id<Type> member) {
    return isScalarKeyType(state, member) ||
           typeKindOf(state.context, member) == TypeKind::String || isPlainTuple(state, member);
  });
}

// The type must have members that `writeBeforeBody` can order, as in the tuples that
// `isPlainTuple` accepts. The helper answers just this one question, so it can stop earlier than a
// three-way comparison.
Id<LirNode> isBefore(CodegenState& state, Id<Type> type, Id<LirNode> a, Id<LirNode> b) {
  Id<LirFunction> helper = getTypeHelper(state, beforePrefix, type, {Pointer, Pointer}, Int64,
                                         [&] { writeBeforeBody(state, type); });
  return isNotZero(state, lirCallFunction(state.module, helper, {a, b}));
}

// The rule to keep is that equal values hash alike. The address is that of the value, also for
// strings, whose pointer is loaded first.
Id<LirNode> hashValue(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  TypeKind kind = typeKindOf(state.context, type);
  LirValueType scalar = lirTypeOf(state, type);
  if (kind == TypeKind::String) {
    return callRuntimeFunction(state, RuntimeFunction::StringHash, {loadPointer(state, address)});
  }
  if (isFloat(scalar)) {
    Id<LirNode> value = lirLoad(module, scalar, address);
    // Short floats are widened first, so 1.5 has the same hash in both widths.
    if (scalar == Float32) {
      value = lirNewNode(module, LirOpKind::FloatExtend, Float64, value);
    }
    // -0.0 equals 0.0 and has to hash like it.
    Id<LirNode> zero = lirFloatConst(module, Float64, 0);
    Id<LirNode> isZero = lirFloatCompare(module, LirCompareCode::FloatEqual, value, zero);
    value = lirSelect(module, isZero, zero, value, Float64);
    // Takes the bits and does not convert the number, so 0.25 and 0.5 stay different.
    return mixHash(state, lirNewNode(module, LirOpKind::BitCast, Int64, value));
  }
  if (isScalarKeyType(state, type)) {
    Id<LirNode> value = loadScalar(state, address, type);
    // Extended by the sign of the type, so -1 in 8 bits has the same 64 bits, and the same hash,
    // as -1 in 64 bits.
    if (sizeOf(scalar) < 8) {
      bool isSigned = isSignedIntegerType(state.context, type);
      value = extendInteger(state, value, Int64, isSigned);
    } else if (scalar == Pointer) {
      value = lirNewNode(module, LirOpKind::BitCast, Int64, value);
    }
    Id<LirNode> mixed = mixHash(state, value);
    // A product carries only upwards, so its low bits know nothing of the high bits of the value.
    // For 1 << 32 the low 32 bits of the product are zero; the shift by 29 brings bit 32 down to
    // bit 3.
    Id<LirNode> high =
        arithmetic(state, LirOpKind::LogicalShiftRight, mixed, constInt64(state, 29));
    return arithmetic(state, LirOpKind::Xor, mixed, high);
  }
  bool isAggregate = scalar != Pointer && kind != TypeKind::Interface && kind != TypeKind::Weak;
  // A nullable goes to the helper even when it is held as a pointer, since absence has a hash of
  // its own.
  if (isAggregate || kind == TypeKind::Nullable) {
    return lirCallFunction(module, getHashHelper(state, type), {address});
  }
  return mixHash(state, lirNewNode(module, LirOpKind::BitCast, Int64, loadPointer(state, address)));
}

// Appends to the text under construction in `builder` and returns nothing. `address` is where the
// value lies, not the value itself.
void appendValueText(CodegenState& state, Id<Type> type, Id<LirNode> builder, Id<LirNode> address) {
  LowIrModule& module = state.module;
  if (isBoxedRecordType(state, type)) {
    Id<Type> structType = structTypeOf(state.context, type);
    // Skips the header of the object, so the helper of the struct sees the fields as it would in
    // an unboxed value. The pointer must not be null here.
    Id<LirNode> value = lirAddOffset(module, loadPointer(state, address), Object::firstField);
    lirCallFunction(module, getTextHelper(state, structType), {builder, value});
    return;
  }
  std::optional<RuntimeFunction> direct = directTextFunction(state, type);
  if (!direct) {
    lirCallFunction(module, getTextHelper(state, type), {builder, address});
    return;
  }
  Id<LirNode> value = lirLoad(module, lirTypeOf(state, type), address);
  // One library function serves all signed widths and one all unsigned ones, so the value is first
  // brought to the full width with its own sign: -1 in 8 bits stays -1, an unsigned 255 stays 255.
  if (*direct == RuntimeFunction::TextInt) value = convertValue(state, value, type, intType);
  if (*direct == RuntimeFunction::TextUint) {
    value = convertValue(state, value, type, builtinType(TypeKind::U64));
  }
  callRuntimeFunction(state, *direct, {builder, value});
}

// Each type gets a function, also the simple ones, because a descriptor needs an address to store.
Id<LirFunction> getEqualityHelper(CodegenState& state, Id<Type> type) {
  return getTypeHelper(state, equalsPrefix, type, {Pointer, Pointer}, Int64, [&] {
    switch (typeKindOf(state.context, type)) {
      case TypeKind::Struct:
      case TypeKind::Array:
      // These three must have a body written here: `equalValues` would only call this same helper
      // again.
      case TypeKind::Nullable: return writeEqualityBody(state, type);
      case TypeKind::Outcome:
      case TypeKind::Invalid:
      case TypeKind::Nothing:
      case TypeKind::Null:
      // Values of these kinds equal nothing, not even themselves.
      case TypeKind::Address: return lirReturn(state.module, constInt64(state, 0));
      default: break;
    }
    Id<LirNode> a = lirParam(state.module, 0, Pointer);
    Id<LirNode> b = lirParam(state.module, 1, Pointer);
    // The remaining kinds just wrap the inline comparison for callers that need a function.
    lirReturn(state.module, widen(state, equalValues(state, type, a, b)));
  });
}

Id<LirFunction> getHashHelper(CodegenState& state, Id<Type> type) {
  return getTypeHelper(state, hashPrefix, type, {Pointer}, Int64, [&] {
    Id<LirNode> address = lirParam(state.module, 0, Pointer);
    TypeKind kind = typeKindOf(state.context, type);
    // Must cover each type that `hashValue` sends to this helper. One that slipped through would
    // reach the call below and lead straight back here.
    bool isAggregate = lirTypeOf(state, type) == None && kind != TypeKind::Interface;
    if (isAggregate || kind == TypeKind::Nullable) {
      return writeAggregateHashBody(state, type, address);
    }
    lirReturn(state.module, hashValue(state, type, address));
  });
}

// Gives the full three-way order; `getElementOrderHelper` falls back on it for types without a
// `less_than` of their own.
Id<LirFunction> getCompareHelper(CodegenState& state, Id<Type> type) {
  return getTypeHelper(state, comparePrefix, type, {Pointer, Pointer}, Int64,
                       [&] { writeCompareBody(state, type); });
}

// For a record with its own `less_than` the result is only -1 or 0, at the price of one call
// instead of two. A caller may therefore ask just whether it is below zero: for 5 and 2 it is 0,
// the same as for equal values.
Id<LirFunction> getElementOrderHelper(CodegenState& state, Id<Type> type) {
  Id<IrFunction> lessThan = ownFunction(state, type, &IrRecord::lessThan);
  if (!lessThan || typeKindOf(state.context, type) != TypeKind::Struct) {
    return getCompareHelper(state, type);
  }
  return getTypeHelper(state, elementOrderPrefix, type, {Pointer, Pointer}, Int64, [&] {
    Id<LirNode> a = lirParam(state.module, 0, Pointer);
    Id<LirNode> b = argumentValue(state, lirParam(state.module, 1, Pointer), type);
    Id<LirNode> less = widen(state, callIrFunction(state, lessThan, {a, b}));
    // Turns the truth value into an order: 0 - 1 = -1 when a comes first, otherwise 0 - 0 = 0.
    lirReturn(state.module, arithmetic(state, LirOpKind::Subtract, constInt64(state, 0), less));
  });
}

Id<LirFunction> getTextHelper(CodegenState& state, Id<Type> type) {
  return getTypeHelper(state, textPrefix, type, {Pointer, Pointer}, None, [&] {
    Id<LirNode> builder = lirParam(state.module, 0, Pointer);
    Id<LirNode> address = lirParam(state.module, 1, Pointer);
    // Such types need only a wrapper. A boxed record goes on to the helper of its struct, which is
    // another type, so this does not run in a circle.
    if (isBoxedRecordType(state, type) || directTextFunction(state, type)) {
      return appendValueText(state, type, builder, address);
    }
    writeAggregateText(state, type, builder, address);
  });
}

// The plain helper serves when no `equals` on the way can touch the container. Otherwise a wrapper
// compares held copies, because the addresses it gets may point into storage that changes during
// the call.
Id<LirFunction> getElementEqualityHelper(CodegenState& state, Id<Type> type) {
  Id<LirFunction> equals = getEqualityHelper(state, type);
  Set<Id<Type>> met;
  if (!mayChangeContainer(state, type, &IrRecord::equals, met)) return equals;
  return getTypeHelper(state, elementEqualsPrefix, type, {Pointer, Pointer}, Int64, [&] {
    Id<LirNode> a = holdValue(state, type, lirParam(state.module, 0, Pointer));
    Id<LirNode> b = holdValue(state, type, lirParam(state.module, 1, Pointer));
    // The result is taken before the copies are released, as the comparison reads them.
    Id<LirNode> result = lirCallFunction(state.module, equals, {a, b});
    releaseValueAt(state, type, a);
    releaseValueAt(state, type, b);
    lirReturn(state.module, result);
  });
}

// Works like the equality variant, but asks about `toText`, so a type may need the wrapper for one
// purpose and not for the other.
Id<LirFunction> getElementTextHelper(CodegenState& state, Id<Type> type) {
  Id<LirFunction> text = getTextHelper(state, type);
  Set<Id<Type>> met;
  if (!mayChangeContainer(state, type, &IrRecord::toText, met)) return text;
  return getTypeHelper(state, elementTextPrefix, type, {Pointer, Pointer}, None, [&] {
    Id<LirNode> value = holdValue(state, type, lirParam(state.module, 1, Pointer));
    // Only the value is held; the builder is passed on as it came.
    lirCallFunction(state.module, text, {lirParam(state.module, 0, Pointer), value});
    releaseValueAt(state, type, value);
  });
}

}  // namespace rung
