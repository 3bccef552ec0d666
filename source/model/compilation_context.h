#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "frontend/diagnostics.h"
#include "frontend/syntax_tree.h"
#include "frontend/virtual_file_system.h"
#include "model/builtin_names.h"
#include "model/declarations.h"
#include "model/functions.h"
#include "model/modules.h"
#include "model/node_info.h"
#include "model/target.h"
#include "model/types.h"
#include "support/map.h"
#include "support/side_column.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

/// The names that the imports of a source file bind, and those that the file uses.
struct FileNames {
  Map<Text, Id<Declaration>> importedNames;  // from a import b
  Map<Text, Id<Module>> moduleAliases;       // import a.b: b, or the name behind "as"
  Map<Text, Id<Module>> modulePaths;         // import a.b: a.b
  Set<Text> usedNames;
  Set<Text> missingNames;  // that an import could not bind, which has been reported
};

/// What the build cache keeps of a pass, and what it knows from earlier builds.
struct BuildRecords {
  // Summaries of the analyses.
  Map<Id<Function>, std::string> accessSummaryTexts;
  Map<Id<Function>, std::string> savedAccessSummaryTexts;  // from the build cache
  Map<Text, std::string> flowSummaryTexts;
  Map<Text, int64_t> flowSummaryModules;
  Map<Text, std::string> savedFlowSummaryTexts;

  Map<Id<Declaration>, std::string> referenceReasonTexts;           // why it is a reference record
  Map<Id<SourceFile>, uint64_t> fileContentHashes;                  // hashFnv1a of the file's bytes
  Map<Id<Module>, std::vector<std::string>> importResolutionTexts;  // paths where nothing was found
  Set<Id<Module>> dependentModules;  // what they are allowed to do depends on the whole program
};

/// The program as all phases of a pass know it. The loader fills the tables of declarations and
/// modules, the checker those of types, locals and facts about nodes; the later phases read them.
/// Rows are only added.
struct CompilationContext {
  explicit CompilationContext(DiagnosticStore& store) : diagnostics(store) {}

  DiagnosticStore& diagnostics;
  SyntaxTree tree;
  TargetRecord target;
  TypeTable types;
  Table<Declaration> declarations;
  Table<Member> members;
  Table<Function> functions;
  Table<Parameter> parameters;
  Table<Local> locals;
  Table<Module> modules;
  std::vector<Id<Module>> moduleOrder;  // a module stands behind those that it imports
  Table<SearchRoot> searchRoots;
  Column<SourceFile, FileNames> fileNames;
  NodeInfoTable nodeInfo;
  Table<NestedBody> nestedBodies;
  Map<Id<SyntaxNode>, Id<NestedBody>> nestedBodyByNode;
  Set<Id<SyntaxNode>> startedCalls;  // calls behind "start"
  Id<Type> eventMemberTypeId{};      // see `eventMemberType`
  bool hasNameTable = false;         // the program imports the name table of the library
  bool separateCompilation = false;  // modules are compiled as units of their own

  /// Answers of `isRefCountedType` that are final: 1 no, 2 yes. Read and written by it alone.
  mutable SideColumn<Type, uint8_t> refCountedAnswers;

  // Records that the compiler makes for types.
  Map<Id<Type>, Id<Type>> boxTypeByType;             // a value that several owners share
  Map<Id<Type>, Id<Type>> parallelObjectTypeByType;  // parallel Name
  Map<Id<Type>, Id<Type>> sharedCellTypeByType;      // shared(T)
  Set<Id<Declaration>> syntheticRecords;             // all of them
  Set<Id<Declaration>> parallelObjectRecords;
  Set<Id<Declaration>> sharedCellRecords;
  Map<std::string, Id<Type>> tupleTypeByKey;
  std::vector<Id<Declaration>> tupleRecords;

  std::vector<Id<SyntaxNode>> parallelCalls;  // operands of "parallel"
  Set<Id<SyntaxNode>> parallelObjectCalls;    // calls on parallel objects
  std::vector<Id<SyntaxNode>> parallelLoops;  // parallel loops

  // What stands in compile-time branches that were left out: the code around them uses it.
  Map<Text, std::vector<Id<SyntaxNode>>> discardedCodeNames;
  Set<Text> discardedCodeImports;  // first parts of module paths

  VirtualFileSystem vfs = newVirtualFileSystem();
  BuiltinNames builtinNames;

  BuildRecords records;
};

// The facts of one node or type. No node or type is a fault of the caller.
inline NodeKind nodeKind(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.tree.nodes[node].kind;
}
inline SourceLocation nodeLocation(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.tree.nodes[node].location;
}
inline Id<SyntaxNode> nodeChildA(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.tree.nodes[node].childA;
}
inline Id<SyntaxNode> nodeChildB(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.tree.nodes[node].childB;
}
inline Id<SyntaxNode> nodeChildC(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.tree.nodes[node].childC;
}
inline NodeResolution nodeResolution(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.nodeInfo[node].resolution;
}
inline Id<Type> nodeType(const CompilationContext& context, Id<SyntaxNode> node) {
  return context.nodeInfo[node].type;
}
inline TypeKind typeKindOf(const CompilationContext& context, Id<Type> type) {
  return context.types[type].kind;
}
/// The first argument of a type: element of a list, key of a map.
inline Id<Type> typeElementOf(const CompilationContext& context, Id<Type> type) {
  return context.types[type].first;
}
inline DeclarationKind declarationKindOf(const CompilationContext& context,
                                         Id<Declaration> declaration) {
  return context.declarations[declaration].kind;
}

/// Makes room for the facts of all nodes of the tree.
void growNodeInfo(CompilationContext& context);
/// Records the values that a call gives to the parameters.
void setCallArguments(CompilationContext& context, Id<SyntaxNode> call,
                      std::span<const Id<SyntaxNode>> values);
/// The value that a call gives to the parameter at a position; none for its default.
Id<SyntaxNode> argumentForParameter(const CompilationContext& context, Id<SyntaxNode> call,
                                    int position);
/// The locals that a block declares.
std::span<const Id<Local>> localsOfBlock(const CompilationContext& context, Id<SyntaxNode> block);

// Rows with what everyone knows of them; the caller fills in the rest.
Id<Declaration> addDeclaration(CompilationContext& context, DeclarationKind kind, Text name,
                               SourceLocation location, Id<SyntaxNode> node, Id<Module> module);
/// Also enters the member into the owner's list, at its end.
Id<Member> addMember(CompilationContext& context, Id<Declaration> owner, Text name,
                     SourceLocation location, Id<SyntaxNode> node);
Id<Local> addLocalRow(CompilationContext& context, Text name, SourceLocation location,
                      Id<Type> type);
Id<NestedBody> addNestedBodyRow(CompilationContext& context, Id<SyntaxNode> node,
                                Id<Declaration> declaration, Id<Function> function,
                                Id<Function> event);
Id<Module> addModuleRecord(CompilationContext& context, Text name, Id<SourceFile> file,
                           bool standard);
Id<SearchRoot> addSearchRoot(CompilationContext& context, Text name, std::string directory);

}  // namespace rung
