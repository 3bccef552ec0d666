#include "link/arm64_atomics.h"

#include <algorithm>
#include <bit>
#include <cstdint>

// The functions take the value in x0, the address in x1 and give the old value in x0; `cas` takes
// the expected value, the new one and the address. Beside these they may change x15 to x17 only.
// One code does for every order: it keeps the strictest.

namespace rung {
namespace {

constexpr std::string_view namePrefix = "__aarch64_";
constexpr std::string_view orders[] = {"_relax", "_acq", "_rel", "_acq_rel", "_sync"};

struct AtomicOperation {
  std::string_view name;
  uint32_t instruction;  // w17 = what w0 and w16 make
};
constexpr AtomicOperation operations[] = {{"swp", 0x2a1003f1},     // mov w17, w16
                                          {"ldadd", 0x0b100011},   // add w17, w0, w16
                                          {"ldclr", 0x0a300011},   // bic w17, w0, w16
                                          {"ldeor", 0x4a100011},   // eor w17, w0, w16
                                          {"ldset", 0x2a100011}};  // orr w17, w0, w16
constexpr std::string_view compareName = "cas";

bool takePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace

bool appendAtomicFunction(Bytes& code, std::string_view name) {
  if (!takePrefix(name, namePrefix)) return false;
  const auto* operation = std::ranges::find_if(
      operations, [&](const AtomicOperation& row) { return takePrefix(name, row.name); });
  bool compares = operation == std::end(operations);
  if (compares && !takePrefix(name, compareName)) return false;
  if (name.empty() || std::ranges::find(orders, name.substr(1)) == std::end(orders)) return false;
  if (std::string_view("1248").find(name[0]) == std::string_view::npos) return false;

  auto bytes = uint32_t(name[0] - '0');
  uint32_t access = uint32_t(std::countr_zero(bytes)) << 30;  // of loads and stores
  uint32_t wide = bytes == 8 ? 0x8000'0000 : 0;               // x registers instead of w
  auto append = [&code](std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) appendRecord(code, word);
  };
  if (compares) {
    uint32_t extend = bytes == 1   ? 0x53001c10   // uxtb w16, w0
                      : bytes == 2 ? 0x53003c10   // uxth w16, w0
                                   : 0x2a0003f0;  // mov w16, w0
    append({extend | wide,
            0x085ffc40 | access,  // again: ldaxr w0, [x2]
            0x6b10001f | wide,    // cmp w0, w16
            0x54000061,           // b.ne done
            0x0811fc41 | access,  // stlxr w17, w1, [x2]
            0x35ffff91});         // cbnz w17, again
  } else {
    append({0x2a0003f0 | wide,    // mov w16, w0
            0x085ffc20 | access,  // again: ldaxr w0, [x1]
            operation->instruction | wide,
            0x080ffc31 | access,  // stlxr w15, w17, [x1]
            0x35ffffaf});         // cbnz w15, again
  }
  append({0xd5033bbf,    // done: dmb ish
          0xd65f03c0});  // ret
  return true;
}

}  // namespace rung
