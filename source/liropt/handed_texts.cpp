#include <algorithm>
#include <tuple>

#include "lir/control_flow.h"
#include "lir/runtime_layout.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"

// A function that hands a text on to itself reads letters of the same text in all its calls. Asked
// once, whether the text is plain need not be asked for each letter, and what stays the same of the
// text is read once for each call.
namespace rung {
namespace {

constexpr int maximumNodes = 2000;  // of a function that gets a copy
constexpr std::string_view plainSuffix = ".plain";
constexpr std::string_view slowSuffix = ".letters";

/// A pointer that a function takes. Row 0 of the list stands for whoever calls from outside.
struct HandedPointer {
  Id<LirFunction> function{};
  int index = 0;
  bool isText = false;     // the function reads letters of it
  bool mayChange = false;  // or become known to others
};

/// A function that leaves its work to one of two others.
struct Separation {
  Id<LirFunction> function{};
  Id<LirFunction> plain{};   // for plain texts
  Id<LirFunction> slow{};    // when one of them is not
  std::vector<int> texts{};  // the parameters that count
};

struct TextSearch {
  LirOptimizer& optimizer;
  Id<LirFunction> findLetter{};
  std::vector<HandedPointer> pointers{1};
  BlockEdges handedTo{1};                     // as which parameters they go on
  SideColumn<LirFunction, int> firstPointer;  // the row of parameter 0
};

bool isLetterRead(const LirOptimizer& optimizer, Id<LirFunction> findLetter, Id<LirNode> node) {
  return isTextRead(optimizer, node) ||
         (findLetter && calleeFunction(optimizer, node) == findLetter);
}

/// Notes what a call does with a pointer that it gets.
void noteArgument(TextSearch& search, int row, Id<LirNode> call, size_t index) {
  LirOptimizer& optimizer = search.optimizer;
  HandedPointer& pointer = search.pointers[size_t(row)];
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  if (index == 0 && isLetterRead(optimizer, search.findLetter, call)) {
    pointer.isText = true;
    return;
  }
  if (!callee || lirCallSignature(nodeAt(optimizer, call))) {
    pointer.mayChange = true;
    return;
  }
  if (optimizer.facts[callee].role != ReferenceRole::None) return;
  ParameterFacts facts = argumentFacts(optimizer, call, index);
  if (facts.isOnlyRead && !facts.escapes) return;
  if (search.firstPointer[callee] == 0) {
    pointer.mayChange = true;
  } else {
    search.handedTo[size_t(row)].push_back(search.firstPointer[callee] + int(index));
  }
}

/// Whether the node leaves the text behind the address as it is. Counts of references do not
/// matter.
bool onlyLooks(const LirOptimizer& optimizer, const LirNode& node, Id<LirNode> address) {
  switch (node.kind) {
    case LirOpKind::Load:
    case LirOpKind::IntCompare: return true;
    case LirOpKind::Offset: return node.a == address && isIntConstant(optimizer, node.b);
    case LirOpKind::Store:
      return node.a != address && !isMarked(node) && splitAddress(optimizer, address).offset == 0;
    default: return false;
  }
}

void noteUses(TextSearch& search, Id<LirFunction> function) {
  LirOptimizer& optimizer = search.optimizer;
  setCurrentFunction(optimizer, function);
  int32_t firstMark = optimizer.lastMark + 1;
  optimizer.lastMark += int32_t(optimizer.module.functions[function].parameterTypes.size()) + 1;
  for (Id<LirNode> node : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    if (nodeAt(optimizer, node).kind == LirOpKind::Parameter) {
      optimizer.mark[node] = firstMark + int32_t(nodeAt(optimizer, node).immediate);
    }
  }
  auto rowOf = [&](Id<LirNode> value) {
    int32_t mark = optimizer.mark[splitAddress(optimizer, value).base];
    return mark < firstMark ? 0 : search.firstPointer[function] + mark - firstMark;
  };
  forEachNode(optimizer, [&](Id<LirNode> id) {
    const LirNode& node = nodeAt(optimizer, id);
    if (node.kind == LirOpKind::Call) {
      std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, node);
      for (size_t i = 0; i < arguments.size(); i++) {
        int row = rowOf(arguments[i]);
        if (row == 0) continue;
        if (nodeAt(optimizer, arguments[i]).kind == LirOpKind::Parameter) {
          noteArgument(search, row, id, i);
        } else {
          search.pointers[size_t(row)].mayChange = true;
        }
      }
      return;
    }
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      int row = rowOf(value);
      if (row != 0 && !onlyLooks(optimizer, node, value)) {
        search.pointers[size_t(row)].mayChange = true;
      }
    }
  });
}

bool mayGetCopy(const LirOptimizer& optimizer, Id<LirFunction> id) {
  const LowIrModule& module = optimizer.module;
  const LirFunction& function = module.functions[id];
  if (function.blocks.empty() || function.text.empty() || function.signature ||
      function.convention != LirCallConvention::Own || isSpecialFunction(module, id)) {
    return false;
  }
  int nodes = 0;
  for (Id<LirBlock> block : function.blocks) nodes += int(module.blocks[block].nodes.size());
  return nodes <= maximumNodes;
}

/// Whoever hands a pointer on to where it may change lets it change, too.
void spreadChanges(TextSearch& search) {
  BlockEdges givers = reversedEdges(search.handedTo);
  std::vector<int> work;
  for (size_t i = 1; i < search.pointers.size(); i++) {
    if (search.pointers[i].mayChange) work.push_back(int(i));
  }
  while (!work.empty()) {
    int row = work.back();
    work.pop_back();
    for (int giver : givers[size_t(row)]) {
      if (!std::exchange(search.pointers[size_t(giver)].mayChange, true)) work.push_back(giver);
    }
  }
}

/// The functions to which texts come back.
std::vector<Separation> findSeparations(LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  TextSearch search{.optimizer = optimizer,
                    .findLetter = findLibraryFunction(module, RuntimeFunction::StringFindChar),
                    .firstPointer = {module.functions.size(), 0}};
  for (Id<LirFunction> function : module.functions.ids()) {
    if (!mayGetCopy(optimizer, function)) continue;
    search.firstPointer[function] = int(search.pointers.size());
    for (size_t i = 0; i < module.functions[function].parameterTypes.size(); i++) {
      search.handedTo[0].push_back(int(search.pointers.size()));
      search.pointers.push_back({.function = function, .index = int(i)});
      search.handedTo.emplace_back();
    }
  }
  for (Id<LirFunction> function : module.functions.ids()) {
    if (search.firstPointer[function] != 0) noteUses(search, function);
  }
  spreadChanges(search);
  std::vector<std::vector<int>> circles = findCircles(search.handedTo);
  for (size_t i = 1; i < search.handedTo.size(); i++) {
    if (std::ranges::count(search.handedTo[i], int(i)) > 0) circles.push_back({int(i)});
  }
  std::vector<bool> isPlain(search.pointers.size());
  for (const std::vector<int>& circle : circles) {
    auto isText = [&search](int row) { return search.pointers[size_t(row)].isText; };
    if (std::ranges::none_of(circle, isText)) continue;
    for (int row : circle) isPlain[size_t(row)] = !search.pointers[size_t(row)].mayChange;
  }
  std::vector<Separation> separations;
  for (size_t i = 1; i < isPlain.size(); i++) {
    if (!isPlain[i]) continue;
    const HandedPointer& text = search.pointers[i];
    if (separations.empty() || separations.back().function != text.function) {
      separations.push_back({.function = text.function});
    }
    separations.back().texts.push_back(text.index);
  }
  return separations;
}

/// The parameter of the current function.
Id<LirNode> parameterAt(LirOptimizer& optimizer, int index) {
  for (Id<LirNode> node : nodesOf(optimizer, currentBlocks(optimizer)[0])) {
    const LirNode& row = nodeAt(optimizer, node);
    if (row.kind == LirOpKind::Parameter && row.immediate == index) return node;
  }
  Id<LirNode> added =
      lirAppendNode(optimizer.module, LirOpKind::Parameter,
                    optimizer.module.functions[optimizer.function].parameterTypes[size_t(index)]);
  nodeAt(optimizer, added).immediate = index;
  growNodeTables(optimizer);
  std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, currentBlocks(optimizer)[0]);
  nodes.insert(nodes.begin(), added);
  return added;
}

Id<LirNode> readWord(NodeWriter writer, Id<LirNode> text, int64_t offset, LirValueType type) {
  Id<LirNode> address =
      writer.write(LirOpKind::Offset, LirValueType::Pointer, text, writer.number(offset));
  Id<LirNode> word = writer.write(LirOpKind::Load, type, address);
  nodeAt(writer.optimizer, word).code = 1;  // marked
  return word;
}

bool isSteadyWord(int64_t offset) {
  return offset == TextObject::size || offset == TextObject::count || offset == TextObject::data;
}

/// Reads the letter where it stands, or fails. Returns the block behind it.
void readPlainLetter(LirOptimizer& optimizer, Id<LirNode> text, Id<LirBlock> block, Id<LirNode> call,
                     std::vector<Id<LirBlock>>& added) {
  Id<LirNode> index = lirOperand(optimizer.module, nodeAt(optimizer, call), 1);
  Id<LirBlock> rest = splitAtCall(optimizer, block, call);
  Id<LirNode> failure = copyNode(optimizer, call);
  Id<LirBlock> failing = newBlock(
      optimizer,
      {failure, lirAppendNode(optimizer.module, LirOpKind::Unreachable, LirValueType::None)});
  growNodeTables(optimizer);
  NodeWriter writer{optimizer, &nodesOf(optimizer, block)};
  writer.choose(LirCompareCode::UnsignedLess, index,
                readWord(writer, text, TextObject::count, LirValueType::Int64), rest, failing);
  std::vector<Id<LirNode>> reading;
  writer.nodes = &reading;
  Id<LirNode> address = writer.write(LirOpKind::Offset, LirValueType::Pointer,
                                     readWord(writer, text, TextObject::data, LirValueType::Pointer), index);
  Id<LirNode> byte = writer.write(LirOpKind::Load, LirValueType::Int8, address);
  optimizer.replacement[call] =
      writer.write(LirOpKind::ZeroExtend, nodeAt(optimizer, call).type, byte);
  std::vector<Id<LirNode>>& behind = nodesOf(optimizer, rest);
  behind.insert(behind.begin(), reading.begin(), reading.end());
  added.push_back(rest);
  added.push_back(failing);
}

/// Lets the current function rely on it that these texts are plain.
void relyOnPlainTexts(LirOptimizer& optimizer, const std::vector<int>& parameters) {
  Id<LirFunction> findLetter =
      findLibraryFunction(optimizer.module, RuntimeFunction::StringFindChar);
  struct PlainText { Id<LirNode> text; };
  std::vector<PlainText> texts;
 std::vector<Id<LirNode>> reading;
  for (int index : parameters) {
    texts.push_back({parameterAt(optimizer, index)});
  }
  auto textOf = [&texts](Id<LirNode> value) -> PlainText* {
    auto found = std::ranges::find(texts, value, &PlainText::text);
    return found == texts.end() ? nullptr : &*found;
  };
  std::vector<Id<LirBlock>> added;
  for (Id<LirBlock> block : std::vector(currentBlocks(optimizer))) {
    std::vector<Id<LirNode>> reads;
    for (Id<LirNode> id : std::vector(nodesOf(optimizer, block))) {
      const LirNode& node = nodeAt(optimizer, id);
      if (node.kind == LirOpKind::Load) {
        SplitAddress address = splitAddress(optimizer, node.a);
        PlainText* text = textOf(address.base);
        if (text != nullptr && isSteadyWord(address.offset)) {
          if (address.offset == TextObject::size) {
            reading.clear();
            Id<LirNode> w = readWord({optimizer, &reading}, text->text, TextObject::count, node.type);
            optimizer.replacement[id] = w;
            auto& nn = nodesOf(optimizer, block);
            nn.insert(std::ranges::find(nn, id), reading.begin(), reading.end());
          }
        }
      } else if (isLetterRead(optimizer, findLetter, id) &&
                 textOf(lirOperand(optimizer.module, node, 0)) != nullptr) {
        reads.push_back(id);
      }
    }
    for (; !reads.empty(); reads.pop_back()) {
      PlainText* text = textOf(lirOperand(optimizer.module, nodeAt(optimizer, reads.back()), 0));
      readPlainLetter(optimizer, text->text, block, reads.back(), added);
    }
  }
  addBlocks(optimizer, added);
  placeNewConstants(optimizer);
  applyReplacements(optimizer);
}

/// Lets the current function, which relies on what is known of its texts, call the others directly
/// that rely on the same.
void callDirectly(LirOptimizer& optimizer, const Separation& own,
                  const Map<Id<LirFunction>, const Separation*>& separations, bool isPlain) {
  const LowIrModule& module = optimizer.module;
  std::vector<Id<LirNode>> texts;
  for (int index : own.texts) texts.push_back(parameterAt(optimizer, index));
  forEachNode(optimizer, [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    Id<LirFunction> callee = calleeFunction(optimizer, id);
    const Separation* other = callee ? separations.valueOr(callee, nullptr) : nullptr;
    if (other == nullptr || lirCallSignature(node)) return;
    std::vector<Id<LirNode>> given;
    for (int index : other->texts) given.push_back(lirOperand(module, node, index));
    // One text that is not plain is enough, but which one that is nobody knows.
    const auto& [needed, known] = isPlain ? std::tie(given, texts) : std::tie(texts, given);
    bool isKnown = std::ranges::all_of(
        needed, [&known](Id<LirNode> text) { return std::ranges::count(known, text) > 0; });
    if (isKnown) node.symbol = module.functions[isPlain ? other->plain : other->slow].symbol;
  });
}

/// Lets the current function, which is empty, do nothing but ask whether the texts are plain.
void choosePlain(LirOptimizer& optimizer, const Separation& separation) {
  LowIrModule& module = optimizer.module;
  lirSetFunction(module, separation.function);
  setCurrentFunction(optimizer, separation.function);
  const LirFunction& function = module.functions[separation.function];
  std::vector<Id<LirNode>> parameters;
  for (size_t i = 0; i < function.parameterTypes.size(); i++) {
    parameters.push_back(lirParam(module, int64_t(i), function.parameterTypes[i]));
  }
  auto callAndReturn = [&](Id<LirFunction> callee) {
    Id<LirNode> result = lirCallFunction(module, callee, parameters);
    lirReturn(module, hasValue(module.nodes[result]) ? result : Id<LirNode>{});
  };
  Id<LirBlock> slow = lirNewBlock(module);
  PathWriter path{{.optimizer = optimizer}, slow};
  path.enter(function.blocks[0]);
  for (int index : separation.texts) {
    Id<LirNode> text = parameters[size_t(index)];
    path.require(LirCompareCode::NotEqual, text,
                 makeIntConstant(optimizer, module.nodes[text].type, 0));
    Id<LirNode> size = readWord(path, text, TextObject::size, LirValueType::Int64);
    path.require(LirCompareCode::Equal, size,
                 readWord(path, text, TextObject::count, LirValueType::Int64));
  }
  module.currentBlock = path.block;
  callAndReturn(separation.plain);
  module.currentBlock = slow;
  callAndReturn(separation.slow);
  growNodeTables(optimizer);
  addBlocks(optimizer, path.added);
  placeNewConstants(optimizer);
  layoutBlocks(optimizer);
}

/// Makes a function like the current one, without a body.
Id<LirFunction> newFunctionLike(LirOptimizer& optimizer, std::string_view suffix) {
  LowIrModule& module = optimizer.module;
  const LirFunction& model = module.functions[optimizer.function];
  Id<LirFunction> added = lirNewFunction(module, Text(joinTexts(model.linkName, suffix)),
                                         model.parameterTypes, model.resultType, model.text);
  module.functions[added].location = model.location;
  optimizer.facts.growTo(module.functions.size(), {});
  optimizer.facts[added] = optimizer.facts[optimizer.function];
  optimizer.facts[added].addressTaken = false;
  return added;
}

}  // namespace

void separatePlainTexts(LirOptimizer& optimizer) {
  LowIrModule& module = optimizer.module;
  if (!module.compactCalls || !optimizer.known.stringAt) return;
  std::vector<Separation> separations = findSeparations(optimizer);
  Map<Id<LirFunction>, const Separation*> separationOf;
  for (Separation& separation : separations) {
    setCurrentFunction(optimizer, separation.function);
    separation.plain = newFunctionLike(optimizer, plainSuffix);
    separation.slow = newFunctionLike(optimizer, slowSuffix);
    module.functions[separation.plain].blocks = copyBody(optimizer);
    module.functions[separation.slow].blocks =
        std::exchange(module.functions[separation.function].blocks, {});
    separationOf.add(separation.function, &separation);
  }
  for (const Separation& separation : separations) {
    setCurrentFunction(optimizer, separation.slow);
    callDirectly(optimizer, separation, separationOf, false);
    setCurrentFunction(optimizer, separation.plain);
    callDirectly(optimizer, separation, separationOf, true);
    relyOnPlainTexts(optimizer, separation.texts);
    for (Id<LirBlock> block : currentBlocks(optimizer)) {
      const std::vector<Id<LirNode>>& nodes = nodesOf(optimizer, block);
      Id<LirNode> end = terminatorOf(optimizer, block, LirOpKind::Return);
      if (end && nodes.size() > 1 && isOwnCall(optimizer, nodes[nodes.size() - 2]))
        nodeAt(optimizer, end).isSlowPath = true;
    }
    runPass(optimizer, "numberValues", numberValues);
    runPass(optimizer, "removeRedundantLoads", removeRedundantLoads);
    runPass(optimizer, "numberValues", numberValues);
    runPass(optimizer, "decideBranches", decideBranches, AfterPass::Simplify);
    runFunctionPasses(optimizer);
  }
  for (const Separation& separation : separations) choosePlain(optimizer, separation);
}

}  // namespace rung
