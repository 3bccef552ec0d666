#pragma once

#include <string_view>

/// Words that mean something in one place of the grammar and are ordinary names elsewhere.
namespace rung {

inline constexpr std::string_view packageWord = "package";
inline constexpr std::string_view requiresWord = "requires";
inline constexpr std::string_view extendWord = "extend";
inline constexpr std::string_view eventWord = "event";
inline constexpr std::string_view slotWord = "slot";
inline constexpr std::string_view numberWord = "number";
inline constexpr std::string_view startWord = "start";
inline constexpr std::string_view emitWord = "emit";
inline constexpr std::string_view onWord = "on";
inline constexpr std::string_view offWord = "off";
inline constexpr std::string_view parallelWord = "parallel";
inline constexpr std::string_view compileTimeNamespaceName = "comptime";
inline constexpr std::string_view wildcardName = "_";

/// The parameter of the function that a program begins with.
inline constexpr std::string_view entryParameterName = "args";

/// The function of a callback type that is declared by its signature.
inline constexpr std::string_view bindingFunctionName = "call";

/// Options of foreign and public blocks.
inline constexpr std::string_view prefixOption = "prefix";
inline constexpr std::string_view caseOption = "case";
inline constexpr std::string_view textOption = "text";
inline constexpr std::string_view conventionOption = "convention";
inline constexpr std::string_view optionalOption = "optional";
inline constexpr std::string_view threadSafeOption = "thread_safe";
inline constexpr std::string_view resolverOption = "resolver";
inline constexpr std::string_view objectOption = "object";
inline constexpr std::string_view moduleOption = "module";

/// Values of the options "case", "text" and "convention".
inline constexpr std::string_view caseKeep = "keep";
inline constexpr std::string_view caseCamel = "camel";
inline constexpr std::string_view casePascal = "pascal";
inline constexpr std::string_view textUtf8 = "utf8";
inline constexpr std::string_view textUtf16 = "utf16";
inline constexpr std::string_view conventionC = "c";
inline constexpr std::string_view conventionSystem = "system";

}  // namespace rung
