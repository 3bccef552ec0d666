/*
 * Joins 100,000 items into a text, cuts it at the commas into copies, and adds up text lengths and
 * numbers of parts.
 */
#include <cstdio>
#include <string>
#include <vector>

int main() {
  long total = 0;
  for (int round = 0; round < 20; round++) {
    std::string text;
    for (int i = 0; i < 100000; i++) {
      text += "item ";
      text += std::to_string(i + round);
      text += ",";
    }
    total += long(text.size());
    std::vector<std::string> parts;
    size_t start = 0;
    for (size_t end = text.find(','); end != std::string::npos; end = text.find(',', start)) {
      parts.push_back(text.substr(start, end - start));
      start = end + 1;
    }
    // The text ends in a comma, so this adds an empty part, number 100,001.
    parts.push_back(text.substr(start));
    total += long(parts.size());
  }
  std::printf("%ld\n", total);
}
