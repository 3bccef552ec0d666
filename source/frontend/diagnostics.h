#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "frontend/source_files.h"
#include "support/table.h"

namespace rung {

enum class DiagnosticKind : uint8_t { Error, Warning };

struct Diagnostic {
  DiagnosticKind kind = DiagnosticKind::Error;
  bool hidden = false;  // a warning in a silenced file
  SourceLocation location{};
  std::string message;
  std::string notes;  // notes and help, each with its prefix and a line end
};

/// The source files of one pass of a build and all that was reported about them. Phases report and
/// go on; the driver looks at `errorCount` between them and prints at the end.
struct DiagnosticStore {
  Table<SourceFile> files;
  Table<Diagnostic> diagnostics;
  int64_t errorCount = 0;
  int64_t warningCount = 0;
};

/// Beyond these, diagnostics are counted and not kept: a damaged file can give millions.
constexpr int32_t maximumDiagnostics = 100'000;

/// Registers a file. When there are too many files for `SourceLocation`, or this one is too large,
/// an error is reported and the result is none.
Id<SourceFile> addSourceFile(DiagnosticStore& store, std::string path, std::string name,
                             std::string contents);

Id<Diagnostic> reportError(DiagnosticStore& store, SourceLocation location, std::string message);
/// Stored hidden and not counted when the file is silenced.
Id<Diagnostic> reportWarning(DiagnosticStore& store, SourceLocation location, std::string message);

void addNote(DiagnosticStore& store, Id<Diagnostic> diagnostic, std::string_view text);
void addHelp(DiagnosticStore& store, Id<Diagnostic> diagnostic, std::string_view text);

/// FILE:LINE, to name a further place in a note.
std::string fileLineText(const DiagnosticStore& store, SourceLocation location);
/// Position and message, the source line with carets below the located text, and the notes.
std::string renderDiagnostic(DiagnosticStore& store, Id<Diagnostic> diagnostic);

}  // namespace rung
