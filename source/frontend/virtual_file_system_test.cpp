/*
 * Runs the same queries against both sources of built-in files: a directory on disk named by the
 * environment variable RUNG_LIBRARY_SOURCE, and the files that listBuiltinFiles() returns. The
 * variable counts when newVirtualFileSystem() is called, so the first test sets it just around
 * that call. The second test walks from each listed file up to the root and checks the listings on
 * the way.
 */
#include "frontend/virtual_file_system.h"

#include <gtest/gtest.h>
#include <stdlib.h>

namespace rung {

TEST(VirtualFileSystem, AnswersFromTheDirectoryThatReplacesTheLibrary) {
  using namespace platform;
  std::string folder = createPrivateDirectory(temporaryDirectory(), "vfs-test-");
  createDirectories(folder + "/core/check");
  // The content holds a byte that is not valid UTF-8 and a zero byte; the explicit length 3 keeps
  // the text from ending at the zero.
  writeWholeFile(folder + "/core/a.rg", std::string_view("\xff\0x", 3), WriteMode::Plain);
  setenv("RUNG_LIBRARY_SOURCE", folder.c_str(), 1);
  VirtualFileSystem files = newVirtualFileSystem();
  unsetenv("RUNG_LIBRARY_SOURCE");

  EXPECT_TRUE(isVfsDirectory(files, "<lib>"));
  EXPECT_TRUE(isVfsDirectory(files, "<lib>/core/"));
  EXPECT_EQ(listVfsDirectory(files, "<lib>/core"), (std::vector<std::string>{"a.rg", "check/"}));
  EXPECT_EQ(readVfsFile(files, "<lib>/core/a.rg"), std::string("\xff\0x", 3));
  EXPECT_FALSE(isVfsFile(files, "<lib>/core/b.rg"));
  EXPECT_FALSE(readVfsFile(files, "<lib>/core/b.rg"));
  EXPECT_EQ(files.diskError, FileCode::NotFound);
  EXPECT_TRUE(isVfsFile(files, folder + "/core/a.rg"));
  deleteTree(folder);
}

TEST(VirtualFileSystem, KnowsTheBuiltinTree) {
  VirtualFileSystem files = newVirtualFileSystem();
  for (const BuiltinFile& file : listBuiltinFiles()) {
    std::string path = "<lib>/" + std::string(file.path);
    SCOPED_TRACE(path);
    EXPECT_TRUE(isVfsFile(files, path));
    EXPECT_FALSE(isVfsDirectory(files, path));
    EXPECT_EQ(readVfsFile(files, path), file.contents);
    // Every directory on the way lists the next name once.
    for (size_t slash = path.rfind('/'); slash != std::string::npos;
         slash = path.rfind('/', slash - 1)) {
      std::string directory = path.substr(0, slash);
      std::string name = path.substr(slash + 1);
      // For `core/a.rg` this gives `core/`; for `a.rg` the search finds nothing, npos + 1 wraps to
      // 0, and the whole name is taken.
      name = name.substr(0, name.find('/') + 1) + (name.find('/') == std::string::npos ? name : "");
      EXPECT_TRUE(isVfsDirectory(files, directory));
      auto names = listVfsDirectory(files, directory + "/");
      ASSERT_TRUE(names);
      EXPECT_TRUE(std::is_sorted(names->begin(), names->end()));
      EXPECT_EQ(std::count(names->begin(), names->end(), name), 1) << name;
    }
  }
  EXPECT_FALSE(isVfsFile(files, "<lib>/none.rg"));
}

}  // namespace rung
