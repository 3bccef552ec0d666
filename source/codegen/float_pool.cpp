#include "codegen/float_pool.h"

namespace rung {

constexpr std::string_view floatPoolName = "rt_literal_floats";

int64_t FloatPool::offsetOf(LowIrModule& module, uint64_t bits) {
  if (!global_) {
    global_ = lirNewGlobal(module, Text(floatPoolName), {}, 0, 16, true);
    lirSetSymbolFlag(module, module.globals[global_].symbol, LirLinkage::Internal);
  }
  if (const int64_t* known = offsets_.find(bits)) return *known;
  Bytes& bytes = module.globals[global_].bytes;
  auto offset = int64_t(bytes.size());
  appendRecord(bytes, bits);
  offsets_.add(bits, offset);
  return offset;
}

}  // namespace rung
