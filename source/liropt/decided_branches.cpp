#include <utility>

#include "liropt/passes.h"

namespace rung {
namespace {

/// How two integers may relate, as bits, in the order of signed and of unsigned numbers.
enum Relation : uint8_t { Less = 1, Equal = 2, Greater = 4, Any = 7 };

struct Relations {
  uint8_t asSigned = Any;
  uint8_t asUnsigned = Any;
};

Relations relationsOf(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal: return {Equal, Equal};
    case LirCompareCode::NotEqual: return {Less | Greater, Less | Greater};
    case LirCompareCode::SignedLess: return {Less, Less | Greater};
    case LirCompareCode::SignedLessOrEqual: return {Less | Equal, Any};
    case LirCompareCode::SignedGreater: return {Greater, Less | Greater};
    case LirCompareCode::SignedGreaterOrEqual: return {Greater | Equal, Any};
    case LirCompareCode::UnsignedLess: return {Less | Greater, Less};
    case LirCompareCode::UnsignedLessOrEqual: return {Any, Less | Equal};
    case LirCompareCode::UnsignedGreater: return {Less | Greater, Greater};
    case LirCompareCode::UnsignedGreaterOrEqual: return {Any, Greater | Equal};
    default: return {};
  }
}

LirCompareCode opposite(LirCompareCode code) {
  switch (code) {
    case LirCompareCode::Equal: return LirCompareCode::NotEqual;
    case LirCompareCode::NotEqual: return LirCompareCode::Equal;
    case LirCompareCode::SignedLess: return LirCompareCode::SignedGreaterOrEqual;
    case LirCompareCode::SignedLessOrEqual: return LirCompareCode::SignedGreater;
    case LirCompareCode::SignedGreater: return LirCompareCode::SignedLessOrEqual;
    case LirCompareCode::SignedGreaterOrEqual: return LirCompareCode::SignedLess;
    case LirCompareCode::UnsignedLess: return LirCompareCode::UnsignedGreaterOrEqual;
    case LirCompareCode::UnsignedLessOrEqual: return LirCompareCode::UnsignedGreater;
    case LirCompareCode::UnsignedGreater: return LirCompareCode::UnsignedLessOrEqual;
    case LirCompareCode::UnsignedGreaterOrEqual: return LirCompareCode::UnsignedLess;
    default: failCheck("a compare of integers");
  }
}

uint8_t mirrored(uint8_t relations) {
  return uint8_t((relations & Equal) | (relations & Less ? Greater : 0) |
                 (relations & Greater ? Less : 0));
}

/// What a condition asks: how two values relate. A condition that is no compare of integers is
/// compared with nothing, and true when it is greater.
struct Question {
  std::pair<Id<LirNode>, Id<LirNode>> values;
  Relations whenTrue;
  Relations whenFalse;
};

Question questionOf(const LirOptimizer& optimizer, Id<LirNode> condition) {
  const LirNode& node = nodeAt(optimizer, condition);
  if (node.kind != LirOpKind::IntCompare) {
    return {{condition, {}}, {Greater, Greater}, {Equal, Equal}};
  }
  auto code = LirCompareCode(node.code);
  Question question{{node.a, node.b}, relationsOf(code), relationsOf(opposite(code))};
  if (node.b < node.a) {
    std::swap(question.values.first, question.values.second);
    for (Relations* relations : {&question.whenTrue, &question.whenFalse}) {
      *relations = {mirrored(relations->asSigned), mirrored(relations->asUnsigned)};
    }
  }
  return question;
}

struct DecisionState {
  LirOptimizer& optimizer;
  Map<std::pair<Id<LirNode>, Id<LirNode>>, Relations> known{};
  bool changed = false;
};

/// Puts a constant in place of a condition whose answer is known.
void decide(DecisionState& state, Id<LirNode>& condition) {
  if (isIntConstant(state.optimizer, condition)) return;
  Question question = questionOf(state.optimizer, condition);
  const Relations* known = state.known.find(question.values);
  if (known == nullptr) return;
  auto isExcluded = [known](const Relations& relations) {
    return (known->asSigned & relations.asSigned) == 0 ||
           (known->asUnsigned & relations.asUnsigned) == 0;
  };
  bool isTrue = isExcluded(question.whenFalse);
  if (!isTrue && !isExcluded(question.whenTrue)) return;
  LirValueType type = nodeAt(state.optimizer, condition).type;
  condition = makeIntConstant(state.optimizer, type, isTrue);
  state.changed = true;
}

/// What was known before a test told more.
struct Undo {
  std::pair<Id<LirNode>, Id<LirNode>> values;
  Relations before;
};

/// Notes what the only way into a block says about the choice before it.
std::vector<Undo> learnFromEdge(DecisionState& state, int block) {
  const BlockGraph& graph = state.optimizer.graph;
  const std::vector<int>& before = graph.predecessors[size_t(block)];
  if (before.size() != 1) return {};
  Id<LirNode> choice =
      terminatorOf(state.optimizer, graph.blocks[size_t(before[0])], LirOpKind::ConditionalBranch);
  if (!choice) return {};
  const LirNode& node = nodeAt(state.optimizer, choice);
  if (node.target == node.falseTarget || isIntConstant(state.optimizer, node.a)) return {};
  Question question = questionOf(state.optimizer, node.a);
  bool isTrue = node.target == graph.blocks[size_t(block)];
  const Relations& learnt = isTrue ? question.whenTrue : question.whenFalse;
  Relations& known = state.known[question.values];
  Undo undo{question.values, known};
  known.asSigned &= learnt.asSigned;
  known.asUnsigned &= learnt.asUnsigned;
  return {undo};
}

}  // namespace

bool decideKnownBranches(LirOptimizer& optimizer) {
  struct Visit {
    int block = 0;
    size_t nextChild = 0;
    std::vector<Undo> undo;
  };
  buildBlockGraph(optimizer);
  BlockEdges children = computeDominators(optimizer).children();
  DecisionState state{optimizer};
  std::vector<Visit> stack;
  auto enter = [&](int block) {
    stack.push_back({block, 0, learnFromEdge(state, block)});
    for (Id<LirNode> id : nodesOf(optimizer, optimizer.graph.blocks[size_t(block)])) {
      LirOpKind kind = nodeAt(optimizer, id).kind;
      if (kind != LirOpKind::ConditionalBranch && kind != LirOpKind::Select) continue;
      Id<LirNode> condition = nodeAt(optimizer, id).a;
      decide(state, condition);
      nodeAt(optimizer, id).a = condition;
    }
  };
  enter(0);
  while (!stack.empty()) {
    Visit& visit = stack.back();
    if (visit.nextChild < children[size_t(visit.block)].size()) {
      enter(children[size_t(visit.block)][visit.nextChild++]);
      continue;
    }
    for (const Undo& undo : visit.undo) state.known[undo.values] = undo.before;
    stack.pop_back();
  }
  placeNewConstants(optimizer);
  return state.changed;
}

}  // namespace rung
