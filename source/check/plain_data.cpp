/*
 * Walks the fields of a record type to tell whether it is built from scalars, arrays and other
 * such records alone, and copies the findings on one syntax node to another. isPlainDataStruct
 * starts isPlainData with an empty path, which the recursion shares as its stack of open records.
 */
#include "check/plain_data.h"

#include <algorithm>

#include "check/declaration_checks.h"
#include "check/node_access.h"

namespace rung {
namespace {

/// `path` holds the records that the walk is in: one that is met again adds nothing new.
bool isPlainData(CheckerState& state, Id<Type> type, std::vector<Id<Declaration>>& path) {
  CompilationContext& context = state.context;
  if (!isValueRecordType(context, type)) return false;
  Id<Declaration> declaration = rowOf(state, type).declaration;
  // A record that is met inside itself ends the recursion here; true leaves the verdict to its
  // other fields.
  if (std::ranges::find(path, declaration) != path.end()) return true;
  checkDeclaration(state, declaration);
  path.push_back(declaration);
  bool isPlain = true;
  for (Id<Member> member : context.declarations[declaration].members) {
    Id<Type> field = context.members[member].type;
    // A field with the invalid type does not count against the record.
    if (isInvalid(state, field)) continue;
    if (hasKind(state, field, TypeKind::Array)) field = rowOf(state, field).first;
    isPlain = isPlain && (isScalarKind(context, field) || isPlainData(state, field, path));
  }
  path.pop_back();
  return isPlain;
}

}  // namespace

bool isPlainDataStruct(CheckerState& state, Id<Type> type) {
  std::vector<Id<Declaration>> path;
  return isPlainData(state, type, path);
}

// The target is the first of the two nodes, and its own type stays as it was.
void copyNodeFacts(CheckerState& state, Id<SyntaxNode> to, Id<SyntaxNode> from) {
  NodeInfo& target = factsOf(state, to);
  const NodeInfo& source = factsOf(state, from);
  target.resolution = source.resolution;
  target.otherType = source.otherType;
  target.declaration = source.declaration;
  target.local = source.local;
  target.member = source.member;
  target.function = source.function;
  target.constant = source.constant;
}

}  // namespace rung
