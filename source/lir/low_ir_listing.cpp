/*
 * Turns a `LowIrModule` into readable text without changing it. The module printer writes data,
 * externals and functions, and goes through the blocks of each function to print their nodes one
 * per line. A node's line is its result number, a word from the tables and a rest that depends on
 * the kind; values used in that rest all go through `lirOperandText`, so a value looks the same
 * wherever it is used. The printers keep no state, so a single node or operand can be printed at
 * any time, provided that the ids it holds belong to the module passed in.
 */
#include "lir/low_ir_listing.h"

#include <string_view>

#include "lir/low_ir_builder.h"
#include "support/float_text.h"
#include "support/kind_table.h"

namespace rung {
namespace {

// The first word of a node's line. `EachInteger` also looks up the kind in its `code` here, so
// these words can stand in second place, too.
constexpr KindTable<LirOpKind, std::string_view> mnemonics({
    {LirOpKind::Parameter, "param"},
    {LirOpKind::IntConstant, "const"},
    {LirOpKind::FloatConstant, "float"},
    {LirOpKind::SymbolAddress, "symbol"},
    {LirOpKind::StackSlot, "slot"},
    {LirOpKind::Load, "load"},
    {LirOpKind::Store, "store"},
    {LirOpKind::Copy, "copy"},
    {LirOpKind::Fill, "fill"},
    {LirOpKind::Offset, "offset"},
    {LirOpKind::Add, "add"},
    {LirOpKind::Subtract, "sub"},
    {LirOpKind::Multiply, "mul"},
    {LirOpKind::SignedDivide, "sdiv"},
    {LirOpKind::UnsignedDivide, "udiv"},
    {LirOpKind::SignedRemainder, "srem"},
    {LirOpKind::UnsignedRemainder, "urem"},
    {LirOpKind::And, "and"},
    {LirOpKind::Or, "or"},
    {LirOpKind::Xor, "xor"},
    {LirOpKind::ShiftLeft, "shl"},
    {LirOpKind::LogicalShiftRight, "lshr"},
    {LirOpKind::ArithmeticShiftRight, "ashr"},
    {LirOpKind::FloatAdd, "fadd"},
    {LirOpKind::FloatSubtract, "fsub"},
    {LirOpKind::FloatMultiply, "fmul"},
    {LirOpKind::FloatDivide, "fdiv"},
    {LirOpKind::Negate, "neg"},
    {LirOpKind::Not, "not"},
    {LirOpKind::FloatNegate, "fneg"},
    {LirOpKind::IntCompare, "icmp"},
    {LirOpKind::FloatCompare, "fcmp"},
    {LirOpKind::Truncate, "trunc"},
    {LirOpKind::ZeroExtend, "zext"},
    {LirOpKind::SignExtend, "sext"},
    {LirOpKind::FloatToSigned, "ftos"},
    {LirOpKind::FloatToUnsigned, "ftou"},
    {LirOpKind::SignedToFloat, "stof"},
    {LirOpKind::UnsignedToFloat, "utof"},
    {LirOpKind::FloatExtend, "fext"},
    {LirOpKind::FloatTruncate, "ftrunc"},
    {LirOpKind::BitCast, "bitcast"},
    {LirOpKind::Select, "select"},
    {LirOpKind::JoinFloats, "join"},
    {LirOpKind::GroupItem, "item"},
    {LirOpKind::EachInteger, "each"},
    {LirOpKind::Call, "call"},
    {LirOpKind::CallIndirect, "call_value"},
    {LirOpKind::Intrinsic, "intrinsic"},
    {LirOpKind::Branch, "jump"},
    {LirOpKind::ConditionalBranch, "branch"},
    {LirOpKind::Return, "return"},
    {LirOpKind::Unreachable, "unreachable"},
    {LirOpKind::Phi, "phi"},
    {LirOpKind::Switch, "switch"},
});

// Vector types are written as count, x and width of an item: `2xf64` is two doubles, `4x32` four
// items of 32 bits.
constexpr KindTable<LirValueType, std::string_view> typeNames({
    {LirValueType::None, "none"},
    {LirValueType::Int8, "i8"},
    {LirValueType::Int16, "i16"},
    {LirValueType::Int32, "i32"},
    {LirValueType::Int64, "i64"},
    {LirValueType::Float32, "f32"},
    {LirValueType::Float64, "f64"},
    {LirValueType::Pointer, "ptr"},
    {LirValueType::FloatPair, "2xf64"},
    {LirValueType::ShortPair, "2x32"},
    {LirValueType::ShortQuad, "4x32"},
});

// Integer orderings carry `s` or `u` for their signedness, float ones have no prefix. `eq` and
// `ne` stand for both integers and floats; the `icmp` or `fcmp` before them tells which is meant.
constexpr KindTable<LirCompareCode, std::string_view> compareWords({
    {LirCompareCode::Equal, "eq"},
    {LirCompareCode::NotEqual, "ne"},
    {LirCompareCode::SignedLess, "slt"},
    {LirCompareCode::SignedLessOrEqual, "sle"},
    {LirCompareCode::SignedGreater, "sgt"},
    {LirCompareCode::SignedGreaterOrEqual, "sge"},
    {LirCompareCode::UnsignedLess, "ult"},
    {LirCompareCode::UnsignedLessOrEqual, "ule"},
    {LirCompareCode::UnsignedGreater, "ugt"},
    {LirCompareCode::UnsignedGreaterOrEqual, "uge"},
    {LirCompareCode::FloatEqual, "eq"},
    {LirCompareCode::FloatNotEqual, "ne"},
    {LirCompareCode::FloatLess, "lt"},
    {LirCompareCode::FloatLessOrEqual, "le"},
    {LirCompareCode::FloatGreater, "gt"},
    {LirCompareCode::FloatGreaterOrEqual, "ge"},
});

// Some words, such as `copy`, `fill` and `trunc`, are also mnemonics of nodes. They stay distinct
// in a listing because `intrinsic` and the result type come before them.
constexpr KindTable<LirIntrinsicKind, std::string_view> intrinsicWords({
    {LirIntrinsicKind::SquareRoot, "sqrt"},
    {LirIntrinsicKind::Floor, "floor"},
    {LirIntrinsicKind::Ceiling, "ceil"},
    {LirIntrinsicKind::Truncate, "trunc"},
    {LirIntrinsicKind::FrameAddress, "frame"},
    {LirIntrinsicKind::StackAddress, "stack"},
    {LirIntrinsicKind::Trap, "trap"},
    {LirIntrinsicKind::CopyMemory, "copy"},
    {LirIntrinsicKind::MoveMemory, "move"},
    {LirIntrinsicKind::FillMemory, "fill"},
    {LirIntrinsicKind::SystemCall, "syscall"},
    {LirIntrinsicKind::ReadThreadBlock, "context"},
    {LirIntrinsicKind::SetThreadBlock, "set_context"},
    {LirIntrinsicKind::EnterThreadBlock, "enter"},
    {LirIntrinsicKind::AtomicAdd, "atomic_add"},
    {LirIntrinsicKind::AtomicCompareAndSwap, "atomic_swap"},
    {LirIntrinsicKind::MemoryFence, "fence"},
    {LirIntrinsicKind::LeaveThreadBlock, "leave"},
});

// Covers just the operands in the module's pool; `a`, `b` and `c` are left to the caller. An
// operand that is none still takes its place as `-`, so positions in the list match those in the
// node.
std::string operandList(const LowIrModule& module, const LirNode& node) {
  std::string text;
  for (Id<LirNode> operand : lirOperands(module, node)) {
    if (!text.empty()) text += ", ";
    text += lirOperandText(module, operand);
  }
  return text;
}

// What follows the mnemonic. Each non-empty result begins with its own space, so that a `return`
// without a value leaves none at the end of the line. Kinds that keep something in `immediate`,
// `code`, the symbol or the pools need a case here, since the general form at the end shows only
// the type and `a`, `b` and `c`.
std::string printNodeRest(const LowIrModule& module, const LirNode& node) {
  std::string_view type = typeNames[node.type];
  auto operand = [&](Id<LirNode> value) { return lirOperandText(module, value); };
  auto block = [](Id<LirBlock> id) { return joinTexts("b", id.index); };
  switch (node.kind) {
    case LirOpKind::Parameter: return joinTexts(" ", type, " #", node.immediate);
    case LirOpKind::IntConstant: return joinTexts(" ", type, " ", node.immediate);
    case LirOpKind::FloatConstant: return joinTexts(" ", type, " ", floatText(lirFloatValue(node)));
    case LirOpKind::SymbolAddress: return joinTexts(" @", module.symbols[node.symbol].name);
    // The meaning of `code` depends on the kind: the alignment here, the byte value for `Fill`,
    // the number of the item for `GroupItem` and another node kind for `EachInteger`.
    case LirOpKind::StackSlot: return joinTexts(" ", node.immediate, " align ", node.code);
    case LirOpKind::Copy:
      return joinTexts(" ", operand(node.a), ", ", operand(node.b), ", ", node.immediate);
    case LirOpKind::Fill:
      return joinTexts(" ", operand(node.a), ", ", node.code, ", ", node.immediate);
    // Shows the type of the compared values, read from `a`, which must therefore be present; the
    // node's own type is that of the result. Two 64-bit integers give `icmp slt i64 %3, 10`.
    case LirOpKind::IntCompare:
    case LirOpKind::FloatCompare:
      return joinTexts(" ", compareWords[compareCode(node)], " ",
                       typeNames[module.nodes[node.a].type], " ", operand(node.a), ", ",
                       operand(node.b));
    // Prints every pooled operand, so an address that receives a result in pieces is listed too,
    // although `lirCallArgumentCount` leaves it out.
    case LirOpKind::Call:
      return joinTexts(" ", type, " @", module.symbols[node.symbol].name, "(",
                       operandList(module, node), ")");
    // The callee is in `a` and not among the pooled operands, hence its place before the
    // parenthesis.
    case LirOpKind::CallIndirect:
      return joinTexts(" ", type, " ", operand(node.a), "(", operandList(module, node), ")");
    case LirOpKind::Intrinsic:
      return joinTexts(" ", type, " ", intrinsicWords[intrinsicKind(node)], "(",
                       operandList(module, node), ")");
    case LirOpKind::Branch: return " " + block(node.target);
    case LirOpKind::ConditionalBranch:
      return joinTexts(" ", operand(node.a), ", ", block(node.target), ", ",
                       block(node.falseTarget));
    case LirOpKind::GroupItem: return joinTexts(" ", type, " ", operand(node.a), ", ", node.code);
    // The operation done on each item comes from `code`. Without a `b` the second operand is the
    // number in `immediate`, as in `each shl 4x32 %5, 3`.
    case LirOpKind::EachInteger:
      return joinTexts(" ", mnemonics[LirOpKind(node.code)], " ", type, " ", operand(node.a), ", ",
                       node.b ? operand(node.b) : std::to_string(node.immediate));
    case LirOpKind::Return: return node.a ? " " + operand(node.a) : "";
    // Block i belongs to operand i, so the node needs at least as many operands as blocks. Blocks
    // appear as bare numbers here: `[2, %7], [4, 0]` means `%7` from `b2` and 0 from `b4`.
    case LirOpKind::Phi: {
      std::string text = joinTexts(" ", type, " ");
      std::span<const Id<LirBlock>> blocks = lirBlocks(module, node);
      for (size_t i = 0; i < blocks.size(); i++) {
        text += joinTexts(i == 0 ? "" : ", ", "[", blocks[i].index, ", ",
                          operand(lirOperand(module, node, int64_t(i))), "]");
      }
      return text;
    }
    // The default target is printed before the cases, while `lirSuccessors` gives it after them:
    // `switch %4 from 10 else b7 (b2, b3)`.
    case LirOpKind::Switch: {
      std::string text = joinTexts(" ", operand(node.a), " from ", node.immediate, " else ",
                                   block(node.target), " (");
      std::string_view separator;
      for (Id<LirBlock> target : lirBlocks(module, node)) {
        text += joinTexts(separator, block(target));
        separator = ", ";
      }
      return text + ")";
    }
    default: break;
  }
  // The general form, for arithmetic, conversions, loads, stores and the like. Absent values are
  // skipped without a mark, and the separator changes to a comma only after the first one printed.
  std::string text = joinTexts(" ", type);
  std::string_view separator = " ";
  for (Id<LirNode> value : {node.a, node.b, node.c}) {
    if (!value) continue;
    text += joinTexts(separator, operand(value));
    separator = ", ";
  }
  return text;
}

}  // namespace

// Constants and symbol addresses are written in place of their number, which spares the reader a
// look at their definition. Other values are `%` and their index in the module's nodes, so numbers
// are unique across functions but need not rise or be without gaps within one.
std::string lirOperandText(const LowIrModule& module, Id<LirNode> id) {
  // Must come before the lookup, as none is no valid index into the nodes.
  if (!id) return "-";
  const LirNode& node = module.nodes[id];
  switch (node.kind) {
    case LirOpKind::IntConstant: return std::to_string(node.immediate);
    case LirOpKind::FloatConstant: return floatText(lirFloatValue(node));
    case LirOpKind::SymbolAddress: return joinTexts("@", module.symbols[node.symbol].name);
    default: return joinTexts("%", id.index);
  }
}

// Nodes without a value, such as stores and jumps, get no number. An addition may read `%12 = add
// i64 %10, 1`, indented by two spaces and ended by a line break.
std::string lirPrintNode(const LowIrModule& module, Id<LirNode> id) {
  const LirNode& node = module.nodes[id];
  std::string text = "  ";
  if (hasValue(node)) text += joinTexts("%", id.index, " = ");
  return joinTexts(text, mnemonics[node.kind], printNodeRest(module, node), "\n");
}

std::string lirPrintModule(const LowIrModule& module) {
  std::string text = "low-level IR\n";
  // Gives the number of initial bytes, not their contents: 5 bytes followed by 3 of zero fill read
  // `const 5 zero 3 align 8`.
  for (const LirGlobal& global : module.globals) {
    text += joinTexts("@", global.name, " = ", global.readOnly ? "const" : "var", " ",
                      global.bytes.size(), " zero ", global.zeroFill, " align ", global.alignment,
                      "\n");
  }
  for (const LirExternal& external : module.externals) {
    text += joinTexts("extern @", external.name, " from ", external.library, "\n");
  }
  text += "\n";
  for (const LirFunction& function : module.functions) {
    // This is the link name, whereas calls print the name of the symbol. The two differ when
    // `lirNewFunction` found the name taken.
    text += joinTexts("func ", typeNames[function.resultType], " @", function.linkName, "(");
    std::string_view separator;
    for (LirValueType type : function.parameterTypes) {
      text += joinTexts(separator, typeNames[type]);
      separator = ", ";
    }
    // A function without blocks becomes a single line with no braces.
    if (function.blocks.empty()) {
      text += ")\n";
      continue;
    }
    text += ") {\n";
    for (Id<LirBlock> block : function.blocks) {
      text += joinTexts("b", block.index, ":\n");
      // Only nodes that stand in a block are reached. One made by `lirAppendNode` and not yet
      // placed has no line of its own, though its number can still show up as an operand.
      for (Id<LirNode> node : module.blocks[block].nodes) text += lirPrintNode(module, node);
    }
    text += "}\n";
  }
  return text;
}

}  // namespace rung
