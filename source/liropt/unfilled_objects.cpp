/*
 * Turns calls of `ObjectAlloc` into calls of `ObjectTake` where the nodes that follow in the same
 * block write all words of the fields before anything could see them. A mask with one bit for each
 * word keeps track of what is still unwritten, and the object qualifies when the mask runs empty.
 * Reaching the end of the block or the bound on nodes first leaves the call as it is.
 */
#include <algorithm>

#include "lir/runtime_layout.h"
#include "liropt/module_passes.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr size_t maximumNodes = 64;  // to look at for each object
constexpr int64_t wordSize = 8;
// 64 words, one for each bit of the mask.
constexpr int64_t maximumSize = 64 * wordSize;

/// A bit for each word from `begin` up to `end`, as far as these lie in whole words.
uint64_t wordsBetween(int64_t begin, int64_t end) {
  uint64_t words = 0;
  // Rounds inwards: from 12 to 32 gives the words at 16 and 24, so bits 2 and 3. Two stores of 4
  // bytes into one word therefore clear no bit.
  for (int64_t at = alignUp(begin, wordSize); at + wordSize <= end; at += wordSize) {
    words |= uint64_t(1) << (at / wordSize);
  }
  return words;
}

/// Whether the nodes behind the making of an object write all its fields before anybody can read
/// one, and before anything can end the program.
bool areFieldsWritten(const LirOptimizer& optimizer, Id<LirNode> object, int64_t size,
                      std::span<const Id<LirNode>> behind) {
  uint64_t missing = wordsBetween(Object::firstField, size);
  auto isInObject = [&](Id<LirNode> value) {
    return value && addressRoot(optimizer, value) == object;
  };
  for (Id<LirNode> id : behind.first(std::min(behind.size(), maximumNodes))) {
    const LirNode& node = nodeAt(optimizer, id);
    bool isStore = node.kind == LirOpKind::Store;
    if (isStore || node.kind == LirOpKind::Copy || node.kind == LirOpKind::Fill) {
      // Storing the object's own address, or copying out of it, would let unwritten fields be
      // seen.
      if (isInObject(isStore ? node.a : node.b)) return false;
      SplitAddress place = splitAddress(optimizer, isStore ? node.b : node.a);
      if (place.base != object || place.offset < Object::firstField) continue;
      int64_t written = isStore ? sizeOf(node.type) : node.immediate;
      // Cut off at the size of the object, which also keeps the shift below 64.
      missing &= ~wordsBetween(place.offset, std::min(place.offset + written, size));
      // Whatever follows may read the object freely, so the search can stop here.
      if (missing == 0) return true;
    } else if (node.kind == LirOpKind::Load) {
      if (isInObject(node.a)) return false;
    } else if (node.kind != LirOpKind::Offset && !isConstant(node.kind) &&
               (!isNumberable(optimizer, id) || isInObject(node.a) || isInObject(node.b) ||
                isInObject(node.c))) {
      // Other nodes pass if they are numberable and don't take the object. Offsets pass in any
      // case, because `isInObject` traces what they yield back to the object.
      return false;
    }
  }
  return false;
}

}  // namespace

void leaveNewObjectsUnfilled(LirOptimizer& optimizer) {
  Id<LirFunction> filled = findLibraryFunction(optimizer.module, RuntimeFunction::ObjectAlloc);
  Id<LirFunction> unfilled = findLibraryFunction(optimizer.module, RuntimeFunction::ObjectTake);
  if (!filled || !unfilled) return;
  for (const LirFunction& function : optimizer.module.functions) {
    for (Id<LirBlock> block : function.blocks) {
      std::span<const Id<LirNode>> nodes = optimizer.module.blocks[block].nodes;
      for (size_t i = 0; i < nodes.size(); i++) {
        if (calleeFunction(optimizer, nodes[i]) != filled) continue;
        LirNode& call = optimizer.module.nodes[nodes[i]];
        const LirNode& size = nodeAt(optimizer, lirOperand(optimizer.module, call, 0));
        // The size must be whole words, since the mask leaves out a partial one: with 20 bytes,
        // the last 4 would go unnoticed.
        if (size.kind == LirOpKind::IntConstant && size.immediate <= maximumSize &&
            size.immediate % wordSize == 0 &&
            areFieldsWritten(optimizer, nodes[i], size.immediate, nodes.subspan(i + 1))) {
          // Just the callee changes; the arguments stay as they are.
          call.symbol = optimizer.module.functions[unfilled].symbol;
        }
      }
    }
  }
}

}  // namespace rung
