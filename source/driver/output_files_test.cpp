/*
 * Checks how output paths become base names, and how a program for macOS is written as an
 * application bundle or a zipped one. The fixture gives each test a private directory and gathers
 * every line sent to the console sink in one string, so that a test can compare the exact error
 * text.
 */
#include "driver/output_files.h"

#include <gtest/gtest.h>

#include "driver/target_build.h"
#include "support/text.h"

namespace rung {
namespace {

struct OutputTest : testing::Test {
  std::string folder = platform::createPrivateDirectory(platform::temporaryDirectory(), "output-");
  std::string errors;
  platform::ConsoleSink sink{.echo = false,
                             .onLine = [this](std::string_view text, bool) { errors += text; },
                             .onPhase = {}};
  Options options{.sink = &sink};

  ~OutputTest() override { platform::deleteTree(folder); }
  /// Writes a program for macOS and returns whether it was written.
  bool write(std::string_view program, const std::string& path) {
    // Each call makes a new build, so a second write learns of the first only from what is on
    // disk.
    TargetBuild build(options, "macos");
    build.diagnostics.emplace();
    return writeProgramOutput(build, program, path);
  }
  std::string read(const std::string& path) {
    return platform::readWholeFile(folder + path).value_or("");
  }
};

TEST_F(OutputTest, NamesOutputsAfterTheInput) {
  // Only the last suffix goes, and dots in directory names do not count. A leading dot starts a
  // name, not a suffix, so ".rg" stays whole.
  EXPECT_EQ(baseNameOf("a/b.c/main.test.rg"), "main.test");
  EXPECT_EQ(baseNameOf("a\\main.rg"), "main");
  EXPECT_EQ(baseNameOf("a/.rg"), ".rg");
  EXPECT_EQ(baseNameOf("main"), "main");
  EXPECT_EQ(baseNameOf("a/"), "");
}

TEST_F(OutputTest, MakesApplicationBundles) {
  EXPECT_TRUE(write("one", folder + "/A & B.APP"));
  EXPECT_EQ(read("/A & B.APP/Contents/MacOS/a-b"), "one");
  std::string properties = read("/A & B.APP/Contents/Info.plist");
  EXPECT_NE(properties.find("<string>A &amp; B</string>"), std::string::npos);
  EXPECT_TRUE(write("two", folder + "/A & B.APP")) << "the same application again";
  EXPECT_EQ(read("/A & B.APP/Contents/MacOS/a-b"), "two");
  EXPECT_EQ(errors, "");

  // The moved bundle still holds the property list of "A & B", so a program for "c" must not
  // replace it.
  platform::movePath(folder + "/A & B.APP", folder + "/c.app", false);
  EXPECT_FALSE(write("three", folder + "/c.app"));
  EXPECT_EQ(errors,
            joinTexts("error: ", folder,
                      "/c.app/Contents/Info.plist: the directory holds another application\n"));
  EXPECT_FALSE(write("three", folder + "/.app"));

  // The name has no ASCII letter to offer, and the executable in the bundle is then called "app".
  EXPECT_TRUE(write("four", folder + "/\xc3\xa4.app.zip"));
  EXPECT_EQ(platform::runProcess({"unzip", "-qq", folder + "/\xc3\xa4.app.zip", "-d", folder}), 0);
  EXPECT_EQ(read("/\xc3\xa4.app/Contents/MacOS/app"), "four");
}

}  // namespace
}  // namespace rung
