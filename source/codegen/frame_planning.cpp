/*
 * Gives the values of a function their registers or stack places and lays out its frame.
 * `planFrame` drives the steps: it moves and copies values, folds them, assigns registers, and
 * then gives out stack space downwards, with `end` moving from one area to the next. The steps
 * share `plan.locations`, `plan.frame` and `plan.allocator`, and each relies on what the earlier
 * ones left there, so their order matters.
 */
#include <algorithm>
#include <bit>

#include "codegen/early_moves.h"

namespace rung {
namespace {

// Bounds the slot numbers offered to the allocator. Of 600 values, those that find none of the 512
// free still get a slot each in `assignSlots`.
constexpr int maximumSharedSlots = 512;

bool contains(const std::vector<int>& numbers, int number) {
  return std::find(numbers.begin(), numbers.end(), number) != numbers.end();
}

// Notes a register to be saved, at most once, and only if the machine lists it as one to save.
// Floats get their displacement later, in `planFrame`.
void saveRegister(FunctionPlan& plan, int number, bool isFloat) {
  FunctionFrame& frame = plan.frame;
  const RegisterLists& registers = plan.machine.registers;
  if (isFloat) {
    auto same = [number](const SavedRegister& saved) { return saved.number == number; };
    if (contains(registers.savedFloats, number) &&
        std::none_of(frame.savedFloats.begin(), frame.savedFloats.end(), same)) {
      frame.savedFloats.push_back({.number = number});
    }
  } else if (contains(registers.savedIntegers, number) && !contains(frame.savedIntegers, number)) {
    frame.savedIntegers.push_back(number);
  }
}

/// Values like to be where they come as parameters and results, or go as arguments.
void preferArgumentRegisters(FunctionPlan& plan, const std::vector<Id<LirNode>>& candidates) {
  const MachineRules& machine = plan.machine;
  FunctionColumn<int8_t>& preferred = plan.allocator.preferredRegisters;
  auto prefer = [&preferred](Id<LirNode> value, int reg) {
    // The first wish stays, so the order in which nodes are visited decides between a parameter
    // register and a later argument register.
    if (value && preferred[value] == noRegister) preferred[value] = int8_t(reg);
  };
  for (Id<LirNode> id : candidates) preferred[id] = noRegister;
  forEachNode(plan, [&](Id<LirNode> id) {
    const LirNode& node = plan.at(id);
    if (node.kind == LirOpKind::Parameter) {
      prefer(id, plan.parameterPlaces[size_t(node.immediate)].reg);
    } else if (isCall(node.kind) && LirCallConvention(node.code) == LirCallConvention::Own) {
      size_t integers = 0;
      size_t floats = 0;
      for (Id<LirNode> argument : lirOperands(plan.module, node)) {
        bool isFloatArgument = isFloatNode(plan.at(argument));
        // For the arguments integer, float, integer, the numbers are 0, 1, 2 when both kinds share
        // them; otherwise the integers get 0 and 1 and the float gets 0.
        size_t number = isFloatArgument ? floats : integers;
        if (number < machine.argumentRegisters.size()) {
          prefer(argument, isFloatArgument ? int(number) : machine.argumentRegisters[number]);
        }
        integers += !isFloatArgument || machine.sharesArgumentNumbers;
        floats += isFloatArgument || machine.sharesArgumentNumbers;
      }
    }
    if (machine.resultRegister == noRegister) return;
    if (isCall(node.kind)) prefer(id, isFloatNode(node) ? 0 : machine.resultRegister);
    if (node.kind == LirOpKind::Return && node.a) {
      prefer(node.a, isFloatNode(plan.at(node.a)) ? 0 : machine.resultRegister);
    }
  });
}

/// Gives the values registers; returns those that got none.
std::vector<Id<LirNode>> assignRegisters(FunctionPlan& plan) {
  const MachineRules& machine = plan.machine;
  std::vector<Id<LirNode>> candidates;
  std::vector<Id<LirNode>> left;
  forEachNode(plan, [&](Id<LirNode> id) {
    // Values that folding placed elsewhere need no register.
    if (plan.locations[id].kind != LocationKind::Slot) return;
    LirValueType type = plan.at(id).type;
    // An 8-byte integer on a machine with 4-byte registers goes straight to `left`.
    bool fits =
        isFloat(type) || type == LirValueType::Pointer || sizeOf(type) <= machine.registerBytes;
    (fits ? candidates : left).push_back(id);
  });
  preferArgumentRegisters(plan, candidates);
  RegisterLists registers = machine.registers;
  // This changes a copy of the lists, so the reserved register is withheld from this function
  // only.
  std::erase(registers.savedIntegers, plan.reservedRegister);
  auto place = [&](std::span<const int> choice) {
    for (size_t i = 0; i < choice.size(); i++) {
      // Each call overwrites the choice before it, so a value that lost its register goes back to
      // being a slot.
      plan.locations[candidates[i]] = choice[i] == noRegister
                                          ? ValueLocation{LocationKind::Slot}
                                          : ValueLocation{LocationKind::Register, choice[i]};
    }
  };
  // At first every value counts as one that will get a register.
  for (Id<LirNode> id : candidates) plan.locations[id] = {LocationKind::Register};
  if (machine.planClobbers != nullptr) machine.planClobbers(plan);
  // The allocator hands over its choices through the callback, so that the clobbers are planned
  // again for the registers chosen.
  std::vector<int> result = allocateRegisters(plan.allocator, plan.function, plan.shape, candidates,
                                              registers, [&](std::span<const int> choice) {
                                                place(choice);
                                                machine.planClobbers(plan);
                                              });
  place(result);
  for (size_t i = 0; i < candidates.size(); i++) {
    if (result[i] == noRegister) {
      left.push_back(candidates[i]);
    } else {
      saveRegister(plan, result[i], isFloatNode(plan.at(candidates[i])));
    }
  }
  return left;
}

/// The places above the frame that the function may use, but for those that hold parameters.
std::vector<int32_t> findFreeHomes(const FunctionPlan& plan) {
  std::vector<int32_t> homes;
  if (plan.frame.usesPlatformConvention || !plan.machine.hasHomes) return homes;
  // With 32 home bytes and `firstStackArgument` 16, the places are 16, 24, 32 and 40.
  for (int32_t i = 0; i < plan.machine.homeBytes / 8; i++) {
    homes.push_back(plan.machine.firstStackArgument + 8 * i);
  }
  // This compares `data`, so `assignSlots` must have placed the stack parameters before it asks
  // for homes.
  for (Id<LirNode> id : plan.module.blocks[plan.blocks()[0]].nodes) {
    if (plan.at(id).kind == LirOpKind::Parameter && plan.locations[id].kind == LocationKind::Slot) {
      std::erase(homes, plan.locations[id].data);
    }
  }
  return homes;
}

/// Puts the values into slots, which they share when their lives do not overlap. Returns the new
/// end of the frame.
int32_t assignSlots(FunctionPlan& plan, std::vector<Id<LirNode>> values, int32_t end) {
  // Some parameters have a slot above the frame.
  std::erase_if(values, [&plan](Id<LirNode> id) {
    const LirNode& node = plan.at(id);
    if (node.kind != LirOpKind::Parameter) return false;
    int32_t offset = plan.parameterPlaces[size_t(node.immediate)].offset;
    // The parameter stays where it came, which costs no space in the frame.
    if (offset >= 0) plan.locations[id].data = plan.machine.firstStackArgument + offset;
    return offset >= 0;
  });
  // The few groups of floats take two slots each for themselves.
  std::erase_if(values, [&plan, &end](Id<LirNode> id) {
    bool isWide = sizeOf(plan.at(id).type) > 8;
    if (isWide) plan.locations[id].data = end -= sizeOf(plan.at(id).type);
    return isWide;
  });
  if (values.empty()) return end;
  // Slot numbers pose as registers, so the allocator finds which values can share one.
  RegisterLists slots{.areSlots = true};
  for (int i = 0; i < std::min(int(values.size()), maximumSharedSlots); i++) {
    slots.savedIntegers.push_back(i);
  }
  plan.allocator.singleClass = true;
  // Old wishes name registers, but the numbers now stand for slots.
  for (Id<LirNode> value : values) plan.allocator.preferredRegisters[value] = noRegister;
  std::vector<int> result =
      allocateRegisters(plan.allocator, plan.function, plan.shape, values, slots);
  plan.allocator.singleClass = false;
  int count = 0;
  for (int slot : result) count = std::max(count, slot + 1);
  std::vector<int32_t> homes = findFreeHomes(plan);
  for (size_t i = 0; i < values.size(); i++) {
    // A value without a shared slot gets a new number behind the highest one used.
    int slot = result[i] == noRegister ? count++ : result[i];
    // The first numbers go to the homes, the rest below `end`. With two homes and `end` -16, slot
    // 2 is at -24 and slot 3 at -32.
    plan.locations[values[i]].data =
        slot < int(homes.size()) ? homes[size_t(slot)] : end - 8 * (slot + 1 - int(homes.size()));
  }
  // When the homes hold all slots, the frame does not grow.
  return end - 8 * std::max(count - int(homes.size()), 0);
}

/// Gives each register that calls must not destroy a slot. Returns the new end of the frame.
int32_t placeKeptRegisters(FunctionPlan& plan, int32_t end) {
  RegisterSets kept;
  // The sets of all calls are joined, so a register kept across several calls has one slot.
  for (const auto& entry : plan.allocator.keptAcrossCalls) {
    kept.integers |= entry.value.saved.integers;
    kept.floats |= entry.value.saved.floats;
  }
  auto place = [&end](std::vector<SavedRegister>& places, uint32_t registers) {
    // Each round takes the lowest set bit and clears it: 0b1010 gives registers 1 and 3, at -40
    // and -48 when `end` was -32.
    for (; registers != 0; registers &= registers - 1) {
      places.push_back({.number = std::countr_zero(registers), .displacement = end -= 8});
    }
  };
  place(plan.frame.keptIntegers, kept.integers);
  place(plan.frame.keptFloats, kept.floats);
  return end;
}

}  // namespace

void planFrame(FunctionPlan& plan) {
  const MachineRules& machine = plan.machine;
  FunctionFrame& frame = plan.frame;
  // Everything but these two fields starts afresh, so nothing from an earlier plan remains in the
  // frame.
  frame = {.usesPlatformConvention = frame.usesPlatformConvention,
           .misalignment = frame.misalignment};
  std::vector<EarlyConstant> earlyConstants;
  if (machine.registerBytes == 8) earlyConstants = moveConstantsBeforeBranches(plan);
  // This can add copies of values to the blocks, so it comes before allocation begins and the
  // locations are restarted.
  separateEarlyValues(plan);
  beginRegisterAllocation(plan.allocator, plan.function);
  plan.locations.restart({});
  plan.uses.restart({});
  plan.allocator.keptAcrossCalls.clear();
  foldValues(plan);
  std::vector<Id<LirNode>> spilled = assignRegisters(plan);
  settleEarlyConstants(plan, earlyConstants);
  // Values that have no location by now must not take up a slot.
  std::erase_if(spilled, [&plan](Id<LirNode> value) {
    return plan.locations[value].kind == LocationKind::None;
  });
  if (machine.leavesResults && !spilled.empty()) {
    foldSpilledResults(plan);
    std::erase_if(spilled, [&plan](Id<LirNode> value) {
      return plan.locations[value].kind == LocationKind::Result;
    });
  }
  // `assignRegisters` never hands out the reserved register, so it has to be noted here, before
  // the saved registers are counted.
  if (frame.usesPlatformConvention && plan.reservedRegister != noRegister) {
    saveRegister(plan, plan.reservedRegister, false);
  }

  // Displacements are negative: `end` is where the frame ends so far.
  int32_t end = -int32_t(frame.savedIntegers.size()) * machine.registerBytes;
  auto alignEnd = [&frame](int32_t value, int32_t alignment) {
    // Rounds down to a place that is `misalignment` above a multiple of `alignment`, a power of
    // two. With 16 and 8, -20 becomes -24; without misalignment it becomes -32.
    return ((value - frame.misalignment) & -alignment) + frame.misalignment;
  };
  if (frame.usesPlatformConvention) {
    end -= int32_t(plan.parameterPlaces.size()) * 8;
    frame.platformParameters = end;
  }
  // The home bytes are the least that is set aside, even when no call needs more.
  int32_t argumentBytes = machine.homeBytes;
  int32_t callAreaBytes = 0;
  forEachNode(plan, [&](Id<LirNode> id) {
    const LirNode& node = plan.at(id);
    if (node.kind == LirOpKind::StackSlot) {
      frame.hasObjects = true;
      // `code` is the alignment of the object; 0 counts as 1, since the mask needs a positive
      // number.
      end = alignEnd(end - int32_t(node.immediate), std::max(node.code, 1));
      plan.locations[id].data = end;
    } else if (isCall(node.kind)) {
      frame.makesCalls = true;
      // Calls share one area, so the largest need counts, not the sum.
      argumentBytes = std::max(argumentBytes, machine.argumentBytes(plan, node));
      callAreaBytes = std::max(callAreaBytes, machine.callAreaBytes(plan, node));
    }
  });
  end = assignSlots(plan, std::move(spilled), alignEnd(end, 8));
  end = placeKeptRegisters(plan, end);
  // The list is complete once registers are assigned; only the places are filled in here.
  for (SavedRegister& saved : frame.savedFloats) {
    end = alignEnd(end - machine.savedFloatBytes, machine.savedFloatBytes);
    saved.displacement = end;
  }
  end -= callAreaBytes;
  frame.callArea = end;
  // The argument space lies lowest. With `end` -72 and 32 argument bytes, -104 is rounded to -112
  // and the size is 112; with a misalignment of 8 it stays 104.
  frame.size = -alignEnd(end - argumentBytes, 16);
}

}  // namespace rung
