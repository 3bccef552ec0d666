#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "model/types.h"

namespace rung {

/// The built-in functions and methods. The name in front of a method is that of its receiver.
///
/// A new method needs a row with its name, types and effects (`model/builtin_names.cpp`), and an
/// operation with its facts (`ir/builtin_operation.h`) and its row in `ir/builtin_calls.cpp`. The
/// operation's code (`lir/lower/builtin_operations.cpp`) calls a function of `library/core`
/// (`lir/runtime_functions.h`). What is forgotten is named by the compiler, or by the first program
/// that calls the method.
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

/// Whether the method changes the value that it is called on.
bool changesReceiver(Builtin method);
/// Whether the last argument becomes an element of the value that the method is called on.
bool keepsArgument(Builtin method);
/// The types that the method takes on a receiver of this type.
std::vector<Id<Type>> methodParameters(TypeTable& types, Builtin method, Id<Type> receiver);
Id<Type> methodResult(TypeTable& types, Builtin method, Id<Type> receiver);

}  // namespace rung
