/*
 * Finds a hint for a function name that the receiver's built-in type does not have.
 * adviceForMethod asks its sources in a fixed order and takes the first answer: functions that
 * belong in loops, free functions, names from other languages, written advice, and last the
 * spelling. The two tables work differently: otherNames is checked against the functions that
 * really exist for the type, while methodAdvice says by a set of bits which types a row is for.
 * Both compare words exactly, so each spelling and each use of capitals needs its own row.
 */
#include "check/method_advice.h"

#include <algorithm>

#include "model/builtins.h"
#include "model/compilation_context.h"
#include "model/language_words.h"
#include "support/spelling.h"

namespace rung {
namespace {

/// What functions of built-in types are called in other languages. A row counts for the types that
/// have the function.
struct OtherName {
  std::string_view word;
  std::string_view method;
};
// A word can stand here and in methodAdvice as well. This table is asked first: "add" leads to
// push where the receiver has push, and a pool that has none gets the sentence about pools.
constexpr OtherName otherNames[] = {
    {"add", "push"},
    {"append", "push"},
    {"delete", "remove"},
    {"endswith", "ends_with"},
    {"endsWith", "ends_with"},
    {"erase", "remove"},
    {"index", "find"},
    {"index_of", "find"},
    {"indexOf", "find"},
    {"lowercase", "lower"},
    {"push_back", "push"},
    {"remove", "discard"},
    {"removeAt", "remove_at"},
    {"startswith", "starts_with"},
    {"startsWith", "starts_with"},
    {"strip", "trim"},
    {"substr", "slice"},
    {"substring", "slice"},
    {"to_lower", "lower"},
    {"to_upper", "upper"},
    {"toLower", "lower"},
    {"toLowerCase", "lower"},
    {"toUpper", "upper"},
    {"toUpperCase", "upper"},
    {"uppercase", "upper"},
};

/// Sets of types, by one bit for each.
constexpr uint8_t texts = 1, characters = 2, lists = 4, arrays = 8, maps = 16, pools = 32,
                  channels = 64, others = 128;
// The bits 4 and 8 make 12: the types whose elements stand in a row.
constexpr uint8_t rows = lists | arrays;
constexpr uint8_t collections = texts | rows | maps | pools;
// The types that length(value) is suggested for. The sum is 1 + 12 + 16 + 32 + 64 = 125, which
// leaves out characters (2) and others (128).
constexpr uint8_t sized = collections | channels;
// All eight bits, so such a row also reaches the kinds that share the bit others.
constexpr uint8_t everything = 255;

// Kinds without a bit of their own fall together into others. A new kind that needs its own advice
// needs a free bit first, and the eight of uint8_t are used up.
uint8_t typeBit(TypeKind kind) {
  switch (kind) {
    case TypeKind::String: return texts;
    case TypeKind::Char: return characters;
    case TypeKind::List: return lists;
    case TypeKind::Array: return arrays;
    case TypeKind::Map: return maps;
    case TypeKind::Pool: return pools;
    case TypeKind::Channel: return channels;
    default: return others;
  }
}

/// What is written in place of functions that no built-in type has.
struct MethodAdvice {
  std::string_view word;
  // The advice counts if this shares a bit with the receiver. "contains" has 1 + 12 + 16 = 29: a
  // map gives 29 & 16 = 16 and matches, a pool gives 29 & 32 = 0 and does not.
  uint8_t types;
  std::string_view advice;
};
// Rows for several spellings of one wish point to the same sentence, as is_empty and isEmpty do
// with aboutEmptiness.
constexpr std::string_view aboutNewLists = "a loop fills a new list with push(...)";
constexpr std::string_view aboutLoops = "'for element in value:' goes over the elements";
constexpr std::string_view aboutCounting =
    "length(value) counts all; a loop counts those that you look for";
constexpr std::string_view aboutEmptiness = "write length(value) == 0";
constexpr std::string_view aboutKinds =
    "compare the characters: c >= char(\"0\") and c <= char(\"9\")";
constexpr std::string_view aboutLastPlace =
    "find(...) gives the first place; a loop that goes down finds the last";
constexpr std::string_view aboutLength = "write length(value)";
constexpr std::string_view aboutMembers = "write 'in': \"part\" in text, value in list, key in map";
constexpr std::string_view aboutPools = "get(...) makes an object that the pool keeps";
constexpr std::string_view aboutPositions =
    "'for position, element in list.indexed():' looks for an element";
constexpr std::string_view aboutRemoval =
    "remove_at(position) takes an element out by its position; 'in' and a loop find it";
constexpr std::string_view aboutTexts = "write to_text(value)";
constexpr std::string_view aboutWidth =
    "'from texts import Texts' gives Texts.left(text, width) and Texts.right(text, width)";
// A word may have only one row. The search stops at the first row with the word and tests the
// types afterwards, so a second row for other types would never be reached. Types that share a
// sentence are joined in one set instead.
constexpr MethodAdvice methodAdvice[] = {
    {"add", pools, aboutPools},
    {"center", texts, aboutWidth},
    {"char_at", texts, "a character is read by its position: text[0]"},
    {"charAt", texts, "a character is read by its position: text[0]"},
    {"close", channels, "a channel stays open; send a value that means the end"},
    {"contains", texts | rows | maps, aboutMembers},
    {"contains_key", maps, "write 'key in map'"},
    {"containsKey", maps, "write 'key in map'"},
    {"count", sized, aboutCounting},
    {"delete", lists, aboutRemoval},
    {"each", collections, aboutLoops},
    {"empty", sized, aboutEmptiness},
    {"enumerate", rows, "'for position, element in list.indexed():' goes over both"},
    {"erase", lists, aboutRemoval},
    {"extend", lists, "push(...) adds one element; a loop adds those of another list"},
    {"filter", collections, aboutNewLists},
    {"find", rows, aboutPositions},
    {"first", texts | rows, "write value[0]"},
    {"for_each", collections, aboutLoops},
    {"forEach", collections, aboutLoops},
    {"format", everything, "f\"{value}\" puts a value into a text"},
    {"has", texts | rows | maps, aboutMembers},
    {"includes", texts | rows | maps, aboutMembers},
    {"index", rows, aboutPositions},
    {"index_of", rows, aboutPositions},
    {"indexOf", rows, aboutPositions},
    {"is_digit", texts | characters, aboutKinds},
    {"is_empty", sized, aboutEmptiness},
    {"isalnum", texts | characters, aboutKinds},
    {"isalpha", texts | characters, aboutKinds},
    {"isdigit", texts | characters, aboutKinds},
    {"isDigit", texts | characters, aboutKinds},
    {"isEmpty", sized, aboutEmptiness},
    {"islower", texts | characters, aboutKinds},
    {"isnumeric", texts | characters, aboutKinds},
    {"isspace", texts | characters, aboutKinds},
    {"isupper", texts | characters, aboutKinds},
    {"items", maps, "'for key, value in map.entries():' goes over both"},
    {"join", lists, "the text between the parts comes first: \", \".join(list)"},
    {"last", texts | rows, "write value[length(value) - 1]"},
    {"last_index_of", texts, aboutLastPlace},
    {"lastIndexOf", texts, aboutLastPlace},
    {"len", sized, aboutLength},
    {"lines", texts, "write split(\"\\n\")"},
    {"ljust", texts, aboutWidth},
    {"map", collections, aboutNewLists},
    {"padEnd", texts, aboutWidth},
    {"padStart", texts, aboutWidth},
    {"push", pools, aboutPools},
    {"put", maps, "write map[key] = value"},
    {"remove", lists, aboutRemoval},
    {"repeat", texts, "'from texts import Texts' gives Texts.repeat(text, count)"},
    {"rfind", texts, aboutLastPlace},
    {"rindex", texts, aboutLastPlace},
    {"rjust", texts, aboutWidth},
    {"set", rows | maps, "write list[position] = value or map[key] = value"},
    {"size", sized, aboutLength},
    {"slice", rows, "a loop over range(start, end) goes over a part of a list"},
    {"sort_by", lists, "records are sorted by their function less_than(other) -> bool"},
    {"sum", rows, "add the elements up in a loop"},
    {"to_string", everything, aboutTexts},
    {"toString", everything, aboutTexts},
    {"zfill", texts, "'from texts import Texts' gives Texts.repeat(\"0\", width - length(text))"},
};

/// Functions that only loops know.
std::string_view adviceForLoopMethod(TypeKind receiver, Text written) {
  // The answers are views of string literals, so they stay valid after the return.
  bool isList = receiver == TypeKind::List;
  if (written == indexedName && (isList || receiver == TypeKind::Array)) {
    return "it stands only behind 'in': 'for position, element in list.indexed():'";
  }
  if (written == entriesName && receiver == TypeKind::Map) {
    return "it stands only behind 'in': 'for key, value in map.entries():'";
  }
  // Arrays are left out here, although indexed() above counts for them too.
  if (isList && (written == chunksName || written == groupsName)) {
    return "it stands only in parallel loops: [x.work(part) for part in list.chunks(10)]";
  }
  // An empty view tells the caller to go on with its other sources.
  return {};
}

}  // namespace

std::string adviceForMethod(const CompilationContext& context, Id<Type> type, Text written) {
  const BuiltinNames& names = context.builtinNames;
  TypeKind receiver = typeKindOf(context, type);
  // Asked before everything else: these names are right in another place, so the reason is more
  // useful than a similar name.
  std::string_view loopAdvice = adviceForLoopMethod(receiver, written);
  if (!loopAdvice.empty()) return std::string(loopAdvice);
  // What may be missing has to be opened first, whatever the function is called.
  bool mayBeMissing =
      receiver == TypeKind::Nullable || receiver == TypeKind::Weak || receiver == TypeKind::Outcome;
  // For these three kinds the free functions and both tables are skipped. The search for a similar
  // spelling still runs, over the functions of the kind itself.
  if (!mayBeMissing) {
    uint8_t bit = typeBit(receiver);
    const Builtin* function = names.functions.find(written);
    // Length is suggested only for the types in sized, so on a character the search goes on. Other
    // free functions are suggested whatever the receiver is.
    if (function && (*function != Builtin::Length || (bit & sized) != 0)) {
      return joinTexts("write ", written, "(value)");
    }
    for (const OtherName& row : otherNames) {
      // The word alone is not enough: the replacement must be a known function of this receiver,
      // or the hint would lead to the next error.
      if (row.word == written &&
          names.methods.contains(std::pair(receiver, findText(row.method)))) {
        return joinTexts("write ", row.method, "(...)");
      }
    }
    const MethodAdvice* row = std::ranges::find(methodAdvice, written.view(), &MethodAdvice::word);
    // The test for the end has to come first, since there is no row to read when the word is
    // unknown.
    if (row != std::end(methodAdvice) && (row->types & bit) != 0) return std::string(row->advice);
  }
  // The last resort, because it is a guess. The first similar name in the order of the table wins,
  // even if a later one is closer.
  for (const auto& [key, method] : names.methods) {
    if (key.first == receiver && isMisspelling(written, key.second)) {
      return joinTexts("did you mean '", key.second, "'?");
    }
  }
  return {};
}

}  // namespace rung
