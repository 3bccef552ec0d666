#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "model/compilation_context.h"

// Questions about declarations and modules. They report nothing and change nothing.
namespace rung {

inline constexpr std::string_view packageTypesNote =
    "types that others meet stand in the root file; 'Name in file:' there lets 'extend Name:' in "
    "that file hold functions of a record";

/// Name for messages: a nested declaration has its parent's name in front.
std::string qualifiedName(const CompilationContext& context, Id<Declaration> declaration);
std::string qualifiedFunctionName(const CompilationContext& context, Id<Function> function);
/// The dotted path of a module within its search root.
std::string modulePath(const CompilationContext& context, Id<Module> module);

Id<Member> findMemberByName(const CompilationContext& context, Id<Declaration> declaration,
                            Text name);
Id<Function> findMethodByName(const CompilationContext& context, Id<Declaration> declaration,
                              Text name);
Id<Function> findMethodByName(const CompilationContext& context, Id<Declaration> declaration,
                              std::string_view name);
Id<Declaration> findNestedDeclaration(const CompilationContext& context,
                                      Id<Declaration> declaration, Text name);
/// The interfaces that the declaration names, and all that those build on.
std::vector<Id<Declaration>> allInterfaces(const CompilationContext& context,
                                           Id<Declaration> declaration);

/// Declarations are ordered by their place in the module; one of an imported module comes first.
bool isDeclaredBefore(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b);
/// Whether x may be named from y: by nesting, or because it is declared before.
bool isDeclarationAvailableAt(const CompilationContext& context, Id<Declaration> x,
                              Id<Declaration> y);
int32_t declarationOrderLocation(const CompilationContext& context, Id<Declaration> declaration);
int32_t declarationMemberPosition(const CompilationContext& context, Id<Declaration> declaration);
/// Directly or through other modules.
bool moduleImportsModule(const CompilationContext& context, Id<Module> module, Id<Module> other);

Id<Module> mainModule(const CompilationContext& context);
/// A module of the built-in library, or one of a built-in package. False for none.
bool isBuiltinModule(const CompilationContext& context, Id<Module> module);
/// A core module, which every program has.
bool isCoreModule(const CompilationContext& context, Id<Module> module);
bool isPackageModule(const CompilationContext& context, Id<Module> module);
/// Whether the module is the root file of its package.
bool isPackageRootModule(const CompilationContext& context, Id<Module> module);
/// False for modules without a search root.
bool isSamePackage(const CompilationContext& context, Id<Module> a, Id<Module> b);
/// Whether other packages may not see the declaration: it is in a package, but not in its root
/// file.
bool isInPackageScope(const CompilationContext& context, Id<Declaration> declaration);
/// Whether the declaration is a helper of the built-in library, and the module none of its own.
bool isHiddenFrom(const CompilationContext& context, Id<Module> module,
                  Id<Declaration> declaration);
bool isPackageScopedFunction(const CompilationContext& context, Id<Function> function);
/// Whether outside code may call functions of the program, perhaps from threads of its own.
bool declaresCallbacks(const CompilationContext& context);
/// Whether outside code may write truth values to lists, arrays and records of the program.
bool sharesTruthValues(const CompilationContext& context);
bool isLibraryDeclaration(const CompilationContext& context, Id<Declaration> declaration);

/// What a caller passes for the parameter: the element count for out([T]).
Id<Type> parameterTypeOf(const CompilationContext& context, Id<Parameter> parameter);
/// Whether callers give an argument for the parameter: not for out(T).
bool isGivenByCallers(const CompilationContext& context, Id<Parameter> parameter);

template <typename Visit>
void forEachChild(const SyntaxTree& tree, const SyntaxNode& node, Visit visit) {
  for (Id<SyntaxNode> child : {node.childA, node.childB, node.childC}) {
    if (child) visit(child);
  }
  for (Run<Id<SyntaxNode>> list : {node.list, node.secondList}) {
    for (Id<SyntaxNode> child : tree.childIndexes[list]) {
      if (child) visit(child);
    }
  }
}

/// Puts the children of a node behind what a walk has still to visit.
inline void addChildren(const SyntaxTree& tree, const SyntaxNode& node,
                        std::vector<Id<SyntaxNode>>& work) {
  forEachChild(tree, node, [&](Id<SyntaxNode> child) { work.push_back(child); });
}

/// Whether a compile-time branch that was left out has the name in a node for which `matches`
/// holds.
template <typename Matches>
bool isNamedInDiscardedCode(const CompilationContext& context, Text name, Matches matches) {
  const std::vector<Id<SyntaxNode>>* nodes = context.discardedCodeNames.find(name);
  return nodes != nullptr && std::any_of(nodes->begin(), nodes->end(), [&](Id<SyntaxNode> node) {
           return matches(context.tree.nodes[node]);
         });
}

/// Whether `matches` holds for any node below and including the given one.
template <typename Matches>
bool anyNode(const CompilationContext& context, Id<SyntaxNode> root, Matches matches) {
  std::vector<Id<SyntaxNode>> work;
  work.reserve(64);
  if (root) work.push_back(root);
  while (!work.empty()) {
    Id<SyntaxNode> id = work.back();
    work.pop_back();
    const SyntaxNode& node = context.tree.nodes[id];
    if (matches(node)) return true;
    addChildren(context.tree, node, work);
  }
  return false;
}

}  // namespace rung
