/*
 * Decides whether a field may have the type it was given, in two passes. checkMemberTypeRules
 * takes one field and goes down through the parts of its type, with applyRules and
 * applyRulesToDeclared calling each other. checkHoldingCycles walks the finished declarations
 * depth-first and finds those that lead back to themselves through others. Both report with
 * reportMemberTypeError and then put invalidType into the field. Invalid types are passed over in
 * silence, so the second pass does not repeat what the first has refused.
 */
#include "check/member_types.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "model/language_words.h"
#include "model/type_parts.h"
#include "model/type_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// E belongs to the same foreign block as D and comes later, or encloses it.
bool isRelatedAndLater(const CompilationContext& context, Id<Declaration> e, Id<Declaration> d) {
  // A declaration is not related to itself here, so callers that refuse self-holding have to test
  // for it separately.
  return e != d && isDeclarationAvailableAt(context, e, d) && !isDeclaredBefore(context, e, d);
}

/// The field whose type is looked at.
struct FieldRules {
  CheckerState& state;
  Id<Member> member;
  Id<Declaration> owner;
  Set<Id<Type>> tuples{};  // looked at already
  // Set by the first report, so that a type that names the owner twice gives one error.
  bool holdsItself = false;

  void report(std::string_view rule, std::string_view note) {
    reportMemberTypeError(state, member, owner, rule, note);
  }
  void reportLater(Id<Declaration> later, std::string_view note) {
    const CompilationContext& context = state.context;
    report(joinTexts(context.declarations[later].name, " is not declared before ",
                     context.declarations[owner].name),
           note);
  }
};

void applyRules(FieldRules& rules, Id<Type> type);

// Takes the kinds that carry a declaration. The order of the tests matters: tuples, parallel
// objects and shared cells are sorted out first, because for them the declaration of the type
// itself is not what the rules are about.
void applyRulesToDeclared(FieldRules& rules, Id<Type> id) {
  const CompilationContext& context = rules.state.context;
  const Type& type = context.types[id];
  if (isTupleType(context, id)) {
    // A tuple that was met before adds nothing new; leaving here also ends the descent when the
    // same tuple comes up again inside itself.
    if (!rules.tuples.add(id)) return;
    for (Id<Type> element : memberTypesOf(context, id)) applyRules(rules, element);
    return;
  }
  if (isParallelObjectType(context, id)) {
    // The record behind a parallel object is found through its first member, and that record is
    // compared with the owner in place of the wrapper.
    Id<Declaration> record = context.types[firstMemberType(context, id)].declaration;
    constexpr std::string_view note =
        "a parallel object can only be held by records that are declared behind its own";
    if (record == rules.owner) {
      rules.report(joinTexts(context.declarations[record].name, " would hold itself"), note);
    } else if (isRelatedAndLater(context, record, rules.owner)) {
      rules.reportLater(record, note);
    }
    return;
  }
  // A shared cell is accepted as it is, without a look at what it contains.
  if (isSharedCellType(context, id)) return;
  Text name = context.declarations[type.declaration].name;
  if (type.declaration == rules.owner) {
    // The exchange gives back the old value: false the first time, which goes on to the report,
    // and true from then on.
    if (std::exchange(rules.holdsItself, true)) return;
    return rules.report(joinTexts(name, " would hold itself"),
                        joinTexts("for a link back write @", name,
                                  ", and keep the objects in a pool(", name, ") elsewhere"));
  }
  // An interface may be declared later than the record that holds it, so it leaves before the test
  // of the order.
  if (type.kind == TypeKind::Interface) return;
  if (type.kind == TypeKind::Struct) {
    if (structHoldsCallback(context, type.declaration, true)) {
      return rules.report(joinTexts("the struct ", name, " holds a callback"),
                          "such a struct can only be passed to foreign functions");
    }
    // Of the Struct types only records have to keep the order. Reference types skip this block and
    // go on to the test whatever their declaration is.
    if (declarationKindOf(context, type.declaration) != DeclarationKind::Record) return;
  }
  if (isRelatedAndLater(context, type.declaration, rules.owner)) {
    rules.reportLater(type.declaration, "move the declaration that is held to the front");
  }
}

void applyRules(FieldRules& rules, Id<Type> id) {
  const CompilationContext& context = rules.state.context;
  // An invalid type gets no further report from these rules.
  if (isInvalidType(context, id)) return;
  if (isAnyReferenceType(context, id)) {
    return rules.report("&Any cannot be kept in a field", "use an interface, or a type of its own");
  }
  const Type& type = context.types[id];
  switch (type.kind) {
    case TypeKind::Struct:
    case TypeKind::Reference:
    case TypeKind::Interface: return applyRulesToDeclared(rules, id);
    case TypeKind::Weak: {
      Id<Declaration> record = context.types[type.first].declaration;
      // A weak link to the owner itself passes, since isRelatedAndLater is false for equal
      // declarations. That is the way out that the note about '@' offers.
      if (isRelatedAndLater(context, record, rules.owner)) {
        rules.reportLater(record, "move the record that is linked to the front");
      }
      return;
    }
    // Other kinds have no rule of their own and are judged by their parts: in a record A, a list
    // of lists of A is refused just like a plain A.
    default: forEachPart(context, id, [&](Id<Type> part) { applyRules(rules, part); });
  }
}

/// The records and structs that values of a type keep alive, also through tuples and the records
/// that the compiler makes. Foreign structs may hold lists of themselves: `byValue` leaves out what
/// stands behind a pointer.
void collectHeld(const CompilationContext& context, Id<Type> id, bool byValue,
                 std::vector<Id<Declaration>>& held, Set<Id<Type>>& tuples) {
  if (isInvalidType(context, id)) return;
  const Type& type = context.types[id];
  auto collect = [&](Id<Type> part) { collectHeld(context, part, byValue, held, tuples); };
  switch (type.kind) {
    case TypeKind::Array: return collect(type.first);
    case TypeKind::List:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Channel:
    case TypeKind::Pool:
      // Under byValue the walk stops here, so a foreign struct with a list of itself makes no
      // cycle, while one with an array of itself does.
      if (!byValue) collect(type.first);
      return;
    case TypeKind::Map: collect(type.first); return collect(type.second);
    case TypeKind::Struct:
    case TypeKind::Reference:
      // A declaration without a node was not written in the program, so its element types are
      // collected in its place. The set keeps this from running forever on a tuple that is reached
      // again.
      if (context.declarations[type.declaration].node) {
        held.push_back(type.declaration);
      } else if (tuples.add(id)) {
        for (Id<Type> element : memberTypesOf(context, id)) collect(element);
      }
      return;
    // Weak and Interface types end here too, so a cycle that goes through one of them is not
    // reported.
    default: return;
  }
}

struct HoldingWalk {
  CheckerState& state;
  // Unchecked means not reached yet, Running means on the path that is being walked now, and
  // Checked means finished.
  SideColumn<Declaration, CheckState> walked;
};

// Meeting a Running declaration means that the path has closed. If A holds B and B holds A, the
// walk marks A, then B, and finds A still Running at the field of B. The error is "B would hold
// itself through A".
void walkHeld(HoldingWalk& walk, Id<Declaration> id) {
  CompilationContext& context = walk.state.context;
  const Declaration& declaration = context.declarations[id];
  bool isForeign = declaration.kind == DeclarationKind::ForeignStruct;
  // Has to be set before the members are visited, or a field that leads back here would start the
  // walk again without end.
  walk.walked[id] = CheckState::Running;
  for (Id<Member> member : declaration.members) {
    std::vector<Id<Declaration>> held;
    Set<Id<Type>> tuples;
    collectHeld(context, context.members[member].type, isForeign, held, tuples);
    for (Id<Declaration> next : held) {
      // After this call the state is Checked, so what is still Running below is the declaration
      // itself or one that led to it.
      if (walk.walked[next] == CheckState::Unchecked) walkHeld(walk, next);
      // Other records that name themselves have been reported with their field.
      if (walk.walked[next] != CheckState::Running || (next == id && !isForeign)) continue;
      Text name = declaration.name;
      reportMemberTypeError(walk.state, member, id,
                            next == id ? joinTexts(name, " would hold itself")
                                       : joinTexts(name, " would hold itself through ",
                                                   context.declarations[next].name),
                            {});
      // This cuts the cycle at one field. The rest of the held list came from the type that is now
      // gone, so the loop ends.
      context.members[member].type = invalidType;
      break;
    }
  }
  walk.walked[id] = CheckState::Checked;
}

}  // namespace

void checkMemberTypeRules(CheckerState& state, Id<Member> member, Id<Declaration> declaration) {
  Id<Type> type = state.context.members[member].type;
  // The rules return nothing; a changed error count is the sign that one of them refused the type.
  int64_t errors = state.context.diagnostics.errorCount;
  FieldRules rules{state, member, declaration};
  applyRules(rules, type);
  if (state.context.diagnostics.errorCount != errors)
    state.context.members[member].type = invalidType;
}

void checkHoldingCycles(CheckerState& state) {
  HoldingWalk walk{state, {state.context.declarations.size(), CheckState::Unchecked}};
  // One start is not enough, as declarations need not be connected. The states make sure that none
  // is walked twice.
  for (Id<Declaration> id : state.context.declarations.ids()) {
    if (walk.walked[id] == CheckState::Unchecked) walkHeld(walk, id);
  }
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
