/*
 * Drives the optimization of a whole module. `runLirOptimizer` marks what is known of library
 * functions, drops what cannot be reached, orders the rest callees first and optimizes one
 * function after the other, so that a caller meets callees whose facts are up to date. Passes over
 * the whole module follow, since they need finished bodies. All steps share one `LirOptimizer`,
 * with its facts for each function and a current function that has to be set before a pass works
 * on a body. `promoteLocals` is a much shorter way through that forwards values kept in memory and
 * cleans up after that.
 */
#include <algorithm>

#include "lir/runtime_functions.h"
#include "liropt/module_passes.h"
#include "liropt/optimized_functions.h"
#include "liropt/passes.h"
#include "support/side_column.h"

namespace rung {
namespace {

/// How often a function that calls itself gets its own body in place of these calls: where several
/// of them stand, each round doubles the copies.
int recursiveRounds(LirOptimizer& optimizer) {
  // One own call at cost 24 gives 5 rounds, at cost 25 only 2. With two own calls it is 2 rounds
  // and 1, as the code grows faster there.
  constexpr int64_t smallCost = 24;
  bool isSmall = optimizer.facts[optimizer.function].cost <= smallCost;
  if (countOwnCalls(optimizer) > 1) return isSmall ? 2 : 1;
  return isSmall ? 5 : 2;
}

// The mark `makesObject` lets `findWrites` answer with `countTypes` alone, without a look at the
// body.
constexpr RuntimeFunction makingFunctions[] = {
    RuntimeFunction::ListNew, RuntimeFunction::ListNewSized, RuntimeFunction::ObjectAlloc};

/// Functions of the library that have no effect but their result. What some of them keep in memory
/// is their own.
constexpr RuntimeFunction pureFunctions[] = {
    RuntimeFunction::FloatPow,         RuntimeFunction::MathSin,
    RuntimeFunction::MathCos,          RuntimeFunction::MathTan,
    RuntimeFunction::MathExp,          RuntimeFunction::MathLog,
    RuntimeFunction::MathAtan2,        RuntimeFunction::StringFindChar,
    RuntimeFunction::MapFindWord,      RuntimeFunction::MapFindText,
    RuntimeFunction::MapFindPair,      RuntimeFunction::MapFindWords,
    RuntimeFunction::StringPartEquals, RuntimeFunction::StringByteOffset,
};

/// Functions of the library that change the entries of a map, and nothing else.
constexpr RuntimeFunction mapChanges[] = {
    RuntimeFunction::MapEntryWord, RuntimeFunction::MapEntryText, RuntimeFunction::MapPlaceWord,
    RuntimeFunction::MapPlaceText, RuntimeFunction::MapRenewWord, RuntimeFunction::MapRenewText,
    RuntimeFunction::MapAddWord,   RuntimeFunction::MapAddText,   RuntimeFunction::MapRemoveWord,
    RuntimeFunction::MapTakeOut,
};

/// Functions of the library that give the entry of a key, the later ones a new one if need be.
constexpr RuntimeFunction entryFunctions[] = {
    RuntimeFunction::MapFindWord,  RuntimeFunction::MapFindText,  RuntimeFunction::MapEntryWord,
    RuntimeFunction::MapEntryText, RuntimeFunction::MapPlaceWord, RuntimeFunction::MapPlaceText,
    RuntimeFunction::MapRenewWord, RuntimeFunction::MapRenewText, RuntimeFunction::MapAddWord,
    RuntimeFunction::MapAddText,
};

// Fills `facts` for library functions and keeps their ids in `known`. It has to run before the
// other steps read either, and after `facts` has grown to the number of functions, since it writes
// there by id.
void findLibraryFunctions(LirOptimizer& optimizer) {
  auto find = [&](RuntimeFunction function) {
    return findLibraryFunction(optimizer.module, function);
  };
  // The pointer to a member lets one loop set different flags. Flags add up when a function stands
  // in several tables: `MapFindWord` becomes pure and gives an entry, `MapEntryWord` changes a map
  // and gives an entry.
  auto mark = [&](std::span<const RuntimeFunction> functions, bool FunctionFacts::*fact) {
    for (RuntimeFunction function : functions) {
      if (Id<LirFunction> found = find(function)) optimizer.facts[found].*fact = true;
    }
  };
  mark(endingFunctions, &FunctionFacts::noReturn);
  mark(makingFunctions, &FunctionFacts::makesObject);
  mark(pureFunctions, &FunctionFacts::isPure);
  mark(mapChanges, &FunctionFacts::changesMap);
  mark(entryFunctions, &FunctionFacts::givesEntry);
  constexpr std::pair<RuntimeFunction, int8_t> pushes[] = {{RuntimeFunction::ListPush1, 1},
                                                           {RuntimeFunction::ListPush4, 4},
                                                           {RuntimeFunction::ListPush8, 8}};
  for (auto [push, size] : pushes) {
    if (Id<LirFunction> function = find(push)) optimizer.facts[function].pushedBytes = size;
  }
  // A function that the module does not have leaves an empty id here, so test a field before you
  // use it, as `copyLast` does.
  optimizer.known = {.stringAppend = find(RuntimeFunction::StringAppend),
                     .stringAppendChar = find(RuntimeFunction::StringAppendChar),
                     .stringAppendInt = find(RuntimeFunction::StringAppendInt),
                     .stringAppendUint = find(RuntimeFunction::StringAppendUint),
                     .numberLetters = find(RuntimeFunction::NumberLetters),
                     .stringInsert = find(RuntimeFunction::StringInsert),
                     .stringInsertChar = find(RuntimeFunction::StringInsertChar),
                     .stringPutInFront = find(RuntimeFunction::StringPutInFront),
                     .stringPutBehind = find(RuntimeFunction::StringPutBehind),
                     .stringFromInt = find(RuntimeFunction::StringFromInt),
                     .stringFromUint = find(RuntimeFunction::StringFromUint),
                     .release = find(RuntimeFunction::Release),
                     .stringAt = find(RuntimeFunction::StringAt),
                     .stringFindChar = find(RuntimeFunction::StringFindChar),
                     .stringEquals = find(RuntimeFunction::StringEquals),
                     .stringStartsWith = find(RuntimeFunction::StringStartsWith),
                     .stringEndsWith = find(RuntimeFunction::StringEndsWith),
                     .stringPartEquals = find(RuntimeFunction::StringPartEquals),
                     .stringContainsChar = find(RuntimeFunction::StringContainsChar),
                     .listNew = find(RuntimeFunction::ListNew),
                     .listReserve = find(RuntimeFunction::ListReserve),
                     .listGrow = find(RuntimeFunction::ListGrow),
                     .flattenRows = find(RuntimeFunction::ListFlattenRows),
                     .memoryFree = find(RuntimeFunction::MemoryFree),
                     .loopChunk = find(RuntimeFunction::LoopChunk),
                     .sine = find(RuntimeFunction::MathSin),
                     .cosine = find(RuntimeFunction::MathCos),
                     .sinePair = find(RuntimeFunction::MathSinePair),
                     .mapFindWord = find(RuntimeFunction::MapFindWord),
                     .mapFindText = find(RuntimeFunction::MapFindText),
                     .mapFindPair = find(RuntimeFunction::MapFindPair),
                     .mapFindWords = find(RuntimeFunction::MapFindWords),
                     .fail = find(RuntimeFunction::Fail),
                     .unpackData = find(RuntimeFunction::UnpackData)};
}

/// Callees come before their callers, except in circles.
std::vector<Id<LirFunction>> functionsBottomUp(const LirOptimizer& optimizer) {
  // A function whose callees are being walked; `next` is the index of the callee to enter next.
  // Keeping these on a vector instead of recursing means that long chains of calls cannot use up
  // the native stack.
  struct Visit {
    Id<LirFunction> function{};
    std::vector<Id<LirFunction>> callees;
    size_t next = 0;
  };
  const LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, bool> visited(module.functions.size(), false);
  std::vector<Id<LirFunction>> order;
  std::vector<Visit> stack;
  auto enter = [&](Id<LirFunction> function) {
    // The mark is set on entering, not on leaving, which ends circles. If A and B call each other
    // and A is entered first, B finds A visited and is finished first: the order is B, A.
    if (std::exchange(visited[function], true)) return;
    Visit visit{.function = function};
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      if (Id<LirFunction> callee = calleeFunction(optimizer, node)) visit.callees.push_back(callee);
    });
    stack.push_back(std::move(visit));
  };
  // Each function serves as a root, so those that nobody calls get into the order too, and each
  // one exactly once.
  for (Id<LirFunction> root : module.functions.ids()) {
    enter(root);
    while (!stack.empty()) {
      Visit& visit = stack.back();
      if (visit.next < visit.callees.size()) {
        // `enter` may push to the stack and move its entries, which leaves `visit` dangling. That
        // is why `next` is counted up before the call and `visit` is not used after it.
        enter(visit.callees[visit.next++]);
      } else {
        order.push_back(visit.function);
        stack.pop_back();
      }
    }
  }
  return order;
}

// A slot of the function is gone when it returns, so writes to it do not matter to callers. An
// address whose base is anything but a slot counts as outside.
bool writesOutside(const LirOptimizer& optimizer, Id<LirNode> address) {
  return nodeAt(optimizer, splitAddress(optimizer, address).base).kind != LirOpKind::StackSlot;
}

// The address written to is operand `b` of a store but operand `a` of a copy or fill. Kinds that
// are not listed count as free of effects, so a new kind that writes needs a case here.
bool hasSideEffect(const LirOptimizer& optimizer, Id<LirNode> id) {
  const LirNode& node = nodeAt(optimizer, id);
  switch (node.kind) {
    case LirOpKind::Store: return writesOutside(optimizer, node.b);
    case LirOpKind::Copy:
    case LirOpKind::Fill: return writesOutside(optimizer, node.a);
    case LirOpKind::Call: {
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      // A callee that cannot be determined counts as having effects. For the others the answer
      // depends on facts that `learnFacts` may still improve, one more reason to handle callees
      // first.
      return !callee || !optimizer.facts[callee].isPure;
    }
    case LirOpKind::CallIndirect: return true;
    case LirOpKind::Intrinsic: return intrinsicEffect(node) != LirIntrinsicEffect::None;
    default: return false;
  }
}

/// What the function itself writes, and those that it calls. Its own calls add nothing to that, and
/// nobody reads what it leaves when the program ends.
MemoryWrites findWrites(LirOptimizer& optimizer) {
  // Who gets a new object knows no other address of its memory.
  if (optimizer.facts[optimizer.function].makesObject)
    return {.isUnknown = false, .types = countTypes};
  MemoryWrites all{.isUnknown = false};
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    if (terminatorOf(optimizer, block, LirOpKind::Unreachable)) continue;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      Id<LirFunction> callee = calleeFunction(optimizer, id);
      // What stands behind such a call in the block never runs, and the writes of the callee
      // itself are left out as well.
      if (callee && optimizer.facts[callee].noReturn) break;
      if (node.kind == LirOpKind::Store) {
        // Stores are handled here and not through `hasSideEffect`, because their types come from
        // the node itself. One marked store is enough to make the whole result unknown.
        if (!writesOutside(optimizer, node.b)) continue;
        all.isUnknown |= isMarked(node);
        all.types |= writtenTypes(node);
      } else if ((!callee || callee != optimizer.function) && hasSideEffect(optimizer, id)) {
        MemoryWrites writes = writesOf(optimizer, id);
        all.isUnknown |= writes.isUnknown;
        all.types |= writes.types;
      }
    }
  }
  return all;
}

/// Finds what all functions write. One by one, those that call each other in circles would have to
/// take the worst of each other.
void findAllWrites(LirOptimizer& optimizer, std::span<const Id<LirFunction>> bottomUp) {
  const LowIrModule& module = optimizer.module;
  SideColumn<LirFunction, std::vector<Id<LirFunction>>> callers(module.functions.size(), {});
  SideColumn<LirFunction, bool> isListed(module.functions.size(), false);
  std::vector<Id<LirFunction>> work;  // the last one comes next
  // The list is filled from the back so that the first function of `bottomUp` is taken first. The
  // order leaf, middle, top gives the list top, middle, leaf, and callers then mostly find settled
  // callees.
  for (size_t i = bottomUp.size(); i-- > 0;) {
    Id<LirFunction> function = bottomUp[i];
    // Without a body there is nothing to look at, so these keep the facts they have. Starting them
    // at "writes nothing" would never be corrected.
    if (module.functions[function].blocks.empty()) continue;
    optimizer.facts[function].writes = {.isUnknown = false};  // until something speaks against it
    isListed[function] = true;
    work.push_back(function);
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> node) {
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      // Comparing with the last entry is enough to keep out duplicates, since all calls in one
      // function are visited in a row.
      if (callee && (callers[callee].empty() || callers[callee].back() != function)) {
        callers[callee].push_back(function);
      }
    });
  }
  while (!work.empty()) {
    // `findWrites` looks at the current function, so this has to be set first.
    optimizer.function = work.back();
    work.pop_back();
    // Cleared before the callers are listed again, so that a function which calls itself, being
    // one of its own callers, can get another look after a change.
    isListed[optimizer.function] = false;
    MemoryWrites& known = optimizer.facts[optimizer.function].writes;
    MemoryWrites found = findWrites(optimizer);
    // Stores the new result and compares it with the old one. Callers are looked at again only
    // after a change, so the loop ends once all results agree with each other.
    if (std::exchange(known, found) == found) continue;
    for (Id<LirFunction> caller : callers[optimizer.function]) {
      if (!std::exchange(isListed[caller], true)) work.push_back(caller);
    }
  }
}

// Has to be repeated whenever the body has changed. Writes, flag and cost are replaced, while
// `isPure` and `noReturn` are only ever added to, so that earlier marks survive.
void learnFacts(LirOptimizer& optimizer) {
  FunctionFacts& facts = optimizer.facts[optimizer.function];
  facts.writes = findWrites(optimizer);
  bool isPure = true;
  forEachNode(optimizer, [&](Id<LirNode> node) { isPure &= !hasSideEffect(optimizer, node); });
  facts.isPure |= isPure;
  facts.returnsFlag = returnsFlag(optimizer);
  facts.cost = estimateFunctionCost(optimizer, optimizer.function);
  const std::vector<Id<LirBlock>>& blocks = currentBlocks(optimizer);
  // A function that loops forever counts as well, as none of its blocks returns. An empty list of
  // blocks would also pass this test, so do not call this for functions without a body.
  facts.noReturn |= std::none_of(blocks.begin(), blocks.end(), [&](Id<LirBlock> block) {
    return terminatorOf(optimizer, block, LirOpKind::Return);
  });
}

/// Calls that cannot lead to a failure need no position.
void dropNeedlessLocations(LirOptimizer& optimizer) {
  // Inlining and the other passes have changed the calls since the first time, so `isOpaque` is
  // found anew before it decides. Calls whose callee is unknown keep their position.
  markOpaqueCallers(optimizer);
  LowIrModule& module = optimizer.module;
  for (const LirFunction& function : module.functions) {
    lirForEachNode(module, function, [&](Id<LirNode> node) {
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      if (callee && !optimizer.facts[callee].isOpaque) module.nodes[node].location = {};
    });
  }
}

void makeSwitches(LirOptimizer& optimizer) {
  for (Id<LirFunction> function : optimizer.module.functions.ids()) {
    if (optimizer.module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    // Only a function that got a switch has its edges split and its blocks laid out again.
    if (!runPass(optimizer, "convertCompareChainsToSwitch", convertCompareChainsToSwitch)) continue;
    splitEdgesIntoPhiBlocks(optimizer);
    layoutBlocks(optimizer);
  }
}

/// See `isCopiedLast`.
void copyLast(LirOptimizer& optimizer) {
  // Another round of inlining and passes takes time, so it is left out when the module has none of
  // these functions.
  const KnownFunctions& known = optimizer.known;
  if (!known.mapFindWord && !known.mapFindPair && !known.stringStartsWith &&
      !known.stringEndsWith && !known.stringAppendInt && !known.stringAppendUint) {
    return;
  }
  // The flag may be set for this one pass only. The optimizer is shared, so leaving it on would
  // change how later functions are inlined.
  optimizer.copiesLast = true;
  bool changed = runPass(optimizer, "inlineCalls", inlineCalls);
  optimizer.copiesLast = false;
  if (changed) runFunctionPasses(optimizer);
}

void optimizeFunction(LirOptimizer& optimizer) {
  gatherAllLetters(optimizer);
  runPass(optimizer, "inlineCalls", inlineCalls);
  // The body may now hold the stores of inlined callees, so the result of `findAllWrites` is
  // renewed before the passes run.
  optimizer.facts[optimizer.function].writes = findWrites(optimizer);
  runFunctionPasses(optimizer);
  bool changed = runPass(optimizer, "searchKnownLetters", searchKnownLetters);
  // Because of `|=`, this pass runs even if the one before it changed something, and one cleanup
  // serves both.
  changed |= runPass(optimizer, "compareShortTexts", compareShortTexts);
  if (changed) runFunctionPasses(optimizer);
  copyLast(optimizer);
  learnFacts(optimizer);
  // The body is saved once, after the passes and before the first round. Each round inserts this
  // copy and not the grown function: with a single own call, five rounds add at most five copies,
  // where inserting the grown function would double it each time.
  std::vector<Id<LirBlock>> body = copyRecursiveBody(optimizer);
  // The number is settled before the copies raise the cost. It needs the cost that `learnFacts`
  // has just found.
  int rounds = body.empty() ? 0 : recursiveRounds(optimizer);
  for (int round = 0; round < rounds; round++) {
    runPass(optimizer, "inlineRecursiveCalls",
            [&body](LirOptimizer& state) { return inlineRecursiveCalls(state, body); });
    runFunctionPasses(optimizer);
    learnFacts(optimizer);
  }
}

}  // namespace

void runLirOptimizer(LowIrModule& module, const LirOptimizerOptions& options, CodeCache* cache) {
  // A function restored from the cache would skip the very passes that are to be verified.
  if (options.verifyPasses) cache = nullptr;
  LirOptimizer optimizer{module, options};
  optimizer.facts.growTo(module.functions.size(), {});
  growNodeTables(optimizer);
  findLibraryFunctions(optimizer);
  const KnownFunctions& known = optimizer.known;
  // Passes may add calls to these although nobody calls them yet. Without this list, the removals
  // below would take them away too early.
  for (Id<LirFunction> function :
       {known.listReserve, known.flattenRows, known.memoryFree, known.sinePair,
        findLibraryFunction(module, RuntimeFunction::ObjectTake), known.stringPutInFront,
        known.stringPutBehind, known.stringAppendChar, known.numberLetters}) {
    if (function) optimizer.calledLater.add(function);
  }
  removeUnreachableFunctions(optimizer);
  emptyIdleFunctions(optimizer);
  // Emptied functions no longer call anyone, so others may have become unreachable.
  removeUnreachableFunctions(optimizer);
  // Comes before the circles and the order are found, since both follow calls whose callee is
  // known.
  makeDispatchedCallsDirect(optimizer);
  markCircles(optimizer);
  std::vector<Id<LirFunction>> bottomUp = functionsBottomUp(optimizer);
  findParameterFacts(optimizer, bottomUp);
  findAllWrites(optimizer, bottomUp);
  markOpaqueCallers(optimizer);
  countCallSites(optimizer);
  findRecursionStarts(optimizer);
  markRareFunctions(optimizer);
  std::optional<OptimizedFunctions> kept;
  if (cache != nullptr) kept.emplace(optimizer, *cache);
  for (Id<LirFunction> function : bottomUp) {
    if (module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    if (cache != nullptr) cache->optimized.all++;
    if (kept && restoreOptimizedFunction(*kept)) {
      cache->optimized.found++;
    } else {
      optimizeFunction(optimizer);
      if (kept) storeOptimizedFunction(*kept);
    }
    // Needed here too, because a restored function has not gone through `optimizeFunction`.
    // Callers that come later rely on these facts.
    learnFacts(optimizer);
    if (kept) finishOptimizedFunction(*kept);
  }
  removeUnusedParameters(optimizer);
  // Functions can become equal once their unused parameters are gone, and merging may leave some
  // without callers, which the next step removes.
  mergeEqualFunctions(optimizer);
  removeUnreachableFunctions(optimizer);
  findParameterFacts(optimizer, bottomUp);  // more can be seen now
  if (options.rotateLoops) separatePlainTexts(optimizer);
  for (Id<LirFunction> function : module.functions.ids()) {
    if (module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    runPass(optimizer, "joinSlots", [](LirOptimizer& state) { return joinSlots(state, false); });
    runPass(optimizer, "dropOverwrittenFills", dropOverwrittenFills);
  }
  shareRecordsWithCallers(optimizer);
  dropNeedlessLocations(optimizer);
  SideColumn<LirFunction, bool> isFrequent = findFrequentFunctions(optimizer);
  for (Id<LirFunction> function : module.functions.ids()) {
    // Without `rotateLoops`, no function gets to `finishFunction`.
    if (!options.rotateLoops || module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    bool isFast = isFrequent[function] && !module.functions[function].isRare;
    finishFunction(optimizer, isFast ? TextReads::All : TextReads::InLoops);
  }
  leaveNewObjectsUnfilled(optimizer);
  // No more calls will be added, so library functions that were kept but remained unused can go
  // now.
  optimizer.calledLater = {};
  removeUnreachableFunctions(optimizer);
  if (options.makeSwitches) makeSwitches(optimizer);
}

void promoteLocals(LowIrModule& module) {
  LirOptimizer optimizer{module, {}};
  // Library functions are not looked up here, so `known` stays empty and the passes below must do
  // without those facts.
  optimizer.facts.growTo(module.functions.size(), {});
  growNodeTables(optimizer);
  countCallSites(optimizer);
  markRareFunctions(optimizer);
  for (Id<LirFunction> function : module.functions.ids()) {
    if (module.functions[function].blocks.empty()) continue;
    setCurrentFunction(optimizer, function);
    buildBlockGraph(optimizer);
    removeUnreachableBlocks(optimizer);
    // The rest only cleans up after a change. Uses are first pointed to the new values, which
    // leaves the old nodes without users, so that `removeDeadNodes` can take them out.
    if (!forwardMemoryValues(optimizer)) continue;
    applyReplacements(optimizer);
    removeDeadNodes(optimizer);
    splitEdgesIntoPhiBlocks(optimizer);
  }
}

}  // namespace rung
