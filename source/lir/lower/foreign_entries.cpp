/*
 * Builds the outer side of functions that C calls: their signature, the way from C's parameters to
 * values of the language, and the way back for the result. `describeForeignEntry` works out a
 * `ForeignEntry`, which the other functions read, so it comes first. `beginForeignEntry` opens the
 * function, and `foreignParameters` and `receiveArguments` give the arguments for its body.
 * `prepareResult` provides the places for a struct result, and `returnResult` needs them to end
 * the function. A hidden result pointer is parameter 0 throughout, and the pieces of the arguments
 * follow in order.
 */
#include "lir/lower/foreign_entries.h"

#include <algorithm>

#include "lir/lower/foreign_arguments.h"
#include "lir/lower/foreign_layout.h"
#include "lir/lower/foreign_signatures.h"
#include "lir/lower/helper_functions.h"
#include "lir/lower/number_conversions.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/lower/web_values.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

bool isWeb(const CodegenState& state) { return state.context.target.platform == Platform::Web; }

/// An integer that has 4 bytes where pointers have as many.
bool isNarrowWord(const CodegenState& state, Id<Type> type) {
  return pointerSize(state) == 4 && isPointerWordType(state, type);
}

bool isStruct(const CodegenState& state, Id<Type> type) {
  return typeKindOf(state.context, type) == TypeKind::Struct;
}

/// The type of a value that C passes in one piece.
LirValueType wholeType(CodegenState& state, Id<Type> type) {
  // The web has rules of its own for the host, so it is asked first and the width of words plays
  // no part there.
  if (isWeb(state)) return hostResultLirType(state, type);
  return isNarrowWord(state, type) ? Int32 : valueClassType(state, type);
}

ForeignParameter describeParameter(CodegenState& state, Id<Type> type) {
  ForeignParameter parameter{.type = type};
  if (isStruct(state, type) && !isWeb(state)) parameter.pieces = aggregatePieces(state, type);
  // Has to be read before the next line, which gives a whole value a single piece as well. A
  // struct that C passes as one piece still counts as being in pieces.
  parameter.isInPieces = !parameter.pieces.empty();
  if (!parameter.isInPieces) parameter.pieces = {{wholeType(state, type)}};
  return parameter;
}

void describeResult(CodegenState& state, ForeignEntry& entry) {
  // The result type keeps its default, which `returnResult` takes as a plain return.
  if (isNoValue(state, entry.result)) return;
  if (isStruct(state, entry.result) && !isWeb(state)) {
    classifyForeignResult(state, entry.result, entry.signature);
    bool isWhole = entry.signature.resultClass == LirResultClass::Registers &&
                   entry.signature.pieceTypes.empty();
    // A struct in one register is an integer of its size, `Int64` for 8 bytes. With a result
    // pointer or with several pieces the function returns the address of the result instead.
    entry.resultType = isWhole ? integerOfSize(foreignSizeOf(state, entry.result)) : Pointer;
    return;
  }
  entry.resultType = wholeType(state, entry.result);
  // C compilers rely on narrow results being extended.
  if (entry.resultType == Int8 || entry.resultType == Int16) entry.resultType = Int32;
}

bool hasResultPointer(const ForeignEntry& entry) {
  return entry.signature.resultClass != LirResultClass::Registers;
}

/// A struct that came in pieces, put together again.
Id<LirNode> joinPieces(CodegenState& state, const ForeignParameter& parameter,
                       std::span<const Id<LirNode>> pieces) {
  LowIrModule& module = state.module;
  // The slot first holds the form of C and may then serve as the program's value, so it has room
  // for the larger of the two. Rounding up leaves space for a last piece that reaches past the
  // end: an `Int64` at offset 8 of a 12-byte struct writes up to byte 16.
  int64_t size = std::max(foreignSizeOf(state, parameter.type), typeSizeOf(state, parameter.type));
  Id<LirNode> slot = lirNewStackSlot(module, alignUp(size, 16), 16);
  for (size_t i = 0; i < pieces.size(); i++) {
    lirStore(module, parameter.pieces[i].type, pieces[i],
             lirAddOffset(module, slot, parameter.pieces[i].offset));
  }
  // Both forms are the same here, so the slot itself is the value.
  if (!needsForeignLayout(state, parameter.type)) return argumentValue(state, slot, parameter.type);
  Id<LirNode> own = newValueSlot(state, parameter.type);
  // There is no `given`, because C made the whole value and all of it is taken.
  takeForeignValue(state, parameter.type, {.source = slot, .place = own});
  return argumentValue(state, own, parameter.type);
}

// Turns a parameter that came as one value into the program's form. On the web a text is an
// address of 32 bits that is extended without a sign; elsewhere truth values are brought into the
// program's form and narrow words are widened.
Id<LirNode> receiveWhole(CodegenState& state, Id<LirNode> value, Id<Type> type) {
  if (isWeb(state)) {
    return isStringLikeType(state, type)
               ? lirNewNode(state.module, LirOpKind::ZeroExtend, Pointer, value)
               : fromHostValue(state, value, type);
  }
  if (typeKindOf(state.context, type) == TypeKind::Bool) return isTrueInC(state, value);
  return isNarrowWord(state, type) ? widenTargetWord(state, value, type) : value;
}

// Fits a scalar to the width that `describeResult` chose. A 64-bit word is cut to 32 bits on
// narrow targets, and a signed 8-bit -1 is extended to the 32-bit -1.
Id<LirNode> resultForC(CodegenState& state, const ForeignEntry& entry, Id<LirNode> value) {
  LowIrModule& module = state.module;
  if (isWeb(state)) return hostArgumentValue(state, value, entry.result);
  int width = sizeOf(module.nodes[value].type);
  if (width == sizeOf(entry.resultType)) return value;
  if (width > sizeOf(entry.resultType)) {
    return lirNewNode(module, LirOpKind::Truncate, entry.resultType, value);
  }
  bool isSigned = isSignedIntegerType(state.context, entry.result);
  return extendInteger(state, value, entry.resultType, isSigned);
}

}  // namespace

// Hands out registers in the order of the parameters, as `placeArguments` does for calls in the
// other direction. The two have to agree with the same conventions of C.
ForeignEntry describeForeignEntry(CodegenState& state, std::span<const Id<Type>> parameters,
                                  Id<Type> result) {
  ForeignEntry entry{.result = result};
  describeResult(state, entry);
  ArgumentRegisters registers(targetAbi(state));
  auto addType = [&](LirValueType type, bool isInMemory) {
    entry.types.push_back(type);
    // Either there is one flag for each type or there are none at all.
    if (registers.decide) entry.signature.inMemory.push_back(isInMemory);
  };
  if (hasResultPointer(entry)) {
    // The result pointer uses up an integer register like a first argument, except where it has a
    // register of its own.
    registers.take(entry.signature.resultClass == LirResultClass::HiddenRegister ? 0 : 1, 0);
    addType(Pointer, false);
  }
  for (Id<Type> type : parameters) {
    ForeignParameter parameter = describeParameter(state, type);
    auto floats = int(std::count_if(parameter.pieces.begin(), parameter.pieces.end(),
                                    [](const ForeignPiece& piece) { return isFloat(piece.type); }));
    int integers = int(parameter.pieces.size()) - floats;
    // System V passes structs of more than 16 bytes on the stack. One of 24 bytes takes no
    // registers, since `take` is then not reached, and a later integer can still get one.
    bool isLarge = parameter.isInPieces && targetAbi(state) == TargetAbi::X64SystemV &&
                   foreignSizeOf(state, type) > 16;
    bool isInMemory = isLarge || !registers.take(integers, floats);
    if (isInMemory && parameter.isInPieces && floats > 1 && targetAbi(state) == TargetAbi::Arm64 &&
        !packsStackArguments(state)) {
      // On the stack equal floats stand as close together as in the struct.
      parameter.pieces = equalPieces(Int64, foreignSizeOf(state, type));
    }
    for (const ForeignPiece& piece : parameter.pieces) addType(piece.type, isInMemory);
    entry.parameters.push_back(std::move(parameter));
  }
  return entry;
}

// Records a signature just when it differs from what the types alone say, as `isSignatureNeeded`
// decides.
Id<LirFunction> beginForeignEntry(CodegenState& state, Text name, const ForeignEntry& entry,
                                  LirCallConvention convention) {
  Id<LirFunction> id = beginHelperFunction(state, name, entry.types, entry.resultType);
  LirFunction& function = state.module.functions[id];
  function.convention = convention;
  if (isSignatureNeeded(entry.signature)) {
    function.signature = state.module.signatures.add(entry.signature);
  }
  return id;
}

// The index of a parameter is its position in `entry.types`. The functions below find the result
// pointer and the pieces by these positions.
std::vector<Id<LirNode>> foreignParameters(CodegenState& state, const ForeignEntry& entry) {
  std::vector<Id<LirNode>> parameters;
  for (LirValueType type : entry.types) {
    parameters.push_back(lirParam(state.module, int64_t(parameters.size()), type));
  }
  return parameters;
}

std::vector<Id<LirNode>> receiveArguments(CodegenState& state, const ForeignEntry& entry,
                                          std::span<const Id<LirNode>> parameters) {
  std::vector<Id<LirNode>> arguments;
  // Skips the result pointer. With one, a struct in two pieces takes parameters 1 and 2, and an
  // integer after it takes 3.
  size_t next = hasResultPointer(entry) ? 1 : 0;
  for (const ForeignParameter& parameter : entry.parameters) {
    size_t count = parameter.pieces.size();
    arguments.push_back(parameter.isInPieces
                            ? joinPieces(state, parameter, parameters.subspan(next, count))
                            : receiveWhole(state, parameters[next], parameter.type));
    next += count;
  }
  return arguments;
}

// `place` is where the form of C goes, `buffer` where the body writes a result that is handled by
// address. Both stay empty for scalars, which `returnResult` returns directly.
ForeignResult prepareResult(CodegenState& state, const ForeignEntry& entry,
                            std::span<const Id<LirNode>> parameters) {
  LowIrModule& module = state.module;
  ForeignResult result;
  if (isNoValue(state, entry.result) || !isStruct(state, entry.result)) return result;
  bool isConverted = needsForeignLayout(state, entry.result);
  if (hasResultPointer(entry)) {
    // C has provided the memory, so the result is written there and not into a slot of this
    // function.
    result.place = parameters[0];
  } else if (isConverted || !entry.signature.pieceTypes.empty()) {
    // Up to four floats come back in registers, and take up to 32 bytes.
    result.place = lirNewStackSlot(module, alignUp(foreignSizeOf(state, entry.result), 16), 16);
  }
  if (valueClass(state, entry.result) == ValueClass::Address) {
    // With a conversion the body writes to a slot of its own, which `returnResult` converts
    // afterwards. Without one it writes straight to the place, and nothing is left to copy.
    result.buffer = isConverted ? newValueSlot(state, entry.result) : result.place;
  }
  return result;
}

void returnResult(CodegenState& state, const ForeignEntry& entry, const ForeignResult& result,
                  Id<LirNode> value) {
  LowIrModule& module = state.module;
  if (entry.resultType == None) return lirReturn(module);
  // Without a place the value itself is returned, after its width is fitted.
  if (!result.place) return lirReturn(module, resultForC(state, entry, value));
  if (needsForeignLayout(state, entry.result)) {
    Id<LirNode> own = result.buffer;
    // The conversion reads from an address. A struct that is held as a single value has no buffer,
    // so it is put into a slot first.
    if (!own) {
      own = lirNewStackSlot(module, 8, 8);
      lirStore(module, valueClassType(state, entry.result), value, own);
    }
    convertToForeignLayout(state, entry.result, own, result.place, {});
  } else if (!result.buffer) {
    lirStore(module, valueClassType(state, entry.result), value, result.place);
  }
  // Follows the choice in `describeResult`: a whole struct is loaded as one integer, and in the
  // other cases the address of the place is returned, for which the result type is `Pointer`.
  bool isWhole = !hasResultPointer(entry) && entry.signature.pieceTypes.empty();
  lirReturn(module, isWhole ? lirLoad(module, entry.resultType, result.place) : result.place);
}

}  // namespace rung
