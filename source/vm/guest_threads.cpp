/*
 * Keeps the threads of the program, of which one is current at a time, and switches between them
 * on request. Spawning only records the stack and start function; the first switch to a thread
 * sets up its call stack and position, and later ones leave what was saved. The limits of the
 * current thread are also held in the context, so whatever changes them has to update both. Call
 * records grow by doubling and stacks by pieces from the guest heap. Ended threads are kept and
 * used again with their call records.
 */
#include <algorithm>

#include "support/text.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

constexpr size_t firstCallDepth = 64;
constexpr size_t spareRecords = 2;
constexpr size_t maximumCallRecords = 1 << 26;  // of all threads together: 2 GiB

/// Each piece of a stack has twice the size of the one before, up to 16 MiB. The heap, which gives
/// out powers of two, puts 16 bytes in front.
uint64_t segmentBytes(size_t index) {
  // The first piece has 65520 bytes, which with the 16 in front fill a heap block of 64 KiB.
  return (uint64_t(0x10000) << std::min<size_t>(index, 8)) - 16;
}

bool setCallDepth(VmContext& context, GuestThread& thread, size_t depth) {
  // The new depth must not be below the present one, as the difference is unsigned. Ended threads
  // stay in the total, because they keep their records.
  size_t added = depth + spareRecords - thread.callStack.size();
  if (context.callRecordCount + added > maximumCallRecords) return false;
  context.callRecordCount += added;
  thread.callStack.resize(depth + spareRecords);
  return true;
}

}  // namespace

const FunctionEntry* findFunctionEntry(const VmContext& context, GuestAddress address) {
  // An address before the table wraps around to a huge offset, which the test of the index
  // refuses.
  GuestAddress offset = address - guestAddress(context.functions.data());
  if (offset % sizeof(FunctionEntry) != 0) return nullptr;
  uint64_t index = offset / sizeof(FunctionEntry);
  return index < context.functions.size() ? &context.functions[index] : nullptr;
}

GuestThread* newGuestThread(VmContext& context, int64_t handle, GuestAddress stackBase,
                            GuestAddress stackLimit, const FunctionEntry* startFunction) {
  if (context.endedThreads.empty()) {
    auto created = std::make_unique<GuestThread>();
    if (!setCallDepth(context, *created, firstCallDepth)) return nullptr;
    // A new thread goes the same way as an ended one: it is put on the list and taken off again
    // below.
    context.endedThreads.push_back(created.get());
    context.threads.push_back(std::move(created));
  }
  GuestThread* thread = context.endedThreads.back();
  context.endedThreads.pop_back();
  thread->handle = handle;
  thread->stackBase = stackBase;
  thread->stackLimit = stackLimit;
  thread->startFunction = startFunction;
  // Makes the next switch set up the call stack, which may still hold records of an ended thread.
  thread->started = false;
  context.threadsByHandle[handle] = thread;
  return thread;
}

void setCurrentThread(VmContext& context, GuestThread& thread) {
  context.currentThread = &thread;
  context.stackLimit = thread.stackLimit;
  context.callStackLimit = thread.callStack.data() + thread.callStack.size() - spareRecords;
}

void endGuestThread(VmContext& context, int64_t handle) {
  GuestThread* thread = context.threadsByHandle.valueOr(handle, nullptr);
  // An unknown handle is ignored, and the current thread and the main one cannot be ended.
  if (thread == nullptr || thread == context.currentThread || thread == context.threads[0].get()) {
    return;
  }
  for (const GuestSegment& segment : thread->segments) freeGuestMemory(context, segment.memory);
  thread->segments.clear();
  context.threadsByHandle.remove(handle);
  context.endedThreads.push_back(thread);
}

bool spawnGuestThread(VmContext& context, int64_t handle, GuestAddress stackLow,
                      GuestAddress stackHigh, GuestAddress startFunction) {
  const FunctionEntry* entry = findFunctionEntry(context, startFunction);
  // Handle 0 belongs to the main thread until its first switch. The frame of the start function
  // has to fit, as the stack begins with it.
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
  // The main thread keeps its new name even when the target is unknown, and the current thread
  // stays the same.
  if (target == nullptr) return false;
  setCurrentThread(context, *target);
  if (!target->started) {
    target->started = true;
    // An empty record lies at the bottom, and the pointer starts above it.
    target->callStack[0] = {};
    target->callStackPointer = target->callStack.data() + 1;
    target->savedFrame = guestPointer(target->stackBase);
    target->savedFunction = target->startFunction;
    target->savedPosition = target->startFunction->code;
  }
  return true;
}

bool growCallStack(VmContext& context) {
  GuestThread& thread = *context.currentThread;
  size_t depth = thread.callStack.size() - spareRecords;
  // The depth is compared for equality, so `callDepth` has to be reachable from 64 by doubling.
  if (depth == callDepth || !setCallDepth(context, thread, depth * 2)) return false;
  // Resizing may move the records, so the limit is worked out again. A caller that holds pointers
  // into the old ones has to do the same.
  setCurrentThread(context, thread);
  return true;
}

uint8_t* addStackSegment(VmContext& context, uint64_t frameBytes) {
  GuestThread& thread = *context.currentThread;
  // A frame larger than the next piece gets a piece of its own size.
  uint64_t bytes = std::max(segmentBytes(thread.segments.size()), frameBytes);
  GuestAddress memory = allocateGuestMemory(context, int64_t(bytes));
  if (memory == 0) return nullptr;
  thread.segments.push_back({memory, thread.stackLimit});
  context.stackLimit = thread.stackLimit = memory + bytes;
  return guestPointer(memory);
}

bool removeStackSegment(VmContext& context) {
  GuestThread& thread = *context.currentThread;
  if (thread.segments.empty()) return false;
  freeGuestMemory(context, thread.segments.back().memory);
  // Puts back the limit from before the piece was added, which is right only because pieces go in
  // the reverse order.
  context.stackLimit = thread.stackLimit = thread.segments.back().previousLimit;
  thread.segments.pop_back();
  return true;
}

int64_t raiseVmTrap(VmContext& context, std::string_view text, const uint64_t* position) {
  // The first error stays; a later one does not replace it.
  if (!context.error.empty()) return -1;
  const FunctionEntry* holder = nullptr;
  for (const FunctionEntry& function : context.functions) {
    // The holder is the function with the highest start below the position. With starts at 100 and
    // 200, position 250 belongs to the second and 200 still to the first.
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
