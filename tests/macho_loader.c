// macho_loader PROGRAM [ARGUMENTS]: runs a macOS program for this processor on Linux
//
// It maps the segments to where the file wants them, fills in the imports, and jumps to the entry.
// Functions of the system library come from the C library under the same name, or from the table
// below when their constants, records or names differ. MACHO_START holds the words that start this
// loader, for programs that start others; without it the loader starts itself.
#define _GNU_SOURCE
#include <dirent.h>
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

// The program's view of its arguments: `main` leaves out the loader's own name, so the count is
// one less and the path of the program comes first.
static int argument_count;
static char** arguments;
static char program_path[4096];

// Declared early because `find_in_library` calls it, while its definition needs the table that
// holds `find_in_library`.
static void* find_function(const char* name, bool may_miss);

// Does not return, so callers go on without a check of their own. 127 is also what a shell gives
// for a command that it cannot find.
static void stop(const char* problem, const char* name) {
  fprintf(stderr, "macho_loader: %s %s\n", problem, name);
  exit(127);
}

// The process.

static int* argument_count_place(void) { return &argument_count; }
static char*** arguments_place(void) { return &arguments; }
static char*** environment_place(void) { return &environ; }

// The size is read as the room in the buffer and then overwritten with the room needed, the final
// zero included. For `/a/b` that is 5; with less room the buffer stays untouched and the result is
// -1.
static int executable_path(char* buffer, uint32_t* size) {
  uint32_t needed = strlen(program_path) + 1;
  bool fits = needed <= *size;
  if (fits) memcpy(buffer, program_path, needed);
  *size = needed;
  return fits ? 0 : -1;
}

// Pairs of the Linux number and the macOS number. 11 and 35 change places, so a number must be
// looked up once and not converted again. Numbers that are missing from the list pass unchanged.
static int macos_error(int error) {
  static const uint8_t numbers[][2] = {{11, 35},  {35, 11},  {36, 63},  {38, 78},  {39, 66},
                                       {40, 62},  {84, 92},  {88, 38},  {95, 45},  {98, 48},
                                       {99, 49},  {101, 51}, {103, 53}, {104, 54}, {106, 56},
                                       {107, 57}, {110, 60}, {111, 61}, {113, 65}, {114, 37},
                                       {115, 36}};
  for (size_t i = 0; i < sizeof numbers / sizeof *numbers; i++) {
    if (numbers[i][0] == error) return numbers[i][1];
  }
  return error;
}
// The program reads errno through this pointer. Each thread has its own copy, which is renewed
// from the errno of the C library at every call.
static int* error_place(void) {
  static __thread int error;
  error = macos_error(errno);
  return &error;
}

// Attributes and actions are pointers on macOS. The programs here only ask that a child gets no
// handles but the first three.
struct spawn_settings {
  // Filled from the flags 0x4000 and 8 in `set_spawn_flags` and read by `spawn`. `signals` counts
  // only when `sets_signals` is true.
  bool closes_others, sets_signals;
  uint32_t signals;
};

// Sets of signals have a bit for each; those that programs here hold have the same numbers.
static sigset_t linux_signals(uint32_t signals) {
  sigset_t result;
  sigemptyset(&result);
  // Bit 0 stands for signal 1, so signal 15 is bit 14, or 0x4000. 31 rounds cover the signals 1 to
  // 31.
  for (int i = 0; i < 31; i++) {
    if (signals >> i & 1) sigaddset(&result, i + 1);
  }
  return result;
}
static uint32_t macos_signals(const sigset_t* signals) {
  uint32_t result = 0;
  for (int i = 0; i < 31; i++) {
    if (sigismember(signals, i + 1) == 1) result |= 1u << i;
  }
  return result;
}
// A change of 1 adds to the mask and other values replace it. The old mask goes back to the
// program in its own form, one bit for a signal.
static int signal_mask(int change, const uint32_t* signals, uint32_t* before) {
  sigset_t given = linux_signals(*signals), old;
  int result = pthread_sigmask(change == 1 ? SIG_BLOCK : SIG_SETMASK, &given, &old);
  *before = macos_signals(&old);
  return result;
}
static int waiting_signals(uint32_t* signals) {
  sigset_t found;
  int result = sigpending(&found);
  *signals = macos_signals(&found);
  return result;
}
static int take_signal(const uint32_t* signals, int* number) {
  sigset_t given = linux_signals(*signals);
  return sigwait(&given, number);
}

// Programs here only ask whether the end of others is ignored, and change that.
struct signal_action {
  void (*handler)(int);
  uint32_t held;
  int flags;
};
// Signal 20 of macOS is the end of a child, which has another number on Linux. Without an action
// this just asks. Of the old action only the handler is passed back; the held signals and flags
// read as zero.
static int change_action(int number, const struct signal_action* action,
                         struct signal_action* before) {
  struct sigaction given = {0}, old;
  if (action) given.sa_handler = action->handler;
  int result = sigaction(number == 20 ? SIGCHLD : number, action ? &given : NULL, &old);
  if (before) *before = (struct signal_action){.handler = old.sa_handler};
  return result;
}

// Serves attributes and file actions alike, since both are a single pointer in the program. The
// zeroed record means that no flag is set yet; `free_settings` gives it back.
static int new_settings(struct spawn_settings** place) {
  *place = calloc(1, sizeof **place);
  return 0;
}
static int free_settings(struct spawn_settings** place) {
  free(*place);
  return 0;
}
static int set_spawn_flags(struct spawn_settings** place, short flags) {
  (*place)->closes_others = (flags & 0x4000) != 0;
  (*place)->sets_signals = (flags & 8) != 0;
  return 0;
}
static int set_spawn_signals(struct spawn_settings** place, const uint32_t* signals) {
  (*place)->signals = *signals;
  return 0;
}
// `spawn` does not look at the actions, so a handle beyond the first three has to be refused here
// instead of being lost without a word.
static int inherit_handle(struct spawn_settings** place, int handle) {
  (void)place;
  return handle <= 2 ? 0 : EINVAL;
}

// A file that cannot be opened or has fewer than four bytes counts as something else, and `spawn`
// then starts it directly.
static bool is_macho_file(const char* path) {
  uint32_t magic = 0;
  int file = open(path, O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  if (read(file, &magic, 4) != 4) magic = 0;
  close(file);
  return magic == 0xfeedfacf;
}

/// 0, or why the program cannot start. An emulator of other processors does not pass that on.
static int find_program(const char* name) {
  struct stat found;
  if (strchr(name, '/')) {
    if (stat(name, &found)) return errno;
    return S_ISREG(found.st_mode) && access(name, X_OK) == 0 ? 0 : EACCES;
  }
  char folders[4096], path[8192];
  const char* given = getenv("PATH");
  snprintf(folders, sizeof folders, "%s", given ? given : "/usr/bin:/bin");
  // The path made here contains a slash, so the inner call takes the first branch and leaves the
  // state of `strtok` alone. An empty name ends the loop at once and gives ENOENT. The folders are
  // a copy because `strtok` writes into its text.
  for (char* folder = strtok(folders, ":"); folder && *name; folder = strtok(NULL, ":")) {
    snprintf(path, sizeof path, "%s/%s", folder, name);
    if (find_program(path) == 0) return 0;
  }
  return ENOENT;
}

static int spawn(pid_t* process, const char* path, void* actions, struct spawn_settings** settings,
                 char* const* words, char* const* environment) {
  (void)actions;
  // Looked up beforehand so that a missing program is reported by the result of this call, even
  // where the start itself would seem to succeed.
  int result = find_program(path);
  if (result != 0) return result;
  posix_spawn_file_actions_t closing;
  posix_spawn_file_actions_init(&closing);
  if (settings && (*settings)->closes_others) {
    posix_spawn_file_actions_addclosefrom_np(&closing, 3);
  }
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  if (settings && (*settings)->sets_signals) {
    sigset_t signals = linux_signals((*settings)->signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    // The mask in the attributes has no effect without this flag.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
  }
  if (is_macho_file(path)) {
    char *command[1024], start[4096];
    size_t count = 0;
    const char* loader = getenv("MACHO_START");
    // The words in `command` point into this copy, so it has to last until the start below.
    // /proc/self/exe is the loader that is running now.
    snprintf(start, sizeof start, "%s", loader ? loader : "/proc/self/exe");
    for (char *rest, *word = strtok_r(start, " ", &rest); word; word = strtok_r(NULL, " ", &rest)) {
      command[count++] = word;
    }
    command[count++] = (char*)path;
    // The first word is left out, as the loader gives the program its path in that place. With `a
    // b` in MACHO_START, the path `/p` and the words `p x`, the command becomes `a b /p x`. The
    // limit of 1023 keeps a place for the final NULL.
    for (size_t i = 1; words[i] && count < 1023; i++) command[count++] = words[i];
    command[count] = NULL;
    result = posix_spawnp(process, command[0], &closing, &attributes, command, environment);
  } else {
    result = posix_spawnp(process, path, &closing, &attributes, words, environment);
  }
  posix_spawn_file_actions_destroy(&closing);
  posix_spawnattr_destroy(&attributes);
  return result;
}

// Memory, clocks, threads.

static void* map_memory(void* address, size_t size, int protection, int flags, int file,
                        off_t offset) {
  // Private, shared and fixed mappings have the same low bits on both systems, but the bit for
  // anonymous memory differs. 0x1002 becomes MAP_PRIVATE with MAP_ANONYMOUS.
  int anonymous = flags & 0x1000 ? MAP_ANONYMOUS : 0;
  return mmap(address, size, protection, (flags & 0x1f) | anonymous, file, offset);
}

static int clock_time(int clock, struct timespec* time) {
  // 6 is the monotonic clock on macOS and a different clock on Linux. Clock 0 is the time of day
  // on both.
  return clock_gettime(clock == 6 ? CLOCK_MONOTONIC : clock, time);
}

static long system_number(int name) {
  // Other names become -1, which `sysconf` refuses with -1 and EINVAL.
  return sysconf(name == 58 ? _SC_NPROCESSORS_ONLN : name == 29 ? _SC_PAGESIZE : -1);
}

// macOS names a stack by its high end, Linux by its lowest address. A start of 0x10000 and a size
// of 0x2000 give the end 0x12000.
static size_t stack_of(pthread_t thread, char** end) {
  pthread_attr_t attributes;
  void* start;
  size_t size;
  pthread_getattr_np(thread, &attributes);
  pthread_attr_getstack(&attributes, &start, &size);
  pthread_attr_destroy(&attributes);
  *end = (char*)start + size;
  return size;
}
static char* stack_end(pthread_t thread) {
  char* end;
  stack_of(thread, &end);
  return end;
}
static size_t stack_size(pthread_t thread) {
  char* end;
  return stack_of(thread, &end);
}

// A key has 64 bits on macOS and 32 here. Going through a local key fills the upper half of the
// program's variable with zeros too.
static int new_key(uint64_t* place, void (*end)(void*)) {
  pthread_key_t key;
  int result = pthread_key_create(&key, end);
  *place = key;
  return result;
}

// The program gives a span, but `pthread_cond_timedwait` wants a point in time, by default on the
// realtime clock. 0.7 s past the second plus a span of 0.6 s makes 1300000000 ns, which turns into
// one more second and 300000000 ns. 60 is the macOS number for a timeout; other outcomes give 0.
static int wait_for(pthread_cond_t* signal, pthread_mutex_t* lock, const struct timespec* time) {
  struct timespec end;
  clock_gettime(CLOCK_REALTIME, &end);
  end.tv_sec += time->tv_sec;
  end.tv_nsec += time->tv_nsec;
  if (end.tv_nsec >= 1000000000) {
    end.tv_sec++;
    end.tv_nsec -= 1000000000;
  }
  return pthread_cond_timedwait(signal, lock, &end) == ETIMEDOUT ? 60 : 0;
}

// Files.

static int open_file(const char* path, int flags) {
  int append = flags & 8 ? O_APPEND : 0;
  int closed = flags & 0x1000000 ? O_CLOEXEC : 0;
  if (flags & 0x200) stop("open cannot create", path);  // that takes a variable argument
  return open(path, (flags & 3) | append | closed);
}

// The program reads these fields at fixed offsets, so their order and widths must stay. `size`
// stands at 96, behind 32 bytes of numbers and four times of 16 bytes each.
struct macos_status {
  int32_t device;
  uint16_t mode, links;
  uint64_t number;
  uint32_t user, group;
  int32_t special_device, padding;
  struct timespec accessed, modified, changed, created;
  int64_t size, blocks;
  int32_t block_size;
  uint32_t flags, generation;
  int32_t spare;
  int64_t spares[2];
};
_Static_assert(sizeof(struct macos_status) == 144, "size of a status");

// Takes the result of the call that filled `from` and hands it on; `to` is written only after
// success. Linux has no time of creation in this record, so the time of the last change fills both
// fields.
static int give_status(int result, const struct stat* from, struct macos_status* to) {
  if (result == 0) {
    *to = (struct macos_status){.device = from->st_dev,
                                .mode = from->st_mode,
                                .links = from->st_nlink,
                                .number = from->st_ino,
                                .user = from->st_uid,
                                .group = from->st_gid,
                                .special_device = from->st_rdev,
                                .accessed = from->st_atim,
                                .modified = from->st_mtim,
                                .changed = from->st_ctim,
                                .created = from->st_ctim,
                                .size = from->st_size,
                                .blocks = from->st_blocks,
                                .block_size = from->st_blksize};
  }
  return result;
}
static int status(const char* path, struct macos_status* result) {
  struct stat found;
  return give_status(stat(path, &found), &found, result);
}
static int link_status(const char* path, struct macos_status* result) {
  struct stat found;
  return give_status(lstat(path, &found), &found, result);
}
static int file_status(int file, struct macos_status* result) {
  struct stat found;
  return give_status(fstat(file, &found), &found, result);
}

// The layout that the program expects, with the name at offset 21. Names on Linux have at most 255
// bytes in an entry, so they fit.
struct macos_entry {
  uint64_t number, position;
  uint16_t size, name_size;
  uint8_t type;
  char name[1024];
};

// The entry belongs to the thread and is overwritten by its next call, whichever directory that
// reads. The kinds of entries have the same numbers on both systems.
static struct macos_entry* next_entry(DIR* directory) {
  static __thread struct macos_entry entry;
  struct dirent* found = readdir(directory);
  if (!found) return NULL;
  entry = (struct macos_entry){.number = found->d_ino,
                               .size = sizeof entry,
                               .name_size = strlen(found->d_name),
                               .type = found->d_type};
  strcpy(entry.name, found->d_name);
  return &entry;
}

static int rename_with(const char* path, const char* target, unsigned flags) {
  // 4 asks that an existing target stays, which is 1 on Linux; 2 swaps the two files and is 2
  // there as well. If both bits are set, 4 wins.
  return renameat2(AT_FDCWD, path, AT_FDCWD, target, flags & 4 ? 1 : flags & 2 ? 2 : 0);
}

// Sockets. Addresses have a byte for their length and one for the family.

struct macos_address {
  uint8_t size, family, data[14];
};
struct linux_address {
  uint16_t family;
  uint8_t data[14];
};

// The two bytes for length and family become one number of 16 bits, so the data starts at offset 2
// in both forms and the size of 16 can be passed on as it is. Longer addresses, such as those of
// IPv6, stop the loader.
static struct linux_address linux_address(const struct macos_address* address) {
  struct linux_address result = {address->family, {0}};
  if (address->size != sizeof result) stop("wrong size in", "a socket address");
  memcpy(result.data, address->data, sizeof result.data);
  return result;
}
static int bind_socket(int socket, const struct macos_address* address, unsigned size) {
  struct linux_address given = linux_address(address);
  return bind(socket, (void*)&given, size);
}
static int connect_socket(int socket, const struct macos_address* address, unsigned size) {
  struct linux_address given = linux_address(address);
  return connect(socket, (void*)&given, size);
}

static int set_option(int socket, int level, int name, const void* value, unsigned size) {
  if (level != 0xffff) return errno = ENOPROTOOPT, -1;
  if (name == 0x1022) return 0;  // no signal when the other side has gone: `send_bytes` sees to it
  // The level 0xffff means the socket itself on macOS, hence SOL_SOCKET below. An unknown name
  // becomes -1, which `setsockopt` rejects.
  int option = name == 4 ? SO_REUSEADDR : name == 8 ? SO_KEEPALIVE : -1;
  return setsockopt(socket, SOL_SOCKET, option, value, size);
}
static int get_option(int socket, int level, int name, void* value, unsigned* size) {
  if (level != 0xffff || name != 0x1007) return errno = ENOPROTOOPT, -1;
  int result = getsockopt(socket, SOL_SOCKET, SO_ERROR, value, size);
  // The value is itself an error number: a refused connection is 111 on Linux and has to reach the
  // program as 61.
  if (result == 0) *(int*)value = macos_error(*(int*)value);
  return result;
}

// Variable arguments stand on the stack on Arm, behind whatever the registers hold.
#ifdef __aarch64__
#define REGISTERS_LEFT long c, long d, long e, long f, long g, long h,
#else
#define REGISTERS_LEFT
#endif

// The numbers by which the program calls `fcntl`; the first four run from 1 to 4.
enum { GetHandleFlags = 1, SetHandleFlags, GetFlags, SetFlags, SetNoSignal = 73 };

// Indexed by handle. `control` sets an entry and `write_bytes` reads it, both after checking that
// the handle is below 1024.
static bool has_no_signal[1024];  // when a pipe is broken

// Holds SIGPIPE back during the write and removes it if it is waiting, before the old mask
// returns. In the other order the signal would arrive when the mask is lifted. For other handles
// the set is empty, so nothing is held or taken. errno is saved because `sigtimedwait` changes it
// when no signal waits.
static ssize_t write_bytes(int file, const void* bytes, size_t size) {
  sigset_t signals, before;
  sigemptyset(&signals);
  if (file >= 0 && file < 1024 && has_no_signal[file]) sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, &before);
  ssize_t result = write(file, bytes, size);
  int error = errno;
  sigtimedwait(&signals, NULL, &(struct timespec){0});
  pthread_sigmask(SIG_SETMASK, &before, NULL);
  errno = error;
  return result;
}

// On Arm the handle and the command take two of the eight registers and the unused parameters `c`
// to `h` the other six, so `value` is read from the stack, where macOS puts it. On x86-64 it comes
// in the third register.
static int control(int file, int command, REGISTERS_LEFT long value) {
  switch (command) {
    case GetHandleFlags: return fcntl(file, F_GETFD);
    case SetHandleFlags: return fcntl(file, F_SETFD, value);
    case GetFlags: {
      int flags = fcntl(file, F_GETFL);
      if (flags < 0) return -1;
      // The access mode has the same two bits on both systems. A handle for reading and writing
      // that does not wait gives 2 | 4 = 6.
      return (flags & 3) | (flags & O_NONBLOCK ? 4 : 0) | (flags & O_APPEND ? 8 : 0);
    }
    case SetFlags:
      return fcntl(file, F_SETFL, (value & 4 ? O_NONBLOCK : 0) | (value & 8 ? O_APPEND : 0));
    case SetNoSignal:
      if (file >= 0 && file < 1024) has_no_signal[file] = value != 0;
      return 0;
  }
  return errno = EINVAL, -1;
}

// The new socket waits or not, as the listener does.
static int accept_socket(int listener, void* address, unsigned* size) {
  if (address) stop("no addresses of callers for", "accept");
  int flags = fcntl(listener, F_GETFL);
  // A failed `fcntl` gives -1, which has every bit set and would look like a listener that does
  // not wait; hence the test for the sign.
  return accept4(listener, NULL, size, flags >= 0 && flags & O_NONBLOCK ? SOCK_NONBLOCK : 0);
}

static int message_flags(int flags) { return flags & 0x80 ? MSG_DONTWAIT : 0; }
static ssize_t receive_bytes(int socket, void* bytes, size_t size, int flags) {
  return recv(socket, bytes, size, message_flags(flags));
}
static ssize_t send_bytes(int socket, const void* bytes, size_t size, int flags) {
  // MSG_NOSIGNAL goes with every send, which is why `set_option` can accept its option 0x1022
  // without doing anything.
  return send(socket, bytes, size, MSG_NOSIGNAL | message_flags(flags));
}

// Libraries.

static void* open_library(const char* path, int flags) {
  // 18 is the length of the text, so whatever follows `libSystem` in the path does not matter. The
  // handle stands for the loader and its C library, and `find_in_library` recognises it.
  if (!path || strncmp(path, "/usr/lib/libSystem", 18) == 0) return dlopen(NULL, RTLD_NOW);
  return dlopen(path, flags & 3);
}
// Opening NULL again gives the same handle, so the comparison tells the system library from
// others. There the replacements come first, under a name with the underscore that `find_function`
// takes off. A miss is allowed, so that the program gets NULL and the loader goes on.
static void* find_in_library(void* library, const char* name) {
  char symbol[256];
  snprintf(symbol, sizeof symbol, "_%s", name);
  void* function = library == dlopen(NULL, RTLD_NOW) ? find_function(symbol, true) : NULL;
  return function ? function : dlsym(library, name);
}

// Names stand here without the first underscore of the symbol, so `__error` answers to `___error`.
// The types are lost in `void*`: a function must take its arguments just as the macOS one does.
static const struct {
  const char* name;
  void* function;
} replaced[] = {
    {"_NSGetArgc", argument_count_place},
    {"_NSGetArgv", arguments_place},
    {"_NSGetEnviron", environment_place},
    {"_NSGetExecutablePath", executable_path},
    {"__error", error_place},
    {"posix_spawnattr_init", new_settings},
    {"posix_spawnattr_destroy", free_settings},
    {"posix_spawnattr_setflags", set_spawn_flags},
    {"posix_spawnattr_setsigmask", set_spawn_signals},
    {"pthread_sigmask", signal_mask},
    {"sigaction", change_action},
    {"sigpending", waiting_signals},
    {"sigwait", take_signal},
    {"posix_spawn_file_actions_init", new_settings},
    {"posix_spawn_file_actions_destroy", free_settings},
    {"posix_spawn_file_actions_addinherit_np", inherit_handle},
    {"posix_spawn", spawn},
    {"posix_spawnp", spawn},
    {"mmap", map_memory},
    {"clock_gettime", clock_time},
    {"sysconf", system_number},
    {"pthread_get_stackaddr_np", stack_end},
    {"pthread_get_stacksize_np", stack_size},
    {"pthread_key_create", new_key},
    {"pthread_cond_timedwait_relative_np", wait_for},
    {"open", open_file},
    {"stat", status},
    {"lstat", link_status},
    {"fstat", file_status},
    {"opendir", opendir},
    {"readdir", next_entry},
    {"renamex_np", rename_with},
    {"bind", bind_socket},
    {"connect", connect_socket},
    {"accept", accept_socket},
    {"fcntl", control},
    {"write", write_bytes},
    {"setsockopt", set_option},
    {"getsockopt", get_option},
    {"recv", receive_bytes},
    {"send", send_bytes},
    {"dlopen", open_library},
    {"dlsym", find_in_library},
};

/// Symbols begin with an underscore. On x86-64 some end with `$INODE64`.
static void* find_function(const char* symbol, bool may_miss) {
  char name[256];
  snprintf(name, sizeof name, "%s", symbol + 1);
  char* ending = strstr(name, "$INODE64");
  if (ending) *ending = 0;
  for (size_t i = 0; i < sizeof replaced / sizeof *replaced; i++) {
    // The table comes before the C library, which has functions such as `stat` with the same name
    // but other records. `_stat$INODE64` is cut to `stat` and leads to `status`.
    if (strcmp(replaced[i].name, name) == 0) return replaced[i].function;
  }
  void* function = dlsym(RTLD_DEFAULT, name);
  // An import that may be missing becomes NULL for the program to test. Others stop the loader
  // before the program has run.
  if (!function && !may_miss) stop("there is no function", name);
  return function;
}

// The file.

enum { SegmentCommand = 0x19, LoaderTablesCommand = 0x80000022, MainCommand = 0x80000028 };

struct header {
  uint32_t magic, processor, subtype, type, command_count, commands_size, flags, reserved;
};
// Starts every command of the file. `size` covers the whole command, so `main` can step over kinds
// that it does not use.
struct command {
  uint32_t kind, size;
};
struct segment {
  struct command command;
  char name[16];
  uint64_t address, memory_size, offset, file_size;
  uint32_t maximal_protection, protection;
};

#ifdef __aarch64__
static const uint32_t processor = 0x100000c;
#else
static const uint32_t processor = 0x1000007;
#endif

// Stays mapped for the whole run, because `segments` points into it.
static const uint8_t* file;
// In the order of the file. The imports name a segment by four bits, 0 to 15.
static const struct segment* segments[16];
static int segment_count;

// Each byte holds seven bits, the lowest first, and a value of 128 or more says that another
// follows. 0x90 0x01 gives 16 + (1 << 7) = 144. The place ends up behind the last byte read.
static uint64_t read_number(const uint8_t** place) {
  uint64_t value = 0;
  for (int shift = 0;; shift += 7) {
    uint8_t byte = *(*place)++;
    value |= (uint64_t)(byte & 127) << shift;
    if (byte < 128) return value;
  }
}

static void map_segment(const struct segment* segment) {
  // Noted even when nothing is mapped, since the imports and the entry count segments without
  // protection too.
  segments[segment_count++] = segment;
  if (segment->protection == 0) return;
  void* address = (void*)segment->address;
  // Writable at first, for the copy below and the imports; `main` sets the real protection later.
  // The flag makes the call fail where memory is in use already. Kernels that do not know it may
  // choose another address, so the result is compared. What the file does not fill stays zero.
  void* memory = mmap(address, segment->memory_size, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
  if (memory != address) stop("cannot map the segment", segment->name);
  memcpy(address, file + segment->offset, segment->file_size);
}

/// The image stands where it wants to, so nothing but the imports has to be filled in.
static void fill_imports(const uint8_t* place, uint32_t size) {
  const uint8_t* end = place + size;
  const char* name = "";
  bool may_miss = false;
  char* slot = NULL;
  // The upper four bits of a byte are the step, the lower four its operand. Name and slot hold
  // until another step changes them. 0x72 0x10 points to offset 16 of segment 2; 0x90 fills that
  // place and moves on to 24, ready for the next name.
  while (place < end) {
    int operand = *place & 15;
    switch (*place++ & 0xf0) {
      case 0x00:
      case 0x10:
      case 0x50: break;
      // Read just to get past it: the number names a library, and functions are looked up by name
      // alone.
      case 0x20: read_number(&place); break;
      case 0x40:
        name = (const char*)place;
        may_miss = operand & 1;
        place += strlen(name) + 1;
        break;
      case 0x70: slot = (char*)segments[operand]->address + read_number(&place); break;
      case 0x90:
        *(void**)slot = find_function(name, may_miss);
        slot += 8;
        break;
      default: stop("unknown step in the imports of", program_path);
    }
  }
}

int main(int count, char** words, char** environment) {
  if (count < 2 || !realpath(words[1], program_path))
    stop("cannot find", count < 2 ? "" : words[1]);
  argument_count = count - 1;
  arguments = words + 1;
  int handle = open(program_path, O_RDONLY);
  struct stat information;
  if (handle < 0 || fstat(handle, &information)) stop("cannot read", program_path);
  // The mapping outlives the handle, which can be closed right away.
  file = mmap(NULL, information.st_size, PROT_READ, MAP_PRIVATE, handle, 0);
  close(handle);
  const struct header* header = (const void*)file;
  if (header->magic != 0xfeedfacf || header->processor != processor) {
    stop("not for this processor:", program_path);
  }

  uint64_t entry = 0;
  const uint32_t* tables = NULL;
  const struct command* command = (const void*)(header + 1);
  for (uint32_t i = 0; i < header->command_count; i++) {
    const uint32_t* fields = (const void*)command;
    if (command->kind == SegmentCommand) map_segment((const void*)command);
    if (command->kind == LoaderTablesCommand) tables = fields;
    // The offset of the entry follows kind and size. It is copied because eight bytes need not be
    // aligned here.
    if (command->kind == MainCommand) memcpy(&entry, fields + 2, 8);
    command = (const void*)((const char*)command + command->size);
  }
  // Fields 4 and 5 are the offset and size of the import steps. The segments have to be mapped by
  // now and still be writable.
  if (tables) fill_imports(file + tables[4], tables[5]);
  for (int i = 0; i < segment_count; i++) {
    char* start = (char*)segments[i]->address;
    if (segments[i]->protection == 0) continue;
    // On Arm, code written as data may not be seen by the instruction cache until this call. It
    // comes before the protection changes, while the memory can still be read.
    __builtin___clear_cache(start, start + segments[i]->memory_size);
    mprotect(start, segments[i]->memory_size, segments[i]->protection);
  }
  // Segment 0 is the empty range at address zero, and segment 1 holds the start of the file, from
  // which the entry is counted. 0x100000000 and 0x3f00 give 0x100003f00. What the program returns
  // becomes the exit code.
  int (*start)(int, char**, char**) = (void*)(segments[1]->address + entry);
  return start(argument_count, arguments, environment);
}
