/*
 * Provides the lookups that passes over the IR share through one AnalysisState: which nodes write
 * and read the locals of a function, where nodes stand, and which numbers stand for the memory
 * that a write may touch. buildDefUseLists must run for a function before findSoleDefinition,
 * isParameter or currentLocalType are asked about its locals, as they read what it leaves in the
 * state. The bit functions work on sets of numbered locations, which newZeroWordList makes in the
 * length that bitSetWords gives.
 */
#include "ir/analysis_state.h"

#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/type_parts.h"

namespace rung {

TypeKind analysisTypeKind(const AnalysisState& state, Id<Type> type) {
  return typeKindOf(state.context, type);
}

Id<Type> componentType(const AnalysisState& state, Id<Type> type) {
  return state.context.types[type].first;
}

Id<Type> currentLocalType(const AnalysisState& state, Id<IrLocal> local) {
  return irLocalType(state.program, state.currentFunction, local);
}

bool isParameter(const AnalysisState& state, Id<IrLocal> local) {
  return local.index < state.firstLocal;
}

// An address counts as the record it points to. For declaration 3, field 2 gives 3 * 65536 + 2 =
// 196610, and a negative field gives the whole record, 3 * 65536 + 65535 = 262143.
AbstractLocation fieldLocation(const AnalysisState& state, Id<Type> type, int32_t field) {
  if (analysisTypeKind(state, type) == TypeKind::Address) type = componentType(state, type);
  int64_t declaration = state.context.types[type].declaration.index;
  return declaration * 0x10000 + (field < 0 ? wholeRecordField : field);
}

// Arrays are numbered by their type and not by a declaration: type 5 gives -0x40000006. The
// element locations of types below index 0x40000000 end just above this range.
AbstractLocation wholeValueLocation(const AnalysisState& state, Id<Type> type) {
  if (analysisTypeKind(state, type) == TypeKind::Array) return -0x4000'0001 - int64_t(type.index);
  return int64_t(state.context.types[type].declaration.index) * 0x10000 + wholeRecordField;
}

// Walks from the type outwards through `holders`: if an array holds record B and B holds record A,
// replacing the array also changes an A, so the answer for A names all three. The set `met` makes
// a type that is reached in two ways count once.
std::vector<AbstractLocation> replacementLocations(const AnalysisState& state, Id<Type> type) {
  std::vector<AbstractLocation> locations;
  Set<Id<Type>> met;
  std::vector<Id<Type>> pending{type};
  while (!pending.empty()) {
    Id<Type> next = pending.back();
    pending.pop_back();
    if (!met.add(next)) continue;
    locations.push_back(wholeValueLocation(state, next));
    if (const std::vector<Id<Type>>* holders = state.holders.find(next)) {
      pending.insert(pending.end(), holders->begin(), holders->end());
    }
  }
  return locations;
}

namespace {

/// Makes all lists empty, and keeps their memory.
void resizeLists(std::vector<std::vector<Id<IrNode>>>& lists, size_t size,
                 std::vector<std::vector<Id<IrNode>>>& spare) {
  for (; lists.size() > size; lists.pop_back()) spare.push_back(std::move(lists.back()));
  for (; lists.size() < size && !spare.empty(); spare.pop_back()) {
    lists.push_back(std::move(spare.back()));
  }
  lists.resize(size);
  // Lists taken from `spare` still hold nodes of an earlier function, so clearing comes last.
  for (std::vector<Id<IrNode>>& list : lists) list.clear();
}

/// Whether values of the type, which holds no objects, are compared by functions of the program.
bool hasOwnComparison(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  if (row.kind == TypeKind::Struct && findMethodByName(context, row.declaration, equalsName)) {
    return true;
  }
  return anyPart(context, type, [&](Id<Type> part) { return hasOwnComparison(context, part); });
}

}  // namespace

void buildDefUseLists(AnalysisState& state, Id<IrFunction> id) {
  const IrFunction& function = state.program.functions[id];
  state.currentFunction = id;
  state.firstLocal = function.parameterCount;
  for (auto* lists : {&state.localDefinitions, &state.localUses}) {
    resizeLists(*lists, function.locals.size(), state.spareLists);
  }
  for (Id<IrBlock> block : function.blocks) {
    for (Id<IrNode> node : state.program.blocks[block].nodes) {
      if (Id<IrLocal> target = state.program.nodes[node].destination) {
        state.localDefinitions[size_t(target.index)].push_back(node);
      }
      for (Id<IrLocal> operand : irOperands(state.program, node)) {
        if (operand) state.localUses[size_t(operand.index)].push_back(node);
      }
    }
  }
}

// The answer is also none when no node gives a value. What a parameter gets from the caller is not
// a node of the function, so it does not count here.
Id<IrNode> findSoleDefinition(const AnalysisState& state, Id<IrLocal> local) {
  Id<IrNode> found{};
  for (Id<IrNode> node : state.localDefinitions.at(size_t(local.index))) {
    if (state.program.nodes[node].kind == IrNodeKind::Default) continue;
    // Nodes made after the last placeNodes may have no row yet; they count as not deleted.
    if (node.index < state.nodeDeleted.size() && state.nodeDeleted[node]) continue;
    if (found) return {};
    found = node;
  }
  return found;
}

void placeNodes(AnalysisState& state, Id<IrFunction> function) {
  int32_t count = state.program.nodes.size();
  // New rows begin with -1, which stands for a node that has not been placed.
  state.nodeBlock.growTo(count, -1);
  state.nodePosition.growTo(count, -1);
  state.nodeDeleted.growTo(count, false);
  int32_t block = 0;
  for (Id<IrBlock> id : state.program.functions[function].blocks) {
    int32_t position = 0;
    for (Id<IrNode> node : state.program.blocks[id].nodes) {
      state.nodeBlock[node] = block;
      state.nodePosition[node] = position++;
    }
    block++;
  }
}

LocationBits newZeroWordList(const AnalysisState& state) {
  return LocationBits(size_t(state.bitSetWords));
}

bool testBit(const LocationBits& bits, int32_t number) {
  // Number 70 is bit 6 of word 1, as 70 = 64 + 6. A number beyond the last word makes `at` throw.
  return (bits.at(size_t(number) / 64) >> (number % 64) & 1) != 0;
}

void setBit(LocationBits& bits, int32_t number) {
  bits.at(size_t(number) / 64) |= uint64_t(1) << (number % 64);
}

void clearBit(LocationBits& bits, int32_t number) {
  bits.at(size_t(number) / 64) &= ~(uint64_t(1) << (number % 64));
}

void mergeEffects(FunctionEffects& to, const FunctionEffects& from) {
  // `to` must have at least as many words as `from`; a shorter or empty `from` leaves the
  // remaining words of `to` as they are.
  for (size_t i = 0; i < from.locations.size(); i++) to.locations[i] |= from.locations[i];
  to.isOpaque |= from.isOpaque;
  to.runsTasks |= from.runsTasks;
  to.leavesProgram |= from.leavesProgram;
}

bool isStructOrArrayType(const AnalysisState& state, Id<Type> type) {
  TypeKind kind = analysisTypeKind(state, type);
  return kind == TypeKind::Struct || kind == TypeKind::Array;
}

bool containsStructType(const CompilationContext& context, Id<Type> type) {
  return bool(findInside(
      context, type, [&](Id<Type> part) { return context.types[part].kind == TypeKind::Struct; }));
}

bool hasOwnKeyComparison(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  return row.kind == TypeKind::Map && hasOwnComparison(context, row.first);
}

bool mayRunRecordFunctions(const CompilationContext& context, BuiltinOperation operation,
                           Id<Type> type) {
  if (!operationFacts(operation).runsRecordFunctions) return false;
  // An object that stands alone gets its text by a call of its own.
  return containsStructType(context, type) || bool(findInside(context, type, [&](Id<Type> part) {
           return part != type && context.types[part].kind == TypeKind::Reference;
         }));
}

}  // namespace rung
