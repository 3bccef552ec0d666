#include "iropt/appended_slices.h"

#include <algorithm>

#include "iropt/node_changes.h"
#include "iropt/retain_elision.h"
#include "iropt/text_search.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t maximumDistance = 200;  // from the part of a text to where it is appended
constexpr size_t maximumUses = 100;      // of a constant

/// Whether nothing ends with the node, and nothing changes but texts that it appends to.
bool onlyAppends(const TextSearch& search, Id<IrNode> id) {
  const IrNode& node = search.node(id);
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Copy:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field:
    case IrNodeKind::Convert: return true;
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare: return isNodeReleaseFree(search.state, id);
    case IrNodeKind::Builtin:
      return search.isAppend(id) || search.isOperation(id, BuiltinOperation::StringSlice) ||
             search.isOperation(id, BuiltinOperation::StringFromChar) ||
             search.isOperation(id, BuiltinOperation::StringLength) ||
             (search.isOperation(id, BuiltinOperation::ToText) &&
              isIntegerType(search.state.context,
                            currentLocalType(search.state, search.operand(id, 0))));
    default: return false;
  }
}

/// The constant that the local always is; texts may grow where their variables have an address.
const IrNode* findConstant(const TextSearch& search, Id<IrLocal> value) {
  auto isAddress = [&](Id<IrNode> use) {
    return search.node(use).kind == IrNodeKind::LocalAddress;
  };
  for (;;) {
    Id<IrNode> definition = search.definitionOf(value);
    if (!definition) return nullptr;
    const IrNode& node = search.node(definition);
    bool fits = node.kind == IrNodeKind::Constant || node.kind == IrNodeKind::Copy;
    if (!fits || search.usesOf(value).size() > maximumUses ||
        std::ranges::any_of(search.usesOf(value), isAddress)) {
      return nullptr;
    }
    if (node.kind == IrNodeKind::Constant) return &node;
    value = search.operand(definition, 0);
  }
}

/// Whether the part ends behind its first character: `slice(i, i + 1)`.
bool isOneCharacter(const TextSearch& search, Id<IrNode> slice) {
  Id<IrNode> end = search.definitionOf(search.operand(slice, 2));
  if (!end || search.node(end).kind != IrNodeKind::Binary ||
      search.node(end).operation != IrOperator::Add || !search.isBefore(end, slice)) {
    return false;
  }
  Id<IrLocal> start = search.operand(slice, 1);
  const IrNode* step = findConstant(search, search.operand(end, 1));
  return step != nullptr && step->integer == 1 && search.operand(end, 0) == start &&
         isKnownBefore(search, start, end, slice);
}

/// What stands between the part of a text and the node that appends it.
struct Between {
  bool fits = false;
  bool appends = false;  // perhaps to the text that the part is taken from
};

Between lookBetween(const TextSearch& search, Id<IrNode> slice, Id<IrNode> append) {
  std::span<const Id<IrNode>> nodes = irBlockNodes(
      search.state.program, search.state.currentFunction, search.state.nodeBlock[slice]);
  size_t first = size_t(search.state.nodePosition[slice]) + 1;
  nodes = nodes.subspan(first, size_t(search.state.nodePosition[append]) - first);
  if (nodes.size() > maximumDistance) return {};
  std::span<const Id<IrLocal>> operands = irOperands(search.state.program, slice);
  Between between{.fits = std::ranges::all_of(nodes, [&](Id<IrNode> id) {
                    Id<IrLocal> result = search.node(id).destination;
                    return onlyAppends(search, id) &&
                           (!result || std::ranges::count(operands, result) == 0);
                  })};
  between.appends = std::ranges::any_of(nodes, [&](Id<IrNode> id) { return search.isAppend(id); });
  return between;
}

struct SliceWriter {
  TextSearch& search;
  Id<IrFunction> function{};
  NodeChanges changes{};

  Id<IrLocal> add(Id<IrNode> before, IrNode node, const std::vector<Id<IrLocal>>& operands) {
    IrProgram& program = search.state.program;
    if (node.type) node.destination = addIrLocal(program, function, node.type, {});
    insertNode(program, changes, before, node, operands);
    return node.destination;
  }
  /// The end of the part, inside the text as it is before anything is appended to it.
  Id<IrLocal> endInside(Id<IrNode> slice) {
    Id<IrLocal> length = add(
        slice,
        {.kind = IrNodeKind::Builtin, .builtin = BuiltinOperation::StringLength, .type = intType},
        {search.operand(slice, 0)});
    return add(slice,
               {.kind = IrNodeKind::Builtin,
                .builtin = BuiltinOperation::Math,
                .target = int32_t(Builtin::Min),
                .type = intType},
               {search.operand(slice, 2), length});
  }
  void appendSlice(Id<IrNode> append) {
    if (!search.isOperation(append, BuiltinOperation::StringAppend)) return;
    Id<IrLocal> part = search.operand(append, 1);
    Id<IrNode> slice = search.definitionOf(part);
    if (!slice || !search.isOperation(slice, BuiltinOperation::StringSlice) ||
        !search.isBefore(slice, append)) {
      return;
    }
    Id<IrNode> release = findOnlyRelease(search, part, append);
    if (!release) return;
    Between between = lookBetween(search, slice, append);
    if (!between.fits) return;
    bool mayGrow = between.appends && findConstant(search, search.operand(slice, 0)) == nullptr;
    Id<IrLocal> end = mayGrow ? endInside(slice) : search.operand(slice, 2);
    add(append,
        {.kind = IrNodeKind::Builtin,
         .builtin = BuiltinOperation::StringAppendPart,
         .integer = !mayGrow && isOneCharacter(search, slice)},
        {search.operand(append, 0), search.operand(slice, 0), search.operand(slice, 1), end});
    for (Id<IrNode> id : {slice, append, release}) changes.removed.add(id);
  }
};

}  // namespace

void appendSlices(ReferenceState& state) {
  IrProgram& program = state.program;
  TextSearch search{state};
  for (Id<IrFunction> function : program.functions.ids()) {
    if (!hasOperation(program, function, BuiltinOperation::StringSlice)) continue;
    openFunction(search, function);
    SliceWriter writer{search, function};
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> id : std::vector(program.blocks[block].nodes)) writer.appendSlice(id);
    }
    changeNodes(program, function, writer.changes);
  }
}

}  // namespace rung
