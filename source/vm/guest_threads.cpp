#include "support/text.h"
#include "vm/vm_context.h"

namespace rung {

const FunctionEntry* findFunctionEntry(const VmContext& context, GuestAddress address) {
  GuestAddress offset = address - guestAddress(context.functions.data());
  if (offset % sizeof(FunctionEntry) != 0) return nullptr;
  uint64_t index = offset / sizeof(FunctionEntry);
  return index < context.functions.size() ? &context.functions[index] : nullptr;
}

size_t newGuestThread(VmContext& context, int64_t handle, GuestAddress stackBase,
                      GuestAddress stackLimit, const FunctionEntry* startFunction) {
  size_t index = context.threads.size();
  while (index > 0 && context.threads[index - 1]->inUse) index--;
  if (index == 0) {
    index = context.threads.size();
    context.threads.push_back(std::make_unique<GuestThread>());
  } else {
    index--;
  }
  GuestThread& thread = *context.threads[index];
  if (thread.callStack == nullptr) {
    thread.callStack = std::make_unique_for_overwrite<CallRecord[]>(callDepth + 2);
  }
  thread.handle = handle;
  thread.stackBase = stackBase;
  thread.stackLimit = stackLimit;
  thread.callStackPointer = thread.callStack.get();
  thread.savedFrame = guestPointer(stackBase);
  thread.startFunction = startFunction;
  thread.started = false;
  thread.inUse = true;
  return index;
}

void releaseGuestThread(VmContext& context, size_t index) {
  if (index == 0 || index == context.currentThread || index >= context.threads.size()) return;
  context.threads[index]->inUse = false;
  context.threads[index]->handle = 0;
}

size_t findGuestThread(const VmContext& context, int64_t handle) {
  size_t index = 0;
  while (index < context.threads.size() &&
         !(context.threads[index]->inUse && context.threads[index]->handle == handle)) {
    index++;
  }
  return index;
}

bool spawnGuestThread(VmContext& context, int64_t handle, GuestAddress stackLow,
                      GuestAddress stackHigh, GuestAddress startFunction) {
  const FunctionEntry* entry = findFunctionEntry(context, startFunction);
  if (handle == 0 || stackHigh <= stackLow || entry == nullptr || entry->code == nullptr ||
      !context.memory.holds(stackLow, stackHigh - stackLow)) {
    return false;
  }
  newGuestThread(context, handle, stackLow, stackHigh, entry);
  return true;
}

int64_t raiseVmTrap(VmContext& context, std::string_view text, const uint64_t* position) {
  if (!context.error.empty()) return -1;
  const FunctionEntry* holder = nullptr;
  for (const FunctionEntry& function : context.functions) {
    if (function.code == nullptr || function.code > position) continue;
    if (holder == nullptr || function.code > holder->code) holder = &function;
  }
  context.error =
      holder == nullptr
          ? std::string(text)
          : joinTexts(text, " in ", context.image.functions[size_t(holder->index)].name);
  return -1;
}

}  // namespace rung
