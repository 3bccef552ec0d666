/*
 * Checks that what one build learns about a function body can be saved as text and used by a later
 * build that has no body. `CheckedProgram` runs a whole check on a small program and gathers the
 * errors as one text. `programWith` makes the variants: one with only the early record, one where
 * a record declared behind its holder is passed in. The test compares the errors with and without
 * the saved texts.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "analysis/receiver_rules.h"
#include "check/checker_state.h"
#include "loader/program_loading.h"
#include "model/declaration_queries.h"
#include "platform/platform.h"

namespace rung {
namespace {

// LATE and SHAPE are places that `programWith` fills in. The expected errors name lines of this
// text, so a line added or removed here changes them.
constexpr std::string_view source = R"(interface Shape:
    area() -> int

interface Source:
    next() -> Shape

Early(Shape):
    area() -> int:
        return 1

Maker:
    any(shape=Shape) -> Shape:
        return shape

Holder:
    shapes = [Shape]
    public best = null(Shape)

    keep(count=int, shape=Shape):
        if count > 0:
            self.shapes.push(shape)

    copy(other=Shape):
        self.best = Maker().any(other)

    take(source=Source):
        self.best = source.next()

    pick(count=int, shape=Shape, other=Shape):
        if count > 0:
            return other
        return shape

LATE
Main:
    init(args=[string]):
        holder = Holder()
        holder.keep(1, SHAPE)
        holder.best = holder.pick(0, Early(), SHAPE)
        holder.copy(SHAPE)
)";
constexpr std::string_view lateRecord = R"(Late(Shape):
    area() -> int:
        return 3
)";

std::string programWith(std::string_view late, std::string_view shape) {
  std::string text(source);
  text.replace(text.find("LATE"), 4, late);
  // Each search starts at the front again, so the loop ends only when `shape` does not itself
  // contain SHAPE.
  for (size_t at; (at = text.find("SHAPE")) != std::string::npos;) text.replace(at, 5, shape);
  return text;
}

using Texts = std::vector<std::pair<std::string, std::string>>;  // by function

struct CheckedProgram {
  DiagnosticStore diagnostics;
  // Takes a reference to `diagnostics`, which therefore has to be declared first.
  CompilationContext context{diagnostics};
  std::string errors;

  /// The functions with a text are taken from an earlier build, without their bodies.
  explicit CheckedProgram(const std::string& program, const Texts& saved = {}) {
    using namespace platform;
    std::string folder = createPrivateDirectory(temporaryDirectory(), "access-test-");
    std::string path = folder + "/main.rg";
    writeWholeFile(path, program, WriteMode::Plain);
    LoaderState loader{.context = context};
    EXPECT_TRUE(loadProgram(loader, path));
    // The source is needed only while loading, so the folder goes before the check begins.
    deleteTree(folder);
    context.separateCompilation = true;
    CheckerState checker(context);
    checkProgram(checker);
    // A function with a saved text leaves the list of checked functions and loses its body, so the
    // lint below has to rely on the text. The others stay as they are.
    std::erase_if(checker.checkedFunctions, [&](Id<Function> id) {
      Function& function = context.functions[id];
      for (const auto& [name, text] : saved) {
        if (qualifiedFunctionName(context, id) != name) continue;
        context.records.savedAccessSummaryTexts.add(id, text);
        function.hasBody = false;
        return true;
      }
      return false;
    });
    lintSyntaxTree(checker);
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      // Each error becomes a line such as "27: message". The tests compare the whole text, so the
      // order of the errors counts too.
      errors += joinTexts(lineOf(diagnostic.location), ": ", diagnostic.message, '\n');
    }
  }

  std::string text(std::string_view name) const {
    for (const auto& entry : context.records.accessSummaryTexts) {
      if (qualifiedFunctionName(context, entry.key) == name) return entry.value;
    }
    // A function without a text gives a word that matches no expected text, and the failure shows
    // it.
    return "none";
  }
};

TEST(AccessSummaries, TellALaterBuildWhatABodyDoes) {
  CheckedProgram first(programWith("", "Early()"));
  EXPECT_EQ(first.errors, "");
  // The table is both what the first build must write and what later builds read, so writing and
  // reading are held to the same form.
  const Texts expected = {
      {"Maker.any", "known;;;0|;|-"},
      {"Holder.keep", "-|;main.Holder;|-"},
      {"Holder.copy", "-|main.Holder;|-"},
      {"Holder.take", "-|;|main.Shape;main.Holder;Holder.take"},
      {"Holder.pick", "known;;;1:2|;;;|-"},
  };
  for (const auto& [name, text] : expected) EXPECT_EQ(first.text(name), text) << name;
  EXPECT_EQ(CheckedProgram(programWith("", "Early()"), expected).errors, "");

  // A record that comes later is refused, whether the bodies are there or only the texts.
  constexpr std::string_view refused =
      "41: this value cannot go into a field of Holder\n"
      "42: this value cannot go into a field of Holder\n"
      "43: this value cannot go into a field of Holder\n";
  EXPECT_EQ(CheckedProgram(programWith(lateRecord, "Late()")).errors,
            "27: this value cannot go into a field of Holder\n" + std::string(refused));
  EXPECT_EQ(CheckedProgram(programWith(lateRecord, "Late()"), expected).errors,
            std::string(refused) +
                "34: the record Late has the interface Shape, which Holder keeps, and must be "
                "declared before it\n");

  // Texts that are damaged say nothing.
  EXPECT_EQ(CheckedProgram(programWith("", "Early()"),
                           {{"Holder.keep", "known;|;|;+|x"}, {"Holder.copy", ""}})
                .errors,
            "");
}

}  // namespace
}  // namespace rung
