/*
 * Sorts 25 lists of generated numbers and one of names, and prints a sum and a name picked by
 * position.
 */
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

int main() {
  long total = 0, seed = 1;
  for (int round = 0; round < 25; round++) {
    std::vector<long> numbers;
    for (int i = 0; i < 200000; i++) {
      seed = (seed * 1103515245 + 12345) % 2147483648;
      numbers.push_back(seed);
    }
    std::sort(numbers.begin(), numbers.end());
    total += numbers[1000];
  }
  std::vector<std::string> names;
  for (int i = 0; i < 300000; i++) {
    seed = (seed * 1103515245 + 12345) % 2147483648;
    names.push_back("name " + std::to_string(seed));
  }
  // Compares characters, not numbers: "name 10" comes before "name 9".
  std::sort(names.begin(), names.end());
  std::printf("%ld %s\n", total, names[500].c_str());
}
