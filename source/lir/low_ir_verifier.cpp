/*
 * Checks low IR for well-formedness and keeps the first fault as text. A run first records where
 * blocks and nodes stand, which also exposes duplicates, and then checks function by function.
 * Within a function, block shapes come first, because the edges and the dominator tree built next
 * rely on terminators and on branches that stay inside. Operand types and definitions are checked
 * last, the definitions against that tree. The steps share one VerifierState, which holds the
 * places, the graph of the current function and the fault.
 */
#include "lir/low_ir_verifier.h"

#include <algorithm>
#include <vector>

#include "lir/control_flow.h"
#include "lir/low_ir_builder.h"
#include "lir/low_ir_listing.h"
#include "support/side_column.h"

namespace rung {
namespace {

struct VerifierState {
  const LowIrModule& module;
  LirPlaces& places;       // of all functions that are verified
  // When true, a phi accepts only predecessors that end in a plain Branch. The end of such a block
  // belongs to a single edge, so moves put there run only on the way to the phi.
  bool isFinished = true;  // phis have the places that moves need
  std::string fault{};

  // Of the current function, by the positions of its blocks.
  Id<LirFunction> function{};
  BlockEdges predecessors{};
  DominatorTree dominators{};
};

// Keeps only the first fault, so callers may go on after reporting.
void reportFault(VerifierState& state, Id<LirNode> node, std::string_view message) {
  if (!state.fault.empty()) return;
  state.fault =
      joinTexts("function ", state.module.functions[state.function].linkName, ": ", message);
  if (node) state.fault += joinTexts("\n", lirPrintNode(state.module, node));
}

bool isWord(LirValueType type) {
  return type == LirValueType::Int64 || type == LirValueType::Pointer;
}
// Int64 and Pointer are interchangeable, while other types must be equal. Two None types fit as
// well, which lets a return without a value pass in a function whose result type is None.
bool fits(LirValueType a, LirValueType b) { return a == b || (isWord(a) && isWord(b)); }
bool isInteger(LirValueType type) { return type != LirValueType::None && !isFloat(type); }

// Gives None both for an empty operand and for a node without a value, so the type rules can test
// a type without first testing the id.
LirValueType typeOf(const VerifierState& state, Id<LirNode> value) {
  if (!value) return LirValueType::None;
  const LirNode& node = state.module.nodes[value];
  return hasValue(node) ? node.type : LirValueType::None;
}

// Only a direct call of a function symbol with code 0 and no signature of its own is compared with
// the callee. Other calls pass here unchecked.
bool callFits(const VerifierState& state, const LirNode& call) {
  const LirSymbol& symbol = state.module.symbols[call.symbol];
  if (symbol.kind != LirSymbolKind::Function || call.code != 0 || lirCallSignature(call)) {
    return true;
  }
  const LirFunction& callee = state.module.functions[Id<LirFunction>{symbol.row}];
  std::span<const Id<LirNode>> arguments = lirOperands(state.module, call);
  if (arguments.size() != callee.parameterTypes.size()) return false;
  for (size_t i = 0; i < arguments.size(); i++) {
    if (!fits(typeOf(state, arguments[i]), callee.parameterTypes[i])) return false;
  }
  return call.type == LirValueType::None || fits(call.type, callee.resultType);
}

/// Whether the node can join two values of this type.
bool makesGroup(const LirNode& join, LirValueType joined) {
  // Pairs take two Float64 or two Float32. A ShortQuad takes two ShortPair values, or one Float32
  // when both operands are the same node: joining %5 with %5 passes, joining %5 with %6 does not.
  switch (join.type) {
    case LirValueType::FloatPair: return joined == LirValueType::Float64;
    case LirValueType::ShortPair: return joined == LirValueType::Float32;
    case LirValueType::ShortQuad:
      return joined == LirValueType::ShortPair ||
             (joined == LirValueType::Float32 && join.a == join.b);
    default: return false;
  }
}

/// What is wrong with the fields and the operand types of a node.
std::string_view findTypeFault(const VerifierState& state, const LirNode& node) {
  const LirValueType type = node.type;
  const LirValueType a = typeOf(state, node.a);
  const LirValueType b = typeOf(state, node.b);
  const LirValueType c = typeOf(state, node.c);
  const LirFunction& function = state.module.functions[state.function];
  auto unless = [](bool holds, std::string_view message) {
    return holds ? std::string_view{} : message;
  };
  switch (node.kind) {
    case LirOpKind::Parameter:
      // The cast turns a negative index into a huge one, -1 into 2^64 - 1, so one comparison
      // covers both ends. It must come before the lookup in parameterTypes.
      return unless(uint64_t(node.immediate) < function.parameterTypes.size() &&
                        function.parameterTypes[size_t(node.immediate)] == type,
                    "the parameter does not exist or has another type");
    case LirOpKind::IntConstant: return unless(isInteger(type), "an integer has an integer type");
    case LirOpKind::FloatConstant: return unless(isFloat(type), "a float has a float type");
    case LirOpKind::SymbolAddress:
      return unless(type == LirValueType::Pointer && node.symbol, "a symbol address names one");
    case LirOpKind::StackSlot:
      return unless(type == LirValueType::Pointer && node.immediate > 0 && node.code > 0,
                    "a stack slot has a size and an alignment");
    case LirOpKind::Load:
      return unless(type != LirValueType::None && isWord(a), "a load reads at an address");
    case LirOpKind::Store:
      return unless(type != LirValueType::None && fits(a, type) && isWord(b),
                    "a store writes a value of its type at an address");
    case LirOpKind::Copy:
      return unless(isWord(a) && isWord(b) && node.immediate > 0, "a copy has two addresses");
    case LirOpKind::Fill: return unless(isWord(a) && node.immediate > 0, "a fill has an address");
    case LirOpKind::Offset:
      return unless(type == LirValueType::Pointer && isWord(a) && isWord(b),
                    "an offset is a 64-bit integer behind a pointer");
    case LirOpKind::Add:
    case LirOpKind::Subtract:
    case LirOpKind::Multiply:
    case LirOpKind::SignedDivide:
    case LirOpKind::UnsignedDivide:
    case LirOpKind::SignedRemainder:
    case LirOpKind::UnsignedRemainder:
    case LirOpKind::And:
    case LirOpKind::Or:
    case LirOpKind::Xor:
    case LirOpKind::ShiftLeft:
    case LirOpKind::LogicalShiftRight:
    case LirOpKind::ArithmeticShiftRight:
      return unless(isInteger(type) && fits(a, type) && fits(b, type),
                    "integer arithmetic has operands of its type");
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract:
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide:
      return unless(isFloat(type) && a == type && b == type,
                    "float arithmetic has operands of its type");
    case LirOpKind::Negate:
    case LirOpKind::Not:
      return unless(isInteger(type) && fits(a, type), "the operand has the type of the result");
    case LirOpKind::FloatNegate:
      return unless(isFloat(type) && a == type, "the operand has the type of the result");
    // Both compare kinds read their code through compareCode, so the code is tested against the
    // kind: a float code in an integer compare is refused, and the reverse. The result is Int8,
    // the type that Select and ConditionalBranch ask for as a condition.
    case LirOpKind::IntCompare:
      return unless(type == LirValueType::Int8 && isInteger(a) && fits(a, b) &&
                        !isFloatCompare(compareCode(node)),
                    "an integer compare has two equal integer types");
    case LirOpKind::FloatCompare:
      return unless(
          type == LirValueType::Int8 && isFloat(a) && a == b && isFloatCompare(compareCode(node)),
          "a float compare has two equal float types");
    case LirOpKind::Truncate:
      return unless(isInteger(type) && isInteger(a) && sizeOf(type) < sizeOf(a),
                    "truncation makes an integer narrower");
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend:
      return unless(isInteger(type) && isInteger(a) && sizeOf(type) > sizeOf(a),
                    "extension makes an integer wider");
    case LirOpKind::FloatToSigned:
    case LirOpKind::FloatToUnsigned:
      return unless(isInteger(type) && isFloat(a), "the operand is a float");
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat:
      return unless(isFloat(type) && isInteger(a), "the operand is an integer");
    case LirOpKind::FloatExtend:
      return unless(type == LirValueType::Float64 && a == LirValueType::Float32,
                    "32 bits become 64");
    case LirOpKind::FloatTruncate:
      return unless(type == LirValueType::Float32 && a == LirValueType::Float64,
                    "64 bits become 32");
    case LirOpKind::BitCast:
      return unless(a != LirValueType::None && sizeOf(type) == sizeOf(a),
                    "a bit cast keeps the width");
    case LirOpKind::Select:
      return unless(
          a == LirValueType::Int8 && type != LirValueType::None && fits(b, type) && fits(c, type),
          "a select has a truth value and two values of its type");
    case LirOpKind::JoinFloats:
      return unless(b == a && makesGroup(node, a), "two floats make a pair, and two pairs a quad");
    // The result is one item, or a whole group of the type of a. The code counts items: with
    // 8-byte items in a 16-byte group, codes 0 and 1 pass, while 2 gives 16 < 16 and fails.
    case LirOpKind::GroupItem:
      return unless(isGroup(a) && (type == itemType(a) || type == a) &&
                        node.code * sizeOf(itemType(a)) < sizeOf(a),
                    "an item is one of the floats of a group");
    case LirOpKind::EachInteger:
      return unless((type == LirValueType::ShortPair || type == LirValueType::ShortQuad) &&
                        a == type && (b == type || !node.b),
                    "groups of integers have operands of their type");
    case LirOpKind::Call: return unless(callFits(state, node), "the call does not fit its callee");
    case LirOpKind::CallIndirect: return unless(isWord(a), "the callee is an address");
    case LirOpKind::Intrinsic:
    case LirOpKind::Branch:
    case LirOpKind::Unreachable: return {};
    case LirOpKind::ConditionalBranch:
      return unless(a == LirValueType::Int8, "the condition is a truth value");
    case LirOpKind::Return:
      return unless(fits(a, function.resultType), "the returned value has another type");
    // Equal counts matter beyond this test: checkPhi takes the operand at the index of each block,
    // and runs only after this rule has passed.
    case LirOpKind::Phi:
      for (Id<LirNode> value : lirOperands(state.module, node)) {
        if (!fits(typeOf(state, value), type)) return "a phi brings values of its type";
      }
      return unless(type != LirValueType::None && node.operands.count == node.blocks.count,
                    "a phi has a value for each block");
    case LirOpKind::Switch: return unless(isInteger(a), "a switch chooses by an integer");
  }
  return "unknown kind";
}

void growPlaces(LirPlaces& places, const LowIrModule& module) {
  places.functionOfBlock.growTo(module.blocks.size(), {});
  places.positionOfBlock.growTo(module.blocks.size(), -1);
  places.blockOfNode.growTo(module.nodes.size(), {});
  places.positionOfNode.growTo(module.nodes.size(), -1);
}

// Sets the owner and position of each block and node of one function. An owner that is already set
// means a second listing, in this function or in one placed before. Positions count from 0 in
// listing order, and those of the blocks index the edges and the dominator tree.
void placeNodes(VerifierState& state, Id<LirFunction> function) {
  const LowIrModule& module = state.module;
  LirPlaces& places = state.places;
  state.function = function;
  int32_t blockPosition = 0;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    if (places.functionOfBlock[block]) reportFault(state, {}, "a block stands in two places");
    places.functionOfBlock[block] = function;
    places.positionOfBlock[block] = blockPosition++;
    int32_t position = 0;
    for (Id<LirNode> node : module.blocks[block].nodes) {
      if (places.blockOfNode[node]) reportFault(state, node, "a node stands in two places");
      places.blockOfNode[node] = block;
      places.positionOfNode[node] = position++;
    }
  }
}

// Clears the owners, because placeNodes would take leftovers for duplicates on the next call.
// Positions can stay: the checks look at owners first, and placeNodes writes new positions.
void forgetPlaces(LirPlaces& places, const LowIrModule& module, Id<LirFunction> function) {
  for (Id<LirBlock> block : module.functions[function].blocks) {
    places.functionOfBlock[block] = {};
    for (Id<LirNode> node : module.blocks[block].nodes) places.blockOfNode[node] = {};
  }
}

void checkBlockShape(VerifierState& state, Id<LirBlock> block) {
  const LowIrModule& module = state.module;
  const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
  if (!lirBlockEndsWithTerminator(module, block)) {
    return reportFault(state, nodes.empty() ? Id<LirNode>{} : nodes.back(),
                       joinTexts("block b", block.index, " has no terminator"));
  }
  size_t phis = lirBlockPhis(module, block).size();
  bool isStart = block == module.functions[state.function].blocks[0];
  for (size_t i = 0; i < nodes.size(); i++) {
    const LirNode& node = module.nodes[nodes[i]];
    if (node.kind == LirOpKind::Parameter && !isStart) {
      reportFault(state, nodes[i], "a parameter does not stand at the start of the function");
    }
    // Stays true only while parameters and stack slots follow each other from the top of the first
    // block. In the order slot, parameter, add, parameter, the second parameter is refused, as the
    // add has cleared the flag.
    isStart &= node.kind == LirOpKind::Parameter || node.kind == LirOpKind::StackSlot;
    if (isTerminator(node.kind) && i + 1 < nodes.size()) {
      reportFault(state, nodes[i], "a terminator stands inside a block");
    }
    if (node.kind == LirOpKind::Phi && i >= phis) {
      reportFault(state, nodes[i], "a phi stands behind other nodes");
    }
  }
  // The graph is indexed by block positions, so a target outside the function would have no valid
  // index. When one function is verified alone, blocks of others have no owner and are refused
  // too.
  for (Id<LirBlock> successor : lirSuccessors(module, module.nodes[nodes.back()])) {
    if (!successor || state.places.functionOfBlock[successor] != state.function) {
      return reportFault(state, nodes.back(), "a branch leaves the function");
    }
  }
}

/// Whether control ever comes to the block, which is one of the function.
bool isReachable(const VerifierState& state, Id<LirBlock> block) {
  return state.dominators.immediate[size_t(state.places.positionOfBlock[block])] >= 0;
}

/// Whether the value is there at the end of the block, or before `position` in it.
bool isDefinedAt(const VerifierState& state, Id<LirNode> value, Id<LirBlock> block,
                 int32_t position) {
  Id<LirBlock> home = state.places.blockOfNode[value];
  if (!home || state.places.functionOfBlock[home] != state.function) return false;
  // Inside one block the order decides, and the strict comparison keeps a node from using itself.
  // Across blocks the home has to dominate, so a value from one arm of a branch is not available
  // where the arms meet.
  if (home == block) return state.places.positionOfNode[value] < position;
  return state.dominators.dominates(state.places.positionOfBlock[home],
                                    state.places.positionOfBlock[block]);
}

void checkPhi(VerifierState& state, Id<LirNode> id, Id<LirBlock> block) {
  const LirNode& phi = state.module.nodes[id];
  // Blocks that control never reaches may stand in a phi or be missing.
  std::vector<int> incoming;
  for (Id<LirBlock> from : lirBlocks(state.module, phi)) {
    if (state.places.functionOfBlock[from] != state.function) {
      return reportFault(state, id, "a phi names a block of another function");
    }
    if (isReachable(state, from)) incoming.push_back(state.places.positionOfBlock[from]);
  }
  // Both lists are reduced to reachable blocks and sorted, so order does not matter but a repeated
  // block counts. Say the predecessors are 1 and 3 and the phi names 3, 1 and an unreachable 4:
  // both sides become 1, 3 and match.
  std::vector<int> expected = state.predecessors[size_t(state.places.positionOfBlock[block])];
  std::erase_if(expected, [&](int from) { return state.dominators.immediate[size_t(from)] < 0; });
  std::sort(incoming.begin(), incoming.end());
  std::sort(expected.begin(), expected.end());
  if (incoming != expected) return reportFault(state, id, "a phi does not match the blocks before");
  for (size_t i = 0; i < size_t(phi.blocks.count); i++) {
    Id<LirBlock> from = lirBlocks(state.module, phi)[i];
    if (!isReachable(state, from)) continue;
    const std::vector<Id<LirNode>>& nodes = state.module.blocks[from].nodes;
    if (state.isFinished && state.module.nodes[nodes.back()].kind != LirOpKind::Branch) {
      reportFault(state, id, "a branch with a choice leads to a phi");
    }
    // INT32_MAX lies behind the positions of a block, so a value defined anywhere in `from`
    // counts. A loop of one block needs this: its phi takes a value that the same block computes
    // further down.
    if (!isDefinedAt(state, lirOperand(state.module, phi, int64_t(i)), from, INT32_MAX)) {
      reportFault(state, id, "a phi brings a value that is not defined there");
    }
  }
}

void checkNode(VerifierState& state, Id<LirNode> id, Id<LirBlock> block, int32_t position) {
  const LirNode& node = state.module.nodes[id];
  for (Id<LirNode> value : lirUsedValues(state.module, node)) {
    if (!value) return reportFault(state, id, "an operand is missing");
  }
  if (std::string_view fault = findTypeFault(state, node); !fault.empty()) {
    return reportFault(state, id, fault);
  }
  // Types are checked even in unreachable blocks, but definitions are not, since such a block has
  // no place in the dominator tree.
  if (!isReachable(state, block)) return;
  if (node.kind == LirOpKind::Phi) return checkPhi(state, id, block);
  for (Id<LirNode> value : lirUsedValues(state.module, node)) {
    if (!isDefinedAt(state, value, block, position)) {
      return reportFault(state, id, joinTexts("%", value.index, " is not defined on every path"));
    }
  }
}

void checkFunction(VerifierState& state, Id<LirFunction> function) {
  const std::vector<Id<LirBlock>>& blocks = state.module.functions[function].blocks;
  state.function = function;
  if (blocks.empty()) return;
  for (Id<LirBlock> block : blocks) checkBlockShape(state, block);
  // The edges are built from terminators and block positions, so they are not built once a fault
  // has been found.
  if (!state.fault.empty()) return;
  BlockEdges successors = blockSuccessors(state.module, function);
  state.predecessors = reversedEdges(successors);
  state.dominators = computeDominators(successors, state.predecessors);
  if (!state.predecessors[0].empty()) reportFault(state, {}, "a branch leads to the entry");
  for (Id<LirBlock> block : blocks) {
    int32_t position = 0;
    for (Id<LirNode> node : state.module.blocks[block].nodes) {
      checkNode(state, node, block, position++);
    }
  }
}

}  // namespace

std::string verifyLowIr(const LowIrModule& module) {
  LirPlaces places;
  VerifierState state{module, places};
  growPlaces(places, module);
  // All functions are placed before the first is checked. That finds a block or node shared by two
  // functions, and lets a branch or operand that crosses into another function be recognised by
  // its owner.
  for (Id<LirFunction> function : module.functions.ids()) placeNodes(state, function);
  for (Id<LirFunction> function : module.functions.ids()) {
    if (!state.fault.empty()) break;
    checkFunction(state, function);
  }
  return state.fault;
}

std::string verifyLowIrFunction(const LowIrModule& module, Id<LirFunction> function,
                                LirPlaces& places) {
  VerifierState state{module, places, false};
  growPlaces(places, module);
  placeNodes(state, function);
  // With a block or node listed twice, the recorded positions are ambiguous, so the check is left
  // out. The owners are cleared either way, which keeps `places` ready for the next call.
  if (state.fault.empty()) checkFunction(state, function);
  forgetPlaces(places, module, function);
  return state.fault;
}

}  // namespace rung
