/*
 * Turns the marks of the call graph into errors about functions that wait where they must not, and
 * lists the functions that must not wait. Items of the graph are plain numbers that cover
 * functions, nested bodies and record constructions, and a function's own index is its item
 * number. An error is followed by the chain of calls that leads to the wait, read from the item
 * rows, so the rows must be filled in before reportForbiddenWaits runs. Both public functions
 * choose host entries through visitHostEntries, but with different exemptions.
 */
#include <algorithm>

#include "analysis/call_graph.h"
#include "frontend/contextual_words.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"

namespace rung {
namespace {

constexpr int maximumHelpLines = 12;

// Item numbers run through the functions first, then the nested bodies, then the declarations.
// With 10 functions and 3 nested bodies, item 11 is nested body 1, and item 15 is declaration 2
// (15 - 10 - 3).
std::string callGraphItemName(const CallGraphState& state, int32_t item) {
  const CompilationContext& context = state.context;
  if (item < context.functions.size()) return qualifiedFunctionName(context, {item});
  item -= context.functions.size();
  if (item >= context.nestedBodies.size()) {
    Id<Declaration> record{item - context.nestedBodies.size()};
    return "the construction of " + qualifiedName(context, record);
  }
  const NestedBody& body = context.nestedBodies[{item}];
  std::string function = qualifiedFunctionName(context, body.function);
  if (!body.isHandler()) return "the start block in " + function;
  return joinTexts("the handler of ", context.functions[body.event].name, " in ", function);
}

// Only a function can belong to the library here; a nested body, a construction or a function
// without an owner gives false.
bool isLibraryItem(const CallGraphState& state, int32_t item) {
  if (item >= state.context.functions.size()) return false;
  Id<Declaration> owner = state.context.functions[{item}].owner;
  return owner && isBuiltinModule(state.context, state.context.declarations[owner].module);
}

/// Follows the calls from an item to what waits.
void addUseChainNotes(CallGraphState& state, Id<Diagnostic> error, int32_t item) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  // A chain takes one line for each call and one for the wait, so with 12 or more calls the help
  // ends before it names the wait itself.
  for (int line = 0; line < maximumHelpLines; line++) {
    const CallGraphItem& row = state.items[size_t(item)];
    std::string place = fileLineText(state.context.diagnostics, row.markLocation);
    // A negative source ends the chain: this item waits by itself, and its row gives the reason
    // instead of a callee.
    if (row.source < 0) {
      addHelp(diagnostics, error,
              joinTexts(callGraphItemName(state, item), " waits at ", place, ": ", row.reason));
      return;
    }
    // Calls inside the library are not spelled out: the step into it says that the callee waits,
    // and the chain ends there.
    bool isLibrary = isLibraryItem(state, row.source);
    addHelp(
        diagnostics, error,
        joinTexts(callGraphItemName(state, item), " calls ", callGraphItemName(state, row.source),
                  " at ", place, isLibrary ? ", which waits" : ""));
    if (isLibrary) return;
    item = row.source;
  }
}

Id<Diagnostic> reportFunctionUse(CallGraphState& state, Id<Function> function,
                                 std::string message) {
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error =
      reportError(diagnostics, state.context.functions[function].location, std::move(message));
  // The function index can be passed as an item because functions come first in the numbering.
  addUseChainNotes(state, error, function.index);
  addNote(diagnostics, error,
          "other tasks would run while its caller is in the middle of something");
  return error;
}

/// Whether the record may be reported: its text is here and it is none of the library.
bool isReportable(const CallGraphState& state, Id<Function> function) {
  // The null test comes first, so that a method lookup that found nothing does not index the rows.
  return function && state.items[size_t(function.index)].isMarked &&
         !state.context.functions[function].mayLackBody;
}

void reportMarkedFunction(CallGraphState& state, Id<Function> function) {
  if (!isReportable(state, function)) return;
  Id<Diagnostic> error =
      reportFunctionUse(state, function,
                        joinTexts(qualifiedFunctionName(state.context, function),
                                  " is called by the host page and must not wait"));
  addNote(state.context.diagnostics, error,
          "put what waits into a 'start:' block, which runs as a task of its own");
}

void checkParallelLoops(CallGraphState& state) {
  const CompilationContext& context = state.context;
  for (Id<SyntaxNode> loop : context.parallelLoops) {
    Id<SyntaxNode> call = nodeChildB(context, loop);
    Id<Function> function = context.nodeInfo[call].function;
    if (!function || !context.functions[function].maySuspend) continue;
    Id<Diagnostic> error =
        reportError(context.diagnostics, nodeLocation(context, call),
                    joinTexts("a parallel loop cannot call ",
                              qualifiedFunctionName(context, function), ", which may wait"));
    // The error rests on maySuspend alone; the chain to the wait is added only if the item is
    // marked too.
    if (state.items[size_t(function.index)].isMarked) {
      addUseChainNotes(state, error, function.index);
    }
    addNote(context.diagnostics, error, "the calls of a parallel loop run to their end");
  }
}

/// Whether the library calls the function of a record of the program by itself.
bool isSpecialFunction(const CompilationContext& context, Id<Function> id) {
  const Function& function = context.functions[id];
  if (!function.owner) return false;
  const Declaration& owner = context.declarations[function.owner];
  return isRecordKind(owner.kind) && !isCoreModule(context, owner.module) &&
         (function.name == destructorName || function.name == toTextName ||
          function.name == equalsName || function.name == lessThanName);
}

void checkSpecialFunctions(CallGraphState& state) {
  for (Id<Function> id : state.context.functions.ids()) {
    if (!isReportable(state, id) || !isSpecialFunction(state.context, id)) continue;
    reportFunctionUse(state, id, joinTexts(state.context.functions[id].name, " must not wait"));
  }
}

/// Whether the page expects a result of the callback.
bool givesResult(const CompilationContext& context, Id<Declaration> callback) {
  const Declaration& declaration = context.declarations[callback];
  // callbackFunction has precedence; without it the first function of the declaration stands for
  // the callback. With neither, or with no result type, the page expects nothing.
  Id<Function> called = declaration.callbackFunction;
  if (!called && !declaration.functions.empty()) called = declaration.functions.front();
  Id<Type> result = called ? context.functions[called].resultType : Id<Type>{};
  return result && context.types[result].kind != TypeKind::Nothing;
}

/// A callback of a block with a function that waits may wait, too, when the page expects no result:
/// it runs as a task.
bool mayWait(const CallGraphState& state, Id<Declaration> callback) {
  const CompilationContext& context = state.context;
  Id<Declaration> block = context.declarations[callback].parent;
  return block && !givesResult(context, callback) &&
         std::ranges::any_of(context.declarations[block].functions, [&](Id<Function> function) {
           return isAwaitingHostFunction(context, function);
         });
}

/// The same goes for parallel loops in a callback that is a listener: whoever takes it keeps it, so
/// nobody counts on what it has done when it returns.
bool mayWaitForLoop(const CallGraphState& state, Id<Declaration> callback) {
  const CompilationContext& context = state.context;
  Id<Declaration> block = context.declarations[callback].parent;
  // This exempts whatever mayWait exempts, and more, so findUnwaitingFunctions can list fewer host
  // entries than reportForbiddenWaits checks.
  if (mayWait(state, callback)) return true;
  if (!block || givesResult(context, callback)) return false;
  auto takes = [&](Id<Parameter> parameter) {
    return context.types[context.parameters[parameter].type].declaration == callback;
  };
  // Each function of the block must either keep its callbacks or not take this one. If one
  // function takes it without keeping it, its caller may count on what the callback has done by
  // the time it returns, and the exemption fails.
  return std::ranges::all_of(context.declarations[block].functions, [&](Id<Function> id) {
    const Function& function = context.functions[id];
    return function.keepsCallbacks || std::ranges::none_of(function.parameters, takes);
  });
}

/// Calls `visit` for each function that the host page calls and does not wait for.
template <typename Visit>
void visitHostEntries(CallGraphState& state,
                      bool (*isExempt)(const CallGraphState&, Id<Declaration>), Visit visit) {
  const CompilationContext& context = state.context;
  for (Id<Declaration> id : context.declarations.ids()) {
    const Declaration& declaration = context.declarations[id];
    switch (declaration.kind) {
      case DeclarationKind::Callback:
        if (!declaration.callbackInterface || isExempt(state, id)) break;
        for (Id<Function> function :
             interfaceImplementations(state, declaration.callbackFunction)) {
          visit(function);
        }
        break;
      case DeclarationKind::PublicBlock:
        for (Id<Function> function : declaration.functions) visit(function);
        break;
      case DeclarationKind::Record:
      case DeclarationKind::ReferenceRecord:
        // A record can have several callback interfaces, and an exempt one does not excuse the
        // others, so each is judged by itself.
        for (Id<Declaration> interface : declaration.interfaces) {
          if (declarationKindOf(context, interface) != DeclarationKind::Callback ||
              isExempt(state, interface)) {
            continue;
          }
          // The lookup may find no such method, so `visit` must accept a null function; both
          // visitors below test for it.
          visit(findMethodByName(context, id, bindingFunctionName));
        }
        break;
      default: break;
    }
  }
}

}  // namespace

void reportForbiddenWaits(CallGraphState& state) {
  checkParallelLoops(state);
  checkSpecialFunctions(state);
  // Host entries are checked for the web platform only; the two checks above do not depend on the
  // platform.
  if (state.context.target.platform == Platform::Web) {
    visitHostEntries(state, mayWait,
                     [&](Id<Function> function) { reportMarkedFunction(state, function); });
  }
}

std::vector<Id<Function>> findUnwaitingFunctions(CallGraphState& state) {
  const CompilationContext& context = state.context;
  // Neither marks nor the platform matter here: the list holds functions that must not wait,
  // whether they do or not. It may hold a function twice, for example when two parallel loops call
  // it.
  std::vector<Id<Function>> found;
  auto add = [&](Id<Function> function) {
    if (function) found.push_back(function);
  };
  for (Id<SyntaxNode> loop : context.parallelLoops) {
    add(context.nodeInfo[nodeChildB(context, loop)].function);
  }
  for (Id<Function> id : context.functions.ids()) {
    if (isSpecialFunction(context, id)) add(id);
  }
  visitHostEntries(state, mayWaitForLoop, add);
  return found;
}

}  // namespace rung
