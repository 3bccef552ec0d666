/*
 * Checks the optimiser by running random programs before and after it and comparing what can be
 * seen of each run. A number determines a program, so the same one can be written again for each
 * module that is to be optimised. One test compares the outcome under several sets of passes with
 * that of the untouched program. The other compares a build that uses a code cache with one that
 * does not, and keeps the cache from round to round so that later builds can find what earlier
 * ones stored.
 */
#include "testing/random_programs.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "cache/code_cache.h"
#include "lir/control_flow.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "liropt/lir_optimizer.h"
#include "testing/test_machine.h"

namespace rung {
namespace {

// The report includes the fault, so two runs that fail must fail alike. The steps stay out of it,
// since optimised code may take another number of them.
struct Outcome {
  std::string report;  // everything that can be told from outside
  std::string fault;
  int64_t steps = 0;
  std::vector<uint64_t> headerBytes{};
};

/// Nobody reads the headers of objects when the program has failed: those that `original` has
/// written may then be as they were before.
Outcome runProgram(const LowIrModule& module, Id<LirFunction> function, int64_t maximumSteps,
                   const Outcome* original = nullptr) {
  TestMachine machine(module);
  machine.maximumSteps = maximumSteps;
  std::vector<uint64_t> arguments;
  for (LirValueType type : module.functions[function].parameterTypes) {
    // A pointer gets 40 fresh bytes at the end of the memory. Another value is 3 when it comes
    // first, otherwise the low bytes of the pattern: four bytes give 0x40a000ff.
    if (type == LirValueType::Pointer) {
      arguments.push_back(machine.memory.size());
      machine.memory.resize(machine.memory.size() + 40);
    } else {
      arguments.push_back(
          arguments.empty() ? 3 : truncateUnsigned(0x4008'0000'40a0'00ff, sizeOf(type) * 8));
    }
  }
  uint64_t result = machine.run(function, arguments);
  // This has to come before the globals are read into the report. The second run clears the
  // addresses that the first one recorded, so a header store that was dropped before the fault
  // makes no difference.
  if (!machine.fault.empty()) {
    for (uint64_t byte : original != nullptr ? original->headerBytes : machine.headerBytes) {
      machine.memory[byte] = 0;
    }
  }
  std::string report = joinTexts(machine.events, machine.fault, "\nresult ", result, "\n");
  for (const LirGlobal& global : module.globals) {
    if (global.readOnly) continue;  // the optimiser may have made it
    auto address = size_t(*machine.addresses.find(global.symbol));
    for (size_t i = 0; i < global.bytes.size() + size_t(global.zeroFill); i++) {
      report += joinTexts(int(machine.memory[address + i]), " ");
    }
  }
  return {report + "\n", machine.fault, machine.steps, machine.headerBytes};
}

/// What this build stored is there for the next one.
void finishBuild(CodeCache& cache) {
  for (CodeCache::PendingEntry& entry : cache.pending) {
    // The index is the count of blobs before the new one is added, and the length is read before
    // the bytes are moved away.
    cache.loaded[entry.key] = {
        .check = entry.check, .blob = int32_t(cache.blobs.size()), .length = entry.bytes.size()};
    cache.blobs.push_back(std::move(entry.bytes));
  }
  cache.pending.clear();
}

/// Makes some references to data name other data of the same size, which may be alike.
void exchangeData(LowIrModule& module, uint64_t number) {
  std::vector<Id<LirSymbol>> symbols;
  for (const LirGlobal& global : module.globals) symbols.push_back(global.symbol);
  for (Id<LirNode> id : module.nodes.ids()) {
    LirNode& node = module.nodes[id];
    // The choice depends on the number and the index of the node alone, so two copies of one
    // program are changed in the same way.
    if (node.kind != LirOpKind::SymbolAddress || mixBits(number * 31 + uint64_t(id.index)) % 4 != 0)
      continue;
    const LirSymbol& old = module.symbols[node.symbol];
    Id<LirSymbol> other = symbols[size_t(id.index) % symbols.size()];
    // The row of a symbol is an index into the globals only when its kind says so, hence the test
    // before the lookup.
    if (old.kind != LirSymbolKind::Global) continue;
    const LirGlobal& from = module.globals[{old.row}];
    const LirGlobal& to = module.globals[{module.symbols[other].row}];
    bool isSameSize = from.bytes.size() == to.bytes.size() && from.zeroFill == to.zeroFill &&
                      from.readOnly == to.readOnly;
    if (isSameSize) node.symbol = other;
  }
}

struct Variant {
  const char* name;
  void (*optimize)(LowIrModule& module);
  bool hasRegularLoops = false;
};
constexpr Variant variants[] = {
    {"promoted locals", promoteLocals},
    {"all passes", [](LowIrModule& module) { runLirOptimizer(module, {.makeSwitches = true}); }},
    {"the passes for the web",
     [](LowIrModule& module) { runLirOptimizer(module, {.keepLoopHeaders = true}); }, true},
};

/// A loop with a second way in; empty when each has one entry, as the web needs it.
std::string findIrregularLoop(const LowIrModule& module) {
  for (Id<LirFunction> function : module.functions.ids()) {
    BlockEdges successors = blockSuccessors(module, function);
    DominatorTree tree = computeDominators(successors, reversedEdges(successors));
    std::vector<size_t> place(successors.size());
    for (size_t i = 0; i < tree.order.size(); i++) place[size_t(tree.order[i])] = i;
    for (int block : tree.order) {
      for (int next : successors[size_t(block)]) {
        // An edge that does not lead forward in the order closes a loop, whose header must
        // dominate the source. With edges 0-1, 0-2, 1-2 and 2-1, the last goes back to 1, but 0
        // also reaches 2 directly, so the loop has two entries.
        if (place[size_t(next)] <= place[size_t(block)] && !tree.dominates(next, block)) {
          return joinTexts(module.functions[function].linkName, ": a loop has two entries");
        }
      }
    }
  }
  return "";
}

/// How the program with this number changes when it is optimised; empty when it does not.
std::string findDifference(uint64_t number) {
  LowIrModule original;
  RandomProgram writer{original, {number}};
  writer.write();
  if (std::string fault = verifyLowIr(original); !fault.empty()) return fault;
  Outcome expected = runProgram(original, writer.callees.back().function, 300'000);
  // A program that does not end within the limit has no outcome to compare and counts as
  // unchanged.
  if (expected.fault == TestMachine::tooLong) return "";
  for (const Variant& variant : variants) {
    LowIrModule module;
    // Passes change the module in place, so each variant starts from a newly written copy.
    RandomProgram{module, {number}}.write();
    variant.optimize(module);
    std::string difference = verifyLowIr(module);
    if (difference.empty() && variant.hasRegularLoops) difference = findIrregularLoop(module);
    if (difference.empty()) {
      // The limit leaves room for some extra work but catches loops that no longer end: 500 steps
      // before allow 2000 now.
      Outcome outcome =
          runProgram(module, writer.callees.back().function, expected.steps * 2 + 1000, &expected);
      if (outcome.report == expected.report) continue;
      difference = joinTexts("instead of\n", expected.report, "it gives\n", outcome.report);
    }
    return joinTexts("with ", variant.name, ": ", difference, "\n", lirPrintModule(original), "\n",
                     lirPrintModule(module));
  }
  return "";
}

}  // namespace

// Data that only its unit sees has no name in other builds, and much of it is alike.
TEST(LowLevelOptimizer, KeepsFunctionsOfRandomPrograms) {
  constexpr uint64_t count = 100;
  CodeCache cache;
  uint64_t first = uint64_t(GTEST_FLAG_GET(random_seed)) * count;
  for (uint64_t number = first; number < first + count; number++) {
    // The first round stores the program, the second builds the same one again, and the last two
    // exchange data in different ways, which a cached function must not hide.
    for (uint64_t change : {0, 0, 1, 2}) {
      auto write = [&](LowIrModule& module) {
        RandomProgram program{module, {number}};
        program.write();
        for (LirGlobal& global : module.globals) {
          module.symbols[global.symbol].linkage = LirLinkage::Internal;
          // With zeroes everywhere, globals of equal size have equal contents, so contents cannot
          // tell them apart.
          std::ranges::fill(global.bytes, 0);
        }
        if (change > 0) exchangeData(module, number * 7 + change);
        return program.callees.back().function;
      };
      LowIrModule fresh, kept;
      Id<LirFunction> function = write(fresh);
      write(kept);
      runLirOptimizer(fresh, {});
      runLirOptimizer(kept, {}, &cache);
      finishBuild(cache);
      ASSERT_EQ(verifyLowIr(kept), "") << "program " << number;
      Outcome expected = runProgram(fresh, function, 300'000);
      ASSERT_EQ(runProgram(kept, function, 300'000).report, expected.report)
          << "program " << number << "\n"
          << lirPrintModule(kept);
    }
  }
  // Without this the test would also pass if the cache were never used.
  EXPECT_GT(cache.hits, int64_t(count));
}

// Other numbers of --gtest_random_seed make other programs.
TEST(LowLevelOptimizer, KeepsWhatRandomProgramsDo) {
  constexpr uint64_t count = 300;
  // Each seed has a range of its own: seed 2 covers 600 to 899.
  uint64_t first = uint64_t(GTEST_FLAG_GET(random_seed)) * count;
  for (uint64_t number = first; number < first + count; number++) {
    ASSERT_EQ(findDifference(number), "") << "program " << number;
  }
}

}  // namespace rung
