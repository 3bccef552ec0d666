/*
 * Calls the shapes library from C and prints what comes back, so that the output shows whether
 * numbers, texts, structures and objects cross the border intact. Structures go in and out by
 * value, while texts and objects are handed over and given back by the release calls. The helpers
 * at the top hide what differs between Windows and other systems: setting a variable, peak memory
 * in bytes, and a child that ends with 3 if it sees the variable.
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "shapes.h"

#ifdef _WIN32
#include <windows.h>
// Needs the types of the first.
#include <psapi.h>

// The program starts itself.
static int64_t exit_code(void) { return shapes_exit_code(_pgmptr, "child", ""); }

static void set_variable(const char* name, const char* value) { _putenv_s(name, value); }

static size_t peak_memory(void) {
  PROCESS_MEMORY_COUNTERS counters = {0};
  GetProcessMemoryInfo(GetCurrentProcess(), &counters, sizeof counters);
  return counters.PeakWorkingSetSize;
}
#else
#include <sys/resource.h>

static int64_t exit_code(void) {
  return shapes_exit_code("sh", "-c", "test $SHAPE = round && exit 3");
}

static void set_variable(const char* name, const char* value) { setenv(name, value, 1); }

static size_t peak_memory(void) {
  struct rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // Linux counts ru_maxrss in kilobytes, hence the factor.
  return (size_t)usage.ru_maxrss * 1024;
}
#endif

int main(int argc, char** argv) {
  (void)argv;
  // An argument marks the child that `exit_code` asks for on Windows; its 3 matches the `exit 3`
  // of the shell command.
  if (argc > 1) return strcmp(getenv("SHAPE"), "round") == 0 ? 3 : 1;
  printf("%g\n", shapes_area(2.5, 4));
  char* text = shapes_greet("C");
  printf("%s\n", text);
  shapes_free_text(text);

  shapes_Point point = shapes_mirror((shapes_Point){.x = 3, .y = 1.5});
  printf("%d %g\n", point.x, point.y);
  shapes_Big big = shapes_grow((shapes_Big){.a = 1, .b = 2.5, .c = 3}, 10);
  printf("%ld %g %ld\n", (long)big.a, big.b, (long)big.c);
  shapes_Vector vector = shapes_turn((shapes_Vector){1, 2, 3});
  printf("%g %g %g\n", vector.x, vector.y, vector.z);
  shapes_Box box = shapes_tip((shapes_Box){1, 2, 3, 4});
  printf("%g %g %g %g\n", box.x, box.y, box.width, box.height);
  fflush(stdout);
  shapes_Mark mark = {{0}};
  shapes_Mixed mixed = shapes_swap(mark, (shapes_Mixed){1.5, 2.5});
  shapes_Point_object* kept = shapes_keep(point);
  printf("%g %g %g\n", mixed.part, mixed.whole, shapes_kept(kept).y);
  shapes_Point_release(kept);
  fflush(stdout);
  double sum = shapes_many(1, 2, 3, 4, 5, 1, 7, 8, -9, big, 0.25);
  printf("%g\n", sum);
  // The registers are used up in the middle of the structure.
  printf("%d\n", shapes_pick(1, 2, 3, 4, 5, (shapes_Pair){6, 7}, 8));

  shapes_Grid* grid = shapes_new_grid("map");
  for (int i = 0; i < 1000000; i++) {
    char* name = shapes_name_of(grid);
    if (strcmp(name, "map") != 0) return 1;
    // Without this a million texts would pile up and raise the peak that is compared below with 32
    // << 20, or 33554432 bytes.
    shapes_free_text(name);
  }
  printf("%s\n", peak_memory() < 32 << 20 ? "texts were freed" : "texts stay in memory");
  fflush(stdout);
  // This has to come before `exit_code`, because the child inherits the variable.
  set_variable("SHAPE", "round");
  char* shape = shapes_setting("SHAPE");
  char* nothing = shapes_setting("NO_SUCH_SHAPE");
  printf("%s, %s, %ld\n", shape, nothing, (long)exit_code());
  fflush(stdout);
  shapes_free_text(shape);
  shapes_free_text(nothing);
  shapes_reset();
  shapes_Grid_release(grid);
  return 0;
}
