/*
 * Moves lists in fields of reference records into the objects themselves when nothing in the
 * program could tell the difference. scanNode goes through the nodes of one function after the
 * other and gathers the stores, reads and releases of a field in its ListField, which is shared by
 * all functions. One use that does not work on the list where it stands rules the field out for
 * good. rewriteFieldUpdates decides only after the whole program has been scanned, since it has to
 * compare the stores with the allocations of the record.
 */
#include <algorithm>
#include <optional>

#include "ir/analysis_state.h"
#include "iropt/ir_optimizer.h"
#include "model/declaration_queries.h"

namespace rung {
namespace {

// Ends the search of holdsOnlyField(), which two locals that are copied into each other would
// otherwise keep going.
constexpr int maximumCopies = 8;

/// What the program does with one list field.
struct ListField {
  struct FirstStore {
    Id<IrNode> store{};
    Id<IrLocal> object{};
  };

  bool isOwnList = true;  // nobody can tell that the list is part of the object
  std::vector<FirstStore> stores{};
  // Field and Load nodes that give the list; the program is told later that these find it inside
  // the object.
  std::vector<Id<IrNode>> reads{};
  // Met in destroy functions only, as scanNode() allows no release elsewhere.
  std::vector<Id<IrNode>> releases{};
  std::vector<Id<IrNode>> lists{};  // nodes that make the lists that are stored
};

struct FieldSearch {
  AnalysisState& state;
  Map<AbstractLocation, ListField> fields{};
  // Counts the nodes that allocate a record, not how often they run.
  Map<Id<Declaration>, int> allocations{};
  // A pair can be added once, so a second store into the same new object is not taken for a first
  // one.
  Set<std::pair<Id<IrNode>, AbstractLocation>> filledObjects{};  // with the field's list

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  Id<IrLocal> source(Id<IrNode> id) const { return irOperand(state.program, id, 0); }
  /// The only node that writes the local.
  Id<IrNode> definition(Id<IrLocal> local) const {
    const std::vector<Id<IrNode>>& nodes = state.localDefinitions[size_t(local.index)];
    return nodes.size() == 1 ? nodes[0] : Id<IrNode>{};
  }
};

/// The field when it is a list of a reference record of the program.
std::optional<AbstractLocation> listField(const FieldSearch& search, Id<IrLocal> object,
                                          int32_t field) {
  const CompilationContext& context = search.state.context;
  Id<Type> type = currentLocalType(search.state, object);
  if (field < 0 || typeKindOf(context, type) != TypeKind::Reference) return {};
  Id<Declaration> id = context.types[type].declaration;
  const Declaration& declaration = context.declarations[id];
  if (declaration.kind != DeclarationKind::ReferenceRecord || isLibraryDeclaration(context, id) ||
      size_t(field) >= declaration.members.size() ||
      typeKindOf(context, context.members[declaration.members[size_t(field)]].type) !=
          TypeKind::List) {
    return {};
  }
  // The parts are taken out again further below: divided by 0x10000 the location gives the record,
  // and the remainder is the field. 0x30002 is field 2 of record 3.
  return fieldLocation(search.state, type, field);
}

// A field is read either by one Field node or by a Load through a FieldAddress. The address needs
// a single definition, or it could belong to another field.
bool readsField(const FieldSearch& search, Id<IrNode> id, AbstractLocation location) {
  const IrNode& node = search.node(id);
  if (node.kind == IrNodeKind::Field) {
    return listField(search, search.source(id), node.target) == location;
  }
  Id<IrNode> address =
      node.kind == IrNodeKind::Load ? search.definition(search.source(id)) : Id<IrNode>{};
  return address && search.node(address).kind == IrNodeKind::FieldAddress &&
         listField(search, search.source(address), search.node(address).target) == location;
}

/// The local never holds anything but this field of some object.
bool holdsOnlyField(const FieldSearch& search, Id<IrLocal> local, AbstractLocation location,
                    int copies = 0) {
  // Each definition has to pass. For a copy the question goes on to its source, and after the
  // ninth copy in a row the answer is false.
  const std::vector<Id<IrNode>>& nodes = search.state.localDefinitions[size_t(local.index)];
  return copies <= maximumCopies && std::all_of(nodes.begin(), nodes.end(), [&](Id<IrNode> id) {
           IrNodeKind kind = search.node(id).kind;
           return kind == IrNodeKind::Default || readsField(search, id, location) ||
                  (kind == IrNodeKind::Copy &&
                   holdsOnlyField(search, search.source(id), location, copies + 1));
         });
}

bool isListOperation(BuiltinOperation operation) { return operationFacts(operation).worksOnList; }

/// All uses of the field's value work on the list where it stands.
bool isUsedInPlace(FieldSearch& search, ListField& field, AbstractLocation location,
                   Id<IrLocal> first, bool mayRelease) {
  // Follows the value through its copies, where `met` ends circles. A local that holds another
  // list at times is refused, since the same node would then have to work on lists of both kinds.
  std::vector<Id<IrLocal>> pending{first};
  Set<Id<IrLocal>> met;
  while (!pending.empty()) {
    Id<IrLocal> local = pending.back();
    pending.pop_back();
    if (!met.add(local)) continue;
    if (!holdsOnlyField(search, local, location)) return false;
    for (Id<IrNode> use : search.state.localUses[size_t(local.index)]) {
      const IrNode& node = search.node(use);
      std::span<const Id<IrLocal>> operands = irOperands(search.state.program, use);
      // As a later operand the list would be stored or handed on as a value, which a list inside
      // an object cannot be.
      bool isFirstOnly = operands[0] == local &&
                         std::find(operands.begin() + 1, operands.end(), local) == operands.end();
      if (node.kind == IrNodeKind::Copy) {
        pending.push_back(node.destination);
      } else if (node.kind == IrNodeKind::Release) {
        // The release itself is turned into the operation that drops the inline list, so it has to
        // be in a destroy function and act directly on what a Field node gave.
        Id<IrNode> read = search.definition(local);
        if (!mayRelease || !read || search.node(read).kind != IrNodeKind::Field) return false;
        field.releases.push_back(use);
      } else if (!isFirstOnly ||
                 (node.kind != IrNodeKind::ElementAddress &&
                  (node.kind != IrNodeKind::Builtin || !isListOperation(node.builtin)))) {
        return false;
      }
    }
  }
  return true;
}

/// A new object gets a new list that nobody else has seen.
bool isFirstStore(FieldSearch& search, ListField& field, AbstractLocation location,
                  Id<IrNode> store, Id<IrLocal> object) {
  Id<IrNode> allocation = search.definition(object);
  Id<IrLocal> value = irOperand(search.state.program, store, 1);
  Id<IrNode> list = search.definition(value);
  // The store has to be the only use of the list, as the node that makes the list is removed. The
  // object is entered last, so a store refused for another reason does not mark it as filled.
  if (!allocation || search.node(allocation).kind != IrNodeKind::Allocate || !list ||
      search.node(list).kind != IrNodeKind::Builtin ||
      search.node(list).builtin != BuiltinOperation::ListNew ||
      search.state.localUses[size_t(value.index)].size() != 1 ||
      !search.filledObjects.add({allocation, location})) {
    return false;
  }
  field.stores.push_back({store, object});
  field.lists.push_back(list);
  return true;
}

// The lists of uses and definitions have to be those of the function in which the node stands.
void scanNode(FieldSearch& search, Id<IrNode> id, bool isDestroy) {
  const IrNode& node = search.node(id);
  if (node.kind == IrNodeKind::Allocate) {
    search.allocations[search.state.context.types[node.type].declaration]++;
  }
  if (node.kind != IrNodeKind::FieldAddress && node.kind != IrNodeKind::Field) return;
  Id<IrLocal> object = search.source(id);
  std::optional<AbstractLocation> location = listField(search, object, node.target);
  if (!location) return;
  ListField& field = search.fields[*location];
  auto read = [&](Id<IrNode> reader, bool mayRelease) {
    field.reads.push_back(reader);
    return isUsedInPlace(search, field, *location, search.node(reader).destination, mayRelease);
  };
  if (node.kind == IrNodeKind::Field) {
    field.isOwnList = read(id, isDestroy) && field.isOwnList;
    return;
  }
  const std::vector<Id<IrNode>>& uses = search.state.localUses[size_t(node.destination.index)];
  // Through the address the list may be loaded, or stored for the first time. Everything else,
  // such as storing another list later, rules the field out.
  field.isOwnList = field.isOwnList && search.definition(node.destination) &&
                    std::all_of(uses.begin(), uses.end(), [&](Id<IrNode> use) {
                      if (search.node(use).kind == IrNodeKind::Load) return read(use, false);
                      return search.node(use).kind == IrNodeKind::Store &&
                             search.source(use) == node.destination &&
                             isFirstStore(search, field, *location, use, object);
                    });
}

// The store into the new object becomes the operation that sets up the list inside it, with the
// object as its only operand.
void moveIntoObjects(IrProgram& program, AbstractLocation location, const ListField& field,
                     Set<Id<IrNode>>& removed) {
  for (const ListField::FirstStore& first : field.stores) {
    IrNode& node = program.nodes[first.store];
    node.kind = IrNodeKind::Builtin;
    node.builtin = BuiltinOperation::ListInitInline;
    node.target = int32_t(location % 0x10000);
    setIrOperands(program, first.store, {&first.object, 1});
  }
  for (Id<IrNode> release : field.releases) {
    // The operand stays, so the operation gets what the Field node gave.
    program.nodes[release].kind = IrNodeKind::Builtin;
    program.nodes[release].builtin = BuiltinOperation::ListDropInline;
  }
  for (Id<IrNode> list : field.lists) removed.add(list);
  for (Id<IrNode> read : field.reads) program.inlineListLoads.add(read, location);
  program.inlineListFields[location] = true;
}

}  // namespace

void rewriteFieldUpdates(CompilationContext& context, IrProgram& program) {
  AnalysisState state(program, context);
  FieldSearch search{state};
  for (Id<IrFunction> function : program.functions.ids()) {
    // These lists are built anew for each function, while `search` keeps what it has gathered.
    buildDefUseLists(state, function);
    bool isDestroy = program.functions[function].kind == IrFunctionKind::Destroy;
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> node : program.blocks[block].nodes) scanNode(search, node, isDestroy);
    }
  }
  Set<Id<IrNode>> removed;
  for (const auto& [location, field] : search.fields) {
    // With three allocations and two first stores, one object would be left without a list, so the
    // field stays as it is. Each store belongs to an allocation of its own, so equal numbers mean
    // that none is left out.
    Id<Declaration> record{int32_t(location / 0x10000)};
    // Every object has to get its list when it is made.
    if (field.isOwnList && !field.stores.empty() &&
        int(field.stores.size()) == search.allocations.valueOr(record, 0)) {
      moveIntoObjects(program, location, field, removed);
    }
  }
  // A field that was moved has at least one list in here, so an empty set means that nothing has
  // changed.
  if (removed.empty()) return;
  for (IrBlock& block : program.blocks) {
    std::erase_if(block.nodes, [&](Id<IrNode> node) { return removed.contains(node); });
  }
}

}  // namespace rung
