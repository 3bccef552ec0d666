#include <algorithm>

#include "support/text.h"
#include "vm/vm_context.h"

namespace rung {

const FunctionEntry* findFunctionEntry(const VmContext& context, GuestAddress address) {
  GuestAddress offset = address - guestAddress(context.functions.data());
  if (offset % sizeof(FunctionEntry) != 0) return nullptr;
  uint64_t index = offset / sizeof(FunctionEntry);
  return index < context.functions.size() ? &context.functions[index] : nullptr;
}

namespace {

bool isGuestThread(const VmContext& context, size_t index, int64_t handle) {
  return context.threads[index]->inUse && context.threads[index]->handle == handle;
}

}  // namespace

size_t newGuestThread(VmContext& context, int64_t handle, GuestAddress stackBase,
                      GuestAddress stackLimit, const FunctionEntry* startFunction) {
  size_t index = context.threads.size();
  if (context.freeThreads.empty()) {
    context.threads.push_back(std::make_unique<GuestThread>());
  } else {
    std::pop_heap(context.freeThreads.begin(), context.freeThreads.end());
    index = context.freeThreads.back();
    context.freeThreads.pop_back();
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
  size_t& known = context.threadsByHandle[handle];
  if (index < known || !isGuestThread(context, known, handle)) known = index;
  return index;
}

void releaseGuestThread(VmContext& context, size_t index) {
  if (index == 0 || index == context.currentThread || index >= context.threads.size()) return;
  GuestThread& thread = *context.threads[index];
  if (!thread.inUse) return;
  context.threadsByHandle.remove(thread.handle);
  thread.inUse = false;
  thread.handle = 0;
  context.freeThreads.push_back(index);
  std::push_heap(context.freeThreads.begin(), context.freeThreads.end());
}

size_t findGuestThread(const VmContext& context, int64_t handle) {
  const size_t* known = context.threadsByHandle.find(handle);
  if (known != nullptr && isGuestThread(context, *known, handle)) return *known;
  size_t index = 0;
  while (index < context.threads.size() && !isGuestThread(context, index, handle)) index++;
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
