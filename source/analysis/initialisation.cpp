/*
 * Walks the body of one function along its possible paths and reports locals and constructor
 * fields used before they have a value. The tracked locals and fields get fixed slots first, so
 * that the flow sets all have the same size. The walk carries one such set: assignments fill it
 * in, branches work on copies that JoinedPaths brings together again, and a return, a break or a
 * call that does not return ends a path. Asking whether a default is needed also records it, so
 * the warning about replaced defaults must come after the walk.
 */
#include "analysis/initialisation.h"

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/statements.h"

namespace rung {
namespace {

/// What has a value on one path through the function.
struct InitFlowSet {
  // Locals have the lower slots and fields follow: with 2 locals and 3 fields, slots 0 and 1 are
  // locals and slots 2 to 4 are fields.
  std::vector<bool> assigned;  // for each tracked local and field
  bool isTerminated = false;   // the path has left the function or the loop
};

struct InitState {
  const CheckerState& checker;
  CompilationContext& context;
  // The locals and fields that must get a value, with their position in the flow sets.
  Map<Id<Local>, size_t> locals{};
  Map<Id<Member>, size_t> fields{};
  // Fields whose default makes an object, and those of them where init relies on it.
  Set<Id<Member>> madeByDefault{};
  // Filled by hasDefaultValue during the walk; a field in here gets no warning about a replaced
  // default.
  Set<Id<Member>> neededDefaults{};
  bool isConstructor = false;
  bool isEarlyUseReported = false;
};

// Goes down into nested blocks too, because the sets are sized once before the walk, and a local
// of an inner block needs its slot by then. A slot is the number of locals added so far.
void collectTrackedLocals(InitState& state, Id<SyntaxNode> block) {
  const CompilationContext& context = state.context;
  for (Id<Local> local : localsOfBlock(context, block)) {
    if (context.locals[local].needsInitialisation) {
      state.locals.add(local, size_t(state.locals.size()));
    }
  }
  for (Id<SyntaxNode> id : childList(context.tree, block)) {
    const SyntaxNode& statement = context.tree.nodes[id];
    switch (statement.kind) {
      case NodeKind::IfStmt:
        for (Id<SyntaxNode> branch : childList(context.tree, id)) {
          collectTrackedLocals(state, nodeChildB(context, branch));
        }
        if (statement.childC) collectTrackedLocals(state, statement.childC);
        break;
      case NodeKind::WhileStmt:
        collectTrackedLocals(state, nodeChildB(context, statement.childA));
        break;
      case NodeKind::MatchStmt:
        for (Id<SyntaxNode> branch : childList(context.tree, id)) {
          collectTrackedLocals(state, nodeChildB(context, branch));
        }
        break;
      case NodeKind::ForStmt:
      case NodeKind::StartBlockStmt:
      case NodeKind::OnStmt: collectTrackedLocals(state, statement.childB); break;
      default: break;
    }
  }
}

/// True when the field has its default there.
bool hasDefaultValue(InitState& state, Id<Member> field) {
  // Asking has a side effect: the default then counts as needed. Call this only where the field's
  // value matters at that point, or the warning about a useless default is lost.
  if (!state.madeByDefault.contains(field)) return false;
  state.neededDefaults.add(field);
  return true;
}

/// The fields without a value.
std::vector<Id<Member>> unassignedFields(InitState& state, const InitFlowSet& set) {
  std::vector<Id<Member>> result;
  for (const auto& entry : state.fields) {
    // The order of the tests matters: a default is asked for only when init has not set the field,
    // so a field set earlier does not count as relying on its default.
    if (!set.assigned[entry.value] && !hasDefaultValue(state, entry.key)) {
      result.push_back(entry.key);
    }
  }
  return result;
}

void reportUnassignedFields(InitState& state, const InitFlowSet& set, SourceLocation location,
                            std::string_view place) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  for (Id<Member> field : unassignedFields(state, set)) {
    Id<Diagnostic> error = reportError(
        diagnostics, location,
        joinTexts("the field '", state.context.members[field].name, "' has no value ", place));
    addHelp(diagnostics, error, "init sets every field that has no default, on every path");
  }
}

/// The receiver is complete when all its fields have a value. Says so once for each function.
void reportEarlyReceiverUse(InitState& state, const InitFlowSet& set, Id<SyntaxNode> node,
                            std::string_view use) {
  if (!state.isConstructor || set.isTerminated || state.isEarlyUseReported) return;
  std::vector<Id<Member>> missing = unassignedFields(state, set);
  if (missing.empty()) return;
  state.isEarlyUseReported = true;
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error = reportError(diagnostics, nodeLocation(state.context, node),
                                     joinTexts(use, " before all fields have a value"));
  for (Id<Member> field : missing) {
    addHelp(diagnostics, error,
            joinTexts("the field '", state.context.members[field].name, "' is not set yet"));
  }
  addHelp(diagnostics, error, "set the fields first");
}

bool isReceiver(const InitState& state, Id<SyntaxNode> node) {
  return nodeKind(state.context, node) == NodeKind::SelfExpr;
}

void walkInitExpression(InitState& state, InitFlowSet& set, Id<SyntaxNode> expression);

void walkExpressions(InitState& state, InitFlowSet& set, std::span<const Id<SyntaxNode>> list) {
  for (Id<SyntaxNode> expression : list) walkInitExpression(state, set, expression);
}

void walkCallArguments(InitState& state, InitFlowSet& set, Id<SyntaxNode> call) {
  for (Id<SyntaxNode> argument : childList(state.context.tree, call)) {
    walkInitExpression(state, set, nodeChildA(state.context, argument));
  }
}

void walkInitCall(InitState& state, InitFlowSet& set, Id<SyntaxNode> call) {
  const SyntaxNode& callee = state.context.tree.nodes[nodeChildA(state.context, call)];
  if (callee.kind == NodeKind::MemberExpr) {
    // A method called on self may read other fields, so the whole receiver must be complete. It is
    // looked at before the arguments, so the fields are judged as they stand before the call.
    if (isReceiver(state, callee.childA)) {
      reportEarlyReceiverUse(state, set, call, joinTexts("'", callee.text, "' is called"));
    } else {
      walkInitExpression(state, set, callee.childA);
    }
  }
  walkCallArguments(state, set, call);
}

void walkInitExpression(InitState& state, InitFlowSet& set, Id<SyntaxNode> id) {
  // Accepting a null node lets callers pass children that may be absent without a test of their
  // own.
  if (!id || set.isTerminated) return;
  const CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[id];
  const NodeInfo& info = context.nodeInfo[id];
  switch (node.kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::StringExpr:
    case NodeKind::FormatTextExpr:
    case NodeKind::BoolExpr:
    case NodeKind::NullExpr: return;
    case NodeKind::NameExpr: {
      if (info.resolution != NodeResolution::Local) return;
      const size_t* slot = state.locals.find(info.local);
      if (slot == nullptr || set.assigned[*slot]) return;
      set.assigned[*slot] = true;  // reported once
      reportError(context.diagnostics, node.location,
                  joinTexts("'", node.text, "' is read before it has a value"));
      return;
    }
    case NodeKind::SelfExpr: return reportEarlyReceiverUse(state, set, id, "'self' is used");
    case NodeKind::MemberExpr: {
      // Only a field read directly from self is judged by its own slot. For self.a.b the outer
      // access walks inward to self.a, which is then checked as a field; a member of self that is
      // no field leads to SelfExpr and needs the whole object.
      if (!isReceiver(state, node.childA) || info.resolution != NodeResolution::Field) {
        return walkInitExpression(state, set, node.childA);
      }
      const size_t* slot = state.fields.find(info.member);
      if (slot == nullptr || set.assigned[*slot] || hasDefaultValue(state, info.member)) return;
      // Setting the slot silences later messages about the same field on this path, including the
      // one at the end of init.
      set.assigned[*slot] = true;
      reportError(context.diagnostics, node.location,
                  joinTexts("the field '", node.text, "' is read before it has a value"));
      return;
    }
    case NodeKind::CallExpr: return walkInitCall(state, set, id);
    case NodeKind::FormatStringExpr:
      return walkExpressions(state, set, childList(context.tree, id));
    case NodeKind::ListExpr:
    case NodeKind::MapExpr:
    case NodeKind::RepeatExpr:
    case NodeKind::TupleExpr:
      if (info.resolution == NodeResolution::NewList || info.resolution == NodeResolution::NewMap) {
        return;
      }
      walkExpressions(state, set, childList(context.tree, id));
      return walkExpressions(state, set, secondChildList(context.tree, id));
    default: break;
  }
  if (info.resolution == NodeResolution::Type) return;
  bool isDowncast = node.kind == NodeKind::BinaryExpr && node.operation == TokenKind::AsKeyword;
  walkInitExpression(state, set, node.childA);
  if (!isDowncast) walkInitExpression(state, set, node.childB);
  walkInitExpression(state, set, node.childC);
}

void walkInitStatement(InitState& state, InitFlowSet& set, Id<SyntaxNode> statement);

void walkInitBlock(InitState& state, InitFlowSet& set, Id<SyntaxNode> block) {
  for (Id<SyntaxNode> statement : childList(state.context.tree, block)) {
    walkInitStatement(state, set, statement);
  }
}

/// A block that may never run, or run later: what it assigns does not count behind it.
void walkDetachedBlock(InitState& state, const InitFlowSet& set, Id<SyntaxNode> block) {
  // Working on a copy also keeps a break or continue inside the loop body: isTerminated is set on
  // the copy, and the walk goes on behind the loop.
  InitFlowSet path = set;
  walkInitBlock(state, path, block);
}

/// A nested body runs for the complete object: one message for it is enough.
void walkNestedBody(InitState& state, const InitFlowSet& set, Id<SyntaxNode> statement,
                    std::string_view use) {
  reportEarlyReceiverUse(state, set, statement, use);
  InitFlowSet path = set;
  // Marks the fields only in the copy, so the body gives no second message about them while the
  // constructor still has to set them. Locals keep their state, so a read of an unset one in the
  // body is reported.
  for (const auto& field : state.fields) path.assigned[field.value] = true;
  walkInitBlock(state, path, nodeChildB(state.context, statement));
}

/// Paths that meet behind a statement: only what all of them assign has a value there.
struct JoinedPaths {
  // Starts as terminated, which stands for no path yet: the first path that goes on replaces it as
  // a whole.
  InitFlowSet result{.assigned = {}, .isTerminated = true};

  void add(const InitFlowSet& path) {
    if (path.isTerminated) return;
    if (result.isTerminated) {
      result = path;
      return;
    }
    // A slot stays set only if it is set in both. Joining {1, 1, 0} with {1, 0, 1} leaves {1, 0,
    // 0}.
    for (size_t i = 0; i < path.assigned.size(); i++) {
      if (!path.assigned[i]) result.assigned[i] = false;
    }
  }
  /// The flow goes on where all paths meet.
  void leaveIn(InitFlowSet& set) {
    if (result.isTerminated) {
      set.isTerminated = true;
    } else {
      // Moves the result away, so leaveIn must be the last call on this object.
      set = std::move(result);
    }
  }
};

void walkInitAssignment(InitState& state, InitFlowSet& set, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  const NodeInfo& info = context.nodeInfo[id];
  if (hasNodeFact(info, NodeFact::WithoutValue)) {
    // A local named without a value must keep its slot unset, or later reads of it would pass
    // unnoticed.
    if (info.local) return;
  } else {
    // The value comes before the target: in x = x + 1 with x unset, the read of x is reported
    // before the assignment marks it.
    walkInitExpression(state, set, statement.childB);
  }
  if (set.isTerminated) return;
  const SyntaxNode& target = context.tree.nodes[statement.childA];
  const NodeInfo& place = context.nodeInfo[statement.childA];
  const size_t* slot = nullptr;
  switch (target.kind) {
    case NodeKind::NameExpr:
      if (place.resolution == NodeResolution::Local) slot = state.locals.find(place.local);
      break;
    case NodeKind::MemberExpr:
      if (isReceiver(state, target.childA) && place.resolution == NodeResolution::Field) {
        slot = state.fields.find(place.member);
      } else {
        // Writing self.a.b reads self.a first, so a must have a value already, and the assignment
        // does not count as setting it.
        walkInitExpression(state, set, target.childA);
      }
      break;
    case NodeKind::IndexExpr:
      walkInitExpression(state, set, target.childA);
      walkInitExpression(state, set, target.childB);
      break;
    default: break;
  }
  if (slot != nullptr) set.assigned[*slot] = true;
}

void walkInitBranches(InitState& state, InitFlowSet& set, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  JoinedPaths joined;
  for (Id<SyntaxNode> branch : childList(context.tree, id)) {
    // Conditions are walked on the shared set, because a later condition runs after the earlier
    // ones; each branch body then gets its own copy.
    walkInitExpression(state, set, nodeChildA(context, branch));
    InitFlowSet path = set;
    walkInitBlock(state, path, nodeChildB(context, branch));
    joined.add(path);
  }
  // Without an else, the set as it is stands for the path where no condition held. So x set only
  // in the if branch is unset afterwards, while x set in both the if and the else has a value.
  if (Id<SyntaxNode> otherwise = nodeChildC(context, id)) walkInitBlock(state, set, otherwise);
  joined.add(set);
  joined.leaveIn(set);
}

void walkInitCases(InitState& state, InitFlowSet& set, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  walkInitExpression(state, set, nodeChildA(context, id));
  JoinedPaths joined;
  bool catchesAll = false;
  for (Id<SyntaxNode> branch : childList(context.tree, id)) {
    InitFlowSet path = set;
    walkInitBlock(state, path, nodeChildB(context, branch));
    joined.add(path);
    catchesAll |= hasNodeFlag(context.tree.nodes[branch], NodeFlag::CatchAll);
  }
  // If no branch is a catch-all, a value may match none of them, so the path that skips the
  // branches joins too.
  if (!catchesAll) joined.add(set);
  joined.leaveIn(set);
}

void walkInitStatement(InitState& state, InitFlowSet& set, Id<SyntaxNode> id) {
  if (set.isTerminated) return;
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  switch (statement.kind) {
    case NodeKind::ExpressionStmt:
      walkInitExpression(state, set, statement.childA);
      // A path that ends this way need not assign anything: it drops out where branches join and
      // at the end of init.
      if (isNoReturnBuiltinCall(state.checker, statement.childA)) set.isTerminated = true;
      return;
    case NodeKind::AssignStmt: return walkInitAssignment(state, set, id);
    case NodeKind::AugmentedAssignStmt:
      // The target is walked as a read, since x += 1 needs the old value; no slot is set.
      walkInitExpression(state, set, statement.childA);
      return walkInitExpression(state, set, statement.childB);
    case NodeKind::MultipleAssignStmt:
      for (Id<SyntaxNode> assignment : secondChildList(context.tree, id)) {
        walkInitStatement(state, set, assignment);
      }
      return;
    case NodeKind::IfStmt: return walkInitBranches(state, set, id);
    case NodeKind::WhileStmt:
      // The condition runs at least once, so it is judged with the current set; the body may not
      // run and gets a copy.
      walkInitExpression(state, set, nodeChildA(context, statement.childA));
      walkDetachedBlock(state, set, nodeChildB(context, statement.childA));
      if (isTerminatingStatement(state.checker, id)) set.isTerminated = true;
      return;
    case NodeKind::ForStmt:
      walkInitExpression(state, set, statement.childA);
      return walkDetachedBlock(state, set, statement.childB);
    case NodeKind::ReturnStmt:
      walkInitExpression(state, set, statement.childA);
      if (state.isConstructor) {
        // Each return is checked with the set of its own path; isTerminated then keeps
        // checkInitialisation from reporting the same path again at the end of init.
        reportUnassignedFields(state, set, statement.location, "when init returns here");
      }
      set.isTerminated = true;
      return;
    case NodeKind::BreakStmt:
    case NodeKind::ContinueStmt: set.isTerminated = true; return;
    case NodeKind::MatchStmt: return walkInitCases(state, set, id);
    case NodeKind::StartCallStmt: return walkInitExpression(state, set, statement.childA);
    case NodeKind::EmitStmt: return walkCallArguments(state, set, statement.childA);
    case NodeKind::OffStmt:
      return walkInitExpression(state, set, nodeChildA(context, statement.childA));
    case NodeKind::OnStmt: {
      Id<SyntaxNode> access = nodeChildA(context, statement.childA);
      // The object that the block is attached to is evaluated now, so it is walked with the
      // current set, while the body is treated as running later.
      walkInitExpression(state, set, nodeChildA(context, access));
      return walkNestedBody(state, set, id, "an 'on' block is attached");
    }
    case NodeKind::StartBlockStmt: return walkNestedBody(state, set, id, "a 'start:' block begins");
    default: return;
  }
}

bool constructsObject(const CompilationContext& context, const Member& field) {
  return field.node && nodeKind(context, field.node) == NodeKind::CallExpr &&
         nodeResolution(context, field.node) == NodeResolution::ConstructorCall;
}

/// A default that constructs an object in vain, because init always sets another one first.
void warnOverriddenDefaults(const InitState& state, const Function& function) {
  const CompilationContext& context = state.context;
  // Only the statements at the top of the body are looked at, as one in a branch or a loop may not
  // run. If init can return before the assignment, the walk has recorded the default as needed,
  // and no warning follows.
  for (Id<SyntaxNode> statement : childList(context.tree, function.bodyNode)) {
    if (nodeKind(context, statement) != NodeKind::AssignStmt) continue;
    Id<SyntaxNode> target = nodeChildA(context, statement);
    if (nodeKind(context, target) != NodeKind::MemberExpr ||
        !isReceiver(state, nodeChildA(context, target))) {
      continue;
    }
    Id<Member> id = context.nodeInfo[target].member;
    if (!state.madeByDefault.contains(id) || state.neededDefaults.contains(id)) continue;
    const Member& field = context.members[id];
    Text made = context.declarations[context.nodeInfo[field.node].declaration].name;
    Id<Diagnostic> warning = reportWarning(
        context.diagnostics, field.location,
        joinTexts("the field '", field.name, "' of ", context.declarations[function.owner].name,
                  " has a default that init always replaces"));
    addNote(context.diagnostics, warning,
            joinTexts("write ", field.name, " = ", made, ", without making one in vain"));
  }
}

}  // namespace

void checkInitialisation(const CheckerState& checker, Id<Function> id) {
  CompilationContext& context = checker.context;
  const Function& function = context.functions[id];
  InitState state{.checker = checker, .context = context};
  collectTrackedLocals(state, function.bodyNode);
  if (function.owner) {
    const Declaration& owner = context.declarations[function.owner];
    state.isConstructor = owner.constructor == id && isRecordKind(owner.kind);
    if (state.isConstructor) {
      for (Id<Member> field : owner.members) {
        bool isRequired = context.members[field].isRequired;
        // A field whose default constructs nothing has a value from the start, and replacing it
        // wastes no object, so it gets no slot.
        if (!isRequired && !constructsObject(context, context.members[field])) continue;
        if (!isRequired) state.madeByDefault.add(field);
        state.fields.add(field, size_t(state.locals.size() + state.fields.size()));
      }
    }
  }
  size_t size = size_t(state.locals.size() + state.fields.size());
  if (size == 0) return;
  InitFlowSet set{.assigned = std::vector<bool>(size, false)};
  walkInitBlock(state, set, function.bodyNode);
  if (state.isConstructor && !set.isTerminated) {
    reportUnassignedFields(state, set, function.location, "at the end of init");
  }
  warnOverriddenDefaults(state, function);
}

}  // namespace rung
