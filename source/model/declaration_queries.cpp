/*
 * Answers questions about declarations, functions and modules from the tables of the compilation
 * context. Most answers follow links between rows: from a declaration to its parent or module, and
 * from a module to its search root. Order between declarations rests on the import closure for
 * different modules, and on stored positions within one module. The answers are therefore only as
 * complete as those tables are at the time of the call. Lookups by name also bring a search index
 * in the declaration's row up to date, although the context is const.
 */
#include "model/declaration_queries.h"

#include <algorithm>

#include "model/language_words.h"
#include "model/type_parts.h"
#include "support/product.h"

namespace rung {
namespace {

// Short lists are searched as they are.
constexpr int32_t shortList = 8;

// Lists of up to 8 rows are scanned, longer ones go through the index. The index holds positions
// in the list, so rows may only be added at the end: removing or moving one would leave positions
// that point to the wrong row.
template <typename Row>
Id<Row> findByName(const Table<Row>& rows, const std::vector<Id<Row>>& list, NameIndex& index,
                   Text name) {
  int32_t size = int32_t(list.size());
  if (size <= shortList) {
    for (Id<Row> row : list) {
      if (rows[row].name == name) return row;
    }
    return {};
  }
  // Enters only what was added since the last lookup. The first search in a list of 9 enters
  // positions 0 to 8; after a tenth row comes, the next search enters just position 9.
  for (; index.size < size; index.size++) {
    index.positions.add(rows[list[size_t(index.size)]].name, index.size);
  }
  const int32_t* position = index.positions.find(name);
  return position == nullptr ? Id<Row>() : list[size_t(*position)];
}

Id<Declaration> topLevelDeclaration(const CompilationContext& context,
                                    Id<Declaration> declaration) {
  while (Id<Declaration> parent = context.declarations[declaration].parent) declaration = parent;
  return declaration;
}

}  // namespace

// Only the direct parent is put in front, also where that parent is itself nested.
std::string qualifiedName(const CompilationContext& context, Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  if (!row.parent) return row.name.string();
  return joinTexts(context.declarations[row.parent].name, memberSeparator, row.name);
}

// A method of a nested declaration gets three parts: the parent, the declaration and the method.
std::string qualifiedFunctionName(const CompilationContext& context, Id<Function> function) {
  const Function& row = context.functions[function];
  if (!row.owner) return row.name.string();
  return joinTexts(qualifiedName(context, row.owner), memberSeparator, row.name);
}

std::string modulePath(const CompilationContext& context, Id<Module> module) {
  const Module& row = context.modules[module];
  std::string_view path = row.path;
  if (row.searchRoot) {
    std::string_view directory = context.searchRoots[row.searchRoot].directory;
    if (!directory.empty() && directory != "." && path.starts_with(directory)) {
      // The rest must begin with a slash, or the directory would match half a name. With the
      // directory `libs/geo`, `libs/geo/shapes/circle` becomes `shapes.circle`, while
      // `libs/geometry/circle` keeps its full path and becomes `libs.geometry.circle`.
      std::string_view rest = path.substr(directory.size());
      if (rest.starts_with('/')) path = rest.substr(1);
    }
  }
  if (path.ends_with(sourceSuffix)) path.remove_suffix(sourceSuffix.size());
  std::string result(path);
  std::replace(result.begin(), result.end(), '/', '.');
  return result;
}

Id<Member> findMemberByName(const CompilationContext& context, Id<Declaration> declaration,
                            Text name) {
  const Declaration& row = context.declarations[declaration];
  return findByName(context.members, row.members, row.memberNames, name);
}

Id<Function> findMethodByName(const CompilationContext& context, Id<Declaration> declaration,
                              Text name) {
  const Declaration& row = context.declarations[declaration];
  return findByName(context.functions, row.functions, row.functionNames, name);
}

Id<Function> findMethodByName(const CompilationContext& context, Id<Declaration> declaration,
                              std::string_view name) {
  // An empty answer from `findText` ends the search here, without a look at the declaration.
  Text known = findText(name);
  return known.empty() ? Id<Function>() : findMethodByName(context, declaration, known);
}

Id<Declaration> findNestedDeclaration(const CompilationContext& context,
                                      Id<Declaration> declaration, Text name) {
  for (Id<Declaration> nested : context.declarations[declaration].nested) {
    if (context.declarations[nested].name == name) return nested;
  }
  return {};
}

// Walks with a stack, so the last named interface comes first: for A and B, where B builds on C,
// the result is B, C, A. The declaration itself is not put in at the start.
std::vector<Id<Declaration>> allInterfaces(const CompilationContext& context,
                                           Id<Declaration> declaration) {
  std::vector<Id<Declaration>> result;
  Set<Id<Declaration>> visited;
  std::vector<Id<Declaration>> pending = context.declarations[declaration].interfaces;
  while (!pending.empty()) {
    Id<Declaration> interface = pending.back();
    pending.pop_back();
    // An interface reached by two ways is listed once, and interfaces that build on each other in
    // a circle do not keep the loop running.
    if (!visited.add(interface)) continue;
    result.push_back(interface);
    const std::vector<Id<Declaration>>& bases = context.declarations[interface].interfaces;
    pending.insert(pending.end(), bases.begin(), bases.end());
  }
  return result;
}

// A strict order: nothing is before itself. Of two modules where neither imports the other,
// neither declaration is before the other, so a false answer does not mean that b comes first.
bool isDeclaredBefore(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b) {
  if (a == b) return false;
  Id<Module> moduleA = context.declarations[a].module;
  Id<Module> moduleB = context.declarations[b].module;
  if (moduleA != moduleB) return moduleImportsModule(context, moduleB, moduleA);
  int32_t orderA = declarationOrderLocation(context, a);
  int32_t orderB = declarationOrderLocation(context, b);
  if (orderA != orderB) return orderA < orderB;
  // Reached when both share a top-level place. A parent counts as 0 here, so it is before its
  // nested declaration with member position 2.
  return declarationMemberPosition(context, a) < declarationMemberPosition(context, b);
}

bool isDeclarationAvailableAt(const CompilationContext& context, Id<Declaration> x,
                              Id<Declaration> y) {
  // Without a place of use there is nothing to restrict.
  if (!y || x == y) return true;
  Id<Declaration> parentX = context.declarations[x].parent;
  Id<Declaration> parentY = context.declarations[y].parent;
  // A parent and its nested declarations may name each other in either order, and so may siblings.
  // The test of `parentX` keeps two top-level declarations, which both have no parent, from
  // passing as siblings.
  if (parentX == y || parentY == x || (parentX && parentX == parentY)) return true;
  return isDeclaredBefore(context, x, y);
}

// A nested declaration takes the place of its parent; `declarationMemberPosition` then tells apart
// those that share it.
int32_t declarationOrderLocation(const CompilationContext& context, Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  return row.parent ? context.declarations[row.parent].orderPosition : row.orderPosition;
}

int32_t declarationMemberPosition(const CompilationContext& context, Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  return row.parent ? row.memberPosition : 0;
}

bool moduleImportsModule(const CompilationContext& context, Id<Module> module, Id<Module> other) {
  return context.modules[module].importClosure.contains(other);
}

Id<Module> mainModule(const CompilationContext& context) {
  for (Id<Module> module : context.moduleOrder) {
    if (context.modules[module].isMain) return module;
  }
  // Without a module marked as main, the last one is taken, as modules stand behind their imports.
  // The order must hold at least one module.
  return context.moduleOrder.back();
}

bool isBuiltinModule(const CompilationContext& context, Id<Module> module) {
  if (!module) return false;
  const Module& row = context.modules[module];
  if (row.isStandard) return true;
  return row.searchRoot && context.searchRoots[row.searchRoot].directory.starts_with(builtinPrefix);
}

bool isCoreModule(const CompilationContext& context, Id<Module> module) {
  const Module& row = context.modules[module];
  // The name alone is not enough: a program's own module with such a name is not a core module.
  return row.isStandard && (row.name == coreModuleName || row.name.view().starts_with(corePrefix));
}

// A search root makes a package only if it has a root module; modules under other roots are in
// none.
bool isPackageModule(const CompilationContext& context, Id<Module> module) {
  const Module& row = context.modules[module];
  return row.searchRoot && !row.isStandard && context.searchRoots[row.searchRoot].rootModule;
}

bool isPackageRootModule(const CompilationContext& context, Id<Module> module) {
  const Module& row = context.modules[module];
  return row.searchRoot && !row.isStandard &&
         context.searchRoots[row.searchRoot].rootModule == module;
}

bool isSamePackage(const CompilationContext& context, Id<Module> a, Id<Module> b) {
  Id<SearchRoot> root = context.modules[a].searchRoot;
  // Two modules without a search root would compare as equal, hence the test of `root`.
  return root && root == context.modules[b].searchRoot;
}

bool isInPackageScope(const CompilationContext& context, Id<Declaration> declaration) {
  // The module is read from the outermost declaration, so nested ones share the scope of what
  // encloses them.
  Id<Module> module = context.declarations[topLevelDeclaration(context, declaration)].module;
  return isPackageModule(context, module) && !isPackageRootModule(context, module);
}

bool isHiddenFrom(const CompilationContext& context, Id<Module> module,
                  Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  return row.name.view().starts_with(helperPrefix) && isBuiltinModule(context, row.module) &&
         !isBuiltinModule(context, module);
}

bool isPackageScopedFunction(const CompilationContext& context, Id<Function> function) {
  const Function& row = context.functions[function];
  if (!row.owner || !isPackageModule(context, context.declarations[row.owner].module)) return false;
  // A function added by an extension stays within the package even if its owner stands in the root
  // file and is visible to others.
  return row.isAddedByExtension || isInPackageScope(context, row.owner);
}

bool declaresCallbacks(const CompilationContext& context) {
  return std::any_of(context.declarations.begin(), context.declarations.end(),
                     [](const Declaration& row) { return row.kind == DeclarationKind::Callback; });
}

bool sharesTruthValues(const CompilationContext& context) {
  // A truth value passed by itself does not count, only one inside a larger type: a list of `Bool`
  // does, a plain `Bool` does not. No type, as for a function without a result, gives false.
  auto holdsThem = [&](Id<Type> type) {
    return type && type != boolType &&
           anyInside(context, type, [](Id<Type> part) { return part == boolType; });
  };
  auto passesThem = [&](Id<Function> function) {
    const Function& row = context.functions[function];
    return holdsThem(row.resultType) || std::ranges::any_of(row.parameters, [&](Id<Parameter> id) {
             return holdsThem(context.parameters[id].type);
           });
  };
  return std::any_of(
      context.declarations.begin(), context.declarations.end(), [&](const Declaration& row) {
        if (isBuiltinModule(context, row.module)) return false;
        if (row.kind == DeclarationKind::ForeignStruct) {
          return std::ranges::any_of(row.members, [&](Id<Member> member) {
            Id<Type> type = context.members[member].type;
            // In a foreign struct a plain `Bool` member counts too, since it lies within the
            // record that outside code may write to.
            return type == boolType || holdsThem(type);
          });
        }
        // Of the functions, only those in foreign and public blocks are looked at, because there
        // values cross between the program and outside code.
        bool isBoundary =
            row.kind == DeclarationKind::ForeignBlock || row.kind == DeclarationKind::PublicBlock;
        return isBoundary && std::ranges::any_of(row.functions, passesThem);
      });
}

bool isLibraryDeclaration(const CompilationContext& context, Id<Declaration> declaration) {
  if (!declaration) return false;
  const Declaration& row = context.declarations[declaration];
  // Tuple records count as the library's, whatever module their row names.
  if (row.kind == DeclarationKind::Tuple) return true;
  if (!row.node && row.name.empty()) return false;
  return isBuiltinModule(context, row.module);
}

Id<Type> parameterTypeOf(const CompilationContext& context, Id<Parameter> parameter) {
  const Parameter& row = context.parameters[parameter];
  return row.isElementCount ? intType : row.type;
}

bool isGivenByCallers(const CompilationContext& context, Id<Parameter> parameter) {
  const Parameter& row = context.parameters[parameter];
  // An output counts as given only when it takes an argument as well, so a count of arguments must
  // go by this and not by the number of parameters.
  return !row.isOutput || row.takesArgument;
}

}  // namespace rung
