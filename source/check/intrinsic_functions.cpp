/*
 * Checks a function that stands for an intrinsic against the table of intrinsics.
 * checkIntrinsicFunction finds the row by the external name, asks isAvailable whether this module
 * and target may use it, then compares parameters and result with the row's signature, a text of
 * one letter per parameter, a colon and the result. An unknown name, an unavailable intrinsic or a
 * wrong number of parameters ends the check; after that, wrong parameters and a wrong result are
 * reported one by one.
 */
#include <algorithm>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/foreign_blocks.h"
#include "model/intrinsics.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// What a letter of an intrinsic's signature stands for.
std::string_view classDescription(char letter) {
  // Has to agree with classAccepts, which makes the decision that this text explains. The default
  // takes any letter without a case, so a new letter needs one in both.
  switch (letter) {
    case 'i': return "int";
    case 'f': return "float";
    case 's': return "string";
    case 'o': return "an object";
    default: return "a string or a list";
  }
}

// Numbers must match exactly: 'i' takes I64 and no other integer kind, 'f' takes F64 alone.
bool classAccepts(const CompilationContext& context, char letter, Id<Type> type) {
  TypeKind kind = typeKindOf(context, type);
  switch (letter) {
    case 'i': return kind == TypeKind::I64;
    case 'f': return kind == TypeKind::F64;
    case 's': return kind == TypeKind::String;
    case 'o':
      return kind == TypeKind::String || kind == TypeKind::List || kind == TypeKind::Map ||
             kind == TypeKind::Struct || kind == TypeKind::Reference ||
             isAnyReferenceType(context, type);
    default: return kind == TypeKind::String || kind == TypeKind::List;
  }
}

/// Core modules and the built-in package `system`.
bool mayUseReserved(const CompilationContext& context, Id<Module> module) {
  if (isCoreModule(context, module)) return true;
  Id<SearchRoot> root = context.modules[module].searchRoot;
  // The name and the directory must both match, so a package called the same in another directory
  // is refused. So is a module without a search root.
  return root && context.searchRoots[root].name == systemPackageName &&
         context.searchRoots[root].directory.starts_with(builtinPrefix);
}

// Reports one error at most and returns false after it. Reserved intrinsics are refused first,
// whatever the platform.
bool isAvailable(CheckerState& state, Id<Declaration> block, const Function& function,
                 Intrinsic intrinsic) {
  const CompilationContext& context = state.context;
  Text name = function.externalName;
  Platform platform = context.target.platform;
  if (intrinsicRow(intrinsic).reserved &&
      !mayUseReserved(context, context.declarations[block].module)) {
    reportCheckError(state, function.location,
                     joinTexts("the intrinsic '", name, "' is for the built-in library only"));
    return false;
  }
  if (isSystemCall(intrinsic) && platform != Platform::Linux && platform != Platform::Android) {
    Id<Diagnostic> error =
        reportCheckError(state, function.location,
                         joinTexts("the intrinsic '", name, "' exists on Linux and Android only"));
    addCheckHelp(state, error, "put the block behind 'when comptime.is_linux:'");
    return false;
  }
  if (isPlatformCall(intrinsic) && platform == Platform::Web) {
    Id<Diagnostic> error =
        reportCheckError(state, function.location,
                         joinTexts("the intrinsic '", name, "' does not exist on the web"));
    addCheckHelp(state, error, "put the block behind 'when not comptime.is_web:'");
    return false;
  }
  return true;
}

}  // namespace

void checkIntrinsicFunction(CheckerState& state, Id<Declaration> block, Id<Function> id) {
  CompilationContext& context = state.context;
  const Function& function = context.functions[id];
  Text name = function.externalName;
  std::optional<Intrinsic> intrinsic = findIntrinsic(name);
  if (!intrinsic) {
    Id<Diagnostic> error =
        reportCheckError(state, function.location, joinTexts("there is no intrinsic '", name, "'"));
    addCheckHelp(state, error, "the name behind '=' counts, or else the name of the function");
    return;
  }
  if (!isAvailable(state, block, function, *intrinsic)) return;

  std::string_view signature = intrinsicRow(*intrinsic).signature;
  // "si:i" splits into the classes "si" and the result "i"; "s:" has an empty result, for a
  // function that returns nothing. The colon is required: without it, npos + 1 wraps to 0 and both
  // parts would be the whole text.
  size_t colon = signature.find(':');
  std::string_view classes = signature.substr(0, colon);
  std::string_view result = signature.substr(colon + 1);
  if (function.parameters.size() != classes.size()) {
    reportCheckError(
        state, function.location,
        joinTexts(name, " takes ", classes.size(), classes.size() == 1 ? " argument" : " arguments",
                  ", not ", function.parameters.size()));
    return;
  }
  // The equal counts checked above let `i` index both the letters and the parameters.
  for (size_t i = 0; i < classes.size(); i++) {
    const Parameter& parameter = context.parameters[function.parameters[i]];
    if (isInvalidType(context, parameter.type)) continue;
    // A fitting type is not enough: an output or pointer parameter is refused as well.
    if (classAccepts(context, classes[i], parameter.type) && !parameter.isOutput &&
        !parameter.isPointer) {
      continue;
    }
    reportCheckError(
        state, parameter.location,
        joinTexts("parameter ", i + 1, " of ", name, " must be ", classDescription(classes[i])));
  }
  if (isInvalidType(context, function.resultType)) return;
  TypeKind kind = typeKindOf(context, function.resultType);
  // A result letter other than "i" and "f" is accepted without a test of the type, so the message
  // below speaks of nothing, int or float.
  bool fits = result.empty()  ? kind == TypeKind::Nothing
              : result == "i" ? kind == TypeKind::I64
              : result == "f" ? kind == TypeKind::F64
                              : true;
  if (!fits) {
    reportCheckError(
        state, function.location,
        joinTexts(name, " returns ", result.empty() ? "nothing" : classDescription(result[0])));
  }
}

}  // namespace rung
