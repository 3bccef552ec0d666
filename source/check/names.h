#pragma once

#include <cstdint>
#include <string>

#include "support/table.h"
#include "support/text.h"

namespace rung {

struct CheckerState;
struct Declaration;
struct Diagnostic;
struct Local;
struct Module;
struct SourceFile;
struct SourceLocation;
struct SyntaxNode;
struct Type;

/// Where a name is found that is no local.
enum class NameScope : uint8_t {
  None,
  Declaration,  // declared in the module, or imported by name
  ModuleAlias,  // an imported module
};

/// The type of a name that stands for a value. Only locals are values.
Id<Type> checkIdentifier(CheckerState& state, Id<SyntaxNode> node);

/// The name of the module as programs write it.
std::string_view importedName(const CheckerState& state, Id<Module> module);
/// The module that `importer` would import the record from: one of the library, or one beside it
/// that the program has already. Empty when there is none.
std::string findModuleWith(const CheckerState& state, Id<Module> importer, Text name);

/// Reports a name that nothing visible has, and what may have been meant.
void reportUndeclaredName(CheckerState& state, SourceLocation location, Text name, bool isCalled);

/// Looks into the declarations of the module, then into the imports of the current file.
NameScope nameScopeCategory(const CheckerState& state, Id<Module> module, Text name);
/// The same for the current module; a name that is found counts as used in the current file.
NameScope classifyModuleName(CheckerState& state, Text name);
/// The declaration that a name stands for in the current module and file, or none.
Id<Declaration> lookupModuleName(CheckerState& state, Text name);
/// Whether the module declares the name or the file imports it. No file: only the module counts.
bool isNameVisible(const CheckerState& state, Id<Module> module, Id<SourceFile> file, Text name);

/// What may have been meant by a name that the module behind `alias` does not have.
std::string adviceForModuleMember(const CheckerState& state, Text alias, Text name);

/// "it has Amount, Currency": what other modules can import by name.
std::string contentsOfModule(const CheckerState& state, Id<Module> module);

/// True for a name that is no visible local.
bool isNonLocalName(const CheckerState& state, Id<SyntaxNode> node);
/// The declaration that such a name stands for; none for every other node.
Id<Declaration> declarationOfNameNode(CheckerState& state, Id<SyntaxNode> node);

/// Enters the local into the captures of the nested bodies that are being checked and began after
/// its scope.
void recordCapturedLocal(CheckerState& state, Id<Local> local, Id<SyntaxNode> node);

struct QualifiedName {
  Id<Declaration> declaration{};
  bool reported = false;  // the name was found, may not be used here, and that has been reported
};

/// Resolves "module.Name" and "path.to.module.Name"; finds nothing for all other nodes.
QualifiedName resolveQualifiedName(CheckerState& state, Id<SyntaxNode> node);

}  // namespace rung
