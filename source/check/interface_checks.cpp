/*
 * Holds a record against the interfaces that it names, and finds names used twice within one
 * declaration. checkInterfaceImplementations moves the checker to the record and starts
 * checkInterface for the interfaces it names; that function recurses into their bases, with one
 * visited set for the whole walk. How two functions differ is worked out by
 * describeSignatureMismatch, whose empty text means that they agree. The two checks return nothing
 * and leave their findings as diagnostics in the state.
 */
#include "check/interface_checks.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/method_calls.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Enters the interface in `visited` before doing anything else, so one that is reached by two
// paths is compared once and a cycle of interfaces ends.
void checkInterface(CheckerState& state, Id<Declaration> id, Id<Declaration> interface,
                    Set<Id<Declaration>>& visited) {
  if (!visited.add(interface)) return;
  CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[id];
  const Declaration& required = context.declarations[interface];
  for (Id<Function> function : required.functions) {
    Text name = context.functions[function].name;
    // Where functions of the interface share a name, the one that the lookup returns is compared;
    // the others would repeat the same error against the record.
    if (findMethodByName(context, interface, name) != function) continue;  // reported there
    Id<Function> own = findMethodByName(context, id, name);
    if (!own) {
      Id<Diagnostic> error =
          reportCheckError(state, declaration.location,
                           joinTexts(declaration.name, " lacks the function '", name, "' of ",
                                     qualifiedName(context, interface)));
      addCheckNote(state, error,
                   joinTexts("a record has every function of the interfaces that it names; add '",
                             name, "'"));
      continue;
    }
    std::string difference = describeSignatureMismatch(state, own, function);
    if (difference.empty()) continue;
    Id<Diagnostic> error = reportCheckError(
        state, context.functions[own].location,
        joinTexts(declaration.name, memberSeparator, name, " differs from the function of ",
                  qualifiedName(context, interface)));
    addCheckHelp(state, error, difference);
  }
  // `id` stays the record while the interface changes, so functions of the bases are demanded of
  // the record itself.
  for (Id<Declaration> base : required.interfaces) checkInterface(state, id, base, visited);
}

}  // namespace

void checkInterfaceImplementations(CheckerState& state, Id<Declaration> declaration) {
  Set<Id<Declaration>> visited;
  // Whatever leaves this function between here and restoreCheckerPosition would leave the checker
  // at the wrong declaration.
  CheckerPosition saved = enterCheckerPosition(state, declaration);
  for (Id<Declaration> interface : state.context.declarations[declaration].interfaces) {
    checkInterface(state, declaration, interface, visited);
  }
  restoreCheckerPosition(state, std::move(saved));
}

void checkDuplicateMemberNames(CheckerState& state, Id<Declaration> id) {
  CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[id];
  for (Id<Member> member : declaration.members) {
    const Member& row = context.members[member];
    // A row is looked up by its own name; another id in return means that the name is taken. The
    // error stands at the row in hand and refers to the one found.
    Id<Member> first = findMemberByName(context, id, row.name);
    if (first != member) {
      reportTakenName(state, row.location, row.name, context.members[first].location);
    } else if (Id<Function> function = findMethodByName(context, id, row.name)) {
      reportTakenName(state, row.location, row.name, context.functions[function].location);
    }
  }
  // Functions are compared with functions here. A clash with a member was reported at the member
  // above and is not repeated.
  for (Id<Function> function : declaration.functions) {
    const Function& row = context.functions[function];
    Id<Function> first = findMethodByName(context, id, row.name);
    if (first != function) {
      reportTakenName(state, row.location, row.name, context.functions[first].location);
    }
  }
}

// Gives the first difference found: the number of parameters, then the parameters in order, then
// the result. With two parameters where one is wanted, the text is "the function needs 1
// parameter, not 2".
std::string describeSignatureMismatch(CheckerState& state, Id<Function> function,
                                      Id<Function> required) {
  CompilationContext& context = state.context;
  const Function& own = context.functions[function];
  const Function& wanted = context.functions[required];
  if (own.parameters.size() != wanted.parameters.size()) {
    return joinTexts("the function needs ", wanted.parameters.size(),
                     wanted.parameters.size() == 1 ? " parameter" : " parameters", ", not ",
                     own.parameters.size());
  }
  for (size_t i = 0; i < own.parameters.size(); i++) {
    const Parameter& p = context.parameters[own.parameters[i]];
    const Parameter& q = context.parameters[wanted.parameters[i]];
    // An invalid type on either side skips the whole parameter, its name and default included.
    if (isInvalidType(context, p.type) || isInvalidType(context, q.type)) continue;
    // Both sides are widened, so a pointer-sized type agrees with the type that it widens to.
    bool isSameType =
        widenPointerSizedType(context, p.type) == widenPointerSizedType(context, q.type);
    if (p.name == q.name && isSameType && p.isRequired == q.isRequired) continue;
    // Stays empty unless the two disagree about the default: if the interface requires the
    // parameter and the record gives it a default, the message ends in " without a default".
    std::string_view otherDefault = p.isRequired == q.isRequired ? ""
                                    : q.isRequired               ? " without a default"
                                                                 : " with a default";
    return joinTexts("parameter ", i + 1, " must be '", q.name, "' of the type ",
                     typeName(context, widenPointerSizedType(context, q.type)), otherDefault);
  }
  // Comes last, so functionResultType is not called for a function whose parameters already
  // differ.
  Id<Type> result = functionResultType(state, function, own.location);
  if (isInvalidType(context, result) || isInvalidType(context, wanted.resultType) ||
      widenPointerSizedType(context, result) == widenPointerSizedType(context, wanted.resultType)) {
    return {};
  }
  return joinTexts("the result must be ",
                   typeName(context, widenPointerSizedType(context, wanted.resultType)), ", not ",
                   typeName(context, widenPointerSizedType(context, result)));
}

}  // namespace rung
