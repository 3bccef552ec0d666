/*
 * Turns calls of intrinsics, found by name, into low-level nodes, runtime calls or addresses of
 * special routines and tables. lowerIntrinsicCall resolves the name, lowerIntrinsic picks the
 * code, and a value that comes back is stored in the destination of the node. Integers narrower
 * than 64 bits are widened after a load and cut before a store, so the rest of the code sees
 * Int64. Routines and entry functions are noted in the shared module, where each routine is
 * declared once at its first use.
 */
#include "lir/lower/intrinsic_calls.h"

#include "lir/lower/named_globals.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/runtime_calls.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/intrinsics.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

/// A function whose body the back end writes, made at its first use.
Id<LirNode> routineAddress(LowIrModule& module, Id<LirFunction>& routine, std::string_view name,
                           LirList<LirValueType> parameters = {}, LirValueType result = None) {
  // The reference is a field of the module that remembers the routine. Name, parameters and result
  // count only in the call that creates it and are ignored later.
  if (!routine) routine = lirNewFunction(module, Text(name), parameters, result);
  return lirGlobalAddress(module, module.functions[routine].symbol);
}

std::vector<Id<LirNode>> operandValues(CodegenState& state, const IrNode& node, int first = 0) {
  std::vector<Id<LirNode>> values;
  // Calls through an address pass 1 as the first operand to skip the callee, which is operand 0.
  for (int i = first; i < node.operands.count; i++) values.push_back(operandValue(state, node, i));
  return values;
}

Id<LirNode> loadNumber(CodegenState& state, const IrNode& node, LirValueType type,
                       LirOpKind extension) {
  Id<LirNode> loaded = lirLoad(state.module, type, operandValue(state, node, 0));
  // The extension decides how the top bit is read: the byte 0xFF becomes 255 with ZeroExtend and
  // -1 with SignExtend.
  return lirNewNode(state.module, extension, Int64, loaded);
}

void storeNumber(CodegenState& state, const IrNode& node, LirValueType type) {
  Id<LirNode> address = operandValue(state, node, 0);
  Id<LirNode> value = operandValue(state, node, 1);
  // Narrow stores keep the low bits and do not check the range: storing 0x1FF as Int8 writes 0xFF.
  // The two 64-bit types already have the full width.
  if (type != Int64 && type != Float64) {
    value = lirNewNode(state.module, LirOpKind::Truncate, type, value);
  }
  lirMarkedStore(state.module, type, value, address);
}

/// Library functions of the web target that may wait call others that may, and so does the one that
/// runs a task.
Id<LirNode> callFunctionValue(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> callee = operandValue(state, node, 0);
  Id<LirNode> call =
      lirCallIndirect(module, callee, Int64, operandValues(state, node, 1), node.location);
  if (state.context.target.platform == Platform::Web && !state.libraryBuild) {
    Text fiberMain = findText(runtimeKey(RuntimeFunction::FiberMain));
    // The callee is only an address, so whether it may wait is judged by the function that
    // contains the call: one that may suspend itself, or FiberMain, marks the call.
    module.nodes[call].maySuspend =
        state.program.functions[state.currentFunction].maySuspend ||
        state.runtimeFunctions.valueOr(fiberMain, {}) == state.currentFunction;
  }
  return call;
}

Id<LirNode> callPlatformFunction(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  bool isNarrow = targetPointerBits(state.context.target) == 32;
  Id<LirNode> callee = operandValue(state, node, 0);
  std::vector<Id<LirNode>> arguments = operandValues(state, node, 1);
  // Values are 64 bits wide here even when pointers have 32, so each argument is cut to the width
  // that the platform function expects.
  if (isNarrow) {
    for (Id<LirNode>& argument : arguments) {
      argument = lirNewNode(module, LirOpKind::Truncate, Int32, argument);
    }
  }
  Id<LirNode> call =
      lirCallIndirect(module, callee, isNarrow ? Int32 : Int64, arguments, node.location);
  // Calls of function values keep the default convention; this one leaves for platform code and
  // must follow its rules.
  lirSetCallConvention(module, call, LirCallConvention::Platform);
  // The sign is carried over, so a platform result of 0xFFFFFFFF arrives as -1 and can be tested
  // as a negative number.
  return isNarrow ? lirNewNode(module, LirOpKind::SignExtend, Int64, call) : call;
}

/// The constant that the operand was set to, which is its only definition.
BuiltinObject builtinObjectOperand(const CodegenState& state, const IrNode& node) {
  Id<IrLocal> local = operandLocal(state, node, 0);
  // The number selects a descriptor while code is generated, so a value loaded at run time would
  // be too late. The blocks of the current function are searched for the constant that sets this
  // local.
  for (Id<IrBlock> block : state.program.functions[state.currentFunction].blocks) {
    for (Id<IrNode> id : state.program.blocks[block].nodes) {
      const IrNode& definition = state.program.nodes[id];
      if (definition.kind != IrNodeKind::Constant || definition.destination != local) continue;
      // The unsigned comparison also rejects negative numbers, which turn into very large ones.
      check(uint64_t(definition.integer) <= uint64_t(BuiltinObject::Last),
            "there is a built-in object of this number");
      return BuiltinObject(definition.integer);
    }
  }
  // Reached when no constant node sets the local.
  return BuiltinObject::String;
}

void switchFiber(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  if (!module.fiberSwitchRoutine) {
    module.fiberSwitchRoutine =
        lirNewFunction(module, Text(fiberSwitchName), {Pointer, Pointer}, None);
  }
  // All operands are passed on, so the node must have exactly the two pointers that the routine
  // declares.
  lirCallFunction(module, module.fiberSwitchRoutine, operandValues(state, node));
}

/// The value of the call; none when it has none.
Id<LirNode> lowerIntrinsic(CodegenState& state, const IrNode& node, Intrinsic intrinsic) {
  LowIrModule& module = state.module;
  auto value = [&](int i) { return operandValue(state, node, i); };
  auto symbolAddress = [&](Id<LirSymbol> symbol) { return lirGlobalAddress(module, symbol); };
  // A kind without a result still makes a node, but an empty id is returned for it, so the caller
  // does not try to store it.
  auto emit = [&](LirIntrinsicKind kind, LirValueType type) {
    Id<LirNode> result = lirIntrinsic(module, kind, type, operandValues(state, node));
    return type == None ? Id<LirNode>{} : result;
  };
  switch (intrinsic) {
    case Intrinsic::LoadU8: return loadNumber(state, node, Int8, LirOpKind::ZeroExtend);
    case Intrinsic::LoadU16: return loadNumber(state, node, Int16, LirOpKind::ZeroExtend);
    case Intrinsic::LoadU32: return loadNumber(state, node, Int32, LirOpKind::ZeroExtend);
    // Full-width loads need no extension and skip loadNumber.
    case Intrinsic::LoadI64: return lirLoad(module, Int64, value(0));
    case Intrinsic::LoadI8: return loadNumber(state, node, Int8, LirOpKind::SignExtend);
    case Intrinsic::LoadI16: return loadNumber(state, node, Int16, LirOpKind::SignExtend);
    case Intrinsic::LoadI32: return loadNumber(state, node, Int32, LirOpKind::SignExtend);
    case Intrinsic::Store8: storeNumber(state, node, Int8); return {};
    case Intrinsic::Store16: storeNumber(state, node, Int16); return {};
    case Intrinsic::Store32: storeNumber(state, node, Int32); return {};
    case Intrinsic::Store64: storeNumber(state, node, Int64); return {};
    case Intrinsic::LoadF64: return lirLoad(module, Float64, value(0));
    case Intrinsic::StoreF64: storeNumber(state, node, Float64); return {};
    case Intrinsic::CopyMemory: return emit(LirIntrinsicKind::CopyMemory, None);
    case Intrinsic::MoveMemory: return emit(LirIntrinsicKind::MoveMemory, None);
    case Intrinsic::FillMemory: return emit(LirIntrinsicKind::FillMemory, None);
    case Intrinsic::CallFunction1:
    case Intrinsic::CallFunction2:
    // The number of arguments comes from the operands of the node, not from the digit in the name,
    // so these cases share one path. The platform and system calls do the same.
    case Intrinsic::CallFunction3: return callFunctionValue(state, node);
    case Intrinsic::CallPlatform0:
    case Intrinsic::CallPlatform1:
    case Intrinsic::CallPlatform2:
    case Intrinsic::CallPlatform3:
    case Intrinsic::CallPlatform4:
    case Intrinsic::CallPlatform5:
    case Intrinsic::CallPlatform6: return callPlatformFunction(state, node);
    case Intrinsic::DataAddress: {
      // Strings and lists are asked through different runtime functions; whatever is not a string
      // is treated as a list.
      bool isString = typeKindOf(state.context, operandType(state, node, 0)) == TypeKind::String;
      return callRuntimeFunction(state,
                                 isString ? RuntimeFunction::StringData : RuntimeFunction::ListData,
                                 {value(0)}, node.location);
    }
    case Intrinsic::ThreadBlock: return threadBlockAddress(state);
    case Intrinsic::SetThreadBlock: return emit(LirIntrinsicKind::SetThreadBlock, None);
    case Intrinsic::AtomicAdd: return emit(LirIntrinsicKind::AtomicAdd, Int64);
    case Intrinsic::AtomicCompareSwap: return emit(LirIntrinsicKind::AtomicCompareAndSwap, Int64);
    case Intrinsic::MemoryFence: return emit(LirIntrinsicKind::MemoryFence, None);
    case Intrinsic::ThreadStartRoutine:
      // The routine alone is not enough: the module must also know which function a new thread
      // enters. Both thread routines set the same one.
      module.threadEntryFunction = findRuntimeFunction(state, RuntimeFunction::ThreadMain);
      return routineAddress(module, module.cloneStartRoutine, cloneStartName);
    case Intrinsic::ThreadTrampoline:
      module.threadEntryFunction = findRuntimeFunction(state, RuntimeFunction::ThreadMain);
      return routineAddress(module, module.threadTrampoline, threadStartName);
    case Intrinsic::StaticNameAddress:
      // Needs the constant behind the operand, not its loaded value, because the result is the
      // address of one particular descriptor.
      return builtinDescriptorAddress(state, builtinObjectOperand(state, node));
    case Intrinsic::LocationTable: return symbolAddress(locationTableGlobal(state));
    case Intrinsic::NameTable: return symbolAddress(nameTableGlobal(state));
    case Intrinsic::ObjectAddress:
      // Of an interface value the first word.
      return isAnyReferenceType(state.context, operandType(state, node, 0))
                 ? lirLoad(module, Pointer, operandSlot(state, node, 0))
                 : value(0);
    case Intrinsic::HeaderWord:
      // Operand 1 is added to the address in operand 0 as an offset, and a whole 64-bit word is
      // read from there.
      return lirRawLoad(module, Int64,
                        lirNewNode(module, LirOpKind::Offset, Pointer, value(0), value(1)));
    case Intrinsic::DataImageHeader:
      return symbolAddress(getNamedData(state, Text(dataImageName), dataImageHeaderSize));
    case Intrinsic::SourceFileTable: return symbolAddress(fileNameTable(state));
    // The address already is the object, so no code is added and no count is raised here.
    case Intrinsic::ObjectAt: return value(0);
    case Intrinsic::FramePointer: return emit(LirIntrinsicKind::FrameAddress, Int64);
    case Intrinsic::StackPointer: return emit(LirIntrinsicKind::StackAddress, Int64);
    case Intrinsic::SwitchFiber: switchFiber(state, node); return {};
    case Intrinsic::FiberEntryRoutine:
      // Set on each use, before the address is taken, so the module knows the function that the
      // entry routine leads to.
      module.fiberMainFunction = findRuntimeFunction(state, RuntimeFunction::FiberMain);
      // A page calls it like any other function of the library.
      return state.context.target.platform == Platform::Web
                 ? routineAddress(module, module.fiberEntryRoutine, fiberEntryName, {Int64}, Int64)
                 : routineAddress(module, module.fiberEntryRoutine, fiberEntryName);
    // The bits stay as they are and only the type changes: 1.0 gives 0x3FF0000000000000, not 1.
    // The next case is the exact reverse.
    case Intrinsic::FloatBits: return lirNewNode(module, LirOpKind::BitCast, Int64, value(0));
    case Intrinsic::FloatFromBits: return lirNewNode(module, LirOpKind::BitCast, Float64, value(0));
    case Intrinsic::Trap: return emit(LirIntrinsicKind::Trap, None);
    case Intrinsic::SystemCall0:
    case Intrinsic::SystemCall1:
    case Intrinsic::SystemCall2:
    case Intrinsic::SystemCall3:
    case Intrinsic::SystemCall4:
    case Intrinsic::SystemCall5:
    case Intrinsic::SystemCall6: return emit(LirIntrinsicKind::SystemCall, Int64);
  }
  // The cases return by themselves, so only a value outside the list gets here.
  failCheck("unknown intrinsic");
}

}  // namespace

void lowerIntrinsicCall(CodegenState& state, const IrNode& node, std::string_view name) {
  std::optional<Intrinsic> intrinsic = findIntrinsic(name);
  // The optional is read on the next line without another test, which relies on failCheck not
  // returning.
  if (!intrinsic) failCheck(joinTexts("unknown intrinsic ", name).c_str());
  Id<LirNode> result = lowerIntrinsic(state, node, *intrinsic);
  // The code of the intrinsic has been added by now in any case. Only the store is left out, when
  // there is no value or nobody wants it.
  if (result && node.destination) storeLocal(state, node.destination, result);
}

}  // namespace rung
