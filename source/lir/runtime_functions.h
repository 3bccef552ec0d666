#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace rung {

/// The functions of the built-in library that generated code calls: the members of its record
/// `Runtime`. `StringConcat` is `rt_string_concat`.
enum class RuntimeFunction : uint16_t {
  // Reference counts and memory.
  Retain,
  Release,
  ObjectAlloc,
  ObjectTake,
  ObjectFree,
  MemoryAlloc,
  MemoryFree,
  ArrayRetain,
  ArrayRelease,
  StringDestroy,
  ListDestroy,
  MapDestroy,
  RegistrationDestroy,
  ChannelDestroy,
  PoolDestroy,

  // Strings.
  StringConcat,
  StringAppend,
  StringAppendChar,
  StringAppendInt,
  StringAppendPart,
  StringAppendUint,
  NumberLetters,
  StringJoinParts,
  StringFormatParts,
  StringAt,
  StringFindChar,
  StringDecode,
  StringContains,
  StringContainsChar,
  StringChars,
  StringSplit,
  StringNextPart,
  StringLendNextPart,
  StringBytes,
  StringUtf16,
  StringFind,
  StringFindBehind,
  StringRestStartsWith,
  StringFailIndex,
  StringSlice,
  StringByteOffset,
  StringPartEquals,
  StringTrim,
  StringToUpper,
  StringToLower,
  StringInsert,
  StringInsertChar,
  StringPutInFront,
  StringPutBehind,
  StringReplace,
  StringTruncate,
  StringKeepPart,
  StringReplacePart,
  StringClear,
  StringRenew,
  StringNew,
  StringFit,
  StringStartsWith,
  StringEndsWith,
  StringParseInt,
  StringParseFloat,
  StringJoin,
  StringFromUtf8,
  StringFromUtf16,
  StringFromInt,
  StringFromUint,
  StringFromFloat,
  StringFromFloat32,
  StringFromBool,
  StringFromChar,
  StringFromValue,
  CharFromString,
  CharFromInt,
  StringEmpty,
  StringEquals,
  StringCompare,
  StringHash,
  StringClone,
  StringDetach,
  StringData,
  StringByteLength,

  // Text builder and printing.
  TextBytes,
  TextAppend,
  TextInt,
  TextUint,
  TextBool,
  TextFloat,
  TextFloat32,
  TextChar,
  TextString,
  TextWord,
  TextReference,
  TextList,
  TextMap,
  TextArray,
  PrintSeparator,
  PrintLineEnd,
  PrintString,
  PrintNullableString,
  PrintInt,
  PrintUint,
  PrintFloat,
  PrintChar,
  PrintBool,
  PrintValue,

  // Lists.
  ListNew,
  ListNewSized,
  ListSetCount,
  ListPush,
  ListPush1,
  ListPush4,
  ListPush8,
  ListReserve,
  ListFlattenRows,
  ListGrow,
  ListPop,
  ListInsert,
  ListRemoveAt,
  ListTakeAt,
  ListCloseGap,
  ListGet,
  ListGetBorrowed,
  ListClear,
  ListSort,
  ListSortFloats,
  ListSortTexts,
  ListReverse,
  ListContains,
  ListExtreme,
  ListCopy,
  ListEquals,
  ListElementAddress,
  ListData,
  ListClone,
  ListDetach,
  ListInitInline,
  ListDropInline,

  // Maps.
  MapNew,
  MapSet,
  MapSetBorrowedKey,
  MapRemove,
  MapRemoveWord,
  MapTakeOut,
  MapFind,
  MapFindWord,
  MapFindText,
  MapFindWordAt,
  MapFindTextAt,
  MapFindPair,
  MapFindWords,
  MapKeys,
  MapValues,
  MapClear,
  MapEntryUsed,
  MapEntryAt,
  MapFirst,
  MapStart,
  MapEnd,
  MapPlace,
  MapEntryNumber,
  MapPosition,
  MapEntry,
  MapEntryWord,
  MapEntryText,
  MapPlaceWord,
  MapPlaceText,
  MapRenewWord,
  MapRenewText,
  MapAddWord,
  MapAddText,
  MapFailKey,
  MapFailWordKey,
  MapCopy,
  MapEquals,
  MapClone,
  MapDetach,

  // Fixed-size arrays.
  ArrayFill,
  ArrayContains,
  ArrayExtreme,
  ArrayEquals,
  ArrayHash,
  ArrayClone,
  ArrayDetach,

  // Weak handles, pools, interfaces.
  HandleIs,
  HandleIsValue,
  HandleEquals,
  PoolNew,
  PoolAlloc,
  PoolAdd,
  PoolRemove,
  PoolNext,
  InitCutShort,
  WasInitCutShort,
  InterfaceTable,
  SameRecord,

  // Arithmetic.
  FloatMod,
  FloatPow,
  IntPow,
  UintPow,
  MathSin,
  MathCos,
  MathSinePair,
  MathTan,
  MathRound,
  MathExp,
  MathLog,
  MathAtan2,

  // Failures; none of them returns.
  Fail,
  FailIndex,
  FailDivision,
  FailLibrary,
  FailLibraryFunction,
  FailStack,
  FailCompact,
  AppendCallerPosition,
  Exit,

  // Channels and tasks.
  ChannelNew,
  ChannelShare,
  ChannelSend,
  ChannelTryReceive,
  ChannelReceive,
  TaskStart,
  TaskStartOwned,
  TaskYield,
  TaskPoll,
  TaskExiting,
  TaskCancel,
  Sleep,
  FiberSuspend,
  FiberMain,
  SocketNote,
  AwaitsSockets,

  // Parallel loops.
  LoopOpen,
  LoopClose,
  LoopChunkCount,
  LoopChunk,
  LoopEndChunk,
  LoopCheckGroups,
  LoopGroup,
  LoopEndGroup,
  LoopRangeCount,
  LoopFrameNew,
  LoopRun,
  LoopTakeElements,

  // Calls into other threads.
  TaskCall,
  TaskCallDone,
  TaskNewIdentifier,
  TaskReleaseObject,
  TaskAwaitEndings,
  ThreadMain,

  // Value streams of the web target.
  StreamWrite,
  StreamWriteString,
  StreamWriteList,
  StreamWriteMap,
  StreamWriteChannel,
  StreamWriteArray,
  StreamWriteWord,
  StreamWritePair,
  StreamBeginCell,
  StreamCellWritten,
  StreamFinishCell,
  StreamEndCell,
  StreamSent,
  StreamRead,
  StreamReadWord,
  StreamReadString,
  StreamReadList,
  StreamReadChannel,
  StreamReadMap,
  StreamReadArray,
  CellFind,
  CellFindValue,
  CellRegister,
  StreamWriteResults,
  StreamReadResults,
  StreamElements,
  TransferHook1,
  TransferHook2,
  TransferHook3,

  // Foreign calls and callbacks.
  ForeignBegin,
  ForeignEnd,
  ForeignKeep,
  ForeignBuffer,
  ForeignFree,
  CString,
  CStringWide,
  StringFromC,
  StringFromCWide,
  CCopy,
  CallbackRegister,
  CallbackFind,
  CallbackRun,
  ElementsHold,
  ElementsRelease,
  ElementsCheck,
  TurnLeave,
  TurnReturn,
  CurrentGuest,
  KeepForOutside,
  LibraryOpen,
  LibrarySymbol,

  // Start, end, stacks, platforms.
  UnpackData,
  Start,
  StartServices,
  Shutdown,
  StackNewSegment,
  StackGuard,
  StackFault,
  MainHook,
  LibraryEnter,
  LibraryLeave,
  LibraryGoOut,
  LibraryComeBack,
  LibraryRest,
  WaitsOutside,
  ElfStart,
  WatchExit,
  OutsideExit,
  AndroidEvent,
  AndroidLoad,
  AndroidCreate,
  WebString,
  WebResume,
  WebState,
  WebWorkerRun,
  Last = WebWorkerRun
};

/// What a parameter or result of a run-time function holds. All but the integers, the floats and
/// `String` are declared `int` in the library.
enum class RuntimeValue : uint8_t {
  None,
  Int64,
  Int32,  // a character
  Int8,   // a truth value
  Float64,
  Float32,
  Address,     // raw memory, code, or the place of a value
  Descriptor,  // a `TypeDescription`
  Location,    // a packed `SourceLocation`, 0 for none
  String,      // a string object; `null(string)` where it may be null
  Object,      // any other counted object
};

struct RuntimeSignature {
  std::string_view name;
  RuntimeValue result = RuntimeValue::None;
  uint8_t parameterCount = 0;
  RuntimeValue parameters[7] = {};

  constexpr RuntimeSignature() = default;
  constexpr RuntimeSignature(std::string_view functionName,
                             std::initializer_list<RuntimeValue> list,
                             RuntimeValue functionResult = RuntimeValue::None)
      : name(functionName), result(functionResult) {
    for (RuntimeValue value : list) parameters[parameterCount++] = value;
  }
};

const RuntimeSignature& runtimeSignature(RuntimeFunction function);

/// Two more parameters that `TaskCall` has in the pass of the web target that uses workers: the
/// stream function
/// (`Address`) and the size of the record (`Int64`).
constexpr int webTaskCallParameters = 2;

/// The name of the library's record that holds these functions, and the key under which the
/// lowering looks one up: `Runtime.rt_string_concat`.
constexpr std::string_view runtimeRecord = "Runtime";
std::string runtimeKey(RuntimeFunction function);

/// The link name of the function's code: `rt_Runtime_rt_string_concat`.
std::string runtimeLinkName(RuntimeFunction function);

/// Failures whose arguments an optimised build of a whole program drops: `FailCompact` takes the
/// place of all of them.
std::span<const RuntimeFunction> compactFailures();

}  // namespace rung
