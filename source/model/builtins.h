#pragma once

#include <cstdint>
#include <string_view>

namespace rung {

/// The built-in functions and methods. The name in front of a method is that of its receiver.
///
/// A new method needs a name (`model/builtin_names.cpp`), a check of its arguments
/// (`check/builtin_methods.cpp`), and an operation (`ir/builtin_operation.h`) with its row in
/// `ir/builtin_calls.cpp`. The operation's code (`lir/lower/builtin_operations.cpp`) calls a
/// function of `library/core` (`lir/runtime_functions.h`). What is forgotten is named by the
/// compiler, or by the first program that calls the method.
enum class Builtin : uint8_t {
  None = 0,
  Print,
  Length,
  Range,
  Min,
  Max,
  Abs,
  Sqrt,
  Sin,
  Cos,
  Tan,
  Floor,
  Ceil,
  Round,
  Exp,
  Log,
  Atan2,
  Clamp,
  Blend,
  Success,
  Failure,
  Fail,
  Exit,
  ToText,
  StringCharacters,
  StringSplit,
  StringBytes,
  StringFind,
  StringSlice,
  StringTrim,
  StringUpper,
  StringLower,
  StringAppend,
  StringInsert,
  StringReplace,
  StringTruncate,
  StringClear,
  StringStartsWith,
  StringEndsWith,
  StringToInt,
  StringToFloat,
  StringJoin,
  ListPush,
  ListPop,
  ListInsert,
  ListRemoveAt,
  ListGet,
  ListClear,
  ListSort,
  ListReverse,
  ListContains,
  ListCopy,
  MapGet,
  MapRemove,
  MapHasKey,
  MapKeys,
  MapValues,
  MapClear,
  MapCopy,
  PoolGet,
  PoolDiscard,
  ArrayFill,
  ArrayGet,
  ArrayContains,
  NullableOrDefault,
  NullableOrFail,
  OutcomeValue,
  OutcomeError,
  OutcomeSucceeded,
  Sleep,
  ChannelSend,
  ChannelGet,
  ChannelReceive,
  StringUtf16,
  ListDecode,
  FloatBits,
  FloatFromBits,
  Last = FloatFromBits
};

/// The name of a built-in function or method, for messages.
std::string_view builtinName(Builtin builtin);

}  // namespace rung
