/*
 * Turns a type error that has already been reported into notes telling the programmer what to
 * write instead. The entry points receive the error's id and attach notes to it. The helpers that
 * choose the wording return a text, where empty means that no note is added. Wording is chosen by
 * a chain of tests in which the first match answers, so narrow cases must stand before the broad
 * ones that would also fit. One error can collect several notes, because the operand path consults
 * more than one helper and records of the same name are pointed out separately.
 */
#include "check/type_advice.h"

#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/checker_state.h"
#include "frontend/word_advice.h"
#include "model/language_words.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr std::string_view characterNote =
    "a character is written char(\"a\"), in quotes alone it is a string";
constexpr std::string_view conversionNote = "numbers do not convert by themselves; ";
constexpr std::string_view divisionNote =
    "'/' between whole numbers drops the rest; write float(...) around both of its sides";

/// A record that the program declares, by value or by reference.
bool isRecordType(const CompilationContext& context, Id<Type> type) {
  TypeKind kind = context.types[type].kind;
  // The kind has to be settled before the next line, which uses the type's declaration as an
  // index.
  if (kind != TypeKind::Struct && kind != TypeKind::Reference) return false;
  const Declaration& record = context.declarations[context.types[type].declaration];
  // A record kind alone is not enough: a declaration without a syntax node is turned down, because
  // the advice asks for edits to the program's own source.
  return record.node && isRecordKind(record.kind);
}

/// Whether a reference to the record could stand where the type is expected.
bool takesReferenceTo(CompilationContext& context, Id<Type> expected, Id<Type> record) {
  TypeKind kind = typeKindOf(context, expected);
  Id<Type> reference = expected;
  // One layer is taken off, so that a null(&Point) or a weak reference to Point is recognised as a
  // place for '&' in front of a Point.
  if (kind == TypeKind::Nullable || kind == TypeKind::Weak)
    reference = context.types[expected].first;
  return isValueRecordReference(context, reference) && structTypeOf(context, reference) == record;
}

/// An interface that two records name.
Id<Declaration> findSharedInterface(const CompilationContext& context, Id<Type> a, Id<Type> b) {
  if (!isRecordType(context, a) || !isRecordType(context, b)) return {};
  // Only the list of the first record is walked, and the first interface that the second one also
  // inherits wins. When the two share several, the order in that list decides which one the note
  // names.
  for (Id<Declaration> interface : context.declarations[context.types[a].declaration].interfaces) {
    if (anyParentInherits(context, context.types[b].declaration, interface)) return interface;
  }
  return {};
}

/// Whether a conversion of the value would come too late: the rest of a division is lost by then.
bool dividesWholeNumbers(const CompilationContext& context, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = context.tree.nodes[node];
  // A sign in front changes nothing about the loss, so -(a / b) is searched like a / b.
  if (syntax.kind == NodeKind::UnaryExpr) return dividesWholeNumbers(context, syntax.childA);
  // The search ends at nodes that are neither unary nor binary, such as names and calls, and at
  // binary nodes whose type is not a whole number.
  if (syntax.kind != NodeKind::BinaryExpr || !isIntegerType(context, nodeType(context, node))) {
    return false;
  }
  // Example: in n + a / b with whole numbers the '+' is no slash and n gives false, but the right
  // child is a slash, so the answer is true.
  return syntax.operation == TokenKind::Slash || dividesWholeNumbers(context, syntax.childA) ||
         dividesWholeNumbers(context, syntax.childB);
}

/// What to write where a value stands in place of a test.
std::string_view adviceForTest(const CompilationContext& context, Id<Type> actual) {
  TypeKind kind = typeKindOf(context, actual);
  if (kind == TypeKind::Nullable || kind == TypeKind::Weak)
    return "'if name := value:' runs when there is a value, and gives it a name";
  if (kind == TypeKind::Outcome) return "succeeded() tells whether there is a value";
  if (isNumericType(context, actual)) return "write a comparison, such as value != 0";
  if (kind == TypeKind::String || isCollectionType(context, actual))
    return "write a comparison, such as length(value) > 0";
  // The empty view makes the caller add no note. The other returns are views of literals, so no
  // result here can dangle.
  return {};
}

/// What was meant by a value that is not of the expected type; empty when nothing is known.
std::string adviceForMismatch(CompilationContext& context, Id<SyntaxNode> value,
                              Id<Type> expected) {
  Id<Type> actual = nodeType(context, value);
  TypeKind wanted = typeKindOf(context, expected);
  TypeKind given = typeKindOf(context, actual);
  // Read for every kind of expected type, but it is the element type only for a list. The tests
  // below therefore use it only after checking that a list is wanted.
  Id<Type> wantedElement = context.types[expected].first;
  std::string name = typeName(context, expected);

  // Asked first, because a call that gives several values needs one of them picked out, whatever
  // type is expected.
  if (std::string parts = partsOfResult(context, actual); !parts.empty()) return parts;
  // Returns even when there is no advice, so a bool never reaches the tests below. A nullable
  // value used as a condition thus gets the advice about tests, not the general one about null.
  if (expected == boolType) return std::string(adviceForTest(context, actual));
  if (expected == charType && actual == stringType) return std::string(characterNote);
  if (isNumericType(context, expected) && actual == stringType) {
    // A literal gets the empty text, which also ends the search. The note on numbers in texts is
    // for strings whose content is not visible at this place.
    return std::string(nodeKind(context, value) == NodeKind::StringExpr ? "" : numberInTextNote);
  }
  // Must come before the general case for two numbers, which would propose a conversion to the
  // expected type by its name.
  if (isNumericType(context, actual) && isPointerSizedType(context, expected)) {
    return joinTexts(name, " takes an int");
  }
  // Must come before the general case for numbers as well. Converting the result would be too
  // late: 7 / 2 has already become 3, and float(3) is 3.0, not 3.5.
  if (isFloatType(context, expected) && dividesWholeNumbers(context, value)) {
    return std::string(divisionNote);
  }
  if (isNumericType(context, actual) && isNumericType(context, expected)) {
    bool losesFraction = isFloatType(context, actual) && !isFloatType(context, expected);
    return losesFraction ? joinTexts(conversionNote, name, "(...) cuts the fraction off")
                         : joinTexts(conversionNote, "write ", name, "(...)");
  }
  if (wanted == TypeKind::List && wantedElement == actual) {
    return "a list is written in brackets: [a, b]";
  }
  // Restricted to a list written out in brackets, because only there can the length be added in
  // place. An array of 3 expected for [1, 2, 3] gives the hint [a, b; 3].
  if (wanted == TypeKind::Array && given == TypeKind::List &&
      nodeKind(context, value) == NodeKind::ListExpr) {
    return joinTexts("an array names its length: [a, b; ", context.types[expected].count, "]");
  }
  if (given == TypeKind::Nullable && typeElementOf(context, actual) == expected) {
    return "the value may be null; use 'if name := value:', or_default or or_fail";
  }
  // Stands before the next test, which would otherwise claim that only a nullable type can be
  // null.
  if (given == TypeKind::Null && wanted == TypeKind::Weak) {
    return joinTexts(name, " alone is a reference to nothing");
  }
  // A null where an outcome is wanted passes through to the outcome test below, which explains
  // success and failure.
  if (given == TypeKind::Null && wanted != TypeKind::Outcome) {
    return joinTexts("only a null(", name, ") can be null");
  }
  if (given == TypeKind::Weak) return std::string(weakNote);
  if (wanted == TypeKind::Outcome) {
    return given == TypeKind::Outcome
               ? "failure(outcome.error()) hands a failure on"
               : "an outcome is made with success(value) or failure(\"text\")";
  }
  // Reached only when no outcome is wanted, because the test above answers for those cases
  // whatever is given.
  if (given == TypeKind::Outcome) return std::string(outcomeNote);
  if (isSharedCellType(context, actual)) return std::string(sharedCellNote);
  // This test and the next mirror each other: a value where a reference is expected asks for '&',
  // a reference where the value is expected asks for '*'.
  if (takesReferenceTo(context, expected, actual)) {
    return "'&' in front of the value makes a reference to it";
  }
  if (isValueRecordReference(context, actual) && structTypeOf(context, actual) == expected) {
    return "'*' in front of the reference gives a copy of the value";
  }
  // The note shows the opening of a record declaration that names the interface, such as
  // Circle(Shape): for a Circle given where a Shape is expected.
  if (wanted == TypeKind::Interface && !isAnyReferenceType(context, expected) &&
      isRecordType(context, actual)) {
    const Declaration& record = context.declarations[context.types[actual].declaration];
    return joinTexts("a record that is used as one names it: ", record.name, "(", name, "):");
  }
  // Fits two different records with something in common, such as a Square in a list that began
  // with a Circle. Naming the shared interface at the start widens the element type.
  if (Id<Declaration> interface = findSharedInterface(context, actual, expected)) {
    std::string shared = qualifiedName(context, interface);
    return joinTexts("both name ", shared, ": a list of them begins as [", shared,
                     "], a variable as ", shared);
  }
  // Each element would fit the interface, yet the list as a whole does not. So the advice is to
  // start an empty list of the interface type and fill it.
  if (wanted == TypeKind::List && given == TypeKind::List &&
      typeKindOf(context, wantedElement) == TypeKind::Interface &&
      isAssignable(context, context.types[actual].first, wantedElement)) {
    return joinTexts("a list of them begins as ", name, ", and push(...) adds each one");
  }
  // The last resort for strings, after the tests with more exact advice. A call that yields
  // nothing is left out, as there is no value to show.
  if (expected == stringType && actual != nothingType && isDisplayableType(context, actual)) {
    return "to_text(...) makes a text of it";
  }
  return {};
}

/// Tells two records of one name apart.
void noteNamesakes(CheckerState& state, Id<Diagnostic> error, Id<Type> first, Id<Type> second) {
  const CompilationContext& context = state.context;
  auto ownRecord = [&](Id<Type> type, Id<Type> other) {
    // Looks for a part of the one type whose declaration occurs nowhere in the other, so a
    // mismatch between lists of two different Points is traced down to the Points. Tuples are
    // passed over because the records inside them are what the programmer can look up.
    Id<Type> own = findInside(context, type, [&](Id<Type> part) {
      Id<Declaration> declaration = context.types[part].declaration;
      auto isSame = [&](Id<Type> found) { return context.types[found].declaration == declaration; };
      return declaration && !isTupleType(context, part) && !findInside(context, other, isSame);
    });
    return own ? context.types[own].declaration : Id<Declaration>{};
  };
  Id<Declaration> one = ownRecord(first, second);
  Id<Declaration> two = ownRecord(second, first);
  // Two places are shown only when both sides have such a part and the names are equal.
  // Differently named records are already told apart by the error's type names.
  if (!one || !two || context.declarations[one].name != context.declarations[two].name) return;
  addPlaceNote(state, error, "the first", context.declarations[one].location);
  addPlaceNote(state, error, "the second", context.declarations[two].location);
}

/// How two numbers of different types come together. The side that loses less is converted: to a
/// float, or to the type with more bits.
std::string adviceForNumbers(const CompilationContext& context, const SyntaxNode& syntax,
                             Id<Type> left, Id<Type> right) {
  bool isFloat = isFloatType(context, left);
  // With one float, the other side is converted. Between whole numbers the narrower one is: 32
  // bits on the left and 64 on the right convert the left. Equal widths convert the right side,
  // since the comparison is strict.
  bool convertsLeft = isFloat == isFloatType(context, right)
                          ? integerBitWidth(context, left) < integerBitWidth(context, right)
                          : !isFloat;
  Id<Type> target = convertsLeft ? right : left;
  // The division is looked for only in the side that would be converted, since that is where the
  // lost rest would matter.
  if (isFloatType(context, target) &&
      dividesWholeNumbers(context, convertsLeft ? syntax.childA : syntax.childB)) {
    return std::string(divisionNote);
  }
  return joinTexts(conversionNote, "write ", typeName(context, target), "(...) around the ",
                   convertsLeft ? "left" : "right", " side");
}

/// "text + number" and the like.
void noteTextSum(CheckerState& state, Id<Diagnostic> error, const SyntaxNode& syntax,
                 bool isLeftText, Id<Type> added) {
  const CompilationContext& context = state.context;
  // A nullable operand gets its own advice from adviceForOperands, and a type that cannot be shown
  // as text has no use for to_text(...).
  if (typeKindOf(context, added) == TypeKind::Nullable || !isDisplayableType(context, added))
    return;
  addCheckNote(state, error,
               joinTexts("write to_text(...) around the ", isLeftText ? "right" : "left", " side"));
  NodeKind text = nodeKind(context, isLeftText ? syntax.childA : syntax.childB);
  // Adding numbers is suggested only when the text could be holding one. In "n: " + 5 the left
  // side is plainly text, so only to_text(...) is named, while line + 5 gets both notes.
  if (isNumericType(context, added) && text != NodeKind::StringExpr &&
      text != NodeKind::FormatStringExpr && text != NodeKind::BinaryExpr) {
    addCheckNote(state, error, joinTexts("to add numbers: ", numberInTextNote));
  }
}

/// What was meant by an operator that does not take these types; empty when nothing is known.
std::string adviceForOperands(const CompilationContext& context, const SyntaxNode& syntax,
                              Id<Type> left, Id<Type> right) {
  TokenKind operation = syntax.operation;
  auto isEither = [&](TypeKind kind) {
    return typeKindOf(context, left) == kind || typeKindOf(context, right) == kind;
  };
  // Has to precede the test for null, whose texts say that the other type is never null.
  if (isEither(TypeKind::Nullable)) {
    return "a value may be null here; 'if name := value:' gives it a name when it is not, and "
           "or_default(...) another value when it is";
  }
  if (isEither(TypeKind::Weak)) return std::string(weakNote);
  // Two nulls are excluded, because there would be no other type left for the note to name.
  if (isEither(TypeKind::Null) && left != right) {
    if (isEither(TypeKind::Outcome)) return "succeeded() tells whether there is a value";
    Id<Type> other = typeKindOf(context, left) == TypeKind::Null ? right : left;
    std::string type = typeName(context, other);
    return other == stringType || isCollectionType(context, other)
               ? joinTexts(type, " is never null; length(value) == 0 tells whether it is empty")
               : joinTexts(type, " is never null, only a null(", type, ") can be");
  }
  if (isEither(TypeKind::Outcome)) return std::string(outcomeNote);
  if (isSharedCellType(context, left) || isSharedCellType(context, right)) {
    return std::string(sharedCellNote);
  }
  if (std::string parts = partsOfResult(context, left); !parts.empty()) return parts;
  if (operation == TokenKind::Plus && left == charType && right == charType) {
    return "only strings are joined by '+'; to_text(character) makes one";
  }
  if (isComparison(operation) && !isEquality(operation) && left == right &&
      isTupleType(context, left)) {
    return "tuples have an order when all their elements have one; bool has none";
  }
  if ((left == charType && isNumericType(context, right)) ||
      (right == charType && isNumericType(context, left))) {
    return "the number of a character is int(character), and char(number) the character";
  }
  if (operation == TokenKind::Star && (left == stringType || right == stringType)) {
    return "'from texts import Texts' gives Texts.repeat(text, count)";
  }
  if (operation == TokenKind::Percent && left == stringType) {
    const SyntaxNode& format = context.tree.nodes[syntax.childA];
    // Only a literal can be searched for its format. "%.2f" % x contains "%." and leads to
    // Texts.fixed, while "%d" % x leads to an f-string.
    bool hasDecimals = format.kind == NodeKind::StringExpr &&
                       format.text.view().find("%.") != std::string_view::npos;
    return hasDecimals ? "'from texts import Texts' gives Texts.fixed(value, 2), with decimals"
                       : "f\"{value}\" puts a value into a text";
  }
  if (operation == TokenKind::Plus && isEither(TypeKind::List)) {
    return "push(...) adds an element to a list";
  }
  if (operation == TokenKind::Star && isEither(TypeKind::List)) {
    return "[0; 10] is an array of 10 zeros; a loop with push(...) makes a list of any length";
  }
  if (left == boolType && right == boolType && isBitOperation(operation)) {
    return operation == TokenKind::Ampersand ? "write 'and'"
           : operation == TokenKind::Bar     ? "write 'or'"
                                             : "write '!='";
  }
  if (operation == TokenKind::Caret && isFloatType(context, left)) return "a power is written '**'";
  // A number compared with a literal such as "5" gets no note on reading numbers out of texts,
  // matching the treatment of literals in adviceForMismatch.
  bool hasLiteral = nodeKind(context, syntax.childA) == NodeKind::StringExpr ||
                    nodeKind(context, syntax.childB) == NodeKind::StringExpr;
  if (isComparison(operation) && !hasLiteral &&
      ((left == stringType && isNumericType(context, right)) ||
       (right == stringType && isNumericType(context, left)))) {
    return std::string(numberInTextNote);
  }
  return {};
}

/// Names the first field or element that keeps two values of the type from being compared.
void noteMissingEquality(CheckerState& state, Id<Diagnostic> error, Id<Type> type) {
  const CompilationContext& context = state.context;
  // The type must have a declaration. Tuples have one too, with their elements as members, so one
  // loop serves both.
  const Declaration& record = context.declarations[context.types[type].declaration];
  for (Id<Member> id : record.members) {
    const Member& member = context.members[id];
    if (isInvalidType(context, member.type) || isEqualityComparableType(context, member.type)) {
      continue;
    }
    std::string name = typeName(context, member.type);
    // Tuple elements have no field names worth showing, so the note names the offending type and
    // stops. Records go on to name the field and propose an equals function.
    if (isTupleType(context, type)) {
      return addCheckNote(state, error,
                          joinTexts("the elements of the type ", name, " cannot be compared"));
    }
    addCheckHelp(state, error,
                 joinTexts("the field ", record.name, memberSeparator, member.name,
                           " cannot be compared, its type is ", name));
    return addCheckNote(
        state, error,
        joinTexts("write a function equals(other=", record.name, ") -> bool in ", record.name));
  }
}

}  // namespace

std::string partsOfResult(const CompilationContext& context, Id<Type> type) {
  if (typeKindOf(context, type) != TypeKind::Struct) return {};
  Id<Declaration> record = context.types[type].declaration;
  if (declarationKindOf(context, record) != DeclarationKind::ResultRecord) return {};
  // Relies on a result record having at least one member, as front() of an empty list is
  // undefined. With a first member quotient the text says to write value.quotient.
  const Member& first = context.members[context.declarations[record].members.front()];
  return joinTexts("the call gives several values: write value.", first.name, "; it has ",
                   joinMemberNames(context, record));
}

void noteOperatorMethod(CheckerState& state, Id<Diagnostic> error, Id<Type> type,
                        std::string_view method) {
  const CompilationContext& context = state.context;
  if (isValueRecordType(context, type)) {
    addCheckNote(state, error,
                 joinTexts("records have this operator when they have a function '", method, "'"));
    return;
  }
  TypeKind kind = typeKindOf(context, type);
  if (kind != TypeKind::Reference && kind != TypeKind::Interface) return;
  Id<Declaration> declaration = context.types[type].declaration;
  // For references and interfaces the advice points to an existing method, so nothing is said when
  // the declaration has none by that name.
  if (!declaration || !findMethodByName(context, declaration, method)) return;
  addCheckNote(
      state, error,
      isValueRecordReference(context, type)
          ? "'*' in front of a reference gives a copy of its value, which has this operator"
          : joinTexts("call the function '", method, "' by its name"));
}

void noteMismatch(CheckerState& state, Id<Diagnostic> error, Id<SyntaxNode> value,
                  Id<Type> expected) {
  std::string advice = adviceForMismatch(state.context, value, expected);
  if (!advice.empty()) addCheckNote(state, error, advice);
  // Independent of the advice above, so an error can get both. The expected type goes first and is
  // therefore the one marked "the first".
  noteNamesakes(state, error, expected, nodeType(state.context, value));
}

void noteOperandMismatch(CheckerState& state, Id<Diagnostic> error, const SyntaxNode& syntax,
                         Id<Type> left, Id<Type> right) {
  const CompilationContext& context = state.context;
  TokenKind operation = syntax.operation;
  noteNamesakes(state, error, left, right);
  auto canTake = [&](Id<Type> type) {
    // Bit operations accept whole numbers only, so a float beside an int under '&' does not get
    // the advice to convert.
    return isBitOperation(operation) ? isIntegerType(context, type) : isNumericType(context, type);
  };
  if (left != right && canTake(left) && canTake(right)) {
    addCheckNote(state, error, adviceForNumbers(context, syntax, left, right));
  }
  bool isLeftText = left == stringType;
  // True when exactly one side is a string. A character added to a string also lands here and is
  // told about to_text(...), so the branch below sees characters only under other operators, as in
  // c == "a".
  if (operation == TokenKind::Plus && isLeftText != (right == stringType)) {
    noteTextSum(state, error, syntax, isLeftText, isLeftText ? right : left);
  } else if ((left == charType && right == stringType) || (isLeftText && right == charType)) {
    addCheckNote(state, error, characterNote);
  }
  std::string advice = adviceForOperands(context, syntax, left, right);
  if (!advice.empty()) addCheckNote(state, error, advice);
  // Equality takes the rest of the function instead, where missing keys and incomparable fields
  // are explained. For other operators only the left operand is examined for a method.
  if (!isEquality(operation)) {
    std::string_view method = operatorMethodName(operation);
    if (!method.empty()) noteOperatorMethod(state, error, left, method);
    return;
  }
  const SyntaxNode& value = context.tree.nodes[syntax.childA];
  if (typeKindOf(context, right) == TypeKind::Null && value.kind == NodeKind::IndexExpr &&
      typeKindOf(context, nodeType(context, value.childA)) == TypeKind::Map) {
    addCheckNote(state, error,
                 "map[key] ends the program when the key is missing; get(key) gives null");
  }
  if (left == right && typeKindOf(context, left) == TypeKind::Struct) {
    noteMissingEquality(state, error, left);
  }
}

}  // namespace rung
