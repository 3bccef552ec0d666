/*
 * Carries out the services that a program imports from its host, such as files, processes, clocks,
 * sockets, memory and threads. A call goes from the import index to a service, past the
 * permissions for files, processes, network and environment, and then to its handler. Texts come
 * back in two steps: the service keeps the text and returns its length, and a further call copies
 * it into the program's memory. Files and sockets are known to the program by small numbers that
 * stand for places in two tables. An invalid buffer is noted as an error that reaches the context
 * after the call.
 */
#include <algorithm>
#include <optional>

#include "lir/runtime_layout.h"
#include "platform/platform.h"
#include "support/text.h"
#include "support/utf8.h"
#include "vm/command_line.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

// Numbers below this are the standard streams, which have no place in the table of files.
constexpr int firstFileHandle = 3;
// Keeps the list of waits, with 16 bytes for each, at 1 MiB or less.
constexpr int64_t maximumWaits = 65536;

/// More than the system takes for any path, name or command line.
constexpr size_t maximumText = size_t(16) << 20;

/// What a program gets for a failure where other numbers have a meaning of their own.
constexpr int64_t reasonOf(platform::FileCode code) { return -int64_t(code); }
constexpr int64_t oneOrReason(platform::FileCode code) {
  return code == platform::FileCode::Ok ? 1 : reasonOf(code);
}

/// One call: the program's arguments and what it works on.
struct HostCall {
  VmContext& context;
  HostServices& host;
  const int64_t (&arguments)[4];
};

uint64_t readWord(GuestAddress address) {
  uint64_t word = 0;
  // Copied, since an address from the program need not be a multiple of 8.
  std::memcpy(&word, guestPointer(address), sizeof(word));
  return word;
}

/// The text of the string object that the argument names. Empty when it is none.
std::string readGuestString(const HostCall& call, int argument) {
  const GuestMemory& memory = call.context.memory;
  auto object = GuestAddress(call.arguments[argument]);
  // The fixed part of the object has to lie in memory before its two words are read; the text they
  // describe is tested on its own.
  if (!memory.holds(object, TextObject::inlineText)) return {};
  uint64_t length = readWord(object + TextObject::size);
  GuestAddress text = readWord(object + TextObject::data);
  if (length == 0 || !memory.holds(text, length)) return {};
  std::string_view all(std::bit_cast<const char*>(text), length);
  // Text that is not UTF-8 counts as empty as a whole, and a longer one is cut to `maximumText`
  // bytes.
  return isUtf8(all) ? std::string(all.substr(0, maximumText)) : std::string();
}

// Keeps the text for `takeText` and returns its size. No text gives -1 while an empty one gives 0,
// and either replaces a text that was not yet taken.
int64_t setHostResult(HostServices& host, std::optional<std::string> text) {
  host.textResult = text ? std::move(*text) : std::string();
  return text ? int64_t(host.textResult.size()) : -1;
}

/// Ends the run when the range that the program gave lies outside its memory.
bool checkBuffer(HostCall& call, GuestAddress address, int64_t length, std::string_view service) {
  // With no bytes to touch, the address may be anything, so callers must not use it then.
  if (length == 0) return true;
  if (length > 0 && call.context.memory.holds(address, uint64_t(length))) return true;
  // `dispatchImportCall` hands this error on to the context only after the service has returned,
  // so the caller still has to leave early.
  call.host.error = joinTexts("the memory given to '", service, "' is invalid");
  return false;
}

// Gives -1 for a closed place as well as for a number out of range.
int handleAt(const std::vector<int>& handles, int64_t number) {
  return number >= 0 && number < int64_t(handles.size()) ? handles[size_t(number)] : -1;
}

/// The lowest free number.
int64_t addHandle(std::vector<int>& handles, int handle) {
  // A failed handle goes back unchanged, so callers can pass the platform's result in directly.
  if (handle < 0) return handle;
  auto free = std::find(handles.begin(), handles.end(), -1);
  // With the table 7, -1, 9 the number is 1; without a gap the table grows by one place.
  if (free == handles.end()) free = handles.insert(free, handle);
  *free = handle;
  return free - handles.begin();
}

/// The handle of the system, or -1. The standard streams have the same numbers there.
int hostFileHandle(const HostServices& host, int64_t number) {
  if (number < firstFileHandle) return number < 0 ? -1 : int(number);
  // Number 5 is place 2 of the table.
  return handleAt(host.fileHandles, number - firstFileHandle);
}
int hostSocket(const HostServices& host, int64_t number) { return handleAt(host.sockets, number); }

int64_t writeFile(HostCall& call) {
  auto [handle, address, length, unused] = call.arguments;
  if (!checkBuffer(call, GuestAddress(address), length, "write")) return 0;
  int file = hostFileHandle(call.host, handle);
  std::string_view text;
  // With a length of 0 the text stays empty and the address is not looked at.
  if (length > 0) text = {std::bit_cast<const char*>(address), size_t(length)};
  if (file == 1) {
    platform::appendOutput(text);
    // A write of no bytes acts as a flush and returns 1 whatever comes of it. On a terminal each
    // write is flushed at once and returns the result of that flush.
    if (length == 0 || platform::outputIsTerminal()) return platform::flushOutput() || length == 0;
    // The text was only handed to the output buffer, so a failure of a later flush does not show
    // in this result.
    return 1;
  }
  if (file == 2) {
    platform::writeError(text);
    return 1;
  }
  if (file < 0) return reasonOf(platform::FileCode::Other);
  return oneOrReason(platform::writeFile(file, text.data(), text.size()));
}

int64_t readFile(HostCall& call) {
  auto [handle, address, length, unused] = call.arguments;
  if (!checkBuffer(call, GuestAddress(address), length, "read")) return 0;
  int file = hostFileHandle(call.host, handle);
  // A closed or unknown handle gives 0 bytes here, not a negative reason.
  if (file < 0 || length == 0) return 0;
  // What the program has written, such as a question, must be out before the read waits for an
  // answer.
  platform::flushOutput();
  int64_t size = platform::readHandle(file, guestPointer(address), size_t(length));
  return size >= 0 ? size : reasonOf(platform::FileCode::Other);
}

int64_t openFile(HostCall& call) {
  int file =
      platform::openFile(readGuestString(call, 0), call.arguments[1] != 0, call.arguments[2] != 0);
  // The first file opened gets place 0 and so the number 3. A negative result of the platform is
  // returned as it is.
  return file < 0 ? file : addHandle(call.host.fileHandles, file) + firstFileHandle;
}

int64_t closeFile(HostCall& call) {
  int64_t handle = call.arguments[0];
  // Closing a standard stream reports success but leaves the stream open.
  if (handle >= 0 && handle < firstFileHandle) return 1;
  int file = hostFileHandle(call.host, handle);
  if (file < 0) return 0;
  // Frees the number, which a file opened later may get.
  call.host.fileHandles[size_t(handle - firstFileHandle)] = -1;
  return platform::closeFile(file);
}

int64_t fileSize(HostCall& call) {
  int file = hostFileHandle(call.host, call.arguments[0]);
  // An unknown handle gives -1, while a negative size from the platform becomes 0.
  return file < 0 ? -1 : std::max<int64_t>(0, platform::fileSize(file));
}

void requestExit(VmContext& context, int64_t code) {
  // Only notes the wish; the service that calls this goes on and returns its result as usual.
  context.exitRequested = true;
  context.exitCode = uint32_t(code);
}

int64_t runCommand(HostCall& call) {
  std::vector<std::string> words = splitCommandLine(readGuestString(call, 0));
  int signal = 0;
  int64_t result = platform::runProcess(words, &signal);
  // A command ended by signal 2 makes the program itself end with code 130, after the custom of
  // shells.
  if (signal != 0) requestExit(call.context, 128 + signal);
  return result;
}

/// Names with a line feed between them. One inside a name becomes "//", which no name holds.
int64_t listDirectory(HostCall& call) {
  std::optional<std::vector<std::string>> names = platform::listDirectory(readGuestString(call, 0));
  // A directory that cannot be listed gives -1, an empty one a text of length 0.
  if (!names) return setHostResult(call.host, {});
  std::string text;
  for (const std::string& name : *names) {
    if (!text.empty()) text += '\n';
    for (char character : name) {
      if (character == '\n') {
        text += "//";
      } else {
        text += character;
      }
    }
  }
  return setHostResult(call.host, std::move(text));
}

/// `what` 0: 1 for a file, 2 for a directory; 1: the size; else the time of the last write in
/// milliseconds since 1970. Failures are negative file codes.
int64_t fileInformation(HostCall& call) {
  platform::FileInformation information;
  platform::FileCode code = platform::informationOf(readGuestString(call, 0), information);
  if (code != platform::FileCode::Ok) return reasonOf(code);
  if (call.arguments[1] == 0) return information.kind == platform::PathKind::Directory ? 2 : 1;
  return call.arguments[1] == 1 ? information.size : information.modifiedMillis;
}

int64_t isFile(HostCall& call) {
  platform::FileInformation information;
  // Every failure counts as no file, and so does a directory.
  return platform::informationOf(readGuestString(call, 0), information) == platform::FileCode::Ok &&
         information.kind == platform::PathKind::File;
}

int64_t programArgument(HostCall& call) {
  int64_t index = call.arguments[0];
  // An index out of range gives -1, which tells it from an empty argument with its length of 0.
  if (index < 0 || index >= int64_t(call.host.arguments.size())) {
    return setHostResult(call.host, {});
  }
  return setHostResult(call.host, call.host.arguments[size_t(index)]);
}

int64_t takeText(HostCall& call) {
  // The text is taken out before the test, so it is gone even when the buffer is refused. Its own
  // length decides how much is copied, so the program must bring as many bytes as the earlier call
  // returned.
  std::string text = std::exchange(call.host.textResult, {});
  auto address = GuestAddress(call.arguments[0]);
  if (checkBuffer(call, address, int64_t(text.size()), "take_text") && !text.empty()) {
    std::memcpy(guestPointer(address), text.data(), text.size());
  }
  return 0;
}

int64_t connectSocket(HostCall& call) {
  int socket = hostSocket(call.host, call.arguments[0]);
  if (socket < 0) return platform::failed;
  // Only the low 32 bits of the address and the low 16 of the port count, so port 65537 becomes 1.
  return platform::connectTcp(socket, uint32_t(call.arguments[1]), uint16_t(call.arguments[2]));
}

int64_t acceptSocket(HostCall& call) {
  int socket = hostSocket(call.host, call.arguments[0]);
  if (socket < 0) return platform::failed;
  int64_t accepted = platform::acceptTcp(socket);
  // The new connection gets a number of its own, and the listening socket keeps its place.
  return accepted < 0 ? accepted : addHandle(call.host.sockets, int(accepted));
}

int64_t transferBytes(HostCall& call, bool sending) {
  auto [handle, address, length, unused] = call.arguments;
  if (!checkBuffer(call, GuestAddress(address), length, sending ? "send" : "receive")) return -1;
  int socket = hostSocket(call.host, handle);
  if (socket < 0) return platform::failed;
  // For a length of 0 the address was not tested, so it is not passed on either.
  uint8_t* bytes = length == 0 ? nullptr : guestPointer(GuestAddress(address));
  return sending ? platform::sendBytes(socket, bytes, size_t(length))
                 : platform::receiveBytes(socket, bytes, size_t(length));
}

int64_t closeGuestSocket(HostCall& call) {
  int socket = hostSocket(call.host, call.arguments[0]);
  if (socket < 0) return 0;
  platform::closeSocket(socket);
  // The lookup found a socket, so the number is a valid index here.
  call.host.sockets[size_t(call.arguments[0])] = -1;
  return 0;
}

/// An entry of the list that a program waits for. Bit 0 of the flags asks for room to send, else
/// for something to receive; bit 1 is set when the wait is over for this socket.
struct WaitEntry {
  // Entries are copied just as they lie in the program's memory, so the order of the two fields
  // and the size of 16 bytes must stay.
  int64_t socket = 0;
  int64_t flags = 0;
};

int64_t waitForSockets(HostCall& call) {
  auto address = GuestAddress(call.arguments[0]);
  int64_t count = call.arguments[1];
  int64_t milliseconds = call.arguments[2];
  // A bad count becomes -1, which gives a length of -16 that `checkBuffer` refuses with an error.
  if (count < 0 || count > maximumWaits) count = -1;
  if (!checkBuffer(call, address, count * int64_t(sizeof(WaitEntry)), "wait_for_sockets")) {
    return -1;
  }
  std::vector<WaitEntry> entries{size_t(count)};
  if (count > 0) std::memcpy(entries.data(), guestPointer(address), size_t(count) * 16);
  std::vector<platform::SocketWait> waits;
  int closed = 0;  // nothing will ever happen there, so whoever waits must hear of it
  for (const WaitEntry& entry : entries) {
    waits.push_back(
        {.socket = hostSocket(call.host, entry.socket), .forWriting = (entry.flags & 1) != 0});
    closed += waits.back().socket < 0;
  }
  platform::flushOutput();
  // The other sockets are still asked, but without waiting, as the answer for the closed ones is
  // already known.
  if (closed > 0) milliseconds = 0;
  // Negative times all become -1, and large ones are cut to what an int can hold.
  int ready =
      platform::waitForSockets(waits, int(std::clamp<int64_t>(milliseconds, -1, INT32_MAX)));
  for (size_t i = 0; i < entries.size(); i++) {
    // If the wait itself fails, every entry is marked as over.
    bool isOver = ready < 0 || waits[i].ready || waits[i].socket < 0;
    // Bit 0 is kept and the rest is set anew, so a mark from an earlier wait does not stay: flags
    // of 3 become 1 when nothing happened.
    entries[i].flags = (entries[i].flags & 1) | (isOver ? 2 : 0);
  }
  // Adds the closed sockets, so a result of 1 with two closed ones becomes 3. A failure stays
  // negative.
  if (ready >= 0) ready += closed;
  if (count > 0) std::memcpy(guestPointer(address), entries.data(), size_t(count) * 16);
  return ready;
}

int64_t sleepFor(int64_t micros) {
  // Output is flushed even for a time of 0 or less, when no pause follows.
  platform::flushOutput();
  if (micros > 0) platform::sleepMicros(micros);
  return 0;
}

int64_t dispatchFileCall(HostCall& call, HostFunction function) {
  // A function, so that the argument is read only by the services that take a path.
  auto path = [&call] { return readGuestString(call, 0); };
  switch (function) {
    case HostFunction::IsFile: return isFile(call);
    case HostFunction::DeleteFile: return oneOrReason(platform::deleteFile(path()));
    case HostFunction::CreateDirectory: return oneOrReason(platform::createDirectory(path()));
    case HostFunction::RemoveDirectory: return oneOrReason(platform::removeEmptyDirectory(path()));
    case HostFunction::ListDirectory: return listDirectory(call);
    case HostFunction::FileInformation: return fileInformation(call);
    case HostFunction::CreateFile:
      // Here, as for `Move` and `DeleteTree`, the file code itself is returned, not 1 or a
      // negative reason.
      return int64_t(platform::createNewFile(path(), {}, platform::WriteMode::Plain));
    case HostFunction::Move:
      return int64_t(platform::movePath(path(), readGuestString(call, 1), call.arguments[2] != 0));
    case HostFunction::CurrentDirectory: {
      std::string directory = platform::currentDirectory();
      // An empty path from the platform is treated as a failure and becomes -1 rather than a text
      // of length 0.
      if (directory.empty()) return setHostResult(call.host, {});
      return setHostResult(call.host, std::move(directory));
    }
    case HostFunction::ExecutablePath: {
      std::string program = platform::executablePath();
      if (program.empty()) return setHostResult(call.host, {});
      return setHostResult(call.host, std::move(program));
    }
    case HostFunction::DeleteTree: return int64_t(platform::deleteTree(path()));
    case HostFunction::OpenFile: return openFile(call);
    default: failCheck("not a file service");
  }
}

/// What a file service returns to a program that may not use files.
int64_t deniedFileResult(HostFunction function) {
  constexpr auto denied = platform::FileCode::AccessDenied;
  switch (function) {
    case HostFunction::IsFile: return 0;
    case HostFunction::OpenFile:
    case HostFunction::DeleteFile:
    case HostFunction::CreateDirectory:
    case HostFunction::RemoveDirectory:
    case HostFunction::FileInformation: return reasonOf(denied);
    case HostFunction::CreateFile:
    case HostFunction::Move:
    case HostFunction::DeleteTree: return int64_t(denied);
    case HostFunction::ListDirectory:
    case HostFunction::CurrentDirectory:
    case HostFunction::ExecutablePath: return -1;
    default: failCheck("not a file service");
  }
}

int64_t dispatchSocketCall(HostCall& call, HostFunction function) {
  const int64_t(&arguments)[4] = call.arguments;
  switch (function) {
    case HostFunction::Listen:
      // A negative result passes through `addHandle`, so the program gets the failure instead of a
      // number.
      return addHandle(call.host.sockets,
                       platform::listenTcp(uint32_t(arguments[0]), uint16_t(arguments[1])));
    case HostFunction::NewSocket: return addHandle(call.host.sockets, platform::newTcpSocket());
    case HostFunction::Connect: return connectSocket(call);
    case HostFunction::ConnectionEstablished: {
      int socket = hostSocket(call.host, arguments[0]);
      int64_t state = socket >= 0 ? platform::connectionState(socket) : platform::failed;
      // State 0 is turned into 1, and other states are passed on as they are.
      return state == 0 ? 1 : state;
    }
    case HostFunction::Accept: return acceptSocket(call);
    case HostFunction::Receive: return transferBytes(call, false);
    case HostFunction::Send: return transferBytes(call, true);
    case HostFunction::CloseSocket: return closeGuestSocket(call);
    case HostFunction::WaitForSockets: return waitForSockets(call);
    default: failCheck("not a socket service");
  }
}

int64_t environmentVariable(HostCall& call) {
  // Without the permission the program gets the same -1 as for a variable that has no text.
  if (!call.host.environment) return -1;
  return setHostResult(call.host, platform::environmentVariable(readGuestString(call, 0)));
}

int64_t dispatchHostCall(HostCall& call, HostFunction function) {
  VmContext& context = call.context;
  const int64_t(&arguments)[4] = call.arguments;
  switch (function) {
    case HostFunction::Unbound:
    // A thread switch has to be handled before it gets here, since it would end in the failed
    // check.
    case HostFunction::SwitchThread: failCheck("not a service to call");
    case HostFunction::Write: return writeFile(call);
    case HostFunction::Read: return readFile(call);
    case HostFunction::OutputIsTerminal: return platform::outputIsTerminal();
    case HostFunction::Exit: requestExit(context, arguments[0]); return 0;
    case HostFunction::Allocate: return int64_t(allocateGuestMemory(context, arguments[0]));
    case HostFunction::Free: freeGuestMemory(context, GuestAddress(arguments[0])); return 0;
    case HostFunction::Resize:
      return int64_t(resizeGuestMemory(context, GuestAddress(arguments[0]), arguments[1]));
    case HostFunction::SpawnThread:
      return spawnGuestThread(context, arguments[0], GuestAddress(arguments[1]),
                              GuestAddress(arguments[2]), GuestAddress(arguments[3]));
    case HostFunction::EndThread: endGuestThread(context, arguments[0]); return 0;
    case HostFunction::EnvironmentVariable: return environmentVariable(call);
    case HostFunction::RunCommand:
      return call.host.processes ? runCommand(call) : reasonOf(platform::FileCode::AccessDenied);
    case HostFunction::UnreadInput: return platform::unreadInput(arguments[0]);
    // This and `FileSize` do not ask for the file permission, as they work only on numbers that
    // are already open.
    case HostFunction::CloseFile: return closeFile(call);
    case HostFunction::FileSize: return fileSize(call);
    case HostFunction::OpenFile:
    case HostFunction::IsFile:
    case HostFunction::DeleteFile:
    case HostFunction::CreateDirectory:
    case HostFunction::RemoveDirectory:
    case HostFunction::ListDirectory:
    case HostFunction::FileInformation:
    case HostFunction::CreateFile:
    case HostFunction::Move:
    case HostFunction::CurrentDirectory:
    case HostFunction::ExecutablePath:
    case HostFunction::DeleteTree:
      return call.host.files ? dispatchFileCall(call, function) : deniedFileResult(function);
    case HostFunction::WallClock: return std::bit_cast<int64_t>(platform::wallClockSeconds());
    case HostFunction::MonotonicClock: return platform::monotonicMicros();
    case HostFunction::Sleep: return sleepFor(arguments[0]);
    case HostFunction::ArgumentCount: return int64_t(call.host.arguments.size());
    case HostFunction::Argument: return programArgument(call);
    case HostFunction::TakeText: return takeText(call);
    case HostFunction::Listen:
    case HostFunction::NewSocket:
    case HostFunction::Connect:
    case HostFunction::ConnectionEstablished:
    case HostFunction::Accept:
    case HostFunction::Receive:
    case HostFunction::Send:
    case HostFunction::CloseSocket:
    case HostFunction::WaitForSockets:
      if (call.host.network) return dispatchSocketCall(call, function);
      // A denied socket service only returns -1; it sets no error, so the run is not ended by it.
      return -1;
  }
  failCheck("unknown service");
}

}  // namespace

int64_t dispatchImportCall(VmContext& context, int64_t importIndex, const int64_t (&arguments)[4]) {
  // The index is not tested here, so the caller must give one that lies within `context.imports`.
  HostFunction function = context.imports[size_t(importIndex)];
  // An import without a service is an error only once it is called, so a program may carry ones
  // that it does not use.
  if (function == HostFunction::Unbound) {
    context.error = joinTexts("the virtual machine cannot call '",
                              context.image.imports[size_t(importIndex)].name, "'");
    return 0;
  }
  HostCall call{context, context.host, arguments};
  int64_t result = dispatchHostCall(call, function);
  // Services note their errors in the host. They are copied over only if the context has none yet,
  // and the result is returned all the same.
  if (!context.host.error.empty() && context.error.empty()) context.error = context.host.error;
  return result;
}

void closeHostHandles(HostServices& host) {
  // The tables are emptied before anything is closed, so a second call finds nothing to do. Places
  // of -1 were closed earlier and are passed over.
  for (int file : std::exchange(host.fileHandles, {})) {
    if (file >= 0) platform::closeFile(file);
  }
  for (int socket : std::exchange(host.sockets, {})) {
    if (socket >= 0) platform::closeSocket(socket);
  }
}

}  // namespace rung
