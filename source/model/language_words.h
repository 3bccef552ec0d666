#pragma once

#include <string_view>

namespace rung {

// Names that mean something in types and calls.
inline constexpr std::string_view nullableWord = "null";
inline constexpr std::string_view poolWord = "pool";
inline constexpr std::string_view channelWord = "channel";
inline constexpr std::string_view sharedWord = "shared";
inline constexpr std::string_view outcomeWord = "outcome";
inline constexpr std::string_view outputWord = "out";
inline constexpr std::string_view inputOutputWord = "inout";
inline constexpr std::string_view pointerWord = "pointer";
inline constexpr std::string_view registrationWord = "registration";
inline constexpr std::string_view anyReferenceName = "Any";
inline constexpr std::string_view boolWord = "bool";
inline constexpr std::string_view stringWord = "string";
inline constexpr std::string_view fromBitsName = "from_bits";

// Functions of foreign blocks themselves: C.available(), C.resolve().
inline constexpr std::string_view availableName = "available";
inline constexpr std::string_view resolveName = "resolve";

// Functions of records that the language calls.
inline constexpr std::string_view constructorName = "init";
inline constexpr std::string_view destructorName = "destroy";
inline constexpr std::string_view addName = "add";
inline constexpr std::string_view subtractName = "subtract";
inline constexpr std::string_view multiplyName = "multiply";
inline constexpr std::string_view divideName = "divide";
inline constexpr std::string_view negateName = "negate";
inline constexpr std::string_view equalsName = "equals";
inline constexpr std::string_view lessThanName = "less_than";
inline constexpr std::string_view toTextName = "to_text";
inline constexpr std::string_view portableName = "Portable";
inline constexpr std::string_view saveName = "save";
inline constexpr std::string_view loadName = "load";

// Names known in loops.
inline constexpr std::string_view rangeName = "range";
inline constexpr std::string_view indexedName = "indexed";
inline constexpr std::string_view entriesName = "entries";
inline constexpr std::string_view chunksName = "chunks";
inline constexpr std::string_view groupsName = "groups";

// Tags of foreign blocks; every other tag names a library.
inline constexpr std::string_view hostTag = "host";
inline constexpr std::string_view intrinsicTag = "intrinsic";
inline constexpr std::string_view runtimeTag = "runtime";
inline constexpr std::string_view virtualMachineTag = "vm";
inline constexpr std::string_view systemTag = "system";
/// The declaration of the library whose functions a "runtime" block may name.
inline constexpr std::string_view runtimeServicesName = "RuntimeServices";

// Modules and the entry of the program.
inline constexpr std::string_view entryName = "Main";
inline constexpr std::string_view coreModuleName = "core";
inline constexpr std::string_view coreSymbolName =
    "rt";  // what its symbols and its unit are named after
inline constexpr std::string_view corePrefix = "core.";
inline constexpr std::string_view libraryPrefix = "std.";
inline constexpr std::string_view helperPrefix = "_";  // of records for the library alone
inline constexpr std::string_view systemPackageName = "system";
inline constexpr std::string_view memberSeparator = ".";

// Generated names. Programs cannot type "$".
inline constexpr std::string_view unusedPrefix = "_";     // such locals may stay unused
inline constexpr std::string_view generatedPrefix = "$";  // no naming rule, no unused check
inline constexpr std::string_view valueMemberName = "$value";
inline constexpr std::string_view homeMemberName = "$home";
inline constexpr std::string_view originMemberName = "$origin";
inline constexpr std::string_view numberMemberName = "$number";
inline constexpr std::string_view stampMemberName = "$stamp";
inline constexpr std::string_view handlerPrefix = "$handler";
inline constexpr std::string_view tuplePrefix = "$tuple";
inline constexpr std::string_view targetsPrefix = "$targets";
/// Behind "$" and the name of an event: its hidden members, in this order.
inline constexpr std::string_view eventMemberSuffixes[] = {"_receiver", "_function", "_entry",
                                                           "_pool"};

// The record of a foreign function with several results.
inline constexpr std::string_view registrationMemberName = "registration";
inline constexpr std::string_view resultMemberName = "result";
inline constexpr std::string_view resultRecordSuffix = "Result";

}  // namespace rung
