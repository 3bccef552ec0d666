#include "model/intrinsics.h"

#include "support/kind_table.h"

namespace rung {
namespace {

using enum Intrinsic;

constexpr KindTable<Intrinsic, IntrinsicRow> rows({
    {LoadU8, {"load_u8", "i:i"}},
    {LoadU16, {"load_u16", "i:i"}},
    {LoadU32, {"load_u32", "i:i"}},
    {LoadI64, {"load_i64", "i:i"}},
    {LoadI8, {"load_i8", "i:i"}},
    {LoadI16, {"load_i16", "i:i"}},
    {LoadI32, {"load_i32", "i:i"}},
    {Store8, {"store_8", "ii:"}},
    {Store16, {"store_16", "ii:"}},
    {Store32, {"store_32", "ii:"}},
    {Store64, {"store_64", "ii:"}},
    {LoadF64, {"load_f64", "i:f"}},
    {StoreF64, {"store_f64", "if:"}},
    {CopyMemory, {"copy_memory", "iii:"}},
    {MoveMemory, {"move_memory", "iii:"}},
    {FillMemory, {"fill_memory", "iii:"}},
    {CallFunction1, {"call_function_1", "ii:i", true}},
    {CallFunction2, {"call_function_2", "iii:i", true}},
    {CallFunction3, {"call_function_3", "iiii:i", true}},
    {CallPlatform0, {"call_platform_0", "i:i"}},
    {CallPlatform1, {"call_platform_1", "ii:i"}},
    {CallPlatform2, {"call_platform_2", "iii:i"}},
    {CallPlatform3, {"call_platform_3", "iiii:i"}},
    {CallPlatform4, {"call_platform_4", "iiiii:i"}},
    {CallPlatform5, {"call_platform_5", "iiiiii:i"}},
    {CallPlatform6, {"call_platform_6", "iiiiiii:i"}},
    {DataAddress, {"data_address", "b:i"}},
    {RuntimeBlock, {"runtime_block", ":i", true}},
    {SetRuntimeBlock, {"set_runtime_block", "i:", true}},
    {AtomicAdd, {"atomic_add", "ii:i", true}},
    {AtomicCompareSwap, {"atomic_compare_swap", "iii:i", true}},
    {MemoryFence, {"memory_fence", ":", true}},
    {ThreadStartRoutine, {"thread_start_routine", ":i", true}},
    {ThreadTrampoline, {"thread_trampoline", ":i", true}},
    {StaticNameAddress, {"static_name_address", "i:i", true}},
    {LocationTable, {"location_table", ":i", true}},
    {NameTable, {"name_table", ":i", true}},
    {ObjectAddress, {"object_address", "o:i", true}},
    {DataImageHeader, {"data_image_header", ":i", true}},
    {SourceFileTable, {"source_file_table", ":i", true}},
    {ObjectAt, {"object_at", "i:o", true}},
    {FramePointer, {"frame_pointer", ":i", true}},
    {StackPointer, {"stack_pointer", ":i", true}},
    {SwitchFiber, {"switch_fiber", "ii:", true}},
    {FiberEntryRoutine, {"fiber_entry_routine", ":i", true}},
    {FloatBits, {"float_bits", "f:i", true}},
    {FloatFromBits, {"float_from_bits", "i:f", true}},
    {Trap, {"trap", ":", true}},
    {SystemCall0, {"system_call_0", "i:i"}},
    {SystemCall1, {"system_call_1", "ii:i"}},
    {SystemCall2, {"system_call_2", "iii:i"}},
    {SystemCall3, {"system_call_3", "iiii:i"}},
    {SystemCall4, {"system_call_4", "iiiii:i"}},
    {SystemCall5, {"system_call_5", "iiiiii:i"}},
    {SystemCall6, {"system_call_6", "iiiiiii:i"}},
});

}  // namespace

const IntrinsicRow& intrinsicRow(Intrinsic intrinsic) { return rows[intrinsic]; }

std::optional<Intrinsic> findIntrinsic(std::string_view name) {
  for (size_t i = 0; i < rows.size; i++) {
    if (rows[Intrinsic(i)].name == name) return Intrinsic(i);
  }
  return std::nullopt;
}

}  // namespace rung
