/*
 * Turns finished flow summaries into errors and into facts stored in the program. The summaries
 * say whether a function has an effect and through which parameter; the site maps say where it
 * first came from, and the help lines follow them one call at a time. Task loops are checked
 * first, then pending calls, then shared cells, and an error is raised at the place of use, not
 * where the effect is made. Besides errors, nodes that reach foreign code are collected in
 * `externalCalls`, and a loop that leaves its elements alone gets its write marks cleared. The
 * summaries of every function must be complete before this runs, since they are read here and not
 * computed.
 */
#include "ir/flow_reports.h"

#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Each chain below stops after this many steps, so a deep call path cannot flood one error, and
// the walk ends whatever the site maps contain.
constexpr int maximumHelpLines = 12;

// Takes the name from the program's table, so the function must be a real one. The chains test
// `callee` before they ask for its name.
Text nameOf(const FlowState& state, Id<IrFunction> function) {
  return state.program.functions[function].name;
}

// Writes one step of a chain. `end` continues the sentence, as in "f calls g at <place>, which may
// do anything". The site must have a callee.
void addCallLine(FlowState& state, Id<Diagnostic> error, Id<IrFunction> function,
                 const FlowSite& site, std::string_view end = {}) {
  addHelp(state.context.diagnostics, error,
          joinTexts(nameOf(state, function), " calls ", nameOf(state, site.callee), " at ",
                    fileLineText(state.context.diagnostics, site.location), end));
}

/// pool.get(...) is a change of the pool, and its function has no name.
bool makesObjectInPool(const FlowState& state, Id<IrFunction> function) {
  // The locals begin with the parameters, so `locals[0]` is the first parameter only when there is
  // at least one.
  const IrFunction& row = state.program.functions[function];
  return row.parameterCount > 0 && typeKindOf(state.context, row.locals[0].type) == TypeKind::Pool;
}

/// Follows a modification through the calls down to where it is made, or to the library.
void addModificationChain(FlowState& state, Id<Diagnostic> error, Id<IrFunction> function,
                          int bit) {
  // Chains end at built-in modules: the line that names the library function is the last, and its
  // inner calls are not shown.
  auto isLibrary = [&](Id<IrFunction> id) {
    return isBuiltinModule(state.context, state.program.functions[id].module);
  };
  for (int line = 0; line < maximumHelpLines && !isLibrary(function); line++) {
    // Sites are kept per function and bit, so both move on together. Bit 2 * i stands for
    // parameter i itself and 2 * i + 1 for what it leads to: with a `calleeBit` of 3 the search
    // goes on with what the callee's second parameter leads to.
    const FlowSite* site = state.modificationSites.find(std::pair{function, bit});
    // Without a site there is nothing more to tell; the error keeps the lines it already has.
    if (site == nullptr) return;
    if (site->declared) {
      addHelp(
          state.context.diagnostics, error,
          joinTexts("the foreign function ", state.program.declaredFunctions[site->declared].name,
                    " may change it at ", fileLineText(state.context.diagnostics, site->location)));
      return;
    }
    // No callee means that the function makes the change itself. A pool's function is treated the
    // same way, since it has no name to print in a further line.
    if (!site->callee || makesObjectInPool(state, site->callee)) {
      addHelp(state.context.diagnostics, error,
              joinTexts(nameOf(state, function), " changes it at ",
                        fileLineText(state.context.diagnostics, site->location)));
      return;
    }
    // An opaque callee has no bit to follow, so its line closes the chain.
    if (site->calleeBit == opaqueCalleeBit) {
      return addCallLine(state, error, function, *site, ", which may do anything");
    }
    addCallLine(state, error, function, *site, isLibrary(site->callee) ? ", which changes it" : "");
    // For a library callee the loop condition ends the walk right after this step.
    function = site->callee;
    bit = site->calleeBit;
  }
}

// The effect belongs to the whole function, not to a parameter, so the function alone is the key.
// A site without a callee is the foreign call itself and names the declared function.
void addExternalCallChain(FlowState& state, Id<Diagnostic> error, Id<IrFunction> function) {
  for (int line = 0; line < maximumHelpLines; line++) {
    const FlowSite* site = state.externalCallSites.find(function);
    if (site == nullptr) return;
    if (!site->callee) {
      addHelp(state.context.diagnostics, error,
              joinTexts(nameOf(state, function), " calls the foreign function ",
                        state.program.declaredFunctions[site->declared].name, " at ",
                        fileLineText(state.context.diagnostics, site->location)));
      return;
    }
    addCallLine(state, error, function, *site);
    function = site->callee;
  }
}

// Serves the effects whose cause is a plain place in a function, such as emitting an event or
// starting a task. `effect` stands directly behind the function's name and so begins with a space.
void addFlagChain(FlowState& state, Id<Diagnostic> error, Id<IrFunction> function,
                  const Map<Id<IrFunction>, FlowSite>& sites, std::string_view effect) {
  for (int line = 0; line < maximumHelpLines; line++) {
    const FlowSite* site = sites.find(function);
    if (site == nullptr) return;
    if (!site->callee) {
      addHelp(state.context.diagnostics, error,
              joinTexts(nameOf(state, function), effect, " at ",
                        fileLineText(state.context.diagnostics, site->location)));
      return;
    }
    addCallLine(state, error, function, *site);
    function = site->callee;
  }
}

/// Why an element of the type cannot be changed by several threads.
std::string describeUntrackedType(const FlowState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Map: return typeName(state.context, type) + " is shared by all who have it";
    // An array or a nullable value is no obstacle by itself; the reason lies in the type inside
    // it.
    case TypeKind::Array:
    case TypeKind::Nullable: return describeUntrackedType(state, row.first);
    case TypeKind::Struct:
      for (Id<Member> id : state.context.declarations[row.declaration].members) {
        const Member& member = state.context.members[id];
        // This is the same test that refused the whole type in `checkElement`, so the first field
        // that fails it is one that explains the refusal. Nested records give a nested text: "its
        // field 'a' holds its field 'b' holds ...".
        if (!member.type || isTransferableType(state.context, member.type, true, false)) continue;
        return joinTexts("its field '", member.name, "' holds ",
                         describeUntrackedType(state, member.type));
      }
      // No single field explains it, so the type's own name has to do.
      return typeName(state.context, type);
    case TypeKind::Reference: return "a reference to an object that others may have, too";
    default: return typeName(state.context, type);
  }
}

/// What the parallel loop of a call works on.
struct LoopReport {
  const TaskLoop& loop;
  Id<SyntaxNode> call;
  Id<Function> function;  // that the call names
  Id<IrFunction> target;
  SourceLocation location;
  bool hasErrors = false;
};

// Errors about the loop's call go through here, because `hasErrors` later decides whether the
// write marks may be cleared.
Id<Diagnostic> reportLoopError(FlowState& state, LoopReport& report, std::string message) {
  report.hasErrors = true;
  return reportError(state.context.diagnostics, report.location, std::move(message));
}

// Position 0 is the receiver, so the declared parameters are shifted by one: with parameters a and
// b, position 2 gives "parameter 'b'" and position 3, which has no declared parameter, "argument
// 3".
std::string parameterText(const FlowState& state, const LoopReport& report, size_t position) {
  if (position == 0) return "the object that it is called on";
  const std::vector<Id<Parameter>>& parameters =
      state.context.functions[report.function].parameters;
  if (position > parameters.size()) return joinTexts("argument ", position);
  return joinTexts("parameter '", state.context.parameters[parameters[position - 1]].name, "'");
}

// Finds the list or array node under what the loop is written over and takes the first type
// argument of its type. The wrappers have to be peeled off from the outside: an indexed source
// lies two nodes deep, and a division into chunks or groups another two.
Id<Type> elementType(const FlowState& state, const TaskLoop& loop) {
  Id<SyntaxNode> source = nodeChildA(state.context, loop.node);
  if (hasNodeFact(state.context.nodeInfo[loop.node], NodeFact::IndexedSource)) {
    source = nodeChildA(state.context, nodeChildA(state.context, source));
  }
  ParallelSource kind = loop.source;
  if (kind == ParallelSource::Chunks || kind == ParallelSource::Groups) {
    source = nodeChildA(state.context, nodeChildA(state.context, source));
  }
  return state.context.types[nodeType(state.context, source)].first;
}

/// An element that the call may change.
void checkElement(FlowState& state, LoopReport& report, size_t position, int bit) {
  const FlowSummary& summary = state.summaries[report.target];
  Text name = nameOf(state, report.target);
  ParallelSource source = report.loop.source;
  // A change of the element itself and a change of something that it leads to count alike here.
  bool isModified = (summary.modified & (identityBit(position) | reachBit(position))) != 0;
  if (isModified) {
    // Arrays are refused whatever their elements are. For a list it depends on whether the
    // element's type can be handed to another thread without sharing anything.
    if (source == ParallelSource::Array) {
      Id<Diagnostic> error = reportLoopError(
          state, report, joinTexts(name, " changes the elements of an array in a parallel loop"));
      addModificationChain(state, error, report.target, bit);
      addNote(state.context.diagnostics, error, "only the elements of a list may be changed so");
    } else if (Id<Type> type = elementType(state, report.loop);
               !isTransferableType(state.context, type, true, false)) {
      Id<Diagnostic> error = reportLoopError(
          state, report,
          joinTexts("elements of type ", typeName(state.context, type),
                    " cannot be changed in a parallel loop: ", describeUntrackedType(state, type)));
      addModificationChain(state, error, report.target, bit);
      addNote(state.context.diagnostics, error,
              "several calls may then change the same value at once");
    }
  }
  // The remaining rules concern calls that get a part of the list instead of a single element.
  if (source != ParallelSource::Chunks && source != ParallelSource::Groups) return;
  // Only the identity bit is asked for: resizing the part itself is refused, while a list inside
  // one of the elements may still grow.
  if ((summary.structureChanged & identityBit(position)) != 0) {
    Id<Diagnostic> error =
        reportLoopError(state, report,
                        joinTexts(name, " adds elements to its part of the list or removes them: ",
                                  parameterText(state, report, position)));
    addNote(state.context.diagnostics, error, "a part keeps its length; elements may change");
  }
  // A part that the function keeps would outlive the call that it was made for.
  if ((summary.escaped & identityBit(position)) != 0) {
    Id<Diagnostic> error = reportLoopError(
        state, report,
        joinTexts(name, " keeps its part of the list: ", parameterText(state, report, position)));
    addNote(state.context.diagnostics, error, "the part ends with the call; store a copy");
  }
}

void checkArguments(FlowState& state, LoopReport& report) {
  const FlowSummary& summary = state.summaries[report.target];
  for (size_t i = 0; i < report.loop.arguments.size(); i++) {
    TaskArgument argument = report.loop.arguments[i];
    // A loan to foreign code counts as a change only for a value that all calls share. When each
    // call has its own, what C writes there disturbs nobody.
    OriginMask changed = summary.modified | (argument == TaskArgument::Shared ? summary.lent : 0);
    bool isShallow = (changed & identityBit(i)) != 0;
    bool isDeep = (changed & reachBit(i)) != 0;
    // The chain needs a single bit, and the direct change is preferred. For i = 1 that is bit 2
    // when the object itself changes and bit 3 when only something behind it does.
    int bit = int(isShallow ? 2 * i : 2 * i + 1);
    // Elements are what a loop may change, so they have rules of their own and must not fall
    // through to the refusal below.
    if (argument == TaskArgument::Element) {
      checkElement(state, report, i, bit);
      continue;
    }
    if (!isShallow && !isDeep) continue;
    // Of the other kinds of argument, only shared values and elements passed by value are refused
    // when changed.
    if (argument != TaskArgument::Shared && argument != TaskArgument::ElementValue) continue;
    bool isElement = argument == TaskArgument::ElementValue;
    Id<Diagnostic> error =
        reportLoopError(state, report,
                        joinTexts(nameOf(state, report.target), " changes ",
                                  isElement ? std::string("an element that it gets as an argument")
                                            : parameterText(state, report, i)));
    addModificationChain(state, error, report.target, bit);
    addNote(
        state.context.diagnostics, error,
        !isElement
            ? "all calls of a parallel loop share this value; what they return comes back as a list"
        : isValueRecordType(state.context, elementType(state, report.loop))
            ? "call a function of the element itself: x.change()"
            : "return a changed copy: the loop gives a list of the results");
  }
}

// Errs on the side of a change: an opaque function counts as one that writes, which keeps the
// write marks. An argument that is not the element has no influence.
bool mayChangeElements(const FlowSummary& summary, const TaskLoop& loop) {
  if (summary.isOpaque) return true;
  for (size_t i = 0; i < loop.arguments.size(); i++) {
    if (loop.arguments[i] == TaskArgument::Element &&
        (summary.modified & (identityBit(i) | reachBit(i))) != 0) {
      return true;
    }
  }
  return false;
}

/// The function of the call that has the effect: the called one, or one that makes or ends the
/// object that it is called on.
Id<IrFunction> functionWith(const FlowState& state, const LoopReport& report,
                            bool FlowSummary::*effect, const Map<Id<IrFunction>, FlowSite>& sites) {
  if (state.summaries[report.target].*effect) return report.target;
  // With no site for the worker, or one without a callee, this gives none, and the caller's `if`
  // skips the finding.
  return sites.valueOr(report.loop.worker, {}).callee;
}

// The effects are independent of each other, so one call can get an error for each. The chain
// starts at the function that `functionWith` found, which need not be the one that the loop names.
void checkFlags(FlowState& state, LoopReport& report) {
  if (Id<IrFunction> function =
          functionWith(state, report, &FlowSummary::emitsEvent, state.emitSites)) {
    Id<Diagnostic> error = reportLoopError(
        state, report, joinTexts(nameOf(state, function), " emits an event in a parallel loop"));
    addFlagChain(state, error, function, state.emitSites, " emits an event");
    addNote(state.context.diagnostics, error, "its handler could change what other calls use");
  }
  if (Id<IrFunction> function = functionWith(state, report, &FlowSummary::callsUnmarkedExternal,
                                             state.externalCallSites)) {
    Id<Diagnostic> error = reportLoopError(
        state, report,
        joinTexts(nameOf(state, function), " calls foreign code in a parallel loop"));
    addExternalCallChain(state, error, function);
    addNote(state.context.diagnostics, error,
            "mark the foreign block with thread_safe=true when its functions allow it");
  }
  if (Id<IrFunction> function =
          functionWith(state, report, &FlowSummary::startsTask, state.taskStartSites)) {
    Id<Diagnostic> error = reportLoopError(
        state, report, joinTexts(nameOf(state, function), " starts a task in a parallel loop"));
    addFlagChain(state, error, function, state.taskStartSites, " starts a task");
    addNote(state.context.diagnostics, error, "tasks belong to the thread that starts them");
  }
}

/// `&x` of a loop variable may only go to a parameter that is read.
void checkElementAddresses(FlowState& state, const LoopReport& report) {
  const NodeInfo& loop = state.context.nodeInfo[report.loop.node];
  int position = 0;
  for (Id<Parameter> id : state.context.functions[report.function].parameters) {
    // The argument is looked up with the number before the increment, and the bits below use the
    // one after it. The first declared parameter is argument 0 here, but position 1 in the
    // summary, behind the receiver.
    Id<SyntaxNode> argument = argumentForParameter(state.context, report.call, position++);
    if (!argument) continue;
    const SyntaxNode& syntax = state.context.tree.nodes[argument];
    if (syntax.kind != NodeKind::UnaryExpr || syntax.operation != TokenKind::Ampersand) continue;
    const SyntaxNode& variable = state.context.tree.nodes[syntax.childA];
    // Addresses of other variables are none of this check's business; a loop can have two
    // variables of its own.
    Id<Local> local = state.context.nodeInfo[syntax.childA].local;
    if (variable.kind != NodeKind::NameExpr || !local ||
        (local != loop.local && local != loop.secondLocal)) {
      continue;
    }
    const Parameter& parameter = state.context.parameters[id];
    // Behind the receiver, the parameters have the numbers from 1.
    OriginMask changes = identityBit(size_t(position)) | reachBit(size_t(position));
    bool isChanged = (state.summaries[report.target].modified & changes) != 0;
    // Both are needed: the declaration must promise to read only, and the summary must show no
    // change either of the parameter or of what it leads to.
    if (parameter.isReadOnly && !isChanged) continue;
    Id<Diagnostic> error =
        reportError(state.context.diagnostics, syntax.location,
                    joinTexts("'&", variable.text, "' cannot be passed to ",
                              qualifiedFunctionName(state.context, report.function),
                              ", which does more than read '", parameter.name, "'"));
    addNote(state.context.diagnostics, error,
            "in a parallel loop a reference to an element may only be read");
  }
}

// `state` decides what is reported and `lasting` whether the loop may be told that its elements
// stay unchanged. An early return or an error leaves the marks as they are, which is the cautious
// answer.
void reportFlowFindings(FlowState& state, const FlowState& lasting, const TaskLoop& loop) {
  Id<SyntaxNode> call = nodeChildB(state.context, loop.node);
  LoopReport report{.loop = loop,
                    .call = call,
                    .function = state.context.nodeInfo[call].function,
                    .target = {state.program.nodes[loop.call].target},
                    .location = nodeLocation(state.context, call)};
  // Nothing is known about the parameters of an opaque function, so the other checks would have
  // nothing to judge. One error stands for all of them.
  if (state.summaries[report.target].isOpaque) {
    Id<Diagnostic> error =
        reportLoopError(state, report,
                        joinTexts("it is not known what ", nameOf(state, report.target),
                                  " changes; a parallel loop cannot call it"));
    addNote(state.context.diagnostics, error,
            joinTexts("functions with more than ", maximumFlowParameters,
                      " parameters, or without a body, are not followed"));
    return;
  }
  checkArguments(state, report);
  checkFlags(state, report);
  checkElementAddresses(state, report);
  if (report.hasErrors || mayChangeElements(lasting.summaries[report.target], loop)) return;
  // Zero tells the marked operation that the elements are not written. That must hold by the
  // `lasting` summaries, too, not just by those used for the errors.
  for (Id<IrNode> mark : loop.writeMarks) state.program.nodes[mark].integer = 0;
}

/// Calls that run on other threads.
void reportStartedCallFindings(FlowState& state) {
  // The declarations with at least one method that reaches foreign code. One such method is enough
  // to mark each parallel construction of that declaration.
  Set<Id<Declaration>> receivers;
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const IrFunction& function = state.program.functions[id];
    if (!state.summaries[id].callsExternal || !function.hasReceiver) continue;
    const Type* type = &state.context.types[function.locals.at(0).type];
    // A receiver may be passed by address; its declaration is then found on the type that the
    // address points to.
    if (type->kind == TypeKind::Address) type = &state.context.types[type->first];
    if (type->declaration) receivers.add(type->declaration);
  }
  auto targetOf = [&](const PendingCall& call) {
    return Id<IrFunction>{state.program.nodes[call.node].target};
  };
  for (const PendingCall& call : state.program.pendingCalls) {
    if (call.kind == PendingCallKind::ParallelCall &&
        state.summaries[targetOf(call)].callsExternal) {
      state.program.externalCalls.add(call.node);
    }
  }
  for (const ParallelConstruction& construction : state.program.parallelConstructions) {
    if (receivers.contains(construction.declaration)) {
      state.program.externalCalls.add(construction.node);
    }
  }
  // Marking above concerns `callsExternal`, which includes foreign blocks declared thread-safe.
  // Errors arise only from `callsUnmarkedExternal`, and for parallel objects as well as for calls.
  for (const PendingCall& call : state.program.pendingCalls) {
    Id<IrFunction> target = targetOf(call);
    if (!state.summaries[target].callsUnmarkedExternal) continue;
    Id<Diagnostic> error =
        reportError(state.context.diagnostics, state.program.nodes[call.node].location,
                    joinTexts(call.kind == PendingCallKind::ParallelCall ? "a parallel call"
                                                                         : "a parallel object",
                              " cannot run ", nameOf(state, target), ", which calls foreign code"));
    addExternalCallChain(state, error, target);
    addNote(state.context.diagnostics, error,
            "mark the foreign block with thread_safe=true when its functions allow it");
  }
}

/// Functions with a finding of their own, and those that call them. What such a function stores or
/// changes shows in its callers again.
Set<Id<IrFunction>> findFaultyFunctions(const FlowState& state) {
  Set<Id<IrFunction>> faulty;
  // Repeats until a pass adds nothing, because an entry can come before the one it depends on. If
  // f's change goes through g, and g makes its change itself, a pass that meets f first adds only
  // g; the next one adds f.
  for (bool hasGrown = true; hasGrown;) {
    hasGrown = false;
    for (const auto& entry : state.sharedCellModifications) {
      const FlowSite& site = entry.value;
      if (!site.callee || faulty.contains(site.callee)) hasGrown |= faulty.add(site.function);
    }
  }
  return faulty;
}

/// What comes out of shared cells must stay as it is, and where it is.
void reportSharedCellFindings(FlowState& state) {
  Set<Id<IrFunction>> faulty = findFaultyFunctions(state);
  Set<uint64_t> reported;  // functions that run as tasks, too, have two bodies
  for (const auto& entry : state.sharedCellModifications) {
    const FlowSite& site = entry.value;
    // The callee has a finding of its own, so reporting the call as well would repeat the same
    // cause once per caller.
    if (site.callee && faulty.contains(site.callee)) continue;
    if (!reported.add(site.location.bits)) continue;
    // A node that both changes and keeps the value gets one error with both in its text.
    bool isStored = state.sharedCellStores.contains(entry.key);
    Id<Diagnostic> error = reportError(state.context.diagnostics, site.location,
                                       joinTexts("this changes the value in a shared cell",
                                                 isStored ? " or keeps a part of it" : ""));
    if (site.callee && site.calleeBit == opaqueCalleeBit) {
      addHelp(state.context.diagnostics, error,
              joinTexts(nameOf(state, site.callee), " may do anything"));
    } else if (site.callee) {
      // The error already stands at the call, so the chain begins with the callee.
      addModificationChain(state, error, site.callee, site.calleeBit);
    }
    addNote(state.context.diagnostics, error,
            "all threads read it; copy the value out with *cell and use the copy");
  }
  for (Id<IrNode> node : state.sharedCellStores) {
    SourceLocation location = state.program.nodes[node].location;
    // A node with a modification was dealt with in the first loop, also when it was left out
    // there. `reported` spans both loops, so one place gets one error.
    if (state.sharedCellModifications.contains(node) || !reported.add(location.bits)) continue;
    Id<Diagnostic> error = reportError(state.context.diagnostics, location,
                                       "this keeps a part of the value in a shared cell");
    addNote(state.context.diagnostics, error, "copy the value out with *cell");
  }
}

}  // namespace

void reportFlowEffects(FlowState& state, const FlowState& lasting) {
  for (const TaskLoop& loop : state.program.taskLoops) {
    // A loop without a call has nothing whose summary could be held against it.
    if (!loop.call) continue;
    reportFlowFindings(state, lasting, loop);
    // The worker is asked, not the function that the loop names: foreign code may also be reached
    // through what the worker calls around it.
    if (state.summaries[loop.worker].callsExternal) state.program.externalCalls.add(loop.call);
  }
  reportStartedCallFindings(state);
  reportSharedCellFindings(state);
}

}  // namespace rung
