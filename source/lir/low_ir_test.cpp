/*
 * Tests the module builders, the listing, the verifier and the dominator computation. Most cases
 * build a small module by hand and look at its tables or at the text made from it. The listing
 * test and both verifier tables of good and damaged input share one diamond-shaped function, so a
 * change to how it is built moves the node and block numbers they spell out. The dominator test
 * needs no module: it checks random graphs against a plain search.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "lir/control_flow.h"
#include "lir/low_ir_builder.h"
#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"

namespace rung {
namespace {

using enum LirValueType;

/// A module with one function, in whose entry block the builders append.
LowIrModule newModuleWithFunction(LirList<LirValueType> parameters, LirValueType result) {
  LowIrModule module;
  lirSetFunction(module, lirNewFunction(module, Text("f"), parameters, result));
  return module;
}

/// return parameter < 10 ? 1 : 2, with a phi
LowIrModule newDiamond() {
  // The order of the calls below fixes the numbers that other tests use. Nodes: 0 parameter, 1
  // ten, 2 compare, 3 branch, 4 one, 5 jump, 6 two, 7 jump, 8 phi, 9 return. Blocks: 0 entry, 1
  // less, 2 other, 3 join.
  LowIrModule module = newModuleWithFunction({Int64}, Int64);
  Id<LirNode> parameter = lirParam(module, 0, Int64);
  Id<LirBlock> less = lirNewBlock(module);
  Id<LirBlock> other = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  Id<LirNode> ten = lirIntConst(module, Int64, 10);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, parameter, ten), less,
                other);
  module.currentBlock = less;
  Id<LirNode> one = lirIntConst(module, Int64, 1);
  lirBranch(module, join);
  module.currentBlock = other;
  Id<LirNode> two = lirIntConst(module, Int64, 2);
  lirBranch(module, join);
  module.currentBlock = join;
  Id<LirNode> phi = lirAppendPhi(module, Int64, {less, other}, {one, two});
  // Making the phi does not put it into the block's list, so that is done here, before the return,
  // because a phi has to come first in its block.
  module.blocks[join].nodes.push_back(phi);
  lirReturn(module, phi);
  return module;
}

}  // namespace

TEST(LowIr, NamesSymbolsApart) {
  LowIrModule module;
  Id<LirSymbol> first = lirAddSymbol(module, Text("name"), LirSymbolKind::Global, 0);
  Id<LirSymbol> second = lirAddSymbol(module, Text("name"), LirSymbolKind::Global, 1);
  // The later symbol gets the suffix; the first keeps its name and is still the one found by it.
  EXPECT_EQ(module.symbols[second].name, "name.1");
  EXPECT_EQ(lirFindSymbol(module, Text("name")), first);
  EXPECT_EQ(module.symbols[first].linkage, LirLinkage::Unique);
  Id<LirSymbol> shared = lirAddSymbol(module, Text("rt_x"), LirSymbolKind::Global, 2);
  // This call differs from the earlier ones in name and row alone, yet the linkage is another.
  EXPECT_EQ(module.symbols[shared].linkage, LirLinkage::Shared);
}

TEST(LowIr, ImportWithoutMarkerReplacesOneWithIt) {
  LowIrModule module;
  Id<LirSymbol> marked = lirDeclareExternal(module, Text("?libc.so.6"), Text("puts"));
  // The library with and without the question mark counts as the same one, so no second external
  // appears. The plain name wins and stays, even when the marked one is declared again afterwards.
  EXPECT_EQ(lirDeclareExternal(module, Text("libc.so.6"), Text("puts")), marked);
  EXPECT_EQ(lirDeclareExternal(module, Text("?libc.so.6"), Text("puts")), marked);
  ASSERT_EQ(module.externals.size(), 1);
  EXPECT_EQ(module.externals.last().library, "libc.so.6");
  EXPECT_EQ(module.externals.last().linkName, "__imp_puts");
}

TEST(LowIr, StackSlotsStandBehindParameters) {
  LowIrModule module = newModuleWithFunction({Int64}, None);
  Id<LirNode> parameter = lirParam(module, 0, Int64);
  // A size of 0 becomes 1 byte, since a slot has at least one.
  Id<LirNode> slot = lirNewStackSlot(module, 0, 0);
  Id<LirNode> load = lirLoad(module, Int64, slot);
  Id<LirBlock> entry = module.currentBlock;
  module.currentBlock = lirNewBlock(module);
  // Made while another block is current, the slot still goes to the entry block, behind the
  // earlier slot and before the load.
  Id<LirNode> later = lirNewStackSlot(module, 24, 8);
  EXPECT_EQ(module.blocks[entry].nodes, (std::vector{parameter, slot, later, load}));
  EXPECT_EQ(module.nodes[slot].immediate, 1);
}

TEST(LowIr, NothingFollowsATerminator) {
  LowIrModule module = newModuleWithFunction({}, None);
  lirReturn(module);
  lirBranch(module, module.currentBlock);
  lirUnreachable(module);
  EXPECT_EQ(module.blocks[module.currentBlock].nodes.size(), 1u);
  // Without a current block there is nowhere to append, which counts as terminated.
  module.currentBlock = {};
  EXPECT_TRUE(lirCurrentBlockTerminated(module));
}

TEST(LowIr, ListsSuccessorsAndUses) {
  LowIrModule module = newModuleWithFunction({Int64}, None);
  Id<LirNode> value = lirParam(module, 0, Int64);
  Id<LirBlock> a = lirNewBlock(module);
  Id<LirBlock> b = lirNewBlock(module);
  Id<LirNode> chosen = lirNewNode(module, LirOpKind::Switch, None, value);
  module.nodes[chosen].target = b;
  lirSetBlocks(module, chosen, {a, a});
  std::vector<Id<LirBlock>> successors;
  for (Id<LirBlock> block : lirSuccessors(module, module.nodes[chosen])) {
    successors.push_back(block);
  }
  // The entries of the switch come first, with repeats kept, and the default target last.
  EXPECT_EQ(successors, (std::vector{a, a, b}));
  Id<LirNode> call = lirCallIndirect(module, value, None, {chosen, value});
  std::vector<Id<LirNode>> uses;
  // The called address comes before the arguments, and a value used twice is listed twice.
  for (Id<LirNode> use : lirUsedValues(module, module.nodes[call])) uses.push_back(use);
  EXPECT_EQ(uses, (std::vector{value, chosen, value}));
}

TEST(LowIr, PrintsFunctions) {
  // Terminators take numbers but show none, hence the gaps at 3, 5 and 7. Constants are written
  // out where they are used, so the compare ends in 10 and not in %1.
  EXPECT_EQ(lirPrintModule(newDiamond()),
            "low-level IR\n"
            "\n"
            "func i64 @f(i64) {\n"
            "b0:\n"
            "  %0 = param i64 #0\n"
            "  %1 = const i64 10\n"
            "  %2 = icmp slt i64 %0, 10\n"
            "  branch %2, b1, b2\n"
            "b1:\n"
            "  %4 = const i64 1\n"
            "  jump b3\n"
            "b2:\n"
            "  %6 = const i64 2\n"
            "  jump b3\n"
            "b3:\n"
            "  %8 = phi i64 [1, 1], [2, 2]\n"
            "  return %8\n"
            "}\n");
}

TEST(LowIrVerifier, AcceptsWhatIsWellFormed) { EXPECT_EQ(verifyLowIr(newDiamond()), ""); }

TEST(LowIrVerifier, FindsFaults) {
  // Each case damages a fresh diamond in one way and names a part of the expected message. The
  // numbers are those of the diamond: node 9 is the return, for example, and node 4 stands in
  // block 1, which does not lie on the path through block 2.
  const struct {
    const char* fault;
    void (*damage)(LowIrModule& module);
  } cases[] = {
      {"has no terminator", [](LowIrModule& m) { m.blocks[{1}].nodes.pop_back(); }},
      {"a terminator stands inside",
       [](LowIrModule& m) { lirNewNode(m, LirOpKind::Unreachable, None); }},
      {"not defined on every path", [](LowIrModule& m) { m.nodes[{9}].a = {4}; }},
      {"not defined there",
       [](LowIrModule& m) {
         // Swapped operands: node 6 stands in block 2 but would now arrive from block 1.
         lirSetOperands(m, {8}, {{6}, {4}});
       }},
      {"does not match the blocks before",
       [](LowIrModule& m) {
         // Block 1 is named twice and block 2, which also leads to the join, not at all.
         lirSetBlocks(m, {8}, {{1}, {1}});
       }},
      {"the returned value has another type", [](LowIrModule& m) { m.nodes[{9}].a = {2}; }},
      {"two equal integer types", [](LowIrModule& m) { m.nodes[{1}].type = Int32; }},
      {"a branch leads to the entry", [](LowIrModule& m) { m.nodes[{5}].target = {0}; }},
      {"an operand",
       [](LowIrModule& m) {
         lirSetOperands(m, {8}, {{}, {6}});
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.fault);
    LowIrModule module = newDiamond();
    c.damage(module);
    EXPECT_NE(verifyLowIr(module).find(c.fault), std::string::npos) << verifyLowIr(module);
  }
}

TEST(LowIrVerifier, HoldsCallsAgainstTheirCallees) {
  LowIrModule module;
  Id<LirFunction> callee = lirNewFunction(module, Text("callee"), {Pointer}, None);
  lirSetFunction(module, lirNewFunction(module, Text("f"), {}, None));
  // A 64-bit integer is accepted where the callee takes a pointer; only the second argument added
  // below makes the call wrong.
  Id<LirNode> address = lirIntConst(module, Int64, 0);
  Id<LirNode> call = lirCallFunction(module, callee, {address});
  lirReturn(module);
  EXPECT_EQ(verifyLowIr(module), "");
  lirSetOperands(module, call, {address, address});
  EXPECT_NE(verifyLowIr(module), "");
}

TEST(ControlFlow, DominatorsStandOnEveryPath) {
  // The fixed seed gives the same graphs in every run, so the graph number in a failure message is
  // enough to find it again.
  uint32_t random = 1;
  auto below = [&random](int limit) {
    random = random * 1'664'525 + 1'013'904'223;
    // Scales 32 random bits to 0 up to limit - 1 by keeping the high half of the product. The
    // first call, with limit 12, has 1015568748 in `random` and gives 2, so the first graph has 4
    // blocks.
    return int(uint64_t(random) * uint64_t(limit) >> 32);
  };
  for (int graph = 0; graph < 500; graph++) {
    int size = 2 + below(12);
    BlockEdges successors(size_t(size), std::vector<int>{});
    // With 4 blocks this makes 2 to 9 attempts. Repeated edges are dropped, while loops to the
    // same block and edges back to block 0 may occur.
    for (int edge = below(size * 2) + size / 2; edge > 0; edge--) {
      std::vector<int>& from = successors[size_t(below(size))];
      int to = below(size);
      if (std::find(from.begin(), from.end(), to) == from.end()) from.push_back(to);
    }
    // The blocks that can be reached without passing `closed`.
    auto reach = [&](int closed) {
      std::vector<bool> reached(static_cast<size_t>(size));
      std::vector<int> work{0};
      while (!work.empty()) {
        int block = work.back();
        work.pop_back();
        // A closed block is never marked as reached, not even when it is the start.
        if (block == closed || reached[size_t(block)]) continue;
        reached[size_t(block)] = true;
        work.insert(work.end(), successors[size_t(block)].begin(), successors[size_t(block)].end());
      }
      return reached;
    };
    DominatorTree tree = computeDominators(successors, reversedEdges(successors));
    // No block has the number -1, so nothing is closed and this finds all that block 0 leads to.
    std::vector<bool> all = reach(-1);
    for (int a = 0; a < size; a++) {
      std::vector<bool> others = reach(a);
      for (int b = 0; b < size; b++) {
        if (!all[size_t(a)] || !all[size_t(b)]) continue;
        // By definition, a dominates b when b cannot be reached once a is closed. That makes each
        // block dominate itself, and block 0 dominate all. Blocks that cannot be reached at all
        // are skipped above, since the search would call them dominated by everything.
        ASSERT_EQ(tree.dominates(a, b), !others[size_t(b)]) << graph << ": " << a << ", " << b;
      }
    }
  }
}

}  // namespace rung
