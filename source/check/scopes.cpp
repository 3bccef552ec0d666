/*
 * Keeps track of which locals are visible while a function is checked, and declares the parameters
 * of event handlers. The scopes form a stack in state.position, beside one table from name to
 * visible local. addToScope notes in the innermost scope what the table held before, and popScope
 * puts it back, so a lookup is a single table access and each pushScope needs its popScope.
 * declareHandlerParameters declares its names through declareLocal and records them by position
 * for the nested body.
 */
#include "check/scopes.h"

#include "check/checker_services.h"
#include "check/type_expressions.h"
#include "frontend/contextual_words.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

void addToScope(CheckerState& state, Id<Local> local) {
  CheckerPosition& position = state.position;
  Scope& scope = position.scopes.back();
  scope.locals.push_back(local);
  Text name = state.context.locals[local].name;
  // A wildcard is kept among the locals but cannot be looked up, so it may be declared again and
  // again.
  if (name == wildcardName) return;
  int32_t depth = int32_t(position.scopes.size()) - 1;
  VisibleLocal& visible = position.visibleLocals[name];
  if (visible.local && visible.scopeDepth == depth) return;  // the first one of a scope counts
  // The old entry may be empty, which makes the name unknown again when the scope ends. With x at
  // depth 0 and another x at depth 1, this saves the first x with its depth 0.
  scope.hidden.emplace_back(name, visible);
  visible = {local, depth};
}

}  // namespace

void pushScope(CheckerState& state, Id<SyntaxNode> marker) {
  state.position.scopes.push_back({.marker = marker});
}

void popScope(CheckerState& state) {
  CheckerPosition& position = state.position;
  Scope scope = std::move(position.scopes.back());
  position.scopes.pop_back();
  for (const auto& [name, before] : scope.hidden) position.visibleLocals[name] = before;
  // A scope without locals leaves no entry in blockLocals, even if it has a marker.
  if (scope.marker && !scope.locals.empty()) {
    state.context.nodeInfo.blockLocals[scope.marker] = std::move(scope.locals);
  }
}

Id<Local> declareLocal(CheckerState& state, Text name, SourceLocation location, Id<Type> type,
                       std::string_view advice) {
  Id<Local> earlier = lookupName(state, name);
  if (earlier) {
    Id<Diagnostic> error =
        reportTakenName(state, location, name, state.context.locals[earlier].location);
    addCheckHelp(state, error, advice);
    state.context.locals[earlier].isUsed = true;  // perhaps only by its second declaration
  }
  // A taken name gets a row of its own all the same, so the caller has a local to go on with.
  Id<Local> local = addLocalRow(state.context, name, location, type);
  state.context.locals[local].isUsed = bool(earlier);  // one message is enough
  addToScope(state, local);
  state.position.functionLocals.push_back(local);
  return local;
}

void addParameterToScope(CheckerState& state, Id<Local> local) { addToScope(state, local); }

// Moves the local from the list of the scope to that of the statement, replacing a list that the
// statement had already. The name can still be looked up until the scope is popped.
void endLocalWithStatement(CheckerState& state, Id<Local> local, Id<SyntaxNode> statement) {
  std::erase(state.position.scopes.back().locals, local);
  state.context.nodeInfo.blockLocals[statement] = {local};
}

VisibleLocal lookupVisibleLocal(const CheckerState& state, Text name) {
  // Outside a function nothing is visible, whatever the table holds.
  if (!state.position.function) return {};
  return state.position.visibleLocals.valueOr(name, {});
}

Id<Local> lookupName(const CheckerState& state, Text name) {
  return lookupVisibleLocal(state, name).local;
}

namespace {

struct HandlerParameter {
  Text name{};
  SourceLocation location{};
};

/// "x=int", or "x" alone, which is a mistake, but names the parameter, too.
HandlerParameter readHandlerParameter(const CompilationContext& context, Id<SyntaxNode> argument) {
  const SyntaxNode& row = context.tree.nodes[argument];
  // In "x=int" the node has the text x and the type as its child; "x" alone leaves the text empty,
  // and the name is read from the child.
  if (!row.text.empty()) return {row.text, row.secondLocation};
  const SyntaxNode& value = context.tree.nodes[row.childA];
  return {value.kind == NodeKind::NameExpr ? value.text : Text(), value.location};
}

/// "self.button.clicked", with "object" for what is more than names.
std::string writtenPath(const CompilationContext& context, Id<SyntaxNode> node) {
  // For list[0].clicked the index expression becomes "object", which gives "object.clicked".
  const SyntaxNode& row = context.tree.nodes[node];
  switch (row.kind) {
    case NodeKind::NameExpr: return row.text.string();
    case NodeKind::SelfExpr: return std::string(keywordText(TokenKind::SelfKeyword));
    case NodeKind::MemberExpr:
      return joinTexts(writtenPath(context, row.childA), memberSeparator, row.text);
    default: return "object";
  }
}

/// What to do when another local has the name of a parameter, which the event fixes.
std::string adviceForTakenParameter(const CheckerState& state, Id<SyntaxNode> call, Text name) {
  const CompilationContext& context = state.context;
  // Looked up before the parameter is declared, so a hit is the other local and not the parameter
  // itself.
  Id<Local> other = lookupName(state, name);
  if (!other) return {};
  const Local& row = context.locals[other];
  bool isFixed = row.isParameter && row.parameterPosition < 0;  // one of another event
  return joinTexts(
      isFixed ? "put this block into a function of its own, or " : "rename the other one, or ",
      "leave the parameters out: 'on ", writtenPath(context, nodeChildA(context, call)), "():'");
}

}  // namespace

// The body gets one entry in parameterLocals for each parameter of the event, in order. With two
// parameters and one argument, the count is reported, the first gets a local and the second an
// empty entry; with three arguments, the last one is declared with the invalid type.
void declareHandlerParameters(CheckerState& state, Id<SyntaxNode> call, Id<Function> event,
                              Id<NestedBody> body) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> arguments = childList(context.tree, call);
  // After an error, parameters that the event does not have are no further mistakes.
  auto declareFrom = [&](size_t first) {
    for (size_t i = first; i < arguments.size(); i++) {
      auto [name, location] = readHandlerParameter(context, arguments[i]);
      if (name.empty()) continue;
      Id<Local> local = declareLocal(state, name, location, invalidType);
      context.locals[local].isParameter = true;
    }
  };
  if (!event) return declareFrom(0);
  const std::vector<Id<Parameter>>& parameters = context.functions[event].parameters;
  std::string name = qualifiedFunctionName(context, event);
  // No arguments at all is the short form that leaves the parameters out, and no mistake.
  if (!arguments.empty() && arguments.size() != parameters.size()) {
    Id<Diagnostic> error =
        reportCheckError(state, nodeLocation(context, call),
                         joinTexts("the event ", name, " has ", parameters.size(),
                                   parameters.size() == 1 ? " parameter" : " parameters", ", not ",
                                   arguments.size()));
    std::string list;
    for (Id<Parameter> parameter : parameters) {
      list += joinTexts(list.empty() ? "" : ", ", context.parameters[parameter].name);
    }
    addCheckHelp(state, error, joinTexts(name, " has the parameters (", list, ")"));
  }
  for (size_t i = 0; i < parameters.size(); i++) {
    if (i >= arguments.size()) {
      context.nestedBodies[body].parameterLocals.push_back({});
      continue;
    }
    const Parameter& parameter = context.parameters[parameters[i]];
    const SyntaxNode& argument = context.tree.nodes[arguments[i]];
    Id<SyntaxNode> value = argument.childA;
    auto [ownName, location] = readHandlerParameter(context, arguments[i]);
    // An argument without "=TYPE" has an empty text and is reported here, even if its name is
    // right.
    if (argument.text != parameter.name) {
      Id<Diagnostic> error = reportCheckError(
          state, location,
          joinTexts("parameter ", i + 1, " of ", name, " is called '", parameter.name, "'"));
      addCheckNote(state, error, joinTexts("write ", parameter.name, "=TYPE, as the event does"));
    }
    if (!argument.text.empty()) {
      Id<Type> written = resolveTypeExpr(state, value, TypeMode::Parameter).type;
      if (!isInvalidType(context, written) && !isInvalidType(context, parameter.type) &&
          written != parameter.type) {
        reportCheckError(
            state, nodeLocation(context, value),
            joinTexts("parameter '", parameter.name, "' of ", name, " has the type ",
                      typeName(context, parameter.type), ", not ", typeName(context, written)));
      }
    }
    // A value that is no name, such as a number, leaves ownName empty, and the local takes the
    // name from the event. Its type comes from the event in any case, not from what was written.
    Text shown = ownName.empty() ? parameter.name : ownName;
    Id<Local> local = declareLocal(state, shown, location, parameter.type,
                                   adviceForTakenParameter(state, call, shown));
    context.locals[local].isParameter = true;
    // Below zero, which adviceForTakenParameter reads as a parameter that an event fixes.
    context.locals[local].parameterPosition = -2;
    context.nestedBodies[body].parameterLocals.push_back(local);
  }
  declareFrom(parameters.size());
}

}  // namespace rung
