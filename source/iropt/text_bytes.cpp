/*
 * Turns lists made by `StringBytes` into the texts themselves where the function does nothing but
 * read them. For each such node `ByteList` first gathers all locals that may name the list and
 * checks their definitions and uses. `ByteWriter` changes nodes only when all of them pass, since
 * a name left as a list would meet others that hold a text. Removals are collected and applied by
 * `changeNodes` at the end of the function, so that the positions in `state` hold until then.
 */
#include "iropt/text_bytes.h"

#include <algorithm>

#include "ir/lowering_state.h"
#include "iropt/node_changes.h"
#include "iropt/text_search.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Looks at the locals that name one list of bytes, or several that take each other's place.
struct ByteList {
  const TextSearch& search;
  std::vector<Id<IrLocal>> names{};

  // Each name enters once, which ends the search in `findNames` even when locals are copied in a
  // circle.
  void meet(Id<IrLocal> name) {
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  /// The node that reads right behind the one that gives the address; none when more happens there.
  Id<IrNode> readBehind(Id<IrNode> addressed) const {
    // The address must have this one use, a load directly behind it. Then both nodes can become
    // one, with nothing in between that could change what is read.
    const ReferenceState& state = search.state;
    Id<IrLocal> address = search.node(addressed).destination;
    if (search.usesOf(address).size() != 1) return {};
    Id<IrNode> read = search.usesOf(address)[0];
    bool fits = search.node(read).kind == IrNodeKind::Load && search.isBefore(addressed, read) &&
                state.nodePosition[read] == state.nodePosition[addressed] + 1;
    return fits ? read : Id<IrNode>{};
  }
  bool onlyReads(Id<IrNode> use) {
    switch (search.node(use).kind) {
      case IrNodeKind::Copy:
      // The copy names the same bytes, so its own uses have to pass as well.
      case IrNodeKind::CopyRetain: meet(search.node(use).destination); return true;
      case IrNodeKind::Retain:
      case IrNodeKind::Release: return true;
      case IrNodeKind::Builtin: return search.isOperation(use, BuiltinOperation::ListLength);
      case IrNodeKind::ElementAddress: return bool(readBehind(use));
      case IrNodeKind::LocalAddress: {
        Id<IrNode> read = readBehind(use);
        // What is loaded from the variable is the list again and becomes one more name.
        if (read) meet(search.node(read).destination);
        return bool(read);
      }
      default: return false;
    }
  }
  // Goes the other way than `onlyReads`: the source of a copy becomes a name too, and has to hold
  // a text in the end.
  bool comesFromText(Id<IrNode> definition) {
    if (Id<IrLocal> source = copiedLocal(search.state, definition)) {
      meet(source);
      return true;
    }
    return search.isOperation(definition, BuiltinOperation::StringBytes) ||
           search.node(definition).kind == IrNodeKind::Default;
  }
  bool canBeText(Id<IrLocal> name) {
    const IrFunction& function = search.state.program.functions[search.state.currentFunction];
    // The type of a parameter is also relied on by the callers, so it cannot change here.
    return !isParameter(search.state, name) &&
           function.locals[size_t(name.index)].name != scratchLocalName &&
           std::ranges::all_of(search.definitionsOf(name),
                               [&](Id<IrNode> id) { return comesFromText(id); }) &&
           std::ranges::all_of(search.usesOf(name), [&](Id<IrNode> id) { return onlyReads(id); });
  }
  /// Finds all names of what the node makes. False when something else than reads happens to it.
  bool findNames(Id<IrNode> bytes) {
    names = {search.node(bytes).destination};
    // `names` grows during the loop, as `canBeText` meets further locals. That is why it goes by
    // index and asks for the size each time.
    for (size_t i = 0; i < names.size(); i++) {
      if (!canBeText(names[i])) return false;
    }
    return true;
  }
};

struct ByteWriter {
  TextSearch& search;
  Id<IrFunction> function{};
  NodeChanges changes{};

  IrNode& node(Id<IrNode> id) const { return search.state.program.nodes[id]; }
  /// The function holds the text in place of the list.
  void holdText(Id<IrNode> bytes) {
    // The operand stays: it was the text whose bytes were taken and is now the source of the copy.
    node(bytes).kind = IrNodeKind::CopyRetain;
    std::span<const Id<IrNode>> nodes =
        irBlockNodes(search.state.program, function, search.state.nodeBlock[bytes]);
    // Relies on another node following in the block.
    Id<IrNode> next = nodes[size_t(search.state.nodePosition[bytes]) + 1];
    if (node(next).kind != IrNodeKind::Release ||
        search.operand(next, 0) != search.operand(bytes, 0)) {
      return;
    }
    // Retaining the text and releasing it right behind cancel out, so the copy takes over the
    // reference that the release would have given up.
    node(bytes).kind = IrNodeKind::Copy;
    changes.removed.add(next);
  }
  void readText(const ByteList& list, Id<IrNode> use) {
    IrNode& reader = node(use);
    // A length needs no more than another operation, as its operand now holds the text.
    if (search.isOperation(use, BuiltinOperation::ListLength)) {
      reader.builtin = BuiltinOperation::StringSize;
    } else if (reader.kind == IrNodeKind::LocalAddress) {
      reader.kind = IrNodeKind::Copy;
      takeOverRead(list, use);
    } else if (reader.kind == IrNodeKind::ElementAddress) {
      // The operands, list and index, stay as they are; what was an address becomes the byte
      // itself.
      reader.kind = IrNodeKind::Builtin;
      reader.builtin = BuiltinOperation::StringByte;
      reader.type = builtinType(TypeKind::U8);
      takeOverRead(list, use);
    }
  }
  /// The node that gave an address gives what was read there.
  void takeOverRead(const ByteList& list, Id<IrNode> addressed) {
    // Looked up before the destination changes, because `readBehind` finds the load through the
    // address. `onlyReads` has made sure that there is one.
    Id<IrNode> read = list.readBehind(addressed);
    node(addressed).destination = node(read).destination;
    changes.removed.add(read);
  }
  void change(Id<IrNode> bytes) {
    // Nodes are met again after a change. If two branches give one local the bytes of `a` or of
    // `b`, the first call changes both definitions, and the second stops here.
    if (!search.isOperation(bytes, BuiltinOperation::StringBytes)) return;
    ByteList list{search};
    if (!list.findNames(bytes)) return;
    for (Id<IrLocal> name : list.names) {
      search.state.program.functions[function].locals[size_t(name.index)].type = stringType;
      for (Id<IrNode> id : search.definitionsOf(name)) {
        // Other definitions are copies between names or defaults and keep their kind.
        if (search.isOperation(id, BuiltinOperation::StringBytes)) holdText(id);
      }
      for (Id<IrNode> id : search.usesOf(name)) readText(list, id);
    }
  }
};

}  // namespace

void readBytesInPlace(ReferenceState& state) {
  IrProgram& program = state.program;
  TextSearch search{state};
  for (Id<IrFunction> function : program.functions.ids()) {
    if (!hasOperation(program, function, BuiltinOperation::StringBytes)) continue;
    openFunction(search, function);
    ByteWriter writer{search, function};
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) writer.change(id);
    }
    changeNodes(program, function, writer.changes);
  }
}

}  // namespace rung
