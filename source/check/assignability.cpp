#include "check/assignability.h"

#include "check/arguments.h"
#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/method_calls.h"
#include "frontend/word_advice.h"
#include "model/language_words.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr std::string_view characterNote =
    "a character is written char(\"a\"), in quotes alone it is a string";

/// A record that the program declares, by value or by reference.
bool isRecordType(const CompilationContext& context, Id<Type> type) {
  TypeKind kind = context.types[type].kind;
  if (kind != TypeKind::Struct && kind != TypeKind::Reference) return false;
  const Declaration& record = context.declarations[context.types[type].declaration];
  return record.node && isRecordKind(record.kind);
}

/// Whether a reference to the record could stand where the type is expected.
bool takesReferenceTo(CompilationContext& context, Id<Type> expected, Id<Type> record) {
  TypeKind kind = typeKindOf(context, expected);
  Id<Type> reference = expected;
  if (kind == TypeKind::Nullable || kind == TypeKind::Weak)
    reference = context.types[expected].first;
  return isValueRecordReference(context, reference) && structTypeOf(context, reference) == record;
}

/// An interface that two records name.
Id<Declaration> findSharedInterface(const CompilationContext& context, Id<Type> a, Id<Type> b) {
  if (!isRecordType(context, a) || !isRecordType(context, b)) return {};
  for (Id<Declaration> interface : context.declarations[context.types[a].declaration].interfaces) {
    if (anyParentInherits(context, context.types[b].declaration, interface)) return interface;
  }
  return {};
}

constexpr std::string_view divisionNote =
    "'/' between whole numbers drops the rest; write float(...) around both of its sides";

/// Whether a conversion of the value would come too late: the rest of a division is lost by then.
bool dividesWholeNumbers(const CompilationContext& context, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = context.tree.nodes[node];
  if (syntax.kind == NodeKind::UnaryExpr) return dividesWholeNumbers(context, syntax.childA);
  if (syntax.kind != NodeKind::BinaryExpr || !isIntegerType(context, nodeType(context, node))) {
    return false;
  }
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
  return {};
}

void noteMismatch(CheckerState& state, Id<Diagnostic> error, Id<SyntaxNode> node,
                  Id<Type> expected) {
  CompilationContext& context = state.context;
  Id<Type> actual = nodeType(context, node);
  if (std::string parts = partsOfResult(context, actual); !parts.empty()) {
    addCheckNote(state, error, parts);
  } else if (expected == boolType) {
    std::string_view advice = adviceForTest(context, actual);
    if (!advice.empty()) addCheckNote(state, error, advice);
  } else if (expected == charType && actual == stringType) {
    addCheckNote(state, error, characterNote);
  } else if (isNumericType(context, expected) && actual == stringType) {
    if (nodeKind(context, node) == NodeKind::StringExpr) return;
    addCheckNote(state, error, numberInTextNote);
  } else if (isNumericType(context, actual) && isPointerSizedType(context, expected)) {
    addCheckNote(state, error, joinTexts(typeName(context, expected), " takes an int"));
  } else if (isFloatType(context, expected) && dividesWholeNumbers(context, node)) {
    addCheckNote(state, error, divisionNote);
  } else if (isNumericType(context, actual) && isNumericType(context, expected)) {
    bool losesFraction = isFloatType(context, actual) && !isFloatType(context, expected);
    addCheckNote(state, error,
                 joinTexts("numbers do not convert by themselves; ", losesFraction ? "" : "write ",
                           typeName(context, expected), "(...)",
                           losesFraction ? " cuts the fraction off" : ""));
  } else if (typeKindOf(context, expected) == TypeKind::List &&
             context.types[expected].first == actual) {
    addCheckNote(state, error, "a list is written in brackets: [a, b]");
  } else if (typeKindOf(context, expected) == TypeKind::Array &&
             typeKindOf(context, actual) == TypeKind::List &&
             nodeKind(context, node) == NodeKind::ListExpr) {
    addCheckNote(
        state, error,
        joinTexts("an array names its length: [a, b; ", context.types[expected].count, "]"));
  } else if (typeKindOf(context, actual) == TypeKind::Nullable &&
             typeElementOf(context, actual) == expected) {
    addCheckNote(state, error,
                 "the value may be null; use 'if name := value:', or_default or or_fail");
  } else if (typeKindOf(context, actual) == TypeKind::Null &&
             typeKindOf(context, expected) != TypeKind::Outcome) {
    addCheckNote(state, error,
                 typeKindOf(context, expected) == TypeKind::Weak
                     ? joinTexts(typeName(context, expected), " alone is a reference to nothing")
                     : joinTexts("only a null(", typeName(context, expected), ") can be null"));
  } else if (typeKindOf(context, actual) == TypeKind::Weak) {
    addCheckNote(state, error, weakNote);
  } else if (typeKindOf(context, expected) == TypeKind::Outcome &&
             typeKindOf(context, actual) == TypeKind::Outcome) {
    addCheckNote(state, error, "failure(outcome.error()) hands a failure on");
  } else if (typeKindOf(context, expected) == TypeKind::Outcome) {
    addCheckNote(state, error, "an outcome is made with success(value) or failure(\"text\")");
  } else if (typeKindOf(context, actual) == TypeKind::Outcome) {
    addCheckNote(state, error, outcomeNote);
  } else if (isSharedCellType(context, actual)) {
    addCheckNote(state, error, sharedCellNote);
  } else if (takesReferenceTo(context, expected, actual)) {
    addCheckNote(state, error, "'&' in front of the value makes a reference to it");
  } else if (isValueRecordReference(context, actual) && structTypeOf(context, actual) == expected) {
    addCheckNote(state, error, "'*' in front of the reference gives a copy of the value");
  } else if (typeKindOf(context, expected) == TypeKind::Interface &&
             !isAnyReferenceType(context, expected) && isRecordType(context, actual)) {
    const Declaration& record = context.declarations[context.types[actual].declaration];
    addCheckNote(state, error,
                 joinTexts("a record that is used as one names it: ", record.name, "(",
                           typeName(context, expected), "):"));
  } else if (Id<Declaration> interface = findSharedInterface(context, actual, expected)) {
    std::string name = qualifiedName(context, interface);
    addCheckNote(state, error,
                 joinTexts("both name ", name, ": a list of them begins as [", name,
                           "], a variable as ", name));
  } else if (typeKindOf(context, expected) == TypeKind::List &&
             typeKindOf(context, actual) == TypeKind::List &&
             typeKindOf(context, context.types[expected].first) == TypeKind::Interface &&
             isAssignable(context, context.types[actual].first, context.types[expected].first)) {
    addCheckNote(state, error,
                 joinTexts("a list of them begins as ", typeName(context, expected),
                           ", and push(...) adds each one"));
  } else if (expected == stringType && actual != nothingType &&
             isDisplayableType(context, actual)) {
    addCheckNote(state, error, "to_text(...) makes a text of it");
  }
}

/// Tells two records of one name apart.
void noteNamesakes(CheckerState& state, Id<Diagnostic> error, Id<Type> first, Id<Type> second) {
  const CompilationContext& context = state.context;
  auto ownRecord = [&](Id<Type> type, Id<Type> other) {
    Id<Type> own = findInside(context, type, [&](Id<Type> part) {
      Id<Declaration> declaration = context.types[part].declaration;
      auto isSame = [&](Id<Type> found) { return context.types[found].declaration == declaration; };
      return declaration && !isTupleType(context, part) && !findInside(context, other, isSame);
    });
    return own ? context.types[own].declaration : Id<Declaration>{};
  };
  Id<Declaration> one = ownRecord(first, second);
  Id<Declaration> two = ownRecord(second, first);
  if (!one || !two || context.declarations[one].name != context.declarations[two].name) return;
  addPlaceNote(state, error, "the first", context.declarations[one].location);
  addPlaceNote(state, error, "the second", context.declarations[two].location);
}

/// A variable whose value may be missing was used as if it never were: said once, not at each use.
void forgetOptionalType(CompilationContext& context, Id<SyntaxNode> node) {
  if (nodeKind(context, node) != NodeKind::NameExpr) return;
  const NodeInfo& info = context.nodeInfo[node];
  if (info.resolution != NodeResolution::Local) return;
  Id<Type>& type = context.locals[info.local].type;
  if (typeKindOf(context, type) == TypeKind::Nullable) type = invalidType;
}

/// What was meant by an operator that does not take these types.
void noteOperands(CheckerState& state, Id<Diagnostic> error, const SyntaxNode& syntax,
                  Id<Type> left, Id<Type> right) {
  const CompilationContext& context = state.context;
  auto isEither = [&](TypeKind kind) {
    return typeKindOf(context, left) == kind || typeKindOf(context, right) == kind;
  };
  bool isComparison =
      syntax.operation >= TokenKind::EqualEqual && syntax.operation <= TokenKind::GreaterEqual;
  bool hasLiteral = nodeKind(context, syntax.childA) == NodeKind::StringExpr ||
                    nodeKind(context, syntax.childB) == NodeKind::StringExpr;
  std::string note;
  if (isEither(TypeKind::Nullable)) {
    note =
        "a value may be null here; 'if name := value:' gives it a name when it is not, and "
        "or_default(...) another value when it is";
  } else if (isEither(TypeKind::Weak)) {
    note = weakNote;
  } else if (isEither(TypeKind::Null) && isEither(TypeKind::Outcome)) {
    note = "succeeded() tells whether there is a value";
  } else if (isEither(TypeKind::Null)) {
    Id<Type> other = typeKindOf(context, left) == TypeKind::Null ? right : left;
    std::string type = typeName(context, other);
    note = other == stringType || isCollectionType(context, other)
               ? joinTexts(type, " is never null; length(value) == 0 tells whether it is empty")
               : joinTexts(type, " is never null, only a null(", type, ") can be");
  } else if (isEither(TypeKind::Outcome)) {
    note = outcomeNote;
  } else if (isSharedCellType(context, left) || isSharedCellType(context, right)) {
    note = sharedCellNote;
  } else if (std::string parts = partsOfResult(context, left); !parts.empty()) {
    note = parts;
  } else if (syntax.operation == TokenKind::Plus && left == charType && right == charType) {
    note = "only strings are joined by '+'; to_text(character) makes one";
  } else if (isComparison && left == right && isTupleType(context, left)) {
    note = "tuples have an order when all their elements have one; bool has none";
  } else if (left == charType && isNumericType(context, right)) {
    note = "the number of a character is int(character), and char(number) the character";
  } else if (syntax.operation == TokenKind::Star && (left == stringType || right == stringType)) {
    note = "'from texts import Texts' gives Texts.repeat(text, count)";
  } else if (syntax.operation == TokenKind::Percent && left == stringType) {
    const SyntaxNode& format = context.tree.nodes[syntax.childA];
    bool hasDecimals = format.kind == NodeKind::StringExpr &&
                       format.text.view().find("%.") != std::string_view::npos;
    note = hasDecimals ? "'from texts import Texts' gives Texts.fixed(value, 2), with decimals"
                       : "f\"{value}\" puts a value into a text";
  } else if (syntax.operation == TokenKind::Plus && isEither(TypeKind::List)) {
    note = "push(...) adds an element to a list";
  } else if (syntax.operation == TokenKind::Star && isEither(TypeKind::List)) {
    note = "[0; 10] is an array of 10 zeros; a loop with push(...) makes a list of any length";
  } else if (left == boolType && right == boolType && isBitOperation(syntax.operation)) {
    note = syntax.operation == TokenKind::Ampersand ? "write 'and'"
           : syntax.operation == TokenKind::Bar     ? "write 'or'"
                                                    : "write '!='";
  } else if (syntax.operation == TokenKind::Caret && isFloatType(context, left)) {
    note = "a power is written '**'";
  } else if (isComparison && !hasLiteral &&
             ((left == stringType && isNumericType(context, right)) ||
              (right == stringType && isNumericType(context, left)))) {
    note = numberInTextNote;
  }
  if (!note.empty()) addCheckNote(state, error, note);
}

}  // namespace

std::string partsOfResult(const CompilationContext& context, Id<Type> type) {
  if (typeKindOf(context, type) != TypeKind::Struct) return {};
  const Declaration& record = context.declarations[context.types[type].declaration];
  if (record.kind != DeclarationKind::ResultRecord) return {};
  std::vector<Text> names;
  for (Id<Member> member : record.members) names.push_back(context.members[member].name);
  return joinTexts("the call gives several values: write value.", names.front(), "; it has ",
                   joinNames(names));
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
  if (!declaration || !findMethodByName(context, declaration, method)) return;
  addCheckNote(
      state, error,
      isValueRecordReference(context, type)
          ? "'*' in front of a reference gives a copy of its value, which has this operator"
          : joinTexts("call the function '", method, "' by its name"));
}

std::string_view operatorMethodName(TokenKind operation) {
  switch (operation) {
    case TokenKind::Plus: return addName;
    case TokenKind::Minus: return subtractName;
    case TokenKind::Star: return multiplyName;
    case TokenKind::Slash: return divideName;
    case TokenKind::EqualEqual:
    case TokenKind::NotEqual: return equalsName;
    case TokenKind::Less:
    case TokenKind::LessEqual:
    case TokenKind::Greater:
    case TokenKind::GreaterEqual: return lessThanName;
    default: return {};
  }
}

bool isBitOperation(TokenKind operation) {
  return operation == TokenKind::Ampersand || operation == TokenKind::Bar ||
         operation == TokenKind::Caret || isShift(operation);
}

bool requireAssignable(CheckerState& state, Id<SyntaxNode> node, Id<Type> expected,
                       std::string_view label) {
  CompilationContext& context = state.context;
  Id<Type> actual = nodeType(context, node);
  if (isAssignable(context, actual, expected)) {
    if (!isInvalidType(context, actual) && !isInvalidType(context, expected)) {
      markInterfaceBoxing(context, actual, expected);
    }
    return true;
  }
  if (actual == nothingType) {
    requireStorableType(state, node, actual);
    return false;
  }
  Id<Diagnostic> error = reportCheckError(state, nodeLocation(context, node),
                                          joinTexts(label, " must be ", typeName(context, expected),
                                                    ", not ", typeName(context, actual)));
  noteMismatch(state, error, node, expected);
  noteNamesakes(state, error, expected, actual);
  forgetOptionalType(context, node);
  return false;
}

Id<Type> unifyArgumentTypes(CheckerState& state, Id<SyntaxNode> call, Id<Type> fallback,
                            std::string_view label) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  Id<Type> common;
  bool hasNumber = false;
  for (Id<SyntaxNode> argument : arguments) {
    Id<SyntaxNode> value = nodeChildA(context, argument);
    if (adaptsToNumericType(context, value)) {
      hasNumber = true;
    } else if (!common) {
      common = checkExpression(state, value);
    }
  }
  // Number literals never become a text or the like: then it is the text that is wrong.
  if (!common ||
      (hasNumber && !isInvalidType(context, common) && !isNumericType(context, common))) {
    common = fallback;
  }
  for (Id<SyntaxNode> argument : arguments) {
    Id<SyntaxNode> value = nodeChildA(context, argument);
    if (!nodeType(context, value)) checkExpression(state, value, common);
    requireAssignable(state, value, common, label);
  }
  return common;
}

bool requireOperatorForm(CheckerState& state, Id<Function> id, size_t parameterCount,
                         SourceLocation use) {
  const Function& function = state.context.functions[id];
  if (function.parameters.size() == parameterCount) return true;
  if (!state.faultyOperators.add(id)) return false;
  Id<Diagnostic> error =
      reportCheckError(state, function.location,
                       joinTexts("the operator function '", function.name, "' must have ",
                                 parameterCount == 0 ? "no parameters" : "exactly one parameter"));
  addCheckHelp(state, error, joinTexts("an operator calls it in ", placeText(state, error, use)));
  return false;
}

Id<Type> checkOperatorMethod(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  CompilationContext& context = state.context;
  Id<Declaration> record = context.types[type].declaration;
  const SyntaxNode& syntax = context.tree.nodes[node];
  Id<Function> id = findMethodByName(context, record, operatorMethodName(syntax.operation));
  if (!id) return {};
  NodeInfo& info = context.nodeInfo[node];
  info.resolution = NodeResolution::FunctionCall;
  info.function = id;
  info.declaration = record;
  if (!requireOperatorForm(state, id, 1, syntax.location)) return invalidType;
  const Function& function = context.functions[id];
  bool isComparison =
      syntax.operation >= TokenKind::EqualEqual && syntax.operation <= TokenKind::GreaterEqual;
  // Both sides of a comparison are such records. A function that takes another type has an error.
  if (!isComparison) {
    requireAssignable(state, syntax.childB, context.parameters[function.parameters[0]].type,
                      joinTexts("the right side of ", tokenKindText(syntax.operation)));
  }
  Id<Type> result = functionResultType(state, id, syntax.location);
  return isComparison ? boolType : result;
}

Id<Type> reportOperandMismatch(CheckerState& state, Id<SyntaxNode> node, Id<Type> left,
                               Id<Type> right) {
  CompilationContext& context = state.context;
  const SyntaxNode& syntax = context.tree.nodes[node];
  Id<Diagnostic> error = reportCheckError(
      state, syntax.location,
      joinTexts("the operator ", tokenKindText(syntax.operation), " does not take ",
                typeName(context, left), " and ", typeName(context, right)));
  noteNamesakes(state, error, left, right);
  for (Id<SyntaxNode> side : {syntax.childA, syntax.childB}) forgetOptionalType(context, side);
  auto canTake = [&](Id<Type> type) {
    return isBitOperation(syntax.operation) ? isIntegerType(context, type)
                                            : isNumericType(context, type);
  };
  if (left != right && canTake(left) && canTake(right)) {
    // The side that loses less is converted: to a float, or to the type with more bits.
    bool isFloat = isFloatType(context, left);
    bool convertsLeft = isFloat == isFloatType(context, right)
                            ? integerBitWidth(context, left) < integerBitWidth(context, right)
                            : !isFloat;
    bool losesRest = dividesWholeNumbers(context, convertsLeft ? syntax.childA : syntax.childB) &&
                     isFloatType(context, convertsLeft ? right : left);
    addCheckNote(state, error,
                 losesRest
                     ? std::string(divisionNote)
                     : joinTexts("numbers do not convert by themselves; write ",
                                 typeName(context, convertsLeft ? right : left),
                                 "(...) around the ", convertsLeft ? "left" : "right", " side"));
  }
  bool joinsText =
      syntax.operation == TokenKind::Plus && (left == stringType) != (right == stringType);
  Id<Type> joined = left == stringType ? right : left;
  if (joinsText && typeKindOf(context, joined) != TypeKind::Nullable &&
      isDisplayableType(context, joined)) {
    addCheckNote(state, error,
                 joinTexts("write to_text(...) around the ", left == stringType ? "right" : "left",
                           " side"));
    Id<SyntaxNode> text = left == stringType ? syntax.childA : syntax.childB;
    NodeKind form = nodeKind(context, text);
    if (isNumericType(context, joined) && form != NodeKind::StringExpr &&
        form != NodeKind::FormatStringExpr && form != NodeKind::BinaryExpr) {
      addCheckNote(state, error, joinTexts("to add numbers: ", numberInTextNote));
    }
  }
  if (!joinsText &&
      ((left == charType && right == stringType) || (left == stringType && right == charType))) {
    addCheckNote(state, error, characterNote);
  }
  noteOperands(state, error, syntax, left, right);
  bool isEquality =
      syntax.operation == TokenKind::EqualEqual || syntax.operation == TokenKind::NotEqual;
  const SyntaxNode& value = context.tree.nodes[syntax.childA];
  if (isEquality && typeKindOf(context, right) == TypeKind::Null &&
      value.kind == NodeKind::IndexExpr &&
      typeKindOf(context, nodeType(context, value.childA)) == TypeKind::Map) {
    addCheckNote(state, error,
                 "map[key] ends the program when the key is missing; get(key) gives null");
  }
  std::string_view method = operatorMethodName(syntax.operation);
  if (!isEquality && !method.empty()) noteOperatorMethod(state, error, left, method);
  if (!isEquality || left != right || typeKindOf(context, left) != TypeKind::Struct ||
      isTupleType(context, left)) {
    return invalidType;
  }
  const Declaration& record = context.declarations[context.types[left].declaration];
  for (Id<Member> id : record.members) {
    const Member& member = context.members[id];
    if (isInvalidType(context, member.type) || isEqualityComparableType(context, member.type)) {
      continue;
    }
    addCheckHelp(state, error,
                 joinTexts("the field ", record.name, memberSeparator, member.name,
                           " cannot be compared, its type is ", typeName(context, member.type)));
    addCheckNote(
        state, error,
        joinTexts("write a function equals(other=", record.name, ") -> bool in ", record.name));
    break;
  }
  return invalidType;
}

}  // namespace rung
