#pragma once

#include <cstdint>
#include <vector>

#include "lir/function_nodes.h"
#include "lir/low_ir_builder.h"
#include "lir/low_ir_verifier.h"
#include "support/map.h"
#include "support/side_column.h"

namespace rung {

struct CodeCache;

/// What a function does with the memory behind a parameter.
struct ParameterFacts {
  bool isOnlyRead = false;
  bool escapes = true;       // the address may be known to others afterwards
  int64_t writtenBytes = 0;  // always written as a whole before anything is read
  bool isPrivate = false;    // nobody else can touch the memory before the function returns
  /// Of functions that call themselves: calls from elsewhere pass no smaller number. -1 when nobody
  /// knows.
  int32_t least = -1;
};

/// What a call may write that its caller can read.
struct MemoryWrites {
  bool isUnknown = true;  // anything
  LirTypeSet types = 0;   // in ordinary stores: see `writtenTypes`

  bool any() const { return isUnknown || types != 0; }
  bool operator==(const MemoryWrites&) const = default;
};

enum class ReferenceRole : uint8_t { None, Retain, Release };

struct FunctionFacts {
  int64_t cost = -1;  // of a copy in place of a call; -1: never copied
  int64_t callSites = 0;
  // Calls that end the program do not count for the first two.
  bool isLeaf = false;       // makes no call and runs no intrinsic
  bool isQuick = false;      // tests something first, and makes calls only where it then returns
  bool readsText = false;    // letter by letter
  bool mayFail = false;      // has such calls
  bool isPure = false;       // has no effect but its result
  bool returnsFlag = false;  // 0 or 1
  MemoryWrites writes{};
  bool noReturn = false;      // calls of it never return
  bool addressTaken = false;  // can be called from where the optimiser does not look
  bool isOpaque = false;      // can reach a call whose target is unknown
  bool isInCircle = false;    // can call itself through others, as far as the targets are known
  bool makesObject = false;   // the library gives back a new object
  int8_t pushedBytes = 0;     // the library appends an element of this size to a list
  bool changesMap = false;    // the library changes the entries of a map, and nothing else
  bool givesEntry = false;    // of the map in argument 0 for the key in argument 1
  ReferenceRole role = ReferenceRole::None;  // does nothing but count references, of its argument
  Text countedType{};                        // the same for a retain and its release
  std::vector<ParameterFacts> parameters{};  // empty when nothing is known
  int returnedParameter = -1;                // its result is always this one
};

/// Functions of the library whose calls the optimiser knows how to replace; none when the program
/// has no use for them.
struct KnownFunctions {
  Id<LirFunction> stringAppend{};
  Id<LirFunction> stringAppendChar{};
  Id<LirFunction> stringAppendInt{};
  Id<LirFunction> stringAppendUint{};
  Id<LirFunction> numberLetters{};
  Id<LirFunction> stringInsert{};
  Id<LirFunction> stringInsertChar{};
  Id<LirFunction> stringPutInFront{};
  Id<LirFunction> stringPutBehind{};
  Id<LirFunction> stringFromInt{};
  Id<LirFunction> stringFromUint{};
  Id<LirFunction> release{};
  Id<LirFunction> stringAt{};
  Id<LirFunction> stringFindChar{};
  Id<LirFunction> stringEquals{};
  Id<LirFunction> stringStartsWith{};
  Id<LirFunction> stringEndsWith{};
  Id<LirFunction> stringPartEquals{};
  Id<LirFunction> stringContainsChar{};
  Id<LirFunction> listNew{};
  Id<LirFunction> listReserve{};
  Id<LirFunction> listGrow{};
  Id<LirFunction> flattenRows{};
  Id<LirFunction> memoryFree{};
  Id<LirFunction> loopChunk{};  // makes lists that lie in the elements of others
  Id<LirFunction> sine{};
  Id<LirFunction> cosine{};
  Id<LirFunction> sinePair{};
  Id<LirFunction> mapFindWord{};
  Id<LirFunction> mapFindText{};
  Id<LirFunction> mapFindPair{};
  Id<LirFunction> mapFindWords{};
  Id<LirFunction> fail{};
  Id<LirFunction> unpackData{};  // which the linker takes out when no data is packed
};

/// How much a call may cost to be replaced by the body of its callee.
struct InlineThresholds {
  int64_t any = 0;
  int64_t loop = 0;
  int64_t leafLoop = 0;
  int64_t leaf = 0;
};

constexpr InlineThresholds inlineThresholds(int64_t base) {
  return {base, base * 3 / 2, base * 5, base * 10};
}

struct LirOptimizerOptions {
  bool rotateLoops = true;       // for targets with 64-bit pointers
  bool makeSwitches = false;     // chains of compares become switches in the end
  bool keepLoopHeaders = false;  // for the web, whose loops have one entry each
  bool groupsValues = false;     // for x64
  InlineThresholds thresholds = inlineThresholds(6);
  // To find the pass behind a wrong program:
  bool verifyPasses = false;     // ends the compiler at the first one that leaves a fault
  int64_t lastPass = INT64_MAX;  // over a function; it is named, and no other follows
};

/// Blocks by their position in the current function.
struct BlockGraph {
  std::vector<Id<LirBlock>> blocks;
  std::vector<std::vector<int>> predecessors;
  std::vector<std::vector<int>> successors;

  int size() const { return int(blocks.size()); }
};

/// The optimiser rewrites a module in place. Passes work on one function at a time: they record
/// what stands for a value in `replacement`, and `applyReplacements` tells its users.
struct LirOptimizer {
  LowIrModule& module;
  LirOptimizerOptions options;
  SideColumn<LirFunction, FunctionFacts> facts{};
  KnownFunctions known{};
  Set<Id<LirFunction>> calledLater{};  // passes may add calls of these

  Id<LirFunction> function{};  // the current one
  bool countsRounds = false;   // it is a loop that calls itself now and then
  bool copiesLast = false;     // `inlineCalls` takes what is copied last and nothing else
  BlockGraph graph{};
  SideColumn<LirBlock, int32_t> blockPosition{};  // -1: not in the current function
  Column<LirNode, Id<LirNode>> replacement{};     // none: the node stands for itself
  Column<LirNode, int32_t> mark{};                // work space of one pass at a time
  int32_t lastMark = 0;                           // so that `mark` need not be cleared
  FunctionNodes functionNodes{};                  // for the columns of one pass at a time
  std::vector<Id<LirNode>> newConstants{};        // stand in no block yet
  Set<Id<LirNode>> privateSlots{};                // see `findPrivateSlots`
  int64_t passCount = 0;                          // over all functions
  LirPlaces places{};                             // while passes are verified
};

/// Rewrites the module so that it does the same in less time. With a cache, functions that an
/// earlier build optimised come from there.
void runLirOptimizer(LowIrModule& module, const LirOptimizerOptions& options,
                     CodeCache* cache = nullptr);
/// For ordinary builds: makes values of local variables, which also leaves less to compile. Each
/// function stays the same from the outside.
void promoteLocals(LowIrModule& module);

}  // namespace rung
