#pragma once

#include <cstdint>
#include <string_view>

namespace rung {

/// What an `IrNodeKind::Builtin` node does. Beside each operation stand its operands and, after the
/// arrow, its result. `x*`: the operation takes over the reference that x holds; all other operands
/// are borrowed. `(owned)`: the result is a reference of its own, which the caller must hand on or
/// release. `&place`: the address of the variable, field or element that is changed.
///
/// `target` and `integer` are the node's columns; operations that read them say so.
enum class BuiltinOperation : uint8_t {
  Print,   // any values
  ToText,  // value -> string (owned)
  Format,  // parts, each a string or an integer -> string (owned)
  // Strings. Positions and lengths count characters.
  StringConcat,        // string, string -> string (owned)
  StringAppend,        // &string, string
  StringLength,        // string -> int
  StringAt,            // string, int -> char
  StringDecode,        // string, &byte cursor, bool -> char; moves the cursor on. The last one says
                       // that all characters take one byte.
  StringContains,      // string, string -> bool
  StringContainsChar,  // string, char -> bool
  StringChars,         // string -> [char] (owned)
  StringSplit,         // string, string -> [string] (owned)
  StringBytes,         // string -> [u8] (owned)
  StringLendBytes,     // string, optional int, int -> [u8] (borrowed; `integer` is 1): the bytes of the
                       // text, or of what `StringSlice` would give, where they stand; the optimiser
                       // makes it
  StringLendPart,      // string, int, int -> string (borrowed; `integer` is 1): what `StringSlice` would
                       // give, where it stands; the optimiser makes it
  StringLendNextPart,  // like `StringNextPart`, but borrowed (`integer` is 1): the part where it
                       // stands; the optimiser makes it
  StringSize,          // string -> int: how many bytes it has
  StringByte,          // string, int -> u8. The index is tested unless `integer` is 1.
  StringFind,          // string, string -> null(int). With an int: in what begins there
  StringSlice,         // string, int, int -> string (owned)
  StringPartEquals,    // string, int, int, string -> bool
  StringTrim,          // string -> string (owned)
  StringToUpper,       // string -> string (owned)
  StringToLower,       // string -> string (owned)
  StringInsert,        // &string, int, string or character
  StringReplace,       // &string, string, string
  StringTruncate,      // &string, int
  StringKeepPart,      // &string, int, int: what `StringSlice` would give
  StringReplacePart,   // &string, int, int, string: the text up to the first position, the other
                       // text, and what begins at the second position
  StringClear,         // &string
  StringRenew,         // &string. Empties a text that will grow again; the optimiser makes it
  StringNew,           // -> string (owned): an empty one that will grow; the same
  StringFit,           // string* -> string (owned), without much room to grow; the same
  StringStartsWith,    // string, string -> bool
  StringEndsWith,      // string, string -> bool
  StringParseInt,      // string -> null(int)
  StringParseFloat,    // string -> null(float)
  StringJoin,          // string, [string] -> string (owned)
  StringFromChar,      // char -> string (owned)
  CharFromString,      // string -> char
  CharFromInt,         // integer -> char
  // Lists.
  ListNew,       // -> list (owned)
  ListLength,    // list -> int
  ListPush,      // list, element*
  ListPop,       // list -> element (owned)
  ListInsert,    // list, int, element*; with `integer` 1 also the index of a gap that it closes
  ListRemoveAt,  // list, int -> element (owned); leaves a gap for `ListInsert` if `integer` is 1
  ListGet,       // list, int -> null(element) (owned; borrowed when `integer` is 1)
  ListClear,     // list
  ListSort,      // list
  ListReverse,   // list
  ListContains,  // list, value -> bool
  ListMin,       // list -> element (owned)
  ListMax,       // list -> element (owned)
  // Maps.
  MapNew,         // -> map (owned)
  MapLength,      // map -> int
  MapSet,         // map, key* (borrowed when `integer` is 1), value* (borrowed when `target` is 1;
                  // 2: the entry is there and holds the same references)
  MapRenew,       // the same, and the entry becomes the last one; the optimiser makes it
  MapAdd,         // the same, where the map has no such key; the optimiser makes it
  MapGet,         // map, key -> null(value) (owned; borrowed when `integer` is 1)
  MapRemove,      // map, key -> bool
  MapHas,         // map, key -> bool
  MapKeys,        // map -> [key] (owned)
  MapValues,      // map -> [value] (owned)
  MapClear,       // map
  MapShift,       // map -> int: see `lowerMapLoop`; 0 when `integer` is 1
  MapEntryUsed,   // map, position -> bool
  MapEntryKey,    // map, position -> key (owned; borrowed when `integer` is 1)
  MapEntryValue,  // map, position -> value (owned; borrowed when `integer` is 1)
  // Fixed-size arrays, always by address.
  ArrayFill,      // &array, value*: an element, or one of the arrays that are the elements
  ArrayContains,  // &array, value -> bool
  ArrayGet,       // &array, int -> null(element) (owned)
  ArrayMin,       // &array -> element (owned)
  ArrayMax,       // &array -> element (owned)
  Math,           // numbers -> number; `target` is the `Builtin` of the function
  // Outcomes and nullables.
  OutcomeSuccess,    // payload* -> outcome (owned)
  OutcomeFailure,    // string* -> outcome (owned)
  OutcomeValue,      // outcome -> null(payload) (owned)
  OutcomeError,      // outcome -> string (owned)
  OutcomeSucceeded,  // outcome -> bool
  NullableOrFail,    // nullable, message -> payload (owned)
  Exit,              // int; never returns
  LibraryAvailable,  // -> bool; `target` is the `ForeignLibrary`
  // string, string, &int position -> string (owned): the part that begins at that byte. The
  // position moves on to the next part, behind the last one to -1.
  StringNextPart,
  StringAppendInt,   // &string, integer or character
  StringAppendPart,  // &string, string, int, int: what `StringSlice` would give, which is one
                     // character or nothing when `integer` is 1; the optimiser makes it
  StringRestAt,      // string, int start, int -> char: of what begins there. `integer` 1: the index is
                     // not negative
  // string, int start -> bool: whether some ASCII letters, `string`, stand there, and nothing behind
  // them when `integer` is 1. With another string: whether that stands there
  StringRestStartsWith,
  ListCopy,          // list -> list (owned)
  MapCopy,           // map -> map (owned)
  // Channels and tasks.
  ChannelNew,         // capacity -> channel (owned)
  ChannelLength,      // channel -> int
  ChannelSend,        // channel, value*; waits
  ChannelTryReceive,  // channel -> null(element) (owned)
  ChannelReceive,     // channel -> element (owned); waits
  Sleep,              // float; waits
  // arguments* of the function in `target`, which runs as a task. When `integer` is 1, operand 0 is
  // the object that the task belongs to, which is not counted.
  TaskStart,
  TaskYield,       // waits
  LibraryResolve,  // optional handle -> bool; `target` is the `ForeignLibrary`
  StringUtf16,     // string -> [u16] (owned)
  ListDecode,      // [u8] or [u16], optional int, int -> null(string) (owned)
  BitCast,         // float or unsigned integer -> the other, of the same width
  // Weak references.
  WeakFromReference,  // reference -> weak reference
  WeakToReference,    // weak -> null(reference) (owned; borrowed when `integer` is 1)
  WeakIsReference,    // weak, reference -> bool
  WeakIsValue,        // weak, address of a record value -> bool
  WeakEquals,         // weak, weak -> bool
  // Pools.
  PoolNew,     // -> pool (owned)
  PoolLength,  // pool -> int
  PoolRemove,  // pool, object
  PoolNext,    // pool, object or zero -> null(reference) (owned): the object behind that one
  // List fields stored inside their record.
  ListInitInline,  // object; `target` is the field
  ListDropInline,  // list
  MapEntry,        // map, key* (borrowed when `integer` is 1), default* -> address of the value
  TaskExiting,     // -> bool: the current task has to end
  TaskCancel,      // object: its tasks end at their next wait
  TaskPoll,        // lets other tasks run when this one has used up its share
  CopyValue,       // value -> independent copy (owned); takes the value over when `integer` is 1
  // Loops over maps.
  MapStart,        // map -> int: the number of the first entry. Its position when `integer` is 1,
                   // or 2 for a loop that sees no other entry
  MapEnd,          // map -> int: the same of the next new entry
  MapPlace,        // map, &last result, number -> int: position of the first entry from there on
  MapEntryNumber,  // map, position -> int
  MapPosition,     // map, int -> int: the position of the entry with this place in the order
  // Parallel loops. A frame hands the captured variables to the workers.
  LoopOpen,          // list -> count; `integer` 1: the workers may change its elements
  LoopClose,         // list, count; `integer` as for LoopOpen
  LoopChunkCount,    // count, chunk size -> number of chunks
  LoopChunk,         // list, index, chunk size, count -> sub-list (handed to LoopEndChunk)
  LoopEndChunk,      // sub-list*
  LoopCheckGroups,   // [[int]], count
  LoopGroup,         // list, [[int]], index -> sub-list (handed to LoopEndGroup)
  LoopEndGroup,      // sub-list*, list, [[int]], index; `integer` as for LoopOpen
  LoopRangeCount,    // start, end, step -> int
  LoopResultList,    // count -> list of that many zero values (owned)
  LoopFrameNew,      // number of captures -> frame
  LoopFrameStore,    // frame, address of a variable; `target` is the capture's position
  LoopFrameAddress,  // frame -> address of the variable; `target` is the capture's position
  LoopRun,           // worker, frame, count, optional list; `integer` is the `TaskLoop`
  LoopStoreResult,   // list, index, value
  // Calls that run on another thread.
  // identifier, arguments -> result of the function in `target` (owned). `integer`: 0 a parallel
  // call, 1 the construction of a parallel object, 2 a call on a parallel object.
  TaskCall,
  TaskNewIdentifier,  // -> int
  TaskReleaseObject,  // object or number, identifier
  // From the one to the other, no callback may add elements to a list or map, or remove them.
  ElementsHold,     // list or map -> int
  ElementsRelease,  // that int
  // Objects whose `init` may wait.
  PoolAdd,          // object: the pool that it was allocated in holds it from now on
  InitCutShort,     // object: its `destroy` will not run
  WasInitCutShort,  // object, at its end -> bool
  Last = WasInitCutShort,
};

/// What an operation changes of its first operand.
enum class OperationChange : uint8_t {
  Nothing,
  Place,     // the value at the address
  Content,   // what a container holds, but no element leaves its place
  Shape,     // elements come in, and the others may move
  Elements,  // elements leave or are replaced
};

/// A reference that the operation only lends or borrows when the node's `integer` is 1.
enum class OperationLoan : uint8_t { None, Result, Key };

/// What a result has to do with the first operand.
enum class OperationSource : uint8_t {
  Nowhere,   // nothing
  Element,   // comes out of it
  Contents,  // a new container with the same elements
  Whole,     // holds the operand
  Same,      // another name for it
};

struct OperationFacts {
  std::string_view text{};  // in listings: the run-time function behind it, else its number
  uint8_t takes = 0;        // a bit for each operand whose reference it takes over
  OperationLoan loan = OperationLoan::None;
  OperationSource source = OperationSource::Nowhere;
  OperationChange changes = OperationChange::Nothing;
  bool waits = false;                // other tasks may run meanwhile
  bool runsRecordFunctions = false;  // to compare, hash or print records
  bool neverReleases = false;
  bool worksOnList = false;  // the first operand is a list, which the operation keeps nowhere
  /// Works with other threads or tasks, or with an object's memory: the reference counts around it
  /// stay as they are written.
  bool keepsCounts = false;
};

/// Elements of the first operand may move.
constexpr bool movesElements(OperationChange change) {
  return change == OperationChange::Shape || change == OperationChange::Elements;
}
const OperationFacts& operationFacts(BuiltinOperation operation);
/// Elements of the first operand may end.
bool dropsElements(BuiltinOperation operation);

}  // namespace rung
