/*
 * Uses one counter of the tasks library from four threads at once and prints how many sums came
 * out wrong. `start` and `finish` hide the two kinds of threads. The counter is made before the
 * first thread starts and released after the last has been joined.
 */
#include <stdio.h>

#include "tasks.h"

#ifdef _WIN32
#include <windows.h>
typedef HANDLE Thread;
typedef DWORD Result;
#define THREAD WINAPI
#else
#include <pthread.h>
typedef pthread_t Thread;
typedef void* Result;
#define THREAD
#endif

static void* counter;

static Result THREAD run(void* unused) {
  (void)unused;
  int64_t wrong = 0;
  for (int i = 0; i < 300; i++) {
    tasks_count(counter, "word");
    /* The numbers 0 to 49 add up to 49 * 50 / 2 = 1225. */
    wrong += tasks_sum(50) != 1225;
  }
  return (Result)(intptr_t)wrong;
}

static Thread start(void) {
#ifdef _WIN32
  return CreateThread(0, 0, run, 0, 0, 0);
#else
  Thread thread;
  pthread_create(&thread, 0, run, 0);
  return thread;
#endif
}

static Result finish(Thread thread) {
  Result result;
#ifdef _WIN32
  WaitForSingleObject(thread, INFINITE);
  GetExitCodeThread(thread, &result);
#else
  pthread_join(thread, &result);
#endif
  return result;
}

int main(void) {
  printf("%lld\n", (long long)tasks_sum(3000));
  counter = tasks_newCounter();
  Thread threads[4];
  int64_t wrong = 0;
  for (int i = 0; i < 4; i++) threads[i] = start();
  for (int i = 0; i < 4; i++) wrong += (int64_t)(intptr_t)finish(threads[i]);
  /* The threads have made 4 * 300 = 1200 calls by now, so this is call 1201. */
  printf("%lld wrong, %lld counted\n", (long long)wrong, (long long)tasks_count(counter, "word"));
  printf("%lld filled\n", (long long)tasks_fill(counter, 10000));
  tasks_Counter_release(counter);
  tasks_leave();
}
