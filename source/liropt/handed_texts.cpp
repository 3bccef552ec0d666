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

constexpr size_t maximumNodes = 2000;  // of a function that gets a copy
constexpr std::string_view plainSuffix = ".plain";
constexpr std::string_view slowSuffix = ".letters";

/// A function that leaves its work to one of two others.
struct Separation {
  Id<LirFunction> function{};
  Id<LirFunction> plain{};   // for plain texts
  Id<LirFunction> slow{};    // when one of them is not
  std::vector<int> texts{};  // the parameters that count
};

/// Where pointers that functions take go on as parameters. Row 0 stands for calls from outside.
struct PointerFlow {
  SideColumn<LirFunction, int> firstRow;    // of the parameters of a function; 0: none
  std::vector<Id<LirFunction>> owners{{}};  // by row
  BlockEdges handedTo{1};
  std::vector<bool> isText{false};  // the function reads letters of it
};

bool mayBeSeparated(const LirOptimizer& optimizer, Id<LirFunction> id) {
  const LowIrModule& module = optimizer.module;
  const LirFunction& function = module.functions[id];
  if (function.blocks.empty() || function.text.empty() || function.signature ||
      function.convention != LirCallConvention::Own || isSpecialFunction(module, id)) {
    return false;
  }
  size_t nodes = 0;
  for (Id<LirBlock> block : function.blocks) nodes += module.blocks[block].nodes.size();
  return nodes <= maximumNodes;
}

/// Whether the function does nothing with what is behind the parameter but read it.
bool onlyReads(const LirOptimizer& optimizer, Id<LirFunction> function, int64_t index) {
  const std::vector<ParameterFacts>& facts = optimizer.facts[function].parameters;
  return size_t(index) < facts.size() && facts[size_t(index)].isOnlyRead &&
         !facts[size_t(index)].escapes;
}

PointerFlow findPointerFlow(const LirOptimizer& optimizer) {
  const LowIrModule& module = optimizer.module;
  PointerFlow flow{.firstRow = {module.functions.size(), 0}};
  for (Id<LirFunction> function : module.functions.ids()) {
    if (!mayBeSeparated(optimizer, function)) continue;
    flow.firstRow[function] = int(flow.owners.size());
    for (size_t i = 0; i < module.functions[function].parameterTypes.size(); i++) {
      flow.handedTo[0].push_back(int(flow.owners.size()));
      flow.owners.push_back(function);
    }
  }
  flow.handedTo.resize(flow.owners.size());
  flow.isText.resize(flow.owners.size());
  for (Id<LirFunction> function : module.functions.ids()) {
    int first = flow.firstRow[function];
    if (first == 0) continue;
    lirForEachNode(module, module.functions[function], [&](Id<LirNode> call) {
      Id<LirFunction> callee = calleeFunction(optimizer, call);
      if (!callee) return;
      std::span<const Id<LirNode>> arguments = lirOperands(module, module.nodes[call]);
      for (size_t i = 0; i < arguments.size(); i++) {
        const LirNode& argument = module.nodes[arguments[i]];
        if (argument.kind != LirOpKind::Parameter ||
            !onlyReads(optimizer, function, argument.immediate)) {
          continue;
        }
        int row = first + int(argument.immediate);
        if (i == 0 && isLetterRead(optimizer, call)) flow.isText[size_t(row)] = true;
        if (flow.firstRow[callee] != 0)
          flow.handedTo[size_t(row)].push_back(flow.firstRow[callee] + int(i));
      }
    });
  }
  return flow;
}

/// The functions to which texts come back.
std::vector<Separation> findSeparations(const LirOptimizer& optimizer) {
  PointerFlow flow = findPointerFlow(optimizer);
  std::vector<std::vector<int>> circles = findCircles(flow.handedTo);
  for (size_t row = 1; row < flow.handedTo.size(); row++) {
    if (std::ranges::count(flow.handedTo[row], int(row)) > 0) circles.push_back({int(row)});
  }
  std::vector<bool> comesBack(flow.owners.size());
  for (const std::vector<int>& circle : circles) {
    bool isText = std::ranges::any_of(circle, [&](int row) { return flow.isText[size_t(row)]; });
    for (int row : circle) comesBack[size_t(row)] = comesBack[size_t(row)] || isText;
  }
  std::vector<Separation> separations;
  for (size_t row = 1; row < comesBack.size(); row++) {
    if (!comesBack[row]) continue;
    Id<LirFunction> function = flow.owners[row];
    if (separations.empty() || separations.back().function != function) {
      separations.push_back({.function = function});
    }
    separations.back().texts.push_back(int(row) - flow.firstRow[function]);
  }
  return separations;
}

/// The parameters of the current function at these places; none for those that nobody uses.
std::vector<Id<LirNode>> parametersAt(const LirOptimizer& optimizer,
                                      const std::vector<int>& indexes) {
  std::vector<Id<LirNode>> found(indexes.size());
  for (Id<LirNode> id : optimizer.module.blocks[currentBlocks(optimizer)[0]].nodes) {
    const LirNode& node = nodeAt(optimizer, id);
    auto place = std::ranges::find(indexes, node.immediate);
    if (node.kind == LirOpKind::Parameter && place != indexes.end()) {
      found[size_t(place - indexes.begin())] = id;
    }
  }
  return found;
}

Id<LirNode> readWord(NodeWriter writer, Id<LirNode> text, int64_t offset) {
  Id<LirNode> address =
      writer.write(LirOpKind::Offset, LirValueType::Pointer, text, writer.number(offset));
  Id<LirNode> word = writer.write(LirOpKind::Load, LirValueType::Int64, address);
  nodeAt(writer.optimizer, word).code = 1;  // marked
  return word;
}

/// Reads the letter of a plain text where it stands, or makes the call that then surely fails.
void readPlainLetter(LirOptimizer& optimizer, Id<LirBlock> block, Id<LirNode> call,
                     std::vector<Id<LirBlock>>& added) {
  Id<LirNode> text = lirOperand(optimizer.module, nodeAt(optimizer, call), 0);
  Id<LirNode> index = lirOperand(optimizer.module, nodeAt(optimizer, call), 1);
  Id<LirBlock> rest = splitAtCall(optimizer, block, call);
  Id<LirBlock> failure = newBlock(
      optimizer, {copyNode(optimizer, call),
                  lirAppendNode(optimizer.module, LirOpKind::Unreachable, LirValueType::None)});
  NodeWriter writer{optimizer, &nodesOf(optimizer, block)};
  writer.choose(LirCompareCode::UnsignedLess, index, readWord(writer, text, TextObject::count),
                rest, failure);
  std::vector<Id<LirNode>> reading;
  writer.nodes = &reading;
  Id<LirNode> address =
      writer.compute(LirOpKind::Add, readWord(writer, text, TextObject::data), index);
  Id<LirNode> byte = writer.write(LirOpKind::Load, LirValueType::Int8, address);
  Id<LirNode> letter = writer.write(LirOpKind::ZeroExtend, nodeAt(optimizer, call).type, byte);
  std::vector<Id<LirNode>>& behind = nodesOf(optimizer, rest);
  behind.insert(behind.begin(), reading.begin(), reading.end());
  growNodeTables(optimizer);
  optimizer.replacement[call] = letter;
  added.push_back(rest);
  added.push_back(failure);
}

/// Lets the current function rely on it that these texts are plain: they have as many letters as
/// bytes.
void relyOnPlainTexts(LirOptimizer& optimizer, const std::vector<int>& indexes) {
  std::vector<Id<LirNode>> texts = parametersAt(optimizer, indexes);
  auto isPlain = [&texts](Id<LirNode> value) { return std::ranges::count(texts, value) > 0; };
  std::vector<Id<LirBlock>> added;
  for (Id<LirBlock> block : std::vector(currentBlocks(optimizer))) {
    std::vector<Id<LirNode>> reads;
    std::vector<Id<LirNode>> nodes;
    for (Id<LirNode> id : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, id);
      SplitAddress address;
      if (node.kind == LirOpKind::Load) address = splitAddress(optimizer, node.a);
      if (address.offset == TextObject::size && isPlain(address.base)) {
        optimizer.replacement[id] = readWord({optimizer, &nodes}, address.base, TextObject::count);
        growNodeTables(optimizer);
        continue;
      }
      if (isLetterRead(optimizer, id) && isPlain(lirOperand(optimizer.module, node, 0))) {
        reads.push_back(id);
      }
      nodes.push_back(id);
    }
    nodesOf(optimizer, block) = std::move(nodes);
    for (; !reads.empty(); reads.pop_back()) {
      readPlainLetter(optimizer, block, reads.back(), added);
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
  std::vector<Id<LirNode>> texts = parametersAt(optimizer, own.texts);
  forEachNode(optimizer, [&](Id<LirNode> id) {
    LirNode& node = nodeAt(optimizer, id);
    Id<LirFunction> callee = calleeFunction(optimizer, id);
    const Separation* other = callee ? separations.valueOr(callee, nullptr) : nullptr;
    if (other == nullptr || lirCallSignature(node)) return;
    std::vector<Id<LirNode>> given;
    for (int index : other->texts) given.push_back(lirOperand(module, node, index));
    // One text that is not plain is enough, but which one that is nobody knows.
    const std::vector<Id<LirNode>>& needed = isPlain ? given : texts;
    const std::vector<Id<LirNode>>& known = isPlain ? texts : given;
    bool isKnown = std::ranges::all_of(
        needed, [&](Id<LirNode> text) { return std::ranges::count(known, text) > 0; });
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
    Id<LirNode> size = readWord(path, text, TextObject::size);
    path.require(LirCompareCode::Equal, size, readWord(path, text, TextObject::count));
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
    module.functions[separation.slow].isRare = true;
    separationOf.add(separation.function, &separation);
  }
  for (const Separation& separation : separations) {
    setCurrentFunction(optimizer, separation.slow);
    callDirectly(optimizer, separation, separationOf, false);
    setCurrentFunction(optimizer, separation.plain);
    callDirectly(optimizer, separation, separationOf, true);
    relyOnPlainTexts(optimizer, separation.texts);
    mergeEqualValues(optimizer);
    runPass(optimizer, "decideBranches", decideBranches, AfterPass::Simplify);
    runFunctionPasses(optimizer);
  }
  for (const Separation& separation : separations) {
    choosePlain(optimizer, separation);
    // Whatever calls itself endlessly does so through the others, which fill the stack.
    module.functions[separation.function].text = {};
  }
}

}  // namespace rung
