#include "lir/lower/library_turns.h"

#include "lir/lower/foreign_signatures.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/number_conversions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/value_access.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

using enum LirValueType;

Id<LirNode> visitorValue(CodegenState& state, LibraryVisitor visitor) {
  return constInt64(state, int64_t(visitor));
}

/// A function that is called on the system's stack and gives up the turn.
struct OutsideFunction {
  Id<LirFunction> function{};
  Id<LirNode> parameter{};
  Id<LirNode> visit{};  // the place for what the thread leaves behind while it is outside
};

OutsideFunction beginOutsideFunction(CodegenState& state, Text name, LirValueType parameter) {
  LowIrModule& module = state.module;
  Id<LirFunction> function = beginHelperFunction(state, name, {parameter}, None);
  module.functions[function].convention = LirCallConvention::Platform;
  lirExemptFromStackCheck(module, function);
  for (RuntimeFunction used : {RuntimeFunction::LibraryGoOut, RuntimeFunction::LibraryComeBack,
                               RuntimeFunction::LibraryRest}) {
    lirExemptFromStackCheck(module, findRuntimeFunction(state, used));
  }
  Id<LirNode> received = lirParam(module, 0, parameter);
  return {function, received, lirNewStackSlot(module, LibraryVisitLayout::size, 8)};
}

}  // namespace

bool sharesTurn(const CodegenState& state) {
  return state.libraryBuild && state.hasCallbacks && state.context.target.platform != Platform::Web;
}

Id<LirNode> enterLibrary(CodegenState& state, LibraryVisitor visitor) {
  // They run while the thread may use nothing of the library, and so does the start of their
  // caller.
  lirExemptFromStackCheck(state.module, state.module.currentFunction);
  for (RuntimeFunction function : {RuntimeFunction::LibraryEnter, RuntimeFunction::LibraryLeave}) {
    lirExemptFromStackCheck(state.module, findRuntimeFunction(state, function));
  }
  return callRuntimeFunction(state, RuntimeFunction::LibraryEnter, {visitorValue(state, visitor)});
}

void leaveLibrary(CodegenState& state, LibraryVisitor visitor) {
  callRuntimeFunction(state, RuntimeFunction::LibraryLeave, {visitorValue(state, visitor)});
}

void storeRestFunction(CodegenState& state) {
  LowIrModule& module = state.module;
  Text name(outsideRestName);
  if (!state.helperFunctions.find(name)) {
    bool isNarrow = targetPointerBits(state.context.target) == 32;
    OutsideFunction rest = beginOutsideFunction(state, name, isNarrow ? Int32 : Int64);
    Id<LirNode> time = rest.parameter;
    if (isNarrow) time = extendInteger(state, time, Int64, false);
    callRuntimeFunction(state, RuntimeFunction::LibraryRest, {rest.visit, time});
    endHelperFunction(state);
  }
  Id<LirNode> place = lirAddOffset(module, threadBlockAddress(state), ThreadBlock::restFunction);
  lirStore(module, Pointer, functionAddress(state, *state.helperFunctions.find(name)), place);
}

Id<LirNode> emitOutsideCall(CodegenState& state, const OutsideCall& call) {
  LowIrModule& module = state.module;
  Id<LirNode> value =
      call.address
          ? lirCallIndirect(module, call.address, call.result, call.arguments, call.location)
          : lirCallSymbol(module, call.symbol, call.result, call.arguments, call.location);
  lirSetCallConvention(module, value, call.convention);
  if (isSignatureNeeded(call.signature)) {
    lirSetCallSignature(module, value, module.signatures.add(call.signature));
  }
  if (call.resultBuffer) {
    std::vector<Id<LirNode>> operands = call.arguments;
    operands.push_back(call.resultBuffer);
    lirSetOperands(module, value, operands);
  }
  return value;
}

Id<LirNode> emitOutsideCallWithoutTurn(CodegenState& state, const OutsideCall& call) {
  LowIrModule& module = state.module;
  // A word for each argument, then for the address, the buffer and the result.
  std::vector<Id<LirNode>> sent = call.arguments;
  if (call.address) sent.push_back(call.address);
  if (call.resultBuffer) sent.push_back(call.resultBuffer);
  int64_t resultOffset = 8 * int64_t(sent.size());
  Id<LirNode> frame = lirNewStackSlot(module, resultOffset + 8, 8);
  for (size_t i = 0; i < sent.size(); i++) {
    lirStore(module, module.nodes[sent[i]].type, sent[i],
             lirAddOffset(module, frame, 8 * int64_t(i)));
  }

  Text name(joinTexts(outsideCallPrefix, module.functions.size()));
  OutsideFunction outside = beginOutsideFunction(state, name, Pointer);
  OutsideCall inner = call;
  int64_t offset = 0;
  auto receive = [&](Id<LirNode>& value) {
    value =
        lirLoad(module, module.nodes[value].type, lirAddOffset(module, outside.parameter, offset));
    offset += 8;
  };
  for (Id<LirNode>& argument : inner.arguments) receive(argument);
  if (call.address) receive(inner.address);
  if (call.resultBuffer) receive(inner.resultBuffer);
  callRuntimeFunction(state, RuntimeFunction::LibraryGoOut, {outside.visit});
  Id<LirNode> value = emitOutsideCall(state, inner);
  if (call.result != None) {
    lirStore(module, call.result, value, lirAddOffset(module, outside.parameter, resultOffset));
  }
  callRuntimeFunction(state, RuntimeFunction::LibraryComeBack, {outside.visit});
  endHelperFunction(state);

  Id<LirNode> done = lirCallFunction(module, outside.function, {frame}, call.location);
  lirSetCallConvention(module, done, LirCallConvention::Platform);
  return call.result == None
             ? done
             : lirLoad(module, call.result, lirAddOffset(module, frame, resultOffset));
}

}  // namespace rung
