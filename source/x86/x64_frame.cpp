/*
 * Lays out the stack frame of a function and gives its values registers or slots. planFrame lets
 * foldValues settle which values need a place, assignRegisters hands out registers, and
 * assignSlots places what is left over. The frame then grows downward through one running
 * displacement: pushed registers, platform parameters, stack objects, slots, saved floats, the
 * platform area and the arguments of calls. Registers come first because the number of pushed ones
 * decides where the rest begins.
 */
#include <algorithm>

#include "x86/x64_generator.h"

namespace rung {
namespace {

// Bounds the slots offered for sharing; values that find none of them free get one each.
constexpr int maximumSharedSlots = 512;

/// Integers first, then floats, by their numbers in either bank.
const RegisterLists allRegisters{
    .savedIntegers = {r15, r14, r13, r12, rdi, rsi, rbx},
    .savedFloats = {15, 14, 13, 12, 11, 10, 9, 8, 7, 6},
    .scratchIntegers = {r9, r8},
    .scratchFloats = {5, 4},
    .guardedIntegers = {rcx, r10, rdx, r11},
};

// The alignment must be a power of 2. Negative values move away from zero, so the frame grows:
// alignDown(-20, 16) is -32.
constexpr int32_t alignDown(int32_t value, int32_t alignment) { return value & -alignment; }

template <typename Visit>
void forEachNode(const X64Generator& generator, Visit visit) {
  for (Id<LirBlock> block : generator.module.functions[generator.function].blocks) {
    for (Id<LirNode> node : generator.module.blocks[block].nodes) visit(node);
  }
}

// Many values can share a register, so each is noted once. Scratch and guarded registers are
// passed over, as they are not among those to keep.
void saveRegister(X64Frame& frame, int number, bool isFloat) {
  if (isFloat) {
    if (number < 6) return;
    auto same = [number](const SavedRegister& saved) { return saved.number == number; };
    if (std::none_of(frame.savedFloats.begin(), frame.savedFloats.end(), same)) {
      frame.savedFloats.push_back({.number = number});
    }
    return;
  }
  const std::vector<int>& kept = allRegisters.savedIntegers;
  if (std::find(kept.begin(), kept.end(), number) != kept.end() &&
      std::find(frame.pushed.begin(), frame.pushed.end(), number) == frame.pushed.end()) {
    frame.pushed.push_back(number);
  }
}

/// Values like to be where they come as parameters, or go as arguments.
void preferArgumentRegisters(X64Generator& generator, const std::vector<Id<LirNode>>& candidates) {
  Column<LirNode, int8_t>& preferred = generator.allocator.preferredRegisters;
  for (Id<LirNode> id : candidates) preferred[id] = noRegister;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind == LirOpKind::Parameter && !generator.frame.usesPlatformConvention) {
      // The immediate is the position of the parameter, from 0; those from the fifth on come on
      // the stack and have no preference.
      if (node.immediate < 4) preferred[id] = int8_t(x64ArgumentRegisters[node.immediate]);
    } else if (isCall(node.kind) && LirCallConvention(node.code) == LirCallConvention::Own) {
      std::span<const Id<LirNode>> arguments = lirOperands(generator.module, node);
      for (size_t i = 0; i < std::min<size_t>(arguments.size(), 4); i++) {
        // The first wish stands: a value that is the second argument of one call and the first of
        // a later one prefers rdx.
        if (preferred[arguments[i]] == noRegister) {
          preferred[arguments[i]] = int8_t(x64ArgumentRegisters[i]);
        }
      }
    }
  });
}

/// Gives the values registers; returns those that got none.
std::vector<Id<LirNode>> assignRegisters(X64Generator& generator) {
  std::vector<Id<LirNode>> candidates;
  forEachNode(generator, [&](Id<LirNode> id) {
    if (generator.locations[id].kind == X64LocationKind::Slot) candidates.push_back(id);
  });
  preferArgumentRegisters(generator, candidates);
  RegisterLists registers = allRegisters;
  if (generator.keepsBlockInRegister()) {
    registers.savedIntegers.erase(registers.savedIntegers.begin());
  }
  // Writes a choice into the locations, where planClobbers looks for the operands. It runs for
  // each choice the allocator tries, since which registers an operation destroys depends on where
  // its operands are.
  auto place = [&](std::span<const int> choice) {
    for (size_t i = 0; i < choice.size(); i++) {
      generator.locations[candidates[i]] = choice[i] == noRegister
                                               ? X64Location{X64LocationKind::Slot}
                                               : X64Location{X64LocationKind::Register, choice[i]};
    }
  };
  // At first every value counts as one that will get a register.
  for (Id<LirNode> id : candidates) generator.locations[id] = {X64LocationKind::Register};
  planClobbers(generator);
  std::vector<int> result =
      allocateRegisters(generator.allocator, generator.function, generator.shape, candidates,
                        registers, [&](std::span<const int> choice) {
                          place(choice);
                          planClobbers(generator);
                        });
  // Makes the locations match the returned choice, whichever was tried last.
  place(result);
  std::vector<Id<LirNode>> left;
  for (size_t i = 0; i < candidates.size(); i++) {
    if (result[i] == noRegister) {
      left.push_back(candidates[i]);
    } else {
      saveRegister(generator.frame, result[i], isFloatNode(generator.at(candidates[i])));
    }
  }
  return left;
}

/// Puts the values into slots, which they share when their lives do not overlap. Returns the new
/// end of the frame.
int32_t assignSlots(X64Generator& generator, std::vector<Id<LirNode>> values, int32_t end) {
  // Parameters have a slot above the frame.
  std::erase_if(values, [&generator](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind != LirOpKind::Parameter || generator.frame.usesPlatformConvention) return false;
    // Saved rbp and return address take the first 16 bytes. Parameter 4 is at 16 + 32 = 48, just
    // above the 32 free bytes, and the first four have their slots in those bytes.
    generator.locations[id].data = int32_t(16 + 8 * node.immediate);
    return true;
  });
  if (values.empty()) return end;
  RegisterLists slots;
  for (int i = 0; i < std::min(int(values.size()), maximumSharedSlots); i++) {
    slots.savedIntegers.push_back(i);
  }
  // Slots are numbered like registers and run through the same allocator. Integers and floats both
  // fit the 8 bytes, so they share one class.
  generator.allocator.singleClass = true;
  // The old preferences are register numbers and would be taken for slot numbers.
  for (Id<LirNode> value : values) generator.allocator.preferredRegisters[value] = noRegister;
  std::vector<int> result =
      allocateRegisters(generator.allocator, generator.function, generator.shape, values, slots);
  generator.allocator.singleClass = false;
  int count = 0;
  for (int slot : result) count = std::max(count, slot + 1);
  for (size_t i = 0; i < values.size(); i++) {
    // A value without a shared slot gets a new one behind the highest in use. With end at -40,
    // slot 0 lies at -48 and slot 1 at -56.
    int slot = result[i] == noRegister ? count++ : result[i];
    generator.locations[values[i]].data = end - 8 * (slot + 1);
  }
  return end - 8 * count;
}

}  // namespace

// An empty id gives false. Instructions extend the 32 bits by their sign, so a 64-bit 2147483648
// does not fit while -2147483648 does.
bool isImmediate(const X64Generator& generator, Id<LirNode> value) {
  return value && generator.at(value).kind == LirOpKind::IntConstant &&
         fitsInt32(generator.at(value).immediate);
}

void planFrame(X64Generator& generator) {
  const LirFunction& function = generator.module.functions[generator.function];
  // The reset also drops the registers noted for the previous function, and the convention, which
  // is therefore worked out again.
  X64Frame& frame = generator.frame = {};
  frame.usesPlatformConvention =
      !generator.isWindows() && function.convention != LirCallConvention::Own;
  int32_t nodeCount = generator.module.nodes.size();
  generator.locations.growTo(nodeCount, {});
  generator.uses.growTo(nodeCount, {});
  growRegisterAllocator(generator.allocator);
  foldValues(generator);
  std::vector<Id<LirNode>> spilled = assignRegisters(generator);
  // A foreign caller expects r15 back, but assignRegisters took it off its list and so never notes
  // it.
  if (frame.usesPlatformConvention && generator.keepsBlockInRegister()) {
    saveRegister(frame, r15, false);
  }

  // Displacements are negative: `end` is where the frame ends so far.
  int32_t end = -int32_t(frame.pushed.size()) * 8;
  if (frame.usesPlatformConvention) {
    end -= int32_t(function.parameterTypes.size()) * 8;
    frame.platformParameters = end;
  }
  int32_t argumentBytes = 32;
  int32_t platformBytes = 0;
  forEachNode(generator, [&](Id<LirNode> id) {
    const LirNode& node = generator.at(id);
    if (node.kind == LirOpKind::StackSlot) {
      frame.hasObjects = true;
      // The code is the alignment. At 0 the mask would be 0 and put the object at displacement 0,
      // hence the 1. From -24, 20 bytes aligned to 16 go to -48.
      end = alignDown(end - int32_t(node.immediate), std::max(node.code, 1));
      generator.locations[id].data = end;
    } else if (isCall(node.kind)) {
      frame.makesCalls = true;
      // One area serves all calls, so the largest counts: six arguments need 48 bytes, and fewer
      // than five still the 32 free ones.
      argumentBytes = std::max(argumentBytes, 8 * node.operands.count);
      platformBytes = std::max(platformBytes, platformAreaSize(node));
    }
  });
  // Objects can leave the end at any byte, so it is aligned again for the 8-byte slots.
  end = assignSlots(generator, std::move(spilled), alignDown(end, 8));
  for (SavedRegister& saved : frame.savedFloats) {
    // A whole xmm register takes 16 bytes, on a 16-byte boundary.
    end = alignDown(end - 16, 16);
    saved.displacement = end;
  }
  end -= platformBytes;
  frame.platformArea = end;
  // The arguments lie lowest, where a called function looks for them. From an end of -56, 32 bytes
  // lead to -88, rounded to -96: a size of 96, which includes the pushed registers.
  frame.size = -alignDown(end - argumentBytes, 16);
}

}  // namespace rung
