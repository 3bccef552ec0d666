#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace rung {

/// The functions of a foreign block with the tag `intrinsic`: each call becomes a few machine-level
/// operations, or the address of something that the compiler makes.
enum class Intrinsic : uint8_t {
  LoadU8,
  LoadU16,
  LoadU32,
  LoadI64,
  LoadI8,
  LoadI16,
  LoadI32,
  Store8,
  Store16,
  Store32,
  Store64,
  LoadF64,
  StoreF64,
  CopyMemory,
  MoveMemory,
  FillMemory,
  CallFunction1,
  CallFunction2,
  CallFunction3,
  CallPlatform0,
  CallPlatform1,
  CallPlatform2,
  CallPlatform3,
  CallPlatform4,
  CallPlatform5,
  CallPlatform6,
  DataAddress,
  ThreadBlock,
  SetThreadBlock,
  AtomicAdd,
  AtomicCompareSwap,
  MemoryFence,
  ThreadStartRoutine,
  ThreadTrampoline,
  StaticNameAddress,
  LocationTable,
  NameTable,
  ObjectAddress,
  HeaderWord,
  DataImageHeader,
  SourceFileTable,
  ObjectAt,
  FramePointer,
  StackPointer,
  SwitchFiber,
  FiberEntryRoutine,
  FloatBits,
  FloatFromBits,
  Trap,
  SystemCall0,
  SystemCall1,
  SystemCall2,
  SystemCall3,
  SystemCall4,
  SystemCall5,
  SystemCall6,
  Last = SystemCall6
};

enum class IntrinsicEffect : uint8_t {
  Writes,  // changes memory, or runs other code
  None,    // neither
};

struct IntrinsicRow {
  std::string_view name;
  /// One letter for each parameter, a colon, the letter of the result or none: `i` int, `f` float,
  /// `s` string, `o` any object, `b` string or list.
  std::string_view signature;
  IntrinsicEffect effect = IntrinsicEffect::Writes;
  /// Only core modules and the built-in package `system` may declare it.
  bool reserved = false;
};

const IntrinsicRow& intrinsicRow(Intrinsic intrinsic);
std::optional<Intrinsic> findIntrinsic(std::string_view name);

/// `system_call_` 0 to 6, which exist on Linux and Android only.
constexpr bool isSystemCall(Intrinsic intrinsic) {
  return intrinsic >= Intrinsic::SystemCall0 && intrinsic <= Intrinsic::SystemCall6;
}

/// `call_platform_` 0 to 6, which do not exist on the web.
constexpr bool isPlatformCall(Intrinsic intrinsic) {
  return intrinsic >= Intrinsic::CallPlatform0 && intrinsic <= Intrinsic::CallPlatform6;
}

}  // namespace rung
