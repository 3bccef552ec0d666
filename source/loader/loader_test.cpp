/*
 * Loads small programs from real files and compares the errors, module order, symbols and
 * declarations with expected text. A Load writes the files of one test into a temporary folder,
 * runs loadProgram on the first and deletes the folder, so the checks read what stayed behind in
 * the context. The tests of parseVersion and normalizePath need no files and go through tables of
 * cases.
 */
#include <gtest/gtest.h>

#include "loader/packages.h"
#include "loader/program_loading.h"
#include "platform/platform.h"

namespace rung {
namespace {

struct File {
  // Relative to the folder of the test; its slashes become folders.
  std::string path;
  std::string text;
};

/// A program in a folder of its own, loaded with the declarations of the run-time library.
struct Load {
  // The order of these members matters: the context is built from the store, and the state from
  // the context.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  LoaderState state{.context = context};
  bool succeeded = false;

  // The first file is the main one, so the list must not be empty.
  explicit Load(const std::vector<File>& files) {
    using namespace platform;
    std::string folder = createPrivateDirectory(temporaryDirectory(), "loader-test-");
    for (const File& file : files) {
      std::string path = folder + "/" + file.path;
      // A path such as packages/p/p.rg needs its folders before the file can be written.
      createDirectories(directoryOf(path));
      writeWholeFile(path, file.text, WriteMode::Plain);
    }
    succeeded = loadProgram(state, folder + "/" + files[0].path);
    deleteTree(folder);
  }

  std::string errors() const {
    std::string result;
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      result += joinTexts(diagnostic.message, '\n');
    }
    return result;
  }
  /// The modules of the program, as "name symbol: imported modules".
  std::string modules() const {
    std::string result;
    for (Id<Module> id : context.moduleOrder) {
      const Module& module = context.modules[id];
      // Leaves the library out, so that the expected text holds the modules of the test alone.
      if (module.isStandard) continue;
      result += joinTexts(module.name, ' ', module.symbolName, ':');
      for (Id<Module> other : module.importClosure) {
        result += joinTexts(' ', context.modules[other].name);
      }
      result += '\n';
    }
    return result;
  }
  std::string declarations(std::string_view moduleName) const {
    std::string result;
    for (const Module& module : context.modules) {
      if (module.name != moduleName) continue;
      for (Id<Declaration> id : module.declarations) {
        const Declaration& declaration = context.declarations[id];
        result += declaration.name.string();
        for (Id<Member> member : declaration.members) {
          result += joinTexts(" .", context.members[member].name);
        }
        for (Id<Function> function : declaration.functions) {
          const Function& row = context.functions[function];
          // The parentheses mark a function with a body, which shows whether an extension has
          // supplied one.
          result += joinTexts(' ', row.name, row.hasBody ? "()" : "");
        }
        result += '\n';
      }
    }
    return result;
  }
};

TEST(Loader, LoadsModulesBehindTheirImports) {
  Load load({{"a.x.rg", "import b\nimport c\nimport d.e\nimport p\n"},
             {"b.rg", "import d\n"},
             {"c.rg", "import d\n"},
             {"d.rg", ""},
             {"d/e.rg", ""},
             {"d_e.rg", ""},
             {"packages/p/p.rg", "package p \"1.2\"\nimport q\nimport d_e\n"},
             {"packages/p/d_e.rg", ""},
             {"packages/q/q.rg", "import r\n"},
             {"packages/q/r.rg", ""}});
  EXPECT_EQ(load.errors(), "the package 'p' imports 'q', but does not list it\n");
  EXPECT_EQ(load.modules(),
            "d d:\n"
            "b b: d\n"
            "c c: d\n"
            "d.e d_e:\n"
            "q.r q_q_r_b7d92c498fc55939:\n"
            "q q: q.r\n"
            "p.d_e p_1_2_p_d_e_2e613f3f8b275de0:\n"
            "p p_1_2_c94b4cbb60a67384: q q.r p.d_e\n"
            "a.x a_x: b d c d.e p q q.r p.d_e\n");
}

// The call that D makes to itself does not count. B and D are free at the start and keep their
// written order; then D frees C, and C frees A.
TEST(Loader, OrdersDeclarationsByUse) {
  const std::vector<File> files = {
      {"main.rg",
       "A:\n    f():\n        C()\nB:\n    b = 0\nC:\n    c = D()\nD:\n    f():\n        D()\n"}};
  Load load(files);
  EXPECT_EQ(load.errors(), "");
  EXPECT_EQ(load.declarations("main"), "B .b\nD f()\nC .c\nA f()\n");
}

// The module a declares f and g without bodies. Its extensions supply them, one under the alias B,
// and the result must list f and g once, with parentheses.
TEST(Loader, MergesExtensions) {
  Load load(
      {{"main.rg", "import a\nimport b\n"},
       {"a.rg", "A in b, c:\n    first = 0\n    f(x=[int]) -> int\n    g()\n"},
       {"b.rg",
        "from a import A\nextend A:\n    second = 0\n    g():\n        pass\n    h():\n"
        "        pass\n"},
       {"c.rg", "from a import A as B\nextend B:\n    f(x=[int]) -> int:\n        return 1\n"}});
  EXPECT_EQ(load.errors(), "");
  EXPECT_EQ(load.declarations("a"), "A .first .second f() g() h()\n");
}

// The main file imports all 2100 others, and these form a chain. One message is expected, however
// many imports are left when the limit is reached.
TEST(Loader, EndsWhenThereAreTooManyFiles) {
  std::string imports;
  std::vector<File> files{{"main.rg", ""}};
  for (int i = 0; i < 2100; i++) {
    files.push_back({joinTexts('m', i, ".rg"), i == 0 ? "" : joinTexts("import m", i - 1, '\n')});
    imports += joinTexts("import m", i, '\n');
  }
  files[0].text = imports;
  Load load(files);
  EXPECT_FALSE(load.succeeded);
  EXPECT_EQ(load.errors(), "too many source files\n");
}

// Numbers left out count as zero. An empty part, a sign, a fourth number or one too large for
// int64_t gives no version.
TEST(Loader, ReadsVersions) {
  const struct {
    const char* text;
    std::optional<std::array<int64_t, 3>> version;
  } cases[] = {
      {"1", {{1, 0, 0}}},
      {"1.2.3", {{1, 2, 3}}},
      {"", {}},
      {"1.2.3.4", {}},
      {"1..2", {}},
      {"-1", {}},
      {"1.", {}},
      {"1.x", {}},
      {"99999999999999999999", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(parseVersion(c.text), c.version) << c.text;
}

// A leading ".." that has nothing to cancel stays, the root is its own parent, and an empty result
// becomes ".".
TEST(Paths, Normalize) {
  const struct {
    const char* path;
    const char* normalized;
  } cases[] = {
      {"a/./b//c", "a/b/c"}, {"a/../../b", "../b"}, {"./", "."}, {"..\\a\\", "../a"},
      {"/a/..", "/"},        {"a/..", "."},         {"", "."},
  };
  for (const auto& c : cases) EXPECT_EQ(normalizePath(c.path), c.normalized) << c.path;
}

}  // namespace
}  // namespace rung
