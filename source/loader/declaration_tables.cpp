/*
 * Walks the syntax tree of each module in the module order and fills the tables of declarations,
 * functions, parameters and members from it. A first pass enters the declarations and only
 * collects the extension blocks in TableBuilder. A second pass finds the record that each block is
 * for and adds the block's fields and functions to it. A last pass reports functions that still
 * have no body. The order matters: a block can extend a record of a module that is entered later,
 * and a body can come from such a block. Problems become diagnostics, and the work goes on with
 * the next item.
 */
#include "loader/declaration_tables.h"

#include "frontend/contextual_words.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

/// "extend Name:" and the record that it belongs to.
struct Extension {
  Id<SyntaxNode> node{};
  Id<Module> module{};
  int32_t position = 0;  // among its module's items
  // Stays empty when resolveExtensionTarget refuses the block; such a block has been reported or
  // is left to another check, and applyExtensions passes over it. isApplied marks blocks that a
  // record's own list has brought in, so that the final loop over the leftovers does not add them
  // twice.
  Id<Declaration> target{};
  bool isApplied = false;
};

// State that the passes of one run share. declareModule fills extensions, and the list must not
// grow after that, because applyExtensions holds references to its elements. fileListByNode leads
// from the syntax node of a declaration to an index in the loader's fileLists.
struct TableBuilder {
  LoaderState& loader;
  CompilationContext& context;
  std::vector<Extension> extensions{};
  Map<Id<SyntaxNode>, size_t> fileListByNode{};
  Set<Id<Function>> cachedFunctions{};  // whose body is in a cached unit
};

// Returns the diagnostic so that the caller can attach notes and helps to it.
Id<Diagnostic> reportAt(TableBuilder& builder, Id<SyntaxNode> node, std::string message) {
  return reportError(builder.context.diagnostics, builder.context.tree.nodes[node].location,
                     std::move(message));
}

// --- Declarations ---

DeclarationKind declarationKind(NodeKind kind) {
  switch (kind) {
    case NodeKind::EnumerationDecl: return DeclarationKind::Enumeration;
    case NodeKind::InterfaceDecl: return DeclarationKind::Interface;
    case NodeKind::ForeignBlockDecl: return DeclarationKind::ForeignBlock;
    case NodeKind::PublicBlockDecl: return DeclarationKind::PublicBlock;
    case NodeKind::HandleMember: return DeclarationKind::Handle;
    case NodeKind::CallbackMember: return DeclarationKind::Callback;
    case NodeKind::NestedDecl: return DeclarationKind::ForeignStruct;
    // Every node kind without a case becomes a Record, so a new kind of declaration needs its own
    // line here. ReferenceRecord does not come from this switch, although the later checks accept
    // it beside Record.
    default: return DeclarationKind::Record;
  }
}

// Options that match no branch are ignored. When the same option is written twice, the later one
// wins, because each branch simply overwrites the field.
void applyOption(BlockOptions& options, const SyntaxNode& item) {
  if (item.text == prefixOption) {
    options.prefix = item.secondText;
  } else if (item.text == caseOption) {
    // Any word other than the camel and Pascal ones gives Keep. The text and convention options
    // work alike: one word switches them on, and every other word switches them off.
    options.naming = item.secondText == caseCamel    ? NamingStyle::Camel
                     : item.secondText == casePascal ? NamingStyle::Pascal
                                                     : NamingStyle::Keep;
  } else if (item.text == textOption) {
    options.utf16 = item.secondText == textUtf16;
  } else if (item.text == conventionOption) {
    options.systemConvention = item.secondText == conventionSystem;
  } else if (item.text == optionalOption) {
    options.optional = item.intValue == 1;
  } else if (item.text == threadSafeOption) {
    options.threadSafe = item.intValue == 1;
  } else if (item.text == resolverOption) {
    options.resolver = item.secondText;
  } else if (item.text == objectOption) {
    options.object = item.secondText;
  } else if (item.text == moduleOption) {
    options.module = item.secondText;
  }
}

// Also called a second time for an announced function, once an extension block supplies its body.
// The flags below are therefore derived here and not where the row is added.
void setBody(CompilationContext& context, Function& function, Id<SyntaxNode> body) {
  function.bodyNode = body;
  function.hasBody = bool(body);
  // Without a body there is nothing to derive the flags from, so they keep the values they had.
  if (!body) return;
  // Assumed until the walk meets a node that needs the receiver. A body that only computes with
  // its parameters keeps true; a single mention of self turns it to false, and nothing in the walk
  // turns it back.
  function.usesNoReceiver = true;
  anyNode(context, body, [&](const SyntaxNode& node) {
    bool isBlock = node.kind == NodeKind::StartBlockStmt || node.kind == NodeKind::OnStmt;
    bool isAddress = node.kind == NodeKind::UnaryExpr && node.operation == TokenKind::Ampersand;
    // Start blocks and 'on' statements count as uses of the receiver even when self is not written
    // inside them, as do event tests and emit statements.
    if (isBlock || node.kind == NodeKind::SelfExpr || node.kind == NodeKind::EventTestExpr ||
        node.kind == NodeKind::EmitStmt) {
      function.usesNoReceiver = false;
    }
    // Taking the address of self has the same effect on this flag as a real nested block, while
    // the address of any other operand does not.
    function.hasNestedBody |=
        isBlock || (isAddress && nodeKind(context, node.childA) == NodeKind::SelfExpr);
    function.startsTasks |=
        node.kind == NodeKind::StartBlockStmt || node.kind == NodeKind::StartCallStmt;
    // No node is ever reported as a match, so that the walk does not end early: all flags have to
    // see the whole body.
    return false;
  });
}

/// A function or event with its parameters; its owner's list is the caller's business.
Id<Function> addFunctionRow(CompilationContext& context, Id<Declaration> owner, Id<SyntaxNode> id) {
  const SyntaxNode& node = context.tree.nodes[id];
  // The node counts slots from 1, the table from 0: an intValue of 3 becomes slotIndex 2, and an
  // intValue of 0 becomes -1. The result type is childA and the body is childB, which isSameHeader
  // and mergeFunctionDefinition rely on as well.
  Id<Function> function =
      context.functions.add({.owner = owner,
                             .name = node.text,
                             .location = node.location,
                             .node = id,
                             .parameters = {},
                             .resultNode = node.childA,
                             .externalName = node.secondText,
                             .slotIndex = int32_t(node.intValue) - 1,
                             .isEvent = hasNodeFlag(node, NodeFlag::EventFunction),
                             .isResultKnown = hasNodeFlag(node, NodeFlag::HasResult)});
  setBody(context, context.functions[function], node.childB);
  for (Id<SyntaxNode> child : childList(context.tree, id)) {
    const SyntaxNode& parameter = context.tree.nodes[child];
    // The link runs both ways: the parameter row names its function, and the function lists its
    // parameters in the order in which they are written.
    context.functions[function].parameters.push_back(
        context.parameters.add({.function = function,
                                .name = parameter.text,
                                .location = parameter.location,
                                .typeNode = parameter.childA}));
  }
  return function;
}

// Returns the id so that applyExtension can mark the field with the module and the position that
// it came from. Fields written in the record itself keep the defaults there.
Id<Member> addField(CompilationContext& context, Id<Declaration> owner, Id<SyntaxNode> id) {
  const SyntaxNode& node = context.tree.nodes[id];
  Id<Member> member = addMember(context, owner, node.text, node.location, node.childA);
  context.members[member].isPublic = hasNodeFlag(node, NodeFlag::PublicField);
  return member;
}

Id<Declaration> declareNode(CompilationContext& context, Id<SyntaxNode> node, Id<Module> module,
                            Id<Declaration> parent, int32_t position);

/// The functions and the nested declarations of a foreign or public block.
void declareBlockMembers(CompilationContext& context, Id<Declaration> block, Id<SyntaxNode> id) {
  const SyntaxNode& node = context.tree.nodes[id];
  // This reference stays in use while declareNode adds further rows for nested declarations, so
  // the declaration table must keep references valid when it grows.
  Declaration& row = context.declarations[block];
  row.options.tag = node.secondText;
  row.options.tagLocation = node.secondLocation;
  for (Id<SyntaxNode> item : secondChildList(context.tree, id)) {
    applyOption(row.options, context.tree.nodes[item]);
  }
  for (Id<SyntaxNode> child : childList(context.tree, id)) {
    if (nodeKind(context, child) == NodeKind::FunctionDecl) {
      row.functions.push_back(addFunctionRow(context, block, child));
      continue;
    }
    // A nested declaration gets the order position of its block, not one of its own. Its place
    // within the block is told by memberPosition instead.
    Id<Declaration> nested = declareNode(context, child, row.module, block, row.orderPosition);
    row.nested.push_back(nested);
    // Read after the push, so it counts from 1: the first nested declaration gets 1, the second 2.
    // Functions of the block are not counted.
    context.declarations[nested].memberPosition = int32_t(row.nested.size());
  }
}

// Used for every kind except enumerations and blocks, thus also for interfaces, handles, callbacks
// and foreign structs. Children that are neither fields nor functions are passed over.
void declareRecordMembers(CompilationContext& context, Id<Declaration> record, Id<SyntaxNode> id) {
  Declaration& row = context.declarations[record];
  for (Id<SyntaxNode> child : childList(context.tree, id)) {
    NodeKind kind = nodeKind(context, child);
    if (kind == NodeKind::FieldDecl) {
      addField(context, record, child);
    } else if (kind == NodeKind::FunctionDecl) {
      // Events and plain functions share one table but stand in separate lists of their owner.
      // addExtensionFunction searches only the list of functions, which fits its refusal of
      // events.
      Id<Function> function = addFunctionRow(context, record, child);
      (context.functions[function].isEvent ? row.events : row.functions).push_back(function);
    }
  }
}

// Enters one declaration with all that belongs to it. Blocks call back into this function for
// their nested declarations, so the depth of the recursion follows the nesting in the source.
Id<Declaration> declareNode(CompilationContext& context, Id<SyntaxNode> id, Id<Module> module,
                            Id<Declaration> parent, int32_t position) {
  const SyntaxNode& node = context.tree.nodes[id];
  DeclarationKind kind = declarationKind(node.kind);
  Id<Declaration> declaration = addDeclaration(context, kind, node.text, node.location, id, module);
  Declaration& row = context.declarations[declaration];
  row.parent = parent;
  // Must be set before the members are declared, because declareBlockMembers hands this position
  // on to the nested declarations.
  row.orderPosition = position;
  if (kind == DeclarationKind::ForeignBlock || kind == DeclarationKind::PublicBlock) {
    declareBlockMembers(context, declaration, id);
    return declaration;
  }
  // For blocks the second child list holds options and was used up above; for all other kinds it
  // holds the interface nodes.
  std::span<const Id<SyntaxNode>> header = secondChildList(context.tree, id);
  row.interfaceNodes.assign(header.begin(), header.end());
  row.isNumberHandle = kind == DeclarationKind::Handle && node.secondText == numberWord;
  if (kind == DeclarationKind::Enumeration) {
    for (Id<SyntaxNode> child : childList(context.tree, id)) {
      const SyntaxNode& member = context.tree.nodes[child];
      row.enumerationMembers.push_back(
          {.name = member.text, .location = member.location, .valueNode = member.childA});
    }
  } else {
    declareRecordMembers(context, declaration, id);
  }
  return declaration;
}

// Only top-level items are seen here. Extension blocks are set aside, since their record may
// belong to a module that has not been entered yet.
void declareModule(TableBuilder& builder, Id<Module> module) {
  CompilationContext& context = builder.context;
  int32_t position = 0;
  for (Id<SyntaxNode> item : childList(context.tree, context.modules[module].rootNode)) {
    if (nodeKind(context, item) == NodeKind::ExtendDecl) {
      builder.extensions.push_back({.node = item, .module = module, .position = position});
    } else {
      Id<Declaration> declaration = declareNode(context, item, module, {}, position);
      context.modules[module].declarations.push_back(declaration);
      // The loader keeps a file list for declarations that name other modules. Its targets become
      // extensionModules, which later decides whose blocks may add to the record and in which
      // order.
      if (const size_t* list = builder.fileListByNode.find(item)) {
        context.declarations[declaration].extensionModules =
            builder.loader.fileLists[*list].targets;
      }
    }
    // Extension blocks count as well, so positions of declarations and of blocks can be compared.
    // For a record, a block and another record the positions are 0, 1 and 2.
    position++;
  }
}

// --- Extensions ---

Id<Declaration> findDeclaration(const CompilationContext& context, Id<Module> module, Text name) {
  // Searches the top-level declarations only and takes the first one with the name; what is nested
  // in a block is not found.
  for (Id<Declaration> declaration : context.modules[module].declarations) {
    if (context.declarations[declaration].name == name) return declaration;
  }
  return {};
}

/// The first name that the module imports as `name`, with the module that it comes from.
struct ImportedDeclaration {
  Text name{};
  Id<Module> module{};
};
// imports and importedModules run in parallel, so one index serves both. An entry with text 'Box'
// and secondText 'B' is found under 'B' and gives back 'Box', the name to look for in the other
// module.
ImportedDeclaration findImportedName(const CompilationContext& context, Id<Module> id, Text name) {
  const Module& module = context.modules[id];
  for (size_t i = 0; i < module.imports.size(); i++) {
    const SyntaxNode& import = context.tree.nodes[module.imports[i]];
    // An import that has no target module is skipped, as is one that brings in a whole module and
    // no single names.
    if (!module.importedModules[i] || !hasNodeFlag(import, NodeFlag::ImportsNames)) continue;
    for (Id<SyntaxNode> item : childList(context.tree, module.imports[i])) {
      const SyntaxNode& imported = context.tree.nodes[item];
      if (imported.secondText == name) return {imported.text, module.importedModules[i]};
    }
  }
  return {};
}

// Looks for the name in the block's own module first, then among the names it imports. The checks
// that follow allow only records, and only those under the same search root. Each refusal gives
// back an empty id, which keeps the block out of all later steps.
Id<Declaration> resolveExtensionTarget(TableBuilder& builder, const Extension& extension) {
  CompilationContext& context = builder.context;
  Text name = context.tree.nodes[extension.node].text;
  if (Id<Declaration> own = findDeclaration(context, extension.module, name)) {
    // Core modules may extend their own declarations. applyUnlistedExtension makes the matching
    // exception, so the two conditions have to change together.
    if (isCoreModule(context, extension.module)) return own;
    Id<Diagnostic> error =
        reportAt(builder, extension.node,
                 joinTexts('\'', name, "' is declared in this module and cannot be extended here"));
    addNote(context.diagnostics, error, "write its fields and functions below the declaration");
    return {};
  }
  ImportedDeclaration imported = findImportedName(context, extension.module, name);
  if (!imported.module) {
    Id<Diagnostic> error =
        reportAt(builder, extension.node, joinTexts("there is no record '", name, "' to extend"));
    // A built-in type cannot be imported, so advice to import it would mislead; it gets a note of
    // its own.
    addNote(context.diagnostics, error,
            context.builtinNames.types.contains(name)
                ? joinTexts("only records can be extended; write a record whose functions take a ",
                            name)
                : joinTexts("import it by its name: 'from ... import ", name, '\''));
    return {};
  }
  Id<Declaration> target = findDeclaration(context, imported.module, imported.name);
  if (!target) return {};  // the import reports it
  DeclarationKind kind = context.declarations[target].kind;
  if (kind != DeclarationKind::Record && kind != DeclarationKind::ReferenceRecord) {
    reportAt(builder, extension.node,
             joinTexts('\'', name, "' cannot be extended: only records can"));
    return {};
  }
  Id<SearchRoot> root = context.modules[imported.module].searchRoot;
  if (root != context.modules[extension.module].searchRoot) {
    // A module without a search root has no package name to show, so its own name takes that
    // place.
    Text package = root ? context.searchRoots[root].name : context.modules[imported.module].name;
    Id<Diagnostic> error = reportAt(builder, extension.node,
                                    joinTexts('\'', name, "' belongs to the package '", package,
                                              "' and cannot be extended from outside"));
    addNote(context.diagnostics, error, "only modules of the same package can extend a record");
    addHelp(context.diagnostics, error,
            joinTexts("write a record of your own whose functions take a ", name));
    return {};
  }
  return target;
}

bool isSameSubtree(const SyntaxTree& tree, Id<SyntaxNode> a, Id<SyntaxNode> b);

bool areSameLists(const SyntaxTree& tree, std::span<const Id<SyntaxNode>> a,
                  std::span<const Id<SyntaxNode>> b) {
  // The four-iterator form of std::equal also compares the lengths, so a list that is merely the
  // beginning of the other is not equal to it.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [&](Id<SyntaxNode> x, Id<SyntaxNode> y) { return isSameSubtree(tree, x, y); });
}

/// Whether two pieces of code are written alike, wherever they stand.
bool isSameSubtree(const SyntaxTree& tree, Id<SyntaxNode> a, Id<SyntaxNode> b) {
  // Two absent nodes are alike, but an absent and a present one are not. After this line both ids
  // can be used as indexes.
  if (!a || !b) return a == b;
  const SyntaxNode& x = tree.nodes[a];
  const SyntaxNode& y = tree.nodes[b];
  // Locations are left out on purpose of the comparison, since the two pieces stand in different
  // places; flags are not compared either. The plain fields come first, so that differing nodes
  // are told apart without descending.
  return x.kind == y.kind && x.text == y.text && x.secondText == y.secondText &&
         x.intValue == y.intValue && x.operation == y.operation &&
         isSameSubtree(tree, x.childA, y.childA) && isSameSubtree(tree, x.childB, y.childB) &&
         isSameSubtree(tree, x.childC, y.childC) &&
         areSameLists(tree, childList(tree, a), childList(tree, b)) &&
         areSameLists(tree, secondChildList(tree, a), secondChildList(tree, b));
}

// Compares the result and the parameters, not the name or the body. Parameter names count: 'a: T'
// and 'b: T' differ, because the text of the nodes differs.
bool isSameHeader(const SyntaxTree& tree, Id<SyntaxNode> a, Id<SyntaxNode> b) {
  const SyntaxNode& x = tree.nodes[a];
  const SyntaxNode& y = tree.nodes[b];
  return hasNodeFlag(x, NodeFlag::HasResult) == hasNodeFlag(y, NodeFlag::HasResult) &&
         isSameSubtree(tree, x.childA, y.childA) &&
         areSameLists(tree, childList(tree, a), childList(tree, b));
}

/// Gives an announced function the body that an extension block has for it.
void mergeFunctionDefinition(TableBuilder& builder, Id<Function> function, Id<SyntaxNode> node,
                             const Extension& extension) {
  CompilationContext& context = builder.context;
  Function& row = context.functions[function];
  if (!isSameHeader(context.tree, row.node, node)) {
    Id<Diagnostic> error =
        reportAt(builder, node,
                 joinTexts("this header of '", row.name, "' differs from the one in the record"));
    addHelp(context.diagnostics, error,
            joinTexts("it is announced in ", describePlace(builder.loader, row.location)));
    addNote(context.diagnostics, error,
            "parameters and result must be written alike in both places");
    // The header error is enough. Without this, checkMissingBodies would report the same function
    // once more as having no body.
    row.hasBody = true;
    return;
  }
  setBody(context, row, context.tree.nodes[node].childB);
  // The function keeps its row, owner and location in the record; only the body and this position
  // come from the extension block.
  row.extensionPosition = extension.position;
}

void addExtensionFunction(TableBuilder& builder, const Extension& extension, Id<SyntaxNode> id) {
  CompilationContext& context = builder.context;
  const SyntaxNode& node = context.tree.nodes[id];
  Declaration& target = context.declarations[extension.target];
  // Checked before the search for an announced function, so an event in a block is refused whether
  // or not the record has a function of that name.
  if (hasNodeFlag(node, NodeFlag::EventFunction)) {
    reportAt(builder, id, "an event must stand in the record itself, not in an extension");
    return;
  }
  Id<Function> announced;
  for (Id<Function> function : target.functions) {
    const Function& row = context.functions[function];
    // Only a function that still lacks a body counts as announced. Once merged it has one, so a
    // later definition of the same name is added as a function of its own.
    if (row.name == node.text && !row.hasBody) announced = function;
  }
  bool isCached = context.modules[extension.module].isCached;
  // A cached module may leave the body out, since it is in a cached unit. In any other module a
  // function in an extension block has to bring its body.
  if (!node.childB && !isCached) {
    reportAt(builder, id,
             joinTexts("the function '", node.text, "' of '", target.name, "' needs a body here"));
    return;
  }
  // Either the body is merged into the announced row, or the row is noted as cached so that
  // checkMissingBodies leaves it alone. In both cases the function is then assigned to the module
  // of the block.
  if (announced) {
    if (node.childB) {
      mergeFunctionDefinition(builder, announced, id, extension);
    } else {
      builder.cachedFunctions.add(announced);
    }
    context.functions[announced].module = extension.module;
    return;
  }
  // Nothing in the record announced this function, so it gets a new row with the record as owner
  // and a mark that it came from outside.
  Id<Function> added = addFunctionRow(context, extension.target, id);
  Function& row = context.functions[added];
  row.extensionPosition = extension.position;
  row.module = extension.module;
  row.isAddedByExtension = true;
  if (!node.childB) builder.cachedFunctions.add(added);
  target.functions.push_back(added);
}

void applyExtension(TableBuilder& builder, Extension& extension) {
  CompilationContext& context = builder.context;
  // Set before the members are added; applyExtensions reads it to tell which blocks are left over.
  extension.isApplied = true;
  for (Id<SyntaxNode> child : childList(context.tree, extension.node)) {
    NodeKind kind = nodeKind(context, child);
    if (kind == NodeKind::FieldDecl) {
      Member& member = context.members[addField(context, extension.target, child)];
      member.addedByModule = extension.module;
      member.extensionPosition = extension.position;
    } else if (kind == NodeKind::FunctionDecl) {
      addExtensionFunction(builder, extension, child);
    }
  }
}

/// Where the record lists the module; the record itself when the entry is not found.
SourceLocation listedPlace(const TableBuilder& builder, Id<Declaration> declaration,
                           Id<Module> module) {
  const CompilationContext& context = builder.context;
  const Declaration& row = context.declarations[declaration];
  const SearchRoot& root = context.searchRoots[context.modules[row.module].searchRoot];
  // childC of the record's node holds the list of module names. Each is turned into a path under
  // the search root of the record's module, and the paths are compared, because a written name
  // need not equal the name in the module table.
  for (Id<SyntaxNode> item : childList(context.tree, context.tree.nodes[row.node].childC)) {
    const SyntaxNode& name = context.tree.nodes[item];
    if (moduleFilePath(root.directory, name.text) == context.modules[module].path) {
      return name.location;
    }
  }
  return row.location;
}

// Applies every block that the listed module has for this record, in the order of the blocks. If
// there is none, the list entry itself is reported, unless the module's root node has an intValue
// of 1.
void applyListedExtensions(TableBuilder& builder, Id<Declaration> declaration, Id<Module> module,
                           const std::vector<size_t>& candidates) {
  CompilationContext& context = builder.context;
  bool isFound = false;
  for (size_t candidate : candidates) {
    Extension& extension = builder.extensions[candidate];
    if (extension.module != module) continue;
    applyExtension(builder, extension);
    isFound = true;
  }
  if (isFound || context.tree.nodes[context.modules[module].rootNode].intValue == 1) return;
  Text name = context.declarations[declaration].name;
  Id<Diagnostic> error =
      reportError(context.diagnostics, listedPlace(builder, declaration, module),
                  joinTexts('\'', name, "' lists the module '", context.modules[module].name,
                            "', which does not extend '", name, '\''));
  addNote(context.diagnostics, error,
          joinTexts("the module needs 'from ",
                    context.modules[context.declarations[declaration].module].name, " import ",
                    name, "' and a block 'extend ", name, ":'"));
}

void applyUnlistedExtension(TableBuilder& builder, Extension& extension) {
  CompilationContext& context = builder.context;
  const Declaration& target = context.declarations[extension.target];
  // Within one core module the record and its extension may stand together without a list.
  // Everyone else gets an error that names the place where the list belongs.
  if (target.module == extension.module && isCoreModule(context, extension.module)) {
    return applyExtension(builder, extension);
  }
  Text module = context.modules[extension.module].name;
  Id<Diagnostic> error =
      reportAt(builder, extension.node,
               joinTexts('\'', target.name, "' does not list the module '", module, '\''));
  addHelp(context.diagnostics, error,
          joinTexts('\'', target.name, "' is declared in ",
                    describePlace(builder.loader, target.location)));
  addNote(context.diagnostics, error,
          joinTexts("list the module behind its name: '", target.name, " in ", module, ":'"));
}

void applyExtensions(TableBuilder& builder) {
  CompilationContext& context = builder.context;
  // Holds indexes into builder.extensions, grouped by the record that they extend. Blocks without
  // a target do not appear here.
  Map<Id<Declaration>, std::vector<size_t>> byTarget;
  for (size_t i = 0; i < builder.extensions.size(); i++) {
    Extension& extension = builder.extensions[i];
    extension.target = resolveExtensionTarget(builder, extension);
    if (extension.target) byTarget[extension.target].push_back(i);
  }
  // The order of the record's list decides, not the order of loading. If a record lists a and b
  // but the block of b was collected first, the block of a is still applied first, so its fields
  // come first in the record.
  for (Id<Declaration> declaration : context.declarations.ids()) {
    for (Id<Module> module : context.declarations[declaration].extensionModules) {
      applyListedExtensions(builder, declaration, module, byTarget[declaration]);
    }
  }
  // What still has a target but was not applied comes from a module that the record does not list.
  for (Extension& extension : builder.extensions) {
    if (extension.target && !extension.isApplied) applyUnlistedExtension(builder, extension);
  }
}

// --- Functions without a body ---

void reportMissingBody(TableBuilder& builder, const Function& function) {
  CompilationContext& context = builder.context;
  const Declaration& owner = context.declarations[function.owner];
  Id<Diagnostic> error =
      reportError(context.diagnostics, function.location,
                  joinTexts("the function '", owner.name, '.', function.name, "' has no body"));
  // A record without a list may simply have forgotten it, so the note shows how to write one. With
  // a list, the message names the modules that were searched instead.
  if (owner.extensionModules.empty()) {
    addNote(
        context.diagnostics, error,
        joinTexts("write ':' behind it and the body below it; when another module has the body, "
                  "list that module: '",
                  owner.name, " in module:'"));
    return;
  }
  std::string modules;
  for (Id<Module> module : owner.extensionModules) {
    modules += joinTexts(modules.empty() ? "" : ", ", context.modules[module].name);
  }
  addHelp(context.diagnostics, error, joinTexts("looked for it in ", modules));
  addNote(context.diagnostics, error,
          joinTexts("write it below 'extend ", owner.name, ":' in one of these modules"));
}

void checkMissingBodies(TableBuilder& builder) {
  CompilationContext& context = builder.context;
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    // Events need no body, and neither do functions known to have theirs in a cached unit.
    if (function.hasBody || function.isEvent || builder.cachedFunctions.contains(id)) continue;
    const Declaration& owner = context.declarations[function.owner];
    // Functions of foreign blocks, interfaces and the like are declared without a body as a matter
    // of course.
    if (owner.kind != DeclarationKind::Record && owner.kind != DeclarationKind::ReferenceRecord) {
      continue;
    }
    const size_t* list = builder.fileListByNode.find(owner.node);
    if (list && !builder.loader.fileLists[*list].isWhole) continue;  // the body may stand there
    if (!context.modules[owner.module].isCached) reportMissingBody(builder, function);
  }
}

}  // namespace

// The index of file lists has to be complete before the first module is declared, since
// declareModule reads it. All modules are then declared before any block is applied, and missing
// bodies are looked for only when no block is left that could supply one.
void buildDeclarationTables(LoaderState& state) {
  TableBuilder builder{.loader = state, .context = state.context};
  for (size_t i = 0; i < state.fileLists.size(); i++) {
    builder.fileListByNode.add(state.fileLists[i].declaration, i);
  }
  for (Id<Module> module : state.context.moduleOrder) declareModule(builder, module);
  applyExtensions(builder);
  checkMissingBodies(builder);
}

}  // namespace rung
