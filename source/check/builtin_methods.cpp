/*
 * Checks a method call on a value of a built-in type and gives its result type. The method is
 * looked up by the kind of the receiver and the name; a miss ends in an error with advice. A
 * method that is found is recorded on the call, and the special cases then branch off before the
 * common path, which takes parameters and result from the method tables. Refusals that come before
 * the arguments are matched still check the argument values, so that errors inside them are
 * reported.
 */
#include "check/builtin_methods.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/construction_calls.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/method_advice.h"
#include "check/method_calls.h"
#include "check/node_access.h"
#include "check/places.h"
#include "check/type_expressions.h"
#include "model/builtin_names.h"
#include "model/builtins.h"

namespace rung {
namespace {

/// Text, arrays and the like are values: a function that changes them needs a place. False after an
/// error.
bool requireWritableReceiver(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> receiver,
                             Text method) {
  // The first analysis is run with false to find out whether there is a place at all; the choice
  // of the error comes afterwards.
  PlaceResult place = analyzePlace(state, receiver, false);
  if (place.isPlace) {
    // The call changes the local at the root of the place, so that local is marked as mutated, and
    // the call node notes that its receiver is a place.
    markLocalMutated(state, place.rootLocal, place.isPlainReceiver);
    setNodeFact(factsOf(state, call), NodeFact::ReceiverIsPlace);
    return true;
  }
  const SyntaxNode& row = nodeOf(state, receiver);
  bool inTuple =
      row.kind == NodeKind::IndexExpr && isTupleType(state.context, typeOf(state, row.childA));
  bool isField = row.kind == NodeKind::MemberExpr &&
                 factsOf(state, receiver).resolution == NodeResolution::Field;
  if (inTuple || isField) {
    // Elements of tuples and fields are analyzed again with true, which leaves the error to the
    // place analysis; the general message below would not fit them.
    analyzePlace(state, receiver, true);
    return false;
  }
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, call).location,
                       joinTexts("'", method, "' changes its value, which cannot be written here"));
  addCheckNote(state, error, "give the value to a variable first");
  return false;
}

/// Whether a list can hold a text in UTF-8 or UTF-16.
bool holdsText(const CheckerState& state, Id<Type> list) {
  Id<Type> element = rowOf(state, list).first;
  return hasKind(state, element, TypeKind::U8) || hasKind(state, element, TypeKind::U16);
}

// Takes no arguments or two. Once the element type is accepted, the result is the type of the
// method even after an error in the arguments.
Id<Type> checkDecode(CheckerState& state, Id<SyntaxNode> call, Id<Type> receiver) {
  SourceLocation location = nodeOf(state, call).location;
  if (!holdsText(state, receiver)) {
    Id<Diagnostic> error = reportCheckError(
        state, location, joinTexts("'decode' cannot read ", typeName(state.context, receiver)));
    addCheckNote(state, error, "it reads the bytes of [u8] and the UTF-16 units of [u16]");
    checkArgumentValues(state, call);
    return invalidType;
  }
  std::string_view name = builtinName(Builtin::ListDecode);
  if (rejectNamedArguments(state, call, name) && checkArgumentCount(state, call, 0, 2, name)) {
    size_t count = callArguments(state, call).size();
    // The count test lets 0 to 2 pass, so a single argument, a start without an end, is refused
    // here.
    if (count == 1) {
      Id<Diagnostic> error = reportCheckError(state, location, "'decode' lacks the end");
      addCheckNote(state, error, "write decode(start, end), or decode() for all");
      checkArgumentValues(state, call);
    } else if (count == 2) {
      checkFixedArguments(
          state, call, methodParameters(state.context.types, Builtin::ListDecode, receiver), name);
    }
  }
  return methodResult(state.context.types, Builtin::ListDecode, receiver);
}

// The arguments of a pool's get are those of the element's constructor. An element without a
// constructor accepts get() alone, and the result is the element type whether or not the arguments
// match.
Id<Type> checkPoolGet(CheckerState& state, Id<SyntaxNode> call, Id<Type> element) {
  Id<Declaration> record = rowOf(state, element).declaration;
  checkDeclaration(state, record);
  factsOf(state, call).declaration = record;
  if (Id<Function> constructor = state.context.declarations[record].constructor) {
    matchArguments(state, call, constructor);
  } else if (!callArguments(state, call).empty()) {
    reportMissingConstructor(state, call, record);
  }
  return element;
}

// Reports only and gives nothing back, so the sort call keeps its result type. References and weak
// references get other advice, because they cannot be sorted by a 'less_than' of their own.
void requireOrder(CheckerState& state, Id<SyntaxNode> call, Id<Type> element) {
  if (isOrderedType(state.context, element)) return;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, call).location,
                       joinTexts(typeName(state.context, element), " has no order to sort by"));
  bool isReference =
      hasKind(state, element, TypeKind::Reference) || hasKind(state, element, TypeKind::Weak);
  addCheckNote(state, error,
               isReference ? "references cannot be sorted; sort a list of records that hold them, "
                             "with a function 'less_than(other) -> bool'"
                           : "a record gets one by a function 'less_than(other) -> bool'");
}

/// How the value comes to a function that another type has; empty when there is no way.
std::string adviceForOtherType(const CheckerState& state, Id<SyntaxNode> callee,
                               Id<Type> receiver) {
  const SyntaxNode& access = nodeOf(state, callee);
  // Asks whether another kind has a function of the called name, which shows what the caller may
  // have taken the value for.
  auto isMethodOf = [&](TypeKind kind) {
    return state.context.builtinNames.methods.contains(std::pair(kind, access.text));
  };
  switch (rowOf(state, receiver).kind) {
    case TypeKind::Nullable: return std::string(nullableNote);
    case TypeKind::Weak:
      return "the object may be gone; 'if name := value:' gives it a name when it is not";
    case TypeKind::Outcome:
      // A name that nullable values have suggests that the result of the outcome's value() was
      // meant; otherwise the general note on outcomes is given.
      return isMethodOf(TypeKind::Nullable) ? joinTexts("write value().", access.text, "(...)")
                                            : std::string(outcomeNote);
    case TypeKind::Char:
      // A character is taken for a text here. If texts have no such function either, the break
      // leads on to the test for nullable values.
      if (isMethodOf(TypeKind::String))
        return joinTexts("write to_text(value).", access.text, "(...)");
      break;
    default: break;
  }
  if (!isMethodOf(TypeKind::Nullable)) return {};
  // The name belongs to nullable values but the value is never null. After an index the advice is
  // get(...), which may find nothing; otherwise the call can be left out.
  return isKind(state, access.childA, NodeKind::IndexExpr)
             ? joinTexts("value[...] is always there, or the program ends; write value.get(...).",
                         access.text, "(...)")
             : joinTexts("the value is always there; leave out '.", access.text, "(...)'");
}

void reportMissingBuiltinMethod(CheckerState& state, Id<SyntaxNode> callee, Id<Type> receiver) {
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, callee).location,
                       joinTexts(typeName(state.context, receiver), " has no function '",
                                 nodeOf(state, callee).text, "'"));
  const BuiltinNames& names = state.context.builtinNames;
  Text name = nodeOf(state, callee).text;
  std::string advice = adviceForMethod(state.context, receiver, name);
  // Advice for this very name ends the report; the list of functions and the guess about another
  // type follow only without it.
  if (!advice.empty()) return addCheckNote(state, error, advice);
  std::vector<Text> known;
  for (const auto& [key, method] : names.methods) {
    // These are in the table but are refused when called, so they are not offered. 'decode' is
    // left out only for lists whose elements are neither u8 nor u16.
    bool isRefused = method == Builtin::ListContains || method == Builtin::ArrayContains ||
                     method == Builtin::MapHasKey ||
                     (method == Builtin::ListDecode && !holdsText(state, receiver));
    if (!hasKind(state, receiver, key.first) || isRefused) continue;
    known.push_back(key.second);
  }
  if (!known.empty()) addCheckHelp(state, error, joinTexts("its functions are ", joinNames(known)));
  advice = adviceForOtherType(state, callee, receiver);
  if (!advice.empty()) addCheckNote(state, error, advice);
}

}  // namespace

// The receiver must have been checked already, since its type is passed in and the node in front
// of the dot is not checked again on the common path.
Id<Type> checkBuiltinTypeMethodCall(CheckerState& state, Id<SyntaxNode> call,
                                    Id<Type> receiverType) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Text name = nodeOf(state, callee).text;
  const Type& receiver = rowOf(state, receiverType);
  const Builtin* found = context.builtinNames.methods.find(std::pair(receiver.kind, name));
  if (!found) {
    reportMissingBuiltinMethod(state, callee, receiverType);
    checkArgumentValues(state, call);
    return invalidType;
  }
  Builtin method = *found;
  setNodeResolution(state, call, NodeResolution::BuiltinMethod);
  factsOf(state, call).builtin = method;
  // These names stay in the table so that the call gets advice to use 'in', not the message about
  // a missing function.
  if (method == Builtin::ListContains || method == Builtin::MapHasKey ||
      method == Builtin::ArrayContains) {
    reportCheckError(state, nodeOf(state, call).location,
                     joinTexts("'", name, "' is written 'in': value in ",
                               method == Builtin::MapHasKey ? "map" : "list"));
    checkArgumentValues(state, call);
    return invalidType;
  }
  // The order of the tests matters: requireWritableReceiver marks the local as mutated, so it must
  // run only for a method that changes its receiver. Collections need no place and skip it.
  if (changesReceiver(method) && !isCollectionType(context, receiverType) &&
      !requireWritableReceiver(state, call, nodeOf(state, callee).childA, name)) {
    checkArgumentValues(state, call);
    return invalidType;
  }
  // Both match their arguments by rules of their own and must leave before the fixed parameters
  // are applied.
  if (method == Builtin::PoolGet) return checkPoolGet(state, call, receiver.first);
  if (method == Builtin::ListDecode) return checkDecode(state, call, receiverType);

  checkFixedArguments(state, call, methodParameters(context.types, method, receiverType), name);
  // The order is a condition on the element type, which the parameters of the method do not
  // express.
  if (method == Builtin::ListSort) requireOrder(state, call, receiver.first);
  // The type of failure("...") alone says nothing about the value.
  if (receiver.kind == TypeKind::Outcome &&
      isInvalid(state, requireStorableType(state, nodeOf(state, callee).childA, receiverType))) {
    return invalidType;
  }
  // A result null(T) is refused where T is nullable itself.
  Id<Type> result = methodResult(context.types, method, receiverType);
  if (!hasKind(state, result, TypeKind::Nullable)) return result;
  // The inner type is passed on, and the nullable around it is left to optionalResultType.
  return optionalResultType(state, call, rowOf(state, result).first);
}

}  // namespace rung
