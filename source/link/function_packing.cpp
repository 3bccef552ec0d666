#include "link/function_packing.h"

#include <algorithm>
#include <utility>

namespace rung {
namespace {

constexpr int64_t usualAlignment = 16;

int64_t paddingBefore(const EmittedFunction& function, int64_t position) {
  return (function.start - position) & (function.alignment - 1);
}

/// What is lost when the function comes next. One that may begin anywhere fills a gap, and then
/// counts what it leaves of that.
int64_t lossBy(const EmittedFunction& function, int64_t position) {
  constexpr int64_t priceOfFilling = 3;  // others could have used it better
  if (function.alignment >= usualAlignment) return paddingBefore(function, position);
  int64_t end = position + paddingBefore(function, position) + function.end - function.start;
  return (-end & (usualAlignment - 1)) + priceOfFilling;
}

/// The functions by their positions in the list, in their new order. It stays much as it was.
std::vector<size_t> chooseOrder(const std::vector<EmittedFunction>& functions) {
  constexpr size_t mostCompared = 64;
  std::vector<size_t> waiting;  // to be compared
  std::vector<size_t> order;
  size_t next = 0;
  int64_t position = functions[0].start;
  while (order.size() < functions.size()) {
    while (waiting.size() < mostCompared && next < functions.size()) waiting.push_back(next++);
    auto best = std::ranges::min_element(waiting, {},
                                         [&](size_t i) { return lossBy(functions[i], position); });
    const EmittedFunction& function = functions[*best];
    position += paddingBefore(function, position) + function.end - function.start;
    order.push_back(*best);
    waiting.erase(best);
  }
  return order;
}

}  // namespace

void packFunctions(CodegenUnit& unit) {
  ObjectModule& module = unit.module;
  if (module.functions.empty()) return;
  std::vector<EmittedFunction> functions = std::exchange(module.functions, {});
  std::vector<CallSite> callSites = std::exchange(module.callSites, {});
  Bytes code = module.code;
  module.code.resize(size_t(functions[0].start));
  std::vector<int64_t> shifts(functions.size());
  for (size_t i : chooseOrder(functions)) {
    EmittedFunction function = functions[i];
    unit.codeTarget->padCode(function.alignment, function.start & (function.alignment - 1));
    shifts[i] = int64_t(module.code.size()) - function.start;
    module.code.insert(module.code.end(), code.begin() + function.start,
                       code.begin() + function.end);
    // A call site is the place behind the call, which may be the end of the function.
    auto site = std::ranges::upper_bound(callSites, function.start, {}, &CallSite::offset);
    for (; site != callSites.end() && site->offset <= function.end; ++site) {
      module.callSites.push_back(*site);
      module.callSites.back().offset += shifts[i];
    }
    function.start += shifts[i];
    function.end += shifts[i];
    module.functions.push_back(function);
  }
  auto move = [&](int64_t& offset) {
    auto next = std::ranges::upper_bound(functions, offset, {}, &EmittedFunction::start);
    if (next != functions.begin()) offset += shifts[size_t(next - functions.begin()) - 1];
  };
  for (ObjectSymbol& symbol : module.symbols) {
    if (symbol.section == SectionKind::Code) move(symbol.offset);
  }
  for (ObjectRelocation& relocation : module.relocations) {
    if (relocation.section == SectionKind::Code) move(relocation.offset);
  }
}

}  // namespace rung
