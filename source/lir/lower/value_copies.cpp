#include "lir/lower/value_copies.h"

#include "lir/lower/aggregate_helpers.h"
#include "lir/lower/branching.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr LirValueType pointer = LirValueType::Pointer;
constexpr LirValueType int64 = LirValueType::Int64;
constexpr LirValueType int8 = LirValueType::Int8;

Id<LirNode> loadPointer(CodegenState& state, Id<LirNode> address) {
  return lirLoad(state.module, pointer, address);
}

Id<LirNode> fieldAddress(CodegenState& state, Id<Type> type, Id<LirNode> address, size_t i) {
  return lirAddOffset(state.module, address, fieldOffset(state, type, int64_t(i)));
}

void writeCloneBody(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::Struct: {
      std::vector<Id<Type>> members = memberTypesOf(state.context, type);
      for (size_t i = 0; i < members.size(); i++) {
        cloneValueAt(state, members[i], fieldAddress(state, type, address, i));
      }
      return;
    }
    case TypeKind::Array: {
      Id<LirNode> helper = cloneHelperAddress(state, row.first);
      callRuntimeFunction(state, RuntimeFunction::ArrayClone,
                          {helper, address, constInt64(state, row.count),
                           constInt64(state, typeSizeOf(state, row.first))});
      return;
    }
    case TypeKind::Outcome:
      return branchOn(
          module, lirLoad(module, int8, address),
          [&] {
            cloneValueAt(state, resultValueType(state, type),
                         lirAddOffset(module, address, resultValueAlignment(state, type)));
          },
          [&] {
            cloneValueAt(state, stringType,
                         lirAddOffset(module, address, resultErrorOffset(state, type)));
          });
    default: cloneValueAt(state, type, address);
  }
}

void writePresence(CodegenState& state, Id<LirNode> writer, bool isPresent) {
  callRuntimeFunction(state, RuntimeFunction::StreamWriteWord,
                      {writer, constInt64(state, isPresent ? 1 : 0)});
}

/// A cell that several threads share: its value is written once, later only who has it.
void serializeSharedCell(CodegenState& state, Id<Type> type, Id<LirNode> object,
                         Id<LirNode> writer) {
  LowIrModule& module = state.module;
  Id<LirNode> offset = constInt64(state, fieldOffset(state, type, 1));
  Id<LirNode> token =
      callRuntimeFunction(state, RuntimeFunction::StreamBeginCell, {writer, object, offset});
  Id<LirNode> isWritten =
      callRuntimeFunction(state, RuntimeFunction::StreamCellWritten, {writer, object, offset});
  branchOn(
      module, isWritten, [] {},
      [&] {
        serializeValue(state, firstMemberType(state.context, type),
                       lirAddOffset(module, object, fieldOffset(state, type, 0)), writer);
        callRuntimeFunction(state, RuntimeFunction::StreamFinishCell,
                            {writer, token, object, offset});
      });
  callRuntimeFunction(state, RuntimeFunction::StreamEndCell, {writer, token});
}

void serializeReference(CodegenState& state, Id<Type> type, Id<LirNode> address,
                        Id<LirNode> writer) {
  LowIrModule& module = state.module;
  Id<LirNode> object = loadPointer(state, address);
  bool isParallelObject = isFlaggedDeclTypeA(state.context, type);
  Id<LirNode> isPresent =
      lirIntCompare(module, LirCompareCode::NotEqual, object, lirIntConst(module, pointer, 0));
  branchOn(
      module, isPresent,
      [&] {
        if (isParallelObject) {
          auto field = [&](int64_t i) {
            return lirLoad(module, int64,
                           lirAddOffset(module, object, fieldOffset(state, type, i)));
          };
          Id<LirNode> number = field(0);
          callRuntimeFunction(state, RuntimeFunction::StreamWritePair, {writer, number, field(1)});
        } else if (isFlaggedDeclTypeB(state.context, type)) {
          serializeSharedCell(state, type, object, writer);
        } else if (derivesFromFixedLibraryType(state.context, type)) {
          writePresence(state, writer, true);
          applyToFields(state, type, object, writer, false);
          callRuntimeFunction(state, RuntimeFunction::StreamSent, {object});
        } else {
          writePresence(state, writer, false);
        }
      },
      [&] {
        writePresence(state, writer, false);
        if (isParallelObject) writePresence(state, writer, false);
      });
}

/// The code of the type's helper for writing.
void serializeFields(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> writer) {
  LowIrModule& module = state.module;
  const Type& row = state.context.types[type];
  auto writeFlag = [&] {
    callRuntimeFunction(state, RuntimeFunction::StreamWrite,
                        {writer, address, constInt64(state, 1)});
  };
  switch (row.kind) {
    case TypeKind::Struct: {
      std::vector<Id<Type>> members = memberTypesOf(state.context, type);
      for (size_t i = 0; i < members.size(); i++) {
        serializeValue(state, members[i], fieldAddress(state, type, address, i), writer);
      }
      return;
    }
    case TypeKind::Array: {
      Id<LirNode> helper =
          needsRefCounting(state, row.first)
              ? functionAddress(state, getSerializeHelper(state, row.first, StreamDirection::Write))
              : constInt64(state, 0);
      callRuntimeFunction(state, RuntimeFunction::StreamWriteArray,
                          {writer, address, constInt64(state, row.count),
                           constInt64(state, typeSizeOf(state, row.first)), helper});
      return;
    }
    case TypeKind::Nullable:
      if (isNullableOfManaged(state, type)) {
        return serializeValue(state, row.first, address, writer);
      }
      writeFlag();
      return branchOn(module, lirLoad(module, int8, address), [&] {
        serializeValue(state, row.first, nullablePayloadAddress(state, type, address), writer);
      });
    case TypeKind::Outcome:
      writeFlag();
      return branchOn(
          module, lirLoad(module, int8, address),
          [&] {
            serializeValue(state, resultValueType(state, type),
                           lirAddOffset(module, address, resultValueAlignment(state, type)),
                           writer);
          },
          [&] {
            serializeValue(state, stringType,
                           lirAddOffset(module, address, resultErrorOffset(state, type)), writer);
          });
    case TypeKind::Reference: return serializeReference(state, type, address, writer);
    case TypeKind::String:
    case TypeKind::List:
    case TypeKind::Map:
    case TypeKind::Channel: return serializeValue(state, type, address, writer);
    // Other values do not travel.
    default: return;
  }
}

/// What the marshalling helper of a task function knows of one argument.
struct MarshalledArgument {
  Id<Type> type{};
  Id<LirNode> place{};
  bool isWord = false;   // an uncounted object of the thread that runs the task
  Id<Type> addressed{};  // passed by address: the type behind it
};

void marshalArgument(CodegenState& state, const MarshalledArgument& argument, Id<LirNode> stream,
                     int mode) {
  LowIrModule& module = state.module;
  auto moveWord = [&](RuntimeFunction function) {
    callRuntimeFunction(state, function, {stream, argument.place, constInt64(state, 8)});
  };
  switch (mode) {
    case 0:
      if (argument.isWord) return moveWord(RuntimeFunction::StreamWrite);
      if (argument.addressed) {
        return serializeValue(state, argument.addressed, loadPointer(state, argument.place),
                              stream);
      }
      serializeValue(state, argument.type, argument.place, stream);
      return releaseValueAt(state, argument.type, argument.place);
    case 1: {
      if (argument.isWord) {
        moveWord(RuntimeFunction::StreamRead);
        callRuntimeFunction(state, RuntimeFunction::Retain, {loadPointer(state, argument.place)});
        return;
      }
      if (!argument.addressed) {
        return readValueFromStream(state, argument.type, stream, argument.place);
      }
      int64_t size = std::max<int64_t>(typeSizeOf(state, argument.addressed), 8);
      Id<LirNode> block =
          callRuntimeFunction(state, RuntimeFunction::MemoryAlloc, {constInt64(state, size)});
      readValueFromStream(state, argument.addressed, stream, block);
      return lirStore(module, pointer, block, argument.place);
    }
    case 4:
      if (argument.addressed) {
        Id<LirNode> block = loadPointer(state, argument.place);
        releaseValueAt(state, argument.addressed, block);
        callRuntimeFunction(state, RuntimeFunction::MemoryFree, {block});
      }
      return;
    case 5:
      if (argument.isWord) {
        callRuntimeFunction(state, RuntimeFunction::Retain, {loadPointer(state, argument.place)});
        return;
      }
      return retainValueAt(state, argument.type, argument.place);
    default: return;
  }
}

}  // namespace

bool cloneValueAt(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  if (!needsRefCounting(state, type)) return false;
  const Type& row = state.context.types[type];
  auto replace = [&](Id<LirNode> copy) { lirStore(state.module, pointer, copy, address); };
  switch (row.kind) {
    case TypeKind::String:
      replace(
          callRuntimeFunction(state, RuntimeFunction::StringClone, {loadPointer(state, address)}));
      return true;
    case TypeKind::List: {
      Id<LirNode> list = loadPointer(state, address);
      replace(callRuntimeFunction(state, RuntimeFunction::ListClone,
                                  {list, cloneHelperAddress(state, row.first)}));
      return true;
    }
    case TypeKind::Map: {
      Id<LirNode> map = loadPointer(state, address);
      Id<LirNode> keyHelper = cloneHelperAddress(state, row.first);
      replace(callRuntimeFunction(state, RuntimeFunction::MapClone,
                                  {map, keyHelper, cloneHelperAddress(state, row.second)}));
      return true;
    }
    case TypeKind::Nullable:
      if (isNullableOfManaged(state, type)) return cloneValueAt(state, row.first, address);
      branchOn(state.module, lirLoad(state.module, int8, address), [&] {
        cloneValueAt(state, row.first, nullablePayloadAddress(state, type, address));
      });
      return true;
    case TypeKind::Struct:
    case TypeKind::Array:
    case TypeKind::Outcome:
      lirCallFunction(state.module, getCloneHelper(state, type), {address});
      return true;
    case TypeKind::Channel: shareChannelAt(state, type, address); [[fallthrough]];
    default: retainValueAt(state, type, address); return true;
  }
}

Id<LirFunction> getCloneHelper(CodegenState& state, Id<Type> type) {
  Text name(joinTexts(clonePrefix, typeSymbolText(state.context, type)));
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;
  Id<LirFunction> helper = beginHelperFunction(state, name, {pointer}, LirValueType::None);
  writeCloneBody(state, type, lirParam(state.module, 0, pointer));
  endHelperFunction(state);
  return helper;
}

Id<LirNode> cloneHelperAddress(CodegenState& state, Id<Type> type) {
  if (!needsRefCounting(state, type)) return constInt64(state, 0);
  return functionAddress(state, getCloneHelper(state, type));
}

void serializeValue(CodegenState& state, Id<Type> type, Id<LirNode> address, Id<LirNode> writer) {
  if (!needsRefCounting(state, type)) {
    callRuntimeFunction(state, RuntimeFunction::StreamWrite,
                        {writer, address, constInt64(state, typeSizeOf(state, type))});
    return;
  }
  auto write = [&](RuntimeFunction function) {
    callRuntimeFunction(state, function, {writer, loadPointer(state, address)});
  };
  switch (typeKindOf(state.context, type)) {
    case TypeKind::String: return write(RuntimeFunction::StreamWriteString);
    case TypeKind::List: return write(RuntimeFunction::StreamWriteList);
    case TypeKind::Map: return write(RuntimeFunction::StreamWriteMap);
    case TypeKind::Channel: return write(RuntimeFunction::StreamWriteChannel);
    default:
      lirCallFunction(state.module, getSerializeHelper(state, type, StreamDirection::Write),
                      {address, writer});
  }
}

Id<LirFunction> getSerializeHelper(CodegenState& state, Id<Type> type, StreamDirection direction) {
  bool isWrite = direction == StreamDirection::Write;
  Text name(joinTexts(isWrite ? writePrefix : readPrefix, typeSymbolText(state.context, type)));
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;
  Id<LirFunction> helper = beginHelperFunction(state, name, {pointer, pointer}, LirValueType::None);
  Id<LirNode> first = lirParam(state.module, 0, pointer);
  Id<LirNode> second = lirParam(state.module, 1, pointer);
  if (isWrite) {
    serializeFields(state, type, first, second);
  } else {
    readHelperBody(state, type, first, second);
  }
  endHelperFunction(state);
  return helper;
}

Id<LirFunction> getMarshalHelper(CodegenState& state, Id<IrFunction> function,
                                 LirList<Id<Type>> argumentTypes, LirList<int64_t> offsets,
                                 int64_t resultOffset, int64_t number) {
  LowIrModule& module = state.module;
  const IrFunction& row = state.program.functions[function];
  std::string text = joinTexts(marshalPrefix, number, ".", row.name);
  for (Id<Type> type : argumentTypes) text += joinTexts(".", typeSymbolText(state.context, type));
  Text name(text);
  if (const Id<LirFunction>* known = state.helperFunctions.find(name)) return *known;

  constexpr int modeCount = 6;
  Id<LirFunction> helper =
      beginHelperFunction(state, name, {pointer, pointer, int64}, LirValueType::None);
  Id<LirNode> block = lirParam(module, 0, pointer);
  Id<LirNode> stream = lirParam(module, 1, pointer);
  Id<LirNode> chosen = lirParam(module, 2, int64);
  for (int mode = 0; mode < modeCount; mode++) {
    Id<LirBlock> body = lirNewBlock(module);
    Id<LirBlock> next = lirNewBlock(module);
    lirCondBranch(module,
                  lirIntCompare(module, LirCompareCode::Equal, chosen, constInt64(state, mode)),
                  body, next);
    module.currentBlock = body;
    for (size_t i = 0; i < argumentTypes.size(); i++) {
      const Type& type = state.context.types[argumentTypes[i]];
      bool isAddress = type.kind == TypeKind::Address;
      marshalArgument(state,
                      {.type = argumentTypes[i],
                       .place = lirAddOffset(module, block, offsets[i]),
                       .isWord = i == 0 && number == 2 && row.hasReceiver,
                       .addressed = isAddress ? type.first : Id<Type>{}},
                      stream, mode);
    }
    if (!isNoValue(state, row.resultType)) {
      Id<LirNode> result = lirAddOffset(module, block, resultOffset);
      if (mode == 2) serializeValue(state, row.resultType, result, stream);
      if (mode == 3) readValueFromStream(state, row.resultType, stream, result);
    }
    lirReturn(module);
    module.currentBlock = next;
  }
  endHelperFunction(state);
  return helper;
}

}  // namespace rung
