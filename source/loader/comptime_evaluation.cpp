/*
 * Computes expressions at compile time and writes results back into the syntax tree. evalComptime
 * chooses an evaluator by the kind of node, and the evaluators call it again for their operands. A
 * value of kind None stands for failure: callers pass it on instead of reporting again. Errors go
 * through comptimeError, which accepts one per node, so evaluating the same expression twice does
 * not repeat a message. The functions at the end overwrite nodes under their old ids, so parents
 * need no change.
 */
#include "loader/comptime_state.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

ComptimeValue evalFormatString(ComptimeState& state, Id<SyntaxNode> node) {
  std::string text;
  for (Id<SyntaxNode> part : childList(state.tree, node)) {
    if (state.tree.nodes[part].kind == NodeKind::FormatTextExpr) {
      text += state.tree.nodes[part].text.view();
      continue;
    }
    ComptimeValue value = evalComptime(state, part);
    // One part that fails makes the whole text fail, so no half-filled string gets out.
    if (!value) return {};
    text += comptimeValueText(value);
  }
  return comptimeString(text);
}

ComptimeValue evalCall(ComptimeState& state, Id<SyntaxNode> node) {
  std::string path = comptimePath(state, state.tree.nodes[node].childA);
  if (path == "defined") return comptimeDefined(state, node);
  // Only these two calls give a value inside an expression; reading files or raising an error
  // there is refused.
  if (path != "value") return reportNotEvaluable(state, node);
  Id<SyntaxNode> literal = comptimeDefineValue(state, node);
  // The literal already holds the define when one is set. Only the literal is evaluated, so a
  // conversion around the default plays no part in this value.
  return literal ? evalComptime(state, literal) : ComptimeValue{};
}

/// The lowest integer is written as a minus before a number that is too large alone.
bool isLowestInteger(const ComptimeState& state, Id<SyntaxNode> minus) {
  const SyntaxNode& operand = state.tree.nodes[state.tree.nodes[minus].childA];
  // 9223372036854775808 is 2 to the power of 63, whose 64 bits read as the lowest signed integer.
  // The overflow flag marks numbers that are larger still.
  return operand.kind == NodeKind::IntegerExpr && operand.intValue == INT64_MIN &&
         !hasNodeFlag(operand, NodeFlag::IntegerOverflow);
}

ComptimeValue evalInteger(ComptimeState& state, Id<SyntaxNode> id) {
  const SyntaxNode& node = state.tree.nodes[id];
  // Numbers such as 0xffffffffffffffff stand for their bits.
  bool fits = node.intValue >= 0 || hasNodeFlag(node, NodeFlag::PrefixedBase);
  if (fits && !hasNodeFlag(node, NodeFlag::IntegerOverflow)) return comptimeInteger(node.intValue);
  comptimeError(state, id, "the number does not fit into int");
  return {};
}

ComptimeValue evalUnary(ComptimeState& state, Id<SyntaxNode> node) {
  bool isMinus = state.tree.nodes[node].operation == TokenKind::Minus;
  // This must come before the operand is evaluated, because evalInteger would report the number as
  // too large.
  if (isMinus && isLowestInteger(state, node)) return comptimeInteger(INT64_MIN);
  ComptimeValue value = evalComptime(state, state.tree.nodes[node].childA);
  if (!value) return {};
  if (state.tree.nodes[node].kind == NodeKind::NotExpr) {
    if (value.kind == ComptimeValueKind::Bool) return comptimeBool(!value.isTrue());
  } else if (value.kind == ComptimeValueKind::Integer && isMinus) {
    // Wrapping keeps the negation defined for the lowest integer, which gives itself again.
    return comptimeInteger(negateWrapping(value.integer));
  }
  // Reached by 'not' on a value that is no Bool, by a minus on one that is no Integer, and by
  // other unary operators.
  return reportNotEvaluable(state, node);
}

/// Both sides are evaluated, so that faults in the second one are always reported.
ComptimeValue evalConnective(ComptimeState& state, Id<SyntaxNode> node) {
  ComptimeValue left = evalComptime(state, state.tree.nodes[node].childA);
  ComptimeValue right = evalComptime(state, state.tree.nodes[node].childB);
  if (!left || !right) return {};
  // There is no conversion to Bool: an integer on either side is refused even if the other side
  // would settle the result.
  if (left.kind != ComptimeValueKind::Bool || right.kind != ComptimeValueKind::Bool) {
    return reportNotEvaluable(state, node);
  }
  bool isAnd = state.tree.nodes[node].kind == NodeKind::AndExpr;
  return comptimeBool(isAnd ? left.isTrue() && right.isTrue() : left.isTrue() || right.isTrue());
}

ComptimeValue evalMembership(ComptimeState& state, Id<SyntaxNode> node) {
  Id<SyntaxNode> left = state.tree.nodes[node].childA;
  Id<SyntaxNode> list = state.tree.nodes[node].childB;
  ComptimeValue value = evalComptime(state, left);
  if (!value) return {};
  if (state.tree.nodes[list].kind != NodeKind::ListExpr) return reportNotEvaluable(state, list);
  bool found = false;
  for (Id<SyntaxNode> element : childList(state.tree, list)) {
    checkComparedLiteral(state, left, element);
    // Elements after a match are no longer evaluated, though checkComparedLiteral still sees each
    // of them. An element of another type simply does not match, whereas evalComparison reports
    // different types.
    found = found || evalComptime(state, element) == value;
  }
  return comptimeBool(found);
}

// Gives a negative number, zero or a positive one. Strings compare character by character, so "10"
// comes before "9", although the integer 10 is greater than 9.
int compareValues(const ComptimeValue& left, const ComptimeValue& right) {
  if (left.kind == ComptimeValueKind::String) return left.text.view().compare(right.text.view());
  return left.integer < right.integer ? -1 : left.integer > right.integer;
}

ComptimeValue evalComparison(ComptimeState& state, Id<SyntaxNode> node) {
  const SyntaxNode& comparison = state.tree.nodes[node];
  ComptimeValue left = evalComptime(state, comparison.childA);
  if (!left) return {};
  ComptimeValue right = evalComptime(state, comparison.childB);
  if (!right) return {};
  // Called in both directions because the literal may stand on either side of the operator.
  checkComparedLiteral(state, comparison.childA, comparison.childB);
  checkComparedLiteral(state, comparison.childB, comparison.childA);
  // Checked before equality too, so comparing a string with an integer is an error and not just
  // false.
  if (left.kind != right.kind) {
    comptimeError(state, node, "the two sides of this comparison have different types");
    return {};
  }
  if (comparison.operation == TokenKind::EqualEqual) return comptimeBool(left == right);
  if (comparison.operation == TokenKind::NotEqual) return comptimeBool(left != right);
  // Bools know only equality, so an order between them falls through to the report at the end.
  if (left.kind != ComptimeValueKind::Bool) {
    int order = compareValues(left, right);
    switch (comparison.operation) {
      case TokenKind::Less: return comptimeBool(order < 0);
      case TokenKind::LessEqual: return comptimeBool(order <= 0);
      case TokenKind::Greater: return comptimeBool(order > 0);
      case TokenKind::GreaterEqual: return comptimeBool(order >= 0);
      default: break;
    }
  }
  // Binary operators other than 'in' are all sent to this function, so those that compare nothing
  // also end here when both sides have the same type.
  return reportNotEvaluable(state, node);
}

ComptimeValue evalNotIn(ComptimeState& state, Id<SyntaxNode> node) {
  ComptimeValue found = evalMembership(state, node);
  // A failed test stays without a value; negating it would turn a fault into a result.
  return found ? comptimeBool(!found.isTrue()) : found;
}

}  // namespace

std::string comptimeValueText(const ComptimeValue& value) {
  switch (value.kind) {
    case ComptimeValueKind::Bool: return std::string(value.isTrue() ? trueText : falseText);
    case ComptimeValueKind::Integer: return std::to_string(value.integer);
    case ComptimeValueKind::None:
    case ComptimeValueKind::String: return value.text.string();
  }
  failCheck("unknown kind of value");
}

ComptimeValue evalComptime(ComptimeState& state, Id<SyntaxNode> id) {
  const SyntaxNode& node = state.tree.nodes[id];
  switch (node.kind) {
    case NodeKind::IntegerExpr: return evalInteger(state, id);
    case NodeKind::BoolExpr: return comptimeBool(node.intValue == 1);
    case NodeKind::StringExpr: return {ComptimeValueKind::String, 0, node.text};
    case NodeKind::FormatStringExpr: return evalFormatString(state, id);
    case NodeKind::ConditionalExpr:
      // The condition is in childC. Only the side it selects is evaluated, so faults in the other
      // side go unreported here.
      return evalComptime(state,
                          evalComptimeCondition(state, node.childC) ? node.childA : node.childB);
    case NodeKind::MemberExpr: {
      std::string path = comptimePath(state, id);
      // An empty path means that the member does not belong to 'comptime', so there is no property
      // to look up.
      return path.empty() ? reportNotEvaluable(state, id) : comptimeProperty(state, path, id);
    }
    case NodeKind::CallExpr: return evalCall(state, id);
    case NodeKind::NotExpr:
    case NodeKind::UnaryExpr: return evalUnary(state, id);
    case NodeKind::AndExpr:
    case NodeKind::OrExpr: return evalConnective(state, id);
    case NodeKind::BinaryExpr:
      return node.operation == TokenKind::InKeyword ? evalMembership(state, id)
                                                    : evalComparison(state, id);
    case NodeKind::NotInExpr: return evalNotIn(state, id);
    // Float literals end here as well: a float default can replace its comptime.value call but
    // cannot be used in a condition.
    default: return reportNotEvaluable(state, id);
  }
}

bool evalComptimeCondition(ComptimeState& state, Id<SyntaxNode> node) {
  ComptimeValue value = evalComptime(state, node);
  // A missing value gets no second message; only a value of the wrong kind is reported here.
  if (value && value.kind != ComptimeValueKind::Bool) {
    comptimeError(state, node, "the condition must be true or false");
  }
  return value.isTrue();
}

// An empty result can mean a failure or a string that is really empty; callers cannot tell the two
// apart.
Text evalComptimeString(ComptimeState& state, Id<SyntaxNode> node, std::string_view what) {
  ComptimeValue value = evalComptime(state, node);
  if (value.kind == ComptimeValueKind::String) return value.text;
  if (value) comptimeError(state, node, joinTexts(what, " must be a string"));
  return {};
}

Id<Diagnostic> comptimeError(ComptimeState& state, Id<SyntaxNode> node, std::string message,
                             std::string_view note) {
  // The first error on a node wins. Later ones are dropped even if their message differs, and the
  // caller gets an empty id.
  if (!state.faultyNodes.add(node)) return {};
  DiagnosticStore& diagnostics = state.context.diagnostics;
  Id<Diagnostic> error =
      reportError(diagnostics, state.tree.nodes[node].location, std::move(message));
  if (!note.empty()) addNote(diagnostics, error, note);
  return error;
}

// Returns the empty value so that evaluators can report and leave in one statement.
ComptimeValue reportNotEvaluable(ComptimeState& state, Id<SyntaxNode> node) {
  comptimeError(state, node, "this expression cannot be evaluated at compile time",
                "literals, 'comptime' properties, comparisons, 'and', 'or', 'not' and 'in' with a "
                "list can be used here");
  return {};
}

void replaceWithLiteral(ComptimeState& state, Id<SyntaxNode> id, const ComptimeValue& value) {
  SyntaxNode& node = state.tree.nodes[id];
  // The node may have been a call: its old children, arguments and flags must not survive in a
  // literal. Its location stays, so later messages still point to the same place.
  node.childA = node.childB = node.childC = {};
  node.list = {};
  node.flags = 0;
  switch (value.kind) {
    // Callers must test the value first; a failed evaluation has to leave the tree as it is.
    case ComptimeValueKind::None: failCheck("no value to write into the tree");
    case ComptimeValueKind::Bool:
      node.kind = NodeKind::BoolExpr;
      node.intValue = value.integer;
      break;
    case ComptimeValueKind::Integer:
      node.kind = NodeKind::IntegerExpr;
      node.intValue = value.integer < 0 ? negateWrapping(value.integer) : value.integer;
      // This comes after kind and intValue are set, because negateLiteralNode copies both: -7 is
      // first written as 7 and then put below a minus.
      if (value.integer < 0) negateLiteralNode(state, id);
      break;
    case ComptimeValueKind::String:
      node.kind = NodeKind::StringExpr;
      node.text = value.text;
      break;
  }
}

void negateLiteralNode(ComptimeState& state, Id<SyntaxNode> id) {
  SyntaxNode& node = state.tree.nodes[id];
  // The number moves to a new node and the old id becomes the minus, so whatever pointed to the
  // literal now sees the negative number. Flags are not carried over to the new node.
  Id<SyntaxNode> copy = addTreeNode(state.tree, node.kind, node.location);
  state.tree.nodes[copy].intValue = node.intValue;
  node.kind = NodeKind::UnaryExpr;
  node.operation = TokenKind::Minus;
  node.childA = copy;
}

// The copy is shallow, so both nodes share the same children afterwards. The destination keeps its
// own locations, and errors in the copied value point to where it is used.
void copyTreeNode(ComptimeState& state, Id<SyntaxNode> destination, Id<SyntaxNode> source) {
  SyntaxNode copy = state.tree.nodes[source];
  SyntaxNode& node = state.tree.nodes[destination];
  copy.location = node.location;
  copy.secondLocation = node.secondLocation;
  node = copy;
}

}  // namespace rung
