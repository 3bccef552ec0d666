/*
 * Counts 5,000 words 200 times in one map, overwrites entries of a second map a million times, and
 * prints sizes and one count.
 */
#include <cstdio>
#include <string>
#include <unordered_map>
#include <vector>

int main() {
  std::vector<std::string> words;
  // 7919 and 5000 share no factor, so all words differ.
  for (int i = 0; i < 5000; i++) words.push_back("word" + std::to_string(i * 7919 % 5000));
  std::unordered_map<std::string, long> counts;
  for (int i = 0; i < 200; i++) {
    for (const std::string& word : words) counts[word] = counts[word] + 1;
  }
  std::unordered_map<long, long> squares;
  long seed = 1;
  for (int i = 0; i < 1000000; i++) {
    seed = (seed * 1103515245 + 12345) % 2147483648;
    squares[seed % 100000] = seed;
  }
  std::printf("%zu %ld %zu\n", counts.size(), counts["word17"], squares.size());
}
