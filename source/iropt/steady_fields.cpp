/*
 * Replaces reads of record fields by a constant when the stores found for the field all put in the
 * same number. `replaceFields` goes through all functions and lets `noteNode` gather stores, reads
 * and other uses by field location, and rewrites the reads only after the last function, since any
 * of them may hold a store that differs. `replaceSteadyNumbers` alternates this with
 * `replaceSteadyArguments`, as a read that became a constant may be an argument, and a steady
 * parameter may be what a field gets.
 */
#include "iropt/ir_optimizer.h"
#include "iropt/steady_numbers.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// Bounds the work when each round still finds reads to replace.
constexpr int maximumRounds = 4;

/// What the program does with one field.
struct FieldUses {
  Id<IrNode> number{};  // the constant that it gets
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

/// Every record gets a value before anybody reads it.
void noteStore(const SteadySearch& search, FieldUses& field, Id<IrNode> store) {
  // Has to run while the lists of the storing function are open, because `numberIn` follows the
  // stored local there.
  Id<IrNode> number = numberIn(search.state, search.operand(store, 1));
  if (!field.number) field.number = number;
  // The first number is compared with itself and passes. An unknown value sets `changes` for good,
  // before any node is looked up for it.
  field.changes |= !number || !isSameNumber(search.node(number), search.node(field.number));
}

/// Foreign functions may fill the records that they are given.
void noteForeignCall(SteadySearch& search, Id<IrNode> call) {
  for (Id<IrLocal> operand : irOperands(search.state.program, call)) {
    Id<Type> type = currentLocalType(search.state, operand);
    for (; type; type = search.state.context.types[type].first) {
      // Marks the location for index -1 instead of single fields; `replaceFields` looks it up
      // beside each field.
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
  size_t place = size_t(node.destination.index);
  // With another definition the local may hold some other address, so its loads and stores tell
  // nothing certain about this field.
  field.changes |= search.state.localDefinitions[place].size() != 1;
  for (Id<IrNode> use : search.state.localUses[place]) {
    if (search.node(use).kind == IrNodeKind::Load) {
      // Operand 1 is the value. When the address itself is stored somewhere, others can write
      // through it, and the field counts as changing.
      field.reads.push_back(use);
    } else if (search.node(use).kind == IrNodeKind::Store &&
               search.operand(use, 1) != node.destination) {
      noteStore(search, field, use);
    } else {
      field.changes = true;
    }
  }
}

bool isRecordOfProgram(const CompilationContext& context, AbstractLocation field) {
  if (field < 0) return false;
  // The declaration stands above the low 16 bits: 0x30002 belongs to declaration 3.
  Id<Declaration> id{int32_t(field / 0x10000)};
  DeclarationKind kind = context.declarations[id].kind;
  return (kind == DeclarationKind::Record || kind == DeclarationKind::ReferenceRecord) &&
         context.declarations[id].node && !isLibraryDeclaration(context, id);
}

/// Puts the number in place of each field that gets no other. True when there are some.
bool replaceFields(AnalysisState& state) {
  IrProgram& program = state.program;
  SteadySearch search{state};
  for (Id<IrFunction> function : program.functions.ids()) {
    buildDefUseLists(state, function);
    for (Id<IrBlock> block : program.functions[function].blocks) {
      for (Id<IrNode> node : program.blocks[block].nodes) noteNode(search, node);
    }
  }
  bool found = false;
  for (const auto& [location, field] : search.fields) {
    const FieldUses* record = search.fields.find(location | wholeRecordField);
    // A field without any noted store has no number and is left alone.
    if (field.changes || !field.number || (record != nullptr && record->changes) ||
        !isRecordOfProgram(state.context, location)) {
      continue;
    }
    found |= !field.reads.empty();
    for (Id<IrNode> read : field.reads) {
      // The whole node is copied, as the constant may belong to another function. The read's own
      // destination stays, so its users need no change.
      IrNode constant = program.nodes[field.number];
      constant.destination = program.nodes[read].destination;
      constant.location = program.nodes[read].location;
      program.nodes[read] = constant;
    }
  }
  // Replaced reads are constants in the next round and are not found again, so the rounds stop
  // when no new ones turn up.
  return found;
}

}  // namespace

void replaceSteadyNumbers(CompilationContext& context, IrProgram& program) {
  if (!program.exportedFunctions.empty()) return;  // foreign code may bring records of its own
  AnalysisState state(program, context);
  // What is known of one may tell something about the other.
  for (int round = 0; round < maximumRounds; round++) {
    replaceSteadyArguments(state);
    if (!replaceFields(state)) break;
  }
}

}  // namespace rung
