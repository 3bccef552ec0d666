/*
 * Turns a program image into a context that is ready to run: it checks the image, binds its
 * imports, lays out one block of guest memory, and copies code and data into place with real
 * addresses filled in. Each step that can fail returns an error text, empty for success. Code
 * comes before data, since data may hold addresses of functions and code. The destructor gives the
 * block back in the way it was obtained.
 */
#include <algorithm>
#include <cstdlib>

#include "platform/memory.h"
#include "support/text.h"
#include "vm/bytecode_opcode.h"
#include "vm/guest_memory_layout.h"
#include "vm/instruction_fusion.h"
#include "vm/vm_context.h"

namespace rung {
namespace {

constexpr std::string_view outOfMemory = "there is not enough memory for the virtual machine";

// Keeps one entry per import, in the same order, so that an import index in the code finds its
// function. Imports from the system library are accepted but stay `Unbound`; an unknown library or
// `vm` name stops the load.
std::string bindHostImports(VmContext& context) {
  for (const ImageImport& import : context.image.imports) {
    HostFunction function = HostFunction::Unbound;
    if (import.library == hostLibrary) {
      function = findHostFunction(import.name);
      if (function == HostFunction::Unbound) {
        return joinTexts("the virtual machine has no function '", import.name, "'");
      }
    } else if (import.library != systemLibrary) {
      return joinTexts("the virtual machine cannot call '", import.name, "' of the library '",
                       import.library, "'");
    }
    context.imports.push_back(function);
  }
  return {};
}

/// Takes the memory block. The first page is never used, so that null is no address in it.
std::string layOutMemory(VmContext& context) {
  uint64_t data = 4096;
  // With 100 bytes of data this is 4196 rounded up to 4208.
  uint64_t scratch = roundUp(data + context.image.data.size(), 16);
  uint64_t stack = roundUp(scratch + scratchBytes, 65536);
  uint64_t heap = stack + mainStackBytes;
  uint64_t size = heap + heapStep;
  if (size + slackBytes > context.reservedSize) {
    return "the program is too large for the virtual machine";
  }
  void* block = platform::reserveMemory(context.reservedSize + slackBytes);
  context.reserved = block != nullptr;
  if (context.reserved) {
    context.memory.base = guestAddress(block);
    // When this fails, `base` and `reserved` are already set, so the destructor still releases the
    // reservation.
    if (!commitGuestMemory(context, size)) return std::string(outOfMemory);
  } else {
    // Without a reservation the block is allocated in full at once, so the limit shrinks to 16 MiB
    // beyond the initial size, but at least 64 MiB: 20 MiB gives 64, 60 MiB gives 76.
    // `reservedSize` must match the block from here on.
    context.reservedSize = std::max(size + (uint64_t(16) << 20), uint64_t(64) << 20);
    block = std::calloc(context.reservedSize + slackBytes, 1);
    if (block == nullptr) return std::string(outOfMemory);
    context.memory.base = guestAddress(block);
  }
  GuestAddress base = context.memory.base;
  context.memory.size = size;
  context.dataBase = base + data;
  context.scratchArea = base + scratch;
  context.mainStackBase = base + stack;
  // The heap begins empty, exactly where the main stack ends.
  context.heapStart = context.heapTop = base + heap;
  return {};
}

// The result is an absolute address, so memory, code and function entries must already be where
// they will stay.
uint64_t fixupValue(const VmContext& context, const ImageFixup& fixup) {
  GuestAddress start = context.dataBase;
  if (fixup.kind == ImageFixupKind::FunctionEntry) {
    start = guestAddress(&context.functions[size_t(fixup.value)]);
  } else if (fixup.kind == ImageFixupKind::CodeAddress) {
    start = guestAddress(context.code.data());
  }
  return start + uint64_t(fixup.extra);
}

void placeCode(VmContext& context) {
  const ProgramImage& image = context.image;
  context.code.reserve(image.code.size() + 1);
  context.code = image.code;
  context.code.push_back(bytecodeWord(BytecodeOpcode::Trap));  // stops code that runs off its end
  // Taken after the trap word is appended, because appending may move the buffer. From here on it
  // must not move: function entries and jump sites store addresses inside it.
  const uint64_t* code = context.code.data();
  for (const ImageFunction& function : image.functions) {
    // A negative `codeStart` marks a function without code, which gets a null pointer. `index` is
    // the size before the entry is added, hence the entry's own position.
    context.functions.push_back(
        {.code = function.codeStart < 0 ? nullptr : code + function.codeStart,
         .totalFrameBytes = uint64_t(function.frameBytes + function.objectBytes),
         .slotFrameBytes = uint64_t(function.frameBytes),
         .index = int64_t(context.functions.size())});
  }
  // A site may be listed twice, so the values come from the image.
  for (int64_t site : image.jumpTargetSites) {
    context.code[size_t(site)] = guestAddress(code + image.code[size_t(site)]);
  }
  // Runs after all entries exist, since a growing vector would leave these addresses dangling.
  for (int64_t site : image.functionRefSites) {
    context.code[size_t(site)] = guestAddress(&context.functions[image.code[size_t(site)]]);
  }
  // Jump targets are already absolute and the fixup sites below are still image positions, so
  // fusing must leave every word at its index.
  fuseInstructions(context.code);
  for (const ImageFixup& fixup : image.codeFixups) {
    context.code[size_t(fixup.site)] = fixupValue(context, fixup);
  }
}

void placeData(VmContext& context) {
  const ProgramImage& image = context.image;
  std::copy(image.data.begin(), image.data.end(), guestPointer(context.dataBase));
  for (const ImageFixup& fixup : image.dataFixups) {
    uint64_t value = fixupValue(context, fixup);
    // Copied bytewise because a site in the data need not be aligned for a 64-bit value.
    std::memcpy(guestPointer(context.dataBase + uint64_t(fixup.site)), &value, sizeof(value));
  }
}

}  // namespace

// Returns an empty text on success, and also when the context is already loaded.
std::string loadProgramImage(VmContext& context) {
  if (context.loaded) return {};
  const ProgramImage& image = context.image;
  if (image.platform != imagePlatform || image.architecture != imageArchitecture) {
    return joinTexts("the program image is made for ", image.platform, "-", image.architecture,
                     ", the virtual machine runs ", imagePlatform, "-", imageArchitecture);
  }
  // Has to come before placement, which uses the image's sites and function numbers as indexes
  // without checking them.
  if (std::string problem = validateProgramImage(image); !problem.empty()) {
    return joinTexts("the program image is damaged: ", problem);
  }
  std::string error = bindHostImports(context);
  if (error.empty()) error = layOutMemory(context);
  if (!error.empty()) return error;
  placeCode(context);
  placeData(context);
  // The main thread gets handle 0 and the stack between `mainStackBase` and `heapStart`. It has no
  // start function, so it is marked as started here.
  GuestThread& thread =
      *newGuestThread(context, 0, context.mainStackBase, context.heapStart, nullptr);
  thread.started = true;
  setCurrentThread(context, thread);
  // Set last, so that a load that failed is not taken for a finished one.
  context.loaded = true;
  return {};
}

// A base of 0 means that no block was ever obtained. A reservation must be released with the same
// size it was made with, slack included.
VmContext::~VmContext() {
  if (memory.base == 0) return;
  void* block = guestPointer(memory.base);
  if (reserved) {
    platform::releaseMemory(block, reservedSize + slackBytes);
  } else {
    std::free(block);
  }
}

}  // namespace rung
