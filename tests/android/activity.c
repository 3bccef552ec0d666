// activity LIBRARY: loads the library of an Android app as the system does, and sends its activity the
// events that a device sends. ASSETS: the folder of the app's assets. OLD_SYSTEM: refuse the system
// calls that Android 8 to 10 do not allow.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

enum event {
  Start, Resume, SaveState, Pause, Stop, Destroy, FocusChanged, WindowCreated, WindowResized,
  RedrawNeeded, WindowDestroyed, QueueCreated, QueueDestroyed, ContentChanged, ConfigurationChanged,
  LowMemory, EventCount
};

typedef long Callback(void *activity, long argument);

struct activity {
  Callback **callbacks;
  void *machine, *environment, *object;
  const char *internalPath, *externalPath;
  int32_t sdkVersion;
  void *instance, *assetManager;
  const char *expansionPath;
};

static Callback *callbacks[EventCount];
static struct activity activity;

static long send(enum event event, long argument) {
  return callbacks[event] ? callbacks[event](&activity, argument) : 0;
}

static void refuseNewCalls(void) {
  struct sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(struct seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_statx, 1, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  struct sock_fprog program = {sizeof steps / sizeof *steps, steps};
  if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) || prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program)) {
    perror("seccomp");
    exit(2);
  }
}

int main(int count, char **words) {
  void *library = count > 1 ? dlopen(words[1], RTLD_NOW) : 0;
  void (*create)(struct activity *, void *, size_t) =
      library ? dlsym(library, "ANativeActivity_onCreate") : 0;
  if (!create) {
    fprintf(stderr, "%s\n", dlerror());
    return 2;
  }
  if (getenv("OLD_SYSTEM")) refuseNewCalls();
  activity = (struct activity){.callbacks = callbacks,
                               .internalPath = ".",
                               .externalPath = "/tmp",
                               .sdkVersion = 34,
                               .assetManager = "assets",
                               .expansionPath = "/tmp"};
  create(&activity, 0, 0);
  send(Start, 0);
  send(Resume, 0);
  send(QueueCreated, 1);
  send(WindowCreated, 1);
  send(FocusChanged, 1);
  // The program ends the process; a test that hangs is ended from outside.
  while (1) {
    send(RedrawNeeded, 1);
    send(ConfigurationChanged, 0);
    send(LowMemory, 0);
    usleep(1000);
  }
}
