/*
 * Finds functions that hand out `self` as a whole, so that something could keep it after the
 * object has ended. The walk through a body marks the function when a bare `self` is used as a
 * value, a handler is attached or a block is started. checkReceiverEscapes first walks the
 * ordinary functions with an owner, then spreads the marks from callees to callers, and only then
 * walks the destructors, where a bare `self` or a handler becomes an error. The spread must come
 * before that, since a destructor is also judged by the functions it calls on its object.
 */
#include "analysis/receiver_escapes.h"

#include "analysis/call_marks.h"
#include "check/checker_state.h"

namespace rung {
namespace {

constexpr std::string_view escapeText = "the object ends here, nothing may keep its 'self'";

struct EscapeState {
  CompilationContext& context;
  Function& function;
  bool isReporting = false;  // in `destroy`
};

void walkEscapeBlock(EscapeState& state, Id<SyntaxNode> block);
void walkEscapeExpression(EscapeState& state, Id<SyntaxNode> expression);

bool isReceiver(const EscapeState& state, Id<SyntaxNode> node) {
  return nodeKind(state.context, node) == NodeKind::SelfExpr;
}

void walkExpressions(EscapeState& state, std::span<const Id<SyntaxNode>> list) {
  for (Id<SyntaxNode> expression : list) walkEscapeExpression(state, expression);
}

void walkCallArguments(EscapeState& state, Id<SyntaxNode> call) {
  // The list holds argument nodes; the value is child A of each.
  for (Id<SyntaxNode> argument : childList(state.context.tree, call)) {
    walkEscapeExpression(state, nodeChildA(state.context, argument));
  }
}

void walkEscapeExpression(EscapeState& state, Id<SyntaxNode> id) {
  if (!id) return;
  const CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::SelfExpr: {
      state.function.leaksReceiverDirectly = true;
      if (!state.isReporting) return;
      Id<Diagnostic> error =
          reportError(context.diagnostics, node.location, std::string(escapeText));
      addHelp(context.diagnostics, error, "pass on what is needed of it: self.field");
      return;
    }
    case NodeKind::MemberExpr:
      // Reading `self.field` passes on the field and not the object, so a bare `self` directly
      // below a member access is no leak. Other objects are walked further.
      if (!isReceiver(state, node.childA)) walkEscapeExpression(state, node.childA);
      return;
    case NodeKind::CallExpr: {
      // A call on the receiver does not hand it out by itself.
      const SyntaxNode& callee = context.tree.nodes[node.childA];
      // What the called function does with the object is settled through receiverCalls in
      // checkReceiverEscapes. In `self.items.add(self)` the callee gives no find, but the argument
      // is a leak.
      if (callee.kind == NodeKind::MemberExpr && !isReceiver(state, callee.childA)) {
        walkEscapeExpression(state, callee.childA);
      }
      return walkCallArguments(state, id);
    }
    case NodeKind::FormatStringExpr:
    case NodeKind::ListExpr:
    case NodeKind::MapExpr:
    case NodeKind::RepeatExpr:
    case NodeKind::TupleExpr:
      walkExpressions(state, childList(context.tree, id));
      return walkExpressions(state, secondChildList(context.tree, id));
    default:
      // Absent children need no test here, as an empty id returns at the top.
      walkEscapeExpression(state, node.childA);
      walkEscapeExpression(state, node.childB);
      return walkEscapeExpression(state, node.childC);
  }
}

void walkEscapeStatement(EscapeState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  switch (statement.kind) {
    case NodeKind::StartCallStmt:
      // The task keeps the object that its function is called on.
      walkEscapeExpression(state, nodeChildA(context, nodeChildA(context, statement.childA)));
      return walkCallArguments(state, statement.childA);
    case NodeKind::ExpressionStmt:
    case NodeKind::ReturnStmt:
    case NodeKind::EmitStmt: return walkEscapeExpression(state, statement.childA);
    case NodeKind::AssignStmt:
    case NodeKind::AugmentedAssignStmt:
      // The target is walked like a value: in `self.next = self` the left side is a member access
      // and passes, while the right side is a leak.
      walkEscapeExpression(state, statement.childA);
      return walkEscapeExpression(state, statement.childB);
    case NodeKind::MultipleAssignStmt:
      for (Id<SyntaxNode> assignment : secondChildList(context.tree, id)) {
        walkEscapeStatement(state, assignment);
      }
      return;
    case NodeKind::IfStmt:
    case NodeKind::MatchStmt:
      if (statement.childA) walkEscapeExpression(state, statement.childA);
      for (Id<SyntaxNode> branch : childList(context.tree, id)) {
        walkEscapeExpression(state, nodeChildA(context, branch));
        walkEscapeBlock(state, nodeChildB(context, branch));
      }
      if (statement.childC) walkEscapeBlock(state, statement.childC);
      return;
    case NodeKind::WhileStmt:
      walkEscapeExpression(state, nodeChildA(context, statement.childA));
      return walkEscapeBlock(state, nodeChildB(context, statement.childA));
    case NodeKind::ForStmt:
      walkEscapeExpression(state, statement.childA);
      return walkEscapeBlock(state, statement.childB);
    case NodeKind::OnStmt: {
      // The handler stays attached after the statement and can run for the object later, so the
      // function is marked even when the handler's body does not name `self`.
      state.function.leaksReceiverDirectly = true;
      if (state.isReporting) {
        Id<Diagnostic> error =
            reportError(context.diagnostics, statement.location, "destroy cannot attach a handler");
        addHelp(context.diagnostics, error, "the handler would run for an object that is gone");
      }
      Id<SyntaxNode> access = nodeChildA(context, statement.childA);
      walkEscapeExpression(state, nodeChildA(context, access));
      return walkEscapeBlock(state, statement.childB);
    }
    case NodeKind::StartBlockStmt:
      // Marked whatever the block contains, as with a handler.
      state.function.leaksReceiverDirectly = true;
      return walkEscapeBlock(state, statement.childB);
    default: return;
  }
}

void walkEscapeBlock(EscapeState& state, Id<SyntaxNode> block) {
  for (Id<SyntaxNode> statement : childList(state.context.tree, block)) {
    walkEscapeStatement(state, statement);
  }
}

void walkFunction(CompilationContext& context, Id<Function> function, bool isReporting) {
  EscapeState state{context, context.functions[function], isReporting};
  walkEscapeBlock(state, state.function.bodyNode);
}

}  // namespace

void checkReceiverEscapes(CheckerState& checker) {
  CompilationContext& context = checker.context;
  std::vector<Id<Function>> destructors;
  std::vector<FunctionCall> calls;
  for (Id<Function> id : checker.checkedFunctions) {
    Function& function = context.functions[id];
    // Destructors wait until the marks are spread; functions without an owner are not walked at
    // all.
    if (function.owner && context.declarations[function.owner].destructor == id) {
      destructors.push_back(id);
    } else if (function.owner) {
      walkFunction(context, id, false);
    }
    // The direct mark is where the spread starts. If `attach` leaks, `close` calls it on its own
    // object and `destroy` calls `close`, then `close` is marked too and the error for `destroy`
    // names `close`.
    function.leaksReceiver = function.leaksReceiverDirectly;
    for (Id<Function> callee : function.receiverCalls) {
      calls.push_back({.caller = id, .callee = callee});
    }
  }
  spreadMarkToCallers(context, calls, &Function::leaksReceiver);

  for (Id<Function> id : destructors) {
    walkFunction(context, id, true);
    Set<Id<Function>> reported;
    for (Id<Function> callee : context.functions[id].receiverCalls) {
      // The set keeps a function that destroy calls several times from being reported more than
      // once. The error stands at destroy and not at the call, as receiverCalls holds only
      // function ids.
      if (!context.functions[callee].leaksReceiver || !reported.add(callee)) continue;
      Id<Diagnostic> error =
          reportError(context.diagnostics, context.functions[id].location,
                      joinTexts("destroy calls '", context.functions[callee].name,
                                "', which hands out 'self'"));
      addHelp(context.diagnostics, error, escapeText);
    }
  }
}

}  // namespace rung
