/*
 * Works out what functions do with the memory behind their parameters: whether they only read it,
 * let its address get away, give the address back, or write bytes from its start on. Marks tie
 * values to parameters: each run takes a fresh range of them, and addresses are followed back
 * through offsets, additions and calls that return an argument. `findParameterFacts` begins with
 * the best facts and repeats `updateFacts` over a work list, since what a callee does counts for
 * its callers too. The written bytes come after that, and last the roles of functions that count
 * references.
 */
#include <algorithm>

#include "lir/runtime_functions.h"
#include "lir/symbol_names.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"

namespace rung {
namespace {

struct ParameterState {
  LirOptimizer& optimizer;
  // Tells whose facts to look at again when those of a callee have changed.
  SideColumn<LirFunction, std::vector<Id<LirFunction>>> callers;
  std::vector<Id<LirNode>> path{};  // work space
  // The parameter at index i has the mark `firstMark` + 1 + i. Smaller marks than `firstMark` are
  // left from earlier runs and count as none.
  int32_t firstMark = 0;            // of a value that has nothing to do with a parameter

  /// Marks the value with the parameter whose address it is, or lies a distance behind.
  int32_t markOf(Id<LirNode> value) {
    Id<LirNode> base = findMarkedBase(optimizer, value, firstMark, path);
    // The nodes on the way take the mark of the base, so that the next question about one of them
    // ends at once.
    for (Id<LirNode> node : path) optimizer.mark[node] = optimizer.mark[base];
    return optimizer.mark[base];
  }
};

/// Marks the parameters that can be addresses, which the library takes as numbers.
void markParameters(ParameterState& state, const LirFunction& function) {
  LirOptimizer& optimizer = state.optimizer;
  // With `lastMark` at 10 and three parameters, `firstMark` becomes 11, the parameters get 12 to
  // 14, and `lastMark` ends at 14. Older marks are at most 10, so nothing has to be cleared.
  state.firstMark = optimizer.lastMark + 1;
  optimizer.lastMark += int32_t(function.parameterTypes.size()) + 1;
  for (Id<LirNode> id : nodesOf(optimizer, function.blocks[0])) {
    const LirNode& node = nodeAt(optimizer, id);
    // Relies on the parameters standing before all other nodes of the first block.
    if (node.kind != LirOpKind::Parameter) break;
    if (node.type == LirValueType::Pointer || node.type == LirValueType::Int64) {
      optimizer.mark[id] = state.firstMark + 1 + int32_t(node.immediate);
    }
  }
}

/// The parameter that every return gives back; -1 when there is none.
int findReturnedParameter(const LowIrModule& module, const LirFunction& function) {
  int found = -1;
  for (Id<LirBlock> block : function.blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    // Blocks that end in another way have no say.
    if (nodes.empty() || module.nodes[nodes.back()].kind != LirOpKind::Return) continue;
    Id<LirNode> value = module.nodes[nodes.back()].a;
    // One return without a value, or of anything but a parameter node itself, settles it for the
    // whole function.
    if (!value || module.nodes[value].kind != LirOpKind::Parameter) return -1;
    int index = int(module.nodes[value].immediate);
    if (found >= 0 && found != index) return -1;
    found = index;
  }
  return found;
}

/// Whether the function turned out to do more with a parameter than was known.
bool updateFacts(ParameterState& state, Id<LirFunction> id) {
  LirOptimizer& optimizer = state.optimizer;
  const LirFunction& function = optimizer.module.functions[id];
  std::vector<ParameterFacts>& facts = optimizer.facts[id].parameters;
  markParameters(state, function);
  // Facts only move one way: `isOnlyRead` from true to false, `escapes` from false to true. That
  // is why the work list runs empty in the end.
  bool changed = false;
  auto factsOf = [&](Id<LirNode> value) -> ParameterFacts* {
    int32_t mark = value ? state.markOf(value) : state.firstMark;
    // With `firstMark` at 11, the mark 13 leads to index 1.
    return mark == state.firstMark ? nullptr : &facts[size_t(mark - state.firstMark - 1)];
  };
  auto write = [&](Id<LirNode> address) {
    ParameterFacts* parameter = factsOf(address);
    if (parameter != nullptr) changed |= std::exchange(parameter->isOnlyRead, false);
  };
  auto share = [&](Id<LirNode> value) {
    ParameterFacts* parameter = factsOf(value);
    if (parameter == nullptr) return;
    // Whoever gets to know the address may also write there, so sharing ends both facts.
    changed |= std::exchange(parameter->isOnlyRead, false);
    changed |= !std::exchange(parameter->escapes, true);
  };
  // `forEachNode` walks the function that is named here.
  optimizer.function = id;
  forEachNode(optimizer, [&](Id<LirNode> at) {
    const LirNode& node = nodeAt(optimizer, at);
    switch (node.kind) {
      case LirOpKind::Load:
      case LirOpKind::IntCompare:
      case LirOpKind::ConditionalBranch: return;
      case LirOpKind::Return:
        // When all returns give back the same parameter, callers follow the result of the call to
        // their argument, and nothing is lost from sight.
        if (optimizer.facts[id].returnedParameter < 0) share(node.a);
        return;
      case LirOpKind::Offset:
      // The result is followed to `a`, so its own uses speak for that parameter. Nothing follows
      // `b`, and a parameter there counts as shared.
      case LirOpKind::Add: return share(node.b);
      // The stored value gets to a place where it is not followed; the address is only written to.
      case LirOpKind::Store: share(node.a); return write(node.b);
      case LirOpKind::Copy:
      case LirOpKind::Fill: return write(node.a);
      case LirOpKind::Call: {
        std::span<const Id<LirNode>> arguments = lirOperands(optimizer.module, node);
        for (size_t i = 0; i < arguments.size(); i++) {
          // A copy, because in a call to itself the function changes these very facts below. If
          // the callee's facts get worse later, this function comes up again.
          ParameterFacts taken = argumentFacts(optimizer, at, i);
          if (taken.escapes) share(arguments[i]);
          if (!taken.isOnlyRead) write(arguments[i]);
        }
        return;
      }
      default:
        // Addresses are not followed through other nodes, such as a phi, so the parameter counts
        // as shared here.
        for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) share(value);
    }
  });
  return changed;
}

/// Finds the parameters through which a function writes one block of bytes, always, and does
/// nothing else.
void findWrittenBytes(ParameterState& state, Id<LirFunction> id) {
  // One for each parameter. `always` starts as true and is only ever cleared; `last` is the block
  // of the latest write.
  struct Written {
    int64_t size = 0;
    bool always = true;
    Id<LirBlock> last{};
  };
  LirOptimizer& optimizer = state.optimizer;
  const LirFunction& function = optimizer.module.functions[id];
  std::vector<ParameterFacts>& facts = optimizer.facts[id].parameters;
  std::vector<Written> written(facts.size());
  markParameters(state, function);
  auto find = [&](Id<LirNode> value) -> Written* {
    // Reads the mark without `markOf`, so only the parameter node itself is found. An offset from
    // it is then a use like others, which clears `always`.
    int32_t mark = value ? optimizer.mark[value] - state.firstMark : 0;
    return mark <= 0 ? nullptr : &written[size_t(mark - 1)];
  };
  for (Id<LirBlock> block : function.blocks) {
    for (Id<LirNode> at : nodesOf(optimizer, block)) {
      const LirNode& node = nodeAt(optimizer, at);
      Written* target =
          node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill ? find(node.a) : nullptr;
      if (target != nullptr) {
        // Two blocks that write 16 bytes each agree; 16 in one and 24 in the other rule the
        // parameter out.
        if (target->size == 0) target->size = node.immediate;
        if (target->size != node.immediate) target->always = false;
        target->last = block;
        if (Written* source = find(node.b)) source->always = false;
        continue;
      }
      for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
        if (Written* used = find(value)) used->always = false;
      }
      if (node.kind != LirOpKind::Return) continue;
      for (Written& row : written) {
        // The write must stand in the same block as the return, and so for each return. A
        // parameter that was not written fails too, as its `last` names no block.
        if (row.last != block) row.always = false;
      }
    }
  }
  for (size_t i = 0; i < facts.size(); i++) {
    if (written[i].always) facts[i].writtenBytes = written[i].size;
  }
}

/// Finds the parameters whose memory the first block writes from the start on, before anything
/// reads it.
void findFirstWrites(ParameterState& state, Id<LirFunction> id) {
  // Bytes from the start of the parameter's memory, without the one at `end`.
  struct Range {
    int64_t offset = 0;
    int64_t end = 0;
  };
  LirOptimizer& optimizer = state.optimizer;
  const LirFunction& function = optimizer.module.functions[id];
  std::vector<ParameterFacts>& facts = optimizer.facts[id].parameters;
  std::vector<std::vector<Range>> writes(facts.size());
  std::vector<uint8_t> isRead(facts.size());
  optimizer.function = id;
  markParameters(state, function);
  auto parameterOf = [&](Id<LirNode> value) {
    return value ? state.markOf(value) - state.firstMark - 1 : -1;
  };
  for (Id<LirNode> at : nodesOf(optimizer, function.blocks[0])) {
    const LirNode& node = nodeAt(optimizer, at);
    bool isStore = node.kind == LirOpKind::Store;
    Id<LirNode> to;
    if (isStore) to = node.b;
    if (node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) to = node.a;
    for (Id<LirNode> value : lirUsedValues(optimizer.module, node)) {
      int index = parameterOf(value);
      // Any use but as the target of a write counts as a read. An offset reads nothing yet; what
      // uses its result is seen by itself. This comes before the write is noted, so a copy between
      // two places behind one parameter does not count.
      if (index >= 0 && value != to && node.kind != LirOpKind::Offset) isRead[size_t(index)] = 1;
    }
    if (int index = parameterOf(to); index >= 0 && isRead[size_t(index)] == 0) {
      SplitAddress address = splitAddress(optimizer, to);
      // The offset counts from the base, so it only tells the place in the parameter's memory when
      // the base is the parameter.
      if (nodeAt(optimizer, address.base).kind != LirOpKind::Parameter) continue;
      int64_t size = isStore ? sizeOf(node.type) : node.immediate;
      writes[size_t(index)].push_back({address.offset, address.offset + size});
    }
  }
  for (size_t i = 0; i < facts.size(); i++) {
    std::ranges::sort(writes[i], {}, &Range::offset);
    int64_t end = 0;
    for (const Range& range : writes[i]) {
      // Ranges 0 to 8, 8 to 16 and 24 to 32 give 16: the third leaves a gap behind the second. A
      // first range that starts above 0 gives 0.
      if (range.offset > end) break;
      end = std::max(end, range.end);
    }
    // What `findWrittenBytes` has found stays.
    if (facts[i].writtenBytes == 0) facts[i].writtenBytes = end;
  }
}

/// Callers that take in the body go on knowing the values of the program.
void markCountStores(LirOptimizer& optimizer, Id<LirFunction> retain) {
  LowIrModule& module = optimizer.module;
  lirForEachNode(module, module.functions[retain], [&](Id<LirNode> id) {
    LirNode& node = module.nodes[id];
    if (node.kind == LirOpKind::Store) node.code = countStoreCode;
  });
}

/// Finds the functions of the library and the helpers that count references.
void findCountingFunctions(LirOptimizer& optimizer) {
  std::string retainName = runtimeLinkName(RuntimeFunction::Retain);
  std::string releaseName = runtimeLinkName(RuntimeFunction::Release);
  for (Id<LirFunction> id : optimizer.module.functions.ids()) {
    std::string_view name = optimizer.module.functions[id].linkName.view();
    FunctionFacts& facts = optimizer.facts[id];
    auto set = [&](ReferenceRole role, std::string_view prefix) {
      // What follows the prefix in the name is taken as the counted type.
      if (!name.starts_with(prefix)) return;
      facts.role = role;
      facts.countedType = Text(name.substr(prefix.size()));
    };
    set(ReferenceRole::Retain, retainPrefix);
    set(ReferenceRole::Release, releasePrefix);
    // Those of objects, which no type names.
    if (name == retainName) {
      facts.role = ReferenceRole::Retain;
      markCountStores(optimizer, id);
    }
    if (name == releaseName) facts.role = ReferenceRole::Release;
  }
}

}  // namespace

Id<LirNode> returnedArgument(const LirOptimizer& optimizer, Id<LirNode> call) {
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  // No known callee, or one without such a parameter, gives none.
  int index = callee ? optimizer.facts[callee].returnedParameter : -1;
  return index < 0 ? Id<LirNode>{} : lirOperand(optimizer.module, nodeAt(optimizer, call), index);
}

Id<LirNode> findMarkedBase(LirOptimizer& optimizer, Id<LirNode> address, int32_t firstMark,
                           std::vector<Id<LirNode>>& path) {
  path.clear();
  while (optimizer.mark[address] < firstMark) {
    const LirNode& node = nodeAt(optimizer, address);
    Id<LirNode> argument = returnedArgument(optimizer, address);
    if (!argument && node.kind != LirOpKind::Offset && node.kind != LirOpKind::Add) {
      // This mark ends the loop, and the node becomes the base itself. For an offset from a sum
      // whose `a` is a marked parameter, `path` lists the offset and the sum, and the parameter is
      // returned.
      optimizer.mark[address] = firstMark;
    } else {
      path.push_back(address);
      address = argument ? argument : node.a;
    }
  }
  return address;
}

ParameterFacts argumentFacts(const LirOptimizer& optimizer, Id<LirNode> call, size_t index) {
  Id<LirFunction> callee = calleeFunction(optimizer, call);
  if (!callee || lirCallSignature(nodeAt(optimizer, call))) return {};
  // What it keeps in the text may be anything.
  if (isLetterRead(optimizer, call)) return {.isOnlyRead = true, .escapes = false};
  const std::vector<ParameterFacts>& facts = optimizer.facts[callee].parameters;
  // An index beyond the list gets the facts of a new `ParameterFacts`, as a call without a known
  // callee does.
  return index < facts.size() ? facts[index] : ParameterFacts{};
}

void findParameterFacts(LirOptimizer& optimizer, std::span<const Id<LirFunction>> bottomUp) {
  const LowIrModule& module = optimizer.module;
  ParameterState state{optimizer, {module.functions.size(), {}}};
  std::vector<Id<LirFunction>> work;  // the last one comes next
  // Goes backwards so that the first of `bottomUp` is pushed last and taken first.
  for (size_t i = bottomUp.size(); i-- > 0;) {
    Id<LirFunction> id = bottomUp[i];
    const LirFunction& function = module.functions[id];
    if (function.blocks.empty()) continue;
    // As good as can be, until something speaks against it.
    optimizer.facts[id].parameters.assign(function.parameterTypes.size(),
                                          {.isOnlyRead = true, .escapes = false});
    // Has to be known for all functions before the first `updateFacts`, which follows addresses
    // through calls with it.
    optimizer.facts[id].returnedParameter = findReturnedParameter(module, function);
    work.push_back(id);
    lirForEachNode(module, function, [&](Id<LirNode> node) {
      Id<LirFunction> callee = calleeFunction(optimizer, node);
      // The calls of one function come in a row, so a look at the last entry is enough to list
      // each caller once.
      if (callee && (state.callers[callee].empty() || state.callers[callee].back() != id)) {
        state.callers[callee].push_back(id);
      }
    });
  }
  SideColumn<LirFunction, bool> isListed(module.functions.size(), true);
  while (!work.empty()) {
    Id<LirFunction> function = work.back();
    work.pop_back();
    // Cleared before the update, so that a function that calls itself can be listed again.
    isListed[function] = false;
    if (!updateFacts(state, function)) continue;
    for (Id<LirFunction> caller : state.callers[function]) {
      if (!std::exchange(isListed[caller], true)) work.push_back(caller);
    }
  }
  for (Id<LirFunction> id : module.functions.ids()) {
    if (module.functions[id].blocks.empty()) continue;
    // Must come before `findFirstWrites`, which only fills in sizes that are still 0.
    findWrittenBytes(state, id);
    findFirstWrites(state, id);
  }
  findCountingFunctions(optimizer);
}

}  // namespace rung
