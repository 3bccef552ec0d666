/*
 * Decides in which order the passes run over the current function and what is tidied up after
 * each. Every pass goes through `runPass`, which counts it, applies its replacements or
 * simplifies, and may verify the result. `runFunctionPasses` does the general work,
 * `finishFunction` the later shortening and the work on loops, and `gatherAllLetters` prepares and
 * rewrites loops that add letters to strings. Many passes only find something after another has
 * changed the code, so merging, hoisting and deciding branches come back again and again, mostly
 * under the condition that the pass before them changed something.
 */
#include <algorithm>

#include "liropt/appending_loops.h"
#include "platform/platform.h"

namespace rung {
namespace {

// Upper bounds for groups of passes that repeat while they still change something. They limit the
// time, so a group may stop before nothing is left to do.
constexpr int maximumSlotRounds = 2;
constexpr int maximumHoistRounds = 6;
constexpr int maximumUnrollRounds = 4;
constexpr size_t maximumFinishedBlocks = 4096;

/// Ends blocks behind calls that never return.
void cutAfterNoReturnCalls(LirOptimizer& optimizer) {
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
    // The last node is left out, as nothing stands behind it that could be cut.
    for (size_t i = 0; i + 1 < nodes.size(); i++) {
      Id<LirFunction> callee = calleeFunction(optimizer, nodes[i]);
      if (!callee || !optimizer.facts[callee].noReturn) continue;
      // This block has been cut already; stopping here keeps a second run from reporting a change.
      if (nodeAt(optimizer, nodes[i + 1]).kind == LirOpKind::Unreachable) break;
      // The targets are read from the last node, so this has to come before `resize` drops it.
      // Otherwise their phis would keep an input from a block that no longer leads to them.
      for (Id<LirBlock> target : lirSuccessors(optimizer.module, nodeAt(optimizer, nodes.back()))) {
        dropPhiIncoming(optimizer, target, block);
      }
      // From load, call, add, jump with the call at place 1, the first two nodes stay and
      // Unreachable follows. The block thus still has a node that ends it.
      nodes.resize(i + 1);
      nodes.push_back(lirAppendNode(optimizer.module, LirOpKind::Unreachable, LirValueType::None));
      changed = true;
      break;
    }
  }
  // Edges have gone, so the graph no longer fits the blocks.
  if (changed) buildBlockGraph(optimizer);
}

/// Runs a pass that can make values equal.
bool runAndMerge(LirOptimizer& optimizer, std::string_view name, bool (&pass)(LirOptimizer&),
                 AfterPass after = AfterPass::Nothing) {
  // Merging is skipped when the pass changed nothing. The result tells only of the pass, not of
  // the merging.
  if (!runPass(optimizer, name, pass, after)) return false;
  mergeEqualValues(optimizer);
  return true;
}

/// Reads and chooses once what is the same again.
bool mergeReadValues(LirOptimizer& optimizer) {
  constexpr AfterPass simplify = AfterPass::Simplify;
  bool changed = runAndMerge(optimizer, "mergeStoredValues", mergeStoredValues, simplify);
  // The call stands before `|| changed`, so that the second pass runs even if the first has
  // changed something.
  return runAndMerge(optimizer, "mergeEqualChoices", mergeEqualChoices, simplify) || changed;
}

/// Letters that are read more than once are read once: each way to read one takes many nodes.
bool shortenTextReads(LirOptimizer& optimizer, TextReads reads) {
  if (!readsTexts(optimizer)) return false;
  constexpr AfterPass simplify = AfterPass::Simplify;
  // `mergeEqualValues` does not simplify by itself. A second merge follows because simplifying can
  // make further values equal.
  bool changed = mergeEqualValues(optimizer);
  if (changed) {
    simplifyToFixpoint(optimizer);
    mergeEqualValues(optimizer);
  }
  changed |= mergeReadValues(optimizer);
  changed |= runPass(optimizer, "decideBranches", decideBranches, simplify);
  if (runPass(
          optimizer, "inlineTextReads",
          [reads](LirOptimizer& state) { return inlineTextReads(state, reads); }, simplify)) {
    changed = true;
    mergeEqualValues(optimizer);
    runPass(optimizer, "decideBranches", decideBranches, simplify);
    runPass(optimizer, "askForPlainTextsFirst", askForPlainTextsFirst, simplify);
  }
  return changed;
}

/// For loops whose copies leave more that is the same in each round.
void hoistFromCopies(LirOptimizer& optimizer) {
  for (int round = 0; round < 2; round++) {
    // Both rounds run whatever they find: simplifying after the second pass can give the next
    // round more to merge and to hoist.
    mergeEqualValues(optimizer);
    runPass(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
    runPass(optimizer, "hoistSteadyFailures", hoistSteadyFailures, AfterPass::Simplify);
  }
}

/// Whether the function makes calls that `gatherLetters` may take.
bool addsLetters(LirOptimizer& optimizer) {
  const KnownFunctions& known = optimizer.known;
  bool found = false;
  forEachNode(optimizer, [&](Id<LirNode> node) {
    Id<LirFunction> callee = calleeFunction(optimizer, node);
    if (!callee) return;
    // A call counts only if the function that can take its place is known in this module as well.
    found |= known.stringPutInFront &&
             (callee == known.stringInsert || callee == known.stringInsertChar);
    found |= known.stringPutBehind && callee == known.stringAppendChar;
  });
  return found;
}

bool appendsNumbers(LirOptimizer& optimizer) {
  bool found = false;
  forEachNode(optimizer, [&](Id<LirNode> node) { found |= appendsNumber(optimizer, node); });
  return found;
}

void turnSlotsIntoValues(LirOptimizer& optimizer) {
  for (int round = 0; round < maximumSlotRounds; round++) {
    // All three passes run in each round because `|=` does not stop early. A round without a
    // change ends the loop before the costlier tidying.
    bool changed = runPass(optimizer, "optimizeSlotMemory", optimizeSlotMemory);
    changed |= runPass(optimizer, "promoteStackSlots", promoteStackSlots);
    changed |= runPass(optimizer, "splitFieldsFromArrays", splitFieldsFromArrays);
    if (!changed) break;
    removeDeadNodes(optimizer);
    // Simplifying may turn computed places into fixed ones, which the second round can then use.
    simplifyToFixpoint(optimizer);
    runPass(optimizer, "readPackedParts", readPackedParts, AfterPass::Simplify);
  }
}

/// For functions that have loops.
void finishLoops(LirOptimizer& optimizer) {
  constexpr AfterPass simplify = AfterPass::Simplify;
  bypassEmptyBlocks(optimizer);
  // Hoisting follows only if a value was selected anew, since otherwise loops hold nothing new to
  // hoist.
  if (runAndMerge(optimizer, "selectSteadyValues", selectSteadyValues, simplify)) {
    runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
  }
  // Separating makes copies of loops, which then need rotating, merging and hoisting like the
  // loops before them.
  if (runPass(optimizer, "separatePlainLoops", separatePlainLoops, simplify)) {
    runPass(optimizer, "rotateLoops", rotateLoops, simplify);
    mergeEqualValues(optimizer);
    // What one round moves out can be what another value in the loop depends on, so one round may
    // not be enough.
    for (int round = 0; round < 3; round++) {
      runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
      runPass(optimizer, "hoistSteadyFailures", hoistSteadyFailures, simplify);
    }
    // What led out of the loop may have told already what is asked behind it.
    runPass(optimizer, "decideBranches", decideBranches, simplify);
    runPass(optimizer, "decidePhiTests", decidePhiTests, simplify);
    // The passes above may have changed blocks and edges, and bypassing empty blocks needs a graph
    // that fits them.
    buildBlockGraph(optimizer);
    bypassEmptyBlocks(optimizer);
  }
  if (runPass(optimizer, "separateDirections", separateDirections, simplify)) {
    runPass(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
    runPass(optimizer, "rotateLoops", rotateLoops, simplify);
    mergeEqualValues(optimizer);
    // What counts letters and what counts bytes is the same in plain texts.
    runPass(optimizer, "mergeEqualPhis", mergeEqualPhis, simplify);
  }
  if (runPass(optimizer, "flattenStateTables", flattenStateTables, simplify)) {
    mergeEqualValues(optimizer);
    runPass(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
  }
  if (runPass(optimizer, "tabulateRows", tabulateRows, simplify)) {
    hoistFromCopies(optimizer);
  }
  // An outer loop may follow when its body has become short.
  bool unrolled = false;
  for (int round = 0; round < maximumUnrollRounds; round++) {
    // Leaving at the first round without a change also skips the tidying. At most four rounds run,
    // each on the simplified result of the one before.
    if (!runPass(optimizer, "unrollShortLoops", unrollShortLoops, simplify)) break;
    mergeEqualValues(optimizer);
    runPass(optimizer, "applySignFacts", applySignFacts, simplify);
    runPass(optimizer, "decideBranches", decideBranches, simplify);
    unrolled = true;
  }
  if (unrolled) {
    // The copies find the elements of small arrays at fixed places.
    turnSlotsIntoValues(optimizer);
    runPass(optimizer, "dropOverwrittenFills", dropOverwrittenFills);
    hoistFromCopies(optimizer);
  }
  // Runs for every function that gets here, whether or not a loop was unrolled.
  runPass(optimizer, "joinSlots", [](LirOptimizer& state) { return joinSlots(state, true); });
  if (runPass(optimizer, "checkRangesBeforeLoops", checkRangesBeforeLoops, simplify)) {
    mergeEqualValues(optimizer);
    runPass(optimizer, "decideBranches", decideBranches);
    // `decideBranches` runs without simplifying here, so this step follows in any case, before the
    // sign facts are applied.
    simplifyToFixpoint(optimizer);
    // The copies say more plainly where a counter ends.
    runPass(optimizer, "applySignFacts", applySignFacts);
    runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
  }
  // Both passes run, and either of them is enough for branches to be turned into selects again.
  bool choosesAnew = runPass(optimizer, "joinStoresOfWays", joinStoresOfWays, simplify);
  choosesAnew |= runPass(optimizer, "keepWhatChoicesRead", keepWhatChoicesRead, simplify);
  if (choosesAnew) {
    runPass(optimizer, "convertBranchesToSelects", convertBranchesToSelects, simplify);
    mergeEqualValues(optimizer);
  }
  if (optimizer.options.groupsValues && runPass(optimizer, "pairColumns", pairColumns, simplify)) {
    hoistFromCopies(optimizer);
  }
  runPass(optimizer, "separateLongSearches", separateLongSearches, simplify);
  runPass(optimizer, "separateNextCounters", separateNextCounters);
  runPass(optimizer, "joinIndexTests", joinIndexTests, simplify);
  if (runPass(optimizer, "splitLoopAddresses", splitLoopAddresses, simplify)) {
    runPass(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
    mergeEqualValues(optimizer);
  }
  // The results are joined, so that merging runs once for both passes.
  bool carries = runPass(optimizer, "carryStoredValues", carryStoredValues, simplify);
  carries |= runPass(optimizer, "carryStoredWords", carryStoredWords, simplify);
  if (carries) {
    // Loops may have carried the same number before.
    mergeEqualValues(optimizer);
    runPass(optimizer, "mergeEqualPhis", mergeEqualPhis, simplify);
  }
}

bool groupAllValues(LirOptimizer& optimizer) {
  bool changed = false;
  // Each shape is a pass of its own, so it is counted and verified apart, and a later shape sees
  // what the earlier ones have left.
  for (const GroupShape& shape : groupShapes) {
    changed |= runPass(
        optimizer, "groupValues",
        [&shape](LirOptimizer& state) { return groupValues(state, shape); }, AfterPass::Simplify);
  }
  return changed;
}

void verifyPass(LirOptimizer& optimizer, std::string_view name) {
  const Text& function = optimizer.module.functions[optimizer.function].linkName;
  std::string pass = joinTexts("pass ", optimizer.passCount, ", ", name, " of ", function);
  // Names the last pass that may run before the check, so that the name is printed even if the
  // check then fails. With `lastPass` lowered step by step, this shows which pass brings a fault
  // in.
  if (optimizer.passCount == optimizer.options.lastPass)
    platform::writeError(joinTexts(pass, "\n"));
  std::string fault = verifyLowIrFunction(optimizer.module, optimizer.function, optimizer.places);
  if (!fault.empty()) failCheck(joinTexts(pass, ": ", fault).c_str());
}

}  // namespace

bool runPass(LirOptimizer& optimizer, std::string_view name,
             const std::function<bool(LirOptimizer&)>& pass, AfterPass after) {
  // The count rises even when the pass is skipped, so numbers stay the same for the passes up to
  // the limit. With a limit of 100, pass 100 runs and pass 101 returns false, as if it had found
  // nothing.
  if (++optimizer.passCount > optimizer.options.lastPass) return false;
  bool changed = pass(optimizer);
  // A pass has to return true if it has entered replacements, as neither branch runs otherwise and
  // they would be left unapplied.
  if (changed && after == AfterPass::Simplify) {
    simplifyToFixpoint(optimizer);
  } else if (changed) {
    applyReplacements(optimizer);
  }
  // Checks come after the tidying, and also after passes that changed nothing.
  if (optimizer.options.verifyPasses) verifyPass(optimizer, name);
  return changed;
}

// Numbering values can show that two loads read the same address, and dropping a load can make the
// values behind it equal, so both take turns. At most 1 + 3 * 2 = 7 passes run. Nothing is
// simplified here; that is left to the caller.
bool mergeEqualValues(LirOptimizer& optimizer) {
  constexpr int maximumRounds = 3;
  bool changed = runPass(optimizer, "numberValues", numberValues);
  for (int round = 0; round < maximumRounds; round++) {
    if (!runPass(optimizer, "removeRedundantLoads", removeRedundantLoads)) break;
    changed = true;
    if (!runPass(optimizer, "numberValues", numberValues)) break;
  }
  return changed;
}

// Returns early for functions with more than 4096 blocks; one with exactly 4096 is still handled.
// `changed` gathers whether any pass did something, which decides about the last part.
void finishFunction(LirOptimizer& optimizer, TextReads reads) {
  // Functions of this size hardly do their work in loops; it would take the most time for them.
  if (currentBlocks(optimizer).size() > maximumFinishedBlocks) return;
  constexpr AfterPass simplify = AfterPass::Simplify;
  bool changed = shortenTextReads(optimizer, reads);
  changed |= runPass(optimizer, "fillNewLists", fillNewLists, simplify);
  if (runPass(
          optimizer, "shortenAppends",
          [](LirOptimizer& state) { return shortenAppends(state, true); }, simplify)) {
    changed = true;
    // The lengths that follow each other are sums, which fold into one.
    if (mergeEqualValues(optimizer)) {
      simplifyToFixpoint(optimizer);
      runPass(optimizer, "numberValues", numberValues);
    }
    runAndMerge(optimizer, "separateQuietRounds", separateQuietRounds, simplify);
    runPass(optimizer, "rotateLoops", rotateLoops);
    runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
  }
  changed |= runPass(optimizer, "inlineSingleAppend", inlineSingleAppend, simplify);
  // Stands before `shareDivisions`, so that floored divisions are still in the form that is looked
  // for.
  changed |= runAndMerge(optimizer, "shortenFlooredDivisions", shortenFlooredDivisions, simplify);
  changed |= runPass(optimizer, "shareDivisions", shareDivisions);
  changed |= runPass(optimizer, "makeConstantData", makeConstantData);
  if (runPass(optimizer, "takeChoicesFromTables", takeChoicesFromTables, simplify)) {
    mergeEqualValues(optimizer);
    changed = true;
  }
  if (runPass(optimizer, "joinTestsOfLetters", joinTestsOfLetters, simplify)) {
    runPass(optimizer, "convertBranchesToSelects", convertBranchesToSelects, simplify);
    changed = true;
  }
  changed |= runPass(optimizer, "separateFirstReturn", separateFirstReturn, simplify);
  if (runPass(optimizer, "guardOwnCalls", guardOwnCalls, simplify)) {
    mergeEqualValues(optimizer);
    runPass(optimizer, "applySignFacts", applySignFacts, simplify);
    runPass(optimizer, "decideBranches", decideBranches, simplify);
    changed = true;
  }
  // The graph must fit the blocks before it is asked for edges that lead back. Dominators and
  // loops are only computed if there is such an edge.
  buildBlockGraph(optimizer);
  if (hasReturningEdge(optimizer.graph) &&
      !findLoops(optimizer, computeDominators(optimizer)).empty()) {
    finishLoops(optimizer);
    // Set without asking what `finishLoops` did, as it returns nothing. Every function with loops
    // therefore gets the last part.
    changed = true;
  }
  changed |= runPass(optimizer, "joinByteReads", joinByteReads, simplify);
  changed |= runPass(optimizer, "dropOverwrittenWords", dropOverwrittenWords);
  changed |= runPass(optimizer, "branchToPlainDivisions", branchToPlainDivisions);
  if (optimizer.options.groupsValues && groupAllValues(optimizer)) {
    mergeEqualValues(optimizer);
    runPass(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
    changed = true;
  }
  if (optimizer.options.rotateLoops)
    changed |= runPass(optimizer, "joinPassedFields", joinPassedFields, simplify);
  changed |= runPass(optimizer, "storeResultsEarly", storeResultsEarly, simplify);
  changed |= runPass(optimizer, "testExtremeIndexesFirst", testExtremeIndexesFirst, simplify);
  changed |= runPass(optimizer, "askForIndicesFirst", askForIndicesFirst);
  changed |= runPass(optimizer, "branchOnCompares", branchOnCompares, simplify);
  changed |= runPass(optimizer, "selectTruths", selectTruths, simplify);
  changed |= runPass(optimizer, "addLowestBits", addLowestBits, simplify);
  if (runPass(optimizer, "leadToKnownStates", leadToKnownStates, simplify)) {
    mergeEqualValues(optimizer);
    runPass(optimizer, "mergeEqualPhis", mergeEqualPhis, simplify);
    changed = true;
  }
  changed |= runPass(optimizer, "sinkValues", sinkValues);
  changed |= runPass(optimizer, "computeBehindFirstReturn", computeBehindFirstReturn);
  // Without a change the function keeps its blocks and their order, and none of the passes below
  // run.
  if (!changed) return;
  simplifyToFixpoint(optimizer);
  // Where it was done before, the first copy is left without users.
  if (runPass(optimizer, "separateNextCounters", separateNextCounters)) removeDeadNodes(optimizer);
  runPass(optimizer, "passKeptValues", passKeptValues, simplify);
  runPass(optimizer, "orderSums", orderSums);
  runPass(optimizer, "reloadForSearches", reloadForSearches);
  runPass(optimizer, "reloadInCrowdedBlocks", reloadInCrowdedBlocks);
  runPass(optimizer, "splitPlainTests", splitPlainTests);
  // Splitting edges can add blocks, so the layout comes last, when all blocks are there.
  splitEdgesIntoPhiBlocks(optimizer);
  layoutBlocks(optimizer);
}

void gatherAllLetters(LirOptimizer& optimizer) {
  constexpr int maximumLoops = 8;
  // The cheap tests come first: without such calls or without an edge that leads back, the
  // function stays as it is.
  if (!addsLetters(optimizer)) return;
  buildBlockGraph(optimizer);
  if (!hasReturningEdge(optimizer.graph)) return;
  cutAfterNoReturnCalls(optimizer);
  removeUnreachableBlocks(optimizer);
  simplifyToFixpoint(optimizer);
  // Strings kept in stack slots become values first, so that `gatherLetters` can follow them
  // through the loop.
  runPass(optimizer, "promoteStackSlots", promoteStackSlots);
  removeDeadNodes(optimizer);
  simplifyToFixpoint(optimizer);
  for (int i = 0; i < maximumLoops; i++) {
    // The pass is repeated until it finds nothing more, at most eight times.
    if (!runPass(optimizer, "gatherLetters", gatherLetters)) break;
  }
}

void runFunctionPasses(LirOptimizer& optimizer) {
  constexpr AfterPass simplify = AfterPass::Simplify;
  buildBlockGraph(optimizer);
  // Cutting comes before the removal of blocks, because blocks that were only reached behind such
  // calls lose their last edge here.
  cutAfterNoReturnCalls(optimizer);
  removeUnreachableBlocks(optimizer);
  simplifyToFixpoint(optimizer);
  turnSlotsIntoValues(optimizer);
  runPass(optimizer, "eliminateTailRecursion", eliminateTailRecursion, simplify);
  runPass(optimizer, "mergeEqualPhis", mergeEqualPhis);
  shortenTextReads(optimizer, TextReads::InLoops);
  runPass(optimizer, "decidePhiTests", decidePhiTests, simplify);
  runPass(optimizer, "convertBranchesToSelects", convertBranchesToSelects, simplify);
  runPass(optimizer, "rewriteDivisibilityTests", rewriteDivisibilityTests, simplify);
  bool isFinal = !optimizer.options.rotateLoops;  // `finishFunction` does nothing then
  // Sign facts are applied this early only for functions that append numbers; all others get them
  // further below.
  if (appendsNumbers(optimizer)) runPass(optimizer, "applySignFacts", applySignFacts, simplify);
  runPass(optimizer, "joinPushesOfArms", joinPushesOfArms, simplify);
  if (runPass(optimizer, "joinStoresOfWays", joinStoresOfWays, simplify)) {
    runPass(optimizer, "convertBranchesToSelects", convertBranchesToSelects, simplify);
  }
  runPass(
      optimizer, "shortenAppends",
      [isFinal](LirOptimizer& state) { return shortenAppends(state, isFinal); }, simplify);
  // `again` remembers changes by steps that may end without simplifying, so that it is made up for
  // once, near the end.
  bool again = mergeEqualValues(optimizer);
  again |= mergeReadValues(optimizer);
  runPass(optimizer, "keepWeakReferences", keepWeakReferences, simplify);
  runPass(optimizer, "pairSines", pairSines);
  runPass(optimizer, "decideBranches", decideBranches, simplify);
  again |= runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
  again |= runPass(optimizer, "applySignFacts", applySignFacts, simplify);
  // Loops are rotated only if the options ask for it, and the repeated hoisting below depends on
  // that.
  bool rotated = optimizer.options.rotateLoops && runPass(optimizer, "rotateLoops", rotateLoops);
  if (optimizer.options.rotateLoops)
    rotated |= runPass(optimizer, "separateQuietRounds", separateQuietRounds, simplify);
  if (rotated) {
    again = true;
    // What stood behind the test of a loop may now leave it, too.
    mergeEqualValues(optimizer);
    runPass(optimizer, "decideBranches", decideBranches, simplify);
    // Only when the address of a list has left the loop can its length follow, then the test of a
    // fixed index, and then the element.
    for (int round = 0; round < maximumHoistRounds; round++) {
      // Both passes run in each round, as each can free something for the other. The rounds end
      // when neither changes anything, or after six.
      bool changed = runAndMerge(optimizer, "hoistLoopInvariants", hoistLoopInvariants);
      changed |= runPass(optimizer, "hoistSteadyFailures", hoistSteadyFailures);
      if (!changed) break;
    }
  }
  if (again) simplifyToFixpoint(optimizer);
  runPass(optimizer, "mergeNoReturnCallBlocks", mergeNoReturnCallBlocks, simplify);
  runPass(optimizer, "returnBehindCalls", returnBehindCalls, simplify);
  splitEdgesIntoPhiBlocks(optimizer);
  layoutBlocks(optimizer);
}

}  // namespace rung
