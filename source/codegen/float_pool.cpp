/*
 * Gathers float constants in one internal global of the module. Bytes are only appended, so an
 * offset once given stays valid. The maps compare bits, not numbers, so 0.0 and -0.0 get separate
 * places.
 */
#include "codegen/float_pool.h"

#include "support/arithmetic.h"

namespace rung {

constexpr std::string_view floatPoolName = "rt_literal_floats";

Bytes& FloatPool::bytesIn(LowIrModule& module) {
  if (!global_) {
    global_ = lirNewGlobal(module, Text(floatPoolName), {}, 0, 16, true);
    lirSetSymbolFlag(module, module.globals[global_].symbol, LirLinkage::Internal);
  }
  return module.globals[global_].bytes;
}

int64_t FloatPool::offsetOfPair(LowIrModule& module, uint64_t bits) {
  Bytes& bytes = bytesIn(module);
  if (const int64_t* known = pairOffsets_.find(bits)) return *known;
  // Singles may have left the end between multiples of 16: at size 24, the pair goes to 32.
  bytes.resize(size_t(alignUp(int64_t(bytes.size()), 16)));
  auto offset = int64_t(bytes.size());
  appendRecord(bytes, bits);
  appendRecord(bytes, bits);
  pairOffsets_.add(bits, offset);
  return offset;
}

int64_t FloatPool::offsetOf(LowIrModule& module, uint64_t bits) {
  Bytes& bytes = bytesIn(module);
  if (const int64_t* known = offsets_.find(bits)) return *known;
  auto offset = int64_t(bytes.size());
  appendRecord(bytes, bits);
  offsets_.add(bits, offset);
  return offset;
}

}  // namespace rung
