#include "support/spelling.h"

#include <algorithm>
#include <string>

#include "support/names.h"

namespace rung {
namespace {

bool isCapital(char c) { return c >= 'A' && c <= 'Z'; }

}  // namespace

bool isMisspelling(std::string_view written, std::string_view meant) {
  if (written == meant) return false;
  std::string a = toLowerCase(written);
  std::string b = toLowerCase(meant);
  if (a == b) return true;
  if (a.size() > b.size()) std::swap(a, b);
  if (b.size() - a.size() > 1 || b.size() < 4) return false;
  // "Point" is the name of a record, "print" that of a function.
  if (isCapital(written.front()) != isCapital(meant.front())) return false;
  // Behind the first difference the rest must be equal once the slip is mended.
  auto at = size_t(std::mismatch(a.begin(), a.end(), b.begin()).first - a.begin());
  std::string_view restA = std::string_view(a).substr(at);
  std::string_view restB = std::string_view(b).substr(at);
  if (a.size() < b.size()) return restA == restB.substr(1);
  bool isExchanged = restA.size() > 1 && restA[0] == restB[1] && restA[1] == restB[0] &&
                     restA.substr(2) == restB.substr(2);
  return isExchanged || restA.substr(1) == restB.substr(1);
}

}  // namespace rung
