/*
 * Finds parameters that get the same number from the calls of their function and lets a constant
 * take their place. `replaceSteadyArguments` first gathers an `Argument` for each operand of the
 * calls whose targets are in `hasKnownCalls`. It then feeds these to `noteArgument` until nothing
 * changes, so that numbers travel from caller to callee through parameters that are handed on. The
 * functions are rewritten after that. `numberIn`, `parameterIn` and `replaceParameter` read the
 * def-use lists of one function, so `buildDefUseLists` has to open that function before them.
 */
#include <algorithm>
#include <bit>

#include "iropt/known_calls.h"
#include "iropt/steady_numbers.h"

namespace rung {
namespace {

// A constant behind three copies is still found, one behind four is not. The limit also ends the
// walk when copies form a circle.
constexpr int maximumCopies = 4;

struct ParameterOf {
  Id<IrFunction> function{};
  int32_t index = -1;
};

/// What a call gives for a parameter: a constant, a parameter of the caller, or something else.
struct Argument {
  ParameterOf target{};
  Id<IrNode> number{};
  ParameterOf source{};
};

/// What all calls give for a parameter.
struct Given {
  // Empty together with `differs` unset means that nothing has arrived yet. The first number then
  // stays, and `differs` is final once it is set.
  Id<IrNode> number{};
  bool differs = false;
};

struct ArgumentSearch {
  AnalysisState& state;
  SideColumn<IrFunction, bool> hasKnownCalls;
  SideColumn<IrFunction, std::vector<Given>> given;
  std::vector<Argument> arguments{};
};

/// Others may write the local.
bool hasAddress(const AnalysisState& state, Id<IrLocal> local) {
  return std::ranges::any_of(state.localUses[size_t(local.index)], [&](Id<IrNode> use) {
    return state.program.nodes[use].kind == IrNodeKind::LocalAddress;
  });
}

/// The parameter of the current function that the local holds; -1 for all others.
int32_t parameterIn(const AnalysisState& state, Id<IrLocal> local) {
  for (int copies = 0; copies < maximumCopies; copies++) {
    const std::vector<Id<IrNode>>& definitions = state.localDefinitions[size_t(local.index)];
    if (hasAddress(state, local)) return -1;
    // When the function also writes the parameter, the local may no longer hold what the caller
    // gave.
    if (isParameter(state, local)) return definitions.empty() ? local.index : -1;
    if (definitions.size() != 1) return -1;
    if (state.program.nodes[definitions[0]].kind != IrNodeKind::Copy) return -1;
    local = irOperand(state.program, definitions[0], 0);
  }
  return -1;
}

void collectArguments(ArgumentSearch& search, Id<IrFunction> caller) {
  const IrProgram& program = search.state.program;
  buildDefUseLists(search.state, caller);
  for (Id<IrBlock> block : program.functions[caller].blocks) {
    for (Id<IrNode> id : program.blocks[block].nodes) {
      const IrNode& node = program.nodes[id];
      if (node.kind != IrNodeKind::Call || !search.hasKnownCalls[{node.target}]) continue;
      std::span<const Id<IrLocal>> operands = irOperands(program, id);
      for (size_t i = 0; i < operands.size(); i++) {
        // For a parameter that is handed on `number` is empty, and `source` tells where to look
        // once something is known of the caller's own parameter.
        search.arguments.push_back({.target = {{node.target}, int32_t(i)},
                                    .number = numberIn(search.state, operands[i]),
                                    .source = {caller, parameterIn(search.state, operands[i])}});
      }
    }
  }
}

/// True when the parameter turned out to get something that was not known.
bool noteArgument(ArgumentSearch& search, const Argument& argument) {
  const IrProgram& program = search.state.program;
  Given& given = search.given[argument.target.function][size_t(argument.target.index)];
  if (given.differs) return false;
  Given added{argument.number, !argument.number};
  // What is known of the caller's parameter replaces the empty number, which would otherwise count
  // as different.
  if (argument.source.index >= 0 && search.hasKnownCalls[argument.source.function]) {
    added = search.given[argument.source.function][size_t(argument.source.index)];
    // Nothing has reached the source yet, so a later pass decides. A function that hands its
    // parameter on to itself thus leaves the decision to its other calls.
    if (!added.number && !added.differs) return false;
  }
  Id<Type> type =
      program.functions[argument.target.function].locals[size_t(argument.target.index)].type;
  // `differs` is tested first because `added.number` may be empty then. The type has to match as
  // the constant will stand where the parameter stood.
  if (added.differs || program.nodes[added.number].type != type ||
      (given.number && !isSameNumber(program.nodes[added.number], program.nodes[given.number]))) {
    return given.differs = true;
  }
  // True for the first number only; the same one again is no change, which lets the passes end.
  return !std::exchange(given.number, added.number);
}

/// Unless the function changes the parameter.
void replaceParameter(AnalysisState& state, Id<IrLocal> parameter, Id<IrNode> number) {
  IrProgram& program = state.program;
  const std::vector<Id<IrNode>>& uses = state.localUses[size_t(parameter.index)];
  if (uses.empty() || !state.localDefinitions[size_t(parameter.index)].empty() ||
      hasAddress(state, parameter)) {
    return;
  }
  Id<IrFunction> function = state.currentFunction;
  Id<IrLocal> constant = addIrLocal(program, function, program.nodes[number].type, Text());
  Id<IrNode> node =
      newIrNode(program, IrNodeKind::Constant, constant, program.functions[function].location);
  program.nodes[node].type = program.nodes[number].type;
  program.nodes[node].integer = program.nodes[number].integer;
  program.nodes[node].real = program.nodes[number].real;
  std::vector<Id<IrNode>>& first = irBlockNodes(program, function, 0);
  // At the front of the first block the constant is set before any use of it.
  first.insert(first.begin(), node);
  for (Id<IrNode> use : uses) {
    // Read again for each use, so that a node with two steady parameters keeps the constant that
    // was put in for the first.
    std::span<const Id<IrLocal>> old = irOperands(program, use);
    std::vector<Id<IrLocal>> operands(old.begin(), old.end());
    std::ranges::replace(operands, parameter, constant);
    setIrOperands(program, use, operands);
  }
}

}  // namespace

Id<IrNode> numberIn(const AnalysisState& state, Id<IrLocal> local) {
  for (int copies = 0; copies < maximumCopies; copies++) {
    const std::vector<Id<IrNode>>& nodes = state.localDefinitions[size_t(local.index)];
    if (isParameter(state, local) || nodes.size() != 1 || hasAddress(state, local)) return {};
    const IrNode& node = state.program.nodes[nodes[0]];
    // Constants with `isZero` or a string are refused, since `isSameNumber` and `replaceParameter`
    // look at type, integer and real alone.
    if (node.kind == IrNodeKind::Constant && !node.isZero && !node.string) return nodes[0];
    if (node.kind != IrNodeKind::Copy) return {};
    local = irOperand(state.program, nodes[0], 0);
  }
  return {};
}

// Reals are compared by their bits: 0.0 and -0.0 differ, and a NaN equals one with the same bits.
bool isSameNumber(const IrNode& a, const IrNode& b) {
  return a.type == b.type && a.integer == b.integer &&
         std::bit_cast<int64_t>(a.real) == std::bit_cast<int64_t>(b.real);
}

void replaceSteadyArguments(AnalysisState& state) {
  const IrProgram& program = state.program;
  int32_t count = program.functions.size();
  ArgumentSearch search{state, findFunctionsWithKnownCalls(state), {count, {}}};
  for (Id<IrFunction> id : program.functions.ids()) {
    search.given[id].resize(size_t(program.functions[id].parameterCount));
  }
  for (Id<IrFunction> id : program.functions.ids()) collectArguments(search, id);
  // If main calls `f(3)` and `f` hands its parameter on to `g`, `g` may have to wait for the
  // second pass to get the 3. A parameter changes at most twice, from nothing to a number and then
  // to `differs`, so the loop ends.
  for (bool changed = true; changed;) {
    changed = false;
    for (const Argument& argument : search.arguments) changed |= noteArgument(search, argument);
  }
  for (Id<IrFunction> id : program.functions.ids()) {
    const std::vector<Given>& given = search.given[id];
    auto isSteady = [](const Given& row) { return row.number && !row.differs; };
    // Without blocks there is no place for the constant.
    if (program.functions[id].blocks.empty() || std::ranges::none_of(given, isSteady)) continue;
    buildDefUseLists(state, id);
    for (size_t i = 0; i < given.size(); i++) {
      if (isSteady(given[i])) replaceParameter(state, {int32_t(i)}, given[i].number);
    }
  }
}

}  // namespace rung
