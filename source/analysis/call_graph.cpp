/*
 * Finds what may wait by building a graph of functions, nested bodies and record constructions,
 * and then passing marks backwards from callee to caller. Library functions are registered first,
 * because the scan of bodies looks them up by name, and all edges must stand before marks are
 * passed on. A call through an interface or event leads to the declared function alone; whatever
 * answers it lists that function as a dispatcher, which is how a mark crosses over. The results
 * are written into the compilation context and then reported. For targets with workers, a second
 * round adds the waits of parallel loops.
 */
#include "analysis/call_graph.h"

#include <algorithm>

#include "model/builtins.h"
#include "model/language_words.h"
#include "model/script_text.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Every wait of the library passes through this function.
constexpr std::string_view suspendingFunction = "Runtime.rt_fiber_suspend";
/// Names them where a program is only checked, without the bodies of the library.
constexpr std::string_view waitingServicesName = "WaitingServices";

// The first mark wins: later ones leave location and reason as they are. `source` stays -1, which
// tells that the item waits itself.
void markItem(CallGraphState& state, int32_t item, SourceLocation location, std::string reason) {
  CallGraphItem& row = state.items[size_t(item)];
  if (std::exchange(row.isMarked, true)) return;
  row.markLocation = location;
  row.reason = std::move(reason);
}

void addDependencyEdge(CallGraphState& state, int32_t item, int32_t target,
                       SourceLocation location) {
  // Callers pass the index of an id without testing it first; a negative index means that there is
  // no target and adds no edge.
  if (target >= 0) state.items[size_t(item)].targets.push_back({target, location});
}

// Nested bodies follow the functions: with 10 functions, body 2 is item 12.
int32_t itemOf(const CallGraphState& state, Id<NestedBody> body) {
  return state.context.functions.size() + body.index;
}

/// The library function behind a function of a "runtime" block.
Id<Function> findRuntimeService(const CallGraphState& state, Id<Function> function) {
  const Text& service = state.context.functions[function].externalName;
  auto find = [&](std::string_view owner) {
    // Relies on `libraryFunctions` being filled already. If neither owner has the service, the
    // result is an empty id.
    return state.libraryFunctions.valueOr(findText(joinTexts(owner, '.', service)), {});
  };
  Id<Function> found = find(runtimeServicesName);
  return found ? found : find(waitingServicesName);
}

void addForeignCall(CallGraphState& state, int32_t item, Id<Function> function,
                    SourceLocation location) {
  if (!function) return;
  const Function& row = state.context.functions[function];
  const Declaration& block = state.context.declarations[row.owner];
  // A host function has no body to scan, so the wait is marked on the caller itself. A runtime
  // function instead leads to the library function behind it, from which a mark can arrive later.
  if (isAwaitingHostFunction(state.context, function)) {
    markItem(state, item, location, joinTexts(block.name, '.', row.name, " of the host page"));
  } else if (block.options.tag == runtimeTag) {
    addDependencyEdge(state, item, findRuntimeService(state, function).index, location);
  }
}

/// What runs when an object is made: `init`, which begins with the defaults of the fields, or the
/// defaults alone.
int32_t constructionItem(const CallGraphState& state, Id<Declaration> record) {
  Id<Function> constructor = state.context.declarations[record].constructor;
  if (constructor) return constructor.index;
  // Constructions come last. With 10 functions and 3 nested bodies, record 4 without a constructor
  // is item 17.
  return state.context.functions.size() + state.context.nestedBodies.size() + record.index;
}

void addConstructionEdge(CallGraphState& state, int32_t item, Id<Declaration> record,
                         SourceLocation location) {
  if (record) addDependencyEdge(state, item, constructionItem(state, record), location);
}

void addDispatchEdge(CallGraphState& state, int32_t item, Id<Function> function,
                     SourceLocation location) {
  // The cache of implementations also tells whether the dispatchers were entered, so they are
  // added once per function. Asking for the implementations of a function before its first call is
  // scanned would fill the cache and leave its dispatchers out.
  if (!state.implementations.contains(function)) {
    for (Id<Function> method : interfaceImplementations(state, function)) {
      state.items[size_t(method.index)].dispatchers.push_back(function);
    }
  }
  // Three calls of a function with four implementations thus cost three edges and four dispatcher
  // entries instead of twelve edges.
  addDependencyEdge(state, item, function.index, location);
}

void addCallEdges(CallGraphState& state, int32_t item, Id<SyntaxNode> node,
                  SourceLocation location) {
  const NodeInfo& info = state.context.nodeInfo[node];
  switch (info.resolution) {
    case NodeResolution::FunctionCall:
      addDependencyEdge(state, item, info.function.index, location);
      // The edge above is kept as well: it is still needed when sealing follows the calls.
      if (state.context.parallelObjectCalls.contains(node)) {
        markItem(state, item, location, "a call of a parallel object");
      }
      return;
    case NodeResolution::InterfaceCall:
      return addDispatchEdge(state, item, info.function, location);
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
      // This call can make an object, so it gets the same edge as a constructor call.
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
  // An explicit stack takes the place of recursion. Empty ids may be pushed, since they are
  // skipped when taken off.
  std::vector<Id<SyntaxNode>> pending{root};
  while (!pending.empty()) {
    Id<SyntaxNode> id = pending.back();
    pending.pop_back();
    if (!id) continue;
    const SyntaxNode& node = context.tree.nodes[id];
    // In this switch `break` goes on to the call edges and children of the node, while `continue`
    // leaves both out.
    switch (node.kind) {
      // The blocks of these two are items of their own.
      case NodeKind::StartBlockStmt: continue;
      // The expression that names the event is evaluated here, so it alone is scanned as part of
      // this item.
      case NodeKind::OnStmt: pending.push_back(node.childA); continue;
      case NodeKind::StartCallStmt: {
        // The started call waits for itself; its arguments are evaluated here.
        if (!node.childA || nodeKind(context, node.childA) != NodeKind::CallExpr) break;
        // For a started call `a.f().g(h())`, both `a.f()` and `h()` are scanned here, but `g` gets
        // no edge, so its waits do not reach this item.
        Id<SyntaxNode> callee = nodeChildA(context, node.childA);
        if (nodeKind(context, callee) == NodeKind::MemberExpr) {
          pending.push_back(nodeChildA(context, callee));
        }
        std::span<const Id<SyntaxNode>> arguments = childList(context.tree, node.childA);
        pending.insert(pending.end(), arguments.begin(), arguments.end());
        continue;
      }
      // Just noted for now: whether the loop waits depends on the target and on who calls the
      // item, which `markLoops` decides.
      case NodeKind::ParallelLoopExpr: state.items[size_t(item)].hasLoop = true; break;
      case NodeKind::PauseStmt: markItem(state, item, node.location, "pause"); break;
      case NodeKind::ParallelExpr:
        if (node.childA && nodeResolution(context, node.childA) == NodeResolution::FunctionCall) {
          markItem(state, item, node.location, "a parallel call");
        }
        break;
      case NodeKind::AugmentedAssignStmt:  // the operator can be a function of the record
        addDependencyEdge(state, item, context.nodeInfo[id].function.index, node.location);
        break;
      case NodeKind::EmitStmt:
        if (!node.childA) break;
        // The edge goes to the function of the event. Handlers name that function as their
        // dispatcher, so a handler that waits marks whoever emits the event.
        addDependencyEdge(state, item, context.nodeInfo[node.childA].function.index, node.location);
        break;
      default: break;
    }
    addCallEdges(state, item, id, node.location);
    addChildren(context.tree, node, pending);
  }
}

void findLibraryFunctions(CallGraphState& state) {
  const CompilationContext& context = state.context;
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    if (!function.owner) continue;
    const Declaration& owner = context.declarations[function.owner];
    // Records of the program itself stay out, even if they share a name with one of the library.
    if (!isBuiltinModule(context, owner.module)) continue;
    Text name(joinTexts(owner.name, '.', function.name));
    state.libraryFunctions[name] = id;
    if (name == suspendingFunction || owner.name == waitingServicesName) {
      markItem(state, id.index, function.location, "a wait of the library");
    }
  }
}

void scanBodies(CallGraphState& state) {
  const CompilationContext& context = state.context;
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    // The mark of the earlier build must be read here, before `writeMarks` sets `maySuspend` anew.
    // Marking the item carries the old result through.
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
    if (!isRecordKind(declarationKindOf(context, record))) continue;
    // If the record has a constructor, this is the constructor's item, so the field defaults add
    // their edges to those from its body.
    int32_t item = constructionItem(state, record);
    for (Id<Member> member : context.declarations[record].members) {
      scanItemBody(state, item, context.members[member].node);
    }
  }
  for (Id<NestedBody> id : context.nestedBodies.ids()) {
    const NestedBody& body = context.nestedBodies[id];
    int32_t item = itemOf(state, id);
    // No edge leads to a nested body, so a mark leaves it through its dispatcher alone. A body
    // without an event keeps its wait to itself, and the code that starts it is not marked.
    if (body.event) state.items[size_t(item)].dispatchers.push_back(body.event);
    scanItemBody(state, item, nodeChildB(context, body.node));
  }
}

// An edge turned round, kept in the list of the item that is called.
struct CallOfItem {
  int32_t caller = -1;
  int32_t position = 0;  // among the caller's targets
  SourceLocation location{};
};

/// Marks the callers of marked items, the nearest first.
void propagate(CallGraphState& state) {
  std::vector<std::vector<CallOfItem>> calls(state.items.size());
  std::vector<int32_t> queue;
  for (size_t i = 0; i < state.items.size(); i++) {
    int32_t position = 0;
    // Edges are stored with the caller; turning them round once lets each marked item find its
    // callers directly.
    for (auto [target, location] : state.items[i].targets) {
      calls[size_t(target)].push_back({int32_t(i), position++, location});
    }
    if (state.items[i].isMarked) queue.push_back(int32_t(i));
  }
  // Working through the queue in order goes breadth first, so `source` leads along a shortest
  // chain to an item that waits itself. The loop runs by index because the queue grows meanwhile.
  for (size_t next = 0; next < queue.size(); next++) {
    // An item enters the queue once, so its list of callers can be moved out.
    std::vector<CallOfItem> found = std::move(calls[size_t(queue[next])]);
    for (Id<Function> dispatcher : state.items[size_t(queue[next])].dispatchers) {
      // All who call it are marked now; the next that answers it finds nobody.
      std::vector<CallOfItem> others = std::move(calls[size_t(dispatcher.index)]);
      found.insert(found.end(), others.begin(), others.end());
    }
    // Lists from several dispatchers are mixed here. Sorting makes the outcome independent of
    // their order and lets the first call in each caller win: with calls at positions 0 and 2,
    // position 0 gives the location.
    std::sort(found.begin(), found.end(), [](const CallOfItem& a, const CallOfItem& b) {
      return std::pair(a.caller, a.position) < std::pair(b.caller, b.position);
    });
    for (const CallOfItem& call : found) {
      CallGraphItem& item = state.items[size_t(call.caller)];
      if (std::exchange(item.isMarked, true)) continue;
      // Names the item that really waits, even if the call went through an interface, whose own
      // function is not marked by this.
      item.source = queue[next];
      item.markLocation = call.location;
      queue.push_back(call.caller);
    }
  }
}

/// Whether a call of the function may wait, also when others answer the call.
bool isAffectedFunction(CallGraphState& state, Id<Function> id) {
  if (state.items[size_t(id.index)].isMarked) return true;
  const Function& function = state.context.functions[id];
  if (!function.owner) return false;
  // Accepts the negative index of a service that was not found.
  auto isMarked = [&](int32_t item) { return item >= 0 && state.items[size_t(item)].isMarked; };
  switch (declarationKindOf(state.context, function.owner)) {
    case DeclarationKind::Interface:
    case DeclarationKind::Callback:
      // An implementation that waits marks the callers of the interface function but not that
      // function itself, so its answers are looked up here.
      for (Id<Function> method : interfaceImplementations(state, id)) {
        if (isMarked(method.index)) return true;
      }
      return false;
    case DeclarationKind::ForeignBlock:
      // Calls of foreign functions mark the caller or lead to the library, so the item of the
      // foreign function tells nothing about it.
      if (isAwaitingHostFunction(state.context, id)) return true;
      return state.context.declarations[function.owner].options.tag == runtimeTag &&
             isMarked(findRuntimeService(state, id).index);
    default: break;
  }
  // For an event the answers are its handlers; one that may wait is enough.
  for (Id<NestedBody> handler : function.handlers) {
    if (isMarked(itemOf(state, handler))) return true;
  }
  return false;
}

void writeMarks(CallGraphState& state) {
  CompilationContext& context = state.context;
  for (Id<Function> function : context.functions.ids()) {
    // Written for all functions, false as well as true, so this can run again after more items
    // were marked.
    context.functions[function].maySuspend = isAffectedFunction(state, function);
  }
  for (Id<NestedBody> body : context.nestedBodies.ids()) {
    context.nestedBodies[body].maySuspend = state.items[size_t(itemOf(state, body))].isMarked;
  }
  for (Id<Declaration> record : context.declarations.ids()) {
    if (!isRecordKind(declarationKindOf(context, record))) continue;
    // With a constructor this is the constructor's mark, otherwise that of the field defaults.
    context.declarations[record].maySuspendWhenMade =
        state.items[size_t(constructionItem(state, record))].isMarked;
  }
}

/// Seals the functions that must not wait and all that they may call.
void sealItems(CallGraphState& state) {
  std::vector<int32_t> work;
  auto seal = [&](int32_t item) {
    // An item joins the work list just when it is first sealed, which ends the walk on recursive
    // calls.
    if (!std::exchange(state.items[size_t(item)].isSealed, true)) work.push_back(item);
  };
  for (Id<Function> function : findUnwaitingFunctions(state)) seal(function.index);
  while (!work.empty()) {
    int32_t item = work.back();
    work.pop_back();
    // Follows calls from caller to callee, the opposite way to `propagate`.
    for (const auto& [target, location] : state.items[size_t(item)].targets) seal(target);
    // Nested bodies and constructions have no implementations or handlers to follow.
    if (item >= state.context.functions.size()) continue;
    const Function& function = state.context.functions[{item}];
    if (!function.owner) continue;
    DeclarationKind kind = declarationKindOf(state.context, function.owner);
    if (kind == DeclarationKind::Interface || kind == DeclarationKind::Callback) {
      // Call edges stop at the interface function, so its implementations have to be sealed here
      // explicitly. Otherwise a loop in one of them could still be marked as waiting.
      for (Id<Function> method : interfaceImplementations(state, {item})) seal(method.index);
    }
    for (Id<NestedBody> handler : function.handlers) seal(itemOf(state, handler));
  }
}

/// On the web a parallel loop waits for its workers, and so do the callers of its function. Where
/// that must not be, the loop runs at once instead.
void markLoops(CallGraphState& state) {
  // Sealing has to come before the loops are marked. If a function that must not wait calls one
  // with a loop, both are sealed and the loop leaves no mark; a loop that no such function reaches
  // is marked, and so are its callers.
  sealItems(state);
  for (size_t i = 0; i < state.items.size(); i++) {
    if (state.items[i].hasLoop && !state.items[i].isSealed) {
      markItem(state, int32_t(i), {}, "a parallel loop");
    }
  }
  // Starts again from all marked items, old and new. Edges are unchanged, and callers marked in
  // the first round keep their source and location.
  propagate(state);
  writeMarks(state);
}

}  // namespace

bool isAwaitingHostFunction(const CompilationContext& context, Id<Function> id) {
  // The function must have an owner, because its declaration is looked up without a test. The text
  // is read just for functions of a host block.
  const Function& function = context.functions[id];
  return context.declarations[function.owner].options.tag == hostTag &&
         readScriptText(function.externalName).waits;
}

const std::vector<Id<Function>>& interfaceImplementations(CallGraphState& state,
                                                          Id<Function> function) {
  // An empty result is cached too, so a function that nothing implements is also searched once.
  if (const std::vector<Id<Function>>* known = state.implementations.find(function)) return *known;
  const CompilationContext& context = state.context;
  std::vector<Id<Function>> found;
  if (const std::vector<Id<Declaration>>* records =
          state.implementors.find(context.functions[function].owner)) {
    for (Id<Declaration> record : *records) {
      // Implementations are matched by name within the records that implement the owner; a record
      // without such a method is left out.
      Id<Function> method = findMethodByName(context, record, context.functions[function].name);
      if (method) found.push_back(method);
    }
  }
  state.implementations.add(function, std::move(found));
  return *state.implementations.find(function);
}

void checkWaiting(CompilationContext& context) {
  CallGraphState state(context);
  state.implementors = findImplementors(context);
  // Each declaration gets a slot, even if it is no record or has a constructor. Some stay unused,
  // but an item's index remains a plain sum.
  state.items.resize(size_t(context.functions.size()) + size_t(context.nestedBodies.size()) +
                     size_t(context.declarations.size()));
  findLibraryFunctions(state);
  scanBodies(state);
  propagate(state);
  writeMarks(state);
  reportForbiddenWaits(state);
  // Comes after the report, so the waits of loops are not part of it, and is skipped once there
  // are errors.
  if (context.target.usesWorkers && context.diagnostics.errorCount == 0) markLoops(state);
}

}  // namespace rung
