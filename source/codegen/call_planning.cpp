#include <algorithm>

#include "codegen/function_plan.h"
#include "lir/runtime_layout.h"

namespace rung {
namespace {

/// Whether functions of the program call each other. When they do so without end, the stack has to
/// fill up.
bool mayCallInCircles(const FunctionPlan& plan, const LirNode& call) {
  const LowIrModule& module = plan.module;
  if (module.functions[plan.function].text.empty()) return false;
  if (call.kind == LirOpKind::CallIndirect) return true;
  const LirSymbol& symbol = module.symbols[call.symbol];
  return symbol.kind == LirSymbolKind::Function &&
         !module.functions[Id<LirFunction>{symbol.row}].text.empty();
}

/// Whether failures never report the place of the call: it stands in the library.
bool isInLibrary(const FunctionPlan& plan, Id<LirNode> call) {
  const LowIrModule& module = plan.module;
  if (module.compactCalls) return true;
  if (!module.functions[plan.function].text.empty()) return false;
  Id<LirLocationRecord> scope = module.nodeScopes[call];
  while (scope && module.functions[module.locationRecords[scope].function].text.empty()) {
    scope = module.locationRecords[scope].parent;
  }
  return !scope;
}

}  // namespace

std::vector<ArgumentPlace> platformPlaces(std::span<const LirValueType> types,
                                          const LirSignature* signature,
                                          const PlatformRegisters& registers) {
  std::vector<ArgumentPlace> places;
  size_t integers = 0;
  int floats = 0;
  int32_t stack = 0;
  for (size_t i = 0; i < types.size(); i++) {
    bool inMemory =
        signature != nullptr && i < signature->inMemory.size() && signature->inMemory[i] != 0;
    ArgumentPlace place{.isFloat = isFloat(types[i]), .offset = -1};
    if (i == 0 && registers.resultAddress != noRegister) {
      place.reg = registers.resultAddress;
    } else if (!inMemory && place.isFloat && floats < registers.floats) {
      place.reg = floats++;
    } else if (!inMemory && !place.isFloat && integers < registers.integers.size()) {
      place.reg = registers.integers[integers++];
    } else {
      if (registers.packsStack) place.size = sizeOf(types[i]);
      place.offset = (stack + place.size - 1) & -place.size;
      stack = place.offset + place.size;
    }
    places.push_back(place);
  }
  return places;
}

const LirSignature* signatureOf(const FunctionPlan& plan, const LirNode& call) {
  Id<LirSignature> signature = lirCallSignature(call);
  return signature ? &plan.module.signatures[signature] : nullptr;
}

bool canReturnByJump(const FunctionPlan& plan, Id<LirNode> id) {
  const LirNode& call = plan.at(id);
  if (!plan.nextNode || plan.at(plan.nextNode).kind != LirOpKind::Return) return false;
  Id<LirNode> result = plan.at(plan.nextNode).a;
  const LirFunction& function = plan.module.functions[plan.function];
  bool isExternal = call.kind == LirOpKind::Call &&
                    plan.module.symbols[call.symbol].kind == LirSymbolKind::External;
  return (!result || result == id) && !isExternal && !function.signature &&
         function.convention == LirCallConvention::Own &&
         LirCallConvention(call.code) == LirCallConvention::Own &&
         call.operands.count <= int32_t(plan.machine.argumentRegisters.size()) &&
         !plan.frame.hasObjects && isInLibrary(plan, id) && !mayCallInCircles(plan, call);
}

bool changesStackForCalls(const FunctionPlan& plan) {
  return plan.module.stackChecks && !plan.frame.usesPlatformConvention &&
         !plan.module.noStackCheck.contains(plan.function);
}

int32_t extraStackBytes(const FunctionPlan& plan, const LirNode& call) {
  constexpr int32_t savedWordBytes = 32;  // of the change itself, at the top
  constexpr int32_t freeBytes = int32_t(StackSegment::reserve) - savedWordBytes;
  int32_t missing = plan.machine.argumentBytes(plan, call) - freeBytes;
  return std::max((missing + 15) & -16, 0);
}

namespace {

bool worksWithoutFrame(const FunctionPlan& plan, size_t block, Id<LirNode> id) {
  const LirNode& node = plan.at(id);
  LocationKind where = plan.locations[id].kind;
  if (where == LocationKind::Slot || where == LocationKind::StackObject) return false;
  if (node.kind == LirOpKind::Intrinsic) {
    switch (intrinsicKind(node)) {
      case LirIntrinsicKind::FrameAddress:
      case LirIntrinsicKind::StackAddress:
      case LirIntrinsicKind::SystemCall:
      case LirIntrinsicKind::SetThreadBlock:
      case LirIntrinsicKind::EnterThreadBlock:
      case LirIntrinsicKind::LeaveThreadBlock: return false;
      case LirIntrinsicKind::SquareRoot:
      case LirIntrinsicKind::Floor:
      case LirIntrinsicKind::Ceiling:
      case LirIntrinsicKind::Truncate:
      case LirIntrinsicKind::Trap:
      case LirIntrinsicKind::CopyMemory:
      case LirIntrinsicKind::MoveMemory:
      case LirIntrinsicKind::FillMemory:
      case LirIntrinsicKind::ReadThreadBlock:
      case LirIntrinsicKind::AtomicAdd:
      case LirIntrinsicKind::AtomicCompareAndSwap:
      case LirIntrinsicKind::MemoryFence: return true;
    }
  }
  if (!isCall(node.kind) || canReturnByJump(plan, id)) return true;
  // Such a frame takes longer behind saved registers: only the end of the program may need it.
  bool endsProgram =
      plan.at(plan.module.blocks[plan.blocks()[block]].nodes.back()).kind == LirOpKind::Unreachable;
  return LirCallConvention(node.code) == LirCallConvention::Own &&
         node.operands.count <= int32_t(plan.machine.argumentRegisters.size()) &&
         plan.shape.rarity[block] > plan.shape.loopDepth[block] &&
         (endsProgram || plan.frame.savedIntegers.empty());
}

}  // namespace

bool needsFrameOnlyForCalls(FunctionPlan& plan) {
  const FunctionFrame& frame = plan.frame;
  if (frame.usesPlatformConvention || !frame.savedFloats.empty() || frame.hasObjects) return false;
  for (size_t block = 0; block < plan.blocks().size(); block++) {
    const std::vector<Id<LirNode>>& nodes = plan.module.blocks[plan.blocks()[block]].nodes;
    for (size_t i = 0; i < nodes.size(); i++) {
      plan.nextNode = i + 1 < nodes.size() ? nodes[i + 1] : Id<LirNode>{};
      const LirNode& node = plan.at(nodes[i]);
      bool isOnStack = node.kind == LirOpKind::Parameter &&
                       plan.parameterPlaces[size_t(node.immediate)].reg < 0 &&
                       plan.locations[nodes[i]].kind != LocationKind::None;
      if (isOnStack || !worksWithoutFrame(plan, block, nodes[i])) return false;
    }
  }
  return true;
}

void recordCallSite(FunctionPlan& plan, Id<LirNode> call) {
  plan.object.callSites.push_back({.offset = int64_t(plan.object.code.size()),
                                   .location = plan.at(call).location,
                                   .scope = plan.module.nodeScopes[call]});
}

}  // namespace rung
