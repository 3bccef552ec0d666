/*
 * Wraps the Linux system calls that the rest of the program needs: processes, console output,
 * files, directory trees, clocks, random bytes and TCP sockets. Errors from the system pass
 * through `fileCodeOf` or `socketFailure`, and some functions give them back as negative numbers
 * in place of a handle or exit code. Console text gathers in one shared buffer, which has to be
 * flushed before anything else writes to the same place or the process ends. Signal handlers and
 * `runProcess` talk through three atomics. `prepareProcess` belongs at the start, because the
 * descriptors and signal settings it arranges are relied on later.
 */
#include "platform/platform.h"

#include <arpa/inet.h>
#include <dirent.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <pthread.h>
#include <pwd.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/random.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/broken_pipe.h"
#include "platform/memory.h"
#include "platform/regular_files.h"

extern char** environ;

namespace rung::platform {
namespace {

constexpr int internalFailureCode = 101;
constexpr size_t outputBufferSize = size_t(1) << 16;
// Largest size that `readWholeFile` accepts, 2147483647 bytes. It is checked against the reported
// size and again while reading, since a file can grow.
constexpr int64_t maximumFileSize = INT32_MAX;
constexpr std::string_view temporaryPrefix = ".rung-";

std::string outputBuffer;
// Stays set after the first failed write to standard output, so that a later `flushOutput` still
// reports the loss.
bool outputFailed = false;
// What SIGPIPE was set to before `prepareProcess` changed it. `runProcess` needs it to give
// programs the setting that we were started with.
bool brokenPipeWasIgnored = false;

// Zero gives `Ok`, so callers can keep 0 or an errno in one variable and convert it at the end, as
// `fillNewFile` and `writeFile` do.
FileCode fileCodeOf(int error) {
  switch (error) {
    case 0: return FileCode::Ok;
    case ENOENT:
    case ENOTDIR: return FileCode::NotFound;
    case EEXIST:
    case EISDIR: return FileCode::AlreadyExists;
    case EACCES:
    case EPERM:
    case EBUSY:
    case ETXTBSY:
    case EROFS: return FileCode::AccessDenied;
    case ENOTEMPTY: return FileCode::NotEmpty;
    case E2BIG:
    case EINVAL:
    case ENAMETOOLONG:
    case EILSEQ: return FileCode::InvalidName;
    case EFBIG:
    case ENOSPC:
    case EDQUOT: return FileCode::NoSpace;
    case ENFILE:
    case EMFILE: return FileCode::TooManyFiles;
    case ENOEXEC: return FileCode::NoProgram;
    default: return FileCode::Other;
  }
}

/// What a system call that gives 0 on success did.
FileCode codeOfCall(int result) { return result == 0 ? FileCode::Ok : fileCodeOf(errno); }

// A string may hold a zero byte, but the system reads only up to it: "a\0b" would silently act on
// "a". Functions that take a path check this before the first call.
bool isPathText(const std::string& path) {
  return !path.empty() && path.find('\0') == std::string::npos;
}

// Waits without a time limit. An interrupted wait counts as success, because the caller tries its
// read or write again and comes back here if it is still too early.
bool waitFor(int handle, short events) {
  pollfd wait{handle, events, 0};
  return poll(&wait, 1, -1) >= 0 || errno == EINTR;
}

// O_CLOEXEC keeps the handle out of the programs that we start, and O_NOCTTY keeps a terminal
// opened by name from becoming our controlling one.
int openRetrying(const std::string& path, int flags, mode_t mode = 0) {
  while (true) {
    int handle = open(path.c_str(), flags | O_CLOEXEC | O_NOCTTY, mode);
    if (handle >= 0 || errno != EINTR) return handle;
  }
}

// These are upper bounds: the umask of the process still takes bits away when the file is created.
mode_t creationMode(WriteMode mode) {
  switch (mode) {
    case WriteMode::Plain: return 0666;
    case WriteMode::Executable: return 0777;
    case WriteMode::Secret: return 0600;
  }
  // Reached only by a value that is no enumerator; it gets the strictest rights.
  return 0600;
}

// Gives the prefix, 16 hex digits and the suffix. An empty name means that there were no random
// bytes, so callers must test for it before they build a path.
std::string randomName(std::string_view suffix) {
  uint64_t number = 0;
  if (!randomBytes(&number, sizeof number)) return {};
  std::string name(temporaryPrefix);
  for (int i = 0; i < 16; i++) name += "0123456789abcdef"[number >> i * 4 & 15];
  return name.append(suffix);
}

// Keeps the slash, so that a name can be appended directly: "a/b" gives "a/", and "b" gives "",
// which stands for the current directory.
std::string directoryOf(const std::string& path) {
  size_t slash = path.rfind('/');
  return slash == std::string::npos ? "" : path.substr(0, slash + 1);
}

/// The path behind the links at the end of this one, whether or not there is a file.
std::string followLinks(std::string path) {
  // The bound ends a circle of links. The loop normally stops earlier, when `readlink` fails
  // because the path is no link or does not exist.
  for (int i = 0; i < 40; i++) {
    char target[PATH_MAX];
    ssize_t length = readlink(path.c_str(), target, sizeof target);
    if (length < 0) break;
    std::string next(target, length);
    // An absolute target replaces the whole path, a relative one starts at the directory of the
    // link: "a/b" pointing to "../c" becomes "a/../c".
    if (next.starts_with('/')) path.clear();
    path = directoryOf(path).append(next);
  }
  return path;
}

// For targets such as devices and pipes, which must not be replaced by a new file. Buffered output
// goes out first, since the path may lead to the same terminal or pipe as standard output.
FileCode writeInPlace(const std::string& path, std::string_view bytes) {
  flushOutput();
  int handle = openRetrying(path, O_WRONLY);
  if (handle < 0) return fileCodeOf(errno);
  bool written = writeHandle(handle, bytes.data(), bytes.size());
  FileCode code = written ? FileCode::Ok : fileCodeOf(errno);
  // `close` stands first in the condition so that it runs in every case; its failure counts only
  // when the write went well.
  return close(handle) != 0 && code == FileCode::Ok ? FileCode::Other : code;
}

/// Fills a new file and closes it; on failure the file is deleted.
FileCode fillNewFile(int handle, const std::string& path, std::string_view bytes) {
  // The error is saved at once, because `close` and `unlink` may overwrite errno.
  int error = writeHandle(handle, bytes.data(), bytes.size()) ? 0 : errno;
  if (close(handle) != 0 && error == 0) error = errno;
  if (error != 0) unlink(path.c_str());
  return fileCodeOf(error);
}

// Does not return: the state after a fault is unknown, so `_exit` skips destructors and exit
// handlers. Except after SIGABRT, buffered output is dropped.
void endOnFault(int signal) {
  static const char message[] = "internal error\n";
  if (signal == SIGABRT) flushOutput();
  if (write(STDERR_FILENO, message, sizeof message - 1) < 0) _exit(internalFailureCode);
  _exit(internalFailureCode);
}

/// A thread whose stack is used up needs another one to say so.
[[maybe_unused]] void useSignalStack() {
  static char memory[1 << 16];
  stack_t stack{};
  stack.ss_sp = memory;
  stack.ss_size = sizeof memory;
  sigaltstack(&stack, nullptr);
}

void handleFaults() {
#if !defined(__SANITIZE_ADDRESS__)
  useSignalStack();
  struct sigaction action {};
  action.sa_handler = endOnFault;
  // SA_ONSTACK makes the handler use the stack from `useSignalStack`. SA_RESETHAND restores the
  // default first, so a second fault of the same kind inside the handler ends the process.
  action.sa_flags = SA_ONSTACK | SA_RESETHAND;
  for (int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE}) sigaction(signal, &action, nullptr);
#endif
  struct sigaction abortAction {};
  abortAction.sa_handler = endOnFault;
  sigaction(SIGABRT, &abortAction, nullptr);
}

/// The program that `runProcess` waits for. A request to end is for it; then we clean up. One that
/// comes before we know the program waits here.
std::atomic<pid_t> runningChild = 0;
// Holds the signal number, or 0 for none. `runProcess` clears it before it installs the handlers
// and hands it to its caller at the end.
std::atomic<int> requestToEnd = 0;
std::atomic<int> keyboardSignal = 0;

void forwardSignal(int signal) {
  // The request is stored before the child is read, while `runProcess` stores the child before it
  // reads the request. Whichever comes first, one side sees both values and the signal reaches the
  // program.
  requestToEnd = signal;
  if (pid_t child = runningChild; child > 0) kill(child, signal);
}

// Only remembers the signal. The terminal sends it to the whole foreground process group, so a
// program started in our group gets it without our help.
void noteSignal(int signal) { keyboardSignal = signal; }

/// Starts a program that ends with this process, also when that is killed. Signals of the set get
/// their usual effect in it. When it cannot be started, the opposite number of a `FileCode`.
pid_t startProgram(char** arguments, const sigset_t& defaults) {
  // Until the program has begun, the child runs in our memory: no handler may run there.
  sigset_t all, old;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, &old);
  // The child of `vfork` shares our memory and writes its error here, while we stand still until
  // it has begun the new program or ended. Volatile makes us read the value again afterwards.
  volatile int error = 0;
  pid_t parent = getpid();
  pid_t child = vfork();
  if (child == 0) {
    // Caught signals go back to their default before the mask is lifted below, or one that is
    // pending could run our handler in the shared memory. Ignored signals stay ignored unless they
    // are in `defaults`. The child has its own table of actions, so ours does not change.
    for (int signal = 1; signal < NSIG; signal++) {
      struct sigaction action {};
      if (sigaction(signal, nullptr, &action) != 0) continue;
      bool isCaught = action.sa_handler != SIG_IGN && action.sa_handler != SIG_DFL;
      if (!isCaught && sigismember(&defaults, signal) != 1) continue;
      action = {};
      action.sa_handler = SIG_DFL;
      sigaction(signal, &action, nullptr);
    }
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    pthread_sigmask(SIG_SETMASK, &old, nullptr);
    // `execvp` gives a file that the system cannot run to a shell.
    bool isPath = strchr(arguments[0], '/') != nullptr;
    // If we died before `prctl` took effect, no death signal would come. A changed parent shows
    // this, and the program is then not started.
    if (getppid() == parent) (isPath ? execv : execvp)(arguments[0], arguments);
    error = errno;
    // `_exit` and not `exit`, which would run our exit handlers and flush our streams from within
    // the child.
    _exit(1);
  }
  if (child < 0) error = errno;
  pthread_sigmask(SIG_SETMASK, &old, nullptr);
  if (error == 0) return child;
  // A child that could not start its program has ended with `_exit`; collecting it here leaves no
  // zombie.
  if (child > 0) waitpid(child, nullptr, 0);
  return -pid_t(fileCodeOf(error));
}

sockaddr_in socketAddress(uint32_t address, uint16_t port) {
  sockaddr_in result{};
  result.sin_family = AF_INET;
  result.sin_port = htons(port);
  result.sin_addr.s_addr = htonl(address);
  return result;
}

// An interrupted call counts as one that would wait: in both cases the caller simply tries again.
bool wouldWait(int error) { return error == EAGAIN || error == EWOULDBLOCK || error == EINTR; }

int64_t socketFailure(int error) {
  switch (error) {
    case EINPROGRESS:
    case EALREADY: return wouldBlock;
    case ECONNREFUSED: return refused;
    case ENETUNREACH:
    case EHOSTUNREACH: return unreachable;
    case EMFILE:
    case ENFILE: return tooMany;
    default: return wouldWait(error) ? wouldBlock : failed;
  }
}

}  // namespace

// Process

void prepareProcess() {
  prepareHeap();
  // A file opened later must not take the place of a closed output. These reject every write.
  for (int handle = 0; handle <= 2; handle++) {
    // `open` takes the lowest free number. As the loop goes upwards and has filled the lower ones,
    // that number is `handle` itself.
    if (fcntl(handle, F_GETFD) < 0 && errno == EBADF && open("/dev/null", O_RDONLY) < 0) {
      _exit(internalFailureCode);
    }
  }
  // While SIGPIPE is ignored, a write to a closed pipe fails with EPIPE and `flushOutput` can
  // report it. `signal` gives back the former setting.
  brokenPipeWasIgnored = signal(SIGPIPE, SIG_IGN) == SIG_IGN;
  // Else the system keeps no exit codes of the programs that we start.
  signal(SIGCHLD, SIG_DFL);
  handleFaults();
}

// Takes back the choice of `prepareProcess`: a write to a closed pipe now ends the process.
// Unblocking is needed too, since a blocked signal would only stay pending.
void endOnBrokenPipe() {
  sigset_t brokenPipe;
  sigemptyset(&brokenPipe);
  sigaddset(&brokenPipe, SIGPIPE);
  pthread_sigmask(SIG_UNBLOCK, &brokenPipe, nullptr);
  signal(SIGPIPE, SIG_DFL);
}

// Runs the body in a new thread and waits for it. `call` lives in this frame and the thread writes
// into it, so we must not return before the join.
int64_t runOnLargeStack(size_t bytes, const std::function<int64_t()>& body) {
  struct Call {
    const std::function<int64_t()>& body;
    int64_t result;
  } call{body, 0};
  auto run = [](void* argument) -> void* {
#if !defined(__SANITIZE_ADDRESS__)
    // An alternate signal stack belongs to one thread, and a new thread starts without one.
    useSignalStack();
#endif
    Call& inner = *static_cast<Call*>(argument);
    inner.result = inner.body();
    return nullptr;
  };
  // Where address space is limited, most of it is for the heap and the tables.
  rlimit space{};
  if (getrlimit(RLIMIT_AS, &space) == 0) bytes = std::min(bytes, size_t(space.rlim_cur) / 4);
  // Halves the size until a thread starts: if 1 GiB is refused, 512 MiB is next. Below the
  // system's minimum the body runs on the present stack instead.
  for (; bytes >= size_t(PTHREAD_STACK_MIN); bytes /= 2) {
    pthread_attr_t attributes;
    pthread_t thread;
    pthread_attr_init(&attributes);
    bool started = pthread_attr_setstacksize(&attributes, bytes) == 0 &&
                   pthread_create(&thread, &attributes, run, &call) == 0;
    pthread_attr_destroy(&attributes);
    if (started) {
      // Signals go to the thread that works: a program that it waits for may end by the same one, and
      // the handlers must have run before it goes on.
      sigset_t all, old;
      // Blocked only after the thread exists, because a new thread inherits the mask of its
      // creator and would then get no signals either.
      sigfillset(&all);
      pthread_sigmask(SIG_BLOCK, &all, &old);
      pthread_join(thread, nullptr);
      pthread_sigmask(SIG_SETMASK, &old, nullptr);
      return call.result;
    }
  }
  return body();
}

void endProcess(int64_t code) {
  flushOutput();
  // The system keeps eight bits of an exit code: 256 would become 0 and -1 becomes 255. `_exit`
  // runs no cleanup, hence the flush before it.
  _exit(int(code & 0xff));
}

// Gives the exit code of the program, 128 plus the signal that ended it, or the negative of a
// `FileCode` when it could not be started or waited for. `signal` and `fault` may be null.
int64_t runProcess(const Words& words, int* signal, std::string* fault) {
  if (words.empty() || words[0].empty()) return -int64_t(FileCode::NotFound);
  std::vector<char*> arguments;
  for (const std::string& word : words) {
    if (word.find('\0') != std::string::npos) return -int64_t(FileCode::InvalidName);
    // The pointers lead into `words`, which outlives the call. `execv` wants a null pointer behind
    // the last one.
    arguments.push_back(const_cast<char*>(word.c_str()));
  }
  arguments.push_back(nullptr);
  // What we have written so far must appear before the output of the program.
  flushOutput();

  // An interrupt from the keyboard is for the program that runs, not for us.
  struct {
    int signal;
    void (*handler)(int);
    struct sigaction old {};
  } handlers[] = {{SIGINT, noteSignal},
                  {SIGQUIT, noteSignal},
                  {SIGTERM, forwardSignal},
                  {SIGHUP, forwardSignal}};
  requestToEnd = keyboardSignal = 0;
  for (auto& row : handlers) {
    struct sigaction action {};
    action.sa_handler = row.handler;
    sigaction(row.signal, nullptr, &row.old);
    // A signal that was already ignored stays so, for us and for the program, as when we were
    // started by nohup.
    if (row.old.sa_handler != SIG_IGN) sigaction(row.signal, &action, nullptr);
  }
  sigset_t defaults;
  sigemptyset(&defaults);
  // Ignored signals stay ignored across the start of a program, so without this the program would
  // inherit the SIG_IGN that `prepareProcess` set.
  if (!brokenPipeWasIgnored) sigaddset(&defaults, SIGPIPE);

  int status = 0;
  pid_t child = startProgram(arguments.data(), defaults);
  int64_t result = child;
  if (child > 0) {
    runningChild = child;
    // Catches a request that came after the handlers were installed but before `runningChild` was
    // set.
    if (int request = requestToEnd; request != 0) kill(child, request);
    pid_t ended;
    do ended = waitpid(child, &status, 0);
    while (ended < 0 && errno == EINTR);
    // Cleared so that `forwardSignal` no longer sends to this number, which the system may give to
    // another process once the child is collected.
    runningChild = 0;
    if (ended != child) {
      result = -int64_t(FileCode::Other);
    } else {
      int ending = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
      result = ending != 0 ? 128 + ending : WEXITSTATUS(status);
      // Endings by SIGPIPE or one of the four handled signals are ordinary; others, such as
      // SIGSEGV, are described in `fault`.
      bool isRequest = ending == SIGPIPE || std::ranges::any_of(handlers, [&](const auto& row) {
                         return row.signal == ending;
                       });
      if (fault != nullptr && ending != 0 && !isRequest) *fault = strsignal(ending);
    }
  }
  for (auto& row : handlers) sigaction(row.signal, &row.old, nullptr);
  if (signal != nullptr) {
    *signal = requestToEnd;
    // A keyboard signal is reported only if the program did not run or ended by it. SIGINT is 2,
    // so a result of 130 counts, whereas a program that handles the interrupt and exits with 0
    // leaves it unreported.
    bool isOpen = result < 0 || result == 128 + keyboardSignal;
    if (keyboardSignal != 0 && isOpen) *signal = keyboardSignal;
  }
  return result;
}

std::string executablePath() {
  char path[PATH_MAX];
  ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  return length > 0 ? std::string(path, length) : std::string();
}

// Chosen when this is compiled, so it names the architecture of the build: a 32-bit x86 build says
// "x86" on a 64-bit system as well.
std::string hostArchitecture() {
#if defined(__aarch64__)
  return "arm64";
#elif defined(__i386__)
  return "x86";
#else
  return "x64";
#endif
}

// Environment and directories

std::optional<std::string> environmentVariable(const std::string& name) {
  if (name.empty() || name.find('\0') != std::string::npos) return std::nullopt;
  const char* value = getenv(name.c_str());
  if (value == nullptr) return std::nullopt;
  return value;
}

std::string currentDirectory() {
  char path[PATH_MAX];
  return getcwd(path, sizeof path) != nullptr ? path : "";
}

std::string temporaryDirectory() {
  for (const char* name : {"TMPDIR", "TMP"}) {
    const char* value = getenv(name);
    if (value != nullptr && *value != 0) return value;
  }
  return "/tmp";
}

std::string userDirectory() {
  const char* home = getenv("HOME");
  if (home != nullptr && *home != 0) return home;
  const passwd* user = getpwuid(getuid());
  return user != nullptr && user->pw_dir != nullptr ? user->pw_dir : "";
}

// `mkdtemp` replaces the six X in place and creates the directory for its owner alone. An empty
// result means failure.
std::string createPrivateDirectory(const std::string& parent, const std::string& prefix) {
  std::string path = parent + "/" + prefix + "XXXXXX";
  if (!isPathText(path) || mkdtemp(path.data()) == nullptr) return {};
  return path;
}

// Console

void appendOutput(std::string_view text) {
  // Large texts skip the buffer, but what is already in it must go first to keep the order.
  // Between calls the buffer holds less than 65536 bytes, so it never grows beyond 65535 + 65535.
  if (text.size() >= outputBufferSize) {
    flushOutput();
    if (!writeHandle(STDOUT_FILENO, text.data(), text.size())) outputFailed = true;
    return;
  }
  outputBuffer.append(text);
  if (outputBuffer.size() >= outputBufferSize) flushOutput();
}

bool flushOutput() {
  if (!outputBuffer.empty()) {
    if (!writeHandle(STDOUT_FILENO, outputBuffer.data(), outputBuffer.size())) outputFailed = true;
    // Cleared after a failed write too; otherwise every later flush would try the same bytes
    // again.
    outputBuffer.clear();
  }
  return !outputFailed;
}

// Flushes first so that the error appears after the output that came before it.
void writeError(std::string_view text) {
  flushOutput();
  writeHandle(STDERR_FILENO, text.data(), text.size());
}

bool outputIsTerminal() { return isatty(STDOUT_FILENO) == 1; }

// Whole files

std::optional<std::string> readWholeFile(const std::string& path, FileCode* code) {
  FileCode ignored;
  FileCode& result = code != nullptr ? *code : ignored;
  result = FileCode::InvalidName;
  if (!isPathText(path)) return std::nullopt;
  int handle = openRetrying(path, O_RDONLY);
  struct stat information {};
  if (handle < 0 || fstat(handle, &information) != 0) {
    result = fileCodeOf(errno);
    if (handle >= 0) close(handle);
    return std::nullopt;
  }
  result = FileCode::Other;
  std::optional<std::string> bytes;
  if (!S_ISDIR(information.st_mode) && information.st_size <= maximumFileSize) {
    bytes.emplace();
    // One byte more than there should be, so that the end is found without another round.
    size_t room = size_t(information.st_size) + 1, length = 0;
    while (true) {
      // For a file of 100 bytes the buffer gets 101. The first read gives 100, the second finds
      // room for one more byte and gives 0, which is the end.
      if (bytes->size() < length + room) bytes->resize(length + room);
      int64_t count = readHandle(handle, bytes->data() + length, bytes->size() - length);
      if (count == 0) break;
      if (count > 0) length += size_t(count);
      if (count < 0 || length > size_t(maximumFileSize)) {
        bytes.reset();
        break;
      }
      // A full buffer means that the file is longer than reported, as with pipes or files in /proc
      // that report 0. Then it grows by at least 4096 bytes, or doubles.
      room = length < bytes->size() ? 1 : std::max<size_t>(length, 1 << 12);
    }
    if (bytes) {
      bytes->resize(length);
      result = FileCode::Ok;
    }
  }
  close(handle);
  return bytes;
}

// Maps the file instead of copying it. On failure `bytes_` stays empty, so the destructor has
// nothing to unmap.
FileView::FileView(const std::string& path, FileCode* code) {
  FileCode ignored;
  FileCode& result = code != nullptr ? *code : ignored;
  result = FileCode::InvalidName;
  if (!isPathText(path)) return;
  int handle = openRetrying(path, O_RDONLY);
  struct stat information {};
  if (handle < 0 || fstat(handle, &information) != 0) {
    result = fileCodeOf(errno);
  } else if (!S_ISREG(information.st_mode)) {
    result = FileCode::Other;
  } else {
    result = FileCode::Ok;
    auto size = size_t(information.st_size);
    // `mmap` rejects a length of 0, so an empty file gives an empty view and still counts as `Ok`.
    void* start = size == 0 ? nullptr : mmap(nullptr, size, PROT_READ, MAP_PRIVATE, handle, 0);
    if (start == MAP_FAILED) {
      result = FileCode::Other;
    } else {
      bytes_ = {static_cast<const uint8_t*>(start), size};
    }
  }
  // The mapping stays valid after the handle is closed.
  if (handle >= 0) close(handle);
}

FileView::~FileView() {
  if (!bytes_.empty()) munmap(const_cast<uint8_t*>(bytes_.data()), bytes_.size());
}

// Writes a temporary file and renames it over the target, so a reader sees either the old content
// or the new, never a part.
FileCode writeWholeFile(const std::string& path, std::string_view bytes, WriteMode mode) {
  if (!isPathText(path)) return FileCode::InvalidName;
  struct stat old {};
  bool exists = stat(path.c_str(), &old) == 0;
  if (exists && S_ISDIR(old.st_mode)) return FileCode::AccessDenied;
  if (exists && !S_ISREG(old.st_mode)) return writeInPlace(path, bytes);
  // A rename needs rights to the directory only, so a write-protected file would be replaced
  // without this test.
  if (exists && access(path.c_str(), W_OK) != 0) return fileCodeOf(errno);

  // The links are followed first, as the rename would otherwise replace the link and not its file.
  // The temporary file lies in the same directory because a rename cannot cross file systems.
  std::string target = followLinks(path);
  std::string name = randomName(".tmp");
  if (name.empty()) return FileCode::Other;
  std::string temporary = directoryOf(target) + name;
  int handle = openRetrying(temporary, O_WRONLY | O_CREAT | O_EXCL, creationMode(mode));
  if (handle < 0) return fileCodeOf(errno);
  if (exists && mode != WriteMode::Secret) {
    struct stat created {};
    fstat(handle, &created);
    // Takes the execute bits that the umask left. With umask 022 the new file has 0755, which
    // gives 0111; an old mode of 0644 then becomes 0755.
    mode_t executeBits = mode == WriteMode::Executable ? created.st_mode & 0111 : 0;
    if (created.st_uid != old.st_uid || created.st_gid != old.st_gid) {
      // If the old owner and group cannot be kept, write access for group and others is dropped,
      // since it would go to a different group: 0664 becomes 0644.
      if (fchown(handle, old.st_uid, old.st_gid) != 0) old.st_mode &= ~mode_t(022);
    }
    fchmod(handle, (old.st_mode & 0777) | executeBits);
  }
  FileCode code = fillNewFile(handle, temporary, bytes);
  if (code != FileCode::Ok) return code;
  code = codeOfCall(rename(temporary.c_str(), target.c_str()));
  if (code != FileCode::Ok) unlink(temporary.c_str());
  return code;
}

FileCode createNewFile(const std::string& path, std::string_view bytes, WriteMode mode) {
  if (!isPathText(path)) return FileCode::InvalidName;
  // O_EXCL makes the test and the creation one step. An existing name gives `AlreadyExists`, even
  // if it is a link that leads nowhere.
  int handle = openRetrying(path, O_WRONLY | O_CREAT | O_EXCL, creationMode(mode));
  if (handle < 0) return fileCodeOf(errno);
  return fillNewFile(handle, path, bytes);
}

// Names and directories

FileCode informationOf(const std::string& path, FileInformation& result) {
  // Reset before anything can fail: `createDirectories` ignores the returned code and looks only
  // at `kind`.
  result = {};
  if (!isPathText(path)) return FileCode::InvalidName;
  struct stat information {};
  if (stat(path.c_str(), &information) != 0) return fileCodeOf(errno);
  bool isDirectory = S_ISDIR(information.st_mode);
  int64_t millis =
      int64_t(information.st_mtim.tv_sec) * 1000 + information.st_mtim.tv_nsec / 1'000'000;
  result.kind = isDirectory ? PathKind::Directory : PathKind::File;
  result.size = isDirectory ? 0 : information.st_size;
  result.modifiedMillis = std::max<int64_t>(millis, 0);
  result.identity = {information.st_dev, information.st_ino};
  return FileCode::Ok;
}

bool isRegularFile(const std::string& path) {
  struct stat information {};
  return isPathText(path) && stat(path.c_str(), &information) == 0 && S_ISREG(information.st_mode);
}

// Sets the modification time to now if the file can be kept as it is. False tells the caller that
// it is missing, not regular, not writable or lacks the execute bit asked for.
bool renewFile(const std::string& path, WriteMode mode) {
  struct stat information {};
  if (!isPathText(path) || stat(path.c_str(), &information) != 0) return false;
  bool hasMode = mode != WriteMode::Executable || (information.st_mode & S_IXUSR) != 0;
  return hasMode && S_ISREG(information.st_mode) && access(path.c_str(), W_OK) == 0 &&
         utimensat(AT_FDCWD, path.c_str(), nullptr, 0) == 0;
}

FileCode createDirectory(const std::string& path) {
  if (!isPathText(path)) return FileCode::InvalidName;
  return codeOfCall(mkdir(path.c_str(), 0777));
}

FileCode createDirectories(const std::string& path, bool secret) {
  if (!isPathText(path)) return FileCode::InvalidName;
  // Goes from the top down: "a/b/c" tries "a", "a/b" and "a/b/c". The search starts at 1 so that
  // the slash of an absolute path is not taken as an empty part.
  for (size_t end = path.find('/', 1);; end = path.find('/', end + 1)) {
    std::string part = path.substr(0, end);
    if (mkdir(part.c_str(), secret ? 0700 : 0777) != 0) {
      // Creating comes first and the look at what is there second, so a directory that another
      // process makes meanwhile is no error. errno is saved because `informationOf` changes it.
      int error = errno;
      FileInformation information;
      informationOf(part, information);
      if (information.kind == PathKind::File) return FileCode::AlreadyExists;
      if (information.kind == PathKind::Missing) return fileCodeOf(error);
    }
    if (end == std::string::npos) return FileCode::Ok;
  }
}

std::optional<Words> listDirectory(const std::string& path, FileCode* code) {
  FileCode ignored;
  FileCode& result = code != nullptr ? *code : ignored;
  result = FileCode::InvalidName;
  if (!isPathText(path)) return std::nullopt;
  DIR* directory = opendir(path.c_str());
  if (directory == nullptr) {
    result = fileCodeOf(errno);
    return std::nullopt;
  }
  Words names;
  // `readdir` gives null both at the end and on an error; only errno tells them apart. It is
  // cleared before each call, as `fstatat` may have set it.
  errno = 0;
  while (const dirent* entry = readdir(directory)) {
    std::string name = entry->d_name;
    if (name != "." && name != "..") {
      bool isDirectory = entry->d_type == DT_DIR;
      // Some file systems do not report the type, and a link must be followed to learn it. A link
      // to a directory therefore gets a "/" as well.
      if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
        struct stat information {};
        isDirectory = fstatat(dirfd(directory), entry->d_name, &information, 0) == 0 &&
                      S_ISDIR(information.st_mode);
      }
      names.push_back(isDirectory ? name + "/" : name);
    }
    errno = 0;
  }
  result = fileCodeOf(errno);
  closedir(directory);
  if (result != FileCode::Ok) return std::nullopt;
  // Sorted by bytes with the slash included, so "a.txt" comes before "a/". The order does not
  // depend on the file system.
  std::sort(names.begin(), names.end());
  return names;
}

namespace {

/// What is in a directory, as "/name". With a "/" behind it, a link would lead out of the tree.
Words entriesOf(const std::string& path, FileCode& code) {
  Words names = listDirectory(path, &code).value_or(Words());
  for (std::string& name : names) {
    if (name.ends_with('/')) name.pop_back();
    name.insert(0, "/");
  }
  return names;
}

/// A directory is copied with all that is in it, a link as a link. The same people may use the
/// copy, and it was written when the original was. Whoever copies a directory can always change it.
FileCode copyTree(const std::string& from, const std::string& to) {
  struct stat information {};
  if (lstat(from.c_str(), &information) != 0) return fileCodeOf(errno);
  // Stays `Other` for what is no directory, file or link, such as a socket or a device, so the
  // copy fails instead of leaving it out.
  FileCode code = FileCode::Other;
  mode_t rights = information.st_mode & 0777;
  if (S_ISDIR(information.st_mode)) {
    rights |= S_IRWXU;
    // Only the owner has rights while the copy is filled; the final ones are set below.
    if (mkdir(to.c_str(), S_IRWXU) != 0) return fileCodeOf(errno);
    for (const std::string& name : entriesOf(from, code)) {
      if (code == FileCode::Ok) code = copyTree(from + name, to + name);
    }
  } else if (S_ISREG(information.st_mode)) {
    FileView file(from, &code);
    std::string_view bytes(reinterpret_cast<const char*>(file.bytes().data()), file.bytes().size());
    if (code == FileCode::Ok) code = createNewFile(to, bytes, WriteMode::Secret);
  } else if (S_ISLNK(information.st_mode)) {
    char target[PATH_MAX] = {};
    bool isRead = readlink(from.c_str(), target, sizeof target - 1) > 0;
    code = codeOfCall(isRead ? symlink(target, to.c_str()) : -1);
  }
  if (code != FileCode::Ok) return code;
  if (!S_ISLNK(information.st_mode)) chmod(to.c_str(), rights);
  // Comes last, because creating entries in a directory changes its modification time.
  timespec times[2] = {information.st_atim, information.st_mtim};
  utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW);
  return code;
}

/// The system knows no path of more than 4095 bytes, so what lies deep is first moved to the top.
FileCode deletePart(const std::string& path, const std::string& top) {
  // `lstat` does not follow links, so a link is deleted itself and its target is left alone.
  struct stat information {};
  if (lstat(path.c_str(), &information) != 0) return fileCodeOf(errno);
  if (!S_ISDIR(information.st_mode)) return deleteFile(path);
  FileCode result = FileCode::Ok;
  for (const std::string& name : entriesOf(path, result)) {
    std::string entry = path + name;
    if (entry.size() > 3000) {
      std::string near = top + "/" + randomName(".tmp");
      // The moved entry is deleted right after this, so `top` is empty again when its own turn
      // comes.
      if (rename(entry.c_str(), near.c_str()) == 0) entry = near;
    }
    FileCode code = deletePart(entry, top);
    // A failure does not stop the work on the other entries, but it keeps the directory and is
    // returned. An entry that has already vanished is no failure.
    if (code != FileCode::Ok && code != FileCode::NotFound) result = code;
  }
  return result == FileCode::Ok ? removeEmptyDirectory(path) : result;
}

}  // namespace

FileCode movePath(const std::string& from, const std::string& to, bool replace) {
  if (!isPathText(from) || !isPathText(to)) return FileCode::InvalidName;
  // The form without replacing leaves the test for an existing target to the system, in the same
  // step as the move.
  int result = replace ? rename(from.c_str(), to.c_str())
                       : renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE);
  // Uses `lstat`, so that a link that leads nowhere counts as existing too.
  auto exists = [](const std::string& path) {
    struct stat information {};
    return lstat(path.c_str(), &information) == 0;
  };
  if (result != 0 && !replace && (errno == EINVAL || errno == ENOSYS)) {
    // The file system cannot do it in one step.
    if (exists(to)) return FileCode::AlreadyExists;
    result = rename(from.c_str(), to.c_str());
  }
  if (result == 0) return FileCode::Ok;
  if (errno != EXDEV) return fileCodeOf(errno);

  // Another volume: copy beside the target, put the copy in its place, then delete the original.
  if (!replace && exists(from) && exists(to)) return FileCode::AlreadyExists;
  std::string name = randomName(".tmp");
  if (name.empty()) return FileCode::Other;
  std::string copy = directoryOf(to) + name;
  FileCode code = copyTree(from, copy);
  // The copy is on the volume of the target, so this call can use a plain rename. The original is
  // deleted only when the copy has its final name.
  if (code == FileCode::Ok) code = movePath(copy, to, replace);
  if (code != FileCode::Ok) {
    deleteTree(copy);
    return code;
  }
  return deleteTree(from);
}

FileCode deleteFile(const std::string& path) {
  if (!isPathText(path)) return FileCode::InvalidName;
  return codeOfCall(unlink(path.c_str()));
}

FileCode removeEmptyDirectory(const std::string& path) {
  if (!isPathText(path)) return FileCode::InvalidName;
  return codeOfCall(rmdir(path.c_str()));
}

FileCode deleteTree(const std::string& path) {
  return isPathText(path) ? deletePart(path, path) : FileCode::InvalidName;
}

// Open files

int openFile(const std::string& path, bool write, bool append) {
  if (!isPathText(path)) return -int(FileCode::InvalidName);
  int flags = write ? O_WRONLY | O_CREAT | (append ? O_APPEND : O_TRUNC) : O_RDONLY;
  int handle = openRetrying(path, flags, 0666);
  if (handle < 0) return -int(fileCodeOf(errno));
  struct stat information {};
  // The system lets a directory be opened for reading; only the later reads would fail.
  if (fstat(handle, &information) == 0 && S_ISDIR(information.st_mode)) {
    close(handle);
    return -int(FileCode::Other);
  }
  return handle;
}

bool closeFile(int handle) { return close(handle) == 0; }

int64_t fileSize(int handle) {
  struct stat information {};
  return fstat(handle, &information) == 0 ? information.st_size : -1;
}

// May give fewer bytes than asked for; 0 is the end of the input. Handles that do not block are
// waited for, so callers see the same behaviour for both kinds.
int64_t readHandle(int handle, void* to, size_t length) {
  while (true) {
    ssize_t count = read(handle, to, std::min<size_t>(length, 1 << 30));
    if (count >= 0) return count;
    if (errno == EAGAIN && waitFor(handle, POLLIN)) continue;
    // When `waitFor` fails, errno is no longer EAGAIN but the error of `poll`, and this line
    // returns it.
    if (errno != EINTR) return -1;
  }
}

// Moves the read position back, so that a program started later reads these bytes. This fails for
// input that has no position, such as a pipe.
bool unreadInput(int64_t size) { return lseek(STDIN_FILENO, -size, SEEK_CUR) >= 0; }

// Writes everything or gives false with the reason in errno; part of the bytes may have been
// written by then.
bool writeHandle(int handle, const void* from, size_t length) {
  const char* bytes = static_cast<const char*>(from);
  while (length > 0) {
    ssize_t count = write(handle, bytes, std::min<size_t>(length, 1 << 30));
    if (count > 0) {
      bytes += count;
      length -= size_t(count);
    } else if (count == 0) {
      // A write of 0 bytes makes no progress and sets no error; without this the loop could run
      // forever.
      errno = ENOSPC;
      return false;
    } else if (errno == EAGAIN) {
      if (!waitFor(handle, POLLOUT)) return false;
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

// A closed pipe gives an error here even after `endOnBrokenPipe`, because SIGPIPE is blocked in
// this thread during the write.
FileCode writeFile(int handle, const void* from, size_t length) {
  sigset_t brokenPipe, before;
  sigemptyset(&brokenPipe);
  sigaddset(&brokenPipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &brokenPipe, &before);
  int error = writeHandle(handle, from, length) ? 0 : errno;
  // The failed write may leave a SIGPIPE pending, which would strike when the mask is restored. It
  // is taken away without waiting, unless the caller had blocked the signal and one may have been
  // pending before.
  if (error == EPIPE && sigismember(&before, SIGPIPE) == 0) {
    timespec none{};
    sigtimedwait(&brokenPipe, nullptr, &none);
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return fileCodeOf(error);
}

// Clocks, random bytes

int64_t monotonicMicros() {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  return int64_t(now.tv_sec) * 1'000'000 + now.tv_nsec / 1000;
}

double wallClockSeconds() {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  return double(now.tv_sec) + double(now.tv_nsec) / 1e9;
}

void sleepMicros(int64_t micros) {
  if (micros <= 0) return;
  // 1500000 becomes 1 second and 500000000 nanoseconds. After a signal `nanosleep` leaves the rest
  // in `left`, so the total is kept.
  timespec left{time_t(micros / 1'000'000), long(micros % 1'000'000) * 1000};
  while (nanosleep(&left, &left) != 0 && errno == EINTR) {
  }
}

bool randomBytes(void* to, size_t length) {
  char* bytes = static_cast<char*>(to);
  while (length > 0) {
    // May give fewer bytes than asked for or be interrupted by a signal, hence the loop.
    ssize_t count = getrandom(bytes, length, 0);
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) {
      bytes += count;
      length -= size_t(count);
    }
  }
  return true;
}

// Sockets

int newTcpSocket() {
  int made = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  return made >= 0 ? made : int(socketFailure(errno));
}

int listenTcp(uint32_t address, uint16_t port) {
  int listener = newTcpSocket();
  if (listener < 0) return -1;
  int on = 1;
  sockaddr_in local = socketAddress(address, port);
  // SO_REUSEADDR lets a restarted server bind while old connections on the port are still in
  // TIME_WAIT.
  if (setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
      bind(listener, reinterpret_cast<sockaddr*>(&local), sizeof local) == 0 &&
      listen(listener, 128) == 0) {
    return listener;
  }
  close(listener);
  return -1;
}

// The socket does not block, so `wouldBlock` is the usual answer. The caller then waits until it
// is ready for writing and asks `connectionState` how it ended.
int64_t connectTcp(int socket, uint32_t address, uint16_t port) {
  sockaddr_in remote = socketAddress(address, port);
  bool isDone = connect(socket, reinterpret_cast<sockaddr*>(&remote), sizeof remote) == 0;
  return isDone ? 0 : socketFailure(errno);
}

int64_t connectionState(int socket) {
  int error = 0;
  socklen_t size = sizeof error;
  sockaddr_in remote{};
  socklen_t remoteSize = sizeof remote;
  if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0) return failed;
  if (error != 0) return socketFailure(error);
  // No error does not yet mean connected: a socket that is still connecting has none either, but
  // it has no peer. Call this only once the socket is ready.
  return getpeername(socket, reinterpret_cast<sockaddr*>(&remote), &remoteSize) == 0 ? 0 : failed;
}

int64_t acceptTcp(int socket) {
  int connection = accept4(socket, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
  if (connection >= 0) return connection;
  // The other side gave up before we accepted. The listener is still good, so this is no failure.
  return errno == ECONNABORTED ? wouldBlock : socketFailure(errno);
}

// A result of 0 means that the other side has finished sending, if `length` was not 0.
int64_t receiveBytes(int socket, void* to, size_t length) {
  ssize_t count = recv(socket, to, length, 0);
  if (count >= 0) return count;
  return wouldWait(errno) ? wouldBlock : failed;
}

int64_t sendBytes(int socket, const void* from, size_t length) {
  // MSG_NOSIGNAL turns a closed connection into an error whatever SIGPIPE is set to. Fewer bytes
  // than asked for may be taken, and the caller sends the rest.
  ssize_t count = send(socket, from, length, MSG_NOSIGNAL);
  if (count >= 0) return count;
  return wouldWait(errno) ? wouldBlock : failed;
}

void finishSending(int socket) { shutdown(socket, SHUT_WR); }

void closeSocket(int socket) { close(socket); }

int waitForSockets(std::vector<SocketWait>& list, int timeoutMillis) {
  std::vector<pollfd> waits;
  waits.reserve(list.size());
  for (const SocketWait& wait : list) {
    waits.push_back({wait.socket, short(wait.forWriting ? POLLOUT : POLLIN), 0});
  }
  int count = poll(waits.data(), waits.size(), timeoutMillis);
  // A signal looks like a timeout with nothing ready, so callers need no case of their own for it.
  if (count < 0 && errno == EINTR) count = 0;
  // Errors and hang-ups count as ready too, although they were not asked for: the next call on the
  // socket then reports them.
  for (size_t i = 0; i < list.size(); i++) list[i].ready = count > 0 && waits[i].revents != 0;
  return count;
}

}  // namespace rung::platform
