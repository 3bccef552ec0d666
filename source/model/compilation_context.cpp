/*
 * Adds rows to the tables of the compilation context and reads back a few facts that are stored by
 * node. A row is built with what its caller already knows, put into its table, and named from then
 * on by the id that comes back. The facts about a call or block hang on its syntax node, so the
 * tree must have the node, and the node table must have grown to cover it, before arguments are
 * set or read.
 */
#include "model/compilation_context.h"

#include "support/names.h"

namespace rung {

void growNodeInfo(CompilationContext& context) {
  context.nodeInfo.nodes.growTo(context.tree.nodes.size(), {});
}

// The values go as one run into a list that all calls share, and the call keeps the run. They must
// stand in parameter order, because `argumentForParameter` takes the position as an index:
// position 1 reads the second value.
void setCallArguments(CompilationContext& context, Id<SyntaxNode> call,
                      std::span<const Id<SyntaxNode>> values) {
  context.nodeInfo[call].arguments = context.nodeInfo.arguments.add(values);
}

Id<SyntaxNode> argumentForParameter(const CompilationContext& context, Id<SyntaxNode> call,
                                    int position) {
  return context.nodeInfo.arguments[context.nodeInfo[call].arguments][size_t(position)];
}

// The span points into the stored vector, so it must not be kept while locals are still being
// added to the block. A block without an entry gives an empty span.
std::span<const Id<Local>> localsOfBlock(const CompilationContext& context, Id<SyntaxNode> block) {
  const std::vector<Id<Local>>* locals = context.nodeInfo.blockLocals.find(block);
  return locals == nullptr ? std::span<const Id<Local>>() : *locals;
}

Id<Declaration> addDeclaration(CompilationContext& context, DeclarationKind kind, Text name,
                               SourceLocation location, Id<SyntaxNode> node, Id<Module> module) {
  return context.declarations.add(
      {.kind = kind, .name = name, .location = location, .node = node, .module = module});
}

Id<Member> addMember(CompilationContext& context, Id<Declaration> owner, Text name,
                     SourceLocation location, Id<SyntaxNode> node) {
  // The reference outlives the `add` below, since that grows the table of members and not the one
  // of declarations.
  std::vector<Id<Member>>& members = context.declarations[owner].members;
  Id<Member> member = context.members.add({.owner = owner,
                                           .name = name,
                                           .location = location,
                                           .node = node,
                                           .position = int32_t(members.size())});
  // The position was taken from the size before this push, so it equals the index in the owner's
  // list: the third member gets 2.
  members.push_back(member);
  return member;
}

Id<Local> addLocalRow(CompilationContext& context, Text name, SourceLocation location,
                      Id<Type> type) {
  return context.locals.add({.name = name, .location = location, .type = type});
}

Id<NestedBody> addNestedBodyRow(CompilationContext& context, Id<SyntaxNode> node,
                                Id<Declaration> declaration, Id<Function> function,
                                Id<Function> event) {
  return context.nestedBodies.add(
      {.node = node, .declaration = declaration, .function = function, .event = event});
}

Id<Module> addModuleRecord(CompilationContext& context, Text name, Id<SourceFile> file,
                           bool standard) {
  Module module{.name = name, .file = file, .isStandard = standard};
  module.symbolName = Text(sanitizeIdentifier(name));
  // The module's own file is the first entry of its list of files.
  module.files.push_back(file);
  return context.modules.add(std::move(module));
}

Id<SearchRoot> addSearchRoot(CompilationContext& context, Text name, std::string directory) {
  return context.searchRoots.add(
      {.name = name, .directory = std::move(directory), .fullName = name});
}

}  // namespace rung
