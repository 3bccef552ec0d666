/*
 * Turns a word that does not belong in a program into a hint on what to write instead.
 * adviceForWord first asks adviceForForeignWord, which looks for copied special characters inside
 * the word and then for the whole word in a table; after that it compares the word with the
 * keywords of the language. The first match decides, and an empty text means that there is nothing
 * to say. The tables are constants, so the functions share no changing state.
 */
#include "frontend/word_advice.h"

#include <algorithm>

#include "frontend/token_kind.h"
#include "support/spelling.h"
#include "support/text.h"

namespace rung {
namespace {

// Texts that several rows of the table share have a name here, so that `catch`, `throw` and `try`
// get the same answer.
constexpr std::string_view aboutFailures =
    "there are no exceptions; a function that can fail returns an outcome(T)";
constexpr std::string_view aboutForLoops = "write 'for name in values:'";
constexpr std::string_view aboutEndlessLoops = "write 'while true:', and 'break' where it ends";
constexpr std::string_view aboutPages =
    "functions that reach a web page stand in a block like 'foreign Page(\"host\"):'";
constexpr std::string_view aboutPi = "write 3.141592653589793";
constexpr std::string_view aboutPicking = "a loop with an 'if' looks at the elements one by one";
constexpr std::string_view aboutFunctions =
    "functions stand in records and begin with their name, as in 'area() -> float:'";
constexpr std::string_view aboutKinds =
    "'if name := value as Name:' runs when the value of an interface is a Name";
constexpr std::string_view aboutImports = "write 'import'";
constexpr std::string_view aboutNull = "write 'null', or null(int) for an int that is missing";
constexpr std::string_view aboutRemoval = "lists have remove_at(position), maps have remove(key)";
constexpr std::string_view aboutPrinting = "write print(...)";
constexpr std::string_view aboutMaps =
    "a map is written [string: int], with the types of its parts";
constexpr std::string_view aboutLists = "a list is written [int], with the type of its elements";
constexpr std::string_view aboutTexts = "the type is 'string'; to_text(value) makes one";

constexpr std::string_view aboutIntegers =
    "the type is 'int'; i32 i16 i8 and u64 u32 u16 u8 have other ranges";

// One row: what to look for and what to answer. In `wordAdvice` the word must match as a whole, in
// `lookalikes` it may stand anywhere inside.
struct WordAdvice {
  std::string_view word;
  std::string_view advice;
};
// The search runs from the top and compares bytes, so the order of the rows is free as long as no
// word occurs twice; of two rows for one word the first would win. Upper and lower case differ:
// `dict` and `Dict` need a row each, and `DICT` finds none.
constexpr WordAdvice wordAdvice[] = {
    {"alert", aboutPages},
    {"all", aboutPicking},
    {"any", aboutPicking},
    {"async", "leave it out; every function can wait"},
    {"await", "leave it out; a call waits for its result by itself"},
    {"assert", "write 'if not ...:' and fail(\"text\") below it"},
    {"array", aboutLists},
    {"Array", aboutLists},
    {"boolean", "the type is 'bool'"},
    {"byte", aboutIntegers},
    {"catch", aboutFailures},
    {"chr", "write char(number)"},
    {"console",
     "print(...) writes a line; 'from console import Console' gives Console.read_line()"},
    {"default", "write 'case _:'"},
    {"del", aboutRemoval},
    {"defer", "the function 'destroy' of a record runs when its object ends"},
    {"delete", aboutRemoval},
    {"dict", aboutMaps},
    {"Dict", aboutMaps},
    {"do", aboutEndlessLoops},
    {"document", aboutPages},
    {"double", "the type is 'float'"},
    {"echo", aboutPrinting},
    {"elseif", "write 'elif'"},
    {"elsif", "write 'elif'"},
    {"False", "write 'false'"},
    {"enumerate", "list.indexed() gives the position and the element"},
    {"end", "a block ends where its indentation ends"},
    {"except", aboutFailures},
    {"finally", aboutFailures},
    {"fn", aboutFunctions},
    {"foreach", aboutForLoops},
    {"function", aboutFunctions},
    {"go", "write 'start'"},
    {"goto", "there are no jumps; 'break' ends a loop, and 'return' a function"},
    {"hex", "a loop over value % 16 and value / 16 gives the digits"},
    {"include", aboutImports},
    {"input", "'from console import Console', then 'if line := Console.read_line():' reads a line"},
    {"instanceof", aboutKinds},
    {"int32", aboutIntegers},
    {"int64", aboutIntegers},
    {"integer", aboutIntegers},
    {"Integer", aboutIntegers},
    {"isinstance", aboutKinds},
    {"global", "there are no global variables; the fields of a record hold values that last"},
    {"lambda", aboutFunctions},
    {"len", "write length(value)"},
    {"list", aboutLists},
    {"List", aboutLists},
    {"long", aboutIntegers},
    {"loop", aboutEndlessLoops},
    {"map", aboutMaps},
    {"Map", aboutMaps},
    {"Math", "sqrt(...), max(...) and the like stand alone"},
    {"math", "sqrt(...), max(...) and the like stand alone"},
    {"mut", "leave it out; every variable can be changed"},
    {"new", "leave it out; the name of a record makes an object, as in Point(1, 2)"},
    {"nil", aboutNull},
    {"None", aboutNull},
    {"NULL", aboutNull},
    {"none", aboutNull},
    {"nullptr", aboutNull},
    {"open",
     "'from files import Files' gives Files.read_text(path) and Files.write_text(path, text)"},
    {"ord", "write int(character)"},
    {"parseFloat", numberInTextNote},
    {"parseInt", numberInTextNote},
    {"pi", aboutPi},
    {"PI", aboutPi},
    {"pow", "write a ** b"},
    {"printf", aboutPrinting},
    {"println", aboutPrinting},
    {"puts", aboutPrinting},
    {"quit", "write exit(0)"},
    {"raise", aboutFailures},
    {"repeat", "write 'for _ in range(count):'"},
    {"require", aboutImports},
    {"reversed", "list.reverse() turns a list around; range(9, -1, -1) counts down"},
    {"set", "the keys of a map are each there once: [string: bool]"},
    {"Set", "the keys of a map are each there once: [string: bool]"},
    {"short", aboutIntegers},
    {"sorted", "a line 'values.sort()' sorts a list itself; values.copy() makes a new one before"},
    {"start",
     "it begins a statement, as in 'start object.run()', and gives no value; results come back "
     "through a channel"},
    {"str", aboutTexts},
    {"String", aboutTexts},
    {"sum", "add the elements up in a loop"},
    {"super", "a record does not build on another one; give it a field of that record"},
    {"switch", "write 'match' with 'case' lines"},
    {"sys", "the program's arguments arrive in 'args' of Main.init"},
    {"then", "leave it out"},
    {"this", "write 'self'"},
    {"throw", aboutFailures},
    {"throws", aboutFailures},
    {"True", "write 'true'"},
    {"try", aboutFailures},
    {"type", aboutKinds},
    {"typeof", aboutKinds},
    {"uint", aboutIntegers},
    {"uint32", aboutIntegers},
    {"uint64", aboutIntegers},
    {"uint8", aboutIntegers},
    {"undefined", aboutNull},
    {"unless", "write 'if not ...:'"},
    {"until", "write 'while not ...:'"},
    {"use", aboutImports},
    {"using", aboutImports},
    {"vector", aboutLists},
    {"void", "a function without a result has no '->'"},
    {"window", aboutPages},
    {"with", "write 'name = value' in a line of its own; an object ends when nothing holds it"},
    {"yield", "a function returns once; send several values through a channel"},
};

/// Characters that look like an operator. Names may hold them.
constexpr WordAdvice lookalikes[] = {
    {"\u2212", "write a plain '-'"}, {"\u2013", "write a plain '-'"},
    {"\u2014", "write a plain '-'"}, {"\u00d7", "write '*'"},
    {"\u00f7", "write '/'"},         {"\u2264", "write '<='"},
    {"\u2265", "write '>='"},        {"\u2260", "write '!='"},
};

// Such a character takes several bytes in UTF-8, so it is passed as a text and not as a char.
bool holds(std::string_view word, std::string_view character) {
  return word.find(character) != std::string_view::npos;
}

}  // namespace

// The result begins with a semicolon because it continues another message, and is empty when there
// is nothing to add. `i32` gives the note with u8(1), `f64` the one with 1.0, and `int` gives
// nothing.
std::string_view noteForNumber(std::string_view type) {
  if (type == "float" || type == "double" || type == "f64") return "; a float is written 1.0";
  constexpr std::string_view sizedTypes[] = {"f32", "i8",  "i16", "i32", "u8",
                                             "u16", "u32", "u64", "byte"};
  bool isSized = std::ranges::find(sizedTypes, type) != std::end(sizedTypes);
  return isSized ? "; a number of another type is written u8(1)" : "";
}

// Compares exact lower-case names; adviceForWord uses it to keep these words away from the
// comparison with keywords.
bool isCommonType(std::string_view word) {
  return word == "int" || word == "float" || word == "string" || word == "bool" || word == "char";
}

// Returns a view of constant text, so the result stays valid without a copy. Characters are tested
// before whole words: two names joined by a long minus sign are in no row of the word table, but
// the sign inside them is found.
std::string_view adviceForForeignWord(std::string_view word) {
  // Characters that texts copied from elsewhere bring along. Names may hold them.
  if (holds(word, "\u00a0")) return "it holds a no-break space; write a plain one";
  if (holds(word, "\u201c") || holds(word, "\u201d") || holds(word, "\u201e")) {
    return "a string stands between plain double quotes: \"text\"";
  }
  for (const WordAdvice& row : lookalikes) {
    if (holds(word, row.word)) return row.advice;
  }
  for (const WordAdvice& row : wordAdvice) {
    if (row.word == word) return row.advice;
  }
  return {};
}

// Returns a string of its own because the hint about a misspelling is put together here, while the
// others are constants. The order matters: a word with a row in the table, such as `switch`, gets
// that advice even when it also resembles a keyword.
std::string adviceForWord(std::string_view word) {
  std::string_view advice = adviceForForeignWord(word);
  if (!advice.empty()) return std::string(advice);
  // Words like `int` are correct as they stand; without this line, one that resembles a keyword
  // would be called misspelt.
  if (isCommonType(word)) return {};
  // Goes through the enumeration as numbers, so the keywords must stand next to each other in
  // TokenKind, with ImportKeyword first and WhenKeyword last. A keyword added outside this range
  // would not be suggested.
  for (int kind = int(TokenKind::ImportKeyword); kind <= int(TokenKind::WhenKeyword); kind++) {
    std::string_view keyword = keywordText(TokenKind(kind));
    // The first keyword in the order of the enumeration that is close enough is suggested, even if
    // a later one would be closer.
    if (isMisspelling(word, keyword)) return joinTexts("did you mean '", keyword, "'?");
  }
  return {};
}

}  // namespace rung
