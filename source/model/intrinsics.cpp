/*
 * Keeps the fixed facts about each intrinsic in one constant table: its source name, its
 * signature, whether it writes memory or runs other code, and whether it is reserved. A name from
 * a foreign block is turned into an enumerator by a search through the rows, and the enumerator
 * then leads straight back to its row. Nothing here changes at run time, so lookups need no set-up
 * or order.
 */
#include "model/intrinsics.h"

#include "support/kind_table.h"

namespace rung {
namespace {

using enum Intrinsic;
using enum IntrinsicEffect;

// The string in a row, not the enumerator, is the name that a program writes: ThreadBlock is found
// as `runtime_block`. In the numbered call families the signature has one parameter more than the
// number says, so `call_platform_2` is "iii:i", three ints in and one out. A row without a fourth
// value keeps `reserved` false.
constexpr KindTable<Intrinsic, IntrinsicRow> rows({
    {LoadU8, {"load_u8", "i:i", None}},
    {LoadU16, {"load_u16", "i:i", None}},
    {LoadU32, {"load_u32", "i:i", None}},
    {LoadI64, {"load_i64", "i:i", None}},
    {LoadI8, {"load_i8", "i:i", None}},
    {LoadI16, {"load_i16", "i:i", None}},
    {LoadI32, {"load_i32", "i:i", None}},
    {Store8, {"store_8", "ii:", Writes}},
    {Store16, {"store_16", "ii:", Writes}},
    {Store32, {"store_32", "ii:", Writes}},
    {Store64, {"store_64", "ii:", Writes}},
    {LoadF64, {"load_f64", "i:f", None}},
    {StoreF64, {"store_f64", "if:", Writes}},
    {CopyMemory, {"copy_memory", "iii:", Writes}},
    {MoveMemory, {"move_memory", "iii:", Writes}},
    {FillMemory, {"fill_memory", "iii:", Writes}},
    {CallFunction1, {"call_function_1", "ii:i", Writes, true}},
    {CallFunction2, {"call_function_2", "iii:i", Writes, true}},
    {CallFunction3, {"call_function_3", "iiii:i", Writes, true}},
    {CallPlatform0, {"call_platform_0", "i:i", Writes}},
    {CallPlatform1, {"call_platform_1", "ii:i", Writes}},
    {CallPlatform2, {"call_platform_2", "iii:i", Writes}},
    {CallPlatform3, {"call_platform_3", "iiii:i", Writes}},
    {CallPlatform4, {"call_platform_4", "iiiii:i", Writes}},
    {CallPlatform5, {"call_platform_5", "iiiiii:i", Writes}},
    {CallPlatform6, {"call_platform_6", "iiiiiii:i", Writes}},
    {DataAddress, {"data_address", "b:i", None}},
    {ThreadBlock, {"runtime_block", ":i", None, true}},
    {SetThreadBlock, {"set_runtime_block", "i:", None, true}},
    {AtomicAdd, {"atomic_add", "ii:i", Writes, true}},
    {AtomicCompareSwap, {"atomic_compare_swap", "iii:i", Writes, true}},
    {MemoryFence, {"memory_fence", ":", None, true}},
    {ThreadStartRoutine, {"thread_start_routine", ":i", None, true}},
    {ThreadTrampoline, {"thread_trampoline", ":i", None, true}},
    {StaticNameAddress, {"static_name_address", "i:i", None, true}},
    {LocationTable, {"location_table", ":i", None, true}},
    {NameTable, {"name_table", ":i", None, true}},
    {ObjectAddress, {"object_address", "o:i", None, true}},
    {HeaderWord, {"header_word", "oi:i", None, true}},
    {DataImageHeader, {"data_image_header", ":i", None, true}},
    {SourceFileTable, {"source_file_table", ":i", None, true}},
    {ObjectAt, {"object_at", "i:o", None, true}},
    {FramePointer, {"frame_pointer", ":i", None, true}},
    {StackPointer, {"stack_pointer", ":i", None, true}},
    {SwitchFiber, {"switch_fiber", "ii:", Writes, true}},
    {FiberEntryRoutine, {"fiber_entry_routine", ":i", None, true}},
    {FloatBits, {"float_bits", "f:i", None, true}},
    {FloatFromBits, {"float_from_bits", "i:f", None, true}},
    {Trap, {"trap", ":", None, true}},
    {SystemCall0, {"system_call_0", "i:i", Writes}},
    {SystemCall1, {"system_call_1", "ii:i", Writes}},
    {SystemCall2, {"system_call_2", "iii:i", Writes}},
    {SystemCall3, {"system_call_3", "iiii:i", Writes}},
    {SystemCall4, {"system_call_4", "iiiii:i", Writes}},
    {SystemCall5, {"system_call_5", "iiiiii:i", Writes}},
    {SystemCall6, {"system_call_6", "iiiiiii:i", Writes}},
});

}  // namespace

// The table has static storage, so the reference stays valid for the whole run.
const IntrinsicRow& intrinsicRow(Intrinsic intrinsic) { return rows[intrinsic]; }

// Compares exact spelling, case included, and gives nullopt for an unknown or empty name. A
// reserved intrinsic is found like the others; the caller has to look at `reserved` in its row.
std::optional<Intrinsic> findIntrinsic(std::string_view name) {
  for (size_t i = 0; i < rows.size; i++) {
    // The cast from position to enumerator holds because the enumerators count up from 0 without
    // gaps: position 7 is Store8.
    if (rows[Intrinsic(i)].name == name) return Intrinsic(i);
  }
  return std::nullopt;
}

}  // namespace rung
