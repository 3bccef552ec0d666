/*
 * Checks the arguments of calls and reports those that do not fit. For functions with declared
 * parameters, matchArguments assigns each argument to a parameter by place or by name and stores
 * the values in the order of the parameters. The other checks serve calls whose arguments count by
 * position alone, and compare their number and, with a list of types, their types. When the number
 * is wrong, the values are still checked with nothing expected, so that mistakes inside them are
 * reported too.
 */
#include "check/arguments.h"

#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/for_statements.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/type_names.h"
#include "model/builtins.h"

namespace rung {

std::span<const Id<SyntaxNode>> callArguments(const CheckerState& state, Id<SyntaxNode> call) {
  return childList(state.context.tree, call);
}

void checkArgumentValues(CheckerState& state, Id<SyntaxNode> call) {
  for (Id<SyntaxNode> argument : callArguments(state, call)) {
    Id<SyntaxNode> value = nodeOf(state, argument).childA;
    // The call of a range is not checked as an expression itself, only the values inside it. A
    // type is no value and is skipped.
    if (isRangeCall(state, value)) {
      checkArgumentValues(state, value);  // that it stands there is no further mistake
    } else if (!isTypeExpr(state, value)) {
      checkUnusedValue(state, value);
    }
  }
}

void checkUnusedValue(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  // A method counts only behind "self" and inside a method whose owner has one of that name. A
  // bare name counts when it is not local and belongs to a built-in function. Anything else is
  // checked as usual.
  bool isFunction = row.kind == NodeKind::MemberExpr &&
                    isKind(state, row.childA, NodeKind::SelfExpr) && state.position.isMethod &&
                    findMethodByName(state.context, state.position.owner, row.text);
  isFunction |=
      isNonLocalName(state, node) && state.context.builtinNames.functions.contains(row.text);
  if (!isFunction) checkExpression(state, node);
}

namespace {

std::string countText(size_t count) {
  return count == 1 ? std::string("1 argument") : joinTexts(count, " arguments");
}

/// The parameter of that name that callers give, or the number of parameters.
size_t findNamedParameter(const CheckerState& state, const Function& function, Text name) {
  size_t position = 0;
  // A parameter that callers do not give is passed over even if its name matches, so naming it is
  // reported like an unknown name.
  while (position < function.parameters.size() &&
         (state.context.parameters[function.parameters[position]].name != name ||
          !isGivenByCallers(state.context, function.parameters[position])))
    position++;
  return position;
}

void reportUnknownParameter(CheckerState& state, Id<SyntaxNode> argument, Id<Function> function) {
  const SyntaxNode& row = nodeOf(state, argument);
  std::string name = qualifiedFunctionName(state.context, function);
  Id<Diagnostic> error = reportCheckError(state, row.secondLocation,
                                          joinTexts(name, " has no parameter '", row.text, "'"));
  std::vector<Text> known;
  for (Id<Parameter> parameter : state.context.functions[function].parameters) {
    // Offering a parameter that callers do not give would only lead them to the same error again.
    if (isGivenByCallers(state.context, parameter))
      known.push_back(state.context.parameters[parameter].name);
  }
  if (!known.empty()) addCheckHelp(state, error, joinTexts("it has ", joinNames(known)));
}

/// Members of an enumeration have the type i32, so the label names the enumeration, which the
/// parameter has as its type or in its default "Color.red".
std::string argumentLabel(const CompilationContext& context, const Parameter& parameter) {
  std::string label = joinTexts("argument '", parameter.name, "'");
  Id<SyntaxNode> node = parameter.typeNode;
  if (parameter.type != i32Type || !node) return label;
  // For a type the declaration hangs on the node itself. For a default such as "Color.red" it
  // hangs on the left side, so a parameter c gets the label "argument 'c' (Color)".
  Id<Declaration> declaration = context.nodeInfo[node].declaration;
  if (!declaration && nodeKind(context, node) == NodeKind::MemberExpr) {
    declaration = context.nodeInfo[nodeChildA(context, node)].declaration;
  }
  if (declaration && declarationKindOf(context, declaration) == DeclarationKind::Enumeration) {
    label += joinTexts(" (", context.declarations[declaration].name, ")");
  }
  return label;
}

void reportExtraArgument(CheckerState& state, SourceLocation location, Id<Function> function) {
  const CompilationContext& context = state.context;
  // Counts only what callers can give: with two such parameters and one that comes back, the
  // message says 2. The first of the others is named in the note.
  size_t count = 0;
  Text returned;  // the parameter of C that comes back with the result
  for (Id<Parameter> parameter : context.functions[function].parameters) {
    if (isGivenByCallers(context, parameter)) {
      count++;
    } else if (returned.empty()) {
      returned = context.parameters[parameter].name;
    }
  }
  std::string name = qualifiedFunctionName(context, function);
  Id<Diagnostic> error = reportCheckError(state, location,
                                          joinTexts("too many arguments: ", name, " has ", count,
                                                    count == 1 ? " parameter" : " parameters"));
  if (returned.empty()) return;
  addCheckNote(state, error,
               joinTexts("'", returned, "' comes back with the result: called = ", name,
                         "(...), then called.", returned));
}

}  // namespace

// Each slot belongs to the parameter at the same position and stays empty while that has no value.
// A slot equal to the count means that no parameter was found. The cursor moves only for arguments
// without a name.
bool matchArguments(CheckerState& state, Id<SyntaxNode> call, Id<Function> function) {
  CompilationContext& context = state.context;
  const Function& target = context.functions[function];
  size_t count = target.parameters.size();
  std::vector<Id<SyntaxNode>> slots(count);
  size_t cursor = 0;
  std::vector<Text> missing;
  bool accepted = true;
  bool fits = true;
  for (Id<SyntaxNode> argument : callArguments(state, call)) {
    const SyntaxNode& row = nodeOf(state, argument);
    Id<SyntaxNode> value = row.childA;
    size_t slot = count;
    if (row.text.empty()) {
      while (cursor < count && !isGivenByCallers(context, target.parameters[cursor])) cursor++;
      // Named arguments leave the cursor alone. With parameters a and b, a named b and then a
      // plain value fill b and then a, while a named a and then a plain value give a twice.
      slot = cursor;
      if (cursor < count) {
        cursor++;
      } else if (accepted && fits) {
        reportExtraArgument(state, nodeOf(state, value).location, function);
      }
    } else {
      slot = findNamedParameter(state, target, row.text);
      if (slot == count) reportUnknownParameter(state, argument, function);
    }
    if (slot == count) {
      // There is no parameter to expect a type from, but the value may hold mistakes of its own.
      checkExpression(state, value);
      accepted = false;
      continue;
    }
    const Parameter& parameter = context.parameters[target.parameters[slot]];
    if (slots[slot]) {
      reportCheckError(state, nodeOf(state, value).location,
                       joinTexts("the parameter '", parameter.name, "' is given twice"));
      accepted = false;
    }
    // When a parameter is given twice, the later value replaces the earlier one, and both have
    // been checked.
    slots[slot] = value;
    Id<Type> type = parameterTypeOf(context, target.parameters[slot]);
    checkExpression(state, value, type);
    // A value of the wrong type still fills its slot. It clears only this flag, so missing
    // arguments are still looked for and the result of the function does not change.
    fits &= requireAssignable(state, value, type, argumentLabel(context, parameter));
  }
  // A name that is wrong or given twice tells enough: the argument was meant for another parameter.
  for (size_t slot = 0; slot < count && accepted; slot++) {
    const Parameter& parameter = context.parameters[target.parameters[slot]];
    if (slots[slot] || !parameter.isRequired || !isGivenByCallers(context, target.parameters[slot]))
      continue;
    missing.push_back(parameter.name);
  }
  if (!missing.empty()) {
    Id<Diagnostic> error = reportCheckError(
        state, nodeOf(state, call).location,
        joinTexts(missing.size() == 1 ? "missing argument " : "missing arguments ",
                  joinNames(missing, "'"), " of ", qualifiedFunctionName(context, function)));
    addCheckHelp(state, error, "only parameters that are declared with a value may be left out");
    accepted = false;
  }
  // The slots are stored after errors too, with empty ones for parameters that got no value.
  setCallArguments(context, call, slots);
  return accepted;
}

// Stops at the first name, so a call gets at most one such error.
bool rejectNamedArguments(CheckerState& state, Id<SyntaxNode> call, std::string_view label) {
  for (Id<SyntaxNode> argument : callArguments(state, call)) {
    const SyntaxNode& row = nodeOf(state, argument);
    if (row.text.empty()) continue;
    reportCheckError(state, row.secondLocation,
                     joinTexts("the arguments of ", label, " have no names"));
    return false;
  }
  return true;
}

// Both bounds belong to the range and must not be negative, because they are compared as unsigned
// numbers. With 1 and 2, three arguments give "takes 1 to 2 arguments, not 3". After this error
// the values have been checked here; after success that is left to the caller.
bool checkArgumentCount(CheckerState& state, Id<SyntaxNode> call, int minimum, int maximum,
                        std::string_view label) {
  size_t count = callArguments(state, call).size();
  if (count >= size_t(minimum) && count <= size_t(maximum)) return true;
  std::string wanted = minimum == maximum ? countText(size_t(minimum))
                                          : joinTexts(minimum, " to ", maximum, " arguments");
  reportCheckError(state, nodeOf(state, call).location,
                   joinTexts(label, " takes ", wanted, ", not ", count));
  checkArgumentValues(state, call);
  return false;
}

namespace {

/// What was meant by arguments that the function of a built-in type does not take.
std::string_view adviceForArguments(std::string_view function, size_t count) {
  // The count is that of the arguments given, so this is a call like get(key, other).
  if (function == builtinName(Builtin::MapGet) && count == 2) {
    return "write get(key).or_default(other) for another value";
  }
  if (function == builtinName(Builtin::ListPop) && count == 1) {
    return "remove_at(position) takes out an element at another place than the end";
  }
  // No count is asked for: whatever was passed, it was probably meant to set the order.
  if (function == builtinName(Builtin::ListSort)) {
    return "records are sorted by their function less_than; reverse() turns a sorted list around";
  }
  return {};
}

}  // namespace

// The label is also compared with the names of built-in functions to find advice, so it must be
// spelled as they are for the note to appear.
void checkFixedArguments(CheckerState& state, Id<SyntaxNode> call,
                         const std::vector<Id<Type>>& types, std::string_view label) {
  size_t count = callArguments(state, call).size();
  if (count != types.size()) {
    Id<Diagnostic> error =
        reportCheckError(state, nodeOf(state, call).location,
                         joinTexts(label, " takes ", countText(types.size()), ", not ", count));
    std::string list;
    for (Id<Type> type : types)
      list += joinTexts(list.empty() ? "" : ", ", typeName(state.context, type));
    addCheckHelp(state, error, joinTexts("it is called as ", label, '(', list, ')'));
    std::string_view advice = adviceForArguments(label, count);
    if (!advice.empty()) addCheckNote(state, error, advice);
    return checkArgumentValues(state, call);
  }
  if (!rejectNamedArguments(state, call, label)) return;
  // Steps through the types along with the arguments. The comparison of the counts above keeps it
  // from running past the end.
  auto type = types.begin();
  for (Id<SyntaxNode> argument : callArguments(state, call))
    checkExpressionAs(state, nodeOf(state, argument).childA, *type++,
                      joinTexts("the argument of ", label));
}

}  // namespace rung
