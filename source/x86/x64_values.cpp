#include <bit>
#include <cmath>

#include "codegen/float_bits.h"
#include "x86/x64_generator.h"

namespace rung {
namespace {

constexpr std::string_view floatPoolName = "rt_literal_floats";

Id<LirSymbol> floatConstantPool(X64Generator& generator) {
  LowIrModule& module = generator.module;
  if (!generator.floatPool) {
    generator.floatPool = lirNewGlobal(module, Text(floatPoolName), {}, 0, 16, true);
    lirSetSymbolFlag(module, module.globals[generator.floatPool].symbol, LirLinkage::Internal);
  }
  return module.globals[generator.floatPool].symbol;
}

bool isPositiveZero(const LirNode& node) {
  return node.kind == LirOpKind::FloatConstant && node.immediate == 0;
}

}  // namespace

uint64_t floatConstantBits(const LirNode& constant) {
  double value = lirFloatValue(constant);
  return constant.type == LirValueType::Float32 ? encodeFloat32Bits(float(value))
                                                : encodeFloat64Bits(value);
}

int64_t lookupFloatConstantOffset(X64Generator& generator, uint64_t bits) {
  floatConstantPool(generator);
  if (const int64_t* known = generator.floatPoolOffsets.find(bits)) return *known;
  Bytes& bytes = generator.module.globals[generator.floatPool].bytes;
  auto offset = int64_t(bytes.size());
  appendRecord(bytes, bits);
  generator.floatPoolOffsets.add(bits, offset);
  return offset;
}

X64Memory floatConstant(X64Generator& generator, uint64_t bits) {
  auto offset = int32_t(lookupFloatConstantOffset(generator, bits));
  return {.displacement = offset, .symbol = floatConstantPool(generator)};
}

void loadInteger(X64Generator& generator, int reg, Id<LirNode> value) {
  X64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  X64Location location = generator.locations[value];
  switch (location.kind) {
    case X64LocationKind::Register: return emitMovRegReg(emitter, reg, location.data);
    case X64LocationKind::Result: return emitMovRegReg(emitter, reg, rax);
    case X64LocationKind::Slot: return emitLoad(emitter, reg, frameSlot(location.data), 8);
    case X64LocationKind::StackObject: return emitLea(emitter, reg, frameSlot(location.data));
    case X64LocationKind::Constant:
      if (node.kind == LirOpKind::SymbolAddress) {
        return emitLea(emitter, reg, {.symbol = node.symbol});
      }
      return emitMovImm(emitter, reg, node.immediate);
    case X64LocationKind::None:
    case X64LocationKind::Flags:
    case X64LocationKind::Address: failCheck("the value has a place");
  }
}

int integerIn(X64Generator& generator, Id<LirNode> value, int scratch) {
  X64Location location = generator.locations[value];
  if (location.kind == X64LocationKind::Register) return location.data;
  if (location.kind == X64LocationKind::Result) return rax;
  loadInteger(generator, scratch, value);
  return scratch;
}

/// A value in rax has to be the first that the operation asks for.
int integerIn(X64Generator& generator, Id<LirNode> value, OperandScratch& scratch) {
  X64Location location = generator.locations[value];
  if (location.kind == X64LocationKind::Register) return location.data;
  return integerIn(generator, value, scratch.take());
}

void loadFloat(X64Generator& generator, int xmm, Id<LirNode> value) {
  X64Emitter& emitter = generator.emitter;
  const LirNode& node = generator.at(value);
  X64Location location = generator.locations[value];
  switch (location.kind) {
    case X64LocationKind::Register: return emitMovaps(emitter, xmm, location.data);
    case X64LocationKind::Result: return emitMovaps(emitter, xmm, 0);
    case X64LocationKind::Slot: return emitSseLoad(emitter, xmm, frameSlot(location.data), 8);
    case X64LocationKind::Constant:
      if (isPositiveZero(node)) return emitXorps(emitter, xmm, xmm);
      return emitSseLoad(emitter, xmm, floatConstant(generator, floatConstantBits(node)),
                         sizeOf(node.type));
    default: failCheck("the float has a place");
  }
}

int floatIn(X64Generator& generator, Id<LirNode> value, int scratch) {
  X64Location location = generator.locations[value];
  if (location.kind == X64LocationKind::Register) return location.data;
  if (location.kind == X64LocationKind::Result) return 0;
  loadFloat(generator, scratch, value);
  return scratch;
}

bool isIn(const X64Generator& generator, Id<LirNode> value, int reg) {
  X64Location location = generator.locations[value];
  return location.kind == X64LocationKind::Register && location.data == reg;
}

int resultRegister(const X64Generator& generator, Id<LirNode> value, int scratch) {
  X64Location location = generator.locations[value];
  return location.kind == X64LocationKind::Register ? location.data : scratch;
}

void storeResult(X64Generator& generator, Id<LirNode> value, int reg) {
  X64Emitter& emitter = generator.emitter;
  X64Location location = generator.locations[value];
  bool isFloat = isFloatNode(generator.at(value));
  if (location.kind == X64LocationKind::Register || location.kind == X64LocationKind::Result) {
    int place = location.kind == X64LocationKind::Register ? location.data : 0;
    return isFloat ? emitMovaps(emitter, place, reg) : emitMovRegReg(emitter, place, reg);
  }
  if (location.kind != X64LocationKind::Slot) return;
  isFloat ? emitSseStore(emitter, reg, frameSlot(location.data), 8)
          : emitStore(emitter, reg, frameSlot(location.data), 8);
}

X64Memory memoryOperand(X64Generator& generator, Id<LirNode> address, OperandScratch& scratch) {
  const LirNode& node = generator.at(address);
  X64Location location = generator.locations[address];
  if (location.kind == X64LocationKind::StackObject) return frameSlot(location.data);
  if (node.kind == LirOpKind::SymbolAddress) return {.symbol = node.symbol};
  if (location.kind != X64LocationKind::Address) {
    return {.base = integerIn(generator, address, scratch)};
  }
  X64Memory memory = memoryOperand(generator, node.a, scratch);
  if (isImmediate(generator, node.b)) {
    memory.displacement += int32_t(generator.at(node.b).immediate);
    return memory;
  }
  if (memory.symbol) {
    int base = scratch.take();
    emitLea(generator.emitter, base, memory);
    memory = {.base = base};
  }
  Id<LirNode> index = location.data > 0 ? generator.at(node.b).a : node.b;
  memory.index = integerIn(generator, index, scratch);
  memory.scale = location.data;
  return memory;
}

void recordCallSite(X64Generator& generator, Id<LirNode> call) {
  generator.emitter.object.callSites.push_back({.offset = generator.emitter.position(),
                                                .location = generator.at(call).location,
                                                .scope = generator.module.nodeScopes[call]});
}

}  // namespace rung
