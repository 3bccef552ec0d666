#pragma once

#include <string>
#include <string_view>

namespace rung {

/// What to write in place of a word that many languages have and this one lacks, or of a misspelt
/// keyword: "write 'match' with 'case' lines". Empty for other words.
std::string adviceForWord(std::string_view word);
/// The same without misspelt keywords.
std::string_view adviceForForeignWord(std::string_view word);

/// Whether the word is one of the everyday types: "int", "string".
bool isCommonType(std::string_view word);

}  // namespace rung
