#pragma once

#include <string>
#include <vector>

#include "lir/lower/codegen_state.h"

// An interface value is two words: an object, and the dispatch table of its type for the interface.
// Word 0 of the table is the `RecordDescriptor` of the type.
namespace rung {

void lowerInterfaceCast(CodegenState& state, const IrNode& node);

/// The dispatch table that the type behind `table` has for the interface; null when it has none.
Id<LirNode> lookupInterfaceTable(CodegenState& state, Id<IrInterface> interface, Id<LirNode> table);

/// The data whose address stands for the interface at run time.
Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> interface);

/// A new `RecordDescriptor`; functions may be none.
Id<LirSymbol> newRecordDescriptor(CodegenState& state, Text name, Text text,
                                  Id<LirFunction> destroy, Id<LirFunction> finalizer,
                                  int64_t allocationSize);
/// Gives the descriptor the list of the interfaces that the record implements.
void attachInterfaceList(CodegenState& state, Id<LirSymbol> descriptor, Id<IrRecord> record);

/// Whether the system's own loader links the functions of the library by name.
bool isPlatformLibrary(const CodegenState& state, Id<ForeignLibrary> library);

/// An interface value, or a nullable one.
bool isInterfaceValueType(const CodegenState& state, Id<Type> type);

/// Adds the descriptions of the declarations that this one includes, directly or not, each once.
void collectIncludedDeclarationTexts(const CompilationContext& context, Id<Declaration> declaration,
                                     std::vector<std::string>& texts);

}  // namespace rung
