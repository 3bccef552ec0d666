#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/map.h"
#include "vm/host_functions.h"
#include "vm/program_image.h"

namespace rung {

/// Addresses that the program sees are addresses of the host. All of them pass one of the checks
/// of `GuestMemory` before anything is read or written there.
using GuestAddress = uint64_t;

/// The one block in which the data, the stacks and the heap of the program lie.
struct GuestMemory {
  GuestAddress base = 0;
  uint64_t size = 0;  // how many bytes from `base` on can be accessed

  bool holds(GuestAddress address, uint64_t length) const {
    return address - base <= size && length <= size - (address - base);
  }
};

inline uint8_t* guestPointer(GuestAddress address) { return std::bit_cast<uint8_t*>(address); }
inline GuestAddress guestAddress(const void* pointer) {
  return std::bit_cast<GuestAddress>(pointer);
}

/// A pointer to a function is the address of its entry.
struct FunctionEntry {
  const uint64_t* code = nullptr;  // null: it has none
  uint64_t totalFrameBytes = 0;    // slots and stack objects
  uint64_t slotFrameBytes = 0;
  int64_t index = 0;
};
static_assert(sizeof(FunctionEntry) == 32);

struct CallRecord {
  const uint64_t* returnAddress;  // null at the bottom and where a piece of stack begins
  uint8_t* callerFrame;
  int64_t destination;  // the slot in the caller's frame that gets the result
  const FunctionEntry* callerFunction;
};
static_assert(sizeof(CallRecord) == 32);

/// A further piece of a thread's stack, for calls that do not fit any more.
struct GuestSegment {
  GuestAddress memory = 0;
  GuestAddress previousLimit = 0;
};

/// How deep calls can nest.
constexpr int64_t callDepth = 65536;

/// Threads of the program take turns on the thread of the host.
struct GuestThread {
  int64_t handle = 0;  // the program's name for it; 0: the main thread before its first switch
  GuestAddress stackBase = 0;
  GuestAddress stackLimit = 0;             // of the piece that is in use
  std::vector<GuestSegment> segments;      // behind the first piece, the newest last
  std::vector<CallRecord> callStack;       // grows up to `callDepth` records, has two to spare
  CallRecord* callStackPointer = nullptr;  // the next free record
  uint8_t* savedFrame = nullptr;
  const uint64_t* savedPosition = nullptr;
  const FunctionEntry* savedFunction = nullptr;
  const FunctionEntry* startFunction = nullptr;
  bool started = false;
};

/// What the program has open in the world outside, and what it may do there.
struct HostServices {
  std::vector<std::string> arguments;  // the name of the program comes first
  bool files = false;
  bool environment = false;
  bool processes = false;
  bool network = false;
  std::vector<int> fileHandles;  // entry i is the program's handle i + 3; -1: free
  std::vector<int> sockets;      // -1: free
  std::string textResult;        // waits for `HostFunction::TakeText`
  std::string error;             // of a call that must end the run
};

constexpr int sizeClassCount = 40;

/// One run of a program.
struct VmContext {
  explicit VmContext(const ProgramImage& programImage) : image(programImage) {}
  VmContext(const VmContext&) = delete;
  VmContext& operator=(const VmContext&) = delete;
  ~VmContext();

  const ProgramImage& image;
  HostServices host;
  std::string error;  // the first one that ended the run
  bool loaded = false;
  bool exitRequested = false;
  int64_t exitCode = 0;

  GuestMemory memory;
  uint64_t reservedSize = uint64_t(1) << 32;  // `memory.size` can grow up to here
  bool reserved = false;       // address space to be filled; else all memory was taken at once
  uint64_t committedSize = 0;  // how much of it is filled
  GuestAddress dataBase = 0;
  GuestAddress scratchArea = 0;  // 4096 bytes for `BytecodeOpcode::CallChain`
  GuestAddress mainStackBase = 0;
  GuestAddress heapStart = 0;  // also the end of the main stack
  GuestAddress heapTop = 0;
  GuestAddress freeBlocks[sizeClassCount] = {};  // 0: none; each block leads to the next

  std::vector<uint64_t> code;  // with all addresses filled in
  std::vector<FunctionEntry> functions;
  std::vector<HostFunction> imports;

  std::vector<std::unique_ptr<GuestThread>> threads;  // the first is the main thread
  Map<int64_t, GuestThread*> threadsByHandle;
  std::vector<GuestThread*> endedThreads;  // to be used again
  GuestThread* currentThread = nullptr;
  size_t callRecordCount = 0;  // of all threads
  GuestAddress stackLimit = 0;
  const CallRecord* callStackLimit = nullptr;
};

// Loading

/// Places the image in memory. An error text, or nothing.
std::string loadProgramImage(VmContext& context);

// Heap

/// Fills reserved address space, so that `size` bytes and the slack behind them can be used.
bool commitGuestMemory(VmContext& context, uint64_t size);
/// An address with at least `size` bytes behind it, or 0. Memory that is used again is not cleared.
GuestAddress allocateGuestMemory(VmContext& context, int64_t size);
/// False, and nothing changes, when it is not the address of a block in use.
bool freeGuestMemory(VmContext& context, GuestAddress address);
/// 0, and the block stays as it is, when there is no memory or no such block.
GuestAddress resizeGuestMemory(VmContext& context, GuestAddress address, int64_t size);

// Threads

/// Null when there is no memory for one more.
GuestThread* newGuestThread(VmContext& context, int64_t handle, GuestAddress stackBase,
                            GuestAddress stackLimit, const FunctionEntry* startFunction);
void setCurrentThread(VmContext& context, GuestThread& thread);
/// Does nothing to the main thread, to the running one, and when there is none of this handle.
void endGuestThread(VmContext& context, int64_t handle);
/// Makes a thread that starts when the program first switches to it. False when an argument is
/// invalid.
bool spawnGuestThread(VmContext& context, int64_t handle, GuestAddress stackLow,
                      GuestAddress stackHigh, GuestAddress startFunction);
/// Lets the thread of this handle run next. It goes on at its `savedPosition`. False when there is
/// none.
bool switchGuestThread(VmContext& context, int64_t ownHandle, int64_t targetHandle);
/// Makes room for more calls of the running thread, whose records move. False at the limit.
bool growCallStack(VmContext& context);
/// Takes a new piece of stack for a frame of the running thread. The frame, or null when there is
/// no memory.
uint8_t* addStackSegment(VmContext& context, uint64_t frameBytes);
/// Gives the newest piece back. False when the running thread has none.
bool removeStackSegment(VmContext& context);
/// The function whose entry has this address; null when there is none.
const FunctionEntry* findFunctionEntry(const VmContext& context, GuestAddress address);

// Running

/// Runs the function on the current thread until it returns, an error ends the run (the result is
/// -1) or the program asks for its end (the exit code).
int64_t interpretBytecode(VmContext& context, const FunctionEntry* entry, uint8_t* frame,
                          CallRecord* callStackPointer);

/// Remembers the first error of the run, with the name of the function that holds the position.
int64_t raiseVmTrap(VmContext& context, std::string_view text, const uint64_t* position);

/// Calls a service. `SwitchThread` is up to the interpreter.
int64_t dispatchImportCall(VmContext& context, int64_t importIndex, const int64_t (&arguments)[4]);
void closeHostHandles(HostServices& host);

}  // namespace rung
