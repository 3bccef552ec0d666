/*
 * Goes through the tables of declarations, members, functions, parameters and locals once and
 * reports names that break one of two spelling rules. Declarations need upper camel case, the
 * other names snake case. The two public predicates decide, and reportSnakeCase adds a note with a
 * better spelling. Tuples and result records are left out together with their members.
 */
#include "check/naming_conventions.h"

#include <algorithm>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "model/language_words.h"
#include "support/names.h"

namespace rung {
namespace {

constexpr std::string_view camelCaseRule = "UpperCamelCase";
constexpr std::string_view snakeCaseRule = "snake_case";

bool isLower(char c) { return c >= 'a' && c <= 'z'; }
bool isUpper(char c) { return c >= 'A' && c <= 'Z'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

/// "maxSize" and "MAX_SIZE" as max_size.
std::string toSnakeCase(std::string_view name) {
  // An underscore goes in where a capital follows a lower-case letter, so a run of capitals stays
  // together: "parseHTTPReply" becomes parse_HTTPReply and then parse_httpreply.
  std::string result;
  for (size_t i = 0; i < name.size(); i++) {
    if (isUpper(name[i]) && i > 0 && isLower(name[i - 1])) result += '_';
    result += name[i];
  }
  return toLowerCase(result);
}

/// The note gives the name as it should be.
Id<Diagnostic> reportSnakeCase(CheckerState& state, SourceLocation location, std::string_view kind,
                               Text name) {
  Id<Diagnostic> error = reportNamingError(state, location, kind, name, snakeCaseRule);
  std::string meant = name == "toString" ? std::string(toTextName) : toSnakeCase(name);
  // Conversion changes letters and underscores but drops no other character, so the result is
  // tested again before it is put forward as advice.
  if (isSnakeCaseName(meant)) addCheckNote(state, error, joinTexts("write ", meant));
  return error;
}

void requireSnakeCase(CheckerState& state, std::string_view kind, Text name,
                      SourceLocation location) {
  if (!isSnakeCaseName(name)) reportSnakeCase(state, location, kind, name);
}

bool isGenerated(Text name) { return name.view().starts_with(generatedPrefix); }

}  // namespace

bool isSnakeCaseName(std::string_view name) {
  // The test for an empty name has to come before name[0]. A leading "_" passes, a leading digit
  // does not.
  return !name.empty() && !isDigit(name[0]) &&
         std::ranges::all_of(name, [](char c) { return isLower(c) || isDigit(c) || c == '_'; });
}

bool isCamelCaseName(std::string_view name) {
  // One underscore is taken off, so "_Node" passes and "__Node" fails. A lone "_" keeps its
  // character and fails as no capital.
  if (name.size() >= 2 && name[0] == '_') name.remove_prefix(1);
  return !name.empty() && isUpper(name[0]) &&
         std::ranges::all_of(name, [](char c) { return isLower(c) || isUpper(c) || isDigit(c); });
}

void checkNamingConventions(CheckerState& state) {
  CompilationContext& context = state.context;
  for (const Declaration& row : context.declarations) {
    if (row.kind == DeclarationKind::ResultRecord || row.kind == DeclarationKind::Tuple ||
        row.name.empty()) {
      continue;
    }
    if (!isCamelCaseName(row.name)) {
      reportNamingError(state, row.location, "declaration", row.name, camelCaseRule);
    }
    for (const EnumerationMember& member : row.enumerationMembers) {
      requireSnakeCase(state, "enumeration member", member.name, member.location);
    }
  }
  for (const Member& row : context.members) {
    DeclarationKind owner = context.declarations[row.owner].kind;
    if (isGenerated(row.name) || owner == DeclarationKind::Tuple ||
        owner == DeclarationKind::ResultRecord) {
      continue;
    }
    requireSnakeCase(state, "field", row.name, row.location);
  }
  for (const Function& row : context.functions) {
    // The owner must be tested first, as it is the index into the declarations. A function named
    // like its record gets this one message and no second one about its spelling.
    if (row.owner && row.name == context.declarations[row.owner].name) {
      reportCheckError(state, row.location, "the function that makes an object is called 'init'");
      continue;
    }
    if (isSnakeCaseName(row.name)) continue;
    Id<Diagnostic> error = reportSnakeCase(state, row.location, "function", row.name);
    if (row.owner && context.declarations[row.owner].kind == DeclarationKind::ForeignBlock) {
      addCheckNote(state, error,
                   joinTexts("the name in the library stands behind the function: name(...) = \"",
                             row.name, '"'));
    }
  }
  for (const Parameter& row : context.parameters) {
    requireSnakeCase(state, "parameter", row.name, row.location);
  }
  for (const Local& row : context.locals) {
    // Parameters are locals too and were reported from their own table above.
    if (row.isParameter || isGenerated(row.name)) continue;
    requireSnakeCase(state, "local", row.name, row.location);
  }
}

}  // namespace rung
