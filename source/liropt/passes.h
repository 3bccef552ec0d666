#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "liropt/dominators.h"
#include "liropt/editing.h"

// The passes over the current function. Each says whether it changed anything. Unless a comment
// says otherwise, they build the block graph that they need themselves.
namespace rung {

// --- Cleaning up ---

/// Lets the operands of a node name what stands for them now.
void resolveOperands(LirOptimizer& optimizer, Id<LirNode> node);
void applyReplacements(LirOptimizer& optimizer);
/// Whether the node has an effect besides its value.
bool isNodeRequired(const LirOptimizer& optimizer, Id<LirNode> node);
bool removeDeadNodes(LirOptimizer& optimizer);
/// Drops the nodes that something else stands for from the blocks.
bool removeReplacedNodes(LirOptimizer& optimizer);
/// Needs an up-to-date block graph, and leaves one.
bool removeUnreachableBlocks(LirOptimizer& optimizer);
/// Lets a function return right behind a call whose value it gives back, so that the callee can
/// return in its place.
bool returnBehindCalls(LirOptimizer& optimizer);
/// When the first test of the function can lead to its end, gives that way an end of its own, which
/// then may need no frame.
bool separateFirstReturn(LirOptimizer& optimizer);
/// When the first test of the function leads straight to its end on one way, leaves what only the
/// other one needs to that.
bool computeBehindFirstReturn(LirOptimizer& optimizer);
/// Runs the cheap passes until they find nothing more to do.
void simplifyToFixpoint(LirOptimizer& optimizer);

// --- Values ---

bool foldConstants(LirOptimizer& optimizer);
/// Whether the compare holds for two numbers of so many bits.
bool compareNumbers(LirCompareCode code, int64_t a, int64_t b, int bits);
bool compareFloats(LirCompareCode code, double a, double b);
/// Whether the node computes its value from its operands alone, and can do so anywhere.
bool isNumberable(const LirOptimizer& optimizer, Id<LirNode> node);
/// The same for two nodes for which `isSameOperation` is true.
uint64_t operationHash(const LirNode& node);
/// Whether both compute the same from the same operands. For nodes that are numberable.
bool isSameOperation(const LirNode& x, const LirNode& y);
/// Whether the node is a call that gives the letter of a text at an index. It stays the same as
/// long as the text is there.
bool isTextRead(const LirOptimizer& optimizer, Id<LirNode> node);
/// The same, or the call behind it that finds a letter which does not stand at its index.
bool isLetterRead(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node searches a map. It finds the same until memory changes, but for the value
/// found.
bool isMapSearch(const LirOptimizer& optimizer, Id<LirNode> node);
/// Replaces computations by equal ones that always come before them.
bool numberValues(LirOptimizer& optimizer);
/// Leaves one phi of those in a block that always have the same value, such as two counters of a
/// loop.
bool mergeEqualPhis(LirOptimizer& optimizer);
/// Uses what branches prove about numbers: marks divisions of what is not negative, and decides
/// branches that an earlier one has answered.
bool applySignFacts(LirOptimizer& optimizer);
/// Tests for a remainder of 0 without a division.
bool rewriteDivisibilityTests(LirOptimizer& optimizer);
/// Numbers that fit a register together.
struct GroupShape {
  LirValueType item{};
  int count = 0;
  LirValueType group{};
};
/// Larger groups come first.
constexpr GroupShape groupShapes[] = {
    {LirValueType::Float32, 4, LirValueType::ShortQuad},
    {LirValueType::Int32, 4, LirValueType::ShortQuad},
    {LirValueType::Float64, 2, LirValueType::FloatPair},
    {LirValueType::Float32, 2, LirValueType::ShortPair},
    {LirValueType::Int32, 2, LirValueType::ShortPair},
};
/// Computes numbers at once that go the same way to neighbouring places in memory.
bool groupValues(LirOptimizer& optimizer, const GroupShape& shape);
/// Lets divisions by constants that round down need no correction.
bool shortenFlooredDivisions(LirOptimizer& optimizer);
/// Computes a remainder from the quotient of the same numbers where one of the two always comes
/// before the other. Equal values must have one node.
bool shareDivisions(LirOptimizer& optimizer);

// --- Memory ---

/// Turns stack slots that are only read and written into values. Every block must be reachable;
/// needs an up-to-date block graph.
bool forwardMemoryValues(LirOptimizer& optimizer);
/// Gives each field of a small stack slot a slot of its own.
bool promoteStackSlots(LirOptimizer& optimizer);
/// The same for the fields of a slot in which an index finds elements of arrays.
bool splitFieldsFromArrays(LirOptimizer& optimizer);
/// The parameter behind which the current function stores its result, when it does nothing else
/// with it; none otherwise.
Id<LirNode> findStoredResult(LirOptimizer& optimizer);
/// The same when nobody else can touch the memory before the function returns.
Id<LirNode> findPrivateResult(LirOptimizer& optimizer);
/// Stores the fields of such a result when they are known.
bool storeResultsEarly(LirOptimizer& optimizer);
/// Reads numbers again in long computations that need more of them than there are registers. What
/// merges equal loads undoes this.
bool reloadInCrowdedBlocks(LirOptimizer& optimizer);
/// Reads what was joined to one number where it comes from.
bool readPackedParts(LirOptimizer& optimizer);
/// Moves loads and sums of floats in loops to the only block that needs them, when control may also
/// pass it by.
bool sinkValues(LirOptimizer& optimizer);
/// Lets the search for a letter read again what loops would have to keep for it alone. What merges
/// equal loads undoes this.
bool reloadForSearches(LirOptimizer& optimizer);
/// Turns stack slots that are filled with constants and then only read into data of the program.
bool makeConstantData(LirOptimizer& optimizer);
/// Removes copies, fills and stores of stack slots that nobody needs.
bool optimizeSlotMemory(LirOptimizer& optimizer);
/// Lets slots that are copied to each other be one where they are not needed at once. Small ones
/// wait for `isFinal`: when nothing makes values of them any more.
bool joinSlots(LirOptimizer& optimizer, bool isFinal);
/// Drops what fills slots that are then written as a whole. Slots can be joined no more then.
bool dropOverwrittenFills(LirOptimizer& optimizer);
/// The text when the value is a constant; null for others.
const Text* findKnownText(const LirOptimizer& optimizer, Id<LirNode> value);
/// The same for texts that fit into a word.
const Text* findShortText(const LirOptimizer& optimizer, Id<LirNode> value);
/// Compares texts with short constants without a call.
bool compareShortTexts(LirOptimizer& optimizer);
/// Searches texts that the program knows for a letter without a call.
bool searchKnownLetters(LirOptimizer& optimizer);
/// The argument that a direct call gives back as its value; none when it gives anything else.
Id<LirNode> returnedArgument(const LirOptimizer& optimizer, Id<LirNode> call);
/// Follows an address that lies a distance behind another one, or comes back from a call, to a node
/// with a mark of at least `firstMark`; one that leads no further gets this mark. `path` then lists
/// the nodes before it.
Id<LirNode> findMarkedBase(LirOptimizer& optimizer, Id<LirNode> address, int32_t firstMark,
                           std::vector<Id<LirNode>>& path);
/// Of an argument of a direct call.
ParameterFacts argumentFacts(const LirOptimizer& optimizer, Id<LirNode> call, size_t index);
/// Takes what an earlier load or store left in place of a load.
bool removeRedundantLoads(LirOptimizer& optimizer);
/// Reads numbers at once that are put together from bytes.
bool joinByteReads(LirOptimizer& optimizer);
/// Copies neighbouring fields at once where nothing else is done with them.
bool joinPassedFields(LirOptimizer& optimizer);
/// Takes what each round of a loop has stored in place of loads in the next one. Equal values must
/// have one node.
bool mergeStoredValues(LirOptimizer& optimizer);
/// A load or store of a value of the type.
struct MemoryAccess {
  SplitAddress address;
  LirValueType type = LirValueType::None;
  bool isMarked = false;  // of the header word of an object
  bool isTyped = false;
  LirHome home = LirHome::Unknown;
  LirTypeSet written = 0;  // by a store: `writtenTypes`
  bool isHeaderStore = false;
  bool isAppend = false;

  bool operator==(const MemoryAccess&) const = default;
};
MemoryAccess accessOf(const LirOptimizer& optimizer, const LirNode& node);
/// The object whose header word, so far behind its start, this loads; none for other nodes.
Id<LirNode> headerOwner(const LirOptimizer& optimizer, Id<LirNode> load, int64_t word);
inline bool readsHeader(const LirOptimizer& optimizer, Id<LirNode> load, int64_t word) {
  return bool(headerOwner(optimizer, load, word));
}
/// An address in the buffer of a list: `distance` and `offset` bytes behind its first element.
struct BufferPlace {
  Id<LirNode> data{};      // the load of that element's address; none for other addresses
  Id<LirNode> distance{};  // none: 0
  int64_t offset = 0;
};
BufferPlace placeInBuffer(const LirOptimizer& optimizer, Id<LirNode> address);
/// Whether the memory can be read wherever the function knows its address.
bool isAlwaysReadable(const LirOptimizer& optimizer, const MemoryAccess& access);
/// Whether the block, or one that always comes before it, reads or writes as far behind the same
/// address. Every object has its header words.
bool isReadableBefore(const LirOptimizer& optimizer, const DominatorTree& tree, int block,
                      const MemoryAccess& access);
/// Finds the stack slots whose addresses nobody else gets to know, for `mayChange`.
void findPrivateSlots(LirOptimizer& optimizer);
/// Whether the load may read what the store writes. Ordinary stores leave header words alone,
/// except those of an allocator, which reuses the memory behind the very same pointer.
bool mayChange(const LirOptimizer& optimizer, const MemoryAccess& store, const MemoryAccess& load);
/// Of nodes other than stores, which only `isWriter` takes into account.
MemoryWrites writesOf(const LirOptimizer& optimizer, Id<LirNode> node);
bool mayWriteMemory(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node is a call that writes to nothing but a slot which only such calls and loads
/// use.
bool fillsOwnSlot(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node clears a small array on the stack that no other function knows.
bool clearsOwnSlot(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node is a call that appends to the text in a slot that no other function knows.
bool appendsToOwnText(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether a load behind such an append gives the same before it: a text that has another name
/// there stays as it is, and the slot gets a copy. The other way round it may not: what was read
/// before may have been the last use of that name.
bool canReadBeforeAppend(const LirOptimizer& optimizer, Id<LirNode> append,
                         const MemoryAccess& load);
/// Whether the node is a call that may let a list grow and does nothing else that the program sees.
bool changesOnlyList(const LirOptimizer& optimizer, Id<LirNode> node);
/// The object to whose header or elements the node writes, and to nothing else; none when that is
/// not known.
Id<LirNode> writtenObject(const LirOptimizer& optimizer, Id<LirNode> writer);
/// The same as the first, for any node that writes.
bool mayChange(const LirOptimizer& optimizer, Id<LirNode> writer, const MemoryAccess& load);
bool isWriter(const LirOptimizer& optimizer, Id<LirNode> node);
/// Whether the node writes, and perhaps to what the load reads.
bool changes(const LirOptimizer& optimizer, Id<LirNode> node, const MemoryAccess& load);

// --- Branches and loops ---

bool mergeRangeChecks(LirOptimizer& optimizer);
/// Finds branches whose tests an earlier branch has decided. Equal values must have one node.
bool decideBranches(LirOptimizer& optimizer);
/// Leads control past tests of what the way there brings along.
bool decidePhiTests(LirOptimizer& optimizer);
/// Computes both ways of small choices and selects what counts. Leaves blocks that nothing reaches.
bool convertBranchesToSelects(LirOptimizer& optimizer);
/// The same for choices that a loop makes anew in each round with the same result: selects can
/// leave it.
bool selectSteadyValues(LirOptimizer& optimizer);
/// Selects 1 or 0 where a branch does nothing but choose between them, also when other ways join
/// it. Leaves blocks that nothing reaches.
bool selectTruths(LirOptimizer& optimizer);
/// Adds the lowest bit of a number where it chooses between numbers that follow each other.
bool addLowestBits(LirOptimizer& optimizer);
/// Asks once whether a letter is one of two that differ in one bit, such as "a" and "A".
bool joinTestsOfLetters(LirOptimizer& optimizer);
bool threadConstantPhiBranches(LirOptimizer& optimizer);
/// Branches on compares where they are made instead of on what several of them have left. Fewer
/// choices can become selects then.
bool branchOnCompares(LirOptimizer& optimizer);
/// Where a list is only read inside of it, the test of the index takes the place of that.
bool askForIndicesFirst(LirOptimizer& optimizer);
bool mergeBlockChains(LirOptimizer& optimizer);
bool bypassEmptyBlocks(LirOptimizer& optimizer);
/// Where a loop may find new values for some variables, the way on which all stay as they are leads
/// past the place where they would change.
bool passKeptValues(LirOptimizer& optimizer);
/// Gives the rounds of a loop that call nothing a loop of their own inside it.
bool separateQuietRounds(LirOptimizer& optimizer);
/// Moves computations that are the same in each round out of their loops.
bool hoistLoopInvariants(LirOptimizer& optimizer);
/// Tests in front of a loop, once, what ends the program and is the same in each round.
bool hoistSteadyFailures(LirOptimizer& optimizer);
/// Separates what is fixed in a loop from what changes in the addresses of elements, so that it can
/// leave the loop.
bool splitLoopAddresses(LirOptimizer& optimizer);
/// Lets small loops keep what they store for the rounds that read it. Equal values must have one
/// node, and loops be rotated.
bool carryStoredValues(LirOptimizer& optimizer);
/// Lets loops keep the words that they store and read again in values, besides the memory.
bool carryStoredWords(LirOptimizer& optimizer);
/// Leaves out what is stored to the header of a list when the next store comes before anybody can
/// read it.
bool dropOverwrittenWords(LirOptimizer& optimizer);
/// Lets loops that search for the best element keep what they know of it, in place of reading it
/// again in each round.
bool keepWhatChoicesRead(LirOptimizer& optimizer);
/// Lets long searches for the best element branch where short ones select.
bool separateLongSearches(LirOptimizer& optimizer);
/// Adds first what does not wait for the last round of a loop. What numbers values undoes this.
bool orderSums(LirOptimizer& optimizer);
/// Gives loops over ranges whose step is a variable a copy for the way up, and small loops over the
/// letters of texts one for texts of one-byte letters.
bool separateDirections(LirOptimizer& optimizer);
/// Lets the counters of loops keep their registers from round to round. What numbers values undoes
/// this.
bool separateNextCounters(LirOptimizer& optimizer);
/// Puts the rounds of loops that call nothing behind each other where these are few and always as
/// many.
bool unrollShortLoops(LirOptimizer& optimizer);
/// Moves the tests of loops from their start to their end.
bool rotateLoops(LirOptimizer& optimizer);
/// Gives loops that find rows of a list by an index copies in which all rows are as long, and which
/// find the elements through a table. Loops must be rotated, and their invariants stand before
/// them.
bool tabulateRows(LirOptimizer& optimizer);
/// Gives loops that go from row to row of a list by what stands in them a copy that finds the
/// elements at once. Loops must be rotated, and their invariants stand before them.
bool flattenStateTables(LirOptimizer& optimizer);
/// Gives loops whose indexes are in range from the first to the last round copies that do not check
/// them. Loops must be rotated, and their invariants stand before them.
bool checkRangesBeforeLoops(LirOptimizer& optimizer);
/// Branches to what hardly ever has to be corrected, so that the other divisions need not wait for
/// it.
bool branchToPlainDivisions(LirOptimizer& optimizer);
/// The divisor when the value is a remainder that is rounded down and never negative for a positive
/// one; none for others.
Id<LirNode> divisorOfRemainder(const LirOptimizer& optimizer, Id<LirNode> value);
/// The same for a quotient with all that takes care of its signs.
Id<LirNode> divisorOfQuotient(const LirOptimizer& optimizer, Id<LirNode> value);
/// Where a list is only read at several indexes that differ by constants, lets the tests of the
/// highest and the lowest one take the place of all.
bool testExtremeIndexesFirst(LirOptimizer& optimizer);
/// Lets one test tell loops that a number leads to elements behind each of several fixed places.
bool joinIndexTests(LirOptimizer& optimizer);
bool mergeNoReturnCallBlocks(LirOptimizer& optimizer);
bool convertCompareChainsToSwitch(LirOptimizer& optimizer);
/// Takes from a table what many tests of a letter or another small number decide.
bool takeChoicesFromTables(LirOptimizer& optimizer);

/// Gives each edge that leads from a choice to phis a block of its own, where back ends put moves.
void splitEdgesIntoPhiBlocks(LirOptimizer& optimizer);
void layoutBlocks(LirOptimizer& optimizer);

// --- Calls ---

/// Uses weak references again where others are made to their objects.
bool keepWeakReferences(LirOptimizer& optimizer);
/// Lets one call give the sine and the cosine of an angle. Equal values must have one node.
bool pairSines(LirOptimizer& optimizer);

int64_t estimateFunctionCost(LirOptimizer& optimizer, Id<LirFunction> function);
bool inlineCalls(LirOptimizer& optimizer);
/// Whether the function calls the library for letters of texts.
bool readsTexts(LirOptimizer& optimizer);
/// Makes a choice only once that reads something on its ways, such as the next letter when there is
/// one. Equal values must have one node.
bool mergeEqualChoices(LirOptimizer& optimizer);
enum class TextReads : uint8_t { InLoops, All };
/// Reads each letter of a text once, and those of texts of one-byte letters without a call.
bool inlineTextReads(LirOptimizer& optimizer, TextReads reads);
/// Copies the function that appends a character to where its only call stands in a loop. Behind
/// `shortenAppends`, which looks for such calls.
bool inlineSingleAppend(LirOptimizer& optimizer);
/// Lets a loop gather the letters that it adds to one side of a text.
bool gatherLetters(LirOptimizer& optimizer);
/// The same for all loops of a function whose calls are all still there.
void gatherAllLetters(LirOptimizer& optimizer);
/// Asks whether a letter can be read at once before it asks whether there is one. Equal values must
/// have one node.
bool askForPlainTextsFirst(LirOptimizer& optimizer);
/// Gives loops over the letters of a text a copy for texts whose letters take a call each.
bool separatePlainLoops(LirOptimizer& optimizer);
/// But for those that something faster mostly takes the place of.
int countOwnCalls(LirOptimizer& optimizer);
/// Tests an index first, and then whether its text is plain, where one test for both would be made
/// for a single letter.
bool splitPlainTests(LirOptimizer& optimizer);
/// Whether the function is small and calls itself so seldom that its body can stand in place of
/// these calls.
bool canHoldItself(LirOptimizer& optimizer);
/// A copy of the body of such a function; empty for all others.
std::vector<Id<LirBlock>> copyRecursiveBody(LirOptimizer& optimizer);
/// Puts the body in place of the calls that the function makes to itself.
bool inlineRecursiveCalls(LirOptimizer& optimizer, const std::vector<Id<LirBlock>>& body);
/// Copies the first tests of a function that calls itself in front of these calls, when it may then
/// return at once.
bool guardOwnCalls(LirOptimizer& optimizer);
bool callMatchesSignature(const LirOptimizer& optimizer, Id<LirNode> call, Id<LirFunction> callee);
/// Whether the current function calls itself there.
bool isOwnCall(const LirOptimizer& optimizer, Id<LirNode> node);
/// Stores the first elements of new lists without a call for each.
bool fillNewLists(LirOptimizer& optimizer);
/// Pushes to a list behind a choice when all its ways end with that.
bool joinPushesOfArms(LirOptimizer& optimizer);
/// Lets ways that meet store together when they end with storing to the same place.
bool joinStoresOfWays(LirOptimizer& optimizer);
/// Lets loops append short texts and list elements without a call while the buffer has room. Where
/// a loop does more with them, that waits for `isFinal`: when the function has been copied into
/// another one, less may be in the way.
bool shortenAppends(LirOptimizer& optimizer, bool isFinal);
/// Whether the value is surely 0 or 1.
bool isFlag(const LirOptimizer& optimizer, Id<LirNode> value);
/// Whether all that the function returns is 0 or 1.
bool returnsFlag(const LirOptimizer& optimizer);
bool eliminateTailRecursion(LirOptimizer& optimizer);
/// Leads arms of a loop that say how the next round begins straight there.
bool leadToKnownStates(LirOptimizer& optimizer);
/// Goes down two columns at once where the sums of their numbers are the same for both. For x64.
bool pairColumns(LirOptimizer& optimizer);

// --- All of them ---

enum class AfterPass : uint8_t { Nothing, Simplify };

/// Runs a pass, and cleans up behind it where `after` says so and it changed anything.
bool runPass(LirOptimizer& optimizer, std::string_view name,
             const std::function<bool(LirOptimizer&)>& pass, AfterPass after = AfterPass::Nothing);

/// Merges equal computations and loads. An element can only be known when the address of the list
/// is, and then that of the elements.
bool mergeEqualValues(LirOptimizer& optimizer);
/// The last step, when nobody copies the function any more.
void finishFunction(LirOptimizer& optimizer, TextReads reads);
/// All passes over a function, after calls were inlined.
void runFunctionPasses(LirOptimizer& optimizer);

}  // namespace rung
