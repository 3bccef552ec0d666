#include "model/builtin_names.h"

#include "model/builtins.h"
#include "model/language_words.h"
#include "support/kind_table.h"

namespace rung {
namespace {

struct TypeWord {
  std::string_view word;
  TypeKind kind = TypeKind::Invalid;
};

// The first word of a kind is the one that messages use.
constexpr TypeWord typeWords[] = {
    {"bool", TypeKind::Bool}, {"int", TypeKind::I64},       {"i64", TypeKind::I64},
    {"i8", TypeKind::I8},     {"i16", TypeKind::I16},       {"i32", TypeKind::I32},
    {"u8", TypeKind::U8},     {"u16", TypeKind::U16},       {"u32", TypeKind::U32},
    {"u64", TypeKind::U64},   {"word", TypeKind::Word},     {"uword", TypeKind::UWord},
    {"float", TypeKind::F64}, {"f64", TypeKind::F64},       {"f32", TypeKind::F32},
    {"char", TypeKind::Char}, {"string", TypeKind::String},
};

struct BuiltinWord {
  std::string_view word;
  Builtin builtin = Builtin::None;
  TypeKind receiver = TypeKind::Invalid;  // invalid: a function
};

constexpr BuiltinWord builtinWords[] = {
    {"print", Builtin::Print},
    {"length", Builtin::Length},
    {"range", Builtin::Range},
    {"min", Builtin::Min},
    {"max", Builtin::Max},
    {"abs", Builtin::Abs},
    {"sqrt", Builtin::Sqrt},
    {"sin", Builtin::Sin},
    {"cos", Builtin::Cos},
    {"tan", Builtin::Tan},
    {"floor", Builtin::Floor},
    {"ceil", Builtin::Ceil},
    {"round", Builtin::Round},
    {"exp", Builtin::Exp},
    {"log", Builtin::Log},
    {"atan2", Builtin::Atan2},
    {"clamp", Builtin::Clamp},
    {"blend", Builtin::Blend},
    {"success", Builtin::Success},
    {"failure", Builtin::Failure},
    {"fail", Builtin::Fail},
    {"exit", Builtin::Exit},
    {"to_text", Builtin::ToText},
    {"sleep", Builtin::Sleep},

    {"characters", Builtin::StringCharacters, TypeKind::String},
    {"split", Builtin::StringSplit, TypeKind::String},
    {"bytes", Builtin::StringBytes, TypeKind::String},
    {"find", Builtin::StringFind, TypeKind::String},
    {"slice", Builtin::StringSlice, TypeKind::String},
    {"trim", Builtin::StringTrim, TypeKind::String},
    {"upper", Builtin::StringUpper, TypeKind::String},
    {"lower", Builtin::StringLower, TypeKind::String},
    {"append", Builtin::StringAppend, TypeKind::String},
    {"insert", Builtin::StringInsert, TypeKind::String},
    {"replace", Builtin::StringReplace, TypeKind::String},
    {"truncate", Builtin::StringTruncate, TypeKind::String},
    {"clear", Builtin::StringClear, TypeKind::String},
    {"starts_with", Builtin::StringStartsWith, TypeKind::String},
    {"ends_with", Builtin::StringEndsWith, TypeKind::String},
    {"to_int", Builtin::StringToInt, TypeKind::String},
    {"to_float", Builtin::StringToFloat, TypeKind::String},
    {"join", Builtin::StringJoin, TypeKind::String},
    {"utf16", Builtin::StringUtf16, TypeKind::String},

    {"decode", Builtin::ListDecode, TypeKind::List},
    {"push", Builtin::ListPush, TypeKind::List},
    {"pop", Builtin::ListPop, TypeKind::List},
    {"insert", Builtin::ListInsert, TypeKind::List},
    {"remove_at", Builtin::ListRemoveAt, TypeKind::List},
    {"get", Builtin::ListGet, TypeKind::List},
    {"clear", Builtin::ListClear, TypeKind::List},
    {"sort", Builtin::ListSort, TypeKind::List},
    {"reverse", Builtin::ListReverse, TypeKind::List},
    {"contains", Builtin::ListContains, TypeKind::List},
    {"copy", Builtin::ListCopy, TypeKind::List},

    {"bits", Builtin::FloatBits, TypeKind::F32},
    {"bits", Builtin::FloatBits, TypeKind::F64},

    {"get", Builtin::MapGet, TypeKind::Map},
    {"remove", Builtin::MapRemove, TypeKind::Map},
    {"has_key", Builtin::MapHasKey, TypeKind::Map},
    {"keys", Builtin::MapKeys, TypeKind::Map},
    {"values", Builtin::MapValues, TypeKind::Map},
    {"clear", Builtin::MapClear, TypeKind::Map},
    {"copy", Builtin::MapCopy, TypeKind::Map},

    {"get", Builtin::PoolGet, TypeKind::Pool},
    {"discard", Builtin::PoolDiscard, TypeKind::Pool},

    {"fill", Builtin::ArrayFill, TypeKind::Array},
    {"get", Builtin::ArrayGet, TypeKind::Array},
    {"contains", Builtin::ArrayContains, TypeKind::Array},

    {"or_default", Builtin::NullableOrDefault, TypeKind::Nullable},
    {"or_fail", Builtin::NullableOrFail, TypeKind::Nullable},

    {"value", Builtin::OutcomeValue, TypeKind::Outcome},
    {"error", Builtin::OutcomeError, TypeKind::Outcome},
    {"succeeded", Builtin::OutcomeSucceeded, TypeKind::Outcome},

    {"send", Builtin::ChannelSend, TypeKind::Channel},
    {"get", Builtin::ChannelGet, TypeKind::Channel},
    {"receive", Builtin::ChannelReceive, TypeKind::Channel},
};

// Every built-in has a word here but the one that belongs to a type.
consteval bool haveWords() {
  std::array<int, size_t(Builtin::Last) + 1> counts{};
  counts[size_t(Builtin::None)] = counts[size_t(Builtin::FloatFromBits)] = 1;
  for (const BuiltinWord& row : builtinWords) counts[size_t(row.builtin)] = 1;
  checkRowCounts<Builtin>(counts);
  return true;
}
static_assert(haveWords());

}  // namespace

BuiltinNames::BuiltinNames() {
  for (const TypeWord& row : typeWords) types.add(Text(row.word), row.kind);
  for (const BuiltinWord& row : builtinWords) {
    if (row.receiver == TypeKind::Invalid) {
      functions.add(Text(row.word), row.builtin);
    } else {
      methods.add({row.receiver, Text(row.word)}, row.builtin);
    }
  }
}

std::string_view builtinName(Builtin builtin) {
  if (builtin == Builtin::FloatFromBits) return fromBitsName;
  for (const BuiltinWord& row : builtinWords) {
    if (row.builtin == builtin) return row.word;
  }
  failCheck("a built-in has a name");
}

std::string_view builtinTypeWord(TypeKind kind) {
  for (const TypeWord& row : typeWords) {
    if (row.kind == kind) return row.word;
  }
  failCheck("the kind has a word");
}

}  // namespace rung
