/*
 * Runs small checks on what a linker has to get right for a static library, such as weak and
 * common symbols, alignment and pointers to functions. `run_checks` empties the report, `note`
 * appends a line for each result, and the caller gets a pointer to that one static text, which the
 * next run overwrites.
 */
#define _GNU_SOURCE
#include "parts.h"

#include <math.h>
#include <setjmp.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>

extern char **environ;
int limit __attribute__((common));
// Common symbols of one name are merged at the largest size, which the read of `room[4095]` below
// counts on.
char room[16] __attribute__((common));

typedef double Wide __attribute__((vector_size(32)));
static Wide wide[3] __attribute__((aligned(64))) = {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}};
static Wide zeros[2] __attribute__((aligned(32)));
static FILE **stream = &stderr;
static void (*release)(void *) = free;
static double (*const functions[])(double) = {sin, cos, sqrt};

__attribute__((weak)) int hook(void) { return 1; }
__attribute__((weak)) int lonely(void) { return 3; }
// Weak without a body: the address is null if nothing defines it, so it is tested before use.
extern int absent(void) __attribute__((weak));
extern int absent_value __attribute__((weak));

static char report[2000];

static void note(const char *name, double value) {
  size_t length = strlen(report);
  snprintf(report + length, sizeof report - length, "%s %g\n", name, value);
}

static int by_value(const void *a, const void *b) { return *(const int *)a - *(const int *)b; }

static int has_variable(const char *text) {
  for (char **entry = environ; *entry; entry++) {
    if (strcmp(*entry, text) == 0) return 1;
  }
  return 0;
}

static void say_goodbye(void) { fputs("the library ends\n", stderr); }

static int choose(int number) {
  switch (number) {
    case 0: return 10;
    case 1: return 21;
    case 2: return 32;
    case 3: return 43;
    case 4: return 54;
    case 5: return 65;
    default: return -1;
  }
}

// The program has a function of this name, too.
int rt_init(void) { return 77; }

const char *run_checks(int seed) {
  report[0] = 0;
  note("stream", *stream == stderr && stderr == error_stream() && fprintf(stderr, "to stderr\n"));
  setenv("PARTS", "1", 1);
  note("environment", has_variable("PARTS=1"));
  void (*local)(void *) = free;
  note("function", release == local && is_release(local) && is_release(free) && release == free);
  note("strong hook", hook());
  note("weak function", lonely());
  note("absent", (absent ? absent() : 0) + (&absent_value ? absent_value : 0));
  note("limit", limit);
  fill_room();
  note("room", room[15] + room[4095]);
  note("counted", counted);
  static short turns = -3;
  // -3 + 45 = 42.
  note("atomic", __atomic_add_fetch(&turns, 45, __ATOMIC_SEQ_CST));
  // 0 if both arrays are aligned; joining the addresses with | tests them together.
  note("aligned", ((uintptr_t)wide | (uintptr_t)zeros) % 32 + (uintptr_t)wide % 64);
  zeros[1] = wide[seed % 3] * wide[2] + zeros[0];
  note("wide", zeros[1][0] + zeros[1][3]);
  note("mathematics", functions[seed % 3](4));
  int numbers[] = {5, 3, 9, 1};
  qsort(numbers, 4, sizeof *numbers, by_value);
  // Sorted, the digits read 1359.
  note("sorted", numbers[0] * 1000 + numbers[1] * 100 + numbers[2] * 10 + numbers[3]);
  note("switch", choose(seed + 1));
  jmp_buf place;
  // Volatile, or the count could be lost in the jump. `setjmp` returns 0, 1, 2 and then 3, which
  // ends it.
  volatile int jumps = 0;
  if (setjmp(place) < 3) longjmp(place, ++jumps);
  note("jumps", jumps);
  char *path = realpath("/usr/..", NULL);
  note("path", path && strcmp(path, "/") == 0);
  free(path);
  note("own name", rt_init());
  note("other half", other_half());
  if (seed == 2) atexit(say_goodbye);
  return report;
}
