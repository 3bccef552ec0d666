#include "cache/structural_hash.h"

namespace rung {
namespace {

// Whatever shapes the code of a function has to be hashed. New fields must be added below.
static_assert(sizeof(LirNode) == 64 && sizeof(LirFunction) == 104 && sizeof(LirExternal) == 40 &&
              sizeof(LirSignature) == 80 && sizeof(LirGlobal) == 88 && sizeof(LirSymbol) == 12);

constexpr int64_t none = -1;

/// Several small numbers in one.
constexpr int64_t packed(uint64_t high, uint64_t low) { return int64_t(high << 32 | uint32_t(low)); }

void hashSignature(const LowIrModule& module, StructuralHasher& hasher, Id<LirSignature> id) {
  if (!id) return mixValue(hasher, none);
  const LirSignature& signature = module.signatures[id];
  hashBytesInto(hasher, signature.inMemory);
  mixValue(hasher, int64_t(signature.pieceTypes.size()));
  for (LirValueType type : signature.pieceTypes) mixValue(hasher, int64_t(type));
  for (int64_t offset : signature.pieceOffsets) mixValue(hasher, offset);
  mixValue(hasher, int64_t(signature.resultClass));
}

void hashFunctionSignature(const LowIrModule& module, StructuralHasher& hasher,
                           Id<LirFunction> id) {
  const LirFunction& function = module.functions[id];
  mixValue(hasher, int64_t(function.parameterTypes.size()));
  for (LirValueType type : function.parameterTypes) mixValue(hasher, int64_t(type));
  mixValue(hasher, int64_t(function.resultType));
  mixValue(hasher, int64_t(function.convention));
  mixValue(hasher, int64_t(function.keep) | int64_t(function.keepInUnit) << 1 |
                       int64_t(!function.blocks.empty()) << 2 |
                       int64_t(module.noStackCheck.contains(id)) << 3);
  hashSignature(module, hasher, function.signature);
}

void hashGlobal(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  const LirSymbol& symbol = context.module.symbols[id];
  bool isWhole = (symbol.linkage == LirLinkage::Internal || context.hashesAllData) &&
                 symbol.row >= 0 && !context.symbols[size_t(id.index)].isInProgress;
  if (symbol.linkage != LirLinkage::Internal || !isWhole) hashStringInto(hasher, symbol.name);
  if (symbol.row < 0) return;
  const LirGlobal& global = context.module.globals[{symbol.row}];
  mixValue(hasher, int64_t(global.readOnly));
  mixValue(hasher, global.alignment);
  if (!isWhole) return;
  context.symbols[size_t(id.index)].isInProgress = true;
  hashBytesInto(hasher, global.bytes);
  mixValue(hasher, global.zeroFill);
  mixValue(hasher, int64_t(global.relocations.size()));
  for (const LirRelocation& relocation : global.relocations) {
    mixValue(hasher, relocation.offset);
    mixValue(hasher, relocation.addend);
    hashSymbolInto(context, hasher, relocation.target);
  }
  const Text* text = context.module.stringObjects.find(id);
  mixValue(hasher, text != nullptr);
  if (text != nullptr) hashStringInto(hasher, *text);
  context.symbols[size_t(id.index)].isInProgress = false;
}

void hashSymbol(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  const LowIrModule& module = context.module;
  const LirSymbol& symbol = module.symbols[id];
  mixValue(hasher, int64_t(symbol.kind));
  mixValue(hasher, int64_t(symbol.linkage));
  switch (symbol.kind) {
    case LirSymbolKind::Function:
      hashStringInto(hasher, module.functions[{symbol.row}].linkName);
      return hashFunctionSignature(module, hasher, {symbol.row});
    case LirSymbolKind::Global: return hashGlobal(context, hasher, id);
    case LirSymbolKind::External: {
      const LirExternal& external = module.externals[{symbol.row}];
      for (Text text : {symbol.name, external.library, external.name, external.linkName,
                        external.glue}) {
        hashStringInto(hasher, text);
      }
      mixValue(hasher, int64_t(external.weak) | int64_t(external.maySuspend) << 1);
      return mixValue(hasher, external.importIndex);
    }
    case LirSymbolKind::Library: return hashStringInto(hasher, symbol.name);
  }
}

/// Where the node or block stands in the function. False when it belongs to another one.
bool findPlace(const std::vector<StructuralHashContext::Place>& places, int32_t generation,
               int32_t index, int32_t& position) {
  if (index < 0) {
    position = none;
    return true;
  }
  if (size_t(index) >= places.size() || places[size_t(index)].generation != generation) {
    return false;
  }
  position = places[size_t(index)].position;
  return true;
}

bool hashNode(StructuralHashContext& context, StructuralHasher& hasher, const LirNode& node) {
  const LowIrModule& module = context.module;
  auto nodePlace = [&](Id<LirNode> id, int32_t& position) {
    return findPlace(context.nodes, context.generation, id.index, position);
  };
  auto blockPlace = [&](Id<LirBlock> id, int32_t& position) {
    return findPlace(context.blocks, context.generation, id.index, position);
  };
  int32_t a, b, c, target, falseTarget;
  if (!nodePlace(node.a, a) || !nodePlace(node.b, b) || !nodePlace(node.c, c) ||
      !blockPlace(node.target, target) || !blockPlace(node.falseTarget, falseTarget)) {
    return false;
  }
  mixValue(hasher, packed(uint64_t(node.kind) | uint64_t(node.type) << 8 |
                              uint64_t(node.maySuspend) << 16 | uint64_t(node.isSlowPath) << 17,
                          uint64_t(node.code)));
  mixValue(hasher, packed(uint64_t(a), uint64_t(b)));
  mixValue(hasher, packed(uint64_t(c), uint64_t(node.operands.count)));
  mixValue(hasher, packed(uint64_t(target), uint64_t(falseTarget)));
  if (isCall(node.kind)) {
    hashSignature(module, hasher, lirCallSignature(node));
  } else {
    mixValue(hasher, node.immediate);
  }
  if (node.symbol) {
    hashSymbolInto(context, hasher, node.symbol);
  } else {
    mixValue(hasher, none);
  }
  for (Id<LirNode> operand : module.operandPool[node.operands]) {
    int32_t position;
    if (!nodePlace(operand, position)) return false;
    mixValue(hasher, position);
  }
  mixValue(hasher, node.blocks.count);
  for (Id<LirBlock> block : module.blockPool[node.blocks]) {
    int32_t position;
    if (!blockPlace(block, position)) return false;
    mixValue(hasher, position);
  }
  return true;
}

void enterPlaces(StructuralHashContext& context, Id<LirFunction> function) {
  const LowIrModule& module = context.module;
  context.generation++;
  context.nodes.resize(std::max(context.nodes.size(), size_t(module.nodes.size())));
  context.blocks.resize(std::max(context.blocks.size(), size_t(module.blocks.size())));
  int32_t blockPosition = 0;
  int32_t nodePosition = 0;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    context.blocks[size_t(block.index)] = {blockPosition++, context.generation};
    for (Id<LirNode> node : module.blocks[block].nodes) {
      context.nodes[size_t(node.index)] = {nodePosition++, context.generation};
    }
  }
}

}  // namespace

void hashBytesInto(StructuralHasher& hasher, std::span<const uint8_t> bytes) {
  mixValue(hasher, int64_t(bytes.size()));
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    mixValue(hasher, int64_t(__builtin_bswap64(readRecord<uint64_t>(bytes, 0))));
  }
  if (bytes.empty()) return;
  uint64_t last = 0;
  for (uint8_t byte : bytes) last = last << 8 | byte;
  mixValue(hasher, int64_t(last));
}

void hashModuleSettings(const LowIrModule& module, StructuralHasher& hasher) {
  for (bool flag : {module.compactCalls, module.stackChecks, module.usesThreads,
                    module.platformThreadPointer, module.x64PlatformThreadPointer,
                    module.fixedDataExports}) {
    mixValue(hasher, flag);
  }
  for (Id<LirSymbol> symbol :
       {module.runtimeBlock, module.mainRuntimeBlock, module.threadLookup, module.unwindBlock}) {
    hashStringInto(hasher, symbol ? module.symbols[symbol].name.view() : "");
  }
  for (Id<LirFunction> function :
       {module.compactCallTarget, module.threadEntryFunction, module.fiberMainFunction,
        module.segmentAllocFunction, module.stackOverflowFunction, module.cloneStartRoutine,
        module.threadTrampoline, module.fiberSwitchRoutine, module.fiberEntryRoutine,
        module.growthRoutine, module.growthReturnRoutine, module.toSystemStackRoutine,
        module.fromSystemStackRoutine, module.suspendFunction, module.unwindPushFunction,
        module.unwindPopFunction, module.unwindPeekFunction}) {
    hashStringInto(hasher, function ? module.functions[function].linkName.view() : "");
  }
}

void hashSymbolInto(StructuralHashContext& context, StructuralHasher& hasher, Id<LirSymbol> id) {
  if (size_t(id.index) >= context.symbols.size()) {
    context.symbols.resize(size_t(context.module.symbols.size()));
  }
  if (!context.symbols[size_t(id.index)].isKnown) {
    StructuralHasher own;
    hashSymbol(context, own, id);
    // What leads back to data that is being hashed has another hash when it is asked for alone.
    if (context.symbols[size_t(id.index)].isInProgress) return mixHash(hasher, own);
    context.symbols[size_t(id.index)].hash = own;
    context.symbols[size_t(id.index)].isKnown = true;
  }
  mixHash(hasher, context.symbols[size_t(id.index)].hash);
}

bool hashFunctionStructure(StructuralHashContext& context, StructuralHasher& hasher,
                           Id<LirFunction> id) {
  const LowIrModule& module = context.module;
  const LirFunction& function = module.functions[id];
  enterPlaces(context, id);
  hashStringInto(hasher, function.linkName);
  hashFunctionSignature(module, hasher, id);
  mixValue(hasher, int64_t(function.blocks.size()));
  for (Id<LirBlock> block : function.blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    mixValue(hasher, int64_t(nodes.size()));
    for (Id<LirNode> node : nodes) {
      if (!hashNode(context, hasher, module.nodes[node])) return false;
    }
  }
  return true;
}

std::vector<Id<LirNode>> functionNodeIds(const LowIrModule& module, Id<LirFunction> function) {
  std::vector<Id<LirNode>> ids;
  for (Id<LirBlock> block : module.functions[function].blocks) {
    const std::vector<Id<LirNode>>& nodes = module.blocks[block].nodes;
    ids.insert(ids.end(), nodes.begin(), nodes.end());
  }
  return ids;
}

void hashInternalSymbols(const LowIrModule& module, StructuralHasher& hasher,
                         SymbolNumbers& numbers, Id<LirFunction> function) {
  for (Id<LirBlock> block : module.functions[function].blocks) {
    for (Id<LirNode> id : module.blocks[block].nodes) {
      Id<LirSymbol> symbol = module.nodes[id].symbol;
      if (!symbol || module.symbols[symbol].linkage != LirLinkage::Internal) continue;
      numbers.add(symbol, int32_t(numbers.size()));
      mixValue(hasher, *numbers.find(symbol));
    }
  }
}

}  // namespace rung
