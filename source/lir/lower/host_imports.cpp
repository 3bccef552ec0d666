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
// that turns the arguments into values of the script, runs the host code and turns its result back.
// `read_text` and the others are functions of the loader script.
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
/// What the glue itself refers to.
constexpr std::string_view glueNames[] = {"read_text",   "read_list",     "read_array",
                                          "read_handle", "read_callback", "make_text",
                                          "make_handle", "make_later"};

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

/// What a value of a callback is in the script: a text, a handle, a bool, a number without a sign
/// or another one.
char callbackValueKind(const CodegenState& state, Id<Type> type) {
  if (isStringLikeType(state, type)) return 's';
  if (lirTypeOf(state, type) == Pointer) return 'h';
  TypeKind kind = typeKindOf(state.context, type);
  return kind == TypeKind::Bool ? 'b' : kind == TypeKind::U32 ? 'u' : 'n';
}

/// The kinds of the parameters of a callback and that of its result, as two texts of the script.
std::string callbackSignature(const CodegenState& state, Id<IrCallback> callback) {
  const Function& function = state.context.functions[state.program.callbacks[callback].function];
  std::string letters;
  for (Id<Parameter> parameter : function.parameters) {
    letters += callbackValueKind(state, state.context.parameters[parameter].type);
  }
  return joinTexts('"', letters, "\", \"", callbackValueKind(state, function.resultType), '"');
}

/// The statement that gives a parameter its value in the script, if it needs one. Lists and arrays
/// are views of the memory, which end when it grows: a function that waits gets copies.
/// Callbacks that end with the call know the function, for a warning when they come later.
std::string parameterConversion(const CodegenState& state, std::string_view name, Id<Type> type,
                                const DeclaredFunction& function, bool waits) {
  std::string_view end = waits ? ").slice(); " : "); ";
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Bool) return joinTexts(name, " = ", name, " !== 0; ");
  if (row.kind == TypeKind::U32) return joinTexts(name, " = ", name, " >>> 0; ");
  if (isStringLikeType(state, type)) return joinTexts(name, " = read_text(", name, "); ");
  if (row.kind == TypeKind::List) {
    return joinTexts(name, " = read_list(", name, ", ", hostArrayViewName(state, row.first), end);
  }
  if (row.kind == TypeKind::Array) {
    return joinTexts(name, " = read_array(", name, ", ", hostArrayViewName(state, row.first), ", ",
                     row.count, end);
  }
  if (Id<IrCallback> callback = callbackOf(state, type)) {
    std::string borrower =
        function.keepsCallbacks ? std::string() : joinTexts(", \"", function.name, '"');
    return joinTexts(name, " = read_callback(", name, ", ", callbackSignature(state, callback),
                     borrower, "); ");
  }
  if (lirTypeOf(state, type) == Pointer) return joinTexts(name, " = read_handle(", name, "); ");
  return {};
}

/// What stands before a result that the script must convert. The results of a function that waits
/// are made when its caller takes them. Elements of lists of 64-bit numbers are no plain numbers.
std::string resultConversion(const CodegenState& state, Id<Type> type, bool waits) {
  if (isNoValue(state, type)) return {};
  if (typeKindOf(state.context, type) == TypeKind::Bool) return "!!(";
  if (lirTypeOf(state, type) == Int64) return "Number(";
  std::string_view maker = isStringLikeType(state, type)       ? "make_text"
                           : lirTypeOf(state, type) == Pointer ? "make_handle"
                                                               : "";
  if (maker.empty()) return {};
  return waits ? joinTexts("make_later(", maker, ", ") : joinTexts(maker, '(');
}

bool isOneOf(std::string_view name, std::span<const std::string_view> names) {
  return std::ranges::find(names, name) != names.end();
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
  auto [code, isExpression, waits] = readScriptText(row.externalName);
  // A bound text is code; without one, the host has a function of this name.
  bool isInline = function.node && !context.tree.nodes[function.node].secondText.empty();
  Text object = context.declarations[function.owner].options.object;
  std::string callee = joinTexts(object, object.empty() ? "" : ".", code);

  std::string names;
  std::string conversions;
  std::string hiddenNames;  // which the code has for parameters that the glue calls otherwise
  std::string hiddenValues;
  for (Id<Parameter> id : function.parameters) {
    const Parameter& parameter = context.parameters[id];
    std::string name = parameter.name.string();
    bool isHidden = isOneOf(name, glueNames);
    bool isCalled = !isInline && name == std::string_view(callee).substr(0, callee.find('.'));
    if (isHidden || isCalled || isOneOf(name, scriptWords)) {
      name = otherName(state, function, std::move(name));
    }
    if (isHidden && isInline) {
      std::string_view separator = hiddenNames.empty() ? "" : ", ";
      hiddenNames += joinTexts(separator, parameter.name);
      hiddenValues += joinTexts(separator, name);
    }
    if (!names.empty()) names += ", ";
    names += name;
    conversions += parameterConversion(state, name, parameter.type, row, waits);
  }
  std::string conversion = resultConversion(state, row.foreignResultType, waits);
  std::string head = joinTexts(waits ? "async " : "", '(', names, ") => { ", conversions);
  auto returned = [&](std::string_view value) {
    return joinTexts(head, "return ", conversion, value, conversion.empty() ? "; }" : "); }");
  };

  if (!isInline) return returned(joinTexts(callee, '(', names, ')'));
  std::string body = isExpression ? joinTexts('(', code, ')') : joinTexts("{\n", code, "\n}");
  if (hiddenNames.empty()) {
    if (isExpression) return returned(body);
    if (conversion.empty()) return joinTexts(head, '\n', code, "\n}");
  }
  // The statements return their value, so they stand in a function of their own.
  return returned(joinTexts(waits ? "await (async " : "(", '(', hiddenNames, ") => ", body, ")(",
                            hiddenValues, ')'));
}

Id<LirSymbol> importSymbol(CodegenState& state, Id<DeclaredFunction> id) {
  Text key(joinTexts(importKeyPrefix, id.index));
  if (const Id<LirSymbol>* known = state.namedSymbols.find(key)) return *known;
  const CompilationContext& context = state.context;
  const DeclaredFunction& row = state.program.declaredFunctions[id];
  const Declaration& block = context.declarations[context.functions[row.function].owner];
  std::string moduleText = joinTexts(block.name, " (", modulePath(context, block.module), ')');
  int32_t pair = lirInternNamePair(state.module, Text(moduleText), block.options.module);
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
