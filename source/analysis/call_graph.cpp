#include "analysis/call_graph.h"

#include "model/type_queries.h"

namespace rung {
namespace {

/// Every wait of the library passes through this function.
constexpr std::string_view suspendingFunction = "Runtime.rt_fiber_suspend";
constexpr std::string_view awaitMarker = "await";

void markItem(CallGraphState& state, int32_t item, SourceLocation location, std::string reason) {
  CallGraphItem& row = state.items[size_t(item)];
  if (std::exchange(row.isMarked, true)) return;
  row.markLocation = location;
  row.reason = std::move(reason);
}

void addDependencyEdge(CallGraphState& state, int32_t item, int32_t target,
                       SourceLocation location) {
  if (target >= 0) state.items[size_t(item)].targets.push_back({target, location});
}

int32_t itemOf(const CallGraphState& state, Id<NestedBody> body) {
  return state.context.functions.size() + body.index;
}
int32_t itemOf(const CallGraphState& state, Id<Declaration> record) {
  return state.context.functions.size() + state.context.nestedBodies.size() + record.index;
}

/// The library function behind a function of a "runtime" block.
Id<Function> findRuntimeService(const CallGraphState& state, Id<Function> function) {
  return state.libraryFunctions.valueOr(
      findText(joinTexts(runtimeServicesName, '.', state.context.functions[function].externalName)),
      {});
}

void addForeignCall(CallGraphState& state, int32_t item, Id<Function> function,
                    SourceLocation location) {
  if (!function) return;
  const Function& row = state.context.functions[function];
  const Declaration& block = state.context.declarations[row.owner];
  if (isAwaitingHostFunction(state.context, function)) {
    markItem(state, item, location, joinTexts(block.name, '.', row.name, " of the host page"));
  } else if (block.options.tag == runtimeTag) {
    addDependencyEdge(state, item, findRuntimeService(state, function).index, location);
  }
}

/// Who makes an object calls `init`, which begins with the defaults of the fields.
void addConstructionEdge(CallGraphState& state, int32_t item, Id<Declaration> record,
                         SourceLocation location) {
  if (!record) return;
  Id<Function> constructor = state.context.declarations[record].constructor;
  int32_t target = constructor ? constructor.index : itemOf(state, record);
  addDependencyEdge(state, item, target, location);
}

void addCallEdges(CallGraphState& state, int32_t item, Id<SyntaxNode> node,
                  SourceLocation location) {
  const NodeInfo& info = state.context.nodeInfo[node];
  switch (info.resolution) {
    case NodeResolution::FunctionCall:
      addDependencyEdge(state, item, info.function.index, location);
      if (state.context.wrapperCallNodes.contains(node)) {
        markItem(state, item, location, "a call of a parallel object");
      }
      return;
    case NodeResolution::InterfaceCall:
      for (Id<Function> function : interfaceImplementations(state, info.function)) {
        addDependencyEdge(state, item, function.index, location);
      }
      return;
    case NodeResolution::ConstructorCall:
      return addConstructionEdge(state, item, info.declaration, location);
    case NodeResolution::BuiltinFunction:
    case NodeResolution::BuiltinMethod:
      if (info.builtin == Builtin::Sleep) markItem(state, item, location, "sleep");
      if (info.builtin == Builtin::ChannelReceive) {
        markItem(state, item, location, "receive");
      }
      if (info.builtin == Builtin::ChannelSend) {
        markItem(state, item, location, "send");
      }
      if (info.builtin == Builtin::PoolGet) {
        addConstructionEdge(state, item, info.declaration, location);
      }
      return;
    case NodeResolution::ForeignCall: return addForeignCall(state, item, info.function, location);
    default: return;
  }
}

void scanItemBody(CallGraphState& state, int32_t item, Id<SyntaxNode> root) {
  const CompilationContext& context = state.context;
  std::vector<Id<SyntaxNode>> pending{root};
  while (!pending.empty()) {
    Id<SyntaxNode> id = pending.back();
    pending.pop_back();
    if (!id) continue;
    const SyntaxNode& node = context.tree.nodes[id];
    std::span<const Id<SyntaxNode>> list = childList(context.tree, id);
    switch (node.kind) {
      // The blocks of these two are items of their own.
      case NodeKind::PrefixBlockStmt: continue;
      case NodeKind::WordCallBlockStmt: pending.push_back(node.childA); continue;
      case NodeKind::PrefixExpressionStmt: {
        // The started call waits for itself; its arguments are evaluated here.
        if (!node.childA || nodeKind(context, node.childA) != NodeKind::CallExpr) break;
        Id<SyntaxNode> callee = nodeChildA(context, node.childA);
        if (nodeKind(context, callee) == NodeKind::MemberExpr) {
          pending.push_back(nodeChildA(context, callee));
        }
        std::span<const Id<SyntaxNode>> arguments = childList(context.tree, node.childA);
        pending.insert(pending.end(), arguments.begin(), arguments.end());
        continue;
      }
      case NodeKind::StandaloneStmt: markItem(state, item, node.location, "pause"); break;
      case NodeKind::PrefixedExpr:
        if (node.childA && nodeResolution(context, node.childA) == NodeResolution::FunctionCall) {
          markItem(state, item, node.location, "a parallel call");
        }
        break;
      case NodeKind::AugmentedAssignStmt:  // the operator can be a function of the record
        addDependencyEdge(state, item, context.nodeInfo[id].function.index, node.location);
        break;
      case NodeKind::WordCallStmt:
        if (!node.childA) break;
        if (Id<Function> event = context.nodeInfo[node.childA].function) {
          for (Id<NestedBody> handler : context.functions[event].handlers) {
            addDependencyEdge(state, item, itemOf(state, handler), node.location);
          }
        }
        break;
      default: break;
    }
    addCallEdges(state, item, id, node.location);
    pending.insert(pending.end(), {node.childA, node.childB, node.childC});
    pending.insert(pending.end(), list.begin(), list.end());
    std::span<const Id<SyntaxNode>> second = secondChildList(context.tree, id);
    pending.insert(pending.end(), second.begin(), second.end());
  }
}

void findLibraryFunctions(CallGraphState& state) {
  const CompilationContext& context = state.context;
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    if (!function.owner) continue;
    const Declaration& owner = context.declarations[function.owner];
    if (!isStandardModule(context, owner.module)) continue;
    state.libraryFunctions[Text(joinTexts(owner.name, '.', function.name))] = id;
  }
  if (Id<Function> wait = state.libraryFunctions.valueOr(findText(suspendingFunction), {})) {
    markItem(state, wait.index, context.functions[wait].location, "a wait of the library");
  }
}

bool isRecord(const CompilationContext& context, Id<Declaration> id) {
  DeclarationKind kind = declarationKindOf(context, id);
  return kind == DeclarationKind::Record || kind == DeclarationKind::ReferenceRecord;
}

void scanBodies(CallGraphState& state) {
  const CompilationContext& context = state.context;
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    if (function.mayLackBody && function.maySuspend) {
      markItem(state, id.index, function.location, "found by an earlier build");
    } else if (function.bodyNode) {
      scanItemBody(state, id.index, function.bodyNode);
      for (Id<Parameter> parameter : function.parameters) {  // defaults are evaluated at the call
        scanItemBody(state, id.index, context.parameters[parameter].typeNode);
      }
    }
  }
  for (Id<Declaration> record : context.declarations.ids()) {
    if (!isRecord(context, record)) continue;
    Id<Function> constructor = context.declarations[record].constructor;
    int32_t item = constructor ? constructor.index : itemOf(state, record);
    for (Id<Member> member : context.declarations[record].members) {
      scanItemBody(state, item, context.members[member].node);
    }
  }
  for (Id<NestedBody> body : context.nestedBodies.ids()) {
    scanItemBody(state, itemOf(state, body), nodeChildB(context, context.nestedBodies[body].node));
  }
}

/// Marks the callers of marked items, the nearest first.
void propagate(CallGraphState& state) {
  std::vector<std::vector<std::pair<int32_t, SourceLocation>>> callers(state.items.size());
  std::vector<int32_t> queue;
  for (size_t i = 0; i < state.items.size(); i++) {
    for (auto [target, location] : state.items[i].targets) {
      callers[size_t(target)].push_back({int32_t(i), location});
    }
    if (state.items[i].isMarked) queue.push_back(int32_t(i));
  }
  for (size_t next = 0; next < queue.size(); next++) {
    for (auto [caller, location] : callers[size_t(queue[next])]) {
      CallGraphItem& item = state.items[size_t(caller)];
      if (std::exchange(item.isMarked, true)) continue;
      item.source = queue[next];
      item.markLocation = location;
      queue.push_back(caller);
    }
  }
}

}  // namespace

bool isAwaitingHostFunction(const CompilationContext& context, Id<Function> id) {
  const Function& function = context.functions[id];
  return context.declarations[function.owner].options.tag == hostTag &&
         function.externalName.view().find(awaitMarker) != std::string_view::npos;
}

const std::vector<Id<Function>>& interfaceImplementations(CallGraphState& state,
                                                          Id<Function> function) {
  if (const std::vector<Id<Function>>* known = state.implementations.find(function)) return *known;
  const CompilationContext& context = state.context;
  std::vector<Id<Function>> found;
  if (const std::vector<Id<Declaration>>* records =
          state.implementors.find(context.functions[function].owner)) {
    for (Id<Declaration> record : *records) {
      Id<Function> method = findMethodByName(context, record, context.functions[function].name);
      if (method) found.push_back(method);
    }
  }
  state.implementations.add(function, std::move(found));
  return *state.implementations.find(function);
}

bool isAffectedFunction(CallGraphState& state, Id<Function> id) {
  if (state.items[size_t(id.index)].isMarked) return true;
  const Function& function = state.context.functions[id];
  if (!function.owner) return false;
  auto isMarked = [&](int32_t item) { return item >= 0 && state.items[size_t(item)].isMarked; };
  switch (declarationKindOf(state.context, function.owner)) {
    case DeclarationKind::Interface:
    case DeclarationKind::Callback:
      for (Id<Function> method : interfaceImplementations(state, id)) {
        if (isMarked(method.index)) return true;
      }
      return false;
    case DeclarationKind::ForeignBlock:
      if (isAwaitingHostFunction(state.context, id)) return true;
      return state.context.declarations[function.owner].options.tag == runtimeTag &&
             isMarked(findRuntimeService(state, id).index);
    default: break;
  }
  for (Id<NestedBody> handler : function.handlers) {
    if (isMarked(itemOf(state, handler))) return true;
  }
  return false;
}

void checkCallGraphProperty(CompilationContext& context) {
  CallGraphState state(context);
  state.implementors = findImplementors(context);
  state.items.resize(size_t(context.functions.size()) + size_t(context.nestedBodies.size()) +
                     size_t(context.declarations.size()));
  findLibraryFunctions(state);
  scanBodies(state);
  propagate(state);
  for (Id<Function> function : context.functions.ids()) {
    context.functions[function].maySuspend = isAffectedFunction(state, function);
  }
  for (Id<NestedBody> body : context.nestedBodies.ids()) {
    context.nestedBodies[body].maySuspend = state.items[size_t(itemOf(state, body))].isMarked;
  }
  reportCallGraphViolations(state);
}

}  // namespace rung
