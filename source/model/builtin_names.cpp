/*
 * Keeps the words of the built-in types, functions and methods in two constant tables and answers
 * questions about them by searching the rows. BuiltinNames turns the tables into maps from word to
 * meaning; the free functions go the other way, from a kind or built-in to its word, its effects
 * or its types. Method signatures are short texts, which readType turns into types for the
 * receiver at hand. A check at compile time ties the tables to the Builtin enumeration.
 */
#include "model/builtin_names.h"

#include <algorithm>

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

/// Methods have the types of their parameters and result here, as the language writes them. `T` and
/// `V` are the first and second type of the receiver's, `Self` is all of it.
struct BuiltinWord {
  // A word alone does not identify a row: "get" stands for a different built-in on lists, maps,
  // pools, arrays and channels. One built-in may also have several rows, as FloatBits has for its
  // two float kinds.
  std::string_view word;
  Builtin builtin = Builtin::None;
  TypeKind receiver = TypeKind::Invalid;  // invalid: a function
  std::string_view parameters{};
  std::string_view result{};
  bool changesReceiver = false;
  bool keepsArgument = false;  // the last one becomes an element of the receiver
};
// Names for the two flags at the end of a row. They are given by position, so a row that only
// keeps its argument must write !changes first, as "send" does.
constexpr bool changes = true, keeps = true;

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

    {"characters", Builtin::StringCharacters, TypeKind::String, "", "[char]"},
    {"split", Builtin::StringSplit, TypeKind::String, "string", "[string]"},
    {"bytes", Builtin::StringBytes, TypeKind::String, "", "[u8]"},
    {"find", Builtin::StringFind, TypeKind::String, "string", "null(int)"},
    {"slice", Builtin::StringSlice, TypeKind::String, "int int", "string"},
    {"trim", Builtin::StringTrim, TypeKind::String, "", "string"},
    {"upper", Builtin::StringUpper, TypeKind::String, "", "string"},
    {"lower", Builtin::StringLower, TypeKind::String, "", "string"},
    {"append", Builtin::StringAppend, TypeKind::String, "string", "", changes},
    {"insert", Builtin::StringInsert, TypeKind::String, "int string", "", changes},
    {"replace", Builtin::StringReplace, TypeKind::String, "string string", "", changes},
    {"truncate", Builtin::StringTruncate, TypeKind::String, "int", "", changes},
    {"clear", Builtin::StringClear, TypeKind::String, "", "", changes},
    {"starts_with", Builtin::StringStartsWith, TypeKind::String, "string", "bool"},
    {"ends_with", Builtin::StringEndsWith, TypeKind::String, "string", "bool"},
    {"to_int", Builtin::StringToInt, TypeKind::String, "", "null(int)"},
    {"to_float", Builtin::StringToFloat, TypeKind::String, "", "null(float)"},
    {"join", Builtin::StringJoin, TypeKind::String, "[string]", "string"},
    {"utf16", Builtin::StringUtf16, TypeKind::String, "", "[u16]"},

    {"decode", Builtin::ListDecode, TypeKind::List, "int int", "null(string)"},  // or no argument
    {"push", Builtin::ListPush, TypeKind::List, "T", "", changes, keeps},
    {"pop", Builtin::ListPop, TypeKind::List, "", "T", changes},
    {"insert", Builtin::ListInsert, TypeKind::List, "int T", "", changes, keeps},
    {"remove_at", Builtin::ListRemoveAt, TypeKind::List, "int", "T", changes},
    {"get", Builtin::ListGet, TypeKind::List, "int", "null(T)"},
    {"clear", Builtin::ListClear, TypeKind::List, "", "", changes},
    {"sort", Builtin::ListSort, TypeKind::List, "", "", changes},
    {"reverse", Builtin::ListReverse, TypeKind::List, "", "", changes},
    {"contains", Builtin::ListContains, TypeKind::List},  // refused: it is written 'in'
    {"copy", Builtin::ListCopy, TypeKind::List, "", "Self"},

    {"bits", Builtin::FloatBits, TypeKind::F32, "", "u32"},
    {"bits", Builtin::FloatBits, TypeKind::F64, "", "u64"},

    {"get", Builtin::MapGet, TypeKind::Map, "T", "null(V)"},
    {"remove", Builtin::MapRemove, TypeKind::Map, "T", "bool", changes},
    {"has_key", Builtin::MapHasKey, TypeKind::Map},  // refused as well
    {"keys", Builtin::MapKeys, TypeKind::Map, "", "[T]"},
    {"values", Builtin::MapValues, TypeKind::Map, "", "[V]"},
    {"clear", Builtin::MapClear, TypeKind::Map, "", "", changes},
    {"copy", Builtin::MapCopy, TypeKind::Map, "", "Self"},

    {"get", Builtin::PoolGet, TypeKind::Pool, "", "T",
     changes},  // takes what the constructor takes
    {"discard", Builtin::PoolDiscard, TypeKind::Pool, "T", "", changes},

    {"fill", Builtin::ArrayFill, TypeKind::Array, "T", "", changes, keeps},
    {"get", Builtin::ArrayGet, TypeKind::Array, "int", "null(T)"},
    {"contains", Builtin::ArrayContains, TypeKind::Array},  // refused as well

    {"or_default", Builtin::NullableOrDefault, TypeKind::Nullable, "T", "T"},
    {"or_fail", Builtin::NullableOrFail, TypeKind::Nullable, "string", "T"},

    {"value", Builtin::OutcomeValue, TypeKind::Outcome, "", "null(T)"},
    {"error", Builtin::OutcomeError, TypeKind::Outcome, "", "string"},
    {"succeeded", Builtin::OutcomeSucceeded, TypeKind::Outcome, "", "bool"},

    {"send", Builtin::ChannelSend, TypeKind::Channel, "T", "", !changes, keeps},
    {"get", Builtin::ChannelGet, TypeKind::Channel, "", "null(T)"},
    {"receive", Builtin::ChannelReceive, TypeKind::Channel, "", "T"},
};

// Every built-in has a word here but the one that belongs to a type.
consteval bool haveWords() {
  // Rows set a count to 1 and do not add to it, so the two rows of FloatBits pass as one. None and
  // FloatFromBits have no row and are set by hand. A new Builtin needs a row or a place here.
  std::array<int, size_t(Builtin::Last) + 1> counts{};
  counts[size_t(Builtin::None)] = counts[size_t(Builtin::FloatFromBits)] = 1;
  for (const BuiltinWord& row : builtinWords) counts[size_t(row.builtin)] = 1;
  checkRowCounts<Builtin>(counts);
  return true;
}
static_assert(haveWords());

// The kind of the receiver takes part in the search because the rows of one method can differ:
// FloatBits gives u32 for F32 and u64 for F64. A pair without a row ends in failCheck.
const BuiltinWord& methodRow(const TypeTable& types, Builtin method, Id<Type> receiver) {
  for (const BuiltinWord& row : builtinWords) {
    if (row.builtin == method && row.receiver == types[receiver].kind) return row;
  }
  failCheck("the type has no such method");
}

// Needs no receiver, so the rows of one built-in must agree on the fact: a single row that has it
// decides for all kinds.
bool anyRowOf(Builtin method, bool BuiltinWord::*fact) {
  return std::ranges::any_of(
      builtinWords, [&](const BuiltinWord& row) { return row.builtin == method && row.*fact; });
}

/// The type that a row writes as `word`.
Id<Type> readType(TypeTable& types, std::string_view word, Id<Type> receiver) {
  // Cuts off the opening, start characters long, and the closing bracket, then reads what is
  // between them. "null(string)" has 12 characters, so with start 5 the inner word has 6 and is
  // "string"; the result is the nullable type over it. As it calls readType again, such types can
  // nest.
  const auto over = [&](TypeKind kind, size_t start) {
    std::string_view inner = word.substr(start, word.size() - start - 1);
    return internType(types, {.kind = kind, .first = readType(types, inner, receiver)});
  };
  // A method without a result has an empty text in its row.
  if (word.empty()) return nothingType;
  // These stand for parts of the receiver: on a map from string to int, "T" is string, "V" is int
  // and "Self" is the map type.
  if (word == "T") return types[receiver].first;
  if (word == "V") return types[receiver].second;
  if (word == "Self") return receiver;
  if (word.starts_with("[")) return over(TypeKind::List, 1);
  if (word.starts_with("null(")) return over(TypeKind::Nullable, 5);
  for (const TypeWord& row : typeWords) {
    if (row.word == word) return builtinType(row.kind);
  }
  failCheck("unknown type of a built-in method");
}

}  // namespace

// Functions are keyed by word alone, methods by the kind of the receiver and the word. So "clear"
// leads to StringClear, ListClear or MapClear, and a method never hides a function of the same
// name.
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

// FloatFromBits has no row, so its name comes first. For the others the first row found is enough,
// as both rows of FloatBits have the same word.
std::string_view builtinName(Builtin builtin) {
  if (builtin == Builtin::FloatFromBits) return fromBitsName;
  for (const BuiltinWord& row : builtinWords) {
    if (row.builtin == builtin) return row.word;
  }
  failCheck("a built-in without a name");
}

// True for methods such as ListPush, and also for PoolGet, though the "get" of the other kinds
// leaves its receiver alone.
bool changesReceiver(Builtin method) { return anyRowOf(method, &BuiltinWord::changesReceiver); }

bool keepsArgument(Builtin method) { return anyRowOf(method, &BuiltinWord::keepsArgument); }

// Reads the parameter words of the row one by one: ListInsert has "int T", which on a list of
// strings gives int and string. Words are split at spaces, so the text of one type must not
// contain any. The two arguments of ListDecode may be left out, and PoolGet takes arguments that
// its row does not list; the caller has to handle both.
std::vector<Id<Type>> methodParameters(TypeTable& types, Builtin method, Id<Type> receiver) {
  std::vector<Id<Type>> parameters;
  std::string_view words = methodRow(types, method, receiver).parameters;
  if (words.empty()) return parameters;
  for (std::string_view word : splitText(words, ' ')) {
    parameters.push_back(readType(types, word, receiver));
  }
  return parameters;
}

// May add a type to the table: MapGet writes "null(V)", which on a map to int interns the nullable
// int.
Id<Type> methodResult(TypeTable& types, Builtin method, Id<Type> receiver) {
  return readType(types, methodRow(types, method, receiver).result, receiver);
}

// The first row of a kind wins, so I64 gives "int" and F64 gives "float". Kinds without a row,
// such as List, end in failCheck.
std::string_view builtinTypeWord(TypeKind kind) {
  for (const TypeWord& row : typeWords) {
    if (row.kind == kind) return row.word;
  }
  failCheck("the kind has no word");
}

}  // namespace rung
