#include <algorithm>
#include <array>
#include <optional>
#include <tuple>

#include "lir/symbol_names.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"
#include "support/hash.h"

// What "match" and chains of "if" ask of a letter or another small number: each value leads to one
// of two places, or to one place with some constant. A table says which, in one step and without
// jumps that no processor can foresee. Choices between values may ask for a part of that.
namespace rung {
namespace {

constexpr int64_t fewestTests = 3;        // between two ways
constexpr int64_t fewestTestsOfMany = 4;  // among more
constexpr size_t mostBlocks = 64;
constexpr size_t mostNodes = 8;  // of a block besides its end
constexpr int deepestChoice = 8;
/// To look at for one value. Selects may choose between the same ones again and again; no condition
/// that is as deep as that takes more.
constexpr int mostChoices = 1 << deepestChoice;
constexpr uint64_t largestTable = 256;

/// Asks whether `root + added` compares to `constant`, as numbers of `bits`.
struct RootTest {
  Id<LirNode> root{};
  LirCompareCode code{};
  int64_t added = 0;
  int64_t constant = 0;
  int bits = 0;
};

/// Tests of one value that lead to each other, from the first one on.
struct TestRegion {
  Id<LirNode> root{};
  std::vector<Id<LirBlock>> blocks;
  Map<Id<LirBlock>, Id<LirNode>> conditions;  // none: the block only leads on
  Map<Id<LirNode>, RootTest> tests;           // by the compare
};

/// Where control leaves a region when its root has the value.
struct WayOut {
  const TestRegion* region = nullptr;
  uint64_t value = 0;
  Id<LirBlock> from{};
  Id<LirBlock> target{};
};

/// Which way each value of the root takes: `ways` has those from `first` on.
struct ChoiceTable {
  uint64_t first = 0;
  std::vector<uint8_t> ways;  // of `outs`
  bool coversAll = false;     // else the last one is for all other values
  std::vector<WayOut> outs;
};

std::optional<RootTest> matchTest(const LirOptimizer& optimizer, Id<LirNode> condition) {
  const LirNode& compare = nodeAt(optimizer, condition);
  if (compare.kind != LirOpKind::IntCompare || !isIntConstant(optimizer, compare.b)) return {};
  RootTest test{.root = compare.a,
                .code = compareCode(compare),
                .constant = nodeAt(optimizer, compare.b).immediate,
                .bits = bitsOf(nodeAt(optimizer, compare.a).type)};
  if (nodeAt(optimizer, test.root).type == LirValueType::Pointer) return {};
  std::tie(test.root, test.added) = splitSum(optimizer, test.root);
  const LirNode& extended = nodeAt(optimizer, test.root);
  if (extended.kind == LirOpKind::ZeroExtend) test.root = extended.a;
  return test;
}

bool holds(const RootTest& test, uint64_t value) {
  return compareNumbers(test.code, int64_t(value + uint64_t(test.added)), test.constant, test.bits);
}

/// The least values from which on the answer of the test may differ from the one for the value
/// before.
std::array<uint64_t, 3> changesOf(const RootTest& test) {
  auto constant = uint64_t(test.constant);
  uint64_t least = isSignedCompare(test.code) ? uint64_t(1) << (test.bits - 1) : 0;
  std::array<uint64_t, 3> changes{constant, constant + 1, least};
  for (uint64_t& change : changes) {
    change = truncateUnsigned(change - uint64_t(test.added), test.bits);
  }
  return changes;
}

/// Whether all that the block does besides its end can happen at any time, and quickly.
bool onlyComputes(const LirOptimizer& optimizer, Id<LirBlock> block) {
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[block].nodes;
  return !nodes.empty() && nodes.size() <= mostNodes + 1 &&
         std::all_of(nodes.begin(), nodes.end() - 1, [&optimizer](Id<LirNode> id) {
           switch (nodeAt(optimizer, id).kind) {
             case LirOpKind::IntConstant:
             case LirOpKind::Add:
             case LirOpKind::Subtract:
             case LirOpKind::IntCompare:
             case LirOpKind::Select:
             case LirOpKind::Truncate:
             case LirOpKind::ZeroExtend: return true;
             default: return false;
           }
         });
}

/// Notes the tests that the condition is made of. False when it asks for more than the root.
bool noteTests(const LirOptimizer& optimizer, TestRegion& region, Id<LirNode> condition,
               int depth = 0) {
  if (isIntConstant(optimizer, condition) || region.tests.contains(condition)) return true;
  const LirNode& choice = nodeAt(optimizer, condition);
  if (choice.kind == LirOpKind::Select) {
    return depth < deepestChoice &&
           std::ranges::all_of(std::array{choice.a, choice.b, choice.c}, [&](Id<LirNode> part) {
             return noteTests(optimizer, region, part, depth + 1);
           });
  }
  std::optional<RootTest> test = matchTest(optimizer, condition);
  if (!test || test->root != region.root) return false;
  region.tests.add(condition, *test);
  return true;
}

/// Selects that ask for the root do so as tests do.
void noteChoices(const LirOptimizer& optimizer, TestRegion& region, Id<LirBlock> block) {
  for (Id<LirNode> id : optimizer.module.blocks[block].nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Select) noteTests(optimizer, region, node.a);
  }
}

/// Follows selects when the root has the value.
struct ChoiceReader {
  const LirOptimizer& optimizer;
  const TestRegion& region;
  uint64_t value = 0;
  int choicesLeft = mostChoices;

  /// Whether the condition holds; none when it asks for more than the root.
  std::optional<bool> findTruth(Id<LirNode> condition) {
    condition = chosenValue(condition);
    if (const RootTest* test = region.tests.find(condition)) return holds(*test, value);
    if (!isIntConstant(optimizer, condition)) return {};
    return !isConstant(optimizer, condition, 0);
  }
  /// What selects choose, as far as they ask for nothing else.
  Id<LirNode> chosenValue(Id<LirNode> node) {
    while (nodeAt(optimizer, node).kind == LirOpKind::Select && choicesLeft > 0) {
      choicesLeft--;
      const LirNode& choice = nodeAt(optimizer, node);
      std::optional<bool> truth = findTruth(choice.a);
      if (!truth) break;
      node = *truth ? choice.b : choice.c;
    }
    return node;
  }
};

/// Adds the block when it only tests the root or leads on.
bool addToRegion(const LirOptimizer& optimizer, TestRegion& region, Id<LirBlock> block) {
  const std::vector<int>& sources =
      optimizer.graph.predecessors[size_t(optimizer.blockPosition[block])];
  bool isInside = std::ranges::all_of(sources, [&](int source) {
    return region.conditions.contains(optimizer.graph.blocks[size_t(source)]);
  });
  if (!isInside || !onlyComputes(optimizer, block)) return false;
  Id<LirNode> condition{};
  if (Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch)) {
    condition = nodeAt(optimizer, choice).a;
    if (!noteTests(optimizer, region, condition)) return false;
  } else if (!terminatorOf(optimizer, block, LirOpKind::Branch)) {
    return false;
  }
  noteChoices(optimizer, region, block);
  region.conditions.add(block, condition);
  region.blocks.push_back(block);
  return true;
}

/// `size`: how many blocks it may have.
std::optional<TestRegion> findRegion(const LirOptimizer& optimizer, Id<LirBlock> head,
                                     size_t size) {
  Id<LirNode> choice = terminatorOf(optimizer, head, LirOpKind::ConditionalBranch);
  if (!choice) return {};
  Id<LirNode> condition = nodeAt(optimizer, choice).a;
  Id<LirNode> first = condition;
  while (nodeAt(optimizer, first).kind == LirOpKind::Select) first = nodeAt(optimizer, first).a;
  std::optional<RootTest> test = matchTest(optimizer, first);
  if (!test) return {};
  TestRegion region{.root = test->root, .blocks = {head}};
  if (!noteTests(optimizer, region, condition)) return {};
  region.conditions.add(head, condition);
  for (size_t i = 0; i < region.blocks.size(); i++) {
    const LirNode& end = nodeAt(optimizer, blockTerminator(optimizer, region.blocks[i]));
    for (Id<LirBlock> next : lirSuccessors(optimizer.module, end)) {
      if (region.blocks.size() < size && !region.conditions.contains(next)) {
        addToRegion(optimizer, region, next);
      }
    }
  }
  return region.tests.size() >= fewestTests ? std::optional(std::move(region)) : std::nullopt;
}

WayOut followValue(const LirOptimizer& optimizer, const TestRegion& region, uint64_t value) {
  Id<LirBlock> block = region.blocks[0];
  while (true) {
    const LirNode& end = nodeAt(optimizer, blockTerminator(optimizer, block));
    Id<LirNode> condition = *region.conditions.find(block);
    Id<LirBlock> next = !condition || *ChoiceReader{optimizer, region, value}.findTruth(condition)
                            ? end.target
                            : end.falseTarget;
    if (next == region.blocks[0] || !region.conditions.contains(next)) {
      return {&region, value, block, next};
    }
    block = next;
  }
}

Id<LirNode> phiValue(const LirOptimizer& optimizer, Id<LirNode> phi, const WayOut& way) {
  Id<LirNode> value = lirPhiValueFor(optimizer.module, nodeAt(optimizer, phi), way.from);
  return ChoiceReader{optimizer, *way.region, way.value}.chosenValue(value);
}

bool isSameWay(const LirOptimizer& optimizer, const WayOut& a, const WayOut& b) {
  return a.target == b.target &&
         std::ranges::all_of(lirBlockPhis(optimizer.module, a.target), [&](Id<LirNode> phi) {
           return phiValue(optimizer, phi, a) == phiValue(optimizer, phi, b);
         });
}

/// What the function returns behind the way; none when it does more first.
Id<LirNode> returnedBehind(const LirOptimizer& optimizer, const WayOut& out) {
  Id<LirNode> end = terminatorOf(optimizer, out.target, LirOpKind::Return);
  const std::vector<Id<LirNode>>& nodes = optimizer.module.blocks[out.target].nodes;
  bool onlyReturns =
      end && std::all_of(nodes.begin(), nodes.end() - 1, [&](Id<LirNode> id) {
        return nodeAt(optimizer, id).kind == LirOpKind::Phi || isIntConstant(optimizer, id);
      });
  if (!onlyReturns) return {};
  Id<LirNode> value = nodeAt(optimizer, end).a;
  bool isOwnPhi = value && nodeAt(optimizer, value).kind == LirOpKind::Phi &&
                  std::ranges::find(nodes, value) != nodes.end();
  return isOwnPhi ? phiValue(optimizer, value, out) : value;
}

bool fitsTable(const LirOptimizer& optimizer, Id<LirNode> value) {
  if (!isIntConstant(optimizer, value)) return false;
  int64_t number = signedConstant(optimizer, value);
  return nodeAt(optimizer, value).type != LirValueType::Pointer && number >= INT32_MIN &&
         number <= INT32_MAX;
}

/// Whether numbers that a table can hold are all that tells the ways apart.
bool differByNumbers(const LirOptimizer& optimizer, const WayOut& a, const WayOut& b) {
  auto areNumbers = [&optimizer](Id<LirNode> x, Id<LirNode> y) {
    return x == y || (fitsTable(optimizer, x) && fitsTable(optimizer, y));
  };
  if (a.target != b.target) {
    Id<LirNode> x = returnedBehind(optimizer, a);
    return x && areNumbers(x, returnedBehind(optimizer, b));
  }
  return std::ranges::all_of(lirBlockPhis(optimizer.module, a.target), [&](Id<LirNode> phi) {
    return areNumbers(phiValue(optimizer, phi, a), phiValue(optimizer, phi, b));
  });
}

std::optional<ChoiceTable> tabulate(const LirOptimizer& optimizer, const TestRegion& region) {
  int bits = bitsOf(nodeAt(optimizer, region.root).type);
  uint64_t greatest = truncateUnsigned(~uint64_t(0), bits);
  std::vector<uint64_t> starts{0};
  for (const auto& [compare, test] : region.tests) {
    for (uint64_t change : changesOf(test)) {
      bool isReal =
          change > 0 && change <= greatest && holds(test, change) != holds(test, change - 1);
      if (isReal) starts.push_back(change);
    }
  }
  std::ranges::sort(starts);
  starts.erase(std::unique(starts.begin(), starts.end()), starts.end());
  if (starts.size() < 2 || starts.back() - starts[1] >= largestTable) return {};
  ChoiceTable table;
  std::vector<uint8_t> ways;
  for (uint64_t start : starts) {
    WayOut out = followValue(optimizer, region, start);
    auto known = std::ranges::find_if(
        table.outs, [&](const WayOut& other) { return isSameWay(optimizer, out, other); });
    ways.push_back(uint8_t(known - table.outs.begin()));
    if (known != table.outs.end()) continue;
    table.outs.push_back(out);
    // A branch can only tell two ways apart.
    bool needsNumbers = table.outs.size() > 2;
    if (needsNumbers && !(differByNumbers(optimizer, table.outs[0], table.outs[1]) &&
                          differByNumbers(optimizer, table.outs[0], out))) {
      return {};
    }
  }
  table.coversAll = greatest < largestTable;
  if (!table.coversAll && ways.front() == ways.back()) table.first = starts[1];
  uint64_t last = table.coversAll ? greatest : starts.back();
  if (last - table.first >= largestTable) return {};
  size_t at = 0;
  for (uint64_t i = 0; i <= last - table.first; i++) {
    while (at + 1 < starts.size() && starts[at + 1] <= table.first + i) at++;
    table.ways.push_back(ways[at]);
  }
  return table;
}

/// A number for each way out.
using WayNumbers = std::vector<int64_t>;

/// What `valueOf` finds for the ways; none unless a table can hold all of it.
template <typename ValueOf>
std::optional<WayNumbers> constantsOf(const LirOptimizer& optimizer,
                                      const std::vector<WayOut>& outs, ValueOf valueOf) {
  WayNumbers numbers;
  for (const WayOut& out : outs) {
    Id<LirNode> value = valueOf(out);
    if (!fitsTable(optimizer, value)) return {};
    numbers.push_back(signedConstant(optimizer, value));
  }
  return numbers;
}

/// In what form a table holds the numbers.
struct TableForm {
  LirValueType type = LirValueType::Int8;
  bool isSigned = false;

  int bytes() const { return sizeOf(type); }
};

TableForm findTableForm(const WayNumbers& numbers) {
  auto [least, greatest] = std::ranges::minmax(numbers);
  bool isSigned = least < 0;
  for (LirValueType type : {LirValueType::Int8, LirValueType::Int16}) {
    int64_t limit = int64_t(1) << (bitsOf(type) - (isSigned ? 1 : 0));
    if (greatest < limit && least >= -limit) return {type, isSigned};
  }
  return {LirValueType::Int32, isSigned};
}

/// Puts the number of the way that the root takes behind what the block does.
class TableReader {
 public:
  TableReader(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> root,
              const ChoiceTable& table)
      : optimizer_(optimizer), block_(block), table_(table) {
    std::vector<Id<LirNode>> nodes;
    NodeWriter writer{optimizer, &nodes};
    index_ = root;
    if (bitsOf(nodeAt(optimizer, root).type) < 64) {
      index_ = writer.write(LirOpKind::ZeroExtend, LirValueType::Int64, root);
    }
    if (table.first != 0) {
      index_ = writer.compute(LirOpKind::Add, index_, writer.number(-int64_t(table.first)));
    }
    if (!table.coversAll) {
      Id<LirNode> last = writer.number(int64_t(table.ways.size()) - 1);
      index_ = writer.select(LirCompareCode::UnsignedLess, index_, last, index_, last);
    }
    insertBeforeTerminator(optimizer, block, nodes);
    growNodeTables(optimizer);
  }

  Id<LirNode> read(const WayNumbers& numbers, LirValueType type) {
    TableForm form = findTableForm(numbers);
    std::vector<Id<LirNode>> nodes;
    NodeWriter writer{optimizer_, &nodes};
    Id<LirNode> start = writer.write(LirOpKind::SymbolAddress, LirValueType::Pointer);
    nodeAt(optimizer_, start).symbol = tableOf(numbers, form);
    Id<LirNode> distance = index_;
    if (form.bytes() > 1) {
      distance = writer.compute(LirOpKind::Multiply, index_, writer.number(form.bytes()));
    }
    Id<LirNode> place = writer.write(LirOpKind::Offset, LirValueType::Pointer, start, distance);
    Id<LirNode> number = writer.write(LirOpKind::Load, form.type, place);
    auto [least, greatest] = std::ranges::minmax(numbers);
    nodeAt(optimizer_, number).immediate = least >= 0 && greatest <= 1;
    if (type != form.type) {
      number =
          writer.write(form.isSigned ? LirOpKind::SignExtend : LirOpKind::ZeroExtend, type, number);
    }
    insertBeforeTerminator(optimizer_, block_, nodes);
    growNodeTables(optimizer_);
    return number;
  }

 private:
  Id<LirSymbol> tableOf(const WayNumbers& numbers, TableForm form) {
    Bytes bytes;
    for (uint8_t way : table_.ways) {
      for (int i = 0; i < form.bytes(); i++) bytes.push_back(uint8_t(numbers[way] >> (8 * i)));
    }
    LowIrModule& module = optimizer_.module;
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    Text name(joinTexts(choiceTablePrefix, hashFnv1a(hashOffsetBasis, text)));
    Id<LirSymbol> symbol = lirFindSymbol(module, name);
    if (symbol) return symbol;
    return module.globals[lirNewGlobal(module, name, bytes, 0, 1, true)].symbol;
  }

  LirOptimizer& optimizer_;
  Id<LirBlock> block_{};
  const ChoiceTable& table_;
  Id<LirNode> index_{};
};

/// What others take from the tests stays in the first block.
void gatherNodes(LirOptimizer& optimizer, const TestRegion& region) {
  for (size_t i = 1; i < region.blocks.size(); i++) {
    std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, region.blocks[i]);
    std::vector<Id<LirNode>> moved(nodes.begin(), nodes.end() - 1);
    nodes.erase(nodes.begin(), nodes.end() - 1);
    insertBeforeTerminator(optimizer, region.blocks[0], moved);
  }
}

void leaveBy(LirOptimizer& optimizer, Id<LirBlock> head, Id<LirNode> end,
             std::initializer_list<Id<LirBlock>> added) {
  for (Id<LirBlock> target :
       lirSuccessors(optimizer.module, nodeAt(optimizer, blockTerminator(optimizer, head)))) {
    dropPhiIncoming(optimizer, target, head);
  }
  nodesOf(optimizer, head).back() = end;
  addBlocks(optimizer, added);
  buildBlockGraph(optimizer);
  removeUnreachableBlocks(optimizer);
}

/// Leads to the one block behind all tests, whose phis take their constants from tables.
bool chooseConstants(LirOptimizer& optimizer, const TestRegion& region, const ChoiceTable& table) {
  Id<LirBlock> target = table.outs[0].target;
  std::span<const Id<LirNode>> span = lirBlockPhis(optimizer.module, target);
  std::vector<Id<LirNode>> phis(span.begin(), span.end());
  std::vector<std::optional<WayNumbers>> numbers;
  for (Id<LirNode> phi : phis) {
    bool isSame = std::ranges::all_of(table.outs, [&](const WayOut& out) {
      return phiValue(optimizer, phi, out) == phiValue(optimizer, phi, table.outs[0]);
    });
    numbers.push_back(isSame ? std::nullopt
                             : constantsOf(optimizer, table.outs, [&](const WayOut& out) {
                                 return phiValue(optimizer, phi, out);
                               }));
    if (!isSame && !numbers.back()) return false;
  }
  if (std::ranges::count_if(numbers, [](const auto& own) { return own.has_value(); }) > 2) {
    return false;
  }
  Id<LirBlock> head = region.blocks[0];
  gatherNodes(optimizer, region);
  TableReader reader(optimizer, head, region.root, table);
  Id<LirBlock> between = newForwardingBlock(optimizer, target);
  for (size_t i = 0; i < phis.size(); i++) {
    Id<LirNode> value = numbers[i] ? reader.read(*numbers[i], nodeAt(optimizer, phis[i]).type)
                                   : phiValue(optimizer, phis[i], table.outs[0]);
    addPhiIncoming(optimizer, phis[i], between, value);
  }
  leaveBy(optimizer, head, newBranch(optimizer, between), {between});
  return true;
}

/// Returns a constant from a table.
bool returnConstant(LirOptimizer& optimizer, const TestRegion& region, const ChoiceTable& table) {
  std::optional<WayNumbers> numbers = constantsOf(
      optimizer, table.outs, [&](const WayOut& out) { return returnedBehind(optimizer, out); });
  if (!numbers) return false;
  Id<LirBlock> head = region.blocks[0];
  gatherNodes(optimizer, region);
  Id<LirNode> end =
      copyNode(optimizer, terminatorOf(optimizer, table.outs[0].target, LirOpKind::Return));
  LirValueType type = optimizer.module.functions[optimizer.function].resultType;
  nodeAt(optimizer, end).a = TableReader(optimizer, head, region.root, table).read(*numbers, type);
  leaveBy(optimizer, head, end, {});
  return true;
}

/// Branches once.
void chooseBlock(LirOptimizer& optimizer, const TestRegion& region, const ChoiceTable& table) {
  Id<LirBlock> head = region.blocks[0];
  gatherNodes(optimizer, region);
  Id<LirNode> isSecond =
      TableReader(optimizer, head, region.root, table).read({0, 1}, LirValueType::Int8);
  std::array<Id<LirBlock>, 2> between;
  for (size_t i = 0; i < 2; i++) {
    const WayOut& out = table.outs[i];
    between[i] = newForwardingBlock(optimizer, out.target);
    for (Id<LirNode> phi : lirBlockPhis(optimizer.module, out.target)) {
      addPhiIncoming(optimizer, phi, between[i], phiValue(optimizer, phi, out));
    }
  }
  leaveBy(optimizer, head, newChoice(optimizer, isSecond, between[1], between[0]),
          {between[0], between[1]});
}

/// Whether the program asks behind the block which way control came to it.
bool asksForWay(const LirOptimizer& optimizer, Id<LirBlock> block) {
  constexpr int mostForwards = 2;
  for (int i = 0; i < mostForwards; i++) {
    Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Branch);
    bool onlyLeadsOn = end && optimizer.module.blocks[block].nodes.size() ==
                                  lirBlockPhis(optimizer.module, block).size() + 1;
    if (!onlyLeadsOn) break;
    block = nodeAt(optimizer, end).target;
  }
  Id<LirNode> choice = terminatorOf(optimizer, block, LirOpKind::ConditionalBranch);
  if (!choice) return false;
  const LirNode& compare = nodeAt(optimizer, nodeAt(optimizer, choice).a);
  std::span<const Id<LirNode>> phis = lirBlockPhis(optimizer.module, block);
  return compare.kind == LirOpKind::IntCompare && isIntConstant(optimizer, compare.b) &&
         std::ranges::find(phis, compare.a) != phis.end();
}

bool replaceRegion(LirOptimizer& optimizer, const TestRegion& region) {
  std::optional<ChoiceTable> table = tabulate(optimizer, region);
  if (!table || table->outs.size() < 2) return false;
  if (table->outs.size() > 2 && region.tests.size() < fewestTestsOfMany) return false;
  bool hasOneTarget = std::ranges::all_of(
      table->outs, [&table](const WayOut& out) { return out.target == table->outs[0].target; });
  bool needsBranch = table->outs.size() == 2 && asksForWay(optimizer, table->outs[0].target);
  if (hasOneTarget && !needsBranch && chooseConstants(optimizer, region, *table)) return true;
  if (returnConstant(optimizer, region, *table)) return true;
  if (table->outs.size() != 2) return false;
  chooseBlock(optimizer, region, *table);
  return true;
}

/// What follows behind the tests may ask for the same value again and lead to more places: then
/// some of the first blocks may do.
bool replaceTests(LirOptimizer& optimizer, Id<LirBlock> head) {
  constexpr int mostAttempts = 3;
  size_t size = mostBlocks;
  for (int i = 0; i < mostAttempts; i++) {
    std::optional<TestRegion> region = findRegion(optimizer, head, size);
    if (!region) return false;
    if (replaceRegion(optimizer, *region)) return true;
    size = region->blocks.size() - 1;
  }
  return false;
}

}  // namespace

bool takeChoicesFromTables(LirOptimizer& optimizer) {
  if (optimizer.module.functions[optimizer.function].isRare) return false;
  buildBlockGraph(optimizer);
  bool changed = false;
  for (Id<LirBlock> block : std::vector(optimizer.graph.blocks)) {
    if (optimizer.blockPosition[block] >= 0) changed |= replaceTests(optimizer, block);
  }
  if (changed) placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
