/*
 * Decides which reference parameters are only read and which locals need shared storage, and
 * reports misplaced uses of "self" and of addresses. Links from nodes to their parents and from
 * arguments to parameters are built first, because each later step asks where a value is used.
 * Candidates then start out as read only, and the flag is taken from those with a use that needs
 * more, and from parameters passed on to them. Only when the flags are final are "self" and
 * address expressions checked, since isReadOnlyUse reads those flags.
 */
#include "analysis/variable_flags.h"

#include "model/builtins.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"
#include "support/side_column.h"

namespace rung {
namespace {

// The keys of uses double as the set of candidates: a local without an entry is not considered,
// while an empty list means a candidate that is never named.
struct FlagInferenceState {
  CompilationContext& context;
  SideColumn<SyntaxNode, Id<SyntaxNode>> parents{};
  Map<Id<SyntaxNode>, Id<Parameter>> parameterOfArgument{};
  Map<Id<Local>, std::vector<Id<SyntaxNode>>> uses{};  // of the candidates
};

// The tree is walked from parent to child only, so the links are turned around here. A node that
// is nobody's child keeps a null parent, which ends every climb.
void findParents(FlagInferenceState& state) {
  const SyntaxTree& tree = state.context.tree;
  state.parents.growTo(tree.nodes.size(), {});
  for (Id<SyntaxNode> id : tree.nodes.ids()) {
    forEachChild(tree, tree.nodes[id], [&](Id<SyntaxNode> child) { state.parents[child] = id; });
  }
}

// Only calls of known functions and of records with a constructor get entries. An argument of any
// other call has no parameter to ask, so isReadOnlyUse refuses it unless the call is one of the
// two builtins it lets through.
void mapArguments(FlagInferenceState& state) {
  const CompilationContext& context = state.context;
  for (Id<SyntaxNode> id : context.tree.nodes.ids()) {
    if (nodeKind(context, id) != NodeKind::CallExpr) continue;
    const NodeInfo& info = context.nodeInfo[id];
    Id<Function> function{};
    if (info.resolution == NodeResolution::FunctionCall) function = info.function;
    if (info.resolution == NodeResolution::ConstructorCall && info.declaration) {
      function = context.declarations[info.declaration].constructor;
    }
    if (!function) continue;
    int position = 0;
    for (Id<Parameter> parameter : context.functions[function].parameters) {
      // The position goes up even when a parameter has no argument, so that the later ones stay in
      // step.
      if (Id<SyntaxNode> argument = argumentForParameter(context, id, position++)) {
        state.parameterOfArgument[argument] = parameter;
      }
    }
  }
}

// Collects names, not ids, because a record's function is compared with the interface's by name.
// The record itself is left out of the walk; otherwise all its own functions would be ruled out.
void collectInterfaceFunctions(const CompilationContext& context, Id<Declaration> record,
                               Set<Text>& names) {
  for (Id<Declaration> interface : withInterfaces(context, record)) {
    if (interface == record) continue;
    for (Id<Function> function : context.declarations[interface].functions) {
      names.add(context.functions[function].name);
    }
  }
}

void collectFlagCandidates(FlagInferenceState& state) {
  CompilationContext& context = state.context;
  Map<Id<Declaration>, Set<Text>> interfaceFunctions;  // by record
  for (Id<Function> id : context.functions.ids()) {
    const Function& function = context.functions[id];
    if (!function.owner) continue;
    DeclarationKind kind = declarationKindOf(context, function.owner);
    if (kind != DeclarationKind::Record && kind != DeclarationKind::ReferenceRecord) continue;
    if (function.mayLackBody) continue;  // its flags are known already
    if (!function.bodyNode || function.isEvent) continue;
    // Functions of interfaces are called without knowing which record answers.
    if (!interfaceFunctions.contains(function.owner)) {
      // Indexing creates the entry even when no name is found, so each record is searched once and
      // the lookup below cannot come back null.
      collectInterfaceFunctions(context, function.owner, interfaceFunctions[function.owner]);
    }
    if (interfaceFunctions.find(function.owner)->contains(function.name)) continue;
    for (Id<Parameter> parameter : function.parameters) {
      Parameter& row = context.parameters[parameter];
      if (!row.local || !row.type || !isValueRecordReference(context, row.type) ||
          context.locals[row.local].storageType) {
        continue;
      }
      // Starts from the hopeful answer and lets clearChangedParameters disprove it. That way a
      // parameter that a recursive function only reads and hands to itself keeps the flag.
      row.isReadOnly = true;
      state.uses.add(row.local, {});
    }
  }
  for (Id<SyntaxNode> id : context.tree.nodes.ids()) {
    if (nodeKind(context, id) != NodeKind::NameExpr) continue;
    const NodeInfo& info = context.nodeInfo[id];
    if (info.resolution != NodeResolution::Local) continue;
    if (std::vector<Id<SyntaxNode>>* uses = state.uses.find(info.local)) uses->push_back(id);
  }
}

/// The value of a node is only read where it stands.
bool isReadOnlyUse(const FlagInferenceState& state, Id<SyntaxNode> node) {
  const CompilationContext& context = state.context;
  Id<SyntaxNode> parent = state.parents[node];
  if (!parent) return false;
  const SyntaxNode& syntax = context.tree.nodes[parent];
  switch (syntax.kind) {
    case NodeKind::MemberExpr: return syntax.childA == node;
    case NodeKind::UnaryExpr: return syntax.operation == TokenKind::Star;
    case NodeKind::BinaryExpr:
      return isEquality(syntax.operation) || syntax.operation == TokenKind::IsKeyword;
    case NodeKind::IsNotExpr:
    case NodeKind::FormatStringExpr: return true;
    case NodeKind::ArgumentExpr: {
      if (Id<SyntaxNode> call = state.parents[parent]) {
        // A task keeps what it is given while its starter goes on.
        Id<SyntaxNode> statement = state.parents[call];
        // Has to come before the tests of the called function: even a parameter that is only read
        // does not help if the task outlives the statement that started it.
        if (statement && nodeKind(context, statement) == NodeKind::StartCallStmt) return false;
        const NodeInfo& info = context.nodeInfo[call];
        if (info.resolution == NodeResolution::BuiltinFunction &&
            (info.builtin == Builtin::Print || info.builtin == Builtin::ToText)) {
          return true;
        }
      }
      // Answers with the flag as it stands now. While flags are still being cleared this can turn
      // out too hopeful, which is why clearChangedParameters remembers who passed what to whom.
      const Id<Parameter>* parameter = state.parameterOfArgument.find(node);
      return parameter != nullptr && context.parameters[*parameter].isReadOnly;
    }
    default: return false;
  }
}

// Climbs until the enclosing function. If a start block or an "on" statement comes first, the use
// lies in a body of its own, and even a plain read there counts against the flag.
bool isInNestedBody(const FlagInferenceState& state, Id<SyntaxNode> node) {
  while ((node = state.parents[node])) {
    NodeKind kind = nodeKind(state.context, node);
    if (kind == NodeKind::FunctionDecl) return false;
    if (kind == NodeKind::StartBlockStmt || kind == NodeKind::OnStmt) return true;
  }
  return false;
}

/// Takes the flag from every parameter that some use needs as a reference, and from those that are
/// passed on to it.
void clearChangedParameters(FlagInferenceState& state) {
  CompilationContext& context = state.context;
  Map<Id<Parameter>, std::vector<Id<Parameter>>> sources;  // what is passed on to a parameter
  std::vector<Id<Parameter>> cleared;
  // The exchange lets a parameter into the list only when its flag goes from true to false. Each
  // one is therefore handled at most once, and the loop below ends even if functions pass
  // parameters around in a ring.
  auto clear = [&](Id<Parameter> parameter) {
    if (std::exchange(context.parameters[parameter].isReadOnly, false))
      cleared.push_back(parameter);
  };
  for (Id<Parameter> id : context.parameters.ids()) {
    const Parameter& parameter = context.parameters[id];
    if (!parameter.isReadOnly || context.functions[parameter.function].mayLackBody) continue;
    const std::vector<Id<SyntaxNode>>* uses = state.uses.find(parameter.local);
    if (uses == nullptr) continue;
    for (Id<SyntaxNode> use : *uses) {
      if (!isReadOnlyUse(state, use) || isInNestedBody(state, use)) {
        clear(id);
        // The remaining uses need no look, nor any entry in sources: the flag is gone already.
        break;
      }
      // The use only passed because the target still has its flag. Say f hands p to g as q, and g
      // keeps q: if f is looked at first, p seems fine, but the link from q to p lets the loop
      // below clear p once q is cleared.
      if (const Id<Parameter>* target = state.parameterOfArgument.find(use)) {
        sources[*target].push_back(id);
      }
    }
  }
  while (!cleared.empty()) {
    const std::vector<Id<Parameter>>* found = sources.find(cleared.back());
    cleared.pop_back();
    if (found == nullptr) continue;
    for (Id<Parameter> source : *found) clear(source);
  }
}

// Only "self" with a reference type is of interest. It may stand before a member access or under
// &; anywhere else it would be taken as a value, and that is reported.
void checkReceiver(FlagInferenceState& state, Id<SyntaxNode> node) {
  const CompilationContext& context = state.context;
  const NodeInfo& info = context.nodeInfo[node];
  if (info.resolution != NodeResolution::Receiver || !info.type ||
      typeKindOf(context, info.type) != TypeKind::Reference) {
    return;
  }
  const Declaration& declaration = context.declarations[context.types[info.type].declaration];
  if (!declaration.node) return;
  if (Id<SyntaxNode> parent = state.parents[node]) {
    const SyntaxNode& syntax = context.tree.nodes[parent];
    if (syntax.kind == NodeKind::MemberExpr && syntax.childA == node) return;
    if (syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand) return;
  }
  Id<Diagnostic> error =
      reportError(context.diagnostics, nodeLocation(context, node),
                  joinTexts(declaration.name, " is only used through references"));
  addNote(context.diagnostics, error, "write &self for a reference to this object");
}

void checkAddress(FlagInferenceState& state, Id<SyntaxNode> node) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> operand = nodeChildA(context, node);
  if (!operand) return;
  const NodeInfo& info = context.nodeInfo[operand];
  if (!info.type || !isValueRecordType(context, info.type)) return;
  // Tested before the kind of operand, so a local whose address is only read keeps its ordinary
  // storage, and fields and elements are allowed here too.
  if (isReadOnlyUse(state, node)) {
    return setNodeFact(context.nodeInfo[node], NodeFact::ReadOnlyAddress);
  }
  NodeKind kind = nodeKind(context, operand);
  if (kind == NodeKind::NameExpr && info.resolution == NodeResolution::Local) {
    // The variable lives on as long as somebody refers to it.
    Local& local = context.locals[info.local];
    local.storageType = referenceTypeOf(context, local.type);
    return;
  }
  // Addresses of other operands are passed over without an error.
  bool isField = kind == NodeKind::MemberExpr && info.resolution == NodeResolution::Field;
  if (!isField && kind != NodeKind::IndexExpr) return;
  Id<Diagnostic> error =
      reportError(context.diagnostics, nodeLocation(context, node),
                  "a reference to a field or element may only be read, not kept");
  addNote(context.diagnostics, error, "copy the value into a local and refer to that");
}

}  // namespace

void inferVariableFlags(CompilationContext& context) {
  FlagInferenceState state{context};
  findParents(state);
  mapArguments(state);
  collectFlagCandidates(state);
  clearChangedParameters(state);
  // Copied to the locals only after the clearing, since flags may still change until then.
  // Parameters that are not read only write false.
  for (const Parameter& parameter : context.parameters) {
    if (parameter.local) context.locals[parameter.local].isReadOnlyParameter = parameter.isReadOnly;
  }
  for (Id<SyntaxNode> node : context.tree.nodes.ids()) {
    const SyntaxNode& syntax = context.tree.nodes[node];
    if (syntax.kind == NodeKind::SelfExpr) checkReceiver(state, node);
    if (syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand) {
      checkAddress(state, node);
    }
  }
}

}  // namespace rung
