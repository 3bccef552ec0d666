/*
 * Checks how locations are clamped and joined, what a rendered diagnostic looks like, and what
 * silencing and the limits for files and diagnostics do. The tests on diagnostics each fill a
 * store of their own, report into it and compare text, flags and counters.
 */
#include "frontend/diagnostics.h"

#include <gtest/gtest.h>

namespace rung {

TEST(SourceLocation, PacksAndJoins) {
  SourceLocation place = newLocation({3}, 12, 5, 2);
  EXPECT_EQ(fileOf(place), Id<SourceFile>{3});
  EXPECT_EQ(lineOf(place), 12);
  EXPECT_EQ(columnOf(place), 5);
  EXPECT_EQ(lengthOf(place), 2);
  EXPECT_FALSE(fileOf(noLocation));
  SourceLocation clamped = newLocation({0}, 1 << 25, 1 << 20, 1 << 20);
  EXPECT_EQ(lineOf(clamped), maximumLine);
  EXPECT_EQ(columnOf(clamped), maximumColumn);
  EXPECT_EQ(lengthOf(clamped), maximumLength);

  auto at = [](int line, int column, int length) { return newLocation({0}, line, column, length); };
  // Columns 5 and 9 with lengths 1 and 3 cover 5 to 11, so the joined length is 7. The next two
  // keep the first location, since the second is on another line or begins earlier.
  EXPECT_EQ(joinLocations(at(1, 5, 1), at(1, 9, 3)), at(1, 5, 7));
  EXPECT_EQ(joinLocations(at(1, 5, 1), at(2, 9, 3)), at(1, 5, 1));
  EXPECT_EQ(joinLocations(at(1, 5, 1), at(1, 2, 3)), at(1, 5, 1));
  EXPECT_EQ(joinLocations(at(1, 5, 1), at(1, 9000, 3)), at(1, 5, 4095));
}

TEST(Diagnostics, ShowTheSource) {
  DiagnosticStore store;
  // The first line ends with a carriage return that must not show, the second is empty, and the
  // third has characters of 2 and 4 bytes, so that bytes and carets differ.
  addSourceFile(store, "dir/a.rg", "a.rg",
                "first line\r\n\n\xc3\xa4\xc3\xb6 = \xf0\x9f\x98\x80x\n");
  const struct {
    const char* name;
    SourceLocation location;
    const char* text;
  } cases[] = {
      {"no place", noLocation, "error: bad\n"},
      {"a file that is not there", newLocation({7}, 1, 1, 1), "error: bad\n"},
      {"one word, without the carriage return", newLocation({0}, 1, 7, 4),
       "a.rg:1:7: error: bad\n   |\n 1 | first line\n   |       ^^^^\n"},
      {"behind the end of the line", newLocation({0}, 1, 90, 4),
       "a.rg:1:90: error: bad\n   |\n 1 | first line\n   |           ^\n"},
      {"longer than the line", newLocation({0}, 1, 10, 90),
       "a.rg:1:10: error: bad\n   |\n 1 | first line\n   |          ^\n"},
      {"an empty line", newLocation({0}, 2, 1, 1), "a.rg:2:1: error: bad\n"},
      {"no such line", newLocation({0}, 9, 1, 1), "a.rg:9:1: error: bad\n"},
      {"wide characters", newLocation({0}, 3, 3, 9),
       "a.rg:3:3: error: bad\n   |\n 3 | \xc3\xa4\xc3\xb6 = \xf0\x9f\x98\x80x\n   |  ^^^^^\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(renderDiagnostic(store, reportError(store, c.location, "bad")), c.text);
  }
  // Each of the eight cases reported one error, the ones without a place too.
  EXPECT_EQ(store.errorCount, 8);

  Id<Diagnostic> warning = reportWarning(store, noLocation, "odd");
  addNote(store, warning, "one");
  addHelp(store, warning, "two");
  EXPECT_EQ(renderDiagnostic(store, warning), "warning: odd\nnote: one\nhelp: two\n");
}

TEST(Diagnostics, SilencedFilesKeepTheirWarnings) {
  DiagnosticStore store;
  Id<SourceFile> file = addSourceFile(store, "a.rg", "a.rg", "x");
  // Must be set before the reports, because a warning is hidden or shown from the moment it is
  // stored.
  store.files[file].silenced = true;
  EXPECT_TRUE(store.diagnostics[reportWarning(store, newLocation(file, 1, 1, 1), "odd")].hidden);
  EXPECT_FALSE(store.diagnostics[reportWarning(store, noLocation, "odd")].hidden);
  EXPECT_FALSE(store.diagnostics[reportError(store, newLocation(file, 1, 1, 1), "bad")].hidden);
  EXPECT_EQ(store.warningCount, 1);
  EXPECT_EQ(store.errorCount, 1);
}

TEST(Diagnostics, LocationsNameOnlySoManyFiles) {
  DiagnosticStore store;
  // 2047 files fit, and the next one is refused with an error instead of an id.
  for (int i = 0; i < 2047; i++) EXPECT_TRUE(addSourceFile(store, "a", "a", ""));
  EXPECT_EQ(store.errorCount, 0);
  EXPECT_FALSE(addSourceFile(store, "a", "a", ""));
  EXPECT_EQ(store.errorCount, 1);
}

TEST(Diagnostics, AreCountedWhenThereIsNoRoomLeft) {
  DiagnosticStore store;
  for (int i = 0; i < maximumDiagnostics + 10; i++) {
    addNote(store, reportError(store, noLocation, "bad"), "why");
  }
  EXPECT_EQ(store.errorCount, maximumDiagnostics + 10);
  // The rows that were kept, and one hidden row that the last ten reports share.
  EXPECT_EQ(store.diagnostics.size(), maximumDiagnostics + 1);
  EXPECT_TRUE(store.diagnostics.last().hidden);
}

}  // namespace rung
