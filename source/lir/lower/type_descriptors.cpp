/*
 * Builds the constant record by which the library handles values of one type: its size, its key
 * and row kinds, where its counted objects lie, and the addresses of the helper functions for it.
 * A request first looks in `state.typeDescriptors`; only a type not found there gets a new global,
 * which is entered in the map and then filled. Filling writes the plain fields as bytes and leaves
 * function addresses to relocations. The helpers come from the equality, hash, order, text,
 * counting and stream code, and making them may ask for further descriptors, so control can come
 * back here in the middle of a fill.
 */
#include "lir/lower/type_descriptors.h"

#include "lir/lower/named_globals.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/type_helpers.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_streams.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// An array takes the kind of its innermost element, so an array of arrays of F64 is `Floats` too.
// Truth values are `Plain` only when `sharesTruthValues` is off.
RowKind rowKindOf(const CodegenState& state, Id<Type> type) {
  const Type& row = state.context.types[type];
  switch (row.kind) {
    case TypeKind::Array: return rowKindOf(state, row.first);
    case TypeKind::F64: return RowKind::Floats;
    case TypeKind::F32: return RowKind::ShortFloats;
    case TypeKind::Bool: return state.sharesTruthValues ? RowKind::Other : RowKind::Plain;
    default: return isScalarKeyType(state, type) ? RowKind::Plain : RowKind::Other;
  }
}

/// Where the record keeps the first text that its `less_than` reads; -1 when there is none, or when
/// a later build may not see that function.
int32_t orderTextOffset(CodegenState& state, Id<Type> type) {
  // Searches the nodes of `less_than` in the order of its blocks for a field address taken
  // directly from local 0. A text inside a nested record is not found, since its address starts
  // from another node.
  const IrProgram& program = state.program;
  Id<IrRecord> record = recordOf(state, type);
  if (!record || state.context.separateCompilation ||
      typeKindOf(state.context, type) != TypeKind::Struct) {
    return -1;
  }
  Id<IrFunction> lessThan = program.records[record].lessThan;
  if (!lessThan) return -1;
  for (Id<IrBlock> block : program.functions[lessThan].blocks) {
    for (Id<IrNode> id : program.blocks[block].nodes) {
      const IrNode& node = program.nodes[id];
      if (node.kind != IrNodeKind::FieldAddress || node.target < 0 ||
          irOperand(program, id, 0) != Id<IrLocal>{0}) {
        continue;
      }
      // The node yields an address, so the type it points to is what has to be the string type.
      Id<Type> address = irLocalType(program, lessThan, node.destination);
      if (typeElementOf(state.context, address) == stringType) {
        return int32_t(fieldOffset(state, type, node.target));
      }
    }
  }
  return -1;
}

/// Adds the places of counted objects in a value that lies `offset` bytes behind the start. False
/// when the value cannot be described in this way.
bool addCountedWords(CodegenState& state, Id<Type> type, int64_t offset,
                     std::vector<uint8_t>& words) {
  // A part without counted objects adds nothing and still counts as described.
  if (!needsRefCounting(state, type)) return true;
  if (isObjectPointerType(state, type) || isInterfaceValueType(state, type)) {
    // Words are numbered from 1, which keeps 0 free for unused places: offset 0 gives 1, offset 16
    // gives 16 / 8 + 1 = 3.
    int64_t word = offset / 8 + 1;
    words.push_back(uint8_t(word));
    // The word is added before the tests, so after a false result the list holds too much and must
    // be dropped. A number has to fit in one byte, which makes 2032 the last offset (word 255),
    // and there is room for eight.
    return offset % 8 == 0 && word < 256 && words.size() <= 8;
  }
  // Counted objects in arrays, nullables and outcomes are not listed; one such member makes the
  // whole record fail.
  if (typeKindOf(state.context, type) != TypeKind::Struct) return false;
  std::vector<Id<Type>> members = memberTypesOf(state.context, type);
  for (size_t i = 0; i < members.size(); i++) {
    if (!addCountedWords(state, members[i], offset + fieldOffset(state, type, int32_t(i)), words))
      return false;
  }
  return true;
}

void fillTypeDescriptor(CodegenState& state, Id<LirGlobal> descriptor, Id<Type> type) {
  // With workers the record is longer, as it also has places for the stream helpers.
  bool forStreams = state.context.target.usesWorkers;
  Bytes bytes(size_t(forStreams ? TypeDescription::sizeWithWorkers : TypeDescription::plainSize));
  writeRecord(bytes, size_t(TypeDescription::size), typeSizeOf(state, type));
  bytes[size_t(TypeDescription::keyKind)] = uint8_t(keyKindOf(state, type));
  bytes[size_t(TypeDescription::rowKind)] = uint8_t(rowKindOf(state, type));
  writeRecord(bytes, size_t(TypeDescription::orderText), orderTextOffset(state, type));
  // On failure the words stay zero, as they do for a type without counted objects. The `retain`
  // and `release` helpers are set for each counted type, whether its words were listed or not.
  if (std::vector<uint8_t> words; addCountedWords(state, type, 0, words)) {
    std::ranges::copy(words, bytes.begin() + TypeDescription::countedWords);
  }
  state.module.globals[descriptor].bytes = std::move(bytes);

  // Looks the descriptor and the helper up by id at each call, because making a helper can add
  // globals and functions to the module.
  auto setHelper = [&](int64_t offset, Id<LirFunction> helper) {
    lirAddGlobalRelocation(state.module, descriptor, offset, state.module.functions[helper].symbol);
  };
  bool isCounted = needsRefCounting(state, type);
  if (isCounted && forStreams) {
    setHelper(TypeDescription::write, getStreamHelper(state, type, StreamDirection::Write));
    setHelper(TypeDescription::read, getStreamHelper(state, type, StreamDirection::Read));
  }
  // Equality, order and text use the element variants, since the library calls them on values that
  // lie inside its containers.
  Id<LirFunction> equals = getElementEqualityHelper(state, type);
  Id<LirFunction> hash = getHashHelper(state, type);
  Id<LirFunction> compare = getElementOrderHelper(state, type);
  Id<LirFunction> text = getElementTextHelper(state, type);
  if (isCounted) {
    setHelper(TypeDescription::retain, getRefCountHelper(state, type, RefCountChange::Retain));
    setHelper(TypeDescription::release, getRefCountHelper(state, type, RefCountChange::Release));
  }
  setHelper(TypeDescription::equals, equals);
  setHelper(TypeDescription::hash, hash);
  setHelper(TypeDescription::compare, compare);
  setHelper(TypeDescription::text, text);
}

}  // namespace

// The map keeps the symbol and not the address node, so each request makes an address for the code
// being written at that moment.
Id<LirNode> getTypeDescriptor(CodegenState& state, Id<Type> type) {
  if (const Id<LirSymbol>* known = state.typeDescriptors.find(type)) {
    return lirGlobalAddress(state.module, *known);
  }
  Text name(joinTexts(typeDescriptorPrefix, typeSymbolText(state.context, type)));
  Id<LirGlobal> descriptor = newNamedData(state, name, {});
  Id<LirSymbol> symbol = state.module.globals[descriptor].symbol;
  // Known before its helpers are made: those of a record may need it again.
  state.typeDescriptors[type] = symbol;
  fillTypeDescriptor(state, descriptor, type);
  return lirGlobalAddress(state.module, symbol);
}

}  // namespace rung
