#pragma once

#include <string>
#include <string_view>

namespace rung {

inline constexpr std::string_view numberInTextNote =
    "text.to_int().or_default(0) reads a whole number, to_float() one with a fraction";

inline constexpr std::string_view containerTypesNote =
    "types stand in brackets: [int] is a list, [string: int] a map";

/// What to write in place of a word that many languages have and this one lacks, or of a misspelt
/// keyword: "write 'match' with 'case' lines". Empty for other words.
std::string adviceForWord(std::string_view word);
/// The same without misspelt keywords.
std::string_view adviceForForeignWord(std::string_view word);

/// What to add when the type in front of a name is to be left out: a plain number would change it.
/// Empty for other types.
std::string_view noteForNumber(std::string_view type);

/// Whether the word is one of the everyday types: "int", "string".
bool isCommonType(std::string_view word);

}  // namespace rung
