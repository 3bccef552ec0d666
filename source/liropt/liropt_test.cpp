/*
 * Builds small functions node by node, sends their module through the optimiser and checks which
 * kinds of node are left, in which blocks, and in some tests what the result computes on a
 * `TestMachine`. `Program` holds the module and the function under test, and its helpers append to
 * whichever block is current. A test therefore creates its blocks first, begins each in turn and
 * closes it with a branch or a return before it optimises. Block positions are looked up after the
 * passes have run, since these may add, drop or reorder blocks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "lir/control_flow.h"
#include "lir/low_ir_builder.h"
#include "lir/low_ir_verifier.h"
#include "lir/runtime_layout.h"
#include "liropt/lir_optimizer.h"
#include "testing/test_machine.h"

namespace rung {
namespace {

constexpr LirValueType int64Type = LirValueType::Int64;

/// A module with one function of integers, whose first block is current.
struct Program {
  LowIrModule module;
  Id<LirFunction> function{};

  // Parameters and result are all 64-bit integers. The new function becomes the current one here,
  // so a test can append nodes straight away without calling `begin`.
  explicit Program(size_t parameters) {
    std::vector<LirValueType> types(parameters, int64Type);
    function = lirNewFunction(module, Text("tested"), types, int64Type);
    module.functions[function].keep = true;
    lirSetFunction(module, function);
  }
  Id<LirNode> parameter(int64_t index) { return lirParam(module, index, int64Type); }
  Id<LirNode> number(int64_t value) { return lirIntConst(module, int64Type, value); }
  Id<LirNode> binary(LirOpKind kind, Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, kind, int64Type, a, b);
  }
  Id<LirNode> less(Id<LirNode> a, Id<LirNode> b) {
    return lirIntCompare(module, LirCompareCode::SignedLess, a, b);
  }
  Id<LirNode> equal(Id<LirNode> a, int64_t b) {
    return lirIntCompare(module, LirCompareCode::Equal, a, number(b));
  }
  /// An integer in a stack slot, which passes turn into values.
  Id<LirNode> variable(int64_t start) {
    // The starting value is stored in the block that is current at the call. A variable used in a
    // loop has to be made before the branch into it, or each round would set it back.
    Id<LirNode> slot = lirNewStackSlot(module, 8, 8);
    lirStore(module, int64Type, number(start), slot);
    return slot;
  }
  Id<LirNode> value(Id<LirNode> variable) { return lirLoad(module, int64Type, variable); }
  // Loads, combines and stores again, with the variable as the left operand. `operand` is a node
  // that exists already, so it is computed before this load.
  void change(Id<LirNode> variable, LirOpKind kind, Id<LirNode> operand) {
    lirStore(module, int64Type, binary(kind, value(variable), operand), variable);
  }
  /// The address of an element of 8 bytes.
  Id<LirNode> element(Id<LirNode> elements, Id<LirNode> index) {
    // `Offset` counts in bytes, hence the multiplication: index 3 gives 24.
    return lirNewNode(module, LirOpKind::Offset, LirValueType::Pointer, elements,
                      binary(LirOpKind::Multiply, index, number(8)));
  }
  // Switches blocks without closing the one before. Each block still needs its own branch or
  // return.
  void begin(Id<LirBlock> block) { module.currentBlock = block; }
  void optimize(const LirOptimizerOptions& options = {}) {
    // The check before the passes tells a badly built test from a fault that the passes leave
    // behind. Neither check ends the test, so the later expectations are still evaluated and may
    // fail as a consequence.
    EXPECT_EQ(verifyLowIr(module), "");
    runLirOptimizer(module, options);
    EXPECT_EQ(verifyLowIr(module), "");
  }
  // Looks at whatever `function` names at the moment, so a test that sets `function` to another
  // one also moves what `find` and `countInLoop` examine.
  std::vector<Id<LirBlock>>& blocks() { return module.functions[function].blocks; }
  /// The positions of the blocks that hold a node of the kind, once for each node.
  std::vector<size_t> find(LirOpKind kind) {
    // Positions come out in ascending order, with repeats when a block holds several such nodes.
    // Two results can thus be compared directly: they are equal when both kinds stand in the same
    // blocks, equally often.
    std::vector<size_t> found;
    for (size_t block = 0; block < blocks().size(); block++) {
      for (Id<LirNode> node : module.blocks[blocks()[block]].nodes) {
        if (module.nodes[node].kind == kind) found.push_back(block);
      }
    }
    return found;
  }
  /// How many nodes of the kind stand in the only loop.
  int64_t countInLoop(LirOpKind kind) {
    // The edges are computed anew because the passes may have changed the branches. Loops name
    // their blocks by position, just as `find` does, so the two can be matched.
    BlockEdges successors = blockSuccessors(module, function);
    BlockEdges predecessors = reversedEdges(successors);
    std::vector<NaturalLoop> loops =
        findLoops(computeDominators(successors, predecessors), successors, predecessors);
    // This expectation does not stop the function. Without any loop, `at(0)` below throws rather
    // than reading past the end; with several, only the first is counted.
    EXPECT_EQ(loops.size(), 1U);
    int64_t count = 0;
    // Each position from `find` adds 1 if the loop contains that block and 0 otherwise, so every
    // node in the loop is counted once.
    for (size_t block : find(kind)) count += std::ranges::count(loops.at(0).blocks, int(block));
    return count;
  }
};

}  // namespace

TEST(LowLevelOptimizer, RecursionInTailPositionBecomesALoop) {
  // Where the parameter could miss its end, some rounds are calls: endless recursion has to end.
  for (bool endsSurely : {false, true}) {
    SCOPED_TRACE(endsSurely);
    Program p(1);
    Id<LirNode> n = p.parameter(0);
    Id<LirBlock> end = lirNewBlock(p.module);
    Id<LirBlock> again = lirNewBlock(p.module);
    // With `n < 1` every start comes to the end, negative ones at once. With `n == 0` a start of
    // -1 goes on to -2 and -3, away from the end.
    lirCondBranch(p.module, endsSurely ? p.less(n, p.number(1)) : p.equal(n, 0), end, again);
    p.begin(end);
    lirReturn(p.module, p.number(0));
    p.begin(again);
    Id<LirNode> rest =
        lirCallFunction(p.module, p.function, {p.binary(LirOpKind::Subtract, n, p.number(1))});
    // The addition comes after the call, so a jump back to the start is not enough: the loop also
    // has to carry the sum. For n = 3 that is 3 + 2 + 1 + 0 = 6.
    lirReturn(p.module, p.binary(LirOpKind::Add, rest, n));
    p.optimize();
    // Calls may vanish only where the end cannot be missed. The phi expected in both cases shows
    // that a loop was made even where some calls stay.
    EXPECT_EQ(p.find(LirOpKind::Call).empty(), endsSurely);
    EXPECT_FALSE(p.find(LirOpKind::Phi).empty());
  }
}

TEST(LowLevelOptimizer, RecursionThatBeginsAboveItsEndMakesNoCalls) {
  const struct {
    int64_t start;
    int64_t step;
    bool ends;
  } cases[] = {{5, 1, true}, {0, 1, true}, {-1, 1, false}, {5, 2, false}};
  for (auto [start, step, ends] : cases) {
    // The product tells the cases apart in a failure message: 5, 0, -1 and 10.
    SCOPED_TRACE(start * step);
    Program p(1);
    p.module.functions[p.function].keep = false;
    Id<LirNode> n = p.parameter(0);
    Id<LirBlock> end = lirNewBlock(p.module);
    Id<LirBlock> again = lirNewBlock(p.module);
    lirCondBranch(p.module, p.equal(n, 0), end, again);
    p.begin(end);
    lirReturn(p.module, p.number(0));
    p.begin(again);
    // The step is subtracted by adding its negative. With step 1 any n from 0 upwards reaches 0;
    // with step 2 an odd n goes from 1 to -1 and never equals 0.
    Id<LirNode> rest =
        lirCallFunction(p.module, p.function, {p.binary(LirOpKind::Add, n, p.number(-step))});
    lirReturn(p.module, p.binary(LirOpKind::Add, rest, n));
    // A counter begins at the number and goes on.
    Id<LirFunction> called = p.function;
    // From here on `p` works on the starter, so the calls looked for at the end are those in its
    // body, not those in the recursive function.
    p.function = lirNewFunction(p.module, Text("starter"), {}, int64Type);
    p.module.functions[p.function].keep = true;
    lirSetFunction(p.module, p.function);
    Id<LirNode> counter = p.variable(start);
    p.change(counter, LirOpKind::Add, p.number(3));
    lirReturn(p.module, lirCallFunction(p.module, called, {p.value(counter)}));
    p.optimize();
    EXPECT_EQ(p.find(LirOpKind::Call).empty(), ends);
  }
}

TEST(LowLevelOptimizer, EarlierTestsDecideLaterOnes) {
  using enum LirCompareCode;
  // What each compare gives once a < b, signed, is known. The signed ones and both equalities are
  // settled. The unsigned ones are not: a = 1, b = 2 is also below when unsigned, but a = -1, b =
  // 0 is above, since -1 becomes the largest number.
  const struct {
    LirCompareCode code;
    bool isDecided;
  } cases[] = {
      {SignedGreaterOrEqual, true}, {SignedGreater, true}, {Equal, true},
      {UnsignedGreater, false},     {NotEqual, true},      {UnsignedLessOrEqual, false},
  };
  for (const auto& c : cases) {
    for (bool isMirrored : {false, true}) {
      Program p(2);
      Id<LirNode> a = p.parameter(0);
      Id<LirNode> b = p.parameter(1);
      Id<LirBlock> below = lirNewBlock(p.module);
      Id<LirBlock> end = lirNewBlock(p.module);
      Id<LirBlock> holds = lirNewBlock(p.module);
      Id<LirBlock> fails = lirNewBlock(p.module);
      // `b > a` states the same fact as `a < b`, so the second compare has to be decided whichever
      // way round the first was written.
      lirCondBranch(p.module,
                    isMirrored ? lirIntCompare(p.module, SignedGreater, b, a) : p.less(a, b), below,
                    end);
      p.begin(below);
      lirCondBranch(p.module, lirIntCompare(p.module, c.code, a, b), holds, fails);
      p.begin(holds);
      lirReturn(p.module, p.binary(LirOpKind::Multiply, a, b));
      p.begin(fails);
      lirReturn(p.module, p.binary(LirOpKind::Xor, a, b));
      p.begin(end);
      lirReturn(p.module, p.number(0));
      p.optimize();
      // The first compare always stays, because nothing is known before it. A decided second one
      // leaves 1, an open one 2.
      EXPECT_EQ(p.find(LirOpKind::IntCompare).size(), c.isDecided ? 1U : 2U) << int(c.code);
      // The multiplication stands where the second compare holds. Among the decided codes only
      // `NotEqual` is true there, so for the others that block has to disappear. The bool counts
      // as 0 or 1.
      EXPECT_EQ(p.find(LirOpKind::Multiply).size(), !c.isDecided || c.code == NotEqual);
    }
  }
}

TEST(LowLevelOptimizer, IndicesAreTestedBeforeLengths) {
  Program p(1);
  Id<LirNode> index = p.parameter(0);
  Id<LirGlobal> list = lirNewGlobal(p.module, Text("list"), {}, 48, 8, false);
  Id<LirNode> address = lirGlobalAddress(p.module, p.module.globals[list].symbol);
  Id<LirNode> place = lirAddOffset(p.module, address, ListObject::count);
  lirHeaderStore(p.module, int64Type, p.number(5), place);
  // The called function has no body here, so nothing shows whether it leaves the stored 5 in
  // place. The count is loaded again after it.
  lirCallFunction(p.module, lirNewFunction(p.module, Text("report"), {}, int64Type), {});
  Id<LirNode> count = lirLoad(p.module, int64Type, place);
  p.module.nodes[count].code = 1;
  Id<LirBlock> ends[] = {lirNewBlock(p.module), lirNewBlock(p.module), lirNewBlock(p.module)};
  Id<LirBlock> below = lirNewBlock(p.module);
  lirCondBranch(p.module, p.less(index, count), below, ends[0]);
  p.begin(below);
  // After the signed test only indices below the count arrive here. The unsigned one then
  // separates the negative ones, which look huge as unsigned numbers: with a count of 5, index 4
  // goes to `ends[1]` and -1 to `ends[2]`.
  lirCondBranch(p.module, lirIntCompare(p.module, LirCompareCode::UnsignedLess, index, count),
                ends[1], ends[2]);
  for (int i = 0; i < 3; i++) {
    p.begin(ends[i]);
    // The factor reveals the path taken: 10 for an index past the end, 11 for one in range, 12 for
    // a negative one.
    lirReturn(p.module, p.binary(LirOpKind::Multiply, index, p.number(10 + i)));
  }
  p.optimize();
  int64_t shortest = INT64_MAX;
  // An index in range has to come first, because `shortest` holds only the minimum so far. Started
  // with 5, the loop would compare that run with itself and find a difference of 0 instead of 2.
  for (auto [value, factor] : {std::pair{4, 11}, {0, 11}, {5, 10}, {-1, 12}, {-9, 12}}) {
    TestMachine machine(p.module);
    EXPECT_EQ(int64_t(machine.run(p.function, {uint64_t(value)})), value * factor);
    shortest = std::min(shortest, machine.steps);
    EXPECT_EQ(machine.steps - shortest, factor == 11 ? 0 : 2) << value;
  }
}

TEST(LowLevelOptimizer, DenseTestsBecomeASwitch) {
  for (bool isDense : {true, false}) {
    Program p(1);
    Id<LirNode> n = p.parameter(0);
    for (int64_t i = 0; i < 5; i++) {
      Id<LirBlock> match = lirNewBlock(p.module);
      Id<LirBlock> next = lirNewBlock(p.module);
      // The dense values are 200 to 204, the others 0, 100, 200, 300 and 400. Each failed test
      // leads to the next, and the block left over after the fifth returns -1.
      lirCondBranch(p.module, p.equal(n, isDense ? 200 + i : i * 100), match, next);
      p.begin(match);
      lirReturn(p.module, p.binary(LirOpKind::Multiply, n, p.number(i + 7)));
      p.begin(next);
    }
    lirReturn(p.module, p.number(-1));
    // Switches are off by default, so the test has to ask for them.
    p.optimize({.makeSwitches = true});
    EXPECT_EQ(p.find(LirOpKind::Switch).size(), isDense ? 1U : 0U);
  }
}

/// Looking through all of them anew for each would never end.
TEST(LowLevelOptimizer, ManyChoicesDependOnEachOther) {
  Program p(1);
  Id<LirNode> n = p.parameter(0);
  auto select = [&p](Id<LirNode> condition, Id<LirNode> whenTrue, Id<LirNode> whenFalse) {
    Id<LirNode> node =
        lirNewNode(p.module, LirOpKind::Select, p.module.nodes[whenTrue].type, condition, whenTrue);
    // `lirNewNode` is given two operands here; the third is set afterwards.
    p.module.nodes[node].c = whenFalse;
    return node;
  };
  Id<LirNode> tests[] = {p.equal(n, 1), p.equal(n, 2), p.equal(n, 3), p.equal(n, 4)};
  std::array<Id<LirNode>, 3> values{tests[0], tests[1], tests[2]};
  // This makes only 192 nodes, but each depends on all three of the round before, so the number of
  // paths back to the tests triples with every round.
  for (int i = 0; i < 64; i++) {
    // Copies the three values, so that all the new ones are built from the previous round and none
    // from its own.
    auto [a, b, c] = values;
    values = {select(a, b, c), select(b, c, a), select(c, a, b)};
  }
  // So many that the branches stay.
  std::vector<std::pair<Id<LirNode>, Id<LirNode>>> results;  // variables and what they may get
  for (int64_t i = 0; i < 4; i++) {
    // When `values[0]` holds, the four variables get 1, 2, 3 and 4, together 10; otherwise 0, 10,
    // 20 and 30, together 60.
    results.emplace_back(p.variable(0), select(values[0], p.number(i + 1), p.number(i * 10)));
  }
  Id<LirBlock> end = lirNewBlock(p.module);
  for (Id<LirNode> test : tests) {
    Id<LirBlock> match = lirNewBlock(p.module);
    Id<LirBlock> next = lirNewBlock(p.module);
    lirCondBranch(p.module, test, match, next);
    p.begin(match);
    for (auto [variable, chosen] : results) lirStore(p.module, int64Type, chosen, variable);
    lirBranch(p.module, end);
    p.begin(next);
  }
  lirBranch(p.module, end);
  p.begin(end);
  Id<LirNode> sum = p.number(0);
  for (auto [variable, chosen] : results) sum = p.binary(LirOpKind::Add, sum, p.value(variable));
  lirReturn(p.module, sum);
  p.optimize();
  // The truth values shift by one place per round and repeat after three, so 64 rounds act like
  // one. For n = 2, (0, 1, 0) becomes (0, 0, 1) and `values[0]` is false: 60. For n = 3, (0, 0, 1)
  // becomes (1, 0, 0): 10. For n = 5 no test matches, nothing is stored and the sum stays 0.
  EXPECT_EQ(TestMachine(p.module).run(p.function, {2}), 60U);
  EXPECT_EQ(TestMachine(p.module).run(p.function, {3}), 10U);
  EXPECT_EQ(TestMachine(p.module).run(p.function, {5}), 0U);
}

TEST(LowLevelOptimizer, InvariantsLeaveTheLoop) {
  Program p(3);
  Id<LirNode> limit = p.parameter(0);
  Id<LirNode> a = p.parameter(1);
  Id<LirNode> b = p.parameter(2);
  Id<LirNode> count = p.variable(0);
  Id<LirBlock> test = lirNewBlock(p.module);
  Id<LirBlock> body = lirNewBlock(p.module);
  Id<LirBlock> end = lirNewBlock(p.module);
  lirBranch(p.module, test);
  p.begin(test);
  lirCondBranch(p.module, p.less(p.value(count), limit), body, end);
  p.begin(body);
  // Neither factor changes in the loop, so one product computed ahead of it serves every round.
  p.change(count, LirOpKind::Add, p.binary(LirOpKind::Multiply, a, b));
  lirBranch(p.module, test);
  p.begin(end);
  lirReturn(p.module, p.value(count));
  p.optimize();

  EXPECT_TRUE(p.find(LirOpKind::StackSlot).empty());
  EXPECT_EQ(p.countInLoop(LirOpKind::Multiply), 0);
}

// Takes the home as a template argument, so that the function has the same signature as `lirStore`
// and fits into the table of cases.
template <LirHome home>
void typedStore(LowIrModule& module, LirValueType type, Id<LirNode> value, Id<LirNode> address) {
  lirTypedStore(module, type, value, address, home);
}

TEST(LowLevelOptimizer, LoadsLeaveLoopsThatStoreOtherTypes) {
  // "for i in range(limit): sum += record.number; floats[i] = 0.5", each behind a pointer.
  using enum LirValueType;
  // `leaves` says whether the load of an integer field may move ahead of the loop despite the
  // store. It may when the store is known to write another type, an element or a header, and has
  // to stay when the store could hit a field.
  const struct {
    const char* name;
    LirValueType stored;
    void (*store)(LowIrModule&, LirValueType, Id<LirNode> value, Id<LirNode> address);
    bool leaves;
  } cases[] = {
      {"typed", Float64, typedStore<LirHome::Unknown>, true},
      {"of the library", Float64, lirStore, false},
      {"of the same type", Int64, typedStore<LirHome::Unknown>, false},
      {"of a field of the same type", Int64, typedStore<LirHome::Field>, false},
      {"of an element of the same type", Int64, typedStore<LirHome::Element>, true},
      {"of a header", Int64, lirHeaderStore, true},
      {"of what may be a header", Int64, lirMarkedStore, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Program p(1);
    Id<LirNode> limit = p.parameter(0);
    auto pointer = [&p](const char* name) {
      Id<LirGlobal> global = lirNewGlobal(p.module, Text(name), {}, 8, 8, false);
      // Both pointers are loaded before the loop from globals of unknown content. Their addresses
      // do not show whether they overlap, which leaves only the type and home of each access to
      // decide it.
      return lirLoad(p.module, Pointer,
                     lirGlobalAddress(p.module, p.module.globals[global].symbol));
    };
    Id<LirNode> record = pointer("record");
    Id<LirNode> elements = pointer("elements");
    Id<LirNode> count = p.variable(0);
    Id<LirNode> sum = p.variable(0);
    Id<LirBlock> test = lirNewBlock(p.module);
    Id<LirBlock> body = lirNewBlock(p.module);
    Id<LirBlock> end = lirNewBlock(p.module);
    lirBranch(p.module, test);
    p.begin(test);
    lirCondBranch(p.module, p.less(p.value(count), limit), body, end);
    p.begin(body);
    p.change(sum, LirOpKind::Add, lirTypedLoad(p.module, Int64, record, LirHome::Field));
    Id<LirNode> value = isFloat(c.stored) ? lirFloatConst(p.module, c.stored, 0.5) : p.number(5);
    c.store(p.module, c.stored, value, p.element(elements, p.value(count)));
    p.change(count, LirOpKind::Add, p.number(1));
    lirBranch(p.module, test);
    p.begin(end);
    lirReturn(p.module, p.value(sum));
    p.optimize();
    EXPECT_EQ(p.countInLoop(LirOpKind::Load), c.leaves ? 0 : 1);
  }
}

TEST(LowLevelOptimizer, ValuesMoveToTheOnlyBranchThatNeedsThem) {
  using enum LirValueType;
  for (bool isWritten : {false, true}) {
    SCOPED_TRACE(isWritten);
    Program p(2);
    Id<LirNode> limit = p.parameter(0);
    Id<LirGlobal> table = lirNewGlobal(p.module, Text("table"), {}, 800, 8, false);
    Id<LirNode> elements = lirGlobalAddress(p.module, p.module.globals[table].symbol);
    Id<LirNode> count = p.variable(0);
    Id<LirNode> product = p.variable(1);
    Id<LirBlock> body = lirNewBlock(p.module);
    Id<LirBlock> rare = lirNewBlock(p.module);
    Id<LirBlock> next = lirNewBlock(p.module);
    Id<LirBlock> end = lirNewBlock(p.module);
    lirBranch(p.module, body);
    p.begin(body);
    Id<LirNode> index = p.value(count);
    Id<LirNode> element = lirLoad(p.module, Float64, p.element(elements, index));
    Id<LirNode> square = lirNewNode(p.module, LirOpKind::FloatMultiply, Float64, element, element);
    // The address depends on a parameter, so this may write the very element loaded above. Moving
    // the load into the rare block would carry it past this store; the multiplication touches no
    // memory and can still move.
    if (isWritten) lirStore(p.module, Int64, index, p.element(elements, p.parameter(1)));
    Id<LirNode> choice = lirCondBranch(p.module, p.less(p.parameter(1), index), rare, next);
    p.module.nodes[choice].immediate = 1;  // no select
    p.begin(rare);
    // The only `Xor` of the function marks the rare block, so its position can be found again
    // after the passes.
    p.change(product, LirOpKind::Xor, lirNewNode(p.module, LirOpKind::BitCast, Int64, square));
    lirBranch(p.module, next);
    p.begin(next);
    p.change(count, LirOpKind::Add, p.number(1));
    lirCondBranch(p.module, p.less(p.value(count), limit), body, end);
    p.begin(end);
    lirReturn(p.module, p.value(product));
    p.optimize();
    EXPECT_EQ(p.find(LirOpKind::FloatMultiply), p.find(LirOpKind::Xor));
    EXPECT_EQ(p.find(LirOpKind::Load) == p.find(LirOpKind::Xor), !isWritten);
  }
}

TEST(LowLevelOptimizer, SmallRecordsBecomeValues) {
  Program p(2);
  Id<LirNode> first = p.parameter(0);
  Id<LirNode> second = p.parameter(1);
  Id<LirNode> record = lirNewStackSlot(p.module, 24, 8);
  Id<LirNode> copy = lirNewStackSlot(p.module, 24, 8);
  // The fill and the copy cover all 24 bytes at once, while the fields lie at 0 and 16. Both have
  // to be taken apart by field before the slots can go.
  lirFill(p.module, record, 24, 0);
  lirStore(p.module, int64Type, first, record);
  lirStore(p.module, int64Type, second, lirAddOffset(p.module, record, 16));
  lirCopy(p.module, copy, record, 24);
  Id<LirNode> sum = p.binary(LirOpKind::Add, lirLoad(p.module, int64Type, copy),
                             lirLoad(p.module, int64Type, lirAddOffset(p.module, copy, 16)));
  lirReturn(p.module, sum);
  p.optimize();
  EXPECT_TRUE(p.find(LirOpKind::StackSlot).empty());
  EXPECT_TRUE(p.find(LirOpKind::Load).empty());
}

// The function only reads the copy, but its caller writes through the address that it gives back.
TEST(LowLevelOptimizer, CopiesBehindReturnedAddressesStay) {
  Program p(1);
  Id<LirNode> first = lirNewStackSlot(p.module, 24, 8);
  Id<LirNode> second = lirNewStackSlot(p.module, 24, 8);
  lirFill(p.module, first, 24, 0);
  lirStore(p.module, int64Type, p.parameter(0), first);
  lirCopy(p.module, second, first, 24);
  Id<LirFunction> same =
      lirNewFunction(p.module, Text("same"), {LirValueType::Pointer}, LirValueType::Pointer);
  p.module.functions[same].keep = true;
  // Writes 5 into `second` through the returned address. Were the copy dropped and `first` passed
  // instead, the load below would give 5 rather than the parameter.
  lirStore(p.module, int64Type, p.number(5), lirCallFunction(p.module, same, {second}));
  lirReturn(p.module, lirLoad(p.module, int64Type, first));

  Id<LirFunction> report = lirNewFunction(p.module, Text("report"), {int64Type}, int64Type);
  lirSetFunction(p.module, same);
  Id<LirNode> address = lirParam(p.module, 0, LirValueType::Pointer);
  Id<LirNode> value = lirLoad(p.module, int64Type, address);
  for (int i = 0; i < 300; i++) lirCallFunction(p.module, report, {value});  // too long to inline
  lirReturn(p.module, address);
  p.optimize();
  EXPECT_EQ(p.find(LirOpKind::Call).size(), 1U);
  EXPECT_EQ(TestMachine(p.module).run(p.function, {3}), 3U);
}

TEST(LowLevelOptimizer, OrdinaryBuildsKeepCallsAndTheirOrder) {
  Program p(1);
  Id<LirNode> local = lirNewStackSlot(p.module, 8, 8);
  lirStore(p.module, int64Type, p.parameter(0), local);
  // A call of itself in tail position, which `runLirOptimizer` is expected to turn into a loop.
  // `promoteLocals` has to leave it and remove just the slot.
  Id<LirNode> result = lirCallFunction(p.module, p.function, {lirLoad(p.module, int64Type, local)});
  lirReturn(p.module, result);
  promoteLocals(p.module);
  EXPECT_EQ(verifyLowIr(p.module), "");
  EXPECT_EQ(p.find(LirOpKind::Call).size(), 1U);
  EXPECT_TRUE(p.find(LirOpKind::StackSlot).empty());
}

TEST(LowLevelOptimizer, NumbersOfBothKindsShareAVariable) {
  Program p(1);
  Id<LirNode> local = lirNewStackSlot(p.module, 8, 8);
  // The slot is written as one type and read as the other, twice. The values that replace it have
  // to keep the bits rather than convert the number.
  lirStore(p.module, LirValueType::Float64, lirFloatConst(p.module, LirValueType::Float64, 1.5),
           local);
  Id<LirNode> bits = lirLoad(p.module, int64Type, local);
  lirStore(p.module, int64Type, p.parameter(0), local);
  Id<LirNode> number = lirLoad(p.module, LirValueType::Float64, local);
  lirReturn(p.module, p.binary(LirOpKind::Add, bits,
                               lirNewNode(p.module, LirOpKind::FloatToSigned, int64Type, number)));
  p.optimize();
  EXPECT_TRUE(p.find(LirOpKind::StackSlot).empty());
  // The parameter's bits are read back as 7.25, which converts to 7. The other summand is the bit
  // pattern of 1.5 as an integer, not 1.
  EXPECT_EQ(TestMachine(p.module).run(p.function, {std::bit_cast<uint64_t>(7.25)}),
            std::bit_cast<uint64_t>(1.5) + 7);
}

}  // namespace rung
