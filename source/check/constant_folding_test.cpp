/*
 * Tests integer folding at two levels. The first test calls foldIntegerBinary with a table of
 * operands at the edges of 64 bits, where an empty result means that nothing may be folded. The
 * second builds a small tree of two literals and folds it with foldConstant, which adds the range
 * of the expression's type.
 */
#include "check/constant_folding.h"

#include <gtest/gtest.h>

#include <limits>

namespace rung {
namespace {

constexpr int64_t smallest = std::numeric_limits<int64_t>::min();
constexpr int64_t largest = std::numeric_limits<int64_t>::max();

TEST(ConstantFolding, GivesWhatTheProgramWouldComputeOrNothing) {
  const struct {
    int64_t a;
    TokenKind operation;
    int64_t b;
    std::optional<int64_t> result;
    // Rows that set this to true give bit patterns: -1 is then 2^64 - 1, and smallest as a result
    // is 2^63.
    bool isUnsigned = false;
  } cases[] = {
      {largest, TokenKind::Plus, 1, {}},
      {largest, TokenKind::Minus, -1, {}},
      {0, TokenKind::Star, smallest, 0},
      {largest, TokenKind::Star, 2, {}},
      {7, TokenKind::Slash, -2, -3},
      {7, TokenKind::SlashSlash, -2, -4},
      {-7, TokenKind::SlashSlash, 2, -4},
      {7, TokenKind::Percent, -2, -1},
      {-7, TokenKind::Percent, 2, 1},
      {1, TokenKind::Percent, 0, {}},
      {smallest, TokenKind::Slash, -1, {}},
      {1, TokenKind::ShiftLeft, 62, int64_t(1) << 62},
      {1, TokenKind::ShiftLeft, 63, {}},
      {-8, TokenKind::ShiftRight, 63, -1},
      {-8, TokenKind::ShiftRight, 64, {}},
      {1, TokenKind::ShiftLeft, -1, {}},
      {2, TokenKind::StarStar, 3, {}},
      // 2^64 - 1
      {-1, TokenKind::Slash, 2, largest, true},
      {-1, TokenKind::Percent, 10, 5, true},
      {-1, TokenKind::ShiftRight, 63, 1, true},
      {-1, TokenKind::Plus, 1, {}, true},
      {0, TokenKind::Minus, 1, {}, true},
      {largest, TokenKind::Plus, 1, smallest, true},
  };
  for (const auto& c : cases) {
    // The rows share one expectation, so the trace tells which of them failed.
    SCOPED_TRACE(joinTexts(c.a, " ", tokenKindText(c.operation), " ", c.b));
    EXPECT_EQ(foldIntegerBinary(c.operation, c.a, c.b, c.isUnsigned), c.result);
  }
}

/// An arithmetic expression of two literals of one type.
ConstantValue foldLiterals(Id<Type> type, uint64_t a, TokenKind operation, uint64_t b) {
  DiagnosticStore diagnostics;
  CompilationContext context(diagnostics);
  auto literal = [&](uint64_t value) {
    Id<SyntaxNode> node = addTreeNode(context.tree, NodeKind::IntegerExpr, {});
    // The cast keeps the bits, so ~0 is stored as -1, as a literal above the signed range is.
    context.tree.nodes[node].intValue = int64_t(value);
    return node;
  };
  Id<SyntaxNode> left = literal(a);
  Id<SyntaxNode> right = literal(b);
  Id<SyntaxNode> sum = addTreeNode(context.tree, NodeKind::BinaryExpr, {});
  context.tree.nodes[sum].operation = operation;
  context.tree.nodes[sum].childA = left;
  context.tree.nodes[sum].childB = right;
  // Comes after the last node, so that the loop can type the literals as well as the operation;
  // foldConstant reads the type of each.
  growNodeInfo(context);
  for (NodeInfo& info : context.nodeInfo.nodes) info.type = type;
  return foldConstant(context, sum);
}

TEST(ConstantFolding, KeepsToTheRangeOfTheType) {
  constexpr Id<Type> u8Type = builtinType(TypeKind::U8);
  constexpr Id<Type> u64Type = builtinType(TypeKind::U64);
  EXPECT_EQ(foldLiterals(u8Type, 100, TokenKind::Plus, 100).value, 200);
  EXPECT_FALSE(foldLiterals(u8Type, 200, TokenKind::Plus, 100));
  EXPECT_FALSE(foldLiterals(u8Type, 1, TokenKind::ShiftLeft, 9));  // the count is taken modulo 8
  EXPECT_EQ(foldLiterals(u64Type, ~uint64_t(0), TokenKind::Slash, 2).value, largest);
  // The same bits as in the line above, but in a signed type the literal is flagged as out of
  // range, and the division gives nothing.
  EXPECT_FALSE(foldLiterals(intType, ~uint64_t(0), TokenKind::Slash, 2));
  // The integer literals take the float type and become doubles before they are divided, so the
  // result is 0.25 and not 0.
  EXPECT_EQ(foldLiterals(floatType, 1, TokenKind::Slash, 4).floating, 0.25);
}

}  // namespace
}  // namespace rung
