/*
 * Keeps source files and the errors and warnings about them in one store, and turns a diagnostic
 * into the text that people see. A report is counted first and then stored; the id that comes back
 * lets the caller append notes and help. Rendering joins position, message, an excerpt of the
 * source line and those notes. Columns in locations count bytes, while the carets below the
 * excerpt count characters.
 */
#include "frontend/diagnostics.h"

#include "support/text.h"
#include "support/utf8.h"

namespace rung {
namespace {

/// Longer lines are no text that a person wrote; they are not shown.
constexpr size_t longestExcerpt = 4096;

// The check for a table past its limit comes first, so the ids 0 to 99999 are real reports and
// 100000 is the one shared hidden row. The caller thus gets an id that it can pass to addNote,
// however many errors there are.
Id<Diagnostic> addDiagnostic(DiagnosticStore& store, DiagnosticKind kind, bool hidden,
                             SourceLocation location, std::string message) {
  // The last row stands for all that found no room; nobody sees it.
  if (store.diagnostics.size() > maximumDiagnostics) return {maximumDiagnostics};
  if (store.diagnostics.size() == maximumDiagnostics) hidden = true;
  return store.diagnostics.add(
      {.kind = kind, .hidden = hidden, .location = location, .message = std::move(message)});
}

void addLine(DiagnosticStore& store, Id<Diagnostic> id, std::string_view prefix,
             std::string_view text) {
  Diagnostic& diagnostic = store.diagnostics[id];
  // Notes for hidden rows are dropped, so the shared last row does not grow with each report that
  // found no room.
  if (!diagnostic.hidden) diagnostic.notes += joinTexts(prefix, text, "\n");
}

bool isRegistered(const DiagnosticStore& store, Id<SourceFile> file) {
  return file && file.index < store.files.size();
}

void splitLines(SourceFile& file) {
  std::string_view rest = file.contents;
  for (size_t end = rest.find('\n'); end != std::string_view::npos; end = rest.find('\n')) {
    file.lines.push_back(rest.substr(0, end));
    rest.remove_prefix(end + 1);
  }
  // What stands behind the last line feed is a line too, even when it is empty: "a\n" gives "a"
  // and "". The list thus has an entry after a split, and renderDiagnostic takes an empty list as
  // not yet split.
  file.lines.push_back(rest);
}

/// How many characters begin before the byte offset.
int64_t charIndexForByteOffset(std::string_view line, int64_t offset) {
  int64_t characters = 0, bytes = 0;
  for (size_t at = 0; at < line.size() && bytes < offset; characters++) {
    DecodedCharacter next = decodeCharacter(line, at);
    bytes += next.length;
    at += size_t(next.length);
  }
  return characters;
}

void appendExcerpt(std::string& text, std::string_view line, SourceLocation location) {
  int64_t length = int64_t(line.size());
  int64_t start = std::clamp<int64_t>(columnOf(location) - 1, 0, length);
  int64_t span = std::max<int64_t>(lengthOf(location), 1);
  // Cuts the span at the end of the line, but leaves one caret for a place behind it: in a line of
  // 10 bytes, column 90 gives start 10 and span 1.
  if (start + span > length) span = std::max<int64_t>(length - start, 1);
  // Bytes become characters here: in a line that begins with two letters of 2 bytes each, column 3
  // is byte offset 2, and one blank stands before the carets.
  int64_t first = charIndexForByteOffset(line, start);
  int64_t carets = std::max<int64_t>(charIndexForByteOffset(line, start + span) - first, 1);
  std::string number = std::to_string(lineOf(location));
  std::string gutter(number.size() + 1, ' ');
  text += joinTexts(gutter, " |\n ", number, " | ", line, "\n", gutter, " | ",
                    std::string(size_t(first), ' '), std::string(size_t(carets), '^'), "\n");
}

}  // namespace

Id<SourceFile> addSourceFile(DiagnosticStore& store, std::string path, std::string name,
                             std::string contents) {
  if (store.files.size() >= maximumSourceFiles) {
    reportError(store, noLocation, "too many source files");
    return {};
  }
  if (contents.size() > maximumSourceSize) {
    reportError(store, noLocation, joinTexts(name, " is too large for a source file"));
    return {};
  }
  return store.files.add(
      {.path = std::move(path), .name = std::move(name), .contents = std::move(contents)});
}

Id<Diagnostic> reportError(DiagnosticStore& store, SourceLocation location, std::string message) {
  store.errorCount++;
  return addDiagnostic(store, DiagnosticKind::Error, false, location, std::move(message));
}

Id<Diagnostic> reportWarning(DiagnosticStore& store, SourceLocation location, std::string message) {
  Id<SourceFile> file = fileOf(location);
  bool silenced = isRegistered(store, file) && store.files[file].silenced;
  if (!silenced) store.warningCount++;
  return addDiagnostic(store, DiagnosticKind::Warning, silenced, location, std::move(message));
}

void addNote(DiagnosticStore& store, Id<Diagnostic> diagnostic, std::string_view text) {
  addLine(store, diagnostic, "note: ", text);
}

void addHelp(DiagnosticStore& store, Id<Diagnostic> diagnostic, std::string_view text) {
  addLine(store, diagnostic, "help: ", text);
}

std::string fileLineText(const DiagnosticStore& store, SourceLocation location) {
  Id<SourceFile> file = fileOf(location);
  if (!file || file.index >= store.files.size()) return "an unknown place";
  return joinTexts(store.files[file].name, ':', lineOf(location));
}

std::string renderDiagnostic(DiagnosticStore& store, Id<Diagnostic> id) {
  const Diagnostic& diagnostic = store.diagnostics[id];
  std::string text = diagnostic.kind == DiagnosticKind::Error ? "error: " : "warning: ";
  text += joinTexts(diagnostic.message, "\n");
  SourceLocation location = diagnostic.location;
  int64_t number = lineOf(location);
  if (!isRegistered(store, fileOf(location)) || number == 0) return text + diagnostic.notes;

  SourceFile& file = store.files[fileOf(location)];
  text = joinTexts(file.name, ":", number, ":", columnOf(location), ": ", text);
  if (file.lines.empty()) splitLines(file);
  std::string_view line;
  // A number behind the last line leaves the line empty: the position is still printed, the
  // excerpt is not.
  if (number <= int64_t(file.lines.size())) line = file.lines[size_t(number - 1)];
  if (line.ends_with('\r')) line.remove_suffix(1);
  if (!line.empty() && line.size() <= longestExcerpt) appendExcerpt(text, line, location);
  return text + diagnostic.notes;
}

}  // namespace rung
