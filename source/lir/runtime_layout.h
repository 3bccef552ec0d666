#pragma once

#include <cstdint>

// Offsets and values that generated code shares with the built-in library. All are in bytes; words
// have 8 bytes on every target. Words that only the library reads are not listed. A new one needs
// its row in `driver/library_contract_test.cpp`, which holds it against the library's.

namespace rung {

/// What stands in front of the fields of every counted object, and before the object.
struct Object {
  static constexpr int64_t generation = -4;  // u32, changes each time the object is freed
  static constexpr int64_t references = 0;
  static constexpr int64_t description = 8;  // address of the `RecordDescription`
  static constexpr int64_t firstField = 16;
  /// The count that constants start with.
  static constexpr int64_t countOfConstants = 0x4000'0000'0000'0000;
};

/// A weak handle is (generation << 45) | (address >> 3); 0 is the empty handle.
struct HandleLayout {
  static constexpr int64_t generationShift = 45;
  static constexpr int64_t addressShift = 3;
};

struct TextObject {
  static constexpr int64_t size = 16;
  static constexpr int64_t count = 24;
  static constexpr int64_t hash = 32;        // the hash, 0 when not known
  static constexpr int64_t data = 40;        // address of the text, which a zero byte follows
  static constexpr int64_t frozen = 48;      // not 0: never change in place
  static constexpr int64_t inlineText = 56;  // inline text stands behind
  /// Bytes before the text that hold the capacity of a buffer of its own.
  static constexpr int64_t capacityBytes = 8;
};

struct ListObject {
  static constexpr int64_t element = 16;  // `TypeDescription`
  static constexpr int64_t count = 24;
  static constexpr int64_t capacity = 32;
  static constexpr int64_t data = 40;
  static constexpr int64_t size = 48;
};

/// A copy of the rows of a list behind each other.
struct FlatRows {
  static constexpr int64_t shift = 0;  // moves an index to the distance of its row
  static constexpr int64_t width = 8;  // of each row
  static constexpr int64_t elements = 16;
};

struct MapObject {
  static constexpr int64_t key = 16;    // `TypeDescription`
  static constexpr int64_t value = 24;  // `TypeDescription`
  static constexpr int64_t count = 32;
  static constexpr int64_t bound = 40;
  static constexpr int64_t first = 76;  // has 4 bytes
  static constexpr int64_t shift = 80;
  static constexpr int64_t size = 112;
};

constexpr int64_t heldElementsSize = 48;

struct ChannelObject {
  static constexpr int64_t element = 16;  // `TypeDescription`
  static constexpr int64_t count = 24;
  static constexpr int64_t size = 88;
};

struct PoolObject {
  static constexpr int64_t count = 72;
  static constexpr int64_t size = 88;
};

/// What word 8 of an object points at.
struct RecordDescription {
  static constexpr int64_t name = 0;         // C string
  static constexpr int64_t endFunction = 8;  // void(object) or 0
  static constexpr int64_t finaliser = 16;
  static constexpr int64_t size = 24;
  static constexpr int64_t interfaces = 32;  // `InterfaceList` or 0
  static constexpr int64_t ownSize = 40;
};

/// A count, then pairs of an interface identity and a dispatch table.
struct InterfaceListLayout {
  static constexpr int64_t first = 8;
  static constexpr int64_t table = 8;  // in a pair
  static constexpr int64_t pairSize = 16;
};

/// Word 0 is the `RecordDescription` of the concrete type or 0, then one word for each function.
struct DispatchTableLayout {
  static constexpr int64_t descriptor = 0;
  static constexpr int64_t function(int64_t slot) { return 8 + 8 * slot; }
};

struct TypeDescription {
  static constexpr int64_t size = 0;
  static constexpr int64_t retain = 8;        // void(&value); 0 when not counted
  static constexpr int64_t release = 16;      // void(&value); 0 when not counted
  static constexpr int64_t equals = 24;       // i64(&a, &b)
  static constexpr int64_t hash = 32;         // i64(&value)
  static constexpr int64_t compare = 40;      // i64(&a, &b)
  static constexpr int64_t text = 48;         // void(builder, &value)
  static constexpr int64_t keyKind = 56;      // u8, a `KeyKind`
  static constexpr int64_t rowKind = 57;      // u8, a `RowKind`
  static constexpr int64_t orderText = 60;    // i32, place of the text that orders a record, or -1
  // A byte for each place in a value that holds a counted object: its distance in words, plus 1. All
  // 0 when there are none, too many, or others than these.
  static constexpr int64_t countedWords = 64;
  static constexpr int64_t write = 72;        // void(&value, writer); only with workers
  static constexpr int64_t read = 80;         // void(reader, &value); only with workers
  static constexpr int64_t plainSize = 72;
  static constexpr int64_t sizeWithWorkers = 88;
};

/// How a map looks up keys of a type without calling its helpers. `Word` is any other number, letter
/// or truth value than an `int`, but no float; `Words` are records of nothing but these that fill whole
/// words: with zeros in the gaps between them, they are equal when their bytes are.
enum class KeyKind : uint8_t { Other, Int, String, Word, Words };  // odd: the key takes a word

/// How the library compares values that lie one behind the other without calling their helper: as
/// bytes, or as floats of 64 or 32 bits.
enum class RowKind : uint8_t { Other, Plain, Floats, ShortFloats };

/// What a part of a text is that the library puts together.
enum class FormatPart : uint8_t { Text, Signed, Unsigned };

/// An interface value: the object or null, then its dispatch table.
struct InterfaceValueLayout {
  static constexpr int64_t object = 0;
  static constexpr int64_t table = 8;
};

/// The record of a call into another thread: words for the library, then arguments and result,
/// each rounded up to 8 bytes.
struct TaskRecordLayout {
  static constexpr int64_t arguments = 64;
};

/// What a transfer handler of a parallel loop is asked to do.
struct TransferBlockLayout {
  static constexpr int64_t operation = 0;
  static constexpr int64_t word1 = 8;
  static constexpr int64_t word2 = 16;
};

/// The closure of a callback, an object of the library.
struct CallbackClosureLayout {
  static constexpr int64_t object = 16;
  static constexpr int64_t table = 24;
};

/// What a callback hands to the function that runs as the closure's thread.
struct CallbackFrameLayout {
  static constexpr int64_t guest = 24;  // address of words for the library, `guestSize` bytes
  static constexpr int64_t closure = 32;
  static constexpr int64_t parameters = 64;  // 8 bytes each, then the result
  static constexpr int64_t guestSize = 304;
};

/// What a thread leaves behind while it is in outside code, in a library.
struct LibraryVisitLayout {
  static constexpr int64_t size = 88;
};

constexpr int64_t callbackSlotCount = 32;
constexpr int64_t callbackRegistrySize = 8 * callbackSlotCount;

/// 16 callbacks of the native activity, then the load function.
constexpr int64_t androidStubCount = 16;

/// The block of words that each thread keeps for the run-time.
struct ThreadBlock {
  static constexpr int64_t stackLimit = 600;  // lowest address the running stack may use
  static constexpr int64_t segment = 608;     // 0 = on the system stack
  static constexpr int64_t segmentEnd = 616;
  static constexpr int64_t systemStackTop = 624;
  static constexpr int64_t mainStackLow = 632;
  static constexpr int64_t mainStackHigh = 640;
  static constexpr int64_t systemStackLimit = 648;
  static constexpr int64_t growReturn = 672;
  static constexpr int64_t grow = 688;
  static constexpr int64_t unwindState = 696;  // i32: 0 running, 1 unwinding, 2 rewinding
  static constexpr int64_t saveTop = 704;
  static constexpr int64_t saveLimit = 712;
  static constexpr int64_t pollCountdown = 752;
  static constexpr int64_t restFunction = 784;  // of a library that shares its turn
  static constexpr int64_t mainBlock = 848;     // in the blocks of further threads
  static constexpr int64_t transferHook1 = 944;
  static constexpr int64_t transferHook2 = 952;
  static constexpr int64_t transferHook3 = 968;
  static constexpr int64_t ownAddress = 2432;
  static constexpr int64_t threadPlace = 2440;  // for the thread pointer of the processor
  static constexpr int64_t foreignThreads = 2448;
  static constexpr int64_t threadKey = 2456;  // plus 1; 0 when there is none
  static constexpr int64_t temporary = 2520;
  static constexpr int64_t mainHook = 2656;
  static constexpr int64_t size = 4096;
};

/// What the library needs to unpack the data of an optimised program.
struct DataImageLayout {
  static constexpr int64_t maskFactor = 77;
  static constexpr int64_t margin = 32;       // behind the data, which is written in whole words
  static constexpr int64_t workSpace = 4708;  // behind the margin, at a full word
};

/// The words of a fiber record that generated routines touch.
struct Fiber {
  static constexpr int64_t savedStack = 0;
  static constexpr int64_t savedLimit = 120;
  static constexpr int64_t savedSegment = 128;
  static constexpr int64_t savedSegmentEnd = 136;
  static constexpr int64_t size = 192;
};

/// The head of a stack segment.
struct StackSegment {
  static constexpr int64_t previous = 0;
  static constexpr int64_t next = 8;  // kept for reuse, 0 none
  static constexpr int64_t size = 16;
  static constexpr int64_t savedFrame = 24;
  static constexpr int64_t savedLimit = 32;
  static constexpr int64_t savedEnd = 40;
  static constexpr int64_t caller = 48;
  // From the start of the segment to its limit.
  static constexpr int64_t reserve = 576;
  static constexpr int64_t reserveX86 = 320;
  /// What a new segment holds besides the frame that it is made for.
  static constexpr int64_t growthReserve = 848;
};

/// The built-in objects, in the order that the intrinsic `static_name_address` counts their
/// descriptors.
enum class BuiltinObject : uint8_t { String, List, Map, Registration, Channel, Pool, Last = Pool };

/// Bytes of the data-image header.
constexpr int64_t dataImageHeaderSize = 80;

}  // namespace rung
