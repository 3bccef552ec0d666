/*
 * Counts the primes up to and including two million, five times, and prints the sum.
 */
#include <cstdio>
#include <vector>

static long count(long limit) {
  std::vector<char> composite;
  // Makes limit + 1 entries, so that limit itself has an index.
  for (long i = 0; i <= limit; i++) composite.push_back(0);
  long found = 0;
  for (long number = 2; number <= limit; number++) {
    if (!composite[number]) {
      found++;
      long multiple = number * number;
      while (multiple <= limit) {
        composite[multiple] = 1;
        multiple += number;
      }
    }
  }
  return found;
}

int main() {
  long total = 0;
  for (int i = 0; i < 5; i++) total += count(2000000);
  std::printf("%ld\n", total);
}
