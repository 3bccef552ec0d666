/*
 * Runs the checks that need the results of the checker for whole function bodies, above all those
 * of calls that change the record they are made on. lintSyntaxTree fixes the order:
 * findReceiverWriters settles which functions write to their record, then the checks of receiver
 * calls and of parallel calls read those marks. The first of these also hands its set of reported
 * calls to the second. Initialisation, escapes of `self`, access summaries and package exports
 * follow.
 */
#include "analysis/receiver_rules.h"

#include "analysis/access_summaries.h"
#include "analysis/call_marks.h"
#include "analysis/initialisation.h"
#include "analysis/package_exports.h"
#include "analysis/receiver_escapes.h"
#include "check/checker_state.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// A function that calls, on its own record, one that changes the record changes it, too. The same
/// for those that lend it to C.
void findReceiverWriters(CheckerState& checker) {
  CompilationContext& context = checker.context;
  for (Id<Function> id : checker.checkedFunctions) {
    Function& function = context.functions[id];
    // Only direct writes are known at first. If `a` calls `b` and `b` calls `c` on the same record
    // and `c` writes a field, the spread marks `b` and `a` as well.
    function.writesReceiver = function.writesReceiverDirectly;
  }
  std::vector<FunctionCall> calls;
  for (const ValueReceiverCall& call : checker.valueReceiverCalls) {
    // A call without an enclosing function has no caller to mark.
    if (call.enclosingFunction && call.isPlainReceiver) {
      calls.push_back({.caller = call.enclosingFunction, .callee = call.function});
    }
  }
  spreadMarkToCallers(context, calls, &Function::writesReceiver);
  // lendsReceiver gets no start value here, so its direct marks must be set before this runs.
  spreadMarkToCallers(context, calls, &Function::lendsReceiver);
}

// Picks the reason for a call whose receiver is no place that may be changed. Without a rejected
// field access the receiver is a tuple element or a value that is not stored; with one, the field
// belongs to a shared value or to a record whose functions alone may change it.
void reportReceiverCallError(CompilationContext& context, const ValueReceiverCall& call) {
  DiagnosticStore& diagnostics = context.diagnostics;
  Text name = context.functions[call.function].name;
  std::string start = joinTexts("the function '", name, "' changes its record");
  auto report = [&](const auto&... parts) {
    return reportError(diagnostics, nodeLocation(context, call.call), joinTexts(parts...));
  };
  if (!call.rejectedFieldAccess) {
    // The callee is child A of the call, and the receiver is child A of the callee.
    Id<SyntaxNode> receiver = nodeChildA(context, nodeChildA(context, call.call));
    if (nodeKind(context, receiver) == NodeKind::IndexExpr &&
        isTupleType(context, nodeType(context, nodeChildA(context, receiver)))) {
      Id<Diagnostic> error = report(start, ", but the elements of a tuple cannot be changed");
      addNote(diagnostics, error, "copy the element into a local first");
      return;
    }
    Id<Diagnostic> error = report(start, ", but this value is stored nowhere");
    addHelp(diagnostics, error, "store the value in a local first");
    addNote(diagnostics, error, "the change would be lost with the value");
    return;
  }
  const SyntaxNode& access = context.tree.nodes[call.rejectedFieldAccess];
  Id<Type> type = nodeType(context, access.childA);
  if (isSharedCellType(context, type)) {
    Id<Diagnostic> error =
        report("a shared value cannot be changed, which the function '", name, "' does");
    addNote(diagnostics, error, sharedValueNote);
    return;
  }
  // When `grow` is called on the field `size` of a Box, the error says that only functions of Box
  // may change it, and the note proposes a function of Box that calls `grow`.
  Text record = context.declarations[context.types[type].declaration].name;
  Id<Diagnostic> error = report(start, ", but only functions of ", record, " may change ", record,
                                memberSeparator, access.text);
  addNote(diagnostics, error, joinTexts("give ", record, " a function that calls ", name));
}

/// Returns the calls that were reported.
Set<Id<SyntaxNode>> checkReceiverCalls(CheckerState& checker) {
  CompilationContext& context = checker.context;
  Set<Id<SyntaxNode>> reported;
  for (const ValueReceiverCall& call : checker.valueReceiverCalls) {
    if (!context.functions[call.function].writesReceiver) continue;
    if (!call.isPlace) {
      reportReceiverCallError(context, call);
      reported.add(call.call);
    }
    // A writing call on a parameter, or on something reached through it, counts as a write to the
    // parameter; other locals get no mark here.
    if (call.rootLocal && context.locals[call.rootLocal].isParameter) {
      context.locals[call.rootLocal].isWritten = true;
    }
  }
  return reported;
}

/// Whether the call changes a record that was there before.
bool changesOldReceiver(const CompilationContext& context, Id<SyntaxNode> call) {
  const NodeInfo& info = context.nodeInfo[call];
  if (!info.function || hasNodeFact(info, NodeFact::StaticCall) ||
      !context.functions[info.function].writesReceiver) {
    return false;
  }
  // A record fresh from a constructor call was not there before, so nobody misses the change that
  // is made to the copy.
  Id<SyntaxNode> receiver = nodeChildA(context, nodeChildA(context, call));
  return nodeKind(context, receiver) != NodeKind::CallExpr ||
         nodeResolution(context, receiver) != NodeResolution::ConstructorCall;
}

/// A parallel call works on a copy of the record.
void checkParallelCalls(CompilationContext& context, const Set<Id<SyntaxNode>>& reported) {
  for (Id<SyntaxNode> call : context.parallelCalls) {
    // A call that already has an error from checkReceiverCalls does not get a second one.
    if (reported.contains(call) || !changesOldReceiver(context, call)) continue;
    const NodeInfo& info = context.nodeInfo[call];
    Id<SyntaxNode> receiver = nodeChildA(context, nodeChildA(context, call));
    Id<Diagnostic> error =
        reportError(context.diagnostics, nodeLocation(context, receiver),
                    joinTexts(qualifiedFunctionName(context, info.function),
                              " changes its record and cannot run in parallel on this one"));
    addNote(context.diagnostics, error,
            "a parallel call works on a copy, the change would be lost");
  }
}

}  // namespace

void lintSyntaxTree(CheckerState& checker) {
  CompilationContext& context = checker.context;
  findReceiverWriters(checker);
  Set<Id<SyntaxNode>> reported = checkReceiverCalls(checker);
  checkParallelCalls(context, reported);
  for (Id<Function> function : checker.checkedFunctions) checkInitialisation(checker, function);
  checkReceiverEscapes(checker);
  computeAccessSummaries(checker);
  for (Id<Module> module : context.moduleOrder) {
    // What the build cache has was right when it was compiled.
    if (!context.modules[module].isCached) checkPackageExports(context, module);
  }
}

}  // namespace rung
