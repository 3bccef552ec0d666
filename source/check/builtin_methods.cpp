#include "check/builtin_methods.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/construction_calls.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/index_expressions.h"
#include "check/method_calls.h"
#include "check/node_access.h"
#include "check/places.h"
#include "check/type_expressions.h"
#include "model/builtin_names.h"
#include "model/builtins.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// Text, arrays and the like are values: a function that changes them needs a place. False after an
/// error.
bool requireWritableReceiver(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> receiver,
                             Text method) {
  PlaceResult place = analyzePlace(state, receiver, false);
  if (place.isPlace) {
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

/// What people call functions of built-in types who know another language.
struct MethodAdvice {
  std::string_view word;
  std::string_view method;  // what is written here, or advice when there is no such function
  TypeKind receiver = TypeKind::Invalid;  // of advice for one type only
};
constexpr std::string_view aboutNewLists = "a loop fills a new list with push(...)";
constexpr std::string_view aboutLoops = "'for element in value:' goes over the elements";
constexpr std::string_view aboutCounting =
    "length(value) counts all; a loop counts those that you look for";
constexpr std::string_view aboutLastPlace =
    "find(...) gives the first place; a loop that goes down finds the last";
constexpr std::string_view aboutRemoval =
    "remove_at(position) takes an element out by its position; 'in' and a loop find it";
constexpr std::string_view aboutKinds =
    "compare the characters: c >= char(\"0\") and c <= char(\"9\")";
constexpr std::string_view aboutWidth =
    "'from texts import Texts' gives Texts.left(text, width) and Texts.right(text, width)";
constexpr std::string_view aboutPools = "get(...) makes an object that the pool keeps";
constexpr std::string_view aboutPositions =
    "'for position, element in list.indexed():' looks for an element";
constexpr MethodAdvice methodAdvice[] = {
    {"add", "push"},
    {"add", aboutPools, TypeKind::Pool},
    {"append", "push"},
    {"center", aboutWidth},
    {"char_at", "a character is read by its position: text[0]"},
    {"charAt", "a character is read by its position: text[0]"},
    {"close", "a channel stays open; send a value that means the end", TypeKind::Channel},
    {"contains", "write 'in': \"part\" in text, value in list, key in map"},
    {"contains_key", "write 'key in map'"},
    {"containsKey", "write 'key in map'"},
    {"count", aboutCounting},
    {"delete", "remove"},
    {"delete", aboutRemoval, TypeKind::List},
    {"each", aboutLoops},
    {"empty", "write length(value) == 0"},
    {"endswith", "ends_with"},
    {"endsWith", "ends_with"},
    {"enumerate", "'for position, element in list.indexed():' goes over both"},
    {"erase", "remove"},
    {"erase", aboutRemoval, TypeKind::List},
    {"extend", "push(...) adds one element; a loop adds those of another list"},
    {"filter", aboutNewLists},
    {"find", aboutPositions},
    {"first", "write value[0]"},
    {"for_each", aboutLoops},
    {"forEach", aboutLoops},
    {"format", "f\"{value}\" puts a value into a text"},
    {"has", "write 'in': value in list, key in map"},
    {"includes", "write 'in': value in list"},
    {"index", "find"},
    {"index", aboutPositions},
    {"index_of", "find"},
    {"index_of", aboutPositions},
    {"indexOf", "find"},
    {"is_empty", "write length(value) == 0"},
    {"isEmpty", "write length(value) == 0"},
    {"isalnum", aboutKinds},
    {"isalpha", aboutKinds},
    {"isdigit", aboutKinds},
    {"isDigit", aboutKinds},
    {"is_digit", aboutKinds},
    {"islower", aboutKinds},
    {"isnumeric", aboutKinds},
    {"isspace", aboutKinds},
    {"isupper", aboutKinds},
    {"items", "'for key, value in map.entries():' goes over both"},
    {"join", "the text between the parts comes first: \", \".join(list)"},
    {"last", "write value[length(value) - 1]"},
    {"last_index_of", aboutLastPlace, TypeKind::String},
    {"lastIndexOf", aboutLastPlace, TypeKind::String},
    {"len", "write length(value)"},
    {"lines", "write split(\"\\n\")"},
    {"ljust", aboutWidth},
    {"lowercase", "lower"},
    {"map", aboutNewLists},
    {"padEnd", aboutWidth},
    {"padStart", aboutWidth},
    {"push", aboutPools, TypeKind::Pool},
    {"push_back", "push"},
    {"put", "write map[key] = value"},
    {"remove", "discard", TypeKind::Pool},
    {"remove", aboutRemoval, TypeKind::List},
    {"removeAt", "remove_at"},
    {"repeat", "'from texts import Texts' gives Texts.repeat(text, count)"},
    {"rfind", aboutLastPlace, TypeKind::String},
    {"rindex", aboutLastPlace, TypeKind::String},
    {"rjust", aboutWidth},
    {"set", "write list[position] = value or map[key] = value"},
    {"size", "write length(value)"},
    {"slice", "a loop over range(start, end) goes over a part of a list"},
    {"sort_by", "records are sorted by their function less_than(other) -> bool"},
    {"startswith", "starts_with"},
    {"startsWith", "starts_with"},
    {"strip", "trim"},
    {"substr", "slice"},
    {"substring", "slice"},
    {"sum", "add the elements up in a loop"},
    {"to_lower", "lower"},
    {"to_string", "write to_text(value)"},
    {"to_upper", "upper"},
    {"toLower", "lower"},
    {"toLowerCase", "lower"},
    {"toString", "write to_text(value)"},
    {"toUpper", "upper"},
    {"toUpperCase", "upper"},
    {"uppercase", "upper"},
    {"zfill", "'from texts import Texts' gives Texts.repeat(\"0\", width - length(text))"},
};

/// Functions that only loops know.
std::string_view adviceForLoopMethod(TypeKind receiver, Text written) {
  bool isList = receiver == TypeKind::List;
  if (written == indexedName && (isList || receiver == TypeKind::Array)) {
    return "it stands only behind 'in': 'for position, element in list.indexed():'";
  }
  if (written == entriesName && receiver == TypeKind::Map) {
    return "it stands only behind 'in': 'for key, value in map.entries():'";
  }
  if (isList && (written == chunksName || written == groupsName)) {
    return "it stands only in parallel loops: [x.work(part) for part in list.chunks(10)]";
  }
  return {};
}

}  // namespace

std::string adviceForMethod(const CheckerState& state, Id<Type> type, Text written) {
  const BuiltinNames& names = state.context.builtinNames;
  TypeKind receiver = rowOf(state, type).kind;
  std::string_view loopAdvice = adviceForLoopMethod(receiver, written);
  if (!loopAdvice.empty()) return std::string(loopAdvice);
  // What may be missing has to be opened first, whatever the function is called.
  bool mayBeMissing =
      receiver == TypeKind::Nullable || receiver == TypeKind::Weak || receiver == TypeKind::Outcome;
  if (!mayBeMissing && names.functions.contains(written)) {
    return joinTexts("write ", written, "(value)");
  }
  for (const MethodAdvice& row : methodAdvice) {
    if (mayBeMissing) break;
    bool isForReceiver = row.receiver == TypeKind::Invalid || row.receiver == receiver;
    if (row.word != written || !isForReceiver) continue;
    if (row.method.find(' ') != std::string_view::npos) return std::string(row.method);
    if (names.methods.contains(std::pair(receiver, findText(row.method)))) {
      return joinTexts("write ", row.method, "(...)");
    }
  }
  for (const auto& [key, method] : names.methods) {
    if (key.first == receiver && isMisspelling(written, key.second)) {
      return joinTexts("did you mean '", key.second, "'?");
    }
  }
  return {};
}

namespace {

void reportMissingBuiltinMethod(CheckerState& state, Id<SyntaxNode> callee, Id<Type> receiver) {
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, callee).location,
                       joinTexts(typeName(state.context, receiver), " has no function '",
                                 nodeOf(state, callee).text, "'"));
  const BuiltinNames& names = state.context.builtinNames;
  Text name = nodeOf(state, callee).text;
  std::string advice = adviceForMethod(state, receiver, name);
  if (!advice.empty()) return addCheckNote(state, error, advice);
  std::vector<Text> known;
  for (const auto& [key, method] : names.methods) {
    bool isRefused = method == Builtin::ListContains || method == Builtin::ArrayContains ||
                     method == Builtin::MapHasKey ||
                     (method == Builtin::ListDecode && !holdsText(state, receiver));
    if (!hasKind(state, receiver, key.first) || isRefused) continue;
    known.push_back(key.second);
  }
  if (!known.empty()) addCheckHelp(state, error, joinTexts("its functions are ", joinNames(known)));
  if (hasKind(state, receiver, TypeKind::Nullable)) {
    addCheckNote(state, error, nullableNote);
  } else if (hasKind(state, receiver, TypeKind::Outcome) &&
             names.methods.contains(std::pair(TypeKind::Nullable, name))) {
    return addCheckNote(state, error, joinTexts("write value().", name, "(...)"));
  } else if (names.methods.contains(std::pair(TypeKind::Nullable, name))) {
    bool isElement = isKind(state, nodeOf(state, callee).childA, NodeKind::IndexExpr);
    addCheckNote(state, error,
                 isElement ? joinTexts("value[...] is always there, or the program ends; write "
                                       "value.get(...).",
                                       name, "(...)")
                           : joinTexts("the value is always there; leave out '.", name, "(...)'"));
  }
  if (receiver == charType && names.methods.contains(std::pair(TypeKind::String, name))) {
    addCheckNote(state, error, joinTexts("write to_text(value).", name, "(...)"));
  }
  if (hasKind(state, receiver, TypeKind::Weak))
    addCheckNote(state, error,
                 "the object may be gone; 'if name := value:' gives it a name when it is not");
  if (hasKind(state, receiver, TypeKind::Outcome)) addCheckNote(state, error, outcomeNote);
}

}  // namespace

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
  if (method == Builtin::ListContains || method == Builtin::MapHasKey ||
      method == Builtin::ArrayContains) {
    reportCheckError(state, nodeOf(state, call).location,
                     joinTexts("'", name, "' is written 'in': value in ",
                               method == Builtin::MapHasKey ? "map" : "list"));
    checkArgumentValues(state, call);
    return invalidType;
  }
  if (changesReceiver(method) && !isCollectionType(context, receiverType) &&
      !requireWritableReceiver(state, call, nodeOf(state, callee).childA, name)) {
    checkArgumentValues(state, call);
    return invalidType;
  }
  if (method == Builtin::PoolGet) return checkPoolGet(state, call, receiver.first);
  if (method == Builtin::ListDecode) return checkDecode(state, call, receiverType);

  checkFixedArguments(state, call, methodParameters(context.types, method, receiverType), name);
  if (method == Builtin::ListSort) requireOrder(state, call, receiver.first);
  if (method == Builtin::StringSlice) {
    for (Id<SyntaxNode> argument : callArguments(state, call)) {
      warnOfNegativePosition(state, nodeOf(state, argument).childA);
    }
  }
  // The type of failure("...") alone says nothing about the value.
  if (receiver.kind == TypeKind::Outcome &&
      isInvalid(state, requireStorableType(state, nodeOf(state, callee).childA, receiverType))) {
    return invalidType;
  }
  // A result null(T) is refused where T is nullable itself.
  Id<Type> result = methodResult(context.types, method, receiverType);
  if (!hasKind(state, result, TypeKind::Nullable)) return result;
  return optionalResultType(state, call, rowOf(state, result).first);
}

}  // namespace rung
