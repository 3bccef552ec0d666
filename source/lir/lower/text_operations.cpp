/*
 * Lowers printing, conversion to text, joining, decoding and access to parts of texts. Work on
 * whole texts goes to library functions chosen by operand type, while frequent short steps are
 * generated in place, with the library for the rarer paths. Positions are either character indexes
 * or byte offsets, and they agree only in texts whose size equals their count. Lent parts and byte
 * lists are objects in the frame that point into the bytes of another text, so that text has to
 * outlive them.
 */
#include "lir/lower/text_operations.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/nullable_values.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "model/type_queries.h"

namespace rung {
namespace {

using enum LirValueType;

// Goes from the special cases to the general one. Types with a print function of their own pass
// their value; the rest, F32 among them, pass the address of their slot with a type descriptor.
void printOperand(CodegenState& state, const IrNode& node, int i) {
  Id<Type> type = operandType(state, node, i);
  auto print = [&](RuntimeFunction function, Id<LirNode> value) {
    callRuntimeFunction(state, function, {value});
  };
  // Signed and unsigned integers part here because the same bits mean different numbers: eight set
  // bits are -1 or 255.
  if (isSignedIntegerType(state.context, type)) {
    return print(RuntimeFunction::PrintInt, operandAsInt(state, node, i));
  }
  if (isUnsignedIntegerType(state.context, type)) {
    return print(RuntimeFunction::PrintUint, operandAsInt(state, node, i));
  }
  if (isStringLikeType(state, type)) {
    // A type that is like a string but not String itself may hold no text, which the other
    // function accepts.
    bool isPresent = typeKindOf(state.context, type) == TypeKind::String;
    return print(isPresent ? RuntimeFunction::PrintString : RuntimeFunction::PrintNullableString,
                 operandValue(state, node, i));
  }
  switch (typeKindOf(state.context, type)) {
    case TypeKind::F64: return print(RuntimeFunction::PrintFloat, operandValue(state, node, i));
    case TypeKind::Char: return print(RuntimeFunction::PrintChar, operandValue(state, node, i));
    case TypeKind::Bool: return print(RuntimeFunction::PrintBool, operandValue(state, node, i));
    default: break;
  }
  Id<LirNode> descriptor = getTypeDescriptor(state, type);
  callRuntimeFunction(state, RuntimeFunction::PrintValue,
                      {descriptor, operandSlot(state, node, i)});
}

/// The place for the parts of a sum of texts, until the library has joined them. Recursive
/// functions with many sums would need much stack if each had its own.
Id<LirNode> textPartsSlot(CodegenState& state, int64_t size) {
  // The slot is shared by the sums of a function and grows to the largest need: a sum with 24
  // bytes followed by one with 32 leaves a single slot of 32. Sharing works because the parts are
  // stored and used up by a library call straight away, with no other sum in between.
  if (!state.textParts) state.textParts = lirNewStackSlot(state.module, size, 8);
  int64_t& room = state.module.nodes[state.textParts].immediate;
  room = std::max(room, size);
  return state.textParts;
}

/// Where a part of a text stands.
struct TextPart {
  Id<LirNode> data{};  // the address of its first byte
  Id<LirNode> size{};
  Id<LirNode> count{};  // of characters
};

/// Of the text in operand 0, from the character in operand 1 up to that in operand 2.
TextPart findPart(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> text = operandValue(state, node, 0);
  auto header = [&](int64_t word) {
    return lirRawLoad(module, Int64, lirAddOffset(module, text, word));
  };
  // Brings a value into low to high, both included. The upper bound is applied first; as low is
  // not above high, the second step cannot push the value out again.
  auto clamp = [&](Id<LirNode> value, Id<LirNode> low, Id<LirNode> high) {
    Id<LirNode> isHigh = lirIntCompare(module, LirCompareCode::SignedGreater, value, high);
    value = lirSelect(module, isHigh, high, value, Int64);
    Id<LirNode> isLow = lirIntCompare(module, LirCompareCode::SignedLess, value, low);
    return lirSelect(module, isLow, low, value, Int64);
  };
  Id<LirNode> data = header(TextObject::data);
  Id<LirNode> size = header(TextObject::size);
  Id<LirNode> count = header(TextObject::count);
  Id<LirNode> first = clamp(operandAsInt(state, node, 1), constInt64(state, 0), count);
  // The lower bound of the end is the clamped start, so the length cannot be negative. In a text
  // of 5 characters, 2 to 9 becomes 2 to 5, and 4 to 1 becomes 4 to 4, an empty part.
  Id<LirNode> last = clamp(operandAsInt(state, node, 2), first, count);
  // The two offsets come from different blocks, so they pass through memory. They start out as
  // character indexes, which are already right for the short path.
  Id<LirNode> start = lirNewStackSlot(module, 8, 8);
  Id<LirNode> end = lirNewStackSlot(module, 8, 8);
  lirStore(module, Int64, first, start);
  lirStore(module, Int64, last, end);
  Id<LirBlock> wide = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  // As many bytes as characters means one byte for each, so an index is a byte offset and the
  // conversion can be left out.
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, size, count), join, wide);
  module.currentBlock = wide;
  // With wider characters the library finds the byte offsets. The text "éa" has 3 bytes and 2
  // characters: its part from 1 to 2 lies at the bytes 2 to 3.
  for (auto [place, index] : {std::pair(start, first), std::pair(end, last)}) {
    lirStore(module, Int64,
             callRuntimeFunction(state, RuntimeFunction::StringByteOffset, {text, index}), place);
  }
  lirBranch(module, join);
  // The mark goes on the last node of the block, which is the branch just added, so this line has
  // to follow it.
  module.nodes[module.blocks[wide].nodes.back()].isSlowPath = true;
  module.currentBlock = join;
  Id<LirNode> firstByte = lirLoad(module, Int64, start);
  // Size is measured in bytes and count in characters; the count comes from the clamped indexes,
  // which the conversion has not changed.
  return {.data = arithmetic(state, LirOpKind::Add, data, firstByte),
          .size = arithmetic(state, LirOpKind::Subtract, lirLoad(module, Int64, end), firstByte),
          .count = arithmetic(state, LirOpKind::Subtract, last, first)};
}

/// A text or list in the frame. Others may count references to it, but never end it.
struct LentObject {
  CodegenState& state;
  Id<LirNode> address;

  LentObject(CodegenState& codegen, int64_t size)
      : state(codegen), address(lirNewStackSlot(codegen.module, size, 8)) {
    // The count is the one that constants have, so releases do not try to free memory of the
    // frame.
    store(Object::references, constInt64(state, Object::countOfConstants));
  }
  void store(int64_t word, Id<LirNode> value) {
    // The store takes its width from the type of the value, so callers must pass a node of the
    // type that the field has.
    lirMarkedStore(state.module, state.module.nodes[value].type, value,
                   lirAddOffset(state.module, address, word));
  }
};

}  // namespace

void lowerPrint(CodegenState& state, const IrNode& node) {
  for (int i = 0; i < node.operands.count; i++) {
    // The separator stands in front of each operand but the first. Without operands just the line
    // end is printed.
    if (i > 0) callRuntimeFunction(state, RuntimeFunction::PrintSeparator, {});
    printOperand(state, node, i);
  }
  callRuntimeFunction(state, RuntimeFunction::PrintLineEnd, {});
}

Id<LirNode> lowerToText(CodegenState& state, const IrNode& node) {
  Id<Type> type = operandType(state, node, 0);
  auto convert = [&](RuntimeFunction function, Id<LirNode> value) {
    return callRuntimeFunction(state, function, {value});
  };
  if (isSignedIntegerType(state.context, type)) {
    return convert(RuntimeFunction::StringFromInt, operandAsInt(state, node, 0));
  }
  if (isUnsignedIntegerType(state.context, type)) {
    return convert(RuntimeFunction::StringFromUint, operandAsInt(state, node, 0));
  }
  switch (typeKindOf(state.context, type)) {
    case TypeKind::String: {
      Id<LirNode> string = operandValue(state, node, 0);
      // The text is its own result. It is retained so that the receiver gets a reference of its
      // own, as it does with a newly made text.
      callRuntimeFunction(state, RuntimeFunction::Retain, {string});
      return string;
    }
    case TypeKind::F64:
      return convert(RuntimeFunction::StringFromFloat, operandValue(state, node, 0));
    case TypeKind::F32:
      // F32 is not widened to F64 first: 0.1 in 32 bits would become 0.10000000149011612.
      return convert(RuntimeFunction::StringFromFloat32, operandValue(state, node, 0));
    case TypeKind::Bool:
      return convert(RuntimeFunction::StringFromBool, operandValue(state, node, 0));
    case TypeKind::Char:
      return convert(RuntimeFunction::StringFromChar, operandValue(state, node, 0));
    default: break;
  }
  Id<LirNode> descriptor = getTypeDescriptor(state, type);
  return callRuntimeFunction(state, RuntimeFunction::StringFromValue,
                             {descriptor, operandSlot(state, node, 0)});
}

Id<LirNode> lowerFormat(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  const int count = node.operands.count;
  auto isString = [&](int i) {
    return typeKindOf(state.context, operandType(state, node, i)) == TypeKind::String;
  };
  bool allStrings = true;
  for (int i = 0; i < count; i++) allStrings = allStrings && isString(i);
  // Texts alone need no kinds, so the parts are bare pointers of 8 bytes each. This path is also
  // taken with no operands at all.
  if (allStrings) {
    Id<LirNode> parts = textPartsSlot(state, int64_t(8) * count);
    for (int i = 0; i < count; i++) {
      lirStore(module, Pointer, operandValue(state, node, i),
               lirAddOffset(module, parts, int64_t(8) * i));
    }
    return callRuntimeFunction(state, RuntimeFunction::StringJoinParts,
                               {constInt64(state, count), parts});
  }
  // A single operand that is no text is a plain conversion, which handles more types than the
  // parts below.
  if (count == 1) return lowerToText(state, node);
  Id<LirNode> parts = textPartsSlot(state, int64_t(16) * count);
  for (int i = 0; i < count; i++) {
    bool isSigned = isSignedIntegerType(state.context, operandType(state, node, i));
    // There are just three kinds here, so with two or more operands, those that are not strings
    // have to be integers.
    FormatPart kind = isString(i) ? FormatPart::Text
                      : isSigned  ? FormatPart::Signed
                                  : FormatPart::Unsigned;
    // A part takes 16 bytes, the kind and then the value. For a text and the number -5, the kind
    // of the number stands at 16 and -5 at 24.
    Id<LirNode> part = lirAddOffset(module, parts, int64_t(16) * i);
    lirStore(module, Int64, constInt64(state, int64_t(kind)), part);
    Id<LirNode> value = isString(i) ? operandValue(state, node, i) : operandAsInt(state, node, i);
    lirStore(module, isString(i) ? Pointer : Int64, value, lirAddOffset(module, part, 8));
  }
  return callRuntimeFunction(state, RuntimeFunction::StringFormatParts,
                             {constInt64(state, count), parts});
}

Id<LirNode> lowerStringDecode(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> string = operandValue(state, node, 0);
  // Operand 1 is the address of the cursor, not its value, because the step to the next character
  // is written back through it. The cursor counts bytes.
  Id<LirNode> cursorPlace = operandValue(state, node, 1);
  Id<LirNode> cursor = lirLoad(module, Int64, cursorPlace);
  Id<LirNode> result = lirNewStackSlot(module, 4, 4);
  Id<LirNode> data = lirRawLoad(module, Pointer, lirAddOffset(module, string, TextObject::data));
  // The byte is read without a test of the bounds, so the cursor has to stand before the end of
  // the text. Extending with zeros keeps a byte such as 0xc3 at 195.
  Id<LirNode> first = lirNewNode(
      module, LirOpKind::ZeroExtend, Int32,
      lirLoad(module, Int8, lirNewNode(module, LirOpKind::Offset, Pointer, data, cursor)));
  Id<LirBlock> testing = lirNewBlock(module);
  Id<LirBlock> single = lirNewBlock(module);
  Id<LirBlock> decoding = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  // Ends either path: moves the cursor behind the character, stores the character for the join,
  // and goes there. The old cursor was loaded once at the start, so both paths add to the same
  // value.
  auto moveOn = [&](Id<LirNode> length, Id<LirNode> character) {
    lirStore(module, Int64, arithmetic(state, LirOpKind::Add, cursor, length), cursorPlace);
    lirStore(module, Int32, character, result);
    lirBranch(module, join);
  };
  // A true operand 2 skips the test of the byte, so it may be true only where the character is
  // known to take one byte.
  lirCondBranch(module, operandValue(state, node, 2), single, testing);
  module.currentBlock = testing;
  // In UTF-8 a byte below 128 is a whole character; larger ones belong to a longer sequence and
  // need the library.
  Id<LirNode> limit = lirIntConst(module, Int32, 128);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::UnsignedLess, first, limit), single,
                decoding);
  module.currentBlock = single;
  moveOn(constInt64(state, 1), first);
  module.currentBlock = decoding;
  // The length stands in the high half, the character in the low half.
  Id<LirNode> decoded = callRuntimeFunction(state, RuntimeFunction::StringDecode, {string, cursor});
  // For "é" the library returns 2 in the high half and 0xe9 in the low half. The shift gives the
  // length 2, the truncation the character 0xe9.
  moveOn(arithmetic(state, LirOpKind::LogicalShiftRight, decoded, constInt64(state, 32)),
         lirNewNode(module, LirOpKind::Truncate, Int32, decoded));
  module.currentBlock = join;
  return lirLoad(module, Int32, result);
}

Id<LirNode> lowerCharFromInt(CodegenState& state, const IrNode& node) {
  constexpr int64_t firstHalf = 0xd800;  // of the numbers that UTF-16 needs for others
  LowIrModule& module = state.module;
  Id<LirNode> number = operandAsInt(state, node, 0);
  Id<LirNode> result = lirNewStackSlot(module, 4, 4);
  auto store = [&](Id<LirNode> character) { lirStore(module, Int32, character, result); };
  branchOn(
      module,
      lirIntCompare(module, LirCompareCode::UnsignedLess, number, constInt64(state, firstHalf)),
      [&] { store(lirNewNode(module, LirOpKind::Truncate, Int32, number)); },
      [&] {
        store(callRuntimeFunction(state, RuntimeFunction::CharFromInt,
                                  {number, locationValue(state, node.location)}, node.location));
      });
  return lirLoad(module, Int32, result);
}

Id<LirNode> lowerStringRestAt(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> string = operandValue(state, node, 0);
  Id<LirNode> start = operandAsInt(state, node, 1);
  Id<LirNode> index = operandAsInt(state, node, 2);
  Id<LirNode> count = lirRawLoad(module, Int64, lirAddOffset(module, string, TextObject::count));
  // The index counts from the start of the rest, the place from the start of the whole text.
  Id<LirNode> place = lirNewNode(module, LirOpKind::Add, Int64, start, index);
  Id<LirBlock> passing = lirNewBlock(module);
  Id<LirBlock> failing = lirNewBlock(module);
  // A negative index needs its own test, as the sum may hide it: start 3 and index -1 give the
  // place 2, which exists but lies before the rest. Another value of the integer leaves the test
  // out, so the index must then be known not to be negative.
  if (node.integer == 0) {
    Id<LirBlock> next = lirNewBlock(module);
    lirCondBranch(
        module,
        lirIntCompare(module, LirCompareCode::SignedGreaterOrEqual, index, constInt64(state, 0)),
        next, failing);
    module.currentBlock = next;
  }
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::UnsignedLess, place, count), passing,
                failing);
  module.currentBlock = failing;
  // The failure is reported in terms of the rest: with 10 characters and start 4, the length is 6,
  // and the index is the one the program gave.
  Id<LirNode> length = lirNewNode(module, LirOpKind::Subtract, Int64, count, start);
  callRuntimeFunction(state, RuntimeFunction::StringFailIndex,
                      {index, length, locationValue(state, node.location)}, node.location);
  lirUnreachable(module);
  module.currentBlock = passing;
  return callRuntimeFunction(state, RuntimeFunction::StringAt,
                             {string, place, locationValue(state, node.location)}, node.location);
}

Id<LirNode> lowerStringRestStartsWith(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> string = operandValue(state, node, 0);
  Id<LirNode> place = operandAsInt(state, node, 1);
  // With a third operand the text to look for is a value at run time, and the library compares.
  // Otherwise it is a fixed text of the program, compared letter by letter in place.
  if (node.operands.count == 3) {
    return callRuntimeFunction(state, RuntimeFunction::StringRestStartsWith,
                               {string, place, operandValue(state, node, 2)});
  }
  Id<LirNode> count = lirRawLoad(module, Int64, lirAddOffset(module, string, TextObject::count));
  Id<LirNode> result = lirNewStackSlot(module, 1, 1);
  Id<LirBlock> behind = lirNewBlock(module);
  // False is stored first, so a failed test can jump straight behind the comparison.
  lirStore(module, Int8, lirIntConst(module, Int8, 0), result);
  auto require = [&](Id<LirNode> condition) {
    Id<LirBlock> next = lirNewBlock(module);
    lirCondBranch(module, condition, next, behind);
    module.currentBlock = next;
  };
  std::string_view letters = state.program.strings[node.string].text.view();
  // With 1 the rest has to be the fixed text and nothing more. For "ab" at place 3 the count must
  // be 5. This one test also covers the bounds of the letters.
  if (node.integer == 1) {
    Id<LirNode> end =
        arithmetic(state, LirOpKind::Add, place, constInt64(state, int64_t(letters.size())));
    require(lirIntCompare(module, LirCompareCode::Equal, count, end));
  }
  // Each byte of the fixed text is compared with one whole character, so this form needs a fixed
  // text of one-byte characters.
  for (char letter : letters) {
    // The place is tested before each letter, because StringAt must not be asked for a character
    // behind the end. A value other than 0 leaves this out.
    if (node.integer == 0) {
      require(lirIntCompare(module, LirCompareCode::UnsignedLess, place, count));
    }
    Id<LirNode> found = callRuntimeFunction(state, RuntimeFunction::StringAt,
                                            {string, place, locationValue(state, node.location)});
    // The cast keeps a letter from becoming negative where char is signed.
    require(lirIntCompare(module, LirCompareCode::Equal, found,
                          lirIntConst(module, Int32, uint8_t(letter))));
    place = arithmetic(state, LirOpKind::Add, place, constInt64(state, 1));
  }
  // Reached only when no test has jumped away. An empty fixed text with the integer 0 gets here at
  // once and so gives true.
  lirStore(module, Int8, lirIntConst(module, Int8, 1), result);
  lirBranch(module, behind);
  module.currentBlock = behind;
  return lirLoad(module, Int8, result);
}

Id<LirNode> lowerStringLendBytes(CodegenState& state, const IrNode& node) {
  // The count of characters stays unset for a whole text, since a list of bytes needs just address
  // and size.
  TextPart part;
  if (node.operands.count == 3) {
    part = findPart(state, node);
  } else {
    Id<LirNode> text = operandValue(state, node, 0);
    auto header = [&](int64_t word) {
      return lirRawLoad(state.module, Int64, lirAddOffset(state.module, text, word));
    };
    part = {.data = header(TextObject::data), .size = header(TextObject::size)};
  }
  LentObject list(state, ListObject::size);
  list.store(ListObject::element, getTypeDescriptor(state, builtinType(TypeKind::U8)));
  list.store(ListObject::count, part.size);
  // The bytes belong to the text and not to the list, which has the capacity 0 whatever its count
  // is.
  list.store(ListObject::capacity, constInt64(state, 0));
  list.store(ListObject::data, part.data);
  return list.address;
}

Id<LirNode> lowerStringLendPart(CodegenState& state, const IrNode& node) {
  TextPart part = findPart(state, node);
  // The object ends where inline text would begin: the frame holds the header alone, and the data
  // pointer leads into the original text.
  LentObject text(state, TextObject::inlineText);
  text.store(TextObject::size, part.size);
  text.store(TextObject::count, part.count);
  // The hash is not taken from the whole text, which has other characters than the part.
  text.store(TextObject::hash, constInt64(state, 0));
  text.store(TextObject::data, part.data);
  return text.address;
}

Id<LirNode> lowerStringLendNextPart(CodegenState& state, const IrNode& node, Id<LirNode> location) {
  // Only the reference count is set here. The library gets the address of the object and has to
  // fill in the rest before the text is used.
  LentObject text(state, TextObject::inlineText);
  callRuntimeFunction(state, RuntimeFunction::StringLendNextPart,
                      {operandValue(state, node, 0), operandValue(state, node, 1),
                       operandValue(state, node, 2), text.address, location});
  return text.address;
}

Id<LirNode> lowerStringByte(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> string = operandValue(state, node, 0);
  Id<LirNode> index = operandAsInt(state, node, 1);
  // The index counts bytes, so it is checked against the size and not the count. Another value of
  // the integer leaves the check out, and the caller then has to guarantee the range.
  if (node.integer == 0) {
    Id<LirNode> size = lirRawLoad(module, Int64, lirAddOffset(module, string, TextObject::size));
    checkIndex(state, index, size, node.location);
  }
  Id<LirNode> data = lirRawLoad(module, Pointer, lirAddOffset(module, string, TextObject::data));
  return lirLoad(module, Int8, elementAddress(state, data, index, 1));
}

void lowerListDecode(CodegenState& state, const IrNode& node) {
  Id<Type> list = operandType(state, node, 0);
  Id<Type> element = typeElementOf(state.context, list);
  bool hasBounds = node.operands.count == 3;
  Id<LirNode> value = operandValue(state, node, 0);
  Id<LirNode> start = hasBounds ? operandAsInt(state, node, 1) : constInt64(state, 0);
  // Without bounds the end is the largest number there is, which stands for the end of the list.
  Id<LirNode> end = hasBounds ? operandAsInt(state, node, 2) : constInt64(state, INT64_MAX);
  callRuntimeIntoNullable(state, node,
                          typeKindOf(state.context, element) == TypeKind::U16
                              ? RuntimeFunction::StringFromUtf16
                              : RuntimeFunction::StringFromUtf8,
                          {value, start, end});
}

}  // namespace rung
