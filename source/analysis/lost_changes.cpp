/*
 * Warns when a function changes a field or an element of a local that holds a copy, and nothing
 * reads that local afterwards. One walk in source order numbers the reads of locals and notes for
 * each change the first read that could see it; locals that may be read in other ways are exempt.
 * The comparison waits until the walk is over, since a read or an exemption may still follow the
 * change.
 */
#include "analysis/lost_changes.h"

#include <algorithm>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

struct Loop {
  SourceLocation location{};
  int32_t firstRead = 0;
};

struct Change {
  Id<Local> local{};
  Id<SyntaxNode> target{};
  int32_t firstRead = 0;  // that can see it
};

/// Reads of local variables are counted in the order of the source.
struct LostChanges {
  const CompilationContext& context;
  std::vector<Loop> loops{};  // around the current node
  std::vector<Change> changes{};
  int32_t readCount = 0;
  Map<Id<Local>, int32_t> lastReads{};
  // Made here, or a reference or the block of a task may read them at any time.
  Set<Id<Local>> exempt{};
  int32_t nestedBodies = 0;  // around the current node
};

bool isCopied(const CompilationContext& context, Id<Type> type) {
  return type && (isValueRecordType(context, type) || typeKindOf(context, type) == TypeKind::Array);
}

/// Whether the value was elsewhere before, and is still there.
bool isCopy(const CompilationContext& context, Id<SyntaxNode> value) {
  NodeKind kind = nodeKind(context, value);
  NodeResolution resolution = nodeResolution(context, value);
  return resolution == NodeResolution::Local || resolution == NodeResolution::Field ||
         kind == NodeKind::IndexExpr ||
         (kind == NodeKind::CallExpr && resolution == NodeResolution::FunctionCall);
}

/// The variable or `self` that holds a field or an element, when no reference leads there.
Id<SyntaxNode> holderOf(const CompilationContext& context, Id<SyntaxNode> place) {
  NodeKind kind = nodeKind(context, place);
  while (kind == NodeKind::MemberExpr || kind == NodeKind::IndexExpr) {
    place = nodeChildA(context, place);
    kind = nodeKind(context, place);
    // Each step inward must stay in a value that is copied. For a.b[i] the types of a.b and then
    // of a are tested; if either is neither a value record nor an array, the change lands
    // elsewhere and the result is null.
    if (kind != NodeKind::SelfExpr && !isCopied(context, nodeType(context, place))) return {};
  }
  return place;
}

Id<Local> changedLocal(const CompilationContext& context, Id<SyntaxNode> place) {
  Id<SyntaxNode> holder = holderOf(context, place);
  if (!holder || nodeKind(context, holder) != NodeKind::NameExpr ||
      nodeResolution(context, holder) != NodeResolution::Local ||
      !isCopied(context, nodeType(context, holder))) {
    return {};
  }
  return context.nodeInfo[holder].local;
}

/// Whether a function does nothing but change the fields of its record.
bool onlySetsFields(const CompilationContext& context, Id<Function> id) {
  const Function& function = context.functions[id];
  if (!function.bodyNode || !function.writesReceiver || function.resultType != nothingType) {
    return false;
  }
  // The nodes listed here could have an effect beyond the record, and then the call is not lost
  // even if nobody reads the record. The same holds for an assignment whose target has no holder.
  return !anyNode(context, function.bodyNode, [&](const SyntaxNode& node) {
    switch (node.kind) {
      case NodeKind::CallExpr:
      case NodeKind::ParallelLoopExpr:
      case NodeKind::MultipleAssignStmt:
      case NodeKind::StartBlockStmt:
      case NodeKind::OffStmt:
      case NodeKind::PauseStmt: return true;
      case NodeKind::AssignStmt:
      case NodeKind::AugmentedAssignStmt: return !holderOf(context, node.childA);
      default: return false;
    }
  });
}

void visit(LostChanges& state, Id<SyntaxNode> id);

void visitChildren(LostChanges& state, Id<SyntaxNode> id) {
  forEachChild(state.context.tree, state.context.tree.nodes[id],
               [&](Id<SyntaxNode> child) { visit(state, child); });
}

/// The positions inside the brackets of a place.
void visitIndexes(LostChanges& state, Id<SyntaxNode> place) {
  // The place must lead down to a name, as changedLocal has ensured, because only a name ends the
  // loop. The name itself is not visited: a[i].x = 1 reads i, not a.
  for (NodeKind kind = nodeKind(state.context, place); kind != NodeKind::NameExpr;
       kind = nodeKind(state.context, place)) {
    if (kind == NodeKind::IndexExpr) visit(state, nodeChildB(state.context, place));
    place = nodeChildA(state.context, place);
  }
}

/// A loop that begins behind the declaration of the variable comes back to what stands above the
/// change.
void addChange(LostChanges& state, Id<Local> local, Id<SyntaxNode> target) {
  // The indexes are read before the change takes place, so their reads get lower numbers and do
  // not count as seeing it, unless a loop comes back to them.
  visitIndexes(state, target);
  SourceLocation declaration = state.context.locals[local].location;
  // Loops are stored from the outside in, so this finds the outermost one that the variable
  // outlives. If it began at read 3 and the change comes at read 7, firstRead is 3, and a read
  // numbered 4 at the top of the loop counts, as the next round sees the change.
  auto loop = std::ranges::find_if(
      state.loops, [&](const Loop& each) { return each.location.bits > declaration.bits; });
  state.changes.push_back(
      {local, target, loop == state.loops.end() ? state.readCount : loop->firstRead});
}

bool isRead(const LostChanges& state, const Change& change) {
  const int32_t* lastRead = state.lastReads.find(change.local);
  // The last read is enough: the numbers only grow, so if it comes too early, the earlier ones do
  // too.
  return state.exempt.contains(change.local) ||
         (lastRead != nullptr && *lastRead >= change.firstRead);
}

void visitAssignment(LostChanges& state, const SyntaxNode& node) {
  const CompilationContext& context = state.context;
  visit(state, node.childB);
  bool isWhole = nodeKind(context, node.childA) == NodeKind::NameExpr;
  // A plain assignment to the whole variable does not count as reading it; with += the target is
  // visited below and does.
  if (isWhole && node.kind == NodeKind::AssignStmt) {
    if (!isCopy(context, node.childB)) state.exempt.add(context.nodeInfo[node.childA].local);
    return;
  }
  Id<Local> local = isWhole ? Id<Local>{} : changedLocal(context, node.childA);
  if (local) return addChange(state, local, node.childA);
  visit(state, node.childA);
}

/// "box.set(5)". False for everything else.
bool visitSetterCall(LostChanges& state, Id<SyntaxNode> call) {
  const CompilationContext& context = state.context;
  if (nodeKind(context, call) != NodeKind::CallExpr ||
      nodeResolution(context, call) != NodeResolution::FunctionCall) {
    return false;
  }
  Id<SyntaxNode> callee = nodeChildA(context, call);
  // Nothing may be visited before the call is known to be a setter: after false the caller visits
  // the whole statement, and reads would be counted twice.
  Id<Local> local = changedLocal(context, callee);
  if (!local || !onlySetsFields(context, context.nodeInfo[call].function)) return false;
  for (Id<SyntaxNode> argument : childList(context.tree, call)) visit(state, argument);
  addChange(state, local, callee);
  return true;
}

void visit(LostChanges& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::NameExpr:
      if (nodeResolution(context, id) == NodeResolution::Local) {
        Id<Local> local = context.nodeInfo[id].local;
        state.lastReads[local] = state.readCount++;
        // The body may run at another time than its place in the source tells, so the numbers
        // cannot say whether the read comes after a change.
        if (state.nestedBodies > 0) state.exempt.add(local);
      }
      return;
    case NodeKind::ForStmt:
    case NodeKind::WhileStmt:
      state.loops.push_back({nodeLocation(context, id), state.readCount});
      visitChildren(state, id);
      state.loops.pop_back();
      return;
    case NodeKind::StartBlockStmt:
    case NodeKind::OnStmt:
      state.nestedBodies++;
      visitChildren(state, id);
      state.nestedBodies--;
      return;
    case NodeKind::UnaryExpr:
      if (node.operation == TokenKind::Ampersand) {
        // Reads through the reference do not name this variable, so counting its own reads proves
        // nothing any more.
        Id<Local> local = changedLocal(context, node.childA);
        if (local) state.exempt.add(local);
      }
      break;
    case NodeKind::AssignStmt:
    case NodeKind::AugmentedAssignStmt: return visitAssignment(state, node);
    case NodeKind::ExpressionStmt:
      if (visitSetterCall(state, node.childA)) return;
      break;
    default: break;
  }
  visitChildren(state, id);
}

}  // namespace

void checkLostChanges(const CheckerState& checker, Id<Function> function) {
  CompilationContext& context = checker.context;
  LostChanges state{context};
  Id<SyntaxNode> body = context.functions[function].bodyNode;
  if (!body) return;
  visit(state, body);
  Set<Id<Local>> reported;
  for (const Change& change : state.changes) {
    const Local& local = context.locals[change.local];
    // reported.add comes last, so a variable is entered only when it gets its warning, and it gets
    // one at most.
    if (local.name.view().starts_with(unusedPrefix) || isRead(state, change) ||
        isReadInDiscardedCode(context, change.local, function) || !reported.add(change.local)) {
      continue;
    }
    Id<Diagnostic> warning = reportWarning(
        context.diagnostics, nodeLocation(context, change.target),
        joinTexts("this change is lost: nothing reads '", local.name, "' afterwards"));
    // A parameter that is no value record must be an array here, because changedLocal admits no
    // other types.
    addNote(
        context.diagnostics, warning,
        !local.isParameter
            ? "the variable has a copy; name the original in full, as in list[i].name = value"
        : isValueRecordType(context, local.type)
            ? joinTexts("the function has a copy; to change the caller's, it takes a reference: ",
                        local.name, "=&", typeName(context, local.type))
            : "the function has a copy; return it to the caller");
  }
}

}  // namespace rung
