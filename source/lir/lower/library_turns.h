#pragma once

#include <vector>

#include "lir/lower/codegen_state.h"

// A library lets callbacks from other threads in while it waits or is in outside code: it gives up
// its turn to compute for so long. Until it has the turn again, no code may touch the
// `ThreadBlock`.
namespace rung {

/// How the library is entered and left: `Visitor` of the built-in library.
enum class LibraryVisitor : uint8_t { OnlyExported, Exported, CalledBack };

/// Whether this is a library that others may call back.
bool sharesTurn(const CodegenState& state);

/// Enters the library, in a function that foreign code calls. True for the first caller.
Id<LirNode> enterLibrary(CodegenState& state, LibraryVisitor visitor);
void leaveLibrary(CodegenState& state, LibraryVisitor visitor);

/// Tells the run-time library how it can wait; once, before the initialiser.
void storeRestFunction(CodegenState& state);

/// A call of foreign code: of an address, or of a symbol when there is none.
struct OutsideCall {
  Id<LirNode> address{};
  Id<LirSymbol> symbol{};
  LirValueType result = LirValueType::None;
  std::vector<Id<LirNode>> arguments{};
  LirCallConvention convention = LirCallConvention::Platform;
  LirSignature signature{};
  Id<LirNode> resultBuffer{};  // for a result in pieces
  SourceLocation location{};
};

Id<LirNode> emitOutsideCall(CodegenState& state, const OutsideCall& call);
/// The same with the turn given up meanwhile.
Id<LirNode> emitOutsideCallWithoutTurn(CodegenState& state, const OutsideCall& call);

}  // namespace rung
