#include <pthread.h>
#include <stdio.h>

#include "tasks.h"

static void* counter;

static void* run(void* unused) {
  (void)unused;
  int64_t wrong = 0;
  for (int i = 0; i < 300; i++) {
    tasks_count(counter, "word");
    wrong += tasks_sum(50) != 1225;
  }
  return (void*)(intptr_t)wrong;
}

int main(void) {
  printf("%lld\n", (long long)tasks_sum(3000));
  counter = tasks_newCounter();
  pthread_t threads[4];
  int64_t wrong = 0;
  for (int i = 0; i < 4; i++) pthread_create(&threads[i], 0, run, 0);
  for (int i = 0; i < 4; i++) {
    void* result;
    pthread_join(threads[i], &result);
    wrong += (int64_t)(intptr_t)result;
  }
  printf("%lld wrong, %lld counted\n", (long long)wrong, (long long)tasks_count(counter, "word"));
  tasks_Counter_release(counter);
}
