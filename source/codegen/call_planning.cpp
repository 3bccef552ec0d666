/*
 * Plans calls: where arguments stand, whether a call can become a jump, how much stack it needs
 * beyond the reserve, and which site is recorded for it. The functions work on the plan of the
 * function being compiled and keep no state of their own. The test for a jump relies on the two
 * local helpers, which tell code with source text from library code by whether a function's text
 * is empty.
 */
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
  // The target is unknown here, so it counts as one that may lead back.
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
  // Climbs through the parents past functions without text. One function with text on the way
  // makes the answer no; running out of scopes makes it yes.
  while (scope && module.functions[module.locationRecords[scope].function].text.empty()) {
    scope = module.locationRecords[scope].parent;
  }
  return !scope;
}

}  // namespace

// Integers and floats have separate counters, so when one kind of register runs out, later
// arguments of the other kind still get theirs. A place in a register keeps offset -1.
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
    // The first type takes the register for the result's address, whatever its kind, and advances
    // neither counter.
    if (i == 0 && registers.resultAddress != noRegister) {
      place.reg = registers.resultAddress;
    } else if (!inMemory && place.isFloat && floats < registers.floats) {
      place.reg = floats++;
    } else if (!inMemory && !place.isFloat && integers < registers.integers.size()) {
      place.reg = registers.integers[integers++];
    } else {
      if (registers.packsStack) place.size = sizeOf(types[i]);
      // Rounds up to a multiple of the size, which must be a power of two: sizes 4 and 8 get
      // offsets 0 and 8, and `stack` becomes 16.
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
  // After a jump the callee returns straight to this function's caller, so the result must be
  // nothing or exactly what the call gave. Arguments have to fit in registers and the frame may
  // hold no objects, because the frame no longer exists while the callee runs.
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
  // With 8 bytes missing, (8 + 15) & -16 gives 16. When the arguments fit, `missing` is 0 or
  // negative and the maximum yields 0.
  int32_t missing = plan.machine.argumentBytes(plan, call) - freeBytes;
  return std::max((missing + 15) & -16, 0);
}

void recordCallSite(FunctionPlan& plan, Id<LirNode> call) {
  // The offset is the length of the code at this moment, so what has been emitted before decides
  // which place is recorded.
  plan.object.callSites.push_back({.offset = int64_t(plan.object.code.size()),
                                   .location = plan.at(call).location,
                                   .scope = plan.module.nodeScopes[call]});
}

}  // namespace rung
