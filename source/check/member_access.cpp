/*
 * Finds out what "a.b" means, gives its type and records the resolution on the node.
 * checkMemberAccess sorts by the receiver: an enumeration, a record, a foreign block, a module or,
 * failing these, a value, which goes to checkFieldAccess and from there to checkRecordField if it
 * is a struct or an object. Constants of enumerations and records are recorded as constant values,
 * fields as members. Most other paths lead to rejectAccess, which reports an error with notes and
 * gives invalidType; an invalid receiver yields invalidType without another error.
 */
#include "check/member_access.h"

#include "check/checker_services.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/extension_members.h"
#include "check/method_advice.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/visibility.h"
#include "model/language_words.h"

namespace rung {
namespace {

// Returns invalidType so that callers can report and return in one statement. The notes are added
// in the order of the arguments.
template <typename... Notes>
Id<Type> rejectAccess(CheckerState& state, Id<SyntaxNode> access, std::string message,
                      const Notes&... notes) {
  // Without notes the fold below is empty and `error` has no use, hence the attribute.
  [[maybe_unused]] Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, access).location, std::move(message));
  (addCheckNote(state, error, notes), ...);
  return invalidType;
}

/// "value.function" without parentheses.
Id<Type> rejectFunctionAsValue(CheckerState& state, Id<SyntaxNode> access) {
  const SyntaxNode& object = nodeOf(state, nodeOf(state, access).childA);
  // The advice repeats the receiver where it is short: items.size is answered with a call on
  // `items`, while f().size gets the word "value" in its place.
  std::string receiver = object.kind == NodeKind::SelfExpr   ? "self"
                         : object.kind == NodeKind::NameExpr ? object.text.string()
                                                             : "value";
  Text name = nodeOf(state, access).text;
  return rejectAccess(
      state, access,
      joinTexts("'", name, "' is a function; call it: ", receiver, memberSeparator, name, "(...)"));
}

/// "Color.red".
Id<Type> checkNamedConstantAccess(CheckerState& state, Id<SyntaxNode> access,
                                  Id<Declaration> enumeration) {
  // Comes before the loop below, which depends on the members' values being known.
  checkDeclaration(state, enumeration);
  Id<SyntaxNode> receiver = nodeOf(state, access).childA;
  setNodeResolution(state, receiver, NodeResolution::Declaration);
  factsOf(state, receiver).declaration = enumeration;
  const Declaration& row = state.context.declarations[enumeration];
  Text name = nodeOf(state, access).text;
  for (const EnumerationMember& member : row.enumerationMembers) {
    if (member.name != name) continue;
    if (!member.isValueKnown) {
      return rejectAccess(state, access,
                          joinTexts(row.name, memberSeparator, name, " has no value yet"));
    }
    // Members are i32 constants, whatever their value, in line with namedDeclarationType, which
    // gives i32 for an enumeration.
    ConstantValue constant{.tag = ConstantTag::Integer, .type = i32Type, .value = member.value};
    return recordConstantValue(state, constant, access, i32Type);
  }
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, access).location,
                       joinTexts("the enumeration ", row.name, " has no member '", name, "'"));
  std::vector<Text> known;
  for (const EnumerationMember& member : row.enumerationMembers) known.push_back(member.name);
  if (!known.empty()) addCheckHelp(state, error, joinTexts("its members are ", joinNames(known)));
  return invalidType;
}

/// "Limits.size": the default of a field, when it is known at compile time.
Id<Type> checkStaticMemberAccess(CheckerState& state, Id<SyntaxNode> access,
                                 Id<Declaration> declaration) {
  CompilationContext& context = state.context;
  const Declaration& record = context.declarations[declaration];
  Text name = nodeOf(state, access).text;
  // Asked before the declaration is checked. The error stands at the receiver, since the record's
  // name is what comes too early, not the field.
  if (!isDeclarationVisible(state, declaration))
    return rejectAccess(state, nodeOf(state, access).childA,
                        joinTexts(record.name, " cannot be used before it is declared"));
  checkDeclaration(state, declaration);
  if (Id<Member> member = findMemberByName(context, declaration, name)) {
    const Member& field = context.members[member];
    if (!field.constant) {
      // Picks the reason for the note. A public field with a number is no constant because it can
      // change; for others, such as a text, the note says that only numbers are constants.
      bool mayChange = field.isPublic && isNumericType(context, field.type);
      return rejectAccess(
          state, access,
          joinTexts(record.name, memberSeparator, name, " is no constant; read it from a value"),
          joinTexts(mayChange ? "fields that are marked 'public' can change; "
                              : "only numbers are constants; ",
                    record.name, record.constructor ? "(...)." : "().", name,
                    " reads the field of a new value"));
    }
    // The constant keeps the field's own type, unlike a read from a value, where checkRecordField
    // widens pointer-sized types.
    factsOf(state, access).member = member;
    return recordConstantValue(state, context.nodeInfo.constants[field.constant], access,
                               field.type);
  }
  if (!findMethodByName(context, declaration, name))
    return rejectAccess(state, access, joinTexts(record.name, " has no field '", name, "'"));
  return rejectAccess(state, access, joinTexts("'", name, "' is a function, not a value"),
                      joinTexts("call it: ", record.name, memberSeparator, name, "(...)"));
}

// Always ends in an error, because a foreign block has no values to read. The lookups decide
// which: a type, a function to call, or a name that the block lacks.
Id<Type> checkBlockMemberAccess(CheckerState& state, Id<SyntaxNode> access,
                                const Declaration& block, Id<Declaration> declaration) {
  Text name = nodeOf(state, access).text;
  std::string full = joinTexts(block.name, memberSeparator, name);
  if (findNestedDeclaration(state.context, declaration, name))
    return rejectAccess(state, access, joinTexts(full, " is a type, not a value"));
  if (findMethodByName(state.context, declaration, name))
    return rejectAccess(state, access, joinTexts(full, " is a function; call it: ", full, "(...)"));
  return rejectAccess(state, access, joinTexts(block.name, " has no '", name, "'"));
}

/// A handle or the like in a record of another package is that package's own business.
void checkForeignFieldUse(CheckerState& state, Id<SyntaxNode> access, Id<Declaration> record,
                          const Member& field) {
  const CompilationContext& context = state.context;
  const CheckerPosition& position = state.position;
  // The record's own functions may read the field from anywhere. `owner` alone is not enough: the
  // code must also be inside a function.
  if (position.function && position.owner == record) return;
  // Nothing is reported for an invalid type, for a field that holds no foreign value, or within
  // the same package.
  if (isInvalid(state, field.type) || !holdsForeignValue(context, field.type) ||
      isSamePackage(context, context.declarations[record].module, position.module))
    return;
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, access).location,
                       joinTexts("only the package of ", context.declarations[record].name,
                                 " can read its field '", field.name, "'"));
  addCheckHelp(state, error, "handles and the like stay inside the package that made them");
}

/// The field holds what only the library knows.
bool isHelperField(const CheckerState& state, Id<Member> field) {
  // A field without a type, or with one that belongs to no declaration, is not hidden.
  Id<Type> type = state.context.members[field].type;
  Id<Declaration> record = type ? rowOf(state, type).declaration : Id<Declaration>{};
  return record && isHiddenFrom(state.context, state.position.module, record);
}

// Looks the name up as a field of the record. The checks on a field that was found report errors
// but do not stop the resolution, so the expression around it still gets a proper type.
Id<Type> checkRecordField(CheckerState& state, Id<SyntaxNode> access, Id<Type> receiver) {
  CompilationContext& context = state.context;
  Id<Declaration> record = rowOf(state, receiver).declaration;
  Text name = nodeOf(state, access).text;
  checkDeclaration(state, record);
  Id<Member> member = findMemberByName(context, record, name);
  // A hidden field is treated as if it did not exist, with the same error as for a wrong name.
  if (!member || isHelperField(state, member)) {
    if (findMethodByName(context, record, name)) return rejectFunctionAsValue(state, access);
    Id<Diagnostic> error =
        reportCheckError(state, nodeOf(state, access).location,
                         joinTexts(qualifiedName(context, record), " has no field '", name, "'"));
    // At most one of these notes is added, the most specific first: an event of that name, the
    // members of a function's result, a similar field name. How to declare a field is explained
    // last, and only if the receiver is `self`. addSimilarNameNote does its work inside the
    // condition, so its place in the chain matters.
    if (findEventByName(state, record, name)) {
      addCheckNote(state, error,
                   joinTexts("'", name, "' is an event; 'on object.", name,
                             "():' runs a block whenever it is emitted"));
    } else if (context.declarations[record].kind == DeclarationKind::ResultRecord) {
      addCheckNote(state, error,
                   joinTexts("the function gives ", joinMemberNames(context, record)));
    } else if (!addSimilarNameNote(state, error, name, context.declarations[record].members,
                                   [&](Id<Member> other) {
                                     // A hidden field hands over an empty text, so its name cannot
                                     // appear as a suggestion.
                                     return isHelperField(state, other)
                                                ? Text()
                                                : context.members[other].name;
                                   }) &&
               isKind(state, nodeOf(state, access).childA, NodeKind::SelfExpr)) {
      addCheckNote(state, error,
                   joinTexts("a field stands in the record, in front of the functions, with its "
                             "type or first value: ",
                             name, " = 0"));
    }
    return invalidType;
  }
  const Member& field = context.members[member];
  if (field.addedByModule)
    checkAddedMemberUse(state, access, record, joinTexts("the field '", name, "'"),
                        field.addedByModule);
  checkForeignFieldUse(state, access, record, field);
  setNodeResolution(state, access, NodeResolution::Field);
  factsOf(state, access).member = member;
  // Pointer-sized types are widened on reading, so expressions do not meet them here. A field
  // without a type gives invalidType.
  return field.type ? widenPointerSizedType(context, field.type) : invalidType;
}

/// "value.field".
Id<Type> checkFieldAccess(CheckerState& state, Id<SyntaxNode> access) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> receiver = nodeOf(state, access).childA;
  Text name = nodeOf(state, access).text;
  Id<Type> type = checkValue(state, receiver);
  // Stops without a message of its own.
  if (isInvalid(state, type)) return invalidType;
  // Captures `type` by reference and reads it when called: after a shared cell is opened below,
  // the message names the type inside.
  const auto hasNoField = [&] {
    return joinTexts(typeName(context, type), " has no field '", name, "'");
  };
  if (isTupleType(context, type))
    return rejectAccess(state, access, hasNoField(),
                        "an element of a tuple is read by its position: pair[0]");
  // A shared cell is opened by changing the tree: the access gets a new receiver that reads the
  // cell's value. All that follows, the message helpers included, sees this receiver and its type.
  if (isSharedCellType(context, type)) {
    receiver = valueOfSharedCell(state, receiver);
    nodeOf(state, access).childA = receiver;
    type = typeOf(state, receiver);
  }
  // Must come before the switch, so that no path reaches checkRecordField with an object of
  // another thread.
  if (isParallelObjectType(context, type))
    return rejectAccess(
        state, access, joinTexts("the fields of ", typeName(context, type), " cannot be read"),
        "the object lives on another thread; give it a function that returns the field");
  switch (rowOf(state, type).kind) {
    // A value that may be null is not opened silently, and neither is a weak reference below; the
    // user has to bind it with `if` first.
    case TypeKind::Nullable:
      return rejectAccess(state, access,
                          joinTexts("the value may be null: it is ", typeName(context, type)),
                          "'if name := value:' gives it a name when it is not");
    case TypeKind::Weak:
      return rejectAccess(
          state, access, joinTexts("the object may be gone: it is ", typeName(context, type)),
          joinTexts("'if object := value:' gives it a name when it is not; then read "
                    "object.",
                    name));
    case TypeKind::Outcome: return rejectAccess(state, access, hasNoField(), outcomeNote);
    case TypeKind::Struct:
    case TypeKind::Reference: return checkRecordField(state, access, type);
    case TypeKind::Interface:
      return rejectAccess(state, access, hasNoField(), "an interface has functions only");
    default:
      // The built-in functions are keyed by the kind of the type and the name. One that exists is
      // answered with how to call it; a name that does not gets advice, if there is some.
      if (context.builtinNames.methods.contains(std::pair(rowOf(state, type).kind, name))) {
        return rejectFunctionAsValue(state, access);
      }
      if (std::string advice = adviceForMethod(context, type, name); !advice.empty()) {
        return rejectAccess(state, access, hasNoField(), advice);
      }
      // For a map, m.size with no such function leads to the hint value["size"], as keys are read
      // with brackets.
      return hasKind(state, type, TypeKind::Map)
                 ? rejectAccess(state, access, hasNoField(),
                                joinTexts("write value[\"", name, "\"]"))
                 : rejectAccess(state, access, hasNoField());
  }
}

/// The declaration that "Block.Name" stands for, in a foreign block.
Id<Declaration> nestedDeclarationOf(CheckerState& state, Id<SyntaxNode> node) {
  // Gives an empty id if the node is no member expression, its left side names no foreign block,
  // or the block has no such declaration.
  if (!isKind(state, node, NodeKind::MemberExpr)) return {};
  Id<Declaration> block = declarationOfNameNode(state, nodeOf(state, node).childA);
  if (!block || state.context.declarations[block].kind != DeclarationKind::ForeignBlock) return {};
  return findNestedDeclaration(state.context, block, nodeOf(state, node).text);
}

}  // namespace

// The order of the tests carries the meaning: names of declarations and modules are tried before
// the receiver is checked as a value, which a type or a module is not.
Id<Type> checkMemberAccess(CheckerState& state, Id<SyntaxNode> access) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> receiver = nodeOf(state, access).childA;
  const auto kindOf = [&](Id<Declaration> declaration) {
    return context.declarations[declaration].kind;
  };
  const auto hasNoMembers = [&](Id<Declaration> declaration) {
    std::string message =
        joinTexts("nothing can be read from the type ", context.declarations[declaration].name);
    Text name = nodeOf(state, access).text;
    // Inside the declaration itself the user probably meant the field of the same name, so the
    // note points to `self`.
    if (declaration == state.position.owner && findMemberByName(context, declaration, name))
      return rejectAccess(state, access, std::move(message), joinTexts("write self.", name));
    return rejectAccess(state, access, std::move(message));
  };

  if (isKind(state, receiver, NodeKind::MemberExpr)) {
    // Tried before resolveQualifiedName, so that Block.Color.red finds an enumeration in a foreign
    // block.
    Id<Declaration> nested = nestedDeclarationOf(state, receiver);
    if (nested && kindOf(nested) == DeclarationKind::Enumeration)
      return checkNamedConstantAccess(state, access, nested);
    QualifiedName named = resolveQualifiedName(state, receiver);
    // `reported` means that the error is already out. With neither an error nor a declaration, the
    // receiver is a value itself, like a.b in a.b.c where `a` is a local.
    if (named.reported) return invalidType;
    if (!named.declaration) return checkFieldAccess(state, access);
    switch (kindOf(named.declaration)) {
      case DeclarationKind::Enumeration:
        return checkNamedConstantAccess(state, access, named.declaration);
      case DeclarationKind::Record:
        return checkStaticMemberAccess(state, access, named.declaration);
      default: return hasNoMembers(named.declaration);
    }
  }
  if (Id<Declaration> declaration = declarationOfNameNode(state, receiver)) {
    // Recorded on the receiver before the kind is looked at, so it is there even if the access is
    // refused.
    factsOf(state, receiver).declaration = declaration;
    switch (kindOf(declaration)) {
      case DeclarationKind::Enumeration:
        return checkNamedConstantAccess(state, access, declaration);
      case DeclarationKind::Record: return checkStaticMemberAccess(state, access, declaration);
      case DeclarationKind::ForeignBlock:
        return checkBlockMemberAccess(state, access, context.declarations[declaration],
                                      declaration);
      default: return hasNoMembers(declaration);
    }
  }
  // A local with the name of a module wins: isNonLocalName fails and the access goes on as one to
  // a value. For a real module each path ends in invalidType, since what it offers here is either
  // a type or missing.
  if (isNonLocalName(state, receiver) &&
      classifyModuleName(state, nodeOf(state, receiver).text) == NameScope::ModuleAlias) {
    QualifiedName named = resolveQualifiedName(state, access);
    if (named.reported) return invalidType;
    Text name = nodeOf(state, access).text;
    Text module = nodeOf(state, receiver).text;
    if (named.declaration) {
      return rejectAccess(state, access,
                          joinTexts(module, memberSeparator, name, " is a type, not a value"));
    }
    return rejectAccess(state, access, joinTexts("the module ", module, " has no '", name, "'"),
                        adviceForModuleMember(state, module, name));
  }
  return checkFieldAccess(state, access);
}

}  // namespace rung
