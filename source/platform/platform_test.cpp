/*
 * Runs the platform functions against the real system and compares what they report with what the
 * system shows, such as modes from `stat` or flags from `/proc`. Tests that need files of their
 * own make a `TemporaryFolder`, whose destructor deletes it, so they do not meet each other's
 * files. Within a test the steps build on each other: later checks rely on the files, modes and
 * codes that earlier ones left.
 */
#include "platform/platform.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "platform/memory.h"
#include "platform/run_directory.h"

namespace rung::platform {
namespace {

/// A directory that goes with the test.
struct TemporaryFolder {
  std::string path = createPrivateDirectory(temporaryDirectory(), "platform-test-");
  ~TemporaryFolder() { deleteTree(path); }
  std::string operator/(const std::string& name) const { return path + "/" + name; }
};

// The nine permission bits, or -1, which equals no mode, when `stat` fails. Follows links.
int modeOf(const std::string& path) {
  struct stat information {};
  return stat(path.c_str(), &information) == 0 ? int(information.st_mode & 0777) : -1;
}

TEST(Platform, WritesWholeFiles) {
  TemporaryFolder folder;
  std::string file = folder / "a";
  EXPECT_EQ(writeWholeFile(file, "one", WriteMode::Plain), FileCode::Ok);
  // The umask can only take bits away from 0666, so this holds under any umask.
  EXPECT_EQ(modeOf(file) & 0111, 0);
  chmod(file.c_str(), 0640);
  EXPECT_EQ(writeWholeFile(file, "two", WriteMode::Executable), FileCode::Ok);
  EXPECT_EQ(modeOf(file) & 0640, 0640) << "the mode of the old file stays";
  EXPECT_EQ(modeOf(file) & 0100, 0100);
  EXPECT_EQ(writeWholeFile(file, "key", WriteMode::Secret), FileCode::Ok);
  EXPECT_EQ(modeOf(file), 0600);

  // A link is followed, also to a file that is not there yet.
  ASSERT_EQ(symlink("b", (folder / "link").c_str()), 0);
  // The literal becomes a `string_view` by its pointer and so ends at the zero byte: six bytes are
  // written. The next write gives its length and keeps the zero.
  EXPECT_EQ(writeWholeFile(folder / "link", "bytes \0 and more", WriteMode::Plain), FileCode::Ok);
  EXPECT_EQ(readWholeFile(folder / "b"), "bytes ");
  EXPECT_EQ(writeWholeFile(folder / "link", std::string_view("\0\xff", 2), WriteMode::Plain),
            FileCode::Ok);
  EXPECT_EQ(readWholeFile(folder / "b"), std::string("\0\xff", 2));
  EXPECT_EQ(listDirectory(folder.path), (Words{"a", "b", "link"})) << "nothing else is left";

  EXPECT_EQ(writeWholeFile(folder / "none/a", "x", WriteMode::Plain), FileCode::NotFound);
  EXPECT_EQ(writeWholeFile(folder.path, "x", WriteMode::Plain), FileCode::AccessDenied);
  // This device fails each write for lack of space. It is no regular file, so it is written in
  // place and the error comes through.
  EXPECT_EQ(writeWholeFile("/dev/full", "x", WriteMode::Plain), FileCode::NoSpace);
  EXPECT_EQ(writeWholeFile("/dev/null", "x", WriteMode::Plain), FileCode::Ok);
  // The length 3 keeps the zero byte in the path. Cut off there, it would name the existing file
  // `a`.
  EXPECT_EQ(writeWholeFile(std::string("a\0b", 3), "x", WriteMode::Plain), FileCode::InvalidName);
}

TEST(Platform, MakesNewFilesOnlyOnce) {
  TemporaryFolder folder;
  EXPECT_EQ(createNewFile(folder / "a", "one", WriteMode::Plain), FileCode::Ok);
  EXPECT_EQ(createNewFile(folder / "a", "two", WriteMode::Plain), FileCode::AlreadyExists);
  EXPECT_EQ(readWholeFile(folder / "a"), "one");
}

TEST(Platform, ReadsOnlyFiles) {
  TemporaryFolder folder;
  FileCode code = FileCode::Ok;
  EXPECT_FALSE(readWholeFile(folder.path, &code));
  EXPECT_FALSE(readWholeFile(folder / "none", &code));
  EXPECT_EQ(code, FileCode::NotFound);
  // `code` still holds `NotFound` from the call before, so the `Ok` below proves that success sets
  // it too.
  EXPECT_EQ(readWholeFile("/dev/null", &code), "");
  EXPECT_EQ(code, FileCode::Ok);
}

TEST(Platform, MovesAndDeletesPaths) {
  TemporaryFolder folder;
  createDirectories(folder / "outside");
  // Serves twice: as the taken target of a move, and as the witness that deleting a tree does not
  // go through its link.
  writeWholeFile(folder / "outside/kept", "x", WriteMode::Plain);
  EXPECT_EQ(createDirectories(folder / "tree/b/c"), FileCode::Ok);
  EXPECT_EQ(createDirectories(folder / "tree/b/c/"), FileCode::Ok);
  EXPECT_EQ(createDirectory(folder / "tree"), FileCode::AlreadyExists);
  writeWholeFile(folder / "tree/b.txt", "x", WriteMode::Plain);
  // A file stands where a parent directory is needed.
  EXPECT_EQ(createDirectories(folder / "tree/b.txt/c"), FileCode::AlreadyExists);
  ASSERT_EQ(symlink((folder / "outside").c_str(), (folder / "tree/link").c_str()), 0);
  // The slash takes part in the sorting: `.` is 0x2e and `/` is 0x2f, so `b.txt` comes before
  // `b/`. A link to a directory gets the slash as well.
  EXPECT_EQ(listDirectory(folder / "tree"), (Words{"b.txt", "b/", "link/"}));
  EXPECT_EQ(removeEmptyDirectory(folder / "tree"), FileCode::NotEmpty);

  EXPECT_EQ(movePath(folder / "tree/b.txt", folder / "outside/kept", false),
            FileCode::AlreadyExists);
  EXPECT_EQ(movePath(folder / "tree", folder / "moved", false), FileCode::Ok);
  EXPECT_EQ(deleteTree(folder / "moved"), FileCode::Ok);
  EXPECT_EQ(deleteTree(folder / "moved"), FileCode::NotFound);
  EXPECT_EQ(readWholeFile(folder / "outside/kept"), "x") << "links are not followed";
}

TEST(Platform, DeletesWhatKilledRunsLeft) {
  TemporaryFolder folder;
  auto makeOld = [](const std::string& path) {
    // Zero seconds is 1970, far beyond the 60 seconds after which a directory counts as a
    // leftover.
    const timespec times[2] = {};
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
  };
  // The first is deleted. The second is too young, and the third has seven letters behind the
  // prefix where a random name has six.
  for (const char* name : {"rung-run-old000", "rung-run-new000", "rung-run-results"}) {
    ASSERT_EQ(createDirectories(folder / name, true), FileCode::Ok);
    writeWholeFile(folder / name + "/program", "x", WriteMode::Plain);
    // Ageing comes after the write, because a new file in a directory renews the directory's
    // modification time.
    if (std::string_view(name) != "rung-run-new000") makeOld(folder / name);
  }
  {
    RunDirectory used(folder.path);
    // Now only its lock protects `used` from the next constructor. `flock` locks belong to the
    // opened file, so a second open in the same process is refused like one from another process.
    makeOld(used.path());
    RunDirectory next(folder.path);
    EXPECT_EQ(modeOf(used.path()), 0700) << "it is still there";
  }
  EXPECT_EQ(listDirectory(folder.path), (Words{"rung-run-new000/", "rung-run-results/"}));
}

TEST(Platform, RunsProcesses) {
  TemporaryFolder folder;
  // The shell takes the first word behind the script as `$0`, here the output file, and the others
  // as `$@`. A bar after each shows that the empty word and the quotes arrive unchanged.
  const std::string script = "printf '%s|' \"$@\" > \"$0\"; exit 44";
  EXPECT_EQ(runProcess({"/bin/sh", "-c", script, folder / "out", "a b", "", "\"'\\ $x"}), 44);
  EXPECT_EQ(readWholeFile(folder / "out"), "a b||\"'\\ $x|");
  std::string fault;
  // 128 + 15 for SIGTERM; the SIGILL below gives 128 + 4.
  EXPECT_EQ(runProcess({"/bin/sh", "-c", "kill -TERM $$"}, nullptr, &fault), 143);
  EXPECT_EQ(fault, "") << "somebody wanted it to end";
  EXPECT_EQ(runProcess({"/bin/sh", "-c", "kill -ILL $$"}, nullptr, &fault), 132);
  EXPECT_EQ(fault, "Illegal instruction");
  EXPECT_EQ(runProcess({folder / "none"}), -int64_t(FileCode::NotFound));
  EXPECT_EQ(runProcess({folder.path}), -int64_t(FileCode::AccessDenied));
  EXPECT_EQ(runProcess({}), -int64_t(FileCode::NotFound));
}

// Each level adds the 1 that it reads back from its own array, so the result equals the depth, and
// each level needs stack for 1000 bytes.
int64_t countDown(int64_t depth) {
  volatile char room[1000];
  room[0] = 1;
  return depth == 0 ? 0 : countDown(depth - 1) + room[0];
}

TEST(Platform, GivesLargeStacks) {
  // 100,000 levels take about 100 MB, more than a usual main stack of 8 MB, yet they fit even when
  // the system grants only half of the 1 GiB.
  EXPECT_EQ(runOnLargeStack(size_t(1) << 30, [] { return countDown(100'000); }), 100'000);
}

TEST(Platform, KeepsTheHeapInLargePages) {
#if defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizer has a heap of its own";
#endif
  if (access("/sys/kernel/mm/transparent_hugepage", F_OK) != 0) {
    GTEST_SKIP() << "the system has no large pages";
  }
  prepareHeap();
  void* block = std::malloc(size_t(64) << 20);
  // The middle lies well away from the block's ends, where a neighbouring mapping could begin.
  auto middle = std::bit_cast<uintptr_t>(block) + (size_t(32) << 20);
  std::ifstream mappings("/proc/self/smaps");
  std::string line, flags;
  bool isHeap = false;
  while (flags.empty() && std::getline(mappings, line)) {
    uintptr_t start = 0, end = 0;
    // Only the head line of a mapping gives two numbers. A line like `AnonHugePages:` stops after
    // the `A`, which reads as one.
    if (std::sscanf(line.c_str(), "%zx-%zx ", &start, &end) == 2) {
      isHeap = start <= middle && middle < end;
    } else if (isHeap && line.starts_with("VmFlags:")) {
      // The added space lets ` hg `, the mark of memory advised to use large pages, match as the
      // last flag too.
      flags = line + " ";
    }
  }
  std::free(block);
  EXPECT_NE(flags.find(" hg "), std::string::npos) << flags;
}

TEST(Platform, TalksOverSockets) {
  // Tries 18,001 to 18,099 until one is free.
  int listener = -1, port = 18'000;
  while (listener < 0 && ++port < 18'100) listener = listenTcp(0x7f000001, uint16_t(port));
  ASSERT_GE(listener, 0);
  EXPECT_EQ(acceptTcp(listener), wouldBlock);
  int client = newTcpSocket();
  int64_t begun = connectTcp(client, 0x7f000001, uint16_t(port));
  EXPECT_TRUE(begun == 0 || begun == wouldBlock);
  // The client can become writable before the listener has its connection, hence the loop. A
  // timeout gives 0 and ends the test.
  std::vector<SocketWait> waits{{.socket = client, .forWriting = true}, {.socket = listener}};
  while (!waits[1].ready) ASSERT_GT(waitForSockets(waits, 5000), 0);
  EXPECT_EQ(connectionState(client), 0);
  int server = int(acceptTcp(listener));
  char text[8];
  EXPECT_EQ(receiveBytes(server, text, sizeof text), wouldBlock);
  EXPECT_EQ(sendBytes(client, "hello", 5), 5);
  finishSending(client);
  waits = {{.socket = server}};
  ASSERT_EQ(waitForSockets(waits, 5000), 1);
  EXPECT_EQ(receiveBytes(server, text, sizeof text), 5);
  // Without `finishSending` this would be `wouldBlock`, as the client's socket is still open.
  EXPECT_EQ(receiveBytes(server, text, sizeof text), 0);
  for (int socket : {client, server, listener}) closeSocket(socket);
}

}  // namespace
}  // namespace rung::platform
