/*
 * Counts the primes below ten million with a sieve, twelve times, and prints the sum.
 */
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>

static long countPrimes(long limit) {
  bool *crossed = calloc(limit, 1);
  long count = 0;
  for (long number = 2; number < limit; number++) {
    if (crossed[number]) continue;
    count++;
    /* Smaller multiples have a smaller prime factor and are already crossed. */
    for (long multiple = number * number; multiple < limit; multiple += number) crossed[multiple] = true;
  }
  free(crossed);
  return count;
}

int main(void) {
  long total = 0;
  for (int i = 0; i < 12; i++) total += countPrimes(10000000);
  printf("%ld\n", total);
}
