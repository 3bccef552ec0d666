/*
 * Computes values of expressions at compile time, and tells from the tree alone which expressions
 * are literal arithmetic. foldConstant switches on the node kind and recurses through foldUnary
 * and foldBinary; it reads the types stored in nodeInfo, so the expression has to be checked
 * first. foldIntegerBinary knows 64 bits and no narrower width, which is why foldBinary passes its
 * result on to fitsType. The shape tests look at no types and can therefore run before the check.
 */
#include "check/constant_folding.h"

#include <limits>

#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

constexpr int64_t smallestInt = std::numeric_limits<int64_t>::min();

ConstantValue notConstant(Id<Type> type) { return {.type = type}; }

ConstantValue newInteger(int64_t value, Id<Type> type) {
  return {.tag = ConstantTag::Integer, .type = type, .value = value};
}

ConstantValue newFloat(const CompilationContext& context, double value, Id<Type> type) {
  // Rounding through float keeps a folded F32 at the precision of its type: 0.1 becomes about
  // 0.10000000149.
  if (type && typeKindOf(context, type) == TypeKind::F32) value = double(float(value));
  return {.tag = ConstantTag::Float, .type = type, .floating = value};
}

// Without a type the answer is false, so an untyped integer is treated as signed.
bool isUnsigned(const CompilationContext& context, Id<Type> type) {
  return type && isUnsignedIntegerType(context, type);
}

/// Whether the 64 bits are a number of the type.
bool fitsType(const CompilationContext& context, int64_t value, Id<Type> type) {
  // Without an integer type there is no width to keep to, and any value passes. Otherwise the
  // value must survive being cut to the width: 300 cut to 8 unsigned bits is 44, so it does not
  // fit into u8, while 200 stays 200.
  if (!type || !isIntegerType(context, type)) return true;
  int width = integerBitWidth(context, type);
  if (isUnsigned(context, type)) return truncateUnsigned(uint64_t(value), width) == uint64_t(value);
  return truncateSigned(value, width) == value;
}

std::optional<double> foldFloatBinary(TokenKind operation, double a, double b) {
  switch (operation) {
    case TokenKind::Plus: return a + b;
    case TokenKind::Minus: return a - b;
    case TokenKind::Star: return a * b;
    case TokenKind::Slash: return a / b;
    // Other operators, such as // and %, are not folded for floats.
    default: return {};
  }
}

// Comparisons are left out because they yield a bool, not a number.
bool isFoldableOperator(TokenKind operation) {
  return isOperator(operation) && !isComparison(operation);
}

ConstantValue foldUnary(const CompilationContext& context, const SyntaxNode& node, Id<Type> type) {
  ConstantValue operand = foldConstant(context, node.childA);
  bool isMinus = node.operation == TokenKind::Minus;
  if (operand.tag == ConstantTag::Float && isMinus)
    return newFloat(context, -operand.floating, type);
  if (operand.tag != ConstantTag::Integer) return notConstant(type);
  int64_t value = isMinus ? negateWrapping(operand.value) : ~operand.value;
  // The literal 9223372036854775808 does not fit into a signed 64-bit number and arrives as
  // smallestInt with the flag set. Behind a minus it is accepted, because negating it with
  // wraparound gives smallestInt again, which is the right result. Other flagged operands give no
  // constant.
  if (operand.isOutOfRange && !(isMinus && operand.value == smallestInt)) return notConstant(type);
  if (isUnsigned(context, type)) {
    // In 64 bits ~0 is -1; cut to the 8 bits of u8 it is 255. Without this step fitsType would
    // refuse it.
    value = int64_t(truncateUnsigned(uint64_t(value), integerBitWidth(context, type)));
  }
  return fitsType(context, value, type) ? newInteger(value, type) : notConstant(type);
}

ConstantValue foldBinary(const CompilationContext& context, const SyntaxNode& node, Id<Type> type) {
  ConstantValue a = foldConstant(context, node.childA);
  ConstantValue b = foldConstant(context, node.childB);
  // A flagged literal holds a wrapped negative number, so arithmetic with it would give a wrong
  // value.
  if (a.isOutOfRange || b.isOutOfRange) return notConstant(type);
  if (a.tag == ConstantTag::Integer && b.tag == ConstantTag::Integer) {
    // A count that is too large is taken modulo the width when the program runs.
    if (isShift(node.operation) && type &&
        uint64_t(b.value) >= uint64_t(integerBitWidth(context, type))) {
      // The cast to uint64_t makes a negative count huge, so one comparison covers both ends: for
      // an 8-bit type the counts 0 to 7 go on, while 9 and -1 stop here.
      return notConstant(type);
    }
    std::optional<int64_t> value =
        foldIntegerBinary(node.operation, a.value, b.value, isUnsigned(context, type));
    // The operation was exact in 64 bits but may still leave the type: 200 + 100 is 300, which is
    // no u8.
    return value && fitsType(context, *value, type) ? newInteger(*value, type) : notConstant(type);
  }
  auto asFloat = [&](const ConstantValue& side) {
    return side.tag == ConstantTag::Float ? side.floating : double(side.value);
  };
  auto isNumber = [](const ConstantValue& side) {
    return side.tag == ConstantTag::Float || side.tag == ConstantTag::Integer;
  };
  // Two integers have returned above, so at least one side is a float from here on, and an integer
  // on the other side is widened to double.
  if (!isNumber(a) || !isNumber(b)) return notConstant(type);
  std::optional<double> value = foldFloatBinary(node.operation, asFloat(a), asFloat(b));
  return value ? newFloat(context, *value, type) : notConstant(type);
}

}  // namespace

ConstantValue foldConstant(const CompilationContext& context, Id<SyntaxNode> id) {
  const SyntaxNode& node = context.tree.nodes[id];
  const NodeInfo& info = context.nodeInfo[id];
  Id<Type> type = info.type;
  switch (node.kind) {
    case NodeKind::IntegerExpr: {
      if (type && isFloatType(context, type)) {
        // The 64 bits are read as unsigned, so a literal of 2^63 or more stays positive as a
        // float.
        return newFloat(context, double(uint64_t(node.intValue)), type);
      }
      ConstantValue value = newInteger(node.intValue, type);
      // A set top bit means that the literal is above 2^63 - 1. The value is flagged and not
      // dropped, because foldUnary needs it to form the smallest integer.
      value.isOutOfRange = node.intValue < 0 && !isUnsigned(context, type) &&
                           !hasNodeFact(info, NodeFact::ReinterpretedLiteral);
      return value;
    }
    case NodeKind::FloatExpr: return newFloat(context, node.floatValue(), type);
    case NodeKind::BoolExpr:
      return {.tag = ConstantTag::Bool, .type = type, .value = node.intValue};
    case NodeKind::StringExpr: return {.tag = ConstantTag::String, .text = node.text, .type = type};
    case NodeKind::MemberExpr:
    case NodeKind::CallExpr: {
      if (info.resolution != NodeResolution::Constant) return notConstant(type);
      ConstantValue value = context.nodeInfo.constants[info.constant];
      // A recorded constant may have no type of its own; it then takes the type of the expression.
      if (!value.type) value.type = type;
      return value;
    }
    case NodeKind::UnaryExpr: return foldUnary(context, node, type);
    case NodeKind::BinaryExpr: return foldBinary(context, node, type);
    default: return notConstant(type);
  }
}

// For an unsigned type a and b are bit patterns, and so is the result: -1 stands for 2^64 - 1, and
// -1 / 2 gives 9223372036854775807.
std::optional<int64_t> foldIntegerBinary(TokenKind operation, int64_t a, int64_t b,
                                         bool isUnsignedType) {
  uint64_t ua = uint64_t(a);
  uint64_t ub = uint64_t(b);
  // The overflow builtins judge by the type of the result they are given, so the same lambda is
  // run on either the signed or the unsigned set of operands. They return true on overflow, which
  // becomes an empty result.
  auto exact = [&](auto overflows) -> std::optional<int64_t> {
    int64_t result = 0;
    uint64_t unsignedResult = 0;
    if (isUnsignedType ? overflows(ua, ub, &unsignedResult) : overflows(a, b, &result)) return {};
    return isUnsignedType ? int64_t(unsignedResult) : result;
  };
  switch (operation) {
    case TokenKind::Plus:
      return exact([](auto x, auto y, auto* sum) { return __builtin_add_overflow(x, y, sum); });
    case TokenKind::Minus:
      return exact([](auto x, auto y, auto* rest) { return __builtin_sub_overflow(x, y, rest); });
    case TokenKind::Star:
      if (a == smallestInt && !isUnsignedType) return {};
      return exact([](auto x, auto y, auto* all) { return __builtin_mul_overflow(x, y, all); });
    case TokenKind::Slash:
    case TokenKind::SlashSlash:
    case TokenKind::Percent: {
      if (b == 0) return {};
      if (isUnsignedType) return int64_t(operation == TokenKind::Percent ? ua % ub : ua / ub);
      // The quotient would be 2^63, one more than int64_t holds, and C++ leaves both / and %
      // undefined for this pair. The test has to come before them.
      if (a == smallestInt && b == -1) return {};
      int64_t quotient = a / b;
      int64_t remainder = a % b;
      // C++ division cuts towards zero, while // rounds down and % takes the sign of b. For 7 and
      // -2 the quotient is -3 and the remainder 1; the signs of remainder and divisor differ, so
      // // gives -4 and % gives 1 + -2 = -1, and -4 * -2 + -1 is 7 again.
      bool rounds = remainder != 0 && (remainder < 0) != (b < 0);
      if (operation == TokenKind::Slash) return quotient;
      if (operation == TokenKind::SlashSlash) return quotient - (rounds ? 1 : 0);
      return remainder + (rounds ? b : 0);
    }
    case TokenKind::Ampersand: return a & b;
    case TokenKind::Bar: return a | b;
    case TokenKind::Caret: return a ^ b;
    case TokenKind::ShiftLeft:
      if (b < 0 || b > 62) return {};
      return int64_t(ua << b);
    case TokenKind::ShiftRight:
      if (b < 0 || b > 63) return {};
      // The signed shift copies the sign, so -8 >> 63 is -1; the unsigned one fills with zeros, so
      // all ones >> 63 is 1.
      return isUnsignedType ? int64_t(ua >> b) : a >> b;
    default: return {};
  }
}

namespace {

// Descends until it meets literals; a name or a call makes the whole expression fail. With
// withAnyCount the right side of a shift is not looked at, so 1 << n passes for
// adaptsToNumericType but not for isFoldableNumericShape.
bool isNumericShape(const CompilationContext& context, Id<SyntaxNode> id, bool withAnyCount) {
  const SyntaxNode& node = context.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr: return true;
    case NodeKind::UnaryExpr: return isNumericShape(context, node.childA, withAnyCount);
    case NodeKind::BinaryExpr:
      return isFoldableOperator(node.operation) &&
             isNumericShape(context, node.childA, withAnyCount) &&
             ((withAnyCount && isShift(node.operation)) ||
              isNumericShape(context, node.childB, withAnyCount));
    default: return false;
  }
}

}  // namespace

bool isFoldableNumericShape(const CompilationContext& context, Id<SyntaxNode> node) {
  return isNumericShape(context, node, false);
}

bool adaptsToNumericType(const CompilationContext& context, Id<SyntaxNode> node) {
  return isNumericShape(context, node, true);
}

}  // namespace rung
