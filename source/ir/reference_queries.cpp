/*
 * Answers questions about types, locals and memory locations from the tables in AnalysisState, and
 * keeps the position tables in step when a node is inserted. The questions about locals follow
 * definitions or uses from node to node, and the answer is no when a chain gets too long or a node
 * kind is not listed. Inserting a node and listing the fields of a struct change the state; the
 * other functions just read.
 */
#include "ir/reference_queries.h"

#include <algorithm>

#include "model/type_queries.h"

namespace rung {
namespace {

// This also ends cycles of copies between locals. A walk that starts at depth 0 gives up with
// false at depth 9.
constexpr int maximumDepth = 8;

}  // namespace

// A null type passes, and so do weak and address types, whatever they point to.
bool isStructFreeType(const CompilationContext& context, Id<Type> type) {
  if (!type) return true;
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Nothing:
    case TypeKind::Bool:
    case TypeKind::Char:
    case TypeKind::String:
    case TypeKind::Handle:
    case TypeKind::Null:
    case TypeKind::Address:
    case TypeKind::Weak: return true;
    case TypeKind::Nullable: return isStructFreeType(context, row.first);
    default: return isNumericType(context, type);
  }
}

// A location without a number has no bit and counts as absent unless allLocations is set.
bool testLocationBit(const AnalysisState& state, AbstractLocation location) {
  if (state.allLocations) return true;
  const int32_t* number = state.locationIndex.find(location);
  return number != nullptr && testBit(state.currentLocations, *number);
}

// The index may run from 0 to the size of the block. The tables grow first because the new node
// may lie beyond their end. Then the whole block is numbered again: x inserted at 1 into a, b, c
// gives a 0, x 1, b 2, c 3, so positions read earlier may be out of date.
void insertNodeInBlock(AnalysisState& state, int32_t block, int32_t index, Id<IrNode> node) {
  std::vector<Id<IrNode>>& nodes = irBlockNodes(state.program, state.currentFunction, block);
  nodes.insert(nodes.begin() + index, node);
  int32_t count = state.program.nodes.size();
  state.nodeBlock.growTo(count, -1);
  state.nodePosition.growTo(count, -1);
  for (size_t i = 0; i < nodes.size(); i++) {
    state.nodeBlock[nodes[i]] = block;
    state.nodePosition[nodes[i]] = int32_t(i);
  }
}

// One live definition of another kind, or one whose retain was elided, makes the answer false. So
// does having no live definition at all.
bool isFreshReferenceLocal(const AnalysisState& state, Id<IrLocal> local, int depth) {
  if (depth > maximumDepth || state.isExcludedLocal.at(size_t(local.index))) return false;
  bool isFresh = false;
  for (Id<IrNode> definition : state.localDefinitions.at(size_t(local.index))) {
    if (state.nodeDeleted[definition]) continue;
    if (state.nodeRetainElided[definition]) return false;
    switch (state.program.nodes[definition].kind) {
      case IrNodeKind::Constant:
      case IrNodeKind::CopyRetain:
      case IrNodeKind::Default:
      case IrNodeKind::Allocate:
      case IrNodeKind::Call:
      case IrNodeKind::CallSlot:
      case IrNodeKind::CallForeign:
      case IrNodeKind::Builtin:
      case IrNodeKind::ToInterface:
      case IrNodeKind::Cast:
      case IrNodeKind::Wrap: break;
      case IrNodeKind::Copy:
        if (isFreshReferenceLocal(state, irOperand(state.program, definition, 0), depth + 1)) break;
        return false;
      default: return false;
    }
    isFresh = true;
  }
  return isFresh;
}

bool isReadOnlyUseLocal(const AnalysisState& state, Id<IrLocal> local, int depth) {
  if (depth > maximumDepth || !local) return false;
  for (Id<IrNode> use : state.localUses.at(size_t(local.index))) {
    const IrNode& node = state.program.nodes[use];
    std::span<const Id<IrLocal>> operands = irOperands(state.program, use);
    switch (node.kind) {
      case IrNodeKind::Load: break;
      case IrNodeKind::FieldAddress:
      case IrNodeKind::ElementAddress:
        // The local has to be the first operand, and the derived address must pass the same test.
        if (operands[0] == local && isReadOnlyUseLocal(state, node.destination, depth + 1)) break;
        return false;
      case IrNodeKind::Call:
        // The local may be the first operand of a declared function; if it also stands among the
        // later operands, the answer is false.
        if (state.declaredFunction[{node.target}] &&
            std::find(operands.begin() + 1, operands.end(), local) == operands.end()) {
          break;
        }
        return false;
      default: return false;
    }
  }
  return true;
}

const std::vector<AbstractLocation>& structFieldLocations(AnalysisState& state, Id<Type> type) {
  if (const std::vector<AbstractLocation>* known = state.structLocationMemo.find(type)) {
    return *known;
  }
  // The entry stands before the fields are visited: a record that reaches itself ends there.
  state.structLocationMemo.add(type, {});
  std::vector<AbstractLocation> locations;
  Id<Declaration> declaration = state.context.types[type].declaration;
  for (Id<Member> id : state.context.declarations[declaration].members) {
    const Member& member = state.context.members[id];
    if (!member.type || !isRefCountedType(state.context, member.type)) continue;
    locations.push_back(fieldLocation(state, type, member.position));
    Id<Type> part = member.type;
    // An array member gives its field and its element location, then its component is looked at.
    // An array of structs with one counted field of a simple type gives three locations: field,
    // element and the field inside the struct.
    if (analysisTypeKind(state, part) == TypeKind::Array) {
      locations.push_back(elementLocation(part));
      part = componentType(state, part);
    }
    if (analysisTypeKind(state, part) != TypeKind::Struct) continue;
    const std::vector<AbstractLocation>& inner = structFieldLocations(state, part);
    locations.insert(locations.end(), inner.begin(), inner.end());
  }
  return state.structLocationMemo[type] = std::move(locations);
}

}  // namespace rung
