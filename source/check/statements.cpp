/*
 * Checks statements one at a time and reports what is wrong with them. checkStatement picks the
 * check by the kind of node, and blocks inside a statement are handed to checkBlock. The checks
 * share state.position, which tells what function, nested bodies and loops surround the statement,
 * and leave their findings in the node table, the function's list of return values and the
 * diagnostics. isTerminatingStatement reports nothing; it answers whether control can run on
 * behind a statement.
 */
#include "check/statements.h"

#include "check/assignments.h"
#include "check/blocks.h"
#include "check/builtin_methods.h"
#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/condition_branches.h"
#include "check/expressions.h"
#include "check/for_statements.h"
#include "check/nested_bodies.h"
#include "check/unary_expressions.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// "--count", which does not count down.
bool isDoubleMinus(const CompilationContext& context, Id<SyntaxNode> node) {
  const SyntaxNode& outer = context.tree.nodes[node];
  if (outer.kind != NodeKind::UnaryExpr || outer.operation != TokenKind::Minus) return false;
  const SyntaxNode& inner = context.tree.nodes[outer.childA];
  // Parentheses around the inner minus show that two negations are meant, so -(-count) passes.
  return inner.kind == NodeKind::UnaryExpr && inner.operation == TokenKind::Minus &&
         !hasNodeFlag(inner, NodeFlag::Parenthesised);
}

void warnOfLostRegistration(CheckerState& state, Id<SyntaxNode> call, Id<Type> type) {
  const CompilationContext& context = state.context;
  // Who takes one out of a list wants it to end.
  if (context.nodeInfo[call].resolution == NodeResolution::BuiltinMethod) return;
  Id<Function> function = context.nodeInfo[call].function;
  // Either the call yields a registration, or the called function is marked as keeping callbacks,
  // whatever its result type is.
  bool isLost =
      type == registrationType || (function && context.functions[function].keepsCallbacks);
  if (!isLost) return;
  const SyntaxNode& node = context.tree.nodes[call];
  Id<Diagnostic> warning =
      reportCheckWarning(state, node.location,
                         joinTexts("the registration of '", context.tree.nodes[node.childA].text,
                                   "' is not kept, so its callbacks end at once"));
  addCheckNote(state, warning, "keep it in a field, or in a local like _kept");
}

void checkExpressionStatement(CheckerState& state, const SyntaxNode& statement) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> expression = statement.childA;
  if (isDoubleMinus(context, expression)) {
    reportCheckError(state, statement.location, "there is no '--'; write '-= 1'");
    // Both minus signs are skipped and the operand itself is checked, so mistakes in it are still
    // found.
    checkExpression(state, nodeChildA(context, nodeChildA(context, expression)));
    return;
  }
  // Compared below, so that an expression that has just caused an error is not called unused on
  // top of that.
  int64_t errors = context.diagnostics.errorCount;
  Id<Type> type = checkExpression(state, expression);
  const SyntaxNode& node = context.tree.nodes[expression];
  switch (node.kind) {
    case NodeKind::CallExpr: {
      warnOfLostRegistration(state, expression, type);
      // Other results of a call may be dropped without a word; an outcome may not, since a failure
      // would go unseen.
      if (!type || typeKindOf(context, type) != TypeKind::Outcome) return;
      Id<Diagnostic> error =
          reportCheckError(state, node.location,
                           joinTexts("the outcome of '", context.tree.nodes[node.childA].text,
                                     "' must be used, it may be a failure"));
      addCheckNote(state, error, "write _ = in front of the call to ignore it");
      return;
    }
    case NodeKind::ParallelExpr:
    case NodeKind::ParallelLoopExpr: return;
    case NodeKind::UnaryExpr:
      // An '&' in front of a call may stand as a statement; in front of anything else it goes on
      // to the report below.
      if (node.operation == TokenKind::Ampersand &&
          nodeKind(context, node.childA) == NodeKind::CallExpr) {
        return;
      }
      break;
    default: break;
  }
  if (isInvalidType(context, type) || context.diagnostics.errorCount != errors) return;
  bool isNamed = node.kind == NodeKind::NameExpr || node.kind == NodeKind::MemberExpr;
  Id<Diagnostic> error =
      reportCheckError(state, node.location,
                       isNamed ? joinTexts("the value of '", node.text, "' is not used")
                               : std::string("the value of this expression is not used"));
  if (node.kind == NodeKind::BinaryExpr && node.operation == TokenKind::EqualEqual) {
    addCheckNote(state, error, "'==' compares two values; '=' assigns one");
  }
  if (node.kind == NodeKind::StringExpr) addCheckNote(state, error, "a comment begins with '#'");
}

void checkReturn(CheckerState& state, const SyntaxNode& statement) {
  CompilationContext& context = state.context;
  const CheckerPosition& position = state.position;
  Id<SyntaxNode> value = statement.childA;
  Function& function = context.functions[position.function];
  // A bare return is fine wherever no value is expected. A refused value is still checked, so that
  // mistakes inside it are reported, too.
  auto refuseValue = [&](std::string_view where) {
    if (!value) return;
    Id<Diagnostic> error = reportCheckError(state, nodeLocation(context, value),
                                            joinTexts(where, " returns no value"));
    if (position.isConstructor && context.declarations[position.owner].name == entryName) {
      addCheckNote(state, error, "exit(1) ends the program with that code");
    }
    checkExpression(state, value);
  };
  // Asked before the function, because a return inside a nested body is judged by the innermost
  // body and not by the function around it.
  if (!position.nestedBodies.empty()) {
    return refuseValue(nestedBodyText(context.nestedBodies[position.nestedBodies.back().body]));
  }
  if (position.isConstructor || position.isDestructor) return refuseValue(function.name);
  // There is no result type to compare with yet, so the returns are gathered; a bare one adds an
  // empty id.
  if (!function.isResultKnown) {
    if (value) checkExpression(state, value);
    function.returnValues.push_back(value);
    return;
  }
  Id<Type> result = function.resultType;
  bool returnsNothing = result && typeKindOf(context, result) == TypeKind::Nothing;
  if (returnsNothing) return refuseValue(joinTexts("the function '", function.name, "'"));
  if (value) {
    checkExpressionAs(state, value, result, "the returned value");
    function.returnValues.push_back(value);
  } else if (!isInvalidType(context, result)) {
    // Reached by a bare return; a result type that is itself invalid gets no message.
    reportCheckError(
        state, statement.location,
        joinTexts("a value of the type ", typeName(context, result), " must be returned here"));
  }
}

/// The enumeration whose members are all the patterns, and their values; none when there is another
/// pattern.
Id<Declaration> matchedEnumeration(const CompilationContext& context, Id<SyntaxNode> statement,
                                   Set<int64_t>& values, size_t& patternCount) {
  // Empty until the first pattern sets it; each later pattern must name the same enumeration. When
  // the result is empty, values and patternCount may be partly filled and must not be used.
  Id<Declaration> enumeration;
  for (Id<SyntaxNode> branch : childList(context.tree, statement)) {
    for (Id<SyntaxNode> pattern : childList(context.tree, branch)) {
      const NodeInfo& info = context.nodeInfo[pattern];
      // Color.Red passes when it resolves to a constant. A pattern such as 3 ends the search,
      // since the members of an enumeration then no longer tell what is covered.
      if (nodeKind(context, pattern) != NodeKind::MemberExpr ||
          info.resolution != NodeResolution::Constant) {
        return {};
      }
      const NodeInfo& object = context.nodeInfo[nodeChildA(context, pattern)];
      if (object.resolution != NodeResolution::Declaration || !object.declaration ||
          (enumeration && enumeration != object.declaration)) {
        return {};
      }
      enumeration = object.declaration;
      values.add(context.nodeInfo.constants[info.constant].value);
      patternCount++;
    }
  }
  return enumeration;
}

/// Warns about members of an enumeration that no branch names.
void checkMatchCoverage(CheckerState& state, Id<SyntaxNode> statement) {
  CompilationContext& context = state.context;
  // A catch-all takes whatever the other cases leave, so there is nothing to warn of.
  for (Id<SyntaxNode> branch : childList(context.tree, statement)) {
    if (hasNodeFlag(context.tree.nodes[branch], NodeFlag::CatchAll)) return;
  }
  Set<int64_t> values;
  size_t patternCount = 0;
  Id<Declaration> id = matchedEnumeration(context, statement, values, patternCount);
  if (!id) return;
  const Declaration& enumeration = context.declarations[id];
  if (patternCount >= enumeration.enumerationMembers.size()) return;
  Id<Diagnostic> warning =
      reportCheckWarning(state, nodeLocation(context, statement),
                         joinTexts("not every member of ", enumeration.name, " has a case"));
  // For the members Red 0, Green 1 and Blue 2 with cases for Red and Blue, values holds 0 and 2
  // and the help names Green.
  for (const EnumerationMember& member : enumeration.enumerationMembers) {
    if (values.contains(member.value)) continue;
    addCheckHelp(state, warning,
                 joinTexts("missing: ", enumeration.name, memberSeparator, member.name));
  }
  addCheckNote(state, warning, "'case _:' catches all others");
}

void checkMatch(CheckerState& state, Id<SyntaxNode> id) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> value = nodeChildA(context, id);
  Id<Type> subject = checkValue(state, value);
  // The invalid type passes, so that a subject without a usable type gets no message here.
  bool isMatchable = isInvalidType(context, subject) || isIntegerType(context, subject) ||
                     subject == charType || subject == stringType;
  if (!isMatchable) {
    Id<Diagnostic> error = reportCheckError(
        state, nodeLocation(context, value),
        joinTexts("match takes whole numbers, char and string, not ", typeName(context, subject)));
    if (typeKindOf(context, subject) == TypeKind::Interface) {
      addCheckNote(state, error, "'if name := value as Name:' runs when the value is a Name");
    }
    if (typeKindOf(context, subject) == TypeKind::Nullable)
      addCheckNote(state, error, nullableNote);
    if (typeKindOf(context, subject) == TypeKind::Outcome) addCheckNote(state, error, outcomeNote);
    // The cases are checked all the same; the invalid type keeps them from being held against a
    // subject that match cannot take.
    subject = invalidType;
  }
  // The match node keeps the type that the patterns are held against, which is invalid after the
  // error above.
  context.nodeInfo[id].otherType = subject;
  bool isBehindCatchAll = false;
  bool isWrongEnumeration = false;  // said once, not for each member
  for (Id<SyntaxNode> branch : childList(context.tree, id)) {
    const SyntaxNode& node = context.tree.nodes[branch];
    if (isBehindCatchAll) {
      reportCheckWarning(state, node.location,
                         "no value reaches this case, 'case _' takes them all");
    }
    isBehindCatchAll = hasNodeFlag(node, NodeFlag::CatchAll);
    for (Id<SyntaxNode> pattern : childList(context.tree, branch)) {
      bool isMember = nodeKind(context, pattern) == NodeKind::MemberExpr;
      // Once a member pattern came out as i32 against another subject type, later member patterns
      // are checked against the invalid type. With a char subject and the cases Color.Red and
      // Color.Blue, only the first is held against char; a pattern that is no member is still held
      // against the subject.
      checkCasePattern(state, pattern, isMember && isWrongEnumeration ? invalidType : subject);
      isWrongEnumeration |= isMember && nodeType(context, pattern) == i32Type && subject != i32Type;
    }
    checkBlock(state, node.childB);
  }
  // Must follow the loop above, as it reads the resolutions and constants of the patterns, which
  // have to be checked by then.
  checkMatchCoverage(state, id);
}

void checkLoopExit(CheckerState& state, const SyntaxNode& statement) {
  // The depth counts the loops around the statement, so zero means that there is none to leave.
  if (state.position.loopDepth > 0) return;
  std::string_view word = statement.kind == NodeKind::BreakStmt ? "break" : "continue";
  reportCheckError(state, statement.location, joinTexts(word, " is only allowed in a loop"));
}

}  // namespace

void checkStatement(CheckerState& state, Id<SyntaxNode> id) {
  setCurrentFileFromNode(state, id);
  const SyntaxNode& statement = state.context.tree.nodes[id];
  switch (statement.kind) {
    case NodeKind::ExpressionStmt: return checkExpressionStatement(state, statement);
    case NodeKind::AssignStmt: return checkAssignment(state, id);
    case NodeKind::AugmentedAssignStmt: return checkAugmentedAssignment(state, id);
    case NodeKind::MultipleAssignStmt: return checkDestructuringAssignment(state, id);
    case NodeKind::IfStmt:
      // Each child is a condition with its block; childC is the final else and may be missing.
      for (Id<SyntaxNode> branch : childList(state.context.tree, id)) {
        checkConditionBranch(state, branch);
      }
      if (statement.childC) checkBlock(state, statement.childC);
      return;
    case NodeKind::WhileStmt:
      // Raised before the body is checked, so that break and continue in it are accepted, and
      // lowered afterwards, so that those behind the loop are not.
      state.position.loopDepth++;
      checkConditionBranch(state, statement.childA);
      state.position.loopDepth--;
      return;
    case NodeKind::ForStmt: return checkForStatement(state, id);
    case NodeKind::BreakStmt:
    case NodeKind::ContinueStmt: return checkLoopExit(state, statement);
    case NodeKind::ReturnStmt: return checkReturn(state, statement);
    case NodeKind::StartCallStmt: return checkStartCall(state, id);
    case NodeKind::StartBlockStmt: return checkStartBlock(state, id);
    case NodeKind::EmitStmt: return checkEmit(state, id);
    case NodeKind::OnStmt: return checkOn(state, id);
    case NodeKind::OffStmt: return checkOff(state, id);
    case NodeKind::MatchStmt: return checkMatch(state, id);
    default: return;  // pass and pause
  }
}

// True means that control does not run on behind the statement; where the tree does not show this
// plainly, the answer is false.
bool isTerminatingStatement(const CheckerState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  switch (statement.kind) {
    case NodeKind::ReturnStmt: return true;
    case NodeKind::ExpressionStmt: return isNoReturnBuiltinCall(state, statement.childA);
    case NodeKind::IfStmt:
      // Without an else the whole chain may be passed over, so the branches need not be looked at.
      if (!statement.childC) return false;
      for (Id<SyntaxNode> branch : childList(context.tree, id)) {
        if (!blockHasTerminatingStatement(state, nodeChildB(context, branch))) return false;
      }
      return blockHasTerminatingStatement(state, statement.childC);
    case NodeKind::MatchStmt: {
      // Each case must end in this sense and one must be a catch-all. A match that names every
      // member of an enumeration still gives false without 'case _'.
      bool catchesAll = false;
      for (Id<SyntaxNode> branch : childList(context.tree, id)) {
        const SyntaxNode& node = context.tree.nodes[branch];
        if (!blockHasTerminatingStatement(state, node.childB)) return false;
        catchesAll |= hasNodeFlag(node, NodeFlag::CatchAll);
      }
      return catchesAll;
    }
    case NodeKind::WhileStmt: {
      // Only the literal true counts as endless: "while 1 == 1:" gives false, as does a loop with
      // an exit in its block or a branch that carries a text.
      const SyntaxNode& branch = context.tree.nodes[statement.childA];
      const SyntaxNode& condition = context.tree.nodes[branch.childA];
      return branch.text.empty() && condition.kind == NodeKind::BoolExpr &&
             condition.intValue == 1 && !blockContainsLoopExit(state, branch.childB);
    }
    // A for loop lands here, too, whatever its block holds, because it may have nothing to run
    // over.
    default: return false;
  }
}

}  // namespace rung
