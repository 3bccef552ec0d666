/*
 * Resolves names that stand for locals, declarations, imported modules and qualified paths, and
 * explains the names that it cannot resolve. A local comes first, then the declarations of the
 * module, the imported names of the file and its module aliases. The lookups depend on
 * state.position, so its module and file must be those of the code being checked. Resolving has
 * side effects: locals and imports are marked as used, captures are added to the open nested
 * bodies, and qualified references are listed in the module. For an undeclared name, a chain of
 * guesses runs from exact matches to likely misspellings, and the first that fits becomes the
 * note.
 */
#include "check/names.h"

#include <algorithm>

#include "check/checker_services.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "frontend/word_advice.h"
#include "model/language_words.h"
#include "support/product.h"
#include "support/spelling.h"

namespace rung {
namespace {

/// What other modules can name.
std::vector<Id<Declaration>> offeredDeclarations(const CompilationContext& context,
                                                 Id<Module> module) {
  // This is a copy, so the erasing below leaves the list of the module as it is.
  std::vector<Id<Declaration>> offered = context.modules[module].declarations;
  std::erase_if(offered, [&](Id<Declaration> id) {
    DeclarationKind kind = context.declarations[id].kind;
    return kind == DeclarationKind::ForeignBlock || kind == DeclarationKind::PublicBlock ||
           isInPackageScope(context, id) || isHiddenFrom(context, {}, id);
  });
  return offered;
}

// Null when there is no file or when the column has no entry for it, so callers test the result.
// Those that do not have just classified the name as an import or alias of the file, which proves
// that the entry exists.
const FileNames* namesOfFile(const CheckerState& state, Id<SourceFile> file) {
  const Column<SourceFile, FileNames>& files = state.context.fileNames;
  return file && file.index < files.size() ? &files[file] : nullptr;
}

/// The note that a local of that name stood in a block above. False when there was none. Such
/// locals count as used, so that one slip gives one error.
bool addEndedLocalNote(CheckerState& state, Id<Diagnostic> error, Text name) {
  SourceLocation last{};
  for (Id<Local> id : state.position.functionLocals) {
    Local& local = state.context.locals[id];
    // Parameters are passed over, as they do not end with an inner block.
    if (local.name != name || local.isParameter) continue;
    local.isUsed = true;
    last = local.location;
  }
  if (lineOf(last) == 0) return false;
  addCheckHelp(state, error,
               joinTexts("the '", name, "' of line ", lineOf(last),
                         " ends with the block that it stands in"));
  addCheckNote(state, error, joinTexts("give '", name, "' a value before that block"));
  return true;
}

/// The variable or field that the name can be a slip of; empty when it is like no other. A local
/// counts as used then, so that one slip gives one error.
std::string findSimilarVariable(CheckerState& state, Text name) {
  CompilationContext& context = state.context;
  for (const auto& [other, visible] : state.position.visibleLocals) {
    if (!visible.local || !isMisspelling(name, other)) continue;  // some blocks have ended
    context.locals[visible.local].isUsed = true;
    return other.string();
  }
  // Fields are tried after the locals, and just inside a method, where 'self' exists. The result
  // carries the prefix, so that it can be written as it stands.
  if (state.position.isMethod) {
    for (Id<Member> member : context.declarations[state.position.owner].members) {
      Text other = context.members[member].name;
      if (isMisspelling(name, other)) return joinTexts("self.", other);
    }
  }
  return {};
}

/// The same for what is no variable.
std::string findSimilarName(const CheckerState& state, Text name) {
  const CompilationContext& context = state.context;
  // Works for any of the name maps, as it reads the keys and ignores the values. The first similar
  // key is returned, not the closest one.
  auto findIn = [name](const auto& names) -> std::string {
    for (const auto& [other, value] : names) {
      if (isMisspelling(name, other)) return other.string();
    }
    return {};
  };
  std::string found = findIn(context.builtinNames.functions);
  if (found.empty()) found = findIn(context.builtinNames.types);
  // Once something is found, the later words and maps are skipped, so built-in names win over
  // those of the module, and these over imported ones.
  for (std::string_view word : {channelWord, poolWord, sharedWord, outcomeWord}) {
    if (found.empty() && isMisspelling(name, word)) found = word;
  }
  if (found.empty()) found = findIn(context.modules[state.position.module].names);
  const FileNames* file = namesOfFile(state, state.position.file);
  return found.empty() && file != nullptr ? findIn(file->importedNames) : found;
}

/// How an imported module gives what the name stands for; empty when none does.
std::string adviceForImports(CheckerState& state, Text name) {
  // Two passes: first for an imported module that declares the name, then for a module whose path
  // begins with it. With the alias 'shapes' for tools.shapes and the name 'Circle', the first pass
  // advises shapes.Circle or 'from tools.shapes import Circle'.
  const FileNames* file = namesOfFile(state, state.position.file);
  if (file == nullptr) return {};
  for (const auto& [alias, module] : file->moduleAliases) {
    Id<Declaration> found = state.context.modules[module].names.valueOr(name, {});
    if (!found || isHiddenFrom(state.context, state.position.module, found)) continue;
    // The import was meant to be used, so it is marked; otherwise the one slip could also make it
    // look unused.
    markNameUsedInFile(state, alias);
    return joinTexts("write ", alias, memberSeparator, name, ", or 'from ",
                     importedName(state, module), " import ", name, "' to call its functions");
  }
  // "import tools.shapes" gives the name 'shapes' only.
  std::string folder = joinTexts(name, memberSeparator);
  // For the name 'tools' the folder is "tools.", which the path "tools.shapes" starts with, so the
  // advice is to write shapes in place of tools.shapes. The separator in the folder keeps a module
  // such as "toolset.x" from matching.
  for (const auto& [alias, module] : file->moduleAliases) {
    std::string_view path = importedName(state, module);
    if (!path.starts_with(folder)) continue;
    markNameUsedInFile(state, alias);
    return joinTexts("write ", alias, " in place of ", path);
  }
  return {};
}

// One way to reach a declaration. For an enumeration Color in a module with the alias shapes,
// known is "shapes" and written is "shapes.Color"; known is what gets marked as used, written is
// what the advice shows.
struct KnownDeclaration {
  Text known;           // the name of the file by which it is reached
  std::string written;  // all names, from that one on
  Id<Declaration> id;
};

/// The declarations that the file can name, those inside of others behind them.
std::vector<KnownDeclaration> knownDeclarations(const CheckerState& state) {
  const CompilationContext& context = state.context;
  std::vector<KnownDeclaration> all;
  auto addNames = [&](const Map<Text, Id<Declaration>>& names) {
    for (const auto& [known, id] : names) all.push_back({known, known.string(), id});
  };
  auto addInside = [&](Text known, const std::string& outer, Id<Declaration> id) {
    all.push_back({known, joinTexts(outer, memberSeparator, context.declarations[id].name), id});
  };
  addNames(context.modules[state.position.module].names);
  if (const FileNames* file = namesOfFile(state, state.position.file)) {
    addNames(file->importedNames);
    for (const auto& [alias, module] : file->moduleAliases) {
      for (Id<Declaration> id : offeredDeclarations(context, module)) {
        addInside(alias, alias.string(), id);
      }
    }
  }
  // The list grows while it is walked: size() is read again on each round, so declarations nested
  // at any depth are reached. The entry is copied, because push_back can move the storage and
  // would leave a reference dangling.
  for (size_t i = 0; i < all.size(); i++) {
    KnownDeclaration outer = all[i];
    for (Id<Declaration> id : context.declarations[outer.id].nested) {
      addInside(outer.known, outer.written, id);
    }
  }
  return all;
}

/// "Color.red": the members of that name in the enumerations that the file can name.
std::string findEnumerationMembers(CheckerState& state, Text name) {
  std::string found;
  // A declaration can be reached in several ways, for example by an imported name and by an alias.
  // The set keeps the first way, so that the advice does not name the same member twice.
  Set<Id<Declaration>> seen;
  for (const auto& [known, written, id] : knownDeclarations(state)) {
    const auto& members = state.context.declarations[id].enumerationMembers;
    if (std::ranges::find(members, name, &EnumerationMember::name) == members.end() ||
        !seen.add(id)) {
      continue;
    }
    markNameUsedInFile(state, known);
    // Several enumerations are joined into one text, such as "Color.red or Light.red".
    found += joinTexts(found.empty() ? "" : " or ", written, memberSeparator, name);
  }
  return found;
}

// The keys are pairs with the method name as second part. The type of the receiver is not known
// here, so the whole map is searched for that part alone.
bool isBuiltinMethodName(const CheckerState& state, Text name) {
  for (const auto& [key, method] : state.context.builtinNames.methods) {
    if (key.second == name) return true;
  }
  return false;
}

// Asks for the source file in the virtual file system, so it also finds library modules that the
// program does not import.
bool isLibraryModuleName(const CheckerState& state, Text name) {
  return isVfsFile(state.context.vfs, joinTexts(libraryFilePrefix, name, sourceSuffix));
}

/// The record of a library module that its users begin with: the one of its name, else the first.
std::string mainRecordOfLibrary(const CheckerState& state, Text module) {
  std::string path = joinTexts(libraryFilePrefix, module, sourceSuffix);
  // A file that cannot be read counts as empty text, and the result is then empty too.
  std::string text = readVfsFile(state.context.vfs, path).value_or("");
  std::string record = module.string();
  // Turns the small first letter into a capital, "files" into "Files". The name must not be empty
  // and must begin with a letter from a to z.
  record[0] = char(record[0] - 'a' + 'A');
  // The line breaks on both sides make this match a whole line "Files:", not a longer name or an
  // indented one.
  if (text.find(joinTexts('\n', record, ":\n")) != std::string::npos) return record;
  // Otherwise the first line that begins with a capital is taken, up to its ':' or '('. In
  // "\nPoint(Shape):" the line break is at 0 and the parenthesis at 6, so 6 - 0 - 1 = 5 letters
  // are cut out: "Point".
  for (size_t line = text.find('\n'); line != std::string::npos; line = text.find('\n', line + 1)) {
    char first = line + 1 < text.size() ? text[line + 1] : '\0';
    if (first < 'A' || first > 'Z') continue;
    return text.substr(line + 1, text.find_first_of(":(", line) - line - 1);
  }
  return {};
}

/// What was meant by a name that nobody declares; empty when that cannot be told.
std::string adviceForUndeclaredName(CheckerState& state, Text name, bool isCalled) {
  // The order is the ranking of the guesses: exact matches in imports, the own record, other
  // modules and enumerations come before similar names, and general advice comes last. Moving a
  // step changes which note wins. The name must not be empty, as its first letter is read near the
  // end.
  const CompilationContext& context = state.context;
  const CheckerPosition& position = state.position;
  if (std::string advice = adviceForImports(state, name); !advice.empty()) return advice;
  if (position.isMethod && findMemberByName(context, position.owner, name)) {
    return joinTexts("'", name, "' is a field; write self.", name);
  }
  if (position.isMethod && findMethodByName(context, position.owner, name)) {
    return joinTexts("'", name, "' is a function; write self.", name, "(...)");
  }
  // No function is being checked here, yet the name is a field of the declaration around the code,
  // as when the first value of one field mentions another field.
  if (!position.function && position.lookupDeclaration &&
      findMemberByName(context, position.lookupDeclaration, name)) {
    return joinTexts("set the field in 'init' to work it out from ", name);
  }
  if (std::string module = findModuleWith(state, position.module, name); !module.empty()) {
    return joinTexts("write 'from ", module, " import ", name, "' at the beginning of the file");
  }
  // Enumeration members are values, so they are not looked for when the name is called.
  if (std::string members = isCalled ? std::string() : findEnumerationMembers(state, name);
      !members.empty()) {
    return joinTexts("write ", members);
  }
  auto didYouMean = [](std::string_view similar) {
    return joinTexts("did you mean '", similar, "'?");
  };
  // A similar variable is preferred to the advice for words of other languages, and to similar
  // functions and types further down.
  if (std::string similar = findSimilarVariable(state, name); !similar.empty()) {
    return didYouMean(similar);
  }
  if (std::string_view advice = adviceForForeignWord(name); !advice.empty()) {
    return std::string(advice);
  }
  if (isCalled && isBuiltinMethodName(state, name)) {
    return joinTexts("it is called on a value: value.", name, "(...)");
  }
  if (std::string similar = findSimilarName(state, name); !similar.empty()) {
    return didYouMean(similar);
  }
  if (isLibraryModuleName(state, name)) {
    std::string record = mainRecordOfLibrary(state, name);
    return joinTexts("write 'from ", name, " import ", record,
                     "' at the beginning of the file, and ", record, ".name(...)");
  }
  if (std::string advice = adviceForWord(name); !advice.empty()) return advice;
  std::string_view text = name.view();
  auto isSmall = [](char letter) { return letter >= 'a' && letter <= 'z'; };
  // A capital suggests a record. A name without small letters, such as LIMIT, is more like a
  // constant, so it gets this advice just when it is called.
  if (text.front() >= 'A' && text.front() <= 'Z' &&
      (isCalled || std::ranges::any_of(text, isSmall))) {
    return joinTexts("declare the record '", name, ":', or import it: 'from ... import ", name,
                     "'");
  }
  return isCalled ? "functions are called on a value or a type: value.name(...)" : "";
}

// The name must already be classified as a declaration, since the result of the lookup is used as
// an index without a test.
Id<Type> reportDeclarationAsValue(CheckerState& state, SourceLocation location, Text name) {
  const Declaration& declaration = state.context.declarations[lookupModuleName(state, name)];
  if (declaration.kind == DeclarationKind::Enumeration) {
    // An enumeration without members has nothing to show as an example, so the word "name" stands
    // in for a member.
    std::string_view member = declaration.enumerationMembers.empty()
                                  ? std::string_view("name")
                                  : declaration.enumerationMembers.front().name.view();
    reportCheckError(
        state, location,
        joinTexts("'", name, "' is an enumeration; write a member: ", name, ".", member));
    return invalidType;
  }
  bool isBlock = declaration.kind == DeclarationKind::ForeignBlock ||
                 declaration.kind == DeclarationKind::PublicBlock;
  Id<Diagnostic> error = reportCheckError(
      state, location,
      joinTexts("'", name,
                isBlock ? "' is a block of functions, not a value" : "' is a type, not a value"));
  // Enumerations have returned above. Blocks of functions get no note, as the message already says
  // what they are.
  switch (declaration.kind) {
    case DeclarationKind::Record:
      addCheckNote(state, error, joinTexts("'", name, "(...)' makes a value of it"));
      break;
    case DeclarationKind::ReferenceRecord:
      addCheckNote(state, error, joinTexts("'&", name, "(...)' makes an object of it"));
      break;
    case DeclarationKind::Interface:
      addCheckNote(state, error, "its values are those of the records that name it in parentheses");
      break;
    default: break;
  }
  return invalidType;
}

}  // namespace

// Gives the name as it is written in an import, without the library prefix. The result is a view
// and not a copy of the name.
std::string_view importedName(const CheckerState& state, Id<Module> module) {
  std::string_view name = state.context.modules[module].name.view();
  if (name.starts_with(libraryPrefix)) name.remove_prefix(libraryPrefix.size());
  return name;
}

// Searches the loaded modules first and then the text of the library files. The result is the path
// to write after 'from', or empty when no module fits.
std::string findModuleWith(const CheckerState& state, Id<Module> importer, Text name) {
  CompilationContext& context = state.context;
  for (Id<Module> id : context.modules.ids()) {
    const Module& module = context.modules[id];
    // A module is no help when the importer cannot import it: it belongs to another package, or it
    // imports the importer itself, so that the advice would lead to a cycle.
    if (module.isStandard || module.isMain || !module.names.contains(name) ||
        !isSamePackage(context, id, importer) || moduleImportsModule(context, id, importer)) {
      continue;
    }
    std::string_view path = module.name.view();
    // Cuts off the first part of the path, "pack.shapes" to "shapes". Without a separator find
    // gives npos, npos + 1 wraps round to 0, and nothing is cut.
    if (isPackageModule(context, id)) path.remove_prefix(path.find(memberSeparator) + 1);
    return std::string(path);
  }
  // Library files are searched as plain text, since they need not be loaded as modules. Names with
  // the helper prefix are never suggested from there.
  auto files = listVfsDirectory(context.vfs, libraryFilePrefix);
  if (!files || name.view().starts_with(helperPrefix)) return {};
  for (std::string_view file : *files) {
    std::optional<std::string> text = readVfsFile(context.vfs, joinTexts(libraryFilePrefix, file));
    if (!text) continue;
    // A declaration begins its line with the name, followed by ':' or '(', as in "Circle:" or
    // "Circle(Shape):". The line break in front keeps indented uses from matching.
    for (char end : {':', '('}) {
      if (text->find(joinTexts('\n', name, end)) == std::string::npos) continue;
      return std::string(file.substr(0, file.size() - sourceSuffix.size()));
    }
  }
  return {};
}

void reportUndeclaredName(CheckerState& state, SourceLocation location, Text name, bool isCalled) {
  const FileNames* file = namesOfFile(state, state.position.file);
  // A name listed in missingNames gets no error here, however often the file uses it.
  if (file != nullptr && file->missingNames.contains(name)) return;
  Id<Diagnostic> error =
      reportCheckError(state, location, joinTexts("undeclared name '", name, "'"));
  // A local that ended with its block explains the error fully, so no other advice is searched
  // for.
  if (addEndedLocalNote(state, error, name)) return;
  std::string advice = adviceForUndeclaredName(state, name, isCalled);
  if (!advice.empty()) addCheckNote(state, error, advice);
}

// A local gives its type; whatever else the name stands for ends in invalidType. Declarations and
// aliases are tried before built-in names here, while checkNamedCall tries built-in functions and
// types first.
Id<Type> checkIdentifier(CheckerState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  Text name = nodeOf(state, node).text;
  if (Id<Local> local = lookupName(state, name)) {
    setNodeResolution(state, node, NodeResolution::Local);
    // The local is kept in the facts of the node, so that later steps can find it without another
    // lookup by name.
    factsOf(state, node).local = local;
    context.locals[local].isUsed = true;
    recordCapturedLocal(state, local, node);
    return context.locals[local].type;
  }
  SourceLocation location = nodeOf(state, node).location;
  switch (classifyModuleName(state, name)) {
    case NameScope::Declaration: return reportDeclarationAsValue(state, location, name);
    case NameScope::ModuleAlias:
      reportCheckError(state, location, joinTexts("'", name, "' is a module, not a value"));
      return invalidType;
    case NameScope::None: break;
  }
  if (context.builtinNames.functions.contains(name)) {
    Id<Diagnostic> error = reportCheckError(
        state, location, joinTexts("'", name, "' is a built-in function, not a value"));
    addCheckNote(state, error, joinTexts("call it: ", name, "(...)"));
    return invalidType;
  }
  // The last two names are compared one by one, in addition to the map of built-in types.
  if (context.builtinNames.types.contains(name) || name == anyReferenceName ||
      name == registrationWord) {
    Id<Diagnostic> error =
        reportCheckError(state, location, joinTexts("'", name, "' is a type, not a value"));
    addCheckNote(state, error, "a variable gets its type from its first value");
    return invalidType;
  }
  reportUndeclaredName(state, location, name, false);
  return invalidType;
}

// The names of the given module are combined with the imports of the current file, not of a file
// of that module. Nothing is marked as used, unlike in classifyModuleName.
NameScope nameScopeCategory(const CheckerState& state, Id<Module> module, Text name) {
  if (state.context.modules[module].names.contains(name)) return NameScope::Declaration;
  if (const FileNames* file = namesOfFile(state, state.position.file)) {
    if (file->importedNames.contains(name)) return NameScope::Declaration;
    if (file->moduleAliases.contains(name)) return NameScope::ModuleAlias;
  }
  return NameScope::None;
}

// Asking is enough to mark a name that is found as used. Code that must not have this effect can
// call nameScopeCategory or isNameVisible.
NameScope classifyModuleName(CheckerState& state, Text name) {
  if (!state.position.module) return NameScope::None;
  NameScope scope = nameScopeCategory(state, state.position.module, name);
  if (scope != NameScope::None) markNameUsedInFile(state, name);
  return scope;
}

Id<Declaration> lookupModuleName(CheckerState& state, Text name) {
  if (classifyModuleName(state, name) != NameScope::Declaration) return {};
  if (const Id<Declaration>* own = state.context.modules[state.position.module].names.find(name))
    return *own;
  // The name is a declaration but not one of the module, so it was found in importedNames and the
  // file has an entry; the pointer needs no test. The order is the same as in nameScopeCategory.
  return namesOfFile(state, state.position.file)->importedNames.valueOr(name, {});
}

// Takes the module and file from the caller and not from state.position, and leaves the marks for
// used names alone.
bool isNameVisible(const CheckerState& state, Id<Module> module, Id<SourceFile> file, Text name) {
  if (state.context.modules[module].names.contains(name)) return true;
  const FileNames* names = namesOfFile(state, file);
  return names && (names->importedNames.contains(name) || names->moduleAliases.contains(name));
}

// The alias must be a module alias of the current file, as neither the entry of the file nor the
// module is tested.
std::string adviceForModuleMember(const CheckerState& state, Text alias, Text name) {
  const CompilationContext& context = state.context;
  Id<Module> module = namesOfFile(state, state.position.file)->moduleAliases.valueOr(alias, {});
  for (Id<Declaration> id : offeredDeclarations(context, module)) {
    const Declaration& declaration = context.declarations[id];
    if (findMethodByName(context, id, name)) {
      // The form of the advice depends on the constructor. Without one the function is called on
      // the name, as in Files.read(...); with one a value is made first, as in
      // shapes.Circle(...).area(...).
      if (!declaration.constructor) {
        return joinTexts("'", name, "' is a function of its ", declaration.name, ": write 'from ",
                         importedName(state, module), " import ", declaration.name, "' and ",
                         declaration.name, ".", name, "(...)");
      }
      return joinTexts("'", name, "' is a function of its ", declaration.name, ": write ", alias,
                       memberSeparator, declaration.name, "(...).", name, "(...)");
    }
  }
  return contentsOfModule(state, module);
}

// Lists what offeredDeclarations leaves, so blocks, hidden declarations and those in package scope
// do not show up in the message.
std::string contentsOfModule(const CheckerState& state, Id<Module> module) {
  const CompilationContext& context = state.context;
  std::vector<Text> known;
  for (Id<Declaration> id : offeredDeclarations(context, module)) {
    known.push_back(context.declarations[id].name);
  }
  return known.empty() ? "it declares nothing" : joinTexts("it has ", joinNames(known));
}

// False has two meanings: the node is no plain name, or the name is a local. resolveQualifiedName
// tests the kind first to tell them apart.
bool isNonLocalName(const CheckerState& state, Id<SyntaxNode> node) {
  return isKind(state, node, NodeKind::NameExpr) && !lookupName(state, nodeOf(state, node).text);
}

Id<Declaration> declarationOfNameNode(CheckerState& state, Id<SyntaxNode> node) {
  // This must come first, because the lookup below reads the imports of the current file.
  setCurrentFileFromNode(state, node);
  return isNonLocalName(state, node) ? lookupModuleName(state, nodeOf(state, node).text)
                                     : Id<Declaration>{};
}

// Adds the local to every open nested body that it comes from outside of. With a local at depth 2
// and bodies at depths 1, 3 and 5, the first is skipped and both others record it, so a body in
// between captures what an inner one uses.
void recordCapturedLocal(CheckerState& state, Id<Local> local, Id<SyntaxNode> node) {
  if (state.position.nestedBodies.empty()) return;
  // The depth is looked up by name, so the local has to be the one that is visible under its name
  // at this moment.
  int32_t depth = lookupVisibleLocal(state, state.context.locals[local].name).scopeDepth;
  for (const OpenNestedBody& open : state.position.nestedBodies) {
    if (open.scopeDepth <= depth) continue;
    NestedBody& body = state.context.nestedBodies[open.body];
    // A local is recorded once for a body, with the node of its first use.
    if (body.ownLocal == local || std::ranges::find(body.captured, local) != body.captured.end())
      continue;
    // The two lists run in parallel: the node at an index is the use that captured the local at
    // that index. Both have to grow together.
    body.captured.push_back(local);
    body.captureNodes.push_back(node);
  }
}

namespace {

/// The module that "a" or "a.b.c" in front of a name stands for.
Id<Module> moduleOfPath(CheckerState& state, Id<SyntaxNode> object) {
  // The caller has already ruled out that this name is a local; for longer paths the root is
  // tested below.
  if (isKind(state, object, NodeKind::NameExpr)) {
    Text name = nodeOf(state, object).text;
    if (classifyModuleName(state, name) != NameScope::ModuleAlias) return {};
    return namesOfFile(state, state.position.file)->moduleAliases.valueOr(name, {});
  }
  std::string path;
  // The path is collected from its end. For a.b.c it becomes ".c" and then ".b.c", the loop stops
  // at a, and root and path together give "a.b.c" as the key for modulePaths.
  while (isKind(state, object, NodeKind::MemberExpr)) {
    path = joinTexts(memberSeparator, nodeOf(state, object).text, path);
    object = nodeOf(state, object).childA;
  }
  if (!isNonLocalName(state, object)) return {};
  Text root = nodeOf(state, object).text;
  if (classifyModuleName(state, root) != NameScope::ModuleAlias) return {};
  return namesOfFile(state, state.position.file)
      ->modulePaths.valueOr(findText(joinTexts(root, path)), {});
}

}  // namespace

// An empty result without the reported flag means that the node is no usable qualified name and
// that nothing was said about it, so the caller can try another reading or report it.
QualifiedName resolveQualifiedName(CheckerState& state, Id<SyntaxNode> node) {
  if (!isKind(state, node, NodeKind::MemberExpr)) return {};
  Id<SyntaxNode> object = nodeOf(state, node).childA;
  // A local hides a module alias of the same name, so this is then a member of a value.
  if (isKind(state, object, NodeKind::NameExpr) && !isNonLocalName(state, object)) return {};
  CompilationContext& context = state.context;
  Id<Module> module = moduleOfPath(state, object);
  if (!module || !moduleImportsModule(context, state.position.module, module)) return {};
  Text name = nodeOf(state, node).text;
  Id<Declaration> found = context.modules[module].names.valueOr(name, {});
  if (!found || isHiddenFrom(context, state.position.module, found)) return {};
  // The declaration exists but is closed to other packages. The flag tells the caller that the
  // error is out, so that it does not report the name again.
  if (isInPackageScope(context, found) && !isSamePackage(context, state.position.module, module)) {
    reportCheckError(state, nodeOf(state, node).location,
                     joinTexts("'", name, "' of module ", context.modules[module].name,
                               " can be used only inside its package"));
    return {.reported = true};
  }
  std::vector<Id<Declaration>>& referenced =
      context.modules[state.position.module].referencedDeclarations;
  // Each declaration is listed once, in the order of first use.
  if (std::ranges::find(referenced, found) == referenced.end()) referenced.push_back(found);
  return {.declaration = found};
}

}  // namespace rung
