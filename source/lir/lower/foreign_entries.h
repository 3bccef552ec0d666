#pragma once

#include <span>

#include "lir/lower/codegen_state.h"
#include "lir/lower/foreign_signatures.h"

// Functions that outside code calls: callbacks, and what a library exports. Their parameters arrive
// and their results leave as C has them.
namespace rung {

/// One parameter: a single value, or a struct in pieces.
struct ForeignParameter {
  Id<Type> type{};
  std::vector<ForeignPiece> pieces;
  bool isInPieces = false;
};

struct ForeignEntry {
  std::vector<ForeignParameter> parameters;
  Id<Type> result{};
  std::vector<LirValueType> types;               // of the low-level parameters
  LirValueType resultType = LirValueType::None;  // of the low-level function
  LirSignature signature{};
};

ForeignEntry describeForeignEntry(CodegenState& state, std::span<const Id<Type>> parameters,
                                  Id<Type> result);
/// Starts the function; `endHelperFunction` ends it.
Id<LirFunction> beginForeignEntry(CodegenState& state, Text name, const ForeignEntry& entry,
                                  LirCallConvention convention);
/// The low-level parameters. They have to stand before all other code.
std::vector<Id<LirNode>> foreignParameters(CodegenState& state, const ForeignEntry& entry);
/// The arguments as functions of the language take them, but texts still as C strings.
std::vector<Id<LirNode>> receiveArguments(CodegenState& state, const ForeignEntry& entry,
                                          std::span<const Id<LirNode>> parameters);

/// Where a result goes that is no plain value.
struct ForeignResult {
  Id<LirNode> buffer{};  // for a function of the language that returns in memory
  Id<LirNode> place{};   // for C; often the same
};
ForeignResult prepareResult(CodegenState& state, const ForeignEntry& entry,
                            std::span<const Id<LirNode>> parameters);
/// Returns the value, or what stands in the buffer.
void returnResult(CodegenState& state, const ForeignEntry& entry, const ForeignResult& result,
                  Id<LirNode> value);

}  // namespace rung
