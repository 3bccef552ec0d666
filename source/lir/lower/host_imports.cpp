#include "lir/lower/host_imports.h"

#include <algorithm>

#include "lir/lower/callbacks.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/lower/web_values.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/script_text.h"

// Calls of functions of the web page. Each import carries its glue: the text of a script function
// that turns the arguments into values of the script and runs the host code, and a letter for the
// kind of value that the loader script makes of the result. `$host` is that script.
namespace rung {
namespace {

using enum LirValueType;

constexpr std::string_view importKeyPrefix = "$import";

/// What the script cannot call a parameter.
constexpr std::string_view scriptWords[] = {
    "arguments", "await",      "break",   "case",    "catch",      "class",     "const",
    "continue",  "debugger",   "default", "delete",  "do",         "else",      "enum",
    "eval",      "export",     "extends", "false",   "finally",    "for",       "function",
    "if",        "implements", "import",  "in",      "instanceof", "interface", "let",
    "new",       "null",       "package", "private", "protected",  "public",    "return",
    "static",    "super",      "switch",  "this",    "throw",      "true",      "try",
    "typeof",    "var",        "void",    "while",   "with",       "yield"};

/// What follows statements that come to their end without the value that they should return.
constexpr std::string_view missingValue =
    " throw new Error(\"the script gives no value; write 'return' before it\");";

/// The script's view of an array with elements of this type.
std::string_view hostArrayViewName(const CodegenState& state, Id<Type> element) {
  switch (typeKindOf(state.context, element)) {
    case TypeKind::Bool:
    case TypeKind::U8: return "Uint8Array";
    case TypeKind::I8: return "Int8Array";
    case TypeKind::I16: return "Int16Array";
    case TypeKind::U16: return "Uint16Array";
    case TypeKind::I32: return "Int32Array";
    case TypeKind::U32:
    case TypeKind::Char: return "Uint32Array";
    case TypeKind::F32: return "Float32Array";
    case TypeKind::F64: return "Float64Array";
    case TypeKind::U64: return "BigUint64Array";
    default: return lirTypeOf(state, element) == Int64 ? "BigInt64Array" : "Int32Array";
  }
}

/// What a value is in the script: a text, one that may be missing, a handle, a bool, a character, a
/// number without a sign or another one. Nothing has no letter.
std::string_view hostValueKind(const CodegenState& state, Id<Type> type) {
  if (isNoValue(state, type)) return "";
  TypeKind kind = typeKindOf(state.context, type);
  if (isStringLikeType(state, type)) return kind == TypeKind::Nullable ? "t" : "s";
  if (lirTypeOf(state, type) == Pointer) return "h";
  switch (kind) {
    case TypeKind::Bool: return "b";
    case TypeKind::Char: return "c";
    case TypeKind::U32: return "u";
    default: return "n";
  }
}

/// The kinds of the parameters of a callback and that of its result, as two texts of the script.
std::string callbackSignature(const CodegenState& state, Id<IrCallback> callback) {
  const Function& function = state.context.functions[state.program.callbacks[callback].function];
  std::string letters;
  for (Id<Parameter> parameter : function.parameters) {
    letters += hostValueKind(state, state.context.parameters[parameter].type);
  }
  return joinTexts('"', letters, "\", \"", hostValueKind(state, function.resultType), '"');
}

/// The call that reads a list or an array from its address.
std::string listReader(const CodegenState& state, std::string_view address, const Type& type) {
  std::string_view view = hostArrayViewName(state, type.first);
  return type.kind == TypeKind::List
             ? joinTexts("$host.read_list(", address, ", ", view, ')')
             : joinTexts("$host.read_array(", address, ", ", view, ", ", type.count, ')');
}

/// What a function of the page does besides running its script.
struct HostCallFacts {
  bool waits = false;
  bool callsBack = false;
};

/// A list is a view of the memory, which other code changes and moves: a function that waits or
/// calls back gets a copy.
std::string listConversion(const CodegenState& state, std::string_view name, const Type& type,
                           HostCallFacts facts) {
  if (facts.waits) return joinTexts(listReader(state, name, type), ".slice()");
  if (!facts.callsBack) return listReader(state, name, type);
  return joinTexts("$host.read_copy(", name, ", ($) => ", listReader(state, "$", type), ')');
}

/// What stands in place of a parameter in the script; empty when it needs no conversion. Callbacks
/// that end with the call know the function, for a warning when they come later.
std::string parameterConversion(const CodegenState& state, std::string_view name, Id<Type> type,
                                const DeclaredFunction& function, HostCallFacts facts) {
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Bool) return joinTexts(name, " !== 0");
  if (row.kind == TypeKind::U32) return joinTexts(name, " >>> 0");
  if (isStringLikeType(state, type)) return joinTexts("$host.read_text(", name, ')');
  if (row.kind == TypeKind::List || row.kind == TypeKind::Array) {
    return listConversion(state, name, row, facts);
  }
  if (Id<IrCallback> callback = callbackOf(state, type)) {
    std::string borrower =
        function.keepsCallbacks ? std::string() : joinTexts(", \"", function.name, '"');
    return joinTexts("$host.read_callback(", name, ", ", callbackSignature(state, callback),
                     borrower, ')');
  }
  if (lirTypeOf(state, type) == Pointer) return joinTexts("$host.read_handle(", name, ')');
  return {};
}

bool isScriptWord(std::string_view name) {
  return std::ranges::find(scriptWords, name) != std::end(scriptWords);
}

/// The same with underscores behind it, and none of the other parameters.
std::string otherName(const CodegenState& state, const Function& function, std::string name) {
  auto isName = [&](Id<Parameter> id) { return state.context.parameters[id].name == name; };
  do name += '_';
  while (std::ranges::any_of(function.parameters, isName));
  return name;
}

std::string buildHostImportGlue(const CodegenState& state, const DeclaredFunction& row) {
  const CompilationContext& context = state.context;
  const Function& function = context.functions[row.function];
  auto [code, isExpression, waits, givesValue] = readScriptText(row.externalName);
  // A bound text is code; without one, the host has a function of this name.
  bool isInline = function.node && !context.tree.nodes[function.node].secondText.empty();
  Text object = context.declarations[function.owner].options.object;
  std::string callee = joinTexts(object, object.empty() ? "" : ".", code);

  bool callsBack = std::ranges::any_of(function.parameters, [&](Id<Parameter> id) {
    return bool(callbackOf(state, context.parameters[id].type));
  });

  std::string names;
  std::string conversions;
  for (Id<Parameter> id : function.parameters) {
    const Parameter& parameter = context.parameters[id];
    std::string name = parameter.name.string();
    bool isCalled = !isInline && name == std::string_view(callee).substr(0, callee.find('.'));
    if (isCalled || isScriptWord(name)) name = otherName(state, function, std::move(name));
    if (!names.empty()) names += ", ";
    names += name;
    std::string value = parameterConversion(state, name, parameter.type, row, {waits, callsBack});
    if (!value.empty()) conversions += joinTexts(name, " = ", value, "; ");
  }
  std::string_view kind = hostValueKind(state, row.foreignResultType);
  // Statements have a block of their own, so that they can declare a name that a parameter has.
  std::string body = !isInline      ? joinTexts("return ", callee, '(', names, ");")
                     : isExpression ? joinTexts("return (", code, ");")
                                    : joinTexts("{\n", code, "\n}");
  if (!givesValue && !kind.empty()) body += missingValue;
  return joinTexts(waits ? "async " : "", '(', names, ") => { ", conversions, body, " }, \"", kind,
                   '"');
}

Id<LirSymbol> importSymbol(CodegenState& state, Id<DeclaredFunction> id) {
  Text key(joinTexts(importKeyPrefix, id.index));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(key)) return *known;
  const CompilationContext& context = state.context;
  const DeclaredFunction& row = state.program.declaredFunctions[id];
  const Declaration& block = context.declarations[context.functions[row.function].owner];
  std::string moduleText = joinTexts(block.name, " (", modulePath(context, block.module), ')');
  std::string_view own = block.options.module;
  bool needsPage = !own.empty() && !block.options.threadSafe;
  Text script(joinTexts(needsPage ? "$host.needs_page();\n" : "", own));
  int32_t pair = lirInternNamePair(state.module, Text(moduleText), script);
  std::string glue = buildHostImportGlue(state, row);
  bool waits = readScriptText(row.externalName).waits;
  Id<LirSymbol> symbol = lirDeclareImport(
      state.module, pair, Text(joinTexts(row.name, '.', id.index)), Text(glue), waits);
  state.namedSymbols.add(key, symbol);
  return symbol;
}

/// Fills the record of a function with several results.
void storeResultRecord(CodegenState& state, const IrNode& node, const DeclaredFunction& row,
                       Id<LirNode> call, Id<LirNode> holder) {
  LowIrModule& module = state.module;
  const CompilationContext& context = state.context;
  Id<Type> type = destinationType(state, node);
  Id<LirNode> slot = destinationSlot(state, node);
  storeZero(state, slot, type);
  size_t i = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    const Member& member = context.members[id];
    Id<LirNode> place = fieldAddress(state, type, slot, i++);
    if (member.name == registrationMemberName) {
      lirStore(module, Pointer, lirLoad(module, Pointer, holder), place);
    } else if (member.name == resultMemberName && !isNoValue(state, row.foreignResultType)) {
      storeTypedValue(state, row.foreignResultType,
                      fromHostValue(state, call, row.foreignResultType), place);
    }
  }
}

}  // namespace

void lowerHostImportCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<DeclaredFunction> id{node.target};
  const DeclaredFunction& row = state.program.declaredFunctions[id];
  // Receives the registration that keeps the callbacks of this call.
  Id<LirNode> holder = lirNewStackSlot(module, 8, 8);
  lirStore(module, Pointer, nullPointer(state), holder);
  bool usesHolder = false;
  std::vector<Id<LirNode>> arguments;
  for (int i = 0; i < node.operands.count; i++) {
    Id<Type> type = operandType(state, node, i);
    Id<LirNode> slot = operandSlot(state, node, i);
    if (callbackOf(state, type)) {
      Id<LirNode> pointer =
          callbackPointer(state, type, slot, holder, locationValue(state, node.location));
      arguments.push_back(lirNewNode(module, LirOpKind::Truncate, Int32, pointer));
      usesHolder = true;
    } else if (typeKindOf(state.context, type) == TypeKind::Array) {
      arguments.push_back(lirNewNode(module, LirOpKind::Truncate, Int32, slot));
    } else {
      arguments.push_back(hostArgumentValue(state, argumentValue(state, slot, type), type));
    }
  }
  Id<LirNode> call =
      lirCallSymbol(module, importSymbol(state, id),
                    hostResultLirType(state, row.foreignResultType), arguments, node.location);
  if (state.context.functions[row.function].maySuspend) {
    callRuntimeFunction(state, RuntimeFunction::ElementsCheck, {});
  }
  bool keepsHolder = row.keepsCallbacks && node.destination;
  if (usesHolder && !keepsHolder) {
    callRuntimeFunction(state, RuntimeFunction::Release, {lirLoad(module, Pointer, holder)});
  }
  if (!node.destination) return;
  Id<LirNode> slot = destinationSlot(state, node);
  if (row.resultRecord) {
    storeResultRecord(state, node, row, call, holder);
  } else if (row.keepsCallbacks) {
    lirStore(module, Pointer, lirLoad(module, Pointer, holder), slot);
  } else if (!isNoValue(state, row.foreignResultType)) {
    storeTypedValue(state, row.foreignResultType, fromHostValue(state, call, row.foreignResultType),
                    slot);
  }
}

}  // namespace rung
