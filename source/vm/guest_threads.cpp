#include <new>

#include "support/text.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

/// More than fit into the memory of the program with the smallest stacks that are of use.
constexpr size_t maximumThreads = 1 << 20;

}  // namespace

const FunctionEntry* findFunctionEntry(const VmContext& context, GuestAddress address) {
  GuestAddress offset = address - guestAddress(context.functions.data());
  if (offset % sizeof(FunctionEntry) != 0) return nullptr;
  uint64_t index = offset / sizeof(FunctionEntry);
  return index < context.functions.size() ? &context.functions[index] : nullptr;
}

GuestThread* newGuestThread(VmContext& context, int64_t handle, GuestAddress stackBase,
                            GuestAddress stackLimit, const FunctionEntry* startFunction) {
  if (context.endedThreads.empty()) {
    if (context.threads.size() == maximumThreads) return nullptr;
    std::unique_ptr<CallRecord[]> callStack(new (std::nothrow) CallRecord[callDepth + 2]);
    if (callStack == nullptr) return nullptr;
    context.threads.push_back(std::make_unique<GuestThread>());
    context.threads.back()->callStack = std::move(callStack);
    context.endedThreads.push_back(context.threads.back().get());
  }
  GuestThread* thread = context.endedThreads.back();
  context.endedThreads.pop_back();
  thread->handle = handle;
  thread->stackBase = stackBase;
  thread->stackLimit = stackLimit;
  thread->startFunction = startFunction;
  thread->started = false;
  context.threadsByHandle[handle] = thread;
  return thread;
}

void endGuestThread(VmContext& context, int64_t handle) {
  GuestThread* thread = context.threadsByHandle.valueOr(handle, nullptr);
  if (thread == nullptr || thread == context.currentThread || thread == context.threads[0].get()) {
    return;
  }
  context.threadsByHandle.remove(handle);
  context.endedThreads.push_back(thread);
}

bool spawnGuestThread(VmContext& context, int64_t handle, GuestAddress stackLow,
                      GuestAddress stackHigh, GuestAddress startFunction) {
  const FunctionEntry* entry = findFunctionEntry(context, startFunction);
  if (handle == 0 || context.threadsByHandle.contains(handle) || stackHigh <= stackLow ||
      !context.memory.holds(stackLow, stackHigh - stackLow) || entry == nullptr ||
      entry->code == nullptr || entry->totalFrameBytes > stackHigh - stackLow) {
    return false;
  }
  return newGuestThread(context, handle, stackLow, stackHigh, entry) != nullptr;
}

bool switchGuestThread(VmContext& context, int64_t ownHandle, int64_t targetHandle) {
  GuestThread& running = *context.currentThread;
  if (running.handle == 0) {  // the main thread gets its name
    context.threadsByHandle.remove(0);
    running.handle = ownHandle;
    context.threadsByHandle[ownHandle] = &running;
  }
  GuestThread* target = context.threadsByHandle.valueOr(targetHandle, nullptr);
  if (target == nullptr) return false;
  context.currentThread = target;
  context.stackLimit = target->stackLimit;
  context.callStackLimit = target->callStack.get() + callDepth;
  if (!target->started) {
    target->started = true;
    target->callStack[0] = {};
    target->callStackPointer = target->callStack.get() + 1;
    target->savedFrame = guestPointer(target->stackBase);
    target->savedFunction = target->startFunction;
    target->savedPosition = target->startFunction->code;
  }
  return true;
}

int64_t raiseVmTrap(VmContext& context, std::string_view text, const uint64_t* position) {
  if (!context.error.empty()) return -1;
  const FunctionEntry* holder = nullptr;
  for (const FunctionEntry& function : context.functions) {
    if (function.code == nullptr || function.code >= position) continue;
    if (holder == nullptr || function.code > holder->code) holder = &function;
  }
  context.error =
      holder == nullptr
          ? std::string(text)
          : joinTexts(text, " in ", context.image.functions[size_t(holder->index)].name);
  return -1;
}

}  // namespace rung
