/*
 * Checks the names that the public blocks of the main module bring into a C header.
 * checkLibraryNames first gathers the functions of these blocks, then enters their names and
 * collects the types in their signatures, then enters the names that these types need, and at last
 * the function that frees texts. LibraryNames carries the names taken so far and the types through
 * these steps. The order matters: when two things share a name, the one entered later gets the
 * error and the earlier one is shown in a note.
 */
#include "check/library_names.h"

#include <algorithm>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/node_access.h"
#include "model/external_names.h"
#include "model/type_queries.h"
#include "support/names.h"

namespace rung {
namespace {

/// What C and C++ compilers keep for themselves, with the types and macros that the header brings
/// along. Whatever begins with "__", or with "_" and a capital letter, is theirs, too.
constexpr std::string_view reservedWords[] = {
    // C
    "alignas", "alignof", "auto", "bool", "break", "case", "char", "const", "constexpr", "continue",
    "default", "do", "double", "else", "enum", "extern", "false", "float", "for", "goto", "if",
    "inline", "int", "long", "nullptr", "register", "restrict", "return", "short", "signed",
    "sizeof", "static", "static_assert", "struct", "switch", "thread_local", "true", "typedef",
    "typeof", "typeof_unqual", "union", "unsigned", "void", "volatile", "while",
    // C++
    "and", "and_eq", "asm", "bitand", "bitor", "catch", "char16_t", "char32_t", "char8_t", "class",
    "co_await", "co_return", "co_yield", "compl", "concept", "const_cast", "consteval", "constinit",
    "decltype", "delete", "dynamic_cast", "explicit", "export", "friend", "mutable", "namespace",
    "new", "noexcept", "not", "not_eq", "operator", "or", "or_eq", "private", "protected", "public",
    "reinterpret_cast", "requires", "static_cast", "template", "this", "throw", "try", "typeid",
    "typename", "using", "virtual", "wchar_t", "xor", "xor_eq",
    // the compilers for Linux and Windows
    "NULL", "UNALIGNED", "WIN32", "WIN64", "WINNT", "errno", "i386", "linux", "offsetof", "unix"};

/// Functions of the C library with names that others might choose, too. What a library offers comes
/// before them in programs that link it.
constexpr std::string_view functionsOfC[] = {
    "abort",  "abs",     "accept",    "access",  "advance", "alarm",  "basename", "bind",
    "ceil",   "clock",   "clone",     "close",   "connect", "cos",    "daemon",   "dirname",
    "div",    "dup",     "error",     "exit",    "exp",     "floor",  "fork",     "free",
    "gamma",  "getline", "glob",      "index",   "kill",    "link",   "listen",   "log",
    "login",  "logout",  "malloc",    "mount",   "nice",    "open",   "pause",    "pipe",
    "poll",   "pow",     "printf",    "puts",    "raise",   "rand",   "random",   "read",
    "reboot", "recv",    "remainder", "remove",  "rename",  "revoke", "rewind",   "round",
    "select", "send",    "shutdown",  "signal",  "sin",     "sleep",  "socket",   "splice",
    "sqrt",   "stat",    "sync",      "syscall", "system",  "tan",    "tee",      "time",
    "times",  "trunc",   "truncate",  "umount",  "unlink",  "wait",   "warn",     "write"};

// Takes the complete name, with any prefix already in front, since a prefix can make a harmless
// name reserved or a reserved one harmless.
bool isReserved(std::string_view name) {
  // "__x" and "_Ready" are hidden names, "_ready" is not.
  bool isHidden =
      name.size() >= 2 && name[0] == '_' && (name[1] == '_' || (name[1] >= 'A' && name[1] <= 'Z'));
  // Goes by the two ends of the name, so "interval_t" counts as well as "int32_t".
  bool isNumberType = (name.starts_with("int") || name.starts_with("uint")) && name.ends_with("_t");
  return isHidden || isNumberType ||
         std::ranges::find(reservedWords, name) != std::end(reservedWords);
}

// Compares with ASCII ranges, so the locale has no influence and letters beyond ASCII are refused.
// "d2_" passes; "2d_" and the empty text do not.
bool isIdentifier(std::string_view name) {
  auto isLetter = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
  };
  return !name.empty() && isLetter(name[0]) &&
         std::ranges::all_of(name, [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); });
}

/// Something that the header declares, as messages speak of it.
struct HeaderName {
  // A noun phrase without an article, such as "record Point": the messages put "the " in front.
  std::string what;
  SourceLocation location{};
};

struct LibraryNames {
  CheckerState& state;
  // Set from the public blocks in turn. Names made from types and the function that frees texts
  // use it, whereas a function takes the options of the block that owns it.
  Text prefix{};
  // From a name in the header to the thing that claimed it first.
  Map<std::string, HeaderName> taken{};
  std::vector<Id<Type>> types{};  // in order of appearance
};

/// False after an error.
bool checkName(CheckerState& state, std::string_view name, const HeaderName& use) {
  if (!isReserved(name)) return true;
  reportCheckError(state, use.location,
                   joinTexts("the ", use.what, " would be '", name,
                             "' in the C header, but C or C++ keeps that for itself"));
  return false;
}

void addName(LibraryNames& library, const std::string& name, const HeaderName& use) {
  CheckerState& state = library.state;
  // checkName has to run first: a reserved name gets its own error and never enters `taken`, so a
  // second use of it is not reported as a clash. If `add` succeeds, the name was free and nothing
  // is left to do.
  if (!checkName(state, name, use) || library.taken.add(name, use)) return;
  const HeaderName& earlier = *library.taken.find(name);
  Id<Diagnostic> error = reportCheckError(state, use.location,
                                          joinTexts("the ", use.what, " and the ", earlier.what,
                                                    " would both be '", name, "' in the C header"));
  addPlaceNote(state, error, joinTexts("the ", earlier.what), earlier.location);
}

/// C finds functions by their names alone.
void checkFunctionName(CheckerState& state, const std::string& name, const Function& function) {
  // An error for "main", but a warning for names of the C library, which leaves the build to the
  // user. `name` is the external one, so a prefix can clear both.
  if (name == "main") {
    reportCheckError(state, function.location,
                     "'main' is where the C program begins that uses the library");
  } else if (std::ranges::find(functionsOfC, name) != std::end(functionsOfC)) {
    const Declaration& block = state.context.declarations[function.owner];
    Id<Diagnostic> warning = reportCheckWarning(
        state, function.location,
        joinTexts("programs that link the library would call this function in place of '", name,
                  "' of the C library"));
    // A block called Files gets the advice prefix="files_".
    addCheckHelp(
        state, warning,
        joinTexts("give the block a prefix, such as prefix=\"", toLowerCase(block.name), "_\""));
  }
}

// Adds the structs and objects that a type brings along, each once. An array counts as its element
// type, and kinds other than these add nothing.
void collectType(LibraryNames& library, Id<Type> type) {
  const CompilationContext& context = library.state.context;
  TypeKind kind = typeKindOf(context, type);
  if (kind == TypeKind::Array) return collectType(library, context.types[type].first);
  if (kind != TypeKind::Struct && kind != TypeKind::Reference) return;
  if (std::ranges::find(library.types, type) != library.types.end()) return;
  // Added before its members are visited, so a type that turns up again further down stops at the
  // search above.
  library.types.push_back(type);
  // The fields of an object are not followed: a record that appears in them alone does not enter
  // the list.
  if (kind == TypeKind::Reference) return;
  for (Id<Type> member : memberTypesOf(context, type)) collectType(library, member);
}

// A struct claims one name and has its fields checked; an object claims two, one for its type and
// one for the function that releases it.
void addRecord(LibraryNames& library, Id<Type> type) {
  CheckerState& state = library.state;
  const CompilationContext& context = state.context;
  const Type& row = context.types[type];
  const Declaration& record = context.declarations[row.declaration];
  std::string name = joinTexts(library.prefix, record.name);
  if (row.kind == TypeKind::Struct) {
    addName(library, name, {joinTexts("record ", record.name), record.location});
    for (Id<Member> id : record.members) {
      // Fields are tested for reserved words but not entered in `taken`, as each struct in C has
      // its own space for field names.
      const Member& member = context.members[id];
      checkName(state, member.name,
                {joinTexts("field ", member.name, " of ", record.name), member.location});
    }
    return;
  }
  // One record can be in the list both as a struct and as an object. The struct claims the prefix
  // and the record's name, so objectTypeName is told about it. This needs the complete list, which
  // is why no record is added while types are still being collected.
  bool isValue = std::ranges::any_of(library.types, [&](Id<Type> other) {
    return other != type && context.types[other].declaration == row.declaration;
  });
  addName(library, objectTypeName(library.prefix, record.name, isValue),
          {joinTexts("object ", record.name), record.location});
  addName(library, joinTexts(name, releaseSuffix),
          {joinTexts("function that releases ", record.name), record.location});
}

}  // namespace

// Needs the whole module: functions of all public blocks share one set of names, as C has no
// blocks to keep them apart.
void checkLibraryNames(CheckerState& state) {
  const CompilationContext& context = state.context;
  LibraryNames library{state};
  std::vector<Id<Function>> functions;
  const Function* returnsText = nullptr;
  for (Id<Declaration> id : context.modules[mainModule(context)].declarations) {
    const Declaration& block = context.declarations[id];
    if (block.kind != DeclarationKind::PublicBlock) continue;
    library.prefix = block.options.prefix;
    // An empty prefix is fine. A bad one ends the check before any function is looked at, since
    // the names built on it would be wrong, too.
    if (!library.prefix.empty() && !isIdentifier(library.prefix)) {
      reportCheckError(state, block.location,
                       joinTexts("no name in C can begin with '", library.prefix, "'"));
      return;
    }
    functions.insert(functions.end(), block.functions.begin(), block.functions.end());
  }
  for (Id<Function> id : functions) {
    const Function& function = context.functions[id];
    const BlockOptions& options = context.declarations[function.owner].options;
    std::string name = externalName(options, function.name);
    checkFunctionName(state, name, function);
    addName(library, name, {joinTexts("function ", function.name), function.location});
    // The first function that returns a text is kept; its location serves for the function that
    // frees texts, which has no place of its own in the source. Text parameters do not call for
    // it.
    if (function.resultType == stringType && returnsText == nullptr) returnsText = &function;
    collectType(library, function.resultType);
    for (Id<Parameter> parameter : function.parameters) {
      const Parameter& row = context.parameters[parameter];
      collectType(library, row.type);
      // Parameter names are local to their function in C, so they may repeat and are tested for
      // reserved words alone.
      checkName(state, row.name,
                {joinTexts("parameter ", row.name, " of ", function.name), row.location});
    }
  }
  // After all functions, so a record that shares a name with a function gets the error, and the
  // function the note.
  for (Id<Type> type : library.types) addRecord(library, type);
  if (returnsText != nullptr) {
    addName(library, joinTexts(library.prefix, freeTextName),
            {"function that frees texts", returnsText->location});
  }
}

}  // namespace rung
