#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/memory.h"

/// Everything that the program asks of the operating system. Paths and texts are UTF-8 byte
/// strings; a path that holds a zero byte is `FileCode::InvalidName`.
namespace rung::platform {

using Words = std::vector<std::string>;

/// The numbers are those that programs see.
enum class FileCode : uint8_t {
  Ok = 0,
  NotFound = 1,
  AlreadyExists = 2,
  AccessDenied = 3,
  NotEmpty = 4,
  InvalidName = 5,
  Other = 7,
  NoSpace = 9,
  TooManyFiles = 10,
  NoProgram = 11,  // that this system can run
};

enum class PathKind : uint8_t { Missing, File, Directory };

enum class WriteMode : uint8_t {
  Plain,       // 0666 less the umask
  Executable,  // 0777 less the umask
  Secret,      // 0600
};

struct FileInformation {
  PathKind kind = PathKind::Missing;
  int64_t size = 0;                        // 0 for a directory
  int64_t modifiedMillis = 0;              // since 1970 UTC, 0 when earlier
  std::pair<uint64_t, uint64_t> identity;  // device and file number
};

// Process

/// Makes a write to a closed pipe an error instead of a signal, and standard handles that are
/// closed harmless. Called once, first of all.
void prepareProcess();
/// Runs the body on a thread with a stack of this size (half as much while the system refuses).
int64_t runOnLargeStack(size_t bytes, const std::function<int64_t()>& body);
/// Flushes the output and ends the process with the low 8 bits of the code.
[[noreturn]] void endProcess(int64_t code);
/// Starts the program `words[0]` with the other words as its arguments, without a shell, and waits
/// for it. Its exit code; 128 plus the number of the signal that ended it; less 0 when it cannot
/// start: then the opposite number of a `FileCode`. `signal`: one that came meanwhile and should
/// end this process as well, or 0. From the keyboard that is one which the program did not deal
/// with. `fault`: the system's words for what else ended the program, or nothing.
int64_t runProcess(const Words& words, int* signal = nullptr, std::string* fault = nullptr);
std::string executablePath();    // of this program; empty when unknown
std::string hostArchitecture();  // x64, x86 or arm64

// Environment and directories

std::optional<std::string> environmentVariable(const std::string& name);
std::string currentDirectory();    // empty when it is gone
std::string temporaryDirectory();  // TMPDIR, TMP, /tmp
std::string userDirectory();       // HOME, else the user database; may be empty
/// Makes a new directory that only this user can enter, under a random name that begins with the
/// prefix. Empty on failure.
std::string createPrivateDirectory(const std::string& parent, const std::string& prefix);

// Console

void appendOutput(std::string_view text);
/// Writes what `appendOutput` collected. False when this or an earlier write failed.
bool flushOutput();
void writeError(std::string_view text);  // flushes the output first
bool outputIsTerminal();

// Whole files

std::optional<std::string> readWholeFile(const std::string& path, FileCode* code = nullptr);
/// Contents of a file that are read where they stand. Empty for what is no regular file.
class FileView {
 public:
  FileView() = default;
  explicit FileView(const std::string& path, FileCode* code = nullptr);
  FileView(FileView&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  FileView& operator=(FileView&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~FileView();

  std::span<const uint8_t> bytes() const { return bytes_; }

 private:
  std::span<const uint8_t> bytes_;
};

/// Replaces the file as a whole or leaves it as it was: the bytes go into a new file beside it,
/// which is then renamed. Follows a link; writes in place what is no regular file. An existing
/// file keeps its mode, but `Executable` adds the execute bits and `Secret` takes all others away.
FileCode writeWholeFile(const std::string& path, std::string_view bytes, WriteMode mode);
/// Fails with `AlreadyExists` when the name is taken. Leaves no partial file behind.
FileCode createNewFile(const std::string& path, std::string_view bytes, WriteMode mode);

// Names and directories

FileCode informationOf(const std::string& path, FileInformation& result);  // follows links
FileCode createDirectory(const std::string& path);
/// Also makes the missing parents. `secret`: only this user can enter the new directories.
FileCode createDirectories(const std::string& path, bool secret = false);
/// The names in a directory, sorted by bytes, without `.` and `..`; "/" follows directories.
std::optional<Words> listDirectory(const std::string& path, FileCode* code = nullptr);
/// `replace`: atomic. Without it an existing target gives `AlreadyExists`. Copies across volumes.
FileCode movePath(const std::string& from, const std::string& to, bool replace);
FileCode deleteFile(const std::string& path);
FileCode removeEmptyDirectory(const std::string& path);
FileCode deleteTree(const std::string& path);  // never follows links

// Open files

/// Below 0 on failure: the opposite number of a `FileCode`.
int openFile(const std::string& path, bool write, bool append);
bool closeFile(int handle);
int64_t fileSize(int handle);                                   // -1 on failure
int64_t readHandle(int handle, void* to, size_t length);        // 0 at the end, -1 on failure
bool unreadInput(int64_t size);  // only a file takes back what was read from it
bool writeHandle(int handle, const void* from, size_t length);  // all or false
/// A pipe without a reader is a failure, also after `endOnBrokenPipe`.
FileCode writeFile(int handle, const void* from, size_t length);

// Clocks, random bytes

int64_t monotonicMicros();
double wallClockSeconds();  // since 1970-01-01 UTC
void sleepMicros(int64_t micros);
[[nodiscard]] bool randomBytes(void* to, size_t length);  // false: the caller must stop

// IPv4 TCP sockets, all non-blocking

constexpr int64_t failed = -1;
constexpr int64_t wouldBlock = -2;
constexpr int64_t refused = -3;      // nobody listens there
constexpr int64_t unreachable = -4;  // no way leads there
constexpr int64_t tooMany = -5;      // open files

struct SocketWait {
  int socket = -1;
  bool forWriting = false;
  bool ready = false;
};

int listenTcp(uint32_t address,
              uint16_t port);  // -1 on failure; the address as a.b.c.d = 0xaabbccdd
int newTcpSocket();            // or failed, tooMany
/// 0 or one of the five numbers above.
int64_t connectTcp(int socket, uint32_t address, uint16_t port);
/// What has become of a connection that would block: 0 when it stands.
int64_t connectionState(int socket);
int64_t acceptTcp(int socket);                                   // or one of the numbers above
int64_t receiveBytes(int socket, void* to, size_t length);       // 0: closed by the peer
int64_t sendBytes(int socket, const void* from, size_t length);  // how many were taken
void finishSending(int socket);                                  // end of our data; reading goes on
void closeSocket(int socket);
/// Waits until a socket of the list is ready (-1: for ever). The number of ready ones, or -1.
int waitForSockets(std::vector<SocketWait>& list, int timeoutMillis);

}  // namespace rung::platform
