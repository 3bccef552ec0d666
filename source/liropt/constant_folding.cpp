/*
 * Computes what is already known about a program and swaps operations for cheaper ones with the
 * same result. foldConstants counts the uses of float products, then goes once through the blocks,
 * resolves the operands of a node and hands it to foldConstantOperation, which picks the folds by
 * kind. A fold either rewrites the node in place, so that its users need no change, or records
 * another value in the replacement map, which resolveValue follows. FoldState carries the
 * optimizer and the counts from fold to fold, and replaceBy keeps the counts up to date. New
 * constants are placed after the walk.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>

#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "liropt/passes.h"
#include "support/arithmetic.h"
#include "support/utf8.h"

namespace rung {
namespace {

/// How often products and quotients of floats are used whose factors may lose a minus.
using ProductUses = Map<Id<LirNode>, int64_t>;

// What the folds share during one run. The operands of the node at hand are resolved before its
// fold begins, but operands further in may have been replaced since they were written. Patterns
// that look deeper therefore go through resolved.
struct FoldState {
  LirOptimizer& optimizer;
  ProductUses productUses;

  const LirNode& at(Id<LirNode> id) const { return optimizer.module.nodes[id]; }
  Id<LirNode> resolved(Id<LirNode> value) const { return resolveValue(optimizer, value); }
};

bool isIntegerOperation(LirOpKind kind) { return lirOpGroups[kind] == LirOpGroup::Integers; }
bool isProduct(LirOpKind kind) {
  return kind == LirOpKind::FloatMultiply || kind == LirOpKind::FloatDivide;
}

// Leaves the node where it is and sends its readers to the value. A product with one use has two
// afterwards, which keeps negatedOperandOf from changing its sign for one sum while others may
// read it.
void replaceBy(FoldState& state, Id<LirNode> node, Id<LirNode> value) {
  state.optimizer.replacement[node] = value;
  // The users of the node, however many, now use the value.
  if (int64_t* uses = state.productUses.find(value)) ++*uses;
}

// Changes the node itself, so its users stay as they are. The value is cut to the width of the
// type and kept with its sign: 255 in 8 bits is stored as -1. Clearing the operands ends the use
// of the old inputs.
void makeNodeConstant(FoldState& state, Id<LirNode> id, int64_t value) {
  LirNode& node = nodeAt(state.optimizer, id);
  node.kind = LirOpKind::IntConstant;
  node.immediate = truncateSigned(value, bitsOf(node.type));
  node.a = node.b = node.c = {};
  node.operands = {};
  node.code = 0;
}

/// Nothing for what is better computed when the program runs.
std::optional<int64_t> evaluateIntBinary(LirOpKind kind, LirValueType type, int64_t a, int64_t b) {
  // Both readings of the inputs are needed, as a constant stored as -1 means 255 to an unsigned
  // operation in 8 bits. Results may be too wide, because makeNodeConstant cuts them: 127 + 1 in 8
  // bits is 128 here and is stored as -128.
  int bits = bitsOf(type);
  int64_t signedA = truncateSigned(a, bits);
  int64_t signedB = truncateSigned(b, bits);
  auto unsignedA = int64_t(truncateUnsigned(uint64_t(a), bits));
  auto unsignedB = int64_t(truncateUnsigned(uint64_t(b), bits));
  int shift = int(unsignedB & 63);
  switch (kind) {
    case LirOpKind::Add: return addWrapping(signedA, signedB);
    case LirOpKind::Subtract: return subtractWrapping(signedA, signedB);
    case LirOpKind::Multiply: return multiplyWrapping(signedA, signedB);
    case LirOpKind::And: return signedA & signedB;
    case LirOpKind::Or: return signedA | signedB;
    case LirOpKind::Xor: return signedA ^ signedB;
    case LirOpKind::SignedDivide:
      // Besides negative dividends this turns away a divisor of 0 and INT64_MIN / -1, neither of
      // which C++ can compute.
      if (signedA < 0 || signedB <= 0) return {};
      return signedA / signedB;
    case LirOpKind::SignedRemainder:
      if (signedA < 0 || signedB <= 0) return {};
      return signedA % signedB;
    case LirOpKind::UnsignedDivide:
      // A 64-bit number with its top bit set looks negative as int64_t, and the signed division
      // below would give a wrong quotient. Narrower numbers do not have this problem, since their
      // upper bits are 0.
      if (unsignedA < 0 || unsignedB <= 0) return {};
      return unsignedA / unsignedB;
    case LirOpKind::UnsignedRemainder:
      if (unsignedA < 0 || unsignedB <= 0) return {};
      return unsignedA % unsignedB;
    case LirOpKind::ShiftLeft:
      // C++ does not define shifts of 64 bits by 64 or more. In narrower types distances up to 63
      // are computed and then cut: 1 << 9 in 8 bits is 512, which is stored as 0.
      if (unsignedB >= 64) return {};
      return int64_t(uint64_t(signedA) << shift);
    case LirOpKind::LogicalShiftRight:
      if (unsignedA < 0 || unsignedB >= 64) return {};
      return unsignedA >> shift;
    case LirOpKind::ArithmeticShiftRight:
      if (signedA < 0 || unsignedB >= 64) return {};
      return signedA >> shift;
    default: return {};
  }
}

/// Whether y is "v != 0" and x a compare of the same v with 0 that never holds for 0.
bool compareImpliesNonZero(const FoldState& state, Id<LirNode> x, Id<LirNode> y) {
  const LirNode& first = state.at(x);
  const LirNode& second = state.at(y);
  if (first.kind != LirOpKind::IntCompare || second.kind != LirOpKind::IntCompare ||
      first.a != second.a || compareCode(second) != LirCompareCode::NotEqual ||
      !isConstant(state.optimizer, first.b, 0) || !isConstant(state.optimizer, second.b, 0)) {
    return false;
  }
  // Strict orders exclude equality with 0, so x already says what y says, and "x and y" is just x.
  LirCompareCode code = compareCode(first);
  return code == LirCompareCode::SignedLess || code == LirCompareCode::SignedGreater ||
         code == LirCompareCode::UnsignedLess || code == LirCompareCode::UnsignedGreater;
}

/// The exponent of a constant power of two; -1 for other values.
int powerOfTwo(const FoldState& state, Id<LirNode> value) {
  if (!isIntConstant(state.optimizer, value)) return -1;
  // 64 gives 6 and 1 gives 0. INT64_MIN has a single bit, too, but is negative and gives -1.
  int64_t number = signedConstant(state.optimizer, value);
  return number > 0 && std::has_single_bit(uint64_t(number)) ? std::countr_zero(uint64_t(number))
                                                             : -1;
}

// Looks for the constant on the right. With 8 the exponent is 3: x * 8 becomes x << 3, the
// unsigned x / 8 becomes x >> 3 and x % 8 becomes x & 7. Signed division is left alone, as it
// rounds toward zero where a shift rounds down: -5 / 4 is -1, but -5 >> 2 is -2.
bool rewritePowerOfTwo(FoldState& state, Id<LirNode> id) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  int exponent = powerOfTwo(state, node.b);
  if (exponent < 1) return false;
  switch (node.kind) {
    case LirOpKind::Multiply: node.kind = LirOpKind::ShiftLeft; break;
    case LirOpKind::UnsignedDivide: node.kind = LirOpKind::LogicalShiftRight; break;
    case LirOpKind::UnsignedRemainder:
      node.kind = LirOpKind::And;
      node.b = makeIntConstant(optimizer, node.type, (int64_t(1) << exponent) - 1);
      return true;
    default: return false;
  }
  node.b = makeIntConstant(optimizer, node.type, exponent);
  return true;
}

bool isAnyOf(LirOpKind kind, std::initializer_list<LirOpKind> kinds) {
  for (LirOpKind candidate : kinds) {
    if (kind == candidate) return true;
  }
  return false;
}

/// Shifts of 64 bits take the low 6 bits of the distance on their own. Constants then get a
/// distance that all others who read them expect.
bool foldShiftDistance(FoldState& state, Id<LirNode> id) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  if (!isAnyOf(node.kind, {LirOpKind::ShiftLeft, LirOpKind::LogicalShiftRight,
                           LirOpKind::ArithmeticShiftRight}) ||
      bitsOf(node.type) != 64 || !optimizer.options.rotateLoops) {
    return false;
  }
  const LirNode& distance = state.at(node.b);
  if (distance.kind == LirOpKind::IntConstant) {
    // A distance of 70 becomes 6. One from 0 to 63 must not count as a change, or the same node
    // would be reported again on a later run.
    int64_t count = signedConstant(optimizer, node.b) & 63;
    if (isConstant(optimizer, node.b, count)) return false;
    node.b = makeIntConstant(optimizer, node.type, count);
    return true;
  }
  if (distance.kind != LirOpKind::And || !isConstant(optimizer, distance.b, 63)) return false;
  node.b = distance.a;
  return true;
}

/// "x >> n" with a mask that keeps just the bits which x had above n is the shift that brings
/// zeros.
bool foldMaskedShift(FoldState& state, Id<LirNode> id) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  const LirNode& shift = state.at(node.a);
  if (node.kind != LirOpKind::And || shift.kind != LirOpKind::ArithmeticShiftRight ||
      bitsOf(node.type) != 64 || !isIntConstant(optimizer, shift.b)) {
    return false;
  }
  // The signed shift fills the upper count bits with copies of the sign, and the mask has zeros
  // exactly there. For a count of 60 the mask is 15. A count of 0 brings in no such bits and is
  // refused. The caller has checked that node.b is a constant.
  int64_t count = signedConstant(optimizer, shift.b);
  if (count < 1 || count > 63 ||
      signedConstant(optimizer, node.b) != int64_t(UINT64_MAX >> count)) {
    return false;
  }
  node.kind = LirOpKind::LogicalShiftRight;
  node.b = shift.b;
  node.a = shift.a;
  return true;
}

// Tries its rules from top to bottom and stops at the first that fits, so a node takes one step in
// a run. The result then tells that something changed, and a further run can go on from the new
// form.
bool foldIntegerOperation(FoldState& state, Id<LirNode> id) {
  using enum LirOpKind;
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  if (foldShiftDistance(state, id)) return true;
  bool isConstantA = isIntConstant(optimizer, node.a);
  bool isConstantB = isIntConstant(optimizer, node.b);
  // With two constants the function ends here even if nothing could be computed, so the rules
  // below meet at most one constant operand.
  if (isConstantA && isConstantB) {
    std::optional<int64_t> value = evaluateIntBinary(
        node.kind, node.type, state.at(node.a).immediate, state.at(node.b).immediate);
    if (value) makeNodeConstant(state, id, *value);
    return value.has_value();
  }
  auto isNumber = [&optimizer](Id<LirNode> value, int64_t number) {
    return isConstant(optimizer, value, number);
  };
  // For differences and shifts 0 is neutral just on the right, which is why the rule for a 0 on
  // the left has a shorter list.
  if (isNumber(node.b, 0) && isAnyOf(node.kind, {Add, Subtract, Or, Xor, ShiftLeft,
                                                 LogicalShiftRight, ArithmeticShiftRight})) {
    replaceBy(state, id, node.a);
    return true;
  }
  // Widening with zeros leaves nothing above the width of the source: a value widened from 8 bits
  // and shifted right by 8 or more is 0.
  if (const LirNode& narrow = state.at(node.a);
      node.kind == LogicalShiftRight && isConstantB && narrow.kind == ZeroExtend &&
      signedConstant(optimizer, node.b) >= bitsOf(state.at(state.resolved(narrow.a)).type)) {
    makeNodeConstant(state, id, 0);
    return true;
  }
  // x - 5 becomes x + -5, so that the next rule can join sums and differences alike. INT64_MIN has
  // no opposite in 64 bits and stays a difference.
  if (node.kind == Subtract && isConstantB && signedConstant(optimizer, node.b) != INT64_MIN) {
    node.kind = Add;
    node.b = makeIntConstant(optimizer, node.type, -signedConstant(optimizer, node.b));
    return true;
  }
  // (x + 3) + 4 becomes x + 7. The inner sum is not changed, as it may have other users. The total
  // wraps just as the two additions would.
  if (const LirNode& sum = state.at(node.a);
      node.kind == Add && isConstantB && sum.kind == Add && isIntConstant(optimizer, sum.b)) {
    int64_t total =
        addWrapping(signedConstant(optimizer, sum.b), signedConstant(optimizer, node.b));
    node.a = sum.a;
    node.b = makeIntConstant(optimizer, node.type, truncateSigned(total, bitsOf(node.type)));
    return true;
  }
  if (isNumber(node.a, 0) && isAnyOf(node.kind, {Add, Or, Xor})) {
    replaceBy(state, id, node.b);
    return true;
  }
  if (isNumber(node.b, 1) && isAnyOf(node.kind, {Multiply, SignedDivide, UnsignedDivide})) {
    replaceBy(state, id, node.a);
    return true;
  }
  if (isNumber(node.a, 1) && node.kind == Multiply) {
    replaceBy(state, id, node.b);
    return true;
  }
  // A compare yields 0 or 1, so flipping the lowest bit gives the opposite compare, as "a == b"
  // turns into "a != b". The node becomes a compare of its own, and the old one stays for its
  // other users.
  if (const LirNode& compare = state.at(node.a);
      node.kind == Xor && isNumber(node.b, 1) && compare.kind == IntCompare) {
    node = {.kind = IntCompare,
            .type = compare.type,
            .code = int32_t(negatedCompare(compareCode(compare))),
            .a = compare.a,
            .b = compare.b};
    return true;
  }
  if ((isNumber(node.b, 0) || isNumber(node.a, 0)) && isAnyOf(node.kind, {Multiply, And})) {
    makeNodeConstant(state, id, 0);
    return true;
  }
  // "v > 0 and v != 0" is "v > 0". The two operands may stand in either order, hence the second
  // try with both exchanged.
  if (node.kind == And && compareImpliesNonZero(state, node.b, node.a)) {
    replaceBy(state, id, node.b);
    return true;
  }
  if (node.kind == And && compareImpliesNonZero(state, node.a, node.b)) {
    replaceBy(state, id, node.a);
    return true;
  }
  // rewritePowerOfTwo looks at the right side alone. It is sure to succeed after this exchange,
  // since the exponent is at least 1, so the operands do not change places without a change being
  // reported.
  if (node.kind == Multiply && powerOfTwo(state, node.a) > 0) {
    std::swap(node.a, node.b);
    isConstantB = true;
  }
  return isConstantB && (rewritePowerOfTwo(state, id) || foldMaskedShift(state, id));
}

bool isDefinedSymbolAddress(const FoldState& state, Id<LirNode> value) {
  const LirNode& node = state.at(value);
  if (node.kind != LirOpKind::SymbolAddress) return false;
  // Functions and globals have an address other than 0. For symbols of another kind no claim is
  // made, and foldIntCompare leaves their compares with 0 alone.
  LirSymbolKind kind = state.optimizer.module.symbols[node.symbol].kind;
  return kind == LirSymbolKind::Function || kind == LirSymbolKind::Global;
}

/// The plain remainder r behind "r < 0 ? r + d : r" with a positive constant d; none for anything
/// else. Both are 0 at the same time.
Id<LirNode> matchFlooredRemainder(const FoldState& state, Id<LirNode> value) {
  // For x = -5 and d = 8 the remainder r is -5 and the select yields 3. A negative r is greater
  // than -d, so r + d lies between 1 and d - 1 and cannot become 0. The compare, the sum and the
  // last operand must all refer to the same remainder, and the sum to the same divisor.
  const LirOptimizer& optimizer = state.optimizer;
  const LirNode& select = state.at(value);
  if (select.kind != LirOpKind::Select) return {};
  Id<LirNode> remainder = state.resolved(select.c);
  const LirNode& compare = state.at(state.resolved(select.a));
  const LirNode& sum = state.at(state.resolved(select.b));
  if (state.at(remainder).kind != LirOpKind::SignedRemainder ||
      compare.kind != LirOpKind::IntCompare || compareCode(compare) != LirCompareCode::SignedLess ||
      state.resolved(compare.a) != remainder ||
      !isConstant(optimizer, state.resolved(compare.b), 0)) {
    return {};
  }
  Id<LirNode> divisor = state.resolved(state.at(remainder).b);
  bool matches = isIntConstant(optimizer, divisor) && signedConstant(optimizer, divisor) >= 1 &&
                 sum.kind == LirOpKind::Add && state.resolved(sum.a) == remainder &&
                 state.resolved(sum.b) == divisor;
  return matches ? remainder : Id<LirNode>{};
}

/// Remainders by a power of two are what a mask leaves when they are rounded down.
bool foldFlooredRemainder(FoldState& state, Id<LirNode> id) {
  Id<LirNode> remainder = matchFlooredRemainder(state, id);
  if (!remainder) return false;
  Id<LirNode> divided = state.resolved(state.at(remainder).a);
  int exponent = powerOfTwo(state, state.resolved(state.at(remainder).b));
  if (exponent < 0) return false;
  LirNode& node = nodeAt(state.optimizer, id);
  // -5 ends in the bits 11111011, and with the mask 7 that leaves 3, the same as -5 + 8. A divisor
  // of 1 has the exponent 0 and the mask 0, which is its remainder for whatever number.
  node.kind = LirOpKind::And;
  node.a = divided;
  node.b = makeIntConstant(state.optimizer, node.type, (int64_t(1) << exponent) - 1);
  node.c = {};
  return true;
}

/// "x / d - (x % d < 0)" rounds down, as a shift does when d is a power of two.
bool foldFlooredQuotient(FoldState& state, Id<LirNode> id) {
  LirNode& node = nodeAt(state.optimizer, id);
  const LirNode& quotient = state.at(node.a);
  if (node.kind != LirOpKind::Subtract || quotient.kind != LirOpKind::SignedDivide) return false;
  Id<LirNode> divided = state.resolved(quotient.a);
  Id<LirNode> divisor = state.resolved(quotient.b);
  int exponent = powerOfTwo(state, divisor);
  const LirNode* adjustment = &state.at(node.b);
  // The compare may have been widened to the type of the quotient before it is taken off.
  if (adjustment->kind == LirOpKind::ZeroExtend) {
    adjustment = &state.at(state.resolved(adjustment->a));
  }
  if (exponent < 1 || adjustment->kind != LirOpKind::IntCompare ||
      compareCode(*adjustment) != LirCompareCode::SignedLess ||
      !isConstant(state.optimizer, state.resolved(adjustment->b), 0)) {
    return false;
  }
  // For -5 and 4 the quotient is -1 and the remainder is -1, so 1 is taken off and -2 results,
  // which is also -5 >> 2. The remainder must have the same dividend and divisor as the quotient,
  // or the adjustment would belong to another division.
  const LirNode& remainder = state.at(state.resolved(adjustment->a));
  if (remainder.kind != LirOpKind::SignedRemainder || state.resolved(remainder.a) != divided ||
      state.resolved(remainder.b) != divisor) {
    return false;
  }
  node.kind = LirOpKind::ArithmeticShiftRight;
  node.a = divided;
  node.b = makeIntConstant(state.optimizer, node.type, exponent);
  return true;
}

/// Whether the value is a letter of a text constant that is all ASCII.
bool isLetterOfConstant(const FoldState& state, Id<LirNode> value) {
  // Follows the value back through changes of width to the load of a byte, then through the sum
  // that forms its address to the load of the data pointer out of a known text object. ASCII bytes
  // are below 0x80, which answers the compare in foldIntCompare. The length is checked first and
  // so bounds what isAscii has to read.
  constexpr size_t maximumLetters = 256;
  const LirNode* letter = &state.at(value);
  while (letter->kind == LirOpKind::Truncate || letter->kind == LirOpKind::ZeroExtend) {
    letter = &state.at(state.resolved(letter->a));
  }
  if (letter->kind != LirOpKind::Load || letter->type != LirValueType::Int8) return false;
  const LirNode& place = state.at(state.resolved(letter->a));
  if (place.kind != LirOpKind::Add && place.kind != LirOpKind::Offset) return false;
  const LirNode& data = state.at(state.resolved(place.a));
  if (data.kind != LirOpKind::Load) return false;
  SplitAddress word = splitAddress(state.optimizer, state.resolved(data.a));
  const Text* text = findKnownText(state.optimizer, word.base);
  return text != nullptr && word.offset == TextObject::data &&
         text->view().size() <= maximumLetters && isAscii(text->view());
}

bool foldIntCompare(FoldState& state, Id<LirNode> id) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  LirCompareCode code = compareCode(node);
  bool isEquality = code == LirCompareCode::Equal || code == LirCompareCode::NotEqual;
  bool isZeroB = isConstant(optimizer, node.b, 0);
  if (isEquality && ((isZeroB && isDefinedSymbolAddress(state, node.a)) ||
                     (isConstant(optimizer, node.a, 0) && isDefinedSymbolAddress(state, node.b)))) {
    makeNodeConstant(state, id, code == LirCompareCode::NotEqual);
    return true;
  }
  const LirNode& a = state.at(node.a);
  if (isIntConstant(optimizer, node.a) && isIntConstant(optimizer, node.b)) {
    makeNodeConstant(state, id,
                     compareNumbers(code, a.immediate, state.at(node.b).immediate, bitsOf(a.type)));
    return true;
  }
  // One node on both sides is equal to itself, so comparing 0 with 0 gives the answer for its
  // value, too: 1 for "==" and "<=", 0 for "<".
  if (node.a == node.b) {
    makeNodeConstant(state, id, compareNumbers(code, 0, 0, 64));
    return true;
  }
  // Nothing is below 0 without a sign.
  bool isNeverBelow = code == LirCompareCode::UnsignedLess && isZeroB;
  bool isNeverAbove = code == LirCompareCode::UnsignedGreater && isConstant(optimizer, node.a, 0);
  // Without a sign "x >= 0" and "0 <= x" hold for whatever x, while "x < 0" and "0 > x" do not.
  // The constant is therefore 1 unless one of the latter two was met.
  if (isNeverBelow || isNeverAbove || (code == LirCompareCode::UnsignedGreaterOrEqual && isZeroB) ||
      (code == LirCompareCode::UnsignedLessOrEqual && isConstant(optimizer, node.a, 0))) {
    makeNodeConstant(state, id, !isNeverBelow && !isNeverAbove);
    return true;
  }
  // From here on the constant is expected on the right; compares that have it on the left are left
  // as they are.
  if (!isIntConstant(optimizer, node.b)) return false;
  int64_t value = signedConstant(optimizer, node.b);
  // A signed remainder takes the sign of its dividend, so with a dividend that is not negative it
  // is at least 0. An unsigned one is smaller than its divisor, and a positive divisor keeps the
  // top bit clear. "r < 0" is then 0 and "r >= 0" is 1.
  bool isRemainder = a.kind == LirOpKind::UnsignedRemainder ||
                     (a.kind == LirOpKind::SignedRemainder && hasNonNegativeDividend(a));
  if (isZeroB && isRemainder && isIntConstant(optimizer, a.b) &&
      signedConstant(optimizer, a.b) > 0 &&
      (code == LirCompareCode::SignedLess || code == LirCompareCode::SignedGreaterOrEqual)) {
    makeNodeConstant(state, id, code == LirCompareCode::SignedGreaterOrEqual);
    return true;
  }
  if (code == LirCompareCode::UnsignedLess && value == 0x80 && isLetterOfConstant(state, node.a)) {
    makeNodeConstant(state, id, 1);
    return true;
  }
  if (!isEquality) return false;
  // Constants begin with more references than are ever let go.
  if (value == 1 && a.kind == LirOpKind::Load && findKnownText(optimizer, state.resolved(a.a))) {
    makeNodeConstant(state, id, code == LirCompareCode::NotEqual);
    return true;
  }
  if (isZeroB) {
    Id<LirNode> remainder = matchFlooredRemainder(state, node.a);
    // The select may lose its last user by this, as the plain remainder answers the question
    // alone.
    if (remainder) node.a = remainder;
    return bool(remainder);
  }
  // With a single bit in the mask x & 8 is either 0 or 8, so "(x & 8) == 8" is "(x & 8) != 0". The
  // new compare has 0 on the right and does not match this rule again.
  if (value > 0 && std::has_single_bit(uint64_t(value)) && a.kind == LirOpKind::And &&
      isConstant(optimizer, a.b, value)) {
    node.code =
        int32_t(code == LirCompareCode::Equal ? LirCompareCode::NotEqual : LirCompareCode::Equal);
    node.b = makeIntConstant(optimizer, state.at(node.b).type, 0);
    return true;
  }
  return false;
}

/// The value whose opposite this is. May take the minus off a factor of a product that has no other
/// user.
Id<LirNode> negatedOperandOf(FoldState& state, Id<LirNode> value) {
  // For -x this is x. For (-x) * y the product itself becomes x * y and is returned, so the caller
  // has to take the result with the opposite sign. That is allowed for a product with exactly one
  // counted use, as another user would see the sign change. The count then drops to 0, and a
  // second call does not take the product again.
  value = state.resolved(value);
  LirNode& node = nodeAt(state.optimizer, value);
  if (node.kind == LirOpKind::FloatNegate) return state.resolved(node.a);
  if (!isProduct(node.kind)) return {};
  int64_t* uses = state.productUses.find(value);
  if (uses == nullptr || *uses != 1) return {};
  for (Id<LirNode>* operand : {&node.a, &node.b}) {
    const LirNode& factor = state.at(state.resolved(*operand));
    if (factor.kind != LirOpKind::FloatNegate) continue;
    *operand = state.resolved(factor.a);
    *uses = 0;
    return value;
  }
  return {};
}

// a + -b becomes a - b, a - -b becomes a + b, and -a + b becomes b - a.
bool foldFloatSum(FoldState& state, Id<LirNode> id) {
  LirNode& node = nodeAt(state.optimizer, id);
  bool isAdd = node.kind == LirOpKind::FloatAdd;
  LirOpKind opposite = isAdd ? LirOpKind::FloatSubtract : LirOpKind::FloatAdd;
  if (Id<LirNode> negated = negatedOperandOf(state, node.b)) {
    node.kind = opposite;
    node.b = negated;
    return true;
  }
  // This has to come before the second search, because negatedOperandOf may change a product while
  // it looks. For -a - b, swapping the kind and the operands would not help.
  if (!isAdd) return false;
  Id<LirNode> negated = negatedOperandOf(state, node.a);
  if (!negated) return false;
  node.kind = opposite;
  node.a = node.b;
  node.b = negated;
  return true;
}

// The type of the arguments sets the precision. foldFloatOperation passes floats for 32-bit nodes,
// so the result is rounded to that type and not to double. Division is the one kind left for the
// default.
double evaluateFloatBinary(LirOpKind kind, auto a, auto b) {
  switch (kind) {
    case LirOpKind::FloatAdd: return a + b;
    case LirOpKind::FloatSubtract: return a - b;
    case LirOpKind::FloatMultiply: return a * b;
    default: return a / b;
  }
}

// Leaves the node untouched when it refuses a value, and its callers hand that on as "nothing
// changed".
bool makeNodeFloatConstant(FoldState& state, Id<LirNode> id, double value) {
  if (value != value) return false;  // machines disagree about the bits
  LirNode& node = nodeAt(state.optimizer, id);
  node.kind = LirOpKind::FloatConstant;
  // Both sides of the choice have the common type double, so the bits of a double are stored for
  // 32-bit nodes as well. Their value is rounded to float first.
  node.immediate =
      std::bit_cast<int64_t>(node.type == LirValueType::Float32 ? float(value) : value);
  node.a = node.b = {};
  node.code = 0;
  return true;
}

/// Of constants; division by a power of two becomes a product, which is exact, too.
bool foldFloatOperation(FoldState& state, Id<LirNode> id) {
  LirNode& node = nodeAt(state.optimizer, id);
  const LirNode& b = state.at(node.b);
  if (b.kind != LirOpKind::FloatConstant) return false;
  double second = lirFloatValue(b);
  if (state.at(node.a).kind == LirOpKind::FloatConstant) {
    double first = lirFloatValue(state.at(node.a));
    return makeNodeFloatConstant(state, id,
                                 node.type == LirValueType::Float32
                                     ? evaluateFloatBinary(node.kind, float(first), float(second))
                                     : evaluateFloatBinary(node.kind, first, second));
  }
  // frexp gives a power of two the fraction 0.5: 8 is 0.5 * 2^4, and x / 8 becomes x * 0.125. Zero
  // and infinity have other fractions and fail the test. The limit of 100 keeps the reciprocal
  // within the normal range of a 32-bit float. The exponent is filled in before it is read,
  // because "||" goes from left to right.
  int exponent = 0;
  if (node.kind != LirOpKind::FloatDivide || std::abs(std::frexp(second, &exponent)) != 0.5 ||
      std::abs(exponent) > 100) {
    return false;
  }
  node.kind = LirOpKind::FloatMultiply;
  node.b = makeFloatConstant(state.optimizer, node.type, 1 / second);
  return true;
}

bool foldFloatCompare(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  const LirNode& a = state.at(node.a);
  const LirNode& b = state.at(node.b);
  if (a.kind != LirOpKind::FloatConstant || b.kind != LirOpKind::FloatConstant) return false;
  makeNodeConstant(state, id, compareFloats(compareCode(node), lirFloatValue(a), lirFloatValue(b)));
  return true;
}

bool foldIntegerToFloat(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  if (!isIntConstant(state.optimizer, node.a)) return false;
  int64_t value = signedConstant(state.optimizer, node.a);
  // Larger ones would be rounded, to a 32-bit float twice.
  if (node.kind == LirOpKind::UnsignedToFloat && value < 0) return false;
  // A 32-bit float holds whole numbers exactly up to 2^24; 2^24 + 1 is the first that it has to
  // round.
  constexpr int64_t limit = int64_t(1) << 24;
  if (value > limit || value < -limit) return false;
  return makeNodeFloatConstant(state, id, double(value));
}

bool foldOffset(FoldState& state, Id<LirNode> id) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  if (!isIntConstant(optimizer, node.b)) return false;
  if (isConstant(optimizer, node.b, 0)) {
    replaceBy(state, id, node.a);
    return true;
  }
  // (p + 8) + 16 becomes p + 24, and the inner offset stays for other users.
  const LirNode& inner = state.at(node.a);
  if (inner.kind != LirOpKind::Offset || !isIntConstant(optimizer, inner.b)) return false;
  int64_t sum = addWrapping(state.at(inner.b).immediate, state.at(node.b).immediate);
  node.a = inner.a;
  node.b = makeIntConstant(optimizer, LirValueType::Int64, sum);
  return true;
}

/// Asks for what a truth value was chosen by.
bool foldChosenCondition(FoldState& state, LirNode& branch) {
  const LirNode& choice = state.at(branch.a);
  if (choice.kind != LirOpKind::Select || !isIntConstant(state.optimizer, choice.b) ||
      !isIntConstant(state.optimizer, choice.c)) {
    return false;
  }
  // One constant has to be 0 and the other not. "c ? 1 : 0" lets the branch ask c directly, and "c
  // ? 0 : 1" does the same with the two ways exchanged. If both lead the same way, nothing is
  // changed here.
  bool whenTrue = !isConstant(state.optimizer, choice.b, 0);
  if (whenTrue != isConstant(state.optimizer, choice.c, 0)) return false;
  if (!whenTrue) std::swap(branch.target, branch.falseTarget);
  branch.a = state.resolved(choice.a);
  return true;
}

/// Behind "not x" the two ways change places.
bool foldNegatedCondition(FoldState& state, LirNode& branch) {
  const LirNode& negated = state.at(branch.a);
  Id<LirNode> value = state.resolved(negated.a);
  // The value must be a flag. For 2 the xor gives 3, which counts as true just like 2 itself, so
  // exchanging the ways would send control to the wrong block.
  if (negated.kind != LirOpKind::Xor ||
      !isConstant(state.optimizer, state.resolved(negated.b), 1) ||
      !isFlag(state.optimizer, value)) {
    return false;
  }
  std::swap(branch.target, branch.falseTarget);
  branch.a = value;
  return true;
}

bool foldConditionalBranch(FoldState& state, Id<LirNode> id, Id<LirBlock> block) {
  LirOptimizer& optimizer = state.optimizer;
  LirNode& node = nodeAt(optimizer, id);
  // Both folds keep the pair of blocks that the branch leads to, so no phi has to change.
  if (foldChosenCondition(state, node) || foldNegatedCondition(state, node)) return true;
  if (!isIntConstant(optimizer, node.a)) return false;
  bool holds = !isConstant(optimizer, node.a, 0);
  Id<LirBlock> taken = holds ? node.target : node.falseTarget;
  Id<LirBlock> dropped = holds ? node.falseTarget : node.target;
  node.kind = LirOpKind::Branch;
  node.a = {};
  node.target = taken;
  node.falseTarget = {};
  node.immediate = 0;
  // The way that is gone must also leave the phis of its block. If both ways led to the same
  // block, control still comes there from this one, and the entry has to stay.
  if (taken != dropped) dropPhiIncoming(optimizer, dropped, block);
  return true;
}

/// "x < 0 ? 1 : 0" is the sign bit of x.
bool foldSignBit(FoldState& state, Id<LirNode> id) {
  LirNode& node = nodeAt(state.optimizer, id);
  const LirNode& compare = state.at(node.a);
  auto isNumber = [&state](Id<LirNode> value, int64_t number) {
    return isConstant(state.optimizer, state.resolved(value), number);
  };
  if (compare.kind != LirOpKind::IntCompare || bitsOf(node.type) != 64 ||
      state.at(state.resolved(compare.a)).type != node.type || !isNumber(compare.b, 0)) {
    return false;
  }
  // "x >= 0 ? 0 : 1" is the same number with its ways exchanged. Shifting by 63 without a sign
  // brings the top bit down to the lowest place: -5 gives 1 and 5 gives 0. As x itself is shifted,
  // its type had to match the type of the result.
  bool isLess = compareCode(compare) == LirCompareCode::SignedLess;
  if (!isLess && compareCode(compare) != LirCompareCode::SignedGreaterOrEqual) return false;
  if (!isNumber(isLess ? node.b : node.c, 1) || !isNumber(isLess ? node.c : node.b, 0)) {
    return false;
  }
  node.kind = LirOpKind::LogicalShiftRight;
  node.a = state.resolved(compare.a);
  node.b = makeIntConstant(state.optimizer, node.type, 63);
  node.c = {};
  return true;
}

/// Whether the value is 0 or 1 whichever way control came. Others may be any number that is not 0.
bool isTruthNumber(const FoldState& state, Id<LirNode> value, int depth = 0) {
  // Selects and phis are followed three levels deep. The limit also ends the search in a loop,
  // where a phi can lead back to itself; the answer is then no.
  constexpr int maximumDepth = 3;
  value = state.resolved(value);
  const LirNode& node = state.at(value);
  auto isTruth = [&](Id<LirNode> operand) { return isTruthNumber(state, operand, depth + 1); };
  switch (node.kind) {
    case LirOpKind::IntConstant: return node.immediate == 0 || node.immediate == 1;
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare: return true;
    case LirOpKind::Load: return readsFlag(node);
    case LirOpKind::Select: return depth < maximumDepth && isTruth(node.b) && isTruth(node.c);
    case LirOpKind::Phi:
      return depth < maximumDepth &&
             std::ranges::all_of(lirOperands(state.optimizer.module, node), isTruth);
    default: return false;
  }
}

/// Takes a truth value that comes from memory or several ways lead to as the number that it is.
bool foldTruthNumber(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  // "b ? 1 : 0" is b itself if b is 0 or 1, and widening it is enough. A value of 7 has to give 1
  // but would stay 7, which is why isTruthNumber must agree. Results of 8 bits or fewer are left
  // out.
  LirOpKind kind = state.at(state.resolved(node.a)).kind;
  if ((kind != LirOpKind::Phi && kind != LirOpKind::Load) || bitsOf(node.type) <= 8 ||
      !isConstant(state.optimizer, node.b, 1) || !isConstant(state.optimizer, node.c, 0) ||
      !isTruthNumber(state, node.a)) {
    return false;
  }
  LirNode& extension = state.optimizer.module.nodes[id];
  extension.kind = LirOpKind::ZeroExtend;
  extension.b = extension.c = {};
  return true;
}

bool foldSelect(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  if (isIntConstant(state.optimizer, node.a)) {
    replaceBy(state, id, isConstant(state.optimizer, node.a, 0) ? node.c : node.b);
    return true;
  }
  // Two different values may still form a known pattern. The first fold that fits rewrites the
  // node, and the ones behind it are then not asked.
  if (node.b != node.c) {
    return foldFlooredRemainder(state, id) || foldSignBit(state, id) || foldTruthNumber(state, id);
  }
  replaceBy(state, id, node.b);
  return true;
}

bool foldConversion(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  if (!isIntConstant(state.optimizer, node.a)) return false;
  const LirNode& constant = state.at(node.a);
  int64_t value = signedConstant(state.optimizer, node.a);
  // signedConstant suits SignExtend, while ZeroExtend needs the number as its source type shows it
  // without a sign: -1 in 8 bits becomes 255. Truncate needs nothing here, because
  // makeNodeConstant cuts the value to the new width.
  if (node.kind == LirOpKind::ZeroExtend) {
    value = int64_t(truncateUnsigned(uint64_t(value), bitsOf(constant.type)));
  }
  makeNodeConstant(state, id, value);
  return true;
}

/// The bits of a constant, and of what was cast before.
bool foldBitCast(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  const LirNode& value = state.at(node.a);
  // A cast back to the first type cancels both casts, so the value from before them is used.
  if (value.kind == LirOpKind::BitCast && state.at(state.resolved(value.a)).type == node.type) {
    replaceBy(state, id, state.resolved(value.a));
    return true;
  }
  // NAN stands for "no constant", so one check turns away other kinds of nodes and constants that
  // are NaN. A 32-bit float is narrowed before its bits are taken: 1.0 gives 0x3F800000 and not
  // half of a double.
  double number = value.kind == LirOpKind::FloatConstant ? lirFloatValue(value) : NAN;
  if (number != number || isFloat(node.type)) return false;
  makeNodeConstant(state, id,
                   value.type == LirValueType::Float32 ? std::bit_cast<int32_t>(float(number))
                                                       : std::bit_cast<int64_t>(number));
  return true;
}

/// The bytes at the address in data that `makeConstantData` has made, or in the size and count of a
/// text constant; empty for all others.
std::span<const uint8_t> findConstantBytes(const FoldState& state, Id<LirNode> from, int64_t size) {
  SplitAddress address = splitAddress(state.optimizer, state.resolved(from));
  const LirNode& base = state.at(address.base);
  if (base.kind != LirOpKind::SymbolAddress) return {};
  const LirSymbol& symbol = state.optimizer.module.symbols[base.symbol];
  // In a text object the whole range that is read must lie between the size field and the hash
  // field. A read that reaches into the hash is refused.
  bool isTextSize = address.offset >= TextObject::size &&
                    address.offset + size <= TextObject::hash &&  // which stands behind the count
                    state.optimizer.module.stringObjects.contains(base.symbol);
  bool isConstant = isTextSize || symbol.name.view().starts_with(constantDataPrefix);
  if (!isConstant || symbol.row < 0) return {};
  const Bytes& data = state.optimizer.module.globals[{symbol.row}].bytes;
  // For 16 bytes of data and a size of 8 the offsets 0 to 8 are accepted. The span refers to the
  // bytes of the global and does not copy them.
  if (address.offset < 0 || address.offset > int64_t(data.size()) - size) return {};
  return std::span(data).subspan(size_t(address.offset), size_t(size));
}

/// A copy of bytes that are all the same needs no data.
bool foldConstantCopy(FoldState& state, Id<LirNode> id) {
  LirNode& node = state.optimizer.module.nodes[id];
  std::span<const uint8_t> data = findConstantBytes(state, node.b, node.immediate);
  if (data.empty() || std::ranges::any_of(data, [&](uint8_t byte) { return byte != data[0]; })) {
    return false;
  }
  // The number of bytes stays in immediate, where foldFilledMemory puts it for a Fill, too. The
  // source in b is dropped, and its one repeated byte moves to code.
  node.kind = LirOpKind::Fill;
  node.b = {};
  node.code = data[0];
  return true;
}

/// Memory that is filled with a known number of known bytes needs no routine.
bool foldFilledMemory(FoldState& state, Id<LirNode> id) {
  LirNode& node = state.optimizer.module.nodes[id];
  if (LirIntrinsicKind(node.code) != LirIntrinsicKind::FillMemory) return false;
  auto operand = [&](int64_t i) {
    return state.resolved(lirOperand(state.optimizer.module, node, i));
  };
  const LirNode& byte = state.at(operand(1));
  const LirNode& count = state.at(operand(2));
  Id<LirNode> address = operand(0);
  // The operands are the address, the byte and the count, in this order. Without a constant count
  // of at least 1 and an address of pointer type the intrinsic stays.
  if (byte.kind != LirOpKind::IntConstant || count.kind != LirOpKind::IntConstant ||
      count.immediate < 1 || state.at(address).type != LirValueType::Pointer) {
    return false;
  }
  node.immediate = count.immediate;
  // The cast keeps the low 8 bits, so a byte of -1 is stored as 255, the same form that
  // foldConstantCopy uses.
  node.code = uint8_t(byte.immediate);
  node.kind = LirOpKind::Fill;
  node.a = address;
  node.operands = {};
  return true;
}

bool foldConstantLoad(FoldState& state, Id<LirNode> id) {
  const LirNode& node = state.at(id);
  std::span<const uint8_t> data = findConstantBytes(state, node.a, sizeOf(node.type));
  if (data.empty()) return false;
  // Integers are read with their sign, the form in which makeNodeConstant keeps them. A float that
  // is NaN stays a load, because makeNodeFloatConstant refuses it, and so do types without a case
  // here, such as pointers.
  switch (node.type) {
    case LirValueType::Float32: return makeNodeFloatConstant(state, id, readRecord<float>(data, 0));
    case LirValueType::Float64:
      return makeNodeFloatConstant(state, id, readRecord<double>(data, 0));
    case LirValueType::Int8: makeNodeConstant(state, id, readRecord<int8_t>(data, 0)); return true;
    case LirValueType::Int16:
      makeNodeConstant(state, id, readRecord<int16_t>(data, 0));
      return true;
    case LirValueType::Int32:
      makeNodeConstant(state, id, readRecord<int32_t>(data, 0));
      return true;
    case LirValueType::Int64:
      makeNodeConstant(state, id, readRecord<int64_t>(data, 0));
      return true;
    default: return false;
  }
}

// Expects resolved operands, which foldConstants provides. Where two folds are joined by "||", the
// second runs only if the first left the node alone. The pattern of a rounded quotient is thus
// tried when no rule of foldIntegerOperation fits.
bool foldConstantOperation(FoldState& state, Id<LirNode> id, Id<LirBlock> block) {
  const LirNode& node = state.at(id);
  if (isIntegerOperation(node.kind)) {
    return foldIntegerOperation(state, id) || foldFlooredQuotient(state, id);
  }
  switch (node.kind) {
    case LirOpKind::Offset: return foldOffset(state, id);
    case LirOpKind::Load: return foldConstantLoad(state, id);
    case LirOpKind::Copy: return foldConstantCopy(state, id);
    case LirOpKind::Intrinsic: return foldFilledMemory(state, id);
    case LirOpKind::FloatAdd:
    case LirOpKind::FloatSubtract: return foldFloatOperation(state, id) || foldFloatSum(state, id);
    case LirOpKind::FloatMultiply:
    case LirOpKind::FloatDivide: return foldFloatOperation(state, id);
    case LirOpKind::FloatCompare: return foldFloatCompare(state, id);
    case LirOpKind::SignedToFloat:
    case LirOpKind::UnsignedToFloat: return foldIntegerToFloat(state, id);
    case LirOpKind::FloatNegate:
      if (state.at(node.a).kind == LirOpKind::FloatConstant) {
        return makeNodeFloatConstant(state, id, -lirFloatValue(state.at(node.a)));
      }
      if (state.at(node.a).kind != LirOpKind::FloatNegate) return false;
      replaceBy(state, id, state.resolved(state.at(node.a).a));
      return true;
    case LirOpKind::IntCompare: return foldIntCompare(state, id);
    case LirOpKind::Truncate:
    case LirOpKind::ZeroExtend:
    case LirOpKind::SignExtend: return foldConversion(state, id);
    case LirOpKind::BitCast: return foldBitCast(state, id);
    case LirOpKind::Select: return foldSelect(state, id);
    case LirOpKind::ConditionalBranch: return foldConditionalBranch(state, id, block);
    default: return false;
  }
}

/// Whether a factor was negated in another block, as before a loop. That costs nothing, and sums
/// that stay alike can be computed in pairs. Asks for the marks of `countProductUses`.
bool hasOuterNegation(const LirOptimizer& optimizer, Id<LirNode> product) {
  const LirNode& node = nodeAt(optimizer, product);
  // The nodes of one block share a mark, so a different mark means that the negation stands in
  // another block. Such a product gets no entry in the counts, and negatedOperandOf then passes it
  // by.
  return std::ranges::any_of(std::array{node.a, node.b}, [&](Id<LirNode> operand) {
    Id<LirNode> factor = resolveValue(optimizer, operand);
    return nodeAt(optimizer, factor).kind == LirOpKind::FloatNegate &&
           optimizer.mark[factor] != optimizer.mark[product];
  });
}

ProductUses countProductUses(LirOptimizer& optimizer) {
  bool hasNegation = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    optimizer.lastMark++;
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      hasNegation |= nodeAt(optimizer, node).kind == LirOpKind::FloatNegate;
      optimizer.mark[node] = optimizer.lastMark;
    }
  }
  ProductUses uses;
  // Without a negation there is no minus to take off. The walk over the uses is saved, and with
  // the empty map negatedOperandOf changes no product.
  if (!hasNegation) return uses;
  forEachUse(optimizer, [&](Id<LirNode> used, Id<LirNode>) {
    // Uses are counted for the value they resolve to, as negatedOperandOf looks products up that
    // way.
    Id<LirNode> value = resolveValue(optimizer, used);
    if (isProduct(nodeAt(optimizer, value).kind) && !hasOuterNegation(optimizer, value))
      uses[value]++;
  });
  return uses;
}

}  // namespace

// With a NaN on either side C++ makes "!=" true and the other five compares false.
bool compareFloats(LirCompareCode code, double a, double b) {
  switch (code) {
    case LirCompareCode::FloatEqual: return a == b;
    case LirCompareCode::FloatNotEqual: return a != b;
    case LirCompareCode::FloatLess: return a < b;
    case LirCompareCode::FloatLessOrEqual: return a <= b;
    case LirCompareCode::FloatGreater: return a > b;
    default: return a >= b;
  }
}

// Cuts both numbers to the width before it compares them, so bits above it do not matter. In 8
// bits 255 is -1 with a sign: "255 < 1" holds for SignedLess and fails for UnsignedLess.
bool compareNumbers(LirCompareCode code, int64_t a, int64_t b, int bits) {
  int64_t signedA = truncateSigned(a, bits);
  int64_t signedB = truncateSigned(b, bits);
  uint64_t unsignedA = truncateUnsigned(uint64_t(a), bits);
  uint64_t unsignedB = truncateUnsigned(uint64_t(b), bits);
  switch (code) {
    case LirCompareCode::Equal: return signedA == signedB;
    case LirCompareCode::NotEqual: return signedA != signedB;
    case LirCompareCode::SignedLess: return signedA < signedB;
    case LirCompareCode::SignedLessOrEqual: return signedA <= signedB;
    case LirCompareCode::SignedGreater: return signedA > signedB;
    case LirCompareCode::SignedGreaterOrEqual: return signedA >= signedB;
    case LirCompareCode::UnsignedLess: return unsignedA < unsignedB;
    case LirCompareCode::UnsignedLessOrEqual: return unsignedA <= unsignedB;
    case LirCompareCode::UnsignedGreater: return unsignedA > unsignedB;
    default: return unsignedA >= unsignedB;
  }
}

bool foldConstants(LirOptimizer& optimizer) {
  // The uses are counted before the first fold, since negatedOperandOf relies on the counts from
  // the start and replaceBy only adds to them.
  FoldState state{optimizer, countProductUses(optimizer)};
  bool changed = false;
  for (Id<LirBlock> block : currentBlocks(optimizer)) {
    for (Id<LirNode> node : nodesOf(optimizer, block)) {
      // Folds compare ids, as in "node.a == node.b", and would miss equal values if an operand
      // still named a node that has been replaced.
      resolveOperands(optimizer, node);
      changed |= foldConstantOperation(state, node, block);
    }
  }
  placeNewConstants(optimizer);
  return changed;
}

}  // namespace rung
