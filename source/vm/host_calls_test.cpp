/*
 * Calls the host functions, guest heap, guest threads and command line splitter straight from C++,
 * without running any bytecode. `Guest` loads a tiny image, builds string arguments in guest
 * memory and passes plain 64-bit numbers to `dispatchImportCall`; a text result comes back as a
 * length first and as bytes in a second call. Handles, heap blocks and threads live on in the
 * context, so the steps of a test build on each other, and many expected numbers hold only in this
 * order.
 */
#include <gtest/gtest.h>

#include "lir/runtime_layout.h"
#include "platform/platform.h"
#include "support/text.h"
#include "vm/bytecode_opcode.h"
#include "vm/command_line.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

// Imports are added in the order of their numbers, starting after `Unbound`, so service n sits at
// import index n - 1. `Guest::call` relies on this. `Unbound` has to stay out because the loader
// rejects a `vm` import that has no matching service.
ProgramImage imageWithAllImports() {
  ProgramImage image;
  image.platform = imagePlatform;
  image.architecture = imageArchitecture;
  image.code = {bytecodeWord(BytecodeOpcode::ReturnNothing)};
  image.functions = {{.codeStart = 0}};
  for (int i = 1; i <= int(HostFunction::Last); i++) {
    image.imports.push_back(
        {std::string(hostLibrary), std::string(hostFunctionName(HostFunction(i)))});
  }
  return image;
}

/// A program that has been loaded and makes the calls that the test asks for.
struct Guest {
  ProgramImage image = imageWithAllImports();
  // Built from `image`, so it must be declared after it: members are initialised in the order of
  // declaration.
  VmContext context{image};

  Guest() {
    EXPECT_EQ(loadProgramImage(context), "");
    context.host.arguments = {"program", "first"};
    context.host.files = context.host.environment = context.host.processes = true;
    context.host.network = true;
  }
  int64_t call(HostFunction function, int64_t a = 0, int64_t b = 0, int64_t c = 0, int64_t d = 0) {
    int64_t arguments[4] = {a, b, c, d};
    return dispatchImportCall(context, int64_t(function) - 1, arguments);
  }
  /// The address of a string object as the language lays it out.
  int64_t text(std::string_view text) {
    // The header up to `inlineText`, the text and one further byte, which is not filled in here,
    // form a single block. The `data` field then points into that same block.
    int64_t object =
        call(HostFunction::Allocate, TextObject::inlineText + int64_t(text.size()) + 1);
    uint64_t length = text.size();
    auto address = uint64_t(object + TextObject::inlineText);
    std::memcpy(guestPointer(uint64_t(object + TextObject::size)), &length, 8);
    std::memcpy(guestPointer(uint64_t(object + TextObject::data)), &address, 8);
    std::memcpy(guestPointer(address), text.data(), text.size());
    return object;
  }
  /// The text that waits behind a result.
  std::string take(int64_t length) {
    // A negative length means that there is no text, as opposed to an empty one with length 0.
    if (length < 0) return "none";
    // `TakeText` is given no length, so the buffer must have the size that the preceding call
    // returned.
    int64_t buffer = call(HostFunction::Allocate, length);
    call(HostFunction::TakeText, buffer);
    // A guest address is an ordinary address of this process, which is why the cast is enough to
    // read the bytes.
    return std::string(std::bit_cast<const char*>(buffer), size_t(length));
  }
};

}  // namespace

TEST(HostCalls, WorkOnFilesAndDirectories) {
  using enum HostFunction;
  using platform::FileCode;
  std::string folder = platform::createPrivateDirectory(platform::temporaryDirectory(), "vm-test-");
  Guest guest;
  int64_t directory = guest.text(folder + "/inner");
  int64_t file = guest.text(folder + "/inner/file");
  int64_t other = guest.text(folder + "/other");
  EXPECT_EQ(guest.call(CreateDirectory, directory), 1);
  EXPECT_EQ(guest.call(CreateDirectory, directory), -int64_t(FileCode::AlreadyExists));
  EXPECT_EQ(guest.call(FileInformation, file, 0), -int64_t(FileCode::NotFound));
  // `CreateFile`, `Move` and `DeleteTree` return the file code itself, with 0 for success.
  // `CreateDirectory` above gives 1 or the negated code, hence the different signs for
  // `AlreadyExists`.
  EXPECT_EQ(guest.call(CreateFile, file), 0);
  EXPECT_EQ(guest.call(CreateFile, file), int64_t(FileCode::AlreadyExists));

  // Points at the characters, past the 56 bytes of the string object's header.
  int64_t words = guest.text("hello") + 56;
  EXPECT_EQ(guest.call(OpenFile, other, 0, 0), -int64_t(FileCode::NotFound));
  EXPECT_EQ(guest.call(OpenFile, file, 1, 0), 3);
  EXPECT_EQ(guest.call(Write, 3, words, 5), 1);
  // Opened for appending while handle 3 is still open: 5 bytes through 3 and 2 through 4 make the
  // 7 bytes "hellohe" that are read back below.
  EXPECT_EQ(guest.call(OpenFile, file, 1, 1), 4);
  EXPECT_EQ(guest.call(Write, 4, words, 2), 1);
  EXPECT_EQ(guest.call(CloseFile, 3), 1);
  EXPECT_EQ(guest.call(CloseFile, 3), 0);
  EXPECT_EQ(guest.call(Write, 3, words, 5), -int64_t(FileCode::Other));
  // The lowest free handle is given out again, so this is 3 although 4 is still open. On Linux,
  // writing to this device fails as if the disk were full.
  EXPECT_EQ(guest.call(OpenFile, guest.text("/dev/full"), 1, 0), 3);
  EXPECT_EQ(guest.call(Write, 3, words, 5), -int64_t(FileCode::NoSpace));
  EXPECT_EQ(guest.call(CloseFile, 3), 1);
  EXPECT_EQ(guest.call(OpenFile, file, 0, 0), 3);
  EXPECT_EQ(guest.call(FileSize, 3), 7);
  EXPECT_EQ(guest.call(Read, 3, words, 64), 7);
  EXPECT_EQ(std::string(std::bit_cast<const char*>(words), 7), "hellohe");
  // At the end of the file a read gives 0, not a reason.
  EXPECT_EQ(guest.call(Read, 3, words, 64), 0);

  // Directories are listed with a trailing slash, and the file inside `inner` does not appear.
  EXPECT_EQ(guest.take(guest.call(ListDirectory, guest.text(folder))), "inner/");
  EXPECT_EQ(guest.take(guest.call(ListDirectory, other)), "none");
  // The second argument selects the answer: 1 gives the size in bytes, 0 the kind of entry, which
  // is 2 for a directory.
  EXPECT_EQ(guest.call(FileInformation, file, 1), 7);
  EXPECT_EQ(guest.call(FileInformation, directory, 0), 2);
  EXPECT_EQ(guest.call(IsFile, file), 1);
  EXPECT_EQ(guest.call(IsFile, directory), 0);
  EXPECT_EQ(guest.call(Move, file, other, 0), 0);
  EXPECT_EQ(guest.call(CreateFile, file), 0);
  EXPECT_EQ(guest.call(Move, file, other, 0), int64_t(FileCode::AlreadyExists));
  EXPECT_EQ(guest.call(Move, file, other, 1), 0);
  EXPECT_EQ(guest.call(IsFile, guest.text(std::string_view("\0", 1))), 0);
  // The explicit length keeps the zero byte in the path. Cut off at that byte, the path would name
  // the existing folder, so `InvalidName` shows that the whole text is examined.
  EXPECT_EQ(guest.call(CreateFile, guest.text(folder + std::string("\0x", 2))),
            int64_t(FileCode::InvalidName));
  EXPECT_EQ(guest.call(RemoveDirectory, guest.text(folder)), -int64_t(FileCode::NotEmpty));
  // `inner` is empty by now, because both files created in it were moved to `other`.
  EXPECT_EQ(guest.call(RemoveDirectory, directory), 1);
  EXPECT_EQ(guest.call(DeleteFile, other), 1);
  EXPECT_EQ(guest.call(DeleteTree, guest.text(folder)), 0);

  // The permission is consulted at each call, so it can be withdrawn after loading.
  // `ListDirectory` answers -1 here because its result is a text length, which has no room for a
  // reason.
  guest.context.host.files = false;
  EXPECT_EQ(guest.call(CreateFile, file), int64_t(FileCode::AccessDenied));
  EXPECT_EQ(guest.call(FileInformation, file), -int64_t(FileCode::AccessDenied));
  EXPECT_EQ(guest.call(ListDirectory, directory), -1);
  closeHostHandles(guest.context.host);
}

TEST(HostCalls, PassTextsAndArguments) {
  using enum HostFunction;
  Guest guest;
  EXPECT_EQ(guest.call(ArgumentCount), 2);
  EXPECT_EQ(guest.take(guest.call(Argument, 1)), "first");
  EXPECT_EQ(guest.call(Argument, 2), -1);
  // With no text waiting, address 0 is accepted and sets no error. Further down a text does wait,
  // and the bad address 64 becomes an error of the context.
  EXPECT_EQ(guest.call(TakeText, 0), 0);
  EXPECT_EQ(guest.call(EnvironmentVariable, guest.text("NO_SUCH_VARIABLE")), -1);
  // The quotes keep `exit 7` together as one argument of `sh`, whose exit code is the result.
  EXPECT_EQ(guest.call(RunCommand, guest.text("sh -c \"exit 7\"")), 7);
  EXPECT_EQ(guest.call(RunCommand, guest.text("/no/such/program")),
            -int64_t(platform::FileCode::NotFound));
  EXPECT_EQ(guest.call(RunCommand, guest.text("/")), -int64_t(platform::FileCode::AccessDenied));
  EXPECT_EQ(guest.context.error, "");
  guest.call(Argument, 0);
  guest.call(TakeText, 64);
  EXPECT_EQ(guest.context.error, "the memory given to 'take_text' is invalid");
}

TEST(HostCalls, ConnectSockets) {
  using enum HostFunction;
  constexpr int64_t localhost = 0x7f000001;
  Guest guest;
  // The loop raises the port before each attempt, so it tries 20001 to 20100 and leaves `port` at
  // the one that worked, which `Connect` needs.
  int64_t port = 20000;
  int64_t listener = -1;
  while (listener < 0 && port < 20100) listener = guest.call(Listen, localhost, ++port);
  ASSERT_EQ(listener, 0);
  EXPECT_EQ(guest.call(Accept, listener), platform::wouldBlock);
  int64_t client = guest.call(NewSocket);
  // The result is not checked, since a connection may succeed at once or still be in progress; the
  // wait below settles it.
  guest.call(Connect, client, localhost, port);
  int64_t pairs = guest.call(Allocate, 32);
  // Two pairs of a socket and a number. A ready pair comes back with 2 added to its number: 0
  // becomes 2 and 1 becomes 3.
  int64_t entries[4] = {listener, 0, client, 1};
  std::memcpy(guestPointer(uint64_t(pairs)), entries, 32);
  EXPECT_EQ(guest.call(WaitForSockets, pairs, 2, 5000), 2);
  std::memcpy(entries, guestPointer(uint64_t(pairs)), 32);
  EXPECT_EQ(entries[1], 2);
  EXPECT_EQ(entries[3], 3);
  EXPECT_EQ(guest.call(ConnectionEstablished, client), 1);
  int64_t server = guest.call(Accept, listener);
  EXPECT_EQ(server, 2);
  int64_t buffer = guest.text("ping") + 56;
  EXPECT_EQ(guest.call(Receive, server, buffer, 4), platform::wouldBlock);
  EXPECT_EQ(guest.call(Send, client, buffer, 4), 4);
  guest.call(CloseSocket, client);
  // Bytes sent before the client closed still arrive: 2 of the 4 here, the other 2 in the next
  // call although it asks for 9, then 0 for the end of the stream.
  EXPECT_EQ(guest.call(Receive, server, buffer + 2, 2), 2);
  EXPECT_EQ(guest.call(Receive, server, buffer, 9), 2);
  EXPECT_EQ(guest.call(Receive, server, buffer, 9), 0);
  EXPECT_EQ(guest.call(Receive, client, buffer, 9), platform::failed);
  EXPECT_EQ(guest.call(WaitForSockets, pairs, 2, -1), 1);  // for the closed one
  // The block holds just two pairs, so this count has to be refused before the pairs are read.
  EXPECT_EQ(guest.call(WaitForSockets, pairs, 65537, 0), -1);
  EXPECT_NE(guest.context.error, "");
  closeHostHandles(guest.context.host);
}

TEST(GuestHeap, ReusesBlocksAndRefusesForeignAddresses) {
  Guest guest;
  VmContext& context = guest.context;
  GuestAddress block = allocateGuestMemory(context, 48);
  // Each block has a 16-byte header in front, so 48 bytes take up 64. A request for 0 bytes still
  // gets an address of its own.
  EXPECT_EQ(allocateGuestMemory(context, 0), block + 64);
  EXPECT_TRUE(freeGuestMemory(context, block));
  EXPECT_FALSE(freeGuestMemory(context, block));
  // Sizes are rounded up to 16 bytes: 33 becomes 48, which fits the freed block exactly and lets
  // the resize to 48 stay in place.
  EXPECT_EQ(allocateGuestMemory(context, 33), block);
  EXPECT_EQ(resizeGuestMemory(context, block, 48), block);
  *guestPointer(block + 47) = 7;
  GuestAddress larger = resizeGuestMemory(context, block, 5'000'000);
  EXPECT_EQ(*guestPointer(larger + 47), 7);
  EXPECT_GT(context.memory.size, uint64_t(13'000'000));
  // Growing moved the contents and freed the old block, so its address is no longer accepted.
  EXPECT_EQ(resizeGuestMemory(context, block, 8), 0u);
  EXPECT_EQ(resizeGuestMemory(context, 0, 8), 0u);
  EXPECT_EQ(allocateGuestMemory(context, -1), 0u);
  EXPECT_EQ(allocateGuestMemory(context, int64_t(1) << 32), 0u);
  // A header that the program made up must not lead outside the heap.
  uint64_t forged[2] = {39, 0};
  // The second word is copied from the header of a block in use, which leaves the 39 as the
  // invented part.
  std::memcpy(&forged[1], guestPointer(larger - 8), 8);
  std::memcpy(guestPointer(larger), forged, 16);
  EXPECT_FALSE(freeGuestMemory(context, larger + 16));
  // Nor must the link in a free block.
  GuestAddress last = allocateGuestMemory(context, 100);
  EXPECT_TRUE(freeGuestMemory(context, last));
  uint64_t outside = 4096;
  std::memcpy(guestPointer(last - 8), &outside, 8);
  // The altered block itself may be handed out again, but the next request must take fresh memory
  // above it instead of following the link to 4096.
  EXPECT_EQ(allocateGuestMemory(context, 100), last);
  EXPECT_GT(allocateGuestMemory(context, 100), last);
}

TEST(GuestThreads, HaveOneHandleEachAndRoomForTheirFrame) {
  ProgramImage image = imageWithAllImports();
  // Must be set before loading, which copies the frame size into the function entry that spawning
  // checks.
  image.functions[0].frameBytes = 64;
  VmContext context{image};
  ASSERT_EQ(loadProgramImage(context), "");
  GuestAddress stack = allocateGuestMemory(context, 64);
  GuestAddress start = guestAddress(context.functions.data());
  // Refused in turn: handle 0, a stack of 56 bytes for a frame of 64, a stack reaching far beyond
  // guest memory, and an address inside a function entry instead of at its start.
  EXPECT_FALSE(spawnGuestThread(context, 0, stack, stack + 64, start));
  EXPECT_FALSE(spawnGuestThread(context, 1, stack, stack + 56, start));
  EXPECT_FALSE(spawnGuestThread(context, 1, stack, stack + (1 << 30), start));
  EXPECT_FALSE(spawnGuestThread(context, 1, stack, stack + 64, start + 8));
  EXPECT_TRUE(spawnGuestThread(context, 1, stack, stack + 64, start));
  EXPECT_FALSE(spawnGuestThread(context, 1, stack, stack + 64, start));
  EXPECT_FALSE(switchGuestThread(context, 9, 2));
  // The first argument names the running thread, so the main thread becomes 9 here.
  EXPECT_TRUE(switchGuestThread(context, 9, 1));
  // Ending 1 while it runs, or the main thread, changes nothing: the switch back to 9 still works.
  // Once 1 is no longer running, ending it removes it.
  endGuestThread(context, 1);
  endGuestThread(context, 9);
  EXPECT_TRUE(switchGuestThread(context, 1, 9));
  endGuestThread(context, 1);
  EXPECT_FALSE(switchGuestThread(context, 9, 1));
}

TEST(CommandLine, SplitsIntoWords) {
  // Single quotes and `;` are ordinary characters. Backslashes count only before a double quote:
  // in `\\\"a\\"b c"` three of them give one backslash and a literal quote, while two give one
  // backslash and let the quote open a quoted part. Inside quotes, a doubled quote stands for one.
  const struct {
    const char* line;
    std::vector<std::string> words;
  } cases[] = {
      {"  a \t b  ", {"a", "b"}},
      {R"("a; touch x" '$b')", {"a; touch x", "'$b'"}},
      {R"(a\b "c\\" d\"e "")", {"a\\b", "c\\", "d\"e", ""}},
      {R"("say ""hi""" x)", {"say \"hi\"", "x"}},
      {R"(\\\"a\\"b c")", {"\\\"a\\b c"}},
      {"", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(splitCommandLine(c.line), c.words) << c.line;
}

}  // namespace rung
