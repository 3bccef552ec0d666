#include <bit>

#include "ir/analysis_state.h"
#include "iropt/ir_optimizer.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr int maximumCopies = 4;

/// What the program does with one field.
struct FieldUses {
  Id<IrNode> initial{};  // the constant that new records begin with
  bool changes = false;
  std::vector<Id<IrNode>> reads{};
};

struct SteadySearch {
  AnalysisState& state;
  Map<AbstractLocation, FieldUses> fields{};

  const IrNode& node(Id<IrNode> id) const { return state.program.nodes[id]; }
  Id<IrLocal> operand(Id<IrNode> id, int64_t index) const {
    return irOperand(state.program, id, index);
  }
};

/// The number that a local always holds; none for all others.
Id<IrNode> numberIn(const SteadySearch& search, Id<IrLocal> local) {
  for (int copies = 0; copies < maximumCopies; copies++) {
    const std::vector<Id<IrNode>>& nodes = search.state.localDefinitions[size_t(local.index)];
    if (nodes.size() != 1) return {};
    const IrNode& node = search.node(nodes[0]);
    if (node.kind == IrNodeKind::Constant && !node.isZero && !node.string) return nodes[0];
    if (node.kind != IrNodeKind::Copy) return {};
    local = search.operand(nodes[0], 0);
  }
  return {};
}

bool isSameNumber(const IrNode& a, const IrNode& b) {
  return a.type == b.type && a.integer == b.integer &&
         std::bit_cast<int64_t>(a.real) == std::bit_cast<int64_t>(b.real);
}

/// Every record gets the value before anybody sees it.
void noteInitialStore(const SteadySearch& search, FieldUses& field, Id<IrNode> store) {
  Id<IrNode> number = numberIn(search, search.operand(store, 1));
  if (!field.initial) field.initial = number;
  field.changes |= !number || !isSameNumber(search.node(number), search.node(field.initial));
}

/// Foreign functions may fill the records that they are given.
void noteForeignCall(SteadySearch& search, Id<IrNode> call) {
  for (Id<IrLocal> operand : irOperands(search.state.program, call)) {
    Id<Type> type = currentLocalType(search.state, operand);
    for (; type; type = search.state.context.types[type].first) {
      search.fields[fieldLocation(search.state, type, -1)].changes = true;
    }
  }
}

void noteNode(SteadySearch& search, Id<IrNode> id) {
  const IrNode& node = search.node(id);
  if (node.kind == IrNodeKind::CallForeign) return noteForeignCall(search, id);
  bool isRead = node.kind == IrNodeKind::Field;
  if ((!isRead && node.kind != IrNodeKind::FieldAddress) || node.target < 0) return;
  Id<Type> type = currentLocalType(search.state, search.operand(id, 0));
  FieldUses& field = search.fields[fieldLocation(search.state, type, node.target)];
  if (isRead) return field.reads.push_back(id);
  const IrProgram& program = search.state.program;
  size_t place = size_t(node.destination.index);
  field.changes |= search.state.localDefinitions[place].size() != 1;
  for (Id<IrNode> use : search.state.localUses[place]) {
    if (search.node(use).kind == IrNodeKind::Load) {
      field.reads.push_back(use);
    } else if (search.node(use).kind == IrNodeKind::Store && program.initialStores.contains(use) &&
               search.operand(use, 1) != node.destination) {
      noteInitialStore(search, field, use);
    } else {
      field.changes = true;
    }
  }
}

bool isRecordOfProgram(const CompilationContext& context, AbstractLocation field) {
  if (field < 0) return false;
  Id<Declaration> id{int32_t(field / 0x10000)};
  DeclarationKind kind = context.declarations[id].kind;
  return (kind == DeclarationKind::Record || kind == DeclarationKind::ReferenceRecord) &&
         context.declarations[id].node && !isLibraryDeclaration(context, id);
}

}  // namespace

void replaceSteadyFields(CompilationContext& context, IrProgram& program) {
  if (!program.exportedFunctions.empty()) return;  // foreign code may bring records of its own
  AnalysisState state(program, context);
  SteadySearch search{state};
  for (Id<IrFunction> function : program.functions.ids()) {
    buildDefUseLists(state, function);
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> node : program.blocks[block].nodes) noteNode(search, node);
    }
  }
  for (const auto& [location, field] : search.fields) {
    const FieldUses* record = search.fields.find(location | wholeRecordField);
    if (field.changes || !field.initial || (record != nullptr && record->changes) ||
        !isRecordOfProgram(context, location)) {
      continue;
    }
    for (Id<IrNode> read : field.reads) {
      IrNode constant = program.nodes[field.initial];
      constant.destination = program.nodes[read].destination;
      constant.location = program.nodes[read].location;
      program.nodes[read] = constant;
    }
  }
}

}  // namespace rung
