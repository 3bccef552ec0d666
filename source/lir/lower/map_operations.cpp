/*
 * Turns the map operations of the IR into LIR. A search brings the key in operand 1 into the form
 * for its kind (a word, a text pointer or an address), calls the library function for that form
 * and gets back the address of an entry or 0. The value is then read or written in place, at an
 * offset worked out here: first a word for the hash unless the key takes a word, then the key,
 * then the value, both rounded up to whole words. Reference counts follow the node: what is lent
 * is retained before the map keeps it, and an owned key is released after its use.
 */
#include "lir/lower/map_operations.h"

#include "lir/lower/branching.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "model/compilation_context.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

constexpr int64_t wordSize = 8;
constexpr CopyHomes inMap{.to = LirHome::Element};

// Rounds up to the next multiple of eight: 1 gives 8, 8 stays 8, 12 gives (12 + 7) / 8 * 8 = 16,
// and 0 stays 0.
int64_t inWholeWords(int64_t size) { return (size + wordSize - 1) / wordSize * wordSize; }

/// The bits of the number at the address, filled up with zeros.
Id<LirNode> loadBits(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  LowIrModule& module = state.module;
  LirValueType valueType = lirTypeOf(state, type);
  Id<LirNode> value = lirLoad(module, valueType, address);
  // A float is handed on by its bits, not converted to an integer: a Float32 of 1.0 becomes the
  // Int32 0x3F800000 and is then widened like any other 32-bit number.
  if (isFloat(valueType)) {
    valueType = valueType == Float64 ? Int64 : Int32;
    value = lirNewNode(module, LirOpKind::BitCast, valueType, value);
  }
  // The sign is not carried on: an Int8 of -1 becomes 255. That does no harm to a search as long
  // as each key of a map is widened in the same way.
  return sizeOf(valueType) == 8 ? value : lirNewNode(module, LirOpKind::ZeroExtend, Int64, value);
}

/// The key in operand 1 in the form in which the library takes it, and the function for this form.
struct MapKey {
  // The widened number for a word key, the pointer to the text for a string, otherwise the address
  // of a slot that holds the key.
  Id<LirNode> value{};
  RuntimeFunction function{};
};

// Strings do not count, though they travel as one pointer: their entries begin with a hash, those
// of these two kinds do not.
bool isWordKey(KeyKind kind) { return kind == KeyKind::Int || kind == KeyKind::Word; }

/// Adds the numbers that a value consists of to the words in which they lie.
void addNumbers(CodegenState& state, Id<Type> type, Id<LirNode> address, int64_t offset,
                std::vector<Id<LirNode>>& words) {
  // Nested records are taken apart down to their numbers. The offset counts from the start of the
  // outermost key, so numbers of different members can end up in the same word.
  if (typeKindOf(state.context, type) == TypeKind::Struct) {
    std::vector<Id<Type>> members = memberTypesOf(state.context, type);
    for (size_t i = 0; i < members.size(); i++) {
      addNumbers(state, members[i], address, offset + fieldOffset(state, type, int64_t(i)), words);
    }
    return;
  }
  Id<LirNode> bits = loadBits(state, type, lirAddOffset(state.module, address, offset));
  // The shift puts a number where a little-endian load of the whole word would find it. With two
  // Int32 members at offsets 0 and 4, the second is shifted left by 32 and joined to the first in
  // word 0. A number must not cross the end of a word, or its upper bits would be lost.
  if (int64_t place = offset % wordSize; place > 0)
    bits = arithmetic(state, LirOpKind::ShiftLeft, bits, constInt64(state, place * 8));
  Id<LirNode>& word = words[size_t(offset / wordSize)];
  // A word is a null id until its first number comes; this number is taken as it is, and later
  // ones are joined to it.
  word = word ? arithmetic(state, LirOpKind::Or, word, bits) : bits;
}

/// The words of a key of the kind `Words`. All that lies between its numbers is zero.
std::vector<Id<LirNode>> keyWords(CodegenState& state, Id<Type> type, Id<LirNode> address) {
  // The division cuts off a remainder, so a key of this kind has to have a size that is a multiple
  // of eight.
  std::vector<Id<LirNode>> words(size_t(typeSizeOf(state, type) / wordSize));
  addNumbers(state, type, address, 0, words);
  return words;
}

/// How many bytes the numbers take that a value consists of.
int64_t sizeOfNumbers(CodegenState& state, Id<Type> type) {
  // A sum below the size of the type shows that there are gaps. An Int8 followed by an aligned
  // Int64 gives 1 + 8 = 9 bytes of numbers in a type of 16.
  if (typeKindOf(state.context, type) != TypeKind::Struct) return typeSizeOf(state, type);
  int64_t size = 0;
  for (Id<Type> member : memberTypesOf(state.context, type)) size += sizeOfNumbers(state, member);
  return size;
}

/// The address of the key in operand 1 for the library.
Id<LirNode> mapKeySlot(CodegenState& state, const IrNode& node) {
  Id<Type> type = state.context.types[operandType(state, node, 0)].first;
  Id<LirNode> slot = operandSlot(state, node, 1);
  // The optimiser makes do without the slot when only a copy of it is handed on.
  bool isReady =
      !state.context.target.optimize && sizeOfNumbers(state, type) == typeSizeOf(state, type);
  // A key with gaps is built anew, because bytes left over in a gap would make equal keys look
  // different. Without gaps the slot already has the right content. Keys of other kinds go on by
  // their own slot, gaps or not.
  if (keyKindOf(state, type) != KeyKind::Words || isReady) return slot;
  std::vector<Id<LirNode>> words = keyWords(state, type, slot);
  Id<LirNode> key = lirNewStackSlot(state.module, int64_t(words.size()) * wordSize, wordSize);
  for (size_t i = 0; i < words.size(); i++) {
    lirStore(state.module, Int64, words[i], lirAddOffset(state.module, key, int64_t(i) * wordSize));
  }
  return key;
}

// Chooses form and function together, so that the library function always gets the form it
// expects. A caller that passes `{}` as `forOther` must have made sure that the key is a word or a
// string, since nothing is checked here.
MapKey mapKey(CodegenState& state, const IrNode& node, RuntimeFunction forWord,
              RuntimeFunction forText, RuntimeFunction forOther) {
  Id<Type> type = state.context.types[operandType(state, node, 0)].first;
  Id<LirNode> slot = operandSlot(state, node, 1);
  KeyKind kind = keyKindOf(state, type);
  if (isWordKey(kind)) return {loadBits(state, type, slot), forWord};
  if (kind == KeyKind::String) return {loadPointer(state, slot), forText};
  return {mapKeySlot(state, node), forOther};
}

/// From the start of an entry, which begins with the hash unless the key takes a word.
int64_t mapKeyOffset(CodegenState& state, Id<Type> map) {
  return isWordKey(keyKindOf(state, state.context.types[map].first)) ? 0 : wordSize;
}

// The key is rounded up, so the value begins at a whole word. A 4-byte word key gives 0 + 8 = 8; a
// 16-byte record key stands behind the hash and gives 8 + 16 = 24.
int64_t mapValueOffset(CodegenState& state, Id<Type> map) {
  return mapKeyOffset(state, map) + inWholeWords(typeSizeOf(state, state.context.types[map].first));
}

// A constant, since both types are known: a 16-byte record key with a 1-byte value gives 24 + 8 =
// 32. It goes to the library along with a position, among others.
Id<LirNode> mapEntrySize(CodegenState& state, Id<Type> map) {
  int64_t valueSize = typeSizeOf(state, state.context.types[map].second);
  return constInt64(state, mapValueOffset(state, map) + inWholeWords(valueSize));
}

/// The address of the value in an entry of the map in operand 0.
Id<LirNode> valueInEntry(CodegenState& state, const IrNode& node, Id<LirNode> entry) {
  return lirAddOffset(state.module, entry, mapValueOffset(state, operandType(state, node, 0)));
}

/// The entry of the key, or 0.
Id<LirNode> findMapEntry(CodegenState& state, const IrNode& node) {
  Id<Type> map = operandType(state, node, 0);
  const Type type = state.context.types[map];
  KeyKind kind = keyKindOf(state, type.first);
  // A key of exactly two words travels in two arguments, so no slot has to be filled for it.
  // Longer keys of this kind go by address to `MapFindWords` below.
  if (kind == KeyKind::Words && typeSizeOf(state, type.first) == 2 * wordSize) {
    std::vector<Id<LirNode>> words = keyWords(state, type.first, operandSlot(state, node, 1));
    return callRuntimeFunction(
        state, RuntimeFunction::MapFindPair,
        {operandValue(state, node, 0), words[0], words[1], mapEntrySize(state, map)});
  }
  MapKey key =
      mapKey(state, node, RuntimeFunction::MapFindWord, RuntimeFunction::MapFindText,
             kind == KeyKind::Words ? RuntimeFunction::MapFindWords : RuntimeFunction::MapFind);
  std::vector<Id<LirNode>> arguments{operandValue(state, node, 0), key.value};
  // Of the functions that can be chosen just above, the one for word keys alone takes the size of
  // an entry.
  if (isWordKey(kind)) arguments.push_back(mapEntrySize(state, map));
  return callRuntimeFunction(state, key.function, arguments);
}

/// The same where the key's entry probably stands at the position in operand 2.
Id<LirNode> findNearEntry(CodegenState& state, const IrNode& node) {
  // The key must be a word or a string. The caller `mapElementAddress` takes 0 as a missing key,
  // so 0 may not merely mean that the key stands at another position.
  MapKey key =
      mapKey(state, node, RuntimeFunction::MapFindWordAt, RuntimeFunction::MapFindTextAt, {});
  return callRuntimeFunction(state, key.function,
                             {operandValue(state, node, 0), key.value, operandAsInt(state, node, 2),
                              mapEntrySize(state, operandType(state, node, 0))});
}

/// Whether values and keys of the map take a word each, so that an entry can be made at once.
bool hasWordEntries(CodegenState& state, Id<Type> map) {
  const Type& row = state.context.types[map];
  KeyKind kind = keyKindOf(state, row.first);
  // The value has to fit into a word as well, because `makeWordEntry` sends its bits along as an
  // argument.
  return isScalarKeyType(state, row.second) && (isWordKey(kind) || kind == KeyKind::String);
}

/// Releases the key in operand 1, unless it is borrowed.
void releaseKey(CodegenState& state, const IrNode& node) {
  bool isBorrowed = node.integer == 1;
  Id<Type> type = state.context.types[operandType(state, node, 0)].first;
  // This has to come after the call that was given the key, since an owned key may end here.
  if (!isBorrowed) releaseValueAt(state, type, operandSlot(state, node, 1));
}

/// The address of the value of the key; `value` is for a new entry.
Id<LirNode> makeWordEntry(CodegenState& state, const IrNode& node, Id<LirNode> value) {
  const Type& map = state.context.types[operandType(state, node, 0)];
  MapKey key =
      mapKey(state, node, RuntimeFunction::MapEntryWord, RuntimeFunction::MapEntryText, {});
  // The call finds the entry or makes it, with these bits as its value. The address that comes
  // back is that of the entry in both cases.
  Id<LirNode> entry = callRuntimeFunction(
      state, key.function,
      {operandValue(state, node, 0), key.value, loadBits(state, map.second, value)});
  releaseKey(state, node);
  return valueInEntry(state, node, entry);
}

/// Copies a record to where the same references are. Those of long ones are written again.
void copyPlainFields(CodegenState& state, Id<Type> type, Id<LirNode> to, Id<LirNode> from) {
  constexpr size_t mostFields = 12;
  std::vector<Id<Type>> members = memberTypesOf(state.context, type);
  // From 13 members on, the record is copied whole, which writes the references again with the
  // same content. No count changes either way, so the target must already hold the same references
  // as the source.
  if (members.size() > mostFields) return copyValue(state, to, from, type);
  for (size_t i = 0; i < members.size(); i++) {
    Id<LirNode> target = fieldAddress(state, type, to, int64_t(i));
    Id<LirNode> source = fieldAddress(state, type, from, int64_t(i));
    // A nested record is compared with the limit on its own, so a long one inside a short one is
    // still copied whole.
    if (typeKindOf(state.context, members[i]) == TypeKind::Struct) {
      copyPlainFields(state, members[i], target, source);
    } else if (!isObjectPointerType(state, members[i])) {
      // Pointers to objects are left out, as the target has them already: of a record with a
      // number, a string and another number, two fields are written.
      copyValue(state, target, source, members[i]);
    }
  }
}

/// Calls a function that looks at the entry at the position in operand 1.
Id<LirNode> callForPosition(CodegenState& state, const IrNode& node, RuntimeFunction function) {
  return callRuntimeFunction(state, function,
                             {operandValue(state, node, 0), operandAsInt(state, node, 1),
                              mapEntrySize(state, operandType(state, node, 0))});
}

/// Reads from the entry at the position in operand 1.
void lowerMapEntryPart(CodegenState& state, const IrNode& node, Id<Type> type, int64_t offset) {
  Id<LirNode> entry = callForPosition(state, node, RuntimeFunction::MapEntryAt);
  Id<LirNode> slot = destinationSlot(state, node);
  copyValue(state, slot, lirAddOffset(state.module, entry, offset), type);
  // Copying does not count the new reference. Unless the result is lent, the destination needs one
  // of its own.
  if (!lendsResult(node)) retainValueAt(state, type, slot);
}

}  // namespace

// Reads the 32-bit field straight from the map object, without a call of the library, and widens
// it to the 64 bits of a position. The map may not be null, as there is no test here.
Id<LirNode> loadFirstPosition(CodegenState& state, Id<LirNode> map) {
  Id<LirNode> address = lirAddOffset(state.module, map, MapObject::first);
  return lirNewNode(state.module, LirOpKind::ZeroExtend, Int64,
                    lirRawLoad(state.module, Int32, address));
}

// Asks the library about the position in operand 1. The two functions below read the key and the
// value of such a position without a test of their own.
Id<LirNode> lowerMapEntryUsed(CodegenState& state, const IrNode& node) {
  return callForPosition(state, node, RuntimeFunction::MapEntryUsed);
}

void lowerMapEntryKey(CodegenState& state, const IrNode& node) {
  Id<Type> map = operandType(state, node, 0);
  lowerMapEntryPart(state, node, state.context.types[map].first, mapKeyOffset(state, map));
}

void lowerMapEntryValue(CodegenState& state, const IrNode& node) {
  Id<Type> map = operandType(state, node, 0);
  lowerMapEntryPart(state, node, state.context.types[map].second, mapValueOffset(state, map));
}

// Goes through the ways from the most special to the most general: a record that goes back to its
// entry, a scalar value under a word or string key, any value under such a key, and last the
// library function that does everything by address. The first three release the key here; the last
// leaves it to the library.
void lowerMapSet(CodegenState& state, const IrNode& node) {
  Id<Type> map = operandType(state, node, 0);
  const Type type = state.context.types[map];
  Id<LirNode> value = operandSlot(state, node, 2);
  bool isRenewed = node.builtin == BuiltinOperation::MapRenew;
  // The record goes back to the entry that already holds its references, so none is retained or
  // released. The key must be in the map: the entry is used without a test for 0.
  if (returnsRecord(node)) {
    Id<LirNode> entry = findMapEntry(state, node);
    copyPlainFields(state, type.second, valueInEntry(state, node, entry), value);
    releaseKey(state, node);
    return;
  }
  if (hasWordEntries(state, map) && !isRenewed) {
    // A new entry has got the value from the call already; the copy is needed for a key that was
    // there before.
    copyValue(state, makeWordEntry(state, node, value), value, type.second, inMap);
    return;
  }
  KeyKind kind = keyKindOf(state, type.first);
  if (isWordKey(kind) || kind == KeyKind::String) {
    MapKey key =
        isRenewed
            ? mapKey(state, node, RuntimeFunction::MapRenewWord, RuntimeFunction::MapRenewText, {})
            : mapKey(state, node, RuntimeFunction::MapPlaceWord, RuntimeFunction::MapPlaceText, {});
    std::vector<Id<LirNode>> arguments{operandValue(state, node, 0), key.value};
    // For a renewal the search is emitted first, and the library gets the entry that was found, or
    // 0.
    if (isRenewed) arguments.push_back(findMapEntry(state, node));
    // The library was not given the value, so the place still has its former content. The code
    // below may release this content whether the entry is old or new, so a new entry must hold
    // something that can be released.
    Id<LirNode> place =
        valueInEntry(state, node, callRuntimeFunction(state, key.function, arguments));
    if (!isRefCountedType(state.context, type.second)) {
      copyValue(state, place, value, type.second, inMap);
    } else if (borrowsValue(node)) {
      // The map needs a reference of its own to a lent value, so this is not the plain move of the
      // other branch.
      replaceByLentValue(state, type.second, place, value);
    } else {
      // The old value ends last, since its own code may use the map.
      Id<LirNode> old = newValueSlot(state, type.second);
      // Three steps: the old value is set aside, the new one takes its place, and then the old one
      // is released. The new value brings its own reference into the map, so nothing is retained.
      copyValue(state, old, place, type.second);
      copyValue(state, place, value, type.second, inMap);
      releaseValueAt(state, type.second, old);
    }
    releaseKey(state, node);
    return;
  }
  // The library takes over one reference with the value. A lent value has none to give, so one is
  // made first.
  if (borrowsValue(node)) retainValueAt(state, type.second, value);
  // There is no `releaseKey` on this path: the choice between the two functions tells the library
  // whether the key is borrowed.
  callRuntimeFunction(
      state, node.integer == 1 ? RuntimeFunction::MapSetBorrowedKey : RuntimeFunction::MapSet,
      {operandValue(state, node, 0), mapKeySlot(state, node), value});
}

// As the key is new, there is no old value to save or release, and a plain copy is enough. A lent
// value is retained once it is in place. The key must be a word or a string, as there is no
// function for other forms.
void lowerMapAdd(CodegenState& state, const IrNode& node) {
  const Type type = state.context.types[operandType(state, node, 0)];
  Id<LirNode> value = operandSlot(state, node, 2);
  MapKey key = mapKey(state, node, RuntimeFunction::MapAddWord, RuntimeFunction::MapAddText, {});
  Id<LirNode> entry =
      callRuntimeFunction(state, key.function, {operandValue(state, node, 0), key.value});
  Id<LirNode> place = valueInEntry(state, node, entry);
  copyValue(state, place, value, type.second, inMap);
  if (borrowsValue(node)) retainValueAt(state, type.second, place);
  releaseKey(state, node);
}

void lowerMapGet(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<Type> map = operandType(state, node, 0);
  NullableResult result = startNullableResult(state, node);
  Id<LirNode> entry = findMapEntry(state, node);
  // Without an entry nothing more is written, and the result stays as `startNullableResult` left
  // it.
  branchOn(module, isNotNull(state, entry), [&] {
    Id<Type> value = state.context.types[map].second;
    Id<LirNode> payload = nullablePayloadAddress(state, result.type, result.slot);
    copyValue(state, payload, valueInEntry(state, node, entry), value);
    // Here the number 1 speaks of the result, which is then lent, and not of the key as in
    // `releaseKey`.
    if (node.integer != 1) retainValueAt(state, value, payload);
    markPresent(state, result.type, result.slot);
  });
}

Id<LirNode> lowerMapHas(CodegenState& state, const IrNode& node) {
  return isNotNull(state, findMapEntry(state, node));
}

Id<LirNode> lowerMapRemove(CodegenState& state, const IrNode& node) {
  constexpr int64_t largestCopied = 12 * wordSize;
  LowIrModule& module = state.module;
  Id<LirNode> map = operandValue(state, node, 0);
  Id<Type> mapType = operandType(state, node, 0);
  const Type type = state.context.types[mapType];
  bool isKeyCounted = isRefCountedType(state.context, type.first);
  bool isValueCounted = isRefCountedType(state.context, type.second);
  // The entry leaves the map before its key and value end.
  auto takeValue = [&](Id<LirNode> entry) {
    Id<LirNode> value = newValueSlot(state, type.second);
    copyValue(state, value, valueInEntry(state, node, entry), type.second);
    return value;
  };
  // A word key without a count needs no separate search: one call finds the entry and takes it
  // out. A counted value must then be copied before it is released, so this way is limited to
  // values of at most 12 * 8 = 96 bytes.
  if (!isKeyCounted && isWordKey(keyKindOf(state, type.first)) &&
      (!isValueCounted || typeSizeOf(state, type.second) <= largestCopied)) {
    Id<LirNode> key = loadBits(state, type.first, operandSlot(state, node, 1));
    Id<LirNode> entry = callRuntimeFunction(state, RuntimeFunction::MapRemoveWord, {map, key});
    Id<LirNode> wasThere = isNotNull(state, entry);
    if (isValueCounted) {
      // The entry has left the map by now, but its bytes must still be readable until the value is
      // copied. The release works on the copy, so code that it runs may change the map.
      branchOn(module, wasThere, [&] { releaseValueAt(state, type.second, takeValue(entry)); });
    }
    return wasThere;
  }
  Id<LirNode> entry = findMapEntry(state, node);
  Id<LirNode> isThere = isNotNull(state, entry);
  branchOn(module, isThere, [&] {
    if (!isKeyCounted && !isValueCounted) {
      callRuntimeFunction(state, RuntimeFunction::MapTakeOut, {map, entry});
    } else if (typeSizeOf(state, type.first) > wordSize ||
               typeSizeOf(state, type.second) > wordSize) {
      // With a key or value larger than a word, nothing is copied here; ending both is left to the
      // library.
      callRuntimeFunction(state, RuntimeFunction::MapRemove, {map, entry});
    } else {
      // Key and value are saved first, because the entry may not be read any more after
      // `MapTakeOut`. Both are released after that, when the map no longer has them.
      Id<LirNode> key = newValueSlot(state, type.first);
      copyValue(state, key, lirAddOffset(module, entry, mapKeyOffset(state, mapType)), type.first);
      Id<LirNode> value = takeValue(entry);
      callRuntimeFunction(state, RuntimeFunction::MapTakeOut, {map, entry});
      releaseValueAt(state, type.first, key);
      releaseValueAt(state, type.second, value);
    }
  });
  return isThere;
}

Id<LirNode> lowerMapEntry(CodegenState& state, const IrNode& node) {
  Id<LirNode> value = operandSlot(state, node, 2);
  if (hasWordEntries(state, operandType(state, node, 0))) return makeWordEntry(state, node, value);
  // The last argument tells the library whether the key is borrowed. On the way above,
  // `makeWordEntry` sees to the key itself.
  Id<LirNode> entry = callRuntimeFunction(state, RuntimeFunction::MapEntry,
                                          {operandValue(state, node, 0), mapKeySlot(state, node),
                                           value, constInt64(state, node.integer == 1 ? 1 : 0)});
  return valueInEntry(state, node, entry);
}

// The number in the node says how to search: with 2, operand 1 is a position; with 3, operand 1 is
// the key and operand 2 its likely position; otherwise the key is searched for in the usual way.
Id<LirNode> mapElementAddress(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  if (node.integer == 2) {
    return valueInEntry(state, node, callForPosition(state, node, RuntimeFunction::MapEntryAt));
  }
  Id<LirNode> entry = node.integer == 3 ? findNearEntry(state, node) : findMapEntry(state, node);
  // The code after the branch uses the entry without another test, so the failure function must
  // not return. Otherwise the address would be computed from 0.
  branchOn(module, isNull(state, entry), [&] {
    // Words and texts share one failure function, which gets either as a single word; other keys
    // are passed by address.
    MapKey key = mapKey(state, node, RuntimeFunction::MapFailWordKey,
                        RuntimeFunction::MapFailWordKey, RuntimeFunction::MapFailKey);
    callRuntimeFunction(
        state, key.function,
        {operandValue(state, node, 0), key.value, locationValue(state, node.location)},
        node.location);
  });
  return valueInEntry(state, node, entry);
}

}  // namespace rung
