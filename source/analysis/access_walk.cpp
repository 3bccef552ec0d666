/*
 * Walks a function's syntax tree and gathers two things in the shared `AccessState`: a summary of
 * the values that each tracked local may hold, and a queue of checks for the places where values
 * are stored or passed. Nothing is judged or reported here; a check just pairs a summary with its
 * target. Expressions are walked before the statement or call around them is checked, so inner
 * calls queue their checks first. Because a local can gain values after it was read, the whole
 * body is walked again until no summary grows. `walkFunctionBody` keeps the checks and drops the
 * locals, while `summarizeLocals` keeps the locals and drops the checks.
 */
#include "analysis/access_state.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

void walkAccessBlock(AccessState& state, Id<SyntaxNode> block);
void walkAccessExpression(AccessState& state, Id<SyntaxNode> expression);

void walkExpressions(AccessState& state, std::span<const Id<SyntaxNode>> list) {
  for (Id<SyntaxNode> expression : list) walkAccessExpression(state, expression);
}

// Adds to what the local already has and never replaces it, so the values of earlier assignments
// and of other branches stay counted.
void mergeIntoLocal(AccessState& state, const AccessSummary& summary, Id<Local> id) {
  const Local& local = state.context.locals[id];
  // An unwritten parameter is what the caller passes.
  if (local.isParameter && !local.isWritten) return;
  // Must be read before `state.locals[id]` below, which creates the entry. A first entry counts as
  // growth even when its summary is empty.
  bool isKnown = state.locals.contains(id);
  state.hasLocalGrown |= mergeAccessSummary(state.locals[id], summary) || !isKnown;
}

// Does nothing where no local is bound, so callers may pass an empty id.
void bindLocal(AccessState& state, Id<Local> local, Id<SyntaxNode> value) {
  if (!local || !mayHoldInterface(state, state.context.locals[local].type)) return;
  mergeIntoLocal(state, summarizeValue(state, value), local);
}

// The caller still has to say where the value goes: a record, a held type or a parameter.
StoreCheck newCheck(const AccessState& state, Id<SyntaxNode> value, AccessSummary summary) {
  return {.function = state.function, .value = value, .summary = std::move(summary)};
}

/// The value goes into a field of the record.
void checkStoreIntoRecord(AccessState& state, Id<SyntaxNode> value, Id<Declaration> record) {
  // The summary below reflects the locals as they stand at this point of the pass. If they grow
  // later, the next pass queues the check anew.
  if (!nodeType(state.context, value) || !isTrackedRecord(state.context, record)) return;
  StoreCheck check = newCheck(state, value, summarizeValue(state, value));
  check.target.record = record;
  state.checks.push_back(std::move(check));
}

/// The value goes where the type is expected: every record whose fields can hold the type can get
/// it from there.
void checkHolderType(AccessState& state, const AccessSummary& summary, Id<SyntaxNode> value,
                     Id<Type> type) {
  const CompilationContext& context = state.context;
  // A collection inside the type ends the search: its elements are checked where they are put into
  // it.
  if (!type || isCollectionType(context, type)) return;
  const Type& row = context.types[type];
  switch (row.kind) {
    // Each call peels one wrapper, so a nullable array of an interface takes two calls to reach
    // the interface itself.
    case TypeKind::Outcome:
    case TypeKind::Array:
    case TypeKind::Nullable: return checkHolderType(state, summary, value, row.first);
    case TypeKind::Struct:
      // A tuple is checked element by element, so one value can queue several checks: two for a
      // tuple with two held interfaces. Any other struct ends here.
      if (!isTupleType(context, type)) return;
      for (Id<Type> element : memberTypesOf(context, type)) {
        checkHolderType(state, summary, value, element);
      }
      return;
    case TypeKind::Interface:
    case TypeKind::Registration: {
      // Where no field can hold the type, there is no record that could get the value, and no
      // check is needed.
      if (!state.holders.contains(type)) return;
      StoreCheck check = newCheck(state, value, summary);
      check.target.heldType = type;
      state.checks.push_back(std::move(check));
      return;
    }
    default: return;
  }
}

/// The value becomes an element of a collection, which may be a field.
void checkStoreIntoElement(AccessState& state, Id<SyntaxNode> value, Id<Type> element,
                           Id<SyntaxNode> collection = {}) {
  const CompilationContext& context = state.context;
  if (!mayHoldInterfaceElement(state, element)) return;
  // The value may add no check, one or several. With 5 checks before and a tuple that adds two,
  // exactly those at 5 and 6 get the written record below.
  size_t first = state.checks.size();
  checkHolderType(state, summarizeValue(state, value), value, element);
  // Without a collection, as for literals, or with one that is not a field, the checks stay
  // without a written record.
  if (!collection || context.nodeInfo[collection].resolution != NodeResolution::Field) return;
  Id<Type> object = nodeType(context, nodeChildA(context, collection));
  if (!object) return;
  for (size_t i = first; i < state.checks.size(); i++) {
    state.checks[i].writtenRecord = context.types[object].declaration;
  }
}

// Finds what really takes the value of an indexed place. For `a.rows[1][2]`, with `rows` an array
// of arrays, two steps lead to the field `a.rows`, and the value counts as stored in the record of
// `a`.
void checkStoreTarget(AccessState& state, Id<SyntaxNode> place, Id<SyntaxNode> value,
                      Id<Type> type) {
  const CompilationContext& context = state.context;
  if (!mayHoldInterface(state, type)) return;
  while (nodeKind(context, place) == NodeKind::IndexExpr) {
    place = nodeChildA(context, place);
    Id<Type> container = nodeType(context, place);
    // The first collection met from the outside in decides. The type handed on is that of the
    // place written, so with `list[1][2]`, where the list holds arrays, it is the array's element
    // type.
    if (container && isCollectionType(context, container)) {
      return checkStoreIntoElement(state, value, type, place);
    }
  }
  const NodeInfo& info = context.nodeInfo[place];
  if (nodeKind(context, place) == NodeKind::MemberExpr &&
      info.resolution == NodeResolution::Field) {
    Id<Type> object = nodeType(context, nodeChildA(context, place));
    if (object && mayHoldInterfaceElement(state, type)) {
      checkStoreIntoRecord(state, value, context.types[object].declaration);
    }
  } else if (nodeKind(context, place) == NodeKind::NameExpr &&
             info.resolution == NodeResolution::Local) {
    // Also reached after indexes were peeled off: a value put into an array that a local holds
    // counts as held by that local.
    mergeIntoLocal(state, summarizeValue(state, value), info.local);
  }
}

// Handles builtin calls that keep their argument. A receiver that is no collection, but whose type
// wraps another one, is treated as the place that is assigned.
void checkCollectionInsert(AccessState& state, Id<SyntaxNode> receiver, Id<SyntaxNode> value) {
  const CompilationContext& context = state.context;
  Id<Type> type = nodeType(context, receiver);
  if (!type || !context.types[type].first) return;
  Id<Type> element = context.types[type].first;
  if (isCollectionType(context, type)) {
    checkStoreIntoElement(state, value, element, receiver);
  } else {
    checkStoreTarget(state, receiver, value, element);
  }
}

void checkArgument(AccessState& state, Id<SyntaxNode> argument, Id<Parameter> parameter) {
  // Only such parameters can go where an interface value is stored.
  if (!mayHoldInterface(state, state.context.parameters[parameter].type)) return;
  // The check names the parameter instead of a target, because what the called function does with
  // the value is not looked into here.
  StoreCheck check = newCheck(state, argument, summarizeValue(state, argument));
  check.parameter = parameter;
  state.checks.push_back(std::move(check));
}

void checkCallArguments(AccessState& state, Id<SyntaxNode> call, Id<Function> function) {
  if (!function) return;
  const CompilationContext& context = state.context;
  int32_t position = 0;
  for (Id<Parameter> parameter : context.functions[function].parameters) {
    // Stops at the argument count noted for the call: with three parameters and a count of 2, the
    // third round ends the loop.
    if (position >= context.nodeInfo[call].arguments.count) return;
    // The position moves on even if the parameter turns out to have no argument, so the later ones
    // stay aligned.
    Id<SyntaxNode> argument = argumentForParameter(context, call, position++);
    if (argument) checkArgument(state, argument, parameter);
  }
}

/// a + b and a += b, where the operator is a function of the record.
void checkOperatorArgument(AccessState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  Id<Function> function = context.nodeInfo[id].function;
  // An operator that is no function of a record has no function here and stores nothing. Otherwise
  // the right operand is what the first parameter receives.
  if (!function || context.functions[function].parameters.empty()) return;
  checkArgument(state, nodeChildB(context, id), context.functions[function].parameters.front());
}

void checkCall(AccessState& state, Id<SyntaxNode> call) {
  const CompilationContext& context = state.context;
  const NodeInfo& info = context.nodeInfo[call];
  // A record without a constructor yields an empty function, for which no arguments are checked.
  auto checkConstructor = [&] {
    if (info.declaration) {
      checkCallArguments(state, call, context.declarations[info.declaration].constructor);
    }
  };
  switch (info.resolution) {
    case NodeResolution::FunctionCall:
    case NodeResolution::InterfaceCall: return checkCallArguments(state, call, info.function);
    case NodeResolution::ConstructorCall: return checkConstructor();
    case NodeResolution::BuiltinMethod: break;
    default: return;
  }
  // Getting an object from a pool passes its arguments to the constructor of the record, so it is
  // checked like a constructor call.
  if (info.builtin == Builtin::PoolGet) return checkConstructor();
  std::span<const Id<SyntaxNode>> arguments = childList(context.tree, call);
  if (!keepsArgument(info.builtin) || arguments.empty()) return;
  // The last argument is the one kept: of two arguments, the second is checked. Its expression is
  // child A of the argument node.
  checkCollectionInsert(state, methodCallReceiver(context, call),
                        nodeChildA(context, arguments.back()));
}

/// The elements of a list or map literal become elements of a collection.
void walkCollectionLiteral(AccessState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const NodeInfo& info = context.nodeInfo[id];
  // The children are walked before the type is tested, because calls inside them need their checks
  // even if the literal itself stores nothing.
  walkExpressions(state, childList(context.tree, id));
  walkExpressions(state, secondChildList(context.tree, id));
  if (!info.type || !isCollectionType(context, info.type)) return;
  const Type& type = context.types[info.type];
  switch (nodeKind(context, id)) {
    case NodeKind::ListExpr:
      // With this resolution the children are not taken as elements, so none of them is checked as
      // a store.
      if (info.resolution == NodeResolution::NewList) return;
      for (Id<SyntaxNode> element : childList(context.tree, id)) {
        checkStoreIntoElement(state, element, type.first);
      }
      return;
    // The values stand in the second child list and are matched with the second type argument; the
    // first list is walked but gets no store check.
    case NodeKind::MapExpr:
      if (info.resolution == NodeResolution::NewMap) return;
      for (Id<SyntaxNode> value : secondChildList(context.tree, id)) {
        checkStoreIntoElement(state, value, type.second);
      }
      return;
    default: return;
  }
}

void walkAccessExpression(AccessState& state, Id<SyntaxNode> id) {
  if (!id) return;
  const CompilationContext& context = state.context;
  const SyntaxNode& node = context.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::FormatStringExpr:
    case NodeKind::TupleExpr: return walkExpressions(state, childList(context.tree, id));
    case NodeKind::CallExpr:
      // A call without a receiver passes an empty id, which the test at the top of this function
      // absorbs.
      walkAccessExpression(state, methodCallReceiver(context, id));
      for (Id<SyntaxNode> argument : childList(context.tree, id)) {
        walkAccessExpression(state, nodeChildA(context, argument));
      }
      return checkCall(state, id);
    case NodeKind::ListExpr:
    case NodeKind::MapExpr:
    case NodeKind::RepeatExpr: return walkCollectionLiteral(state, id);
    default: break;
  }
  // The right side of `as` is the type to cast to and not a value, so it is not walked.
  bool isDowncast = node.kind == NodeKind::BinaryExpr && node.operation == TokenKind::AsKeyword;
  walkAccessExpression(state, node.childA);
  if (!isDowncast) walkAccessExpression(state, node.childB);
  walkAccessExpression(state, node.childC);
  if (node.kind == NodeKind::BinaryExpr) checkOperatorArgument(state, id);
}

// Serves the branches of `if` as well as `while`. The local is bound between condition and block,
// so that the block already sees what the condition gave it.
void walkBindingCondition(AccessState& state, Id<SyntaxNode> branch) {
  const CompilationContext& context = state.context;
  Id<SyntaxNode> condition = nodeChildA(context, branch);
  walkAccessExpression(state, condition);
  bindLocal(state, context.nodeInfo[branch].local, condition);
  walkAccessBlock(state, nodeChildB(context, branch));
}

void walkAssignment(AccessState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  Id<SyntaxNode> target = statement.childA;
  walkAccessExpression(state, statement.childB);
  // Ends before the target is looked at; what the right side calls has been walked by then.
  if (hasNodeFact(context.nodeInfo[id], NodeFact::WithoutValue)) return;
  const NodeInfo& info = context.nodeInfo[target];
  switch (nodeKind(context, target)) {
    case NodeKind::NameExpr:
      // Unlike a field or an element, a local queues no check. The value is judged later, where
      // the local itself is stored or passed.
      if (info.resolution == NodeResolution::Local && mayHoldInterface(state, info.type)) {
        mergeIntoLocal(state, summarizeValue(state, statement.childB), info.local);
      }
      return;
    case NodeKind::MemberExpr:
      if (info.resolution != NodeResolution::Field) return;
      walkAccessExpression(state, nodeChildA(context, target));
      break;
    case NodeKind::IndexExpr:
      // Both the indexed value and the index can hold calls with arguments to check.
      walkAccessExpression(state, nodeChildA(context, target));
      walkAccessExpression(state, nodeChildB(context, target));
      break;
    default: return;
  }
  checkStoreTarget(state, target, statement.childB, info.type);
}

void walkLoop(AccessState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& loop = context.tree.nodes[id];
  const NodeInfo& info = context.nodeInfo[id];
  walkAccessExpression(state, loop.childA);
  Id<SyntaxNode> source = loop.childA;
  switch (IterationKind(info.iteration)) {
    case IterationKind::IndexedList:
    case IterationKind::IndexedArray:
    // In these forms the loop stands over a method call, and the values come from its receiver, so
    // the receiver is summarized instead of the call.
    case IterationKind::MapEntries: source = methodCallReceiver(context, source); break;
    default: break;
  }
  for (Id<Local> local : {info.local, info.secondLocal}) {
    if (!local || !mayHoldInterface(state, context.locals[local].type)) continue;
    Id<Type> type = source ? nodeType(context, source) : Id<Type>{};
    bool isCollection = type && isCollectionType(context, type);
    // A local that runs over a collection does not take over the summary of the collection.
    // Merging an empty one still enters the local, which forces one more pass the first time.
    mergeIntoLocal(state, isCollection ? AccessSummary{} : summarizeValue(state, source), local);
  }
  walkAccessBlock(state, loop.childB);
}

/// What the block captures goes into an object that its record keeps.
void walkNestedBody(AccessState& state, Id<SyntaxNode> statement) {
  const CompilationContext& context = state.context;
  if (const Id<NestedBody>* found = context.nestedBodyByNode.find(statement)) {
    const NestedBody& body = context.nestedBodies[*found];
    // `captured` and `captureNodes` run in parallel: node `i` gives the value of captured local
    // `i`.
    for (size_t i = 0; i < body.captured.size(); i++) {
      if (!mayHoldInterfaceElement(state, context.locals[body.captured[i]].type)) continue;
      checkStoreIntoRecord(state, body.captureNodes[i], body.declaration);
    }
  }
  // The block is walked as part of the function around it and shares its locals.
  walkAccessBlock(state, nodeChildB(context, statement));
}

void walkAccessStatement(AccessState& state, Id<SyntaxNode> id) {
  const CompilationContext& context = state.context;
  const SyntaxNode& statement = context.tree.nodes[id];
  switch (statement.kind) {
    case NodeKind::ExpressionStmt:
    case NodeKind::ReturnStmt:
    case NodeKind::StartCallStmt:
    case NodeKind::EmitStmt: return walkAccessExpression(state, statement.childA);
    case NodeKind::AssignStmt: return walkAssignment(state, id);
    case NodeKind::AugmentedAssignStmt:
      walkAccessExpression(state, statement.childA);
      walkAccessExpression(state, statement.childB);
      return checkOperatorArgument(state, id);
    case NodeKind::MultipleAssignStmt:
      for (Id<SyntaxNode> assignment : secondChildList(context.tree, id)) {
        // The parts are assignments of their own, so they are handled in order like separate
        // statements.
        walkAccessStatement(state, assignment);
      }
      return;
    case NodeKind::IfStmt:
      for (Id<SyntaxNode> branch : childList(context.tree, id)) walkBindingCondition(state, branch);
      if (statement.childC) walkAccessBlock(state, statement.childC);
      return;
    case NodeKind::WhileStmt: return walkBindingCondition(state, statement.childA);
    case NodeKind::ForStmt: return walkLoop(state, id);
    case NodeKind::OnStmt: {
      // The object whose event is handled lies three levels down: statement, child A, the access,
      // then its child A. It is evaluated here, so its calls are checked.
      Id<SyntaxNode> access = nodeChildA(context, statement.childA);
      walkAccessExpression(state, nodeChildA(context, access));
      return walkNestedBody(state, id);
    }
    case NodeKind::StartBlockStmt: return walkNestedBody(state, id);
    case NodeKind::OffStmt:
      return walkAccessExpression(state, nodeChildA(context, statement.childA));
    case NodeKind::MatchStmt:
      walkAccessExpression(state, statement.childA);
      // Just the blocks of the branches are walked. What one branch merges into a local is still
      // there in the next.
      for (Id<SyntaxNode> branch : childList(context.tree, id)) {
        walkAccessBlock(state, nodeChildB(context, branch));
      }
      return;
    default: return;
  }
}

void walkAccessBlock(AccessState& state, Id<SyntaxNode> block) {
  for (Id<SyntaxNode> statement : childList(state.context.tree, block)) {
    walkAccessStatement(state, statement);
  }
}

/// A loop can carry a value from one local to the next with each pass.
void walkUntilStable(AccessState& state) {
  // Checks queued by functions walked earlier must survive; those of the previous pass are cut
  // off, or they would pile up with outdated summaries. Take a loop with `b = a` followed by `a =
  // v`: the first pass gives `v` to `a`, the second carries it to `b`, and the third finds no
  // growth and ends.
  size_t firstCheck = state.checks.size();
  do {
    state.checks.resize(firstCheck);
    state.hasLocalGrown = false;
    walkAccessBlock(state, state.context.functions[state.function].bodyNode);
  } while (state.hasLocalGrown);
}

}  // namespace

void walkFunctionBody(AccessState& state, Id<Function> function) {
  state.function = function;
  walkUntilStable(state);
  // Locals belong to this one function; the checks stay in the state for whoever judges them.
  state.locals.clear();
  state.function = {};
}

// `state.function` must already name the function. The result is left in `state.locals`.
void summarizeLocals(AccessState& state) {
  // The function may be asked for in the middle of another walk.
  size_t checkCount = state.checks.size();
  // The inner walk ends with the flag cleared. Without putting it back, an outer walk that had
  // seen growth would stop before its summaries were complete.
  bool hadLocalGrown = state.hasLocalGrown;
  walkUntilStable(state);
  state.checks.resize(checkCount);
  state.hasLocalGrown = hadLocalGrown;
}

}  // namespace rung
