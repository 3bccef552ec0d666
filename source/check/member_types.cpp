#include "check/member_types.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// E belongs to the same foreign block as D and comes later, or encloses it.
bool isRelatedAndLater(const CompilationContext& context, Id<Declaration> e, Id<Declaration> d) {
  return e != d && isDeclarationAvailableAt(context, e, d) && !isDeclaredBefore(context, e, d);
}

/// The field whose type is looked at.
struct FieldRules {
  CheckerState& state;
  Id<Member> member;
  Id<Declaration> owner;
  Set<Id<Type>> tuples;  // looked at already

  void report(std::string_view rule, std::string_view note) {
    reportMemberTypeError(state, member, owner, rule, note);
  }
  void reportLater(Id<Declaration> later, std::string_view note) {
    const CompilationContext& context = state.context;
    report(joinTexts(context.declarations[later].name, " stands behind ",
                     context.declarations[owner].name),
           note);
  }
};

void applyRules(FieldRules& rules, Id<Type> type);

void applyRulesToDeclared(FieldRules& rules, Id<Type> id) {
  const CompilationContext& context = rules.state.context;
  const Type& type = context.types[id];
  if (isTupleType(context, id)) {
    if (!rules.tuples.add(id)) return;
    for (Id<Type> element : memberTypesOf(context, id)) applyRules(rules, element);
    return;
  }
  if (isFlaggedDeclTypeA(context, id)) {
    Id<Declaration> record = context.types[firstMemberType(context, id)].declaration;
    if (record == rules.owner || isRelatedAndLater(context, record, rules.owner)) {
      rules.reportLater(record, "a parallel object can only be held by records that come later");
    }
    return;
  }
  if (isFlaggedDeclTypeB(context, id)) return;
  Text name = context.declarations[type.declaration].name;
  if (type.declaration == rules.owner) {
    return rules.report(joinTexts(name, " would hold itself"),
                        joinTexts("for a link back write @", name,
                                  ", and keep the objects in a pool(", name, ") elsewhere"));
  }
  if (type.kind == TypeKind::Interface) return;
  if (type.kind == TypeKind::Struct) {
    if (recordHoldsProcedureValue(context, type.declaration, true)) {
      return rules.report(joinTexts("the struct ", name, " holds a callback"),
                          "such a struct can only be passed to foreign functions");
    }
    if (declarationKindOf(context, type.declaration) != DeclarationKind::Record) return;
  }
  if (isRelatedAndLater(context, type.declaration, rules.owner)) {
    rules.reportLater(type.declaration, "move the declaration that is held to the front");
  }
}

void applyRules(FieldRules& rules, Id<Type> id) {
  const CompilationContext& context = rules.state.context;
  if (isInvalidType(context, id)) return;
  if (isSpecialNamedType(context, id)) {
    return rules.report("&Any cannot be kept in a field", "use an interface, or a type of its own");
  }
  const Type& type = context.types[id];
  switch (type.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Channel:
    case TypeKind::Pool: return applyRules(rules, type.first);
    case TypeKind::Map: applyRules(rules, type.first); return applyRules(rules, type.second);
    case TypeKind::Struct:
    case TypeKind::Reference:
    case TypeKind::Interface: return applyRulesToDeclared(rules, id);
    case TypeKind::Weak: {
      Id<Declaration> record = context.types[type.first].declaration;
      if (isRelatedAndLater(context, record, rules.owner)) {
        rules.reportLater(record, "move the record that is linked to the front");
      }
      return;
    }
    default: return;
  }
}

}  // namespace

void checkMemberTypeRules(CheckerState& state, Id<Member> member, Id<Declaration> declaration,
                          Id<Type> type) {
  FieldRules rules{state, member, declaration};
  applyRules(rules, type);
}

void reportMemberTypeError(CheckerState& state, Id<Member> member, Id<Declaration> declaration,
                           std::string_view rule, std::string_view note) {
  const CompilationContext& context = state.context;
  const Member& row = context.members[member];
  Id<Diagnostic> error =
      reportCheckError(state, row.location,
                       joinTexts("the field ", context.declarations[declaration].name,
                                 memberSeparator, row.name, " cannot have this type: ", rule));
  addCheckHelp(state, error, "a record may hold what was declared before it, and never itself");
  if (!note.empty()) addCheckNote(state, error, note);
}

}  // namespace rung
