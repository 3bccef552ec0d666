#include "lir/lower/export_functions.h"

#include <algorithm>

#include "lir/lower/foreign_signatures.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr std::string_view freeTextName = "free_text";
constexpr std::string_view releaseSuffix = "_release";

/// How a parameter arrives: in one value, or as a struct in pieces.
struct ExportParameter {
  Id<Type> type{};
  std::vector<LirValueType> pieceTypes;
  std::vector<int64_t> pieceOffsets;
  bool isInPieces = false;
  bool isInMemory = false;  // on the stack, whatever registers are left
};

void addPieces(ExportParameter& parameter, LirValueType type, int64_t size) {
  int64_t width = sizeOf(type);
  for (int64_t offset = 0; offset < size; offset += width) {
    parameter.pieceTypes.push_back(type);
    parameter.pieceOffsets.push_back(offset);
  }
}

ExportParameter describeParameter(CodegenState& state, Id<Type> type) {
  ExportParameter parameter{.type = type};
  TargetAbi abi = targetAbi(state);
  if (typeKindOf(state.context, type) == TypeKind::Struct && abi != TargetAbi::X64Windows) {
    int64_t size = foreignSizeOf(state, type);
    if (abi == TargetAbi::X64SystemV) {
      parameter.isInMemory = size > 16;
      if (parameter.isInMemory) {
        addPieces(parameter, Int64, size);
      } else {
        for (LirValueType word : systemVWordClasses(state, type)) {
          parameter.pieceOffsets.push_back(8 * int64_t(parameter.pieceTypes.size()));
          parameter.pieceTypes.push_back(word);
        }
      }
    } else if (abi == TargetAbi::Arm64) {
      LirValueType floatKind = homogeneousFloatKind(state, type);
      if (floatKind != None) {
        addPieces(parameter, floatKind, size);
      } else if (size <= 16) {
        addPieces(parameter, Int64, size);
      }
    } else {
      addPieces(parameter, Int32, size);
    }
  }
  parameter.isInPieces = !parameter.pieceTypes.empty();
  if (!parameter.isInPieces) {
    parameter.pieceTypes = {valueClassType(state, type)};
    parameter.pieceOffsets = {0};
  }
  return parameter;
}

/// The signature of an exported function.
struct ExportShape {
  std::vector<ExportParameter> parameters;
  std::vector<LirValueType> types;  // of the low-level parameters
  LirValueType resultType = None;
  LirSignature signature{};
  bool hasResultPointer = false;
};

ExportShape describeFunction(CodegenState& state, Id<IrFunction> id) {
  const IrFunction& function = state.program.functions[id];
  Id<Type> result = function.resultType;
  bool hasResult = !isNoValue(state, result);
  bool isSystemV = targetAbi(state) == TargetAbi::X64SystemV;
  ExportShape shape;
  LirSignature& signature = shape.signature;
  if (hasResult && typeKindOf(state.context, result) == TypeKind::Struct &&
      targetAbi(state) != TargetAbi::X64Windows) {
    signature.resultClass = classifyForeignResult(state, result, signature);
  } else if (returnsViaHiddenPointer(state, id)) {
    signature.resultClass = LirResultClass::HiddenPointer;
  }
  shape.hasResultPointer = signature.resultClass != LirResultClass::Registers;
  auto addType = [&](LirValueType type, bool isInMemory) {
    shape.types.push_back(type);
    if (isSystemV) signature.inMemory.push_back(isInMemory);
  };
  if (shape.hasResultPointer) {
    addType(Pointer, false);
    shape.resultType = Pointer;
  } else if (!signature.pieceTypes.empty()) {
    shape.resultType = Pointer;
  } else if (hasResult) {
    shape.resultType = valueClassType(state, result);
  }
  for (int32_t i = 0; i < function.parameterCount; i++) {
    ExportParameter parameter = describeParameter(state, function.locals[size_t(i)].type);
    for (LirValueType piece : parameter.pieceTypes) addType(piece, parameter.isInMemory);
    shape.parameters.push_back(std::move(parameter));
  }
  return shape;
}

bool needsSignature(const LirSignature& signature) {
  return signature.resultClass != LirResultClass::Registers || !signature.pieceTypes.empty() ||
         std::find(signature.inMemory.begin(), signature.inMemory.end(), 1) !=
             signature.inMemory.end();
}

/// Starts a function that C code calls under the name.
Id<LirFunction> beginExport(CodegenState& state, Text name, LirList<LirValueType> parameters,
                            LirValueType result) {
  Id<LirFunction> function = beginHelperFunction(state, name, parameters, result);
  state.module.functions[function].convention = LirCallConvention::Platform;
  state.exportNames.push_back(name);
  state.exportFunctions.push_back(function);
  return function;
}

/// A struct that came in pieces, put together again.
Id<LirNode> joinPieces(CodegenState& state, const ExportParameter& parameter,
                       std::span<const Id<LirNode>> pieces) {
  LowIrModule& module = state.module;
  Id<LirNode> slot = lirNewStackSlot(module, alignUp(typeSizeOf(state, parameter.type), 16), 16);
  for (size_t i = 0; i < pieces.size(); i++) {
    lirStore(module, parameter.pieceTypes[i], pieces[i],
             lirAddOffset(module, slot, parameter.pieceOffsets[i]));
  }
  return argumentValue(state, slot, parameter.type);
}

/// A copy of the text for the caller, who frees it.
Id<LirNode> copyTextForCaller(CodegenState& state, Id<LirNode> string) {
  LowIrModule& module = state.module;
  Id<LirNode> length = callRuntimeFunction(state, RuntimeFunction::StringByteLength, {string});
  Id<LirNode> size =
      lirNewNode(module, LirOpKind::Add, Int64, length, lirIntConst(module, Int64, 1));
  Id<LirNode> text = callRuntimeFunction(state, RuntimeFunction::StringData, {string});
  Id<LirNode> copy = callRuntimeFunction(state, RuntimeFunction::CCopy, {text, size});
  callRuntimeFunction(state, RuntimeFunction::Release, {string});
  return copy;
}

/// A function of one pointer that hands it to the library.
void exportPointerFunction(CodegenState& state, Text name, RuntimeFunction function) {
  LowIrModule& module = state.module;
  beginExport(state, name, {Pointer}, None);
  Id<LirNode> pointer = lirParam(module, 0, Pointer);
  emitInitializerGuard(state);
  callRuntimeFunction(state, function, {pointer});
  callRuntimeFunction(state, RuntimeFunction::LibraryLeave, {});
  endHelperFunction(state);
}

}  // namespace

void generateExportFunction(CodegenState& state, Text name, Id<IrFunction> id) {
  LowIrModule& module = state.module;
  Id<Type> result = state.program.functions[id].resultType;
  ExportShape shape = describeFunction(state, id);
  Id<LirFunction> function = beginExport(state, name, shape.types, shape.resultType);
  if (needsSignature(shape.signature)) {
    module.functions[function].signature = module.signatures.add(shape.signature);
  }
  std::vector<Id<LirNode>> values;
  for (size_t i = 0; i < shape.types.size(); i++) {
    values.push_back(lirParam(module, int64_t(i), shape.types[i]));
  }
  emitInitializerGuard(state);

  std::vector<Id<LirNode>> arguments;
  std::vector<Id<LirNode>> strings;
  size_t next = shape.hasResultPointer ? 1 : 0;
  for (const ExportParameter& parameter : shape.parameters) {
    size_t count = parameter.pieceTypes.size();
    Id<LirNode> value = parameter.isInPieces
                            ? joinPieces(state, parameter, std::span(values).subspan(next, count))
                            : values[next];
    next += count;
    if (typeKindOf(state.context, parameter.type) == TypeKind::String) {
      value =
          callRuntimeFunction(state, RuntimeFunction::StringFromC, {value, boolConst(state, true)});
      strings.push_back(value);
    }
    arguments.push_back(value);
  }

  Id<LirNode> slot{};
  if (shape.hasResultPointer) {
    slot = values[0];
  } else if (!shape.signature.pieceTypes.empty()) {
    slot = lirNewStackSlot(module, 16, 16);
  }
  Id<LirNode> value{};
  if (!slot || returnsViaHiddenPointer(state, id)) {
    value = callIrFunction(state, id, arguments, slot);
  } else {
    value = callIrFunction(state, id, arguments);
    lirStore(module, valueClassType(state, result), value, slot);
  }
  for (Id<LirNode> string : strings) {
    callRuntimeFunction(state, RuntimeFunction::Release, {string});
  }
  if (!slot && !isNoValue(state, result) && typeKindOf(state.context, result) == TypeKind::String) {
    value = copyTextForCaller(state, value);
  }
  callRuntimeFunction(state, RuntimeFunction::LibraryLeave, {});
  lirReturn(module, shape.resultType == None ? Id<LirNode>{} : slot ? slot : value);
  endHelperFunction(state);
}

void generateExportWrappers(CodegenState& state) {
  const IrProgram& program = state.program;
  bool returnsText = false;
  auto addBoundaryType = [&](Id<Type> type) {
    std::vector<Id<Type>>& types = state.exportWrappers;
    if (type && typeKindOf(state.context, type) == TypeKind::Reference &&
        std::find(types.begin(), types.end(), type) == types.end()) {
      types.push_back(type);
    }
  };
  for (size_t i = 0; i < program.exportedFunctions.size(); i++) {
    Id<IrFunction> id = program.exportedFunctions[i];
    const IrFunction& function = program.functions[id];
    generateExportFunction(state, program.exportNames[i], id);
    for (int32_t p = 0; p < function.parameterCount; p++) {
      addBoundaryType(function.locals[size_t(p)].type);
    }
    addBoundaryType(function.resultType);
    returnsText |=
        function.resultType && typeKindOf(state.context, function.resultType) == TypeKind::String;
  }
  for (Id<Type> type : state.exportWrappers) {
    Text record = state.context.declarations[state.context.types[type].declaration].name;
    exportPointerFunction(state, Text(joinTexts(program.exportPrefix, record, releaseSuffix)),
                          RuntimeFunction::Release);
  }
  if (returnsText) {
    exportPointerFunction(state, Text(joinTexts(program.exportPrefix, freeTextName)),
                          RuntimeFunction::ForeignFree);
  }
}

}  // namespace rung
