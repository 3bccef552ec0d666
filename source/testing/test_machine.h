/*
 * Interprets low-level IR directly, with a byte vector as its memory, so that the effects of a
 * module can be observed. The constructor lays out the globals, then `run` walks the blocks of a
 * function, hands ordinary nodes to `evaluate` and keeps their results in a frame. For a call,
 * `evaluate` goes through `call`, which comes back to `run` when the callee has blocks. Nested
 * frames share memory, events, step count and fault. A fault throws nothing: it is recorded, and
 * `run` returns 0 before it executes another node, so a caller must look at `fault` before using
 * the result.
 */
#pragma once

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "lir/low_ir_builder.h"
#include "support/arithmetic.h"

namespace rung {

/// Runs functions of a module as the comments of `LirOpKind` say. Functions without blocks belong
/// to the world outside: a call of one is an event.
struct TestMachine {
  static constexpr int64_t memoryStart = 4096;            // what stands before is never used
  static constexpr uint64_t firstFunction = 0x1000'0000;  // their addresses are never read
  static constexpr std::string_view tooLong = "the program takes too long";

  // Only referenced, so the module must outlive the machine.
  const LowIrModule& module;
  std::string events{};  // what the world outside sees, in order
  std::string fault{};   // why the program stopped
  // Counts through nested calls and through later calls of `run` as well, for nothing here sets it
  // back.
  int64_t steps = 0;
  int64_t maximumSteps = 300'000;
  // Addresses in the program are indexes into this vector, not host pointers, so they stay valid
  // when it grows and moves.
  std::vector<uint8_t> memory = std::vector<uint8_t>(memoryStart);
  Map<Id<LirSymbol>, int64_t> addresses{};
  std::vector<uint64_t> headerBytes{};  // addresses of what was written to headers of objects

  // Globals follow each other without padding: if the first has 8 bytes and a zero fill of 8, it
  // gets address 4096 and the next one 4112.
  explicit TestMachine(const LowIrModule& lir) : module(lir) {
    for (const LirGlobal& global : module.globals) {
      addresses.add(global.symbol, int64_t(memory.size()));
      memory.insert(memory.end(), global.bytes.begin(), global.bytes.end());
      memory.resize(memory.size() + size_t(global.zeroFill));
    }
  }

  uint64_t run(Id<LirFunction> function, const std::vector<uint64_t>& arguments, int depth = 0);

 private:
  struct Frame {
    // One entry for each node of the whole module, indexed by the node. Integers narrower than 64
    // bits are kept with zeros above them.
    std::vector<uint64_t> values;
    const std::vector<uint64_t>& arguments;
    int depth = 0;
  };

  // The first reason stays, because later ones may only be its consequences. The caller goes on
  // until `run` tests `fault`.
  void stop(std::string_view why) {
    if (fault.empty()) fault = why;
  }
  uint64_t read(uint64_t address, int size) {
    uint64_t value = 0;
    if (!isInside(address, size)) return 0;
    std::memcpy(&value, memory.data() + address, size_t(size));
    return value;
  }
  void write(uint64_t address, uint64_t value, int size) {
    if (isInside(address, size)) std::memcpy(memory.data() + address, &value, size_t(size));
  }
  bool isInside(uint64_t address, int64_t size) {
    bool inside = address >= memoryStart && address + uint64_t(size) <= memory.size();
    if (!inside) stop("an access outside the memory");
    return inside;
  }
  LirValueType typeOf(Id<LirNode> node) const { return module.nodes[node].type; }

  static double toFloat(uint64_t bits, LirValueType type) {
    return type == LirValueType::Float32 ? double(std::bit_cast<float>(uint32_t(bits)))
                                         : std::bit_cast<double>(bits);
  }
  /// All that are not a number have the same bits, for processors may choose them.
  static uint64_t fromFloat(double value, LirValueType type) {
    if (std::isnan(value)) value = std::bit_cast<double>(0x7ff8'0000'0000'0000);
    // A Float32 fills the low half and leaves zeros above: 1.0 becomes 0x3f800000.
    return type == LirValueType::Float32 ? std::bit_cast<uint32_t>(float(value))
                                         : std::bit_cast<uint64_t>(value);
  }
  static bool compare(LirCompareCode code, uint64_t a, uint64_t b, LirValueType type);
  uint64_t arithmetic(const LirNode& node, uint64_t a, uint64_t b);
  uint64_t convert(const LirNode& node, uint64_t a);
  uint64_t compute(const LirNode& node, uint64_t a);
  uint64_t call(Frame& frame, const LirNode& node);
  uint64_t evaluate(Frame& frame, const LirNode& node);
};

// Equality and unsigned codes use the raw operands, which `run` keeps zero extended; signed codes
// need the sign extended copies. The 8-bit value 0xff is 255 for `UnsignedLess` but -1 for
// `SignedLess`. With a NaN, only `FloatNotEqual` holds.
inline bool TestMachine::compare(LirCompareCode code, uint64_t a, uint64_t b, LirValueType type) {
  using enum LirCompareCode;
  int bits = sizeOf(type) * 8;
  int64_t x = truncateSigned(int64_t(a), bits);
  int64_t y = truncateSigned(int64_t(b), bits);
  double f = isFloat(type) ? toFloat(a, type) : 0;
  double g = isFloat(type) ? toFloat(b, type) : 0;
  switch (code) {
    case Equal: return a == b;
    case NotEqual: return a != b;
    case SignedLess: return x < y;
    case SignedLessOrEqual: return x <= y;
    case SignedGreater: return x > y;
    case SignedGreaterOrEqual: return x >= y;
    case UnsignedLess: return a < b;
    case UnsignedLessOrEqual: return a <= b;
    case UnsignedGreater: return a > b;
    case UnsignedGreaterOrEqual: return a >= b;
    case FloatEqual: return f == g;
    case FloatNotEqual: return f != g;
    case FloatLess: return f < g;
    case FloatLessOrEqual: return f <= g;
    case FloatGreater: return f > g;
    case FloatGreaterOrEqual: return f >= g;
  }
  failCheck("unknown code");
}

// Integer results may carry bits above the type, which `run` cuts off: 200 + 100 in 8 bits gives
// 300 here and is stored as 44.
inline uint64_t TestMachine::arithmetic(const LirNode& node, uint64_t a, uint64_t b) {
  using enum LirOpKind;
  int bits = sizeOf(node.type) * 8;
  int64_t x = truncateSigned(int64_t(a), bits);
  int64_t y = truncateSigned(int64_t(b), bits);
  // This and the shift test below rely on the order of `LirOpKind`: a kind put inside these ranges
  // would be taken for a division or a shift.
  bool isDivision = node.kind >= SignedDivide && node.kind <= UnsignedRemainder;
  if (isDivision && b == 0) return stop("a division by zero"), 0;
  bool isShift = node.kind >= ShiftLeft && node.kind <= ArithmeticShiftRight;
  // A 64-bit shift by 70 shifts by 6, while a 32-bit shift by 40 gives the fixed value below.
  // Neither reaches a C++ shift by too many bits, which would be undefined.
  if (isShift && bits == 64) b &= 63;
  if (isShift && b >= uint64_t(bits)) return 0xabcd;  // may come before the test that forbids it
  switch (node.kind) {
    case Offset:
    case Add: return a + b;
    case Subtract: return a - b;
    case Multiply: return a * b;
    // With code 1, -6 / 3 in 32 bits is computed as 4294967290 / 3 and gives 1431655763 instead of
    // -2, so a wrong claim about the sign changes the result.
    case SignedDivide:
      // Dividing without a sign shows when `a` is negative after all.
      if (node.code == 1) return a / b;
      return uint64_t(divideWrapping(x, y));
    case UnsignedDivide: return a / b;
    case SignedRemainder:
      if (node.code == 1) return a % b;
      return uint64_t(remainderWrapping(x, y));
    case UnsignedRemainder: return a % b;
    case And: return a & b;
    case Or: return a | b;
    case Xor: return a ^ b;
    case ShiftLeft: return a << b;
    case LogicalShiftRight: return a >> b;
    // Needs the sign extended copy: 0xf0 in 8 bits is -16, and shifting by 4 gives -1, stored as
    // 0xff. Shifting `a` would give 0x0f.
    case ArithmeticShiftRight: return uint64_t(x >> b);
    default: break;
  }
  // Float32 operands are computed as doubles and then rounded to float. For these four operations
  // that equals computing in Float32, as a double has more than twice the precision.
  double f = toFloat(a, node.type);
  double g = toFloat(b, node.type);
  switch (node.kind) {
    case FloatAdd: return fromFloat(f + g, node.type);
    case FloatSubtract: return fromFloat(f - g, node.type);
    case FloatMultiply: return fromFloat(f * g, node.type);
    case FloatDivide: return fromFloat(f / g, node.type);
    default: failCheck("not an operation with two operands");
  }
}

inline uint64_t TestMachine::convert(const LirNode& node, uint64_t a) {
  using enum LirOpKind;
  LirValueType from = typeOf(node.a);
  int64_t x = truncateSigned(int64_t(a), sizeOf(from) * 8);
  double f = isFloat(from) ? toFloat(a, from) : 0;
  switch (node.kind) {
    case Negate: return 0 - a;
    case Not: return ~a;
    case FloatNegate: return fromFloat(-f, node.type);
    // Nothing to do for these three: the operand already has zeros above its type, and `run` cuts
    // the result to the new type.
    case Truncate:
    case ZeroExtend:
    case BitCast: return a;
    case SignExtend: return uint64_t(x);
    // Rounds toward zero, so -2.75 gives -2. A NaN fails the comparison and gives 0 like a value
    // too large, which keeps the C++ cast defined.
    case FloatToSigned: return std::abs(f) < 0x1p62 ? uint64_t(int64_t(f)) : 0;
    // To the narrow type in one step, which rounds once.
    case SignedToFloat:
      return fromFloat(node.type == LirValueType::Float32 ? float(x) : double(x), node.type);
    case UnsignedToFloat:
      return fromFloat(node.type == LirValueType::Float32 ? float(a) : double(a), node.type);
    case FloatExtend:
    case FloatTruncate: return fromFloat(f, node.type);
    default: failCheck("not a conversion");
  }
}

inline uint64_t TestMachine::compute(const LirNode& node, uint64_t a) {
  double value = toFloat(a, node.type);
  switch (intrinsicKind(node)) {
    case LirIntrinsicKind::SquareRoot: return fromFloat(std::sqrt(value), node.type);
    case LirIntrinsicKind::Floor: return fromFloat(std::floor(value), node.type);
    case LirIntrinsicKind::Ceiling: return fromFloat(std::ceil(value), node.type);
    case LirIntrinsicKind::Truncate: return fromFloat(std::trunc(value), node.type);
    default: failCheck("not an intrinsic that computes");
  }
}

inline uint64_t TestMachine::call(Frame& frame, const LirNode& node) {
  // An indirect call undoes what `SymbolAddress` did: row 3 became 0x10000003 and is turned back
  // into 3.
  Id<LirFunction> id{node.kind == LirOpKind::Call
                         ? module.symbols[node.symbol].row
                         : int32_t(frame.values[size_t(node.a.index)] - firstFunction)};
  const LirFunction& callee = module.functions[id];
  std::vector<uint64_t> arguments;
  for (Id<LirNode> operand : lirOperands(module, node)) {
    arguments.push_back(frame.values[size_t(operand.index)]);
  }
  if (!callee.blocks.empty()) {
    return run(id, arguments, frame.depth + 1);
  }
  // The line holds the name and the arguments as signed 64-bit numbers. As narrow values are zero
  // extended, a 32-bit -1 appears as 4294967295, a 64-bit one as -1.
  events += callee.linkName.view();
  for (uint64_t argument : arguments) events += ' ' + std::to_string(int64_t(argument));
  events += '\n';
  if (callee.resultType == LirValueType::None && arguments.empty()) stop("the program failed");
  // The answer depends only on the length of the event text so far, so two runs with the same
  // events get the same answers.
  return events.size() * 0x9e37'79b9'7f4a'7c15;
}

inline uint64_t TestMachine::evaluate(Frame& frame, const LirNode& node) {
  using enum LirOpKind;
  auto valueOf = [&frame](Id<LirNode> id) { return id ? frame.values[size_t(id.index)] : 0; };
  uint64_t a = valueOf(node.a);
  uint64_t b = valueOf(node.b);
  switch (node.kind) {
    case Parameter: return frame.arguments[size_t(node.immediate)];
    case IntConstant: return uint64_t(node.immediate);
    case FloatConstant: return fromFloat(lirFloatValue(node), node.type);
    case SymbolAddress: {
      // Globals are looked up first; a symbol that is not among them is taken for a function and
      // gets a number made from its row.
      const int64_t* address = addresses.find(node.symbol);
      if (address != nullptr) return uint64_t(*address);
      return firstFunction + uint64_t(module.symbols[node.symbol].row);
    }
    case StackSlot: {
      // The object starts at the old end of the memory, and the fill makes a read of unset bytes
      // differ from zero. Each execution of the node makes a new object, which lives until the
      // function returns.
      uint64_t address = memory.size();
      memory.resize(memory.size() + size_t(alignUp(node.immediate, 8)), 0xa5);
      return address;
    }
    case Load: return read(a, sizeOf(node.type));
    case Store:
      write(b, a, sizeOf(node.type));
      // Notes each byte on its own: an 8-byte header store at 4096 adds 4096 to 4103.
      for (int i = 0; i < sizeOf(node.type) && isHeaderStore(node); i++) {
        if (isInside(b, sizeOf(node.type))) headerBytes.push_back(b + uint64_t(i));
      }
      return 0;
    case Copy:
      if (isInside(a, node.immediate) && isInside(b, node.immediate)) {
        std::memmove(&memory[a], &memory[b], size_t(node.immediate));
      }
      return 0;
    case Fill:
      if (isInside(a, node.immediate)) std::memset(&memory[a], node.code, size_t(node.immediate));
      return 0;
    case IntCompare:
    case FloatCompare: return compare(compareCode(node), a, b, typeOf(node.a));
    case Select: return a != 0 ? b : valueOf(node.c);
    case Call:
    case CallIndirect: return call(frame, node);
    case Intrinsic:
      if (intrinsicKind(node) == LirIntrinsicKind::Trap) return stop("the program failed"), 0;
      return compute(node, valueOf(lirOperand(module, node, 0)));
    default:
      // Relies on the order of `LirOpKind` too: what lies from `Negate` to `BitCast` has one
      // operand.
      return node.kind >= Negate && node.kind <= BitCast ? convert(node, a)
                                                         : arithmetic(node, a, b);
  }
}

// The function must have blocks, as the first one is entered without a test; `call` sees to that
// for nested calls.
inline uint64_t TestMachine::run(Id<LirFunction> function, const std::vector<uint64_t>& arguments,
                                 int depth) {
  if (depth > 200) return stop("the calls are too deep"), 0;
  size_t stackStart = memory.size();
  Frame frame{std::vector<uint64_t>(size_t(module.nodes.size())), arguments, depth};
  Id<LirBlock> previous;
  Id<LirBlock> block = module.functions[function].blocks[0];
  while (true) {
    // Phis are read together before one is written, for they take effect at once. Two phis that
    // swap 1 and 2 would otherwise both end as 2.
    std::vector<uint64_t> phis;
    for (Id<LirNode> phi : lirBlockPhis(module, block)) {
      Id<LirNode> value = lirPhiValueFor(module, module.nodes[phi], previous);
      phis.push_back(frame.values[size_t(value.index)]);
    }
    for (size_t i = 0; i < phis.size(); i++) {
      frame.values[size_t(module.blocks[block].nodes[i].index)] = phis[i];
    }
    for (size_t i = phis.size(); i < module.blocks[block].nodes.size(); i++) {
      Id<LirNode> id = module.blocks[block].nodes[i];
      const LirNode& node = module.nodes[id];
      // Terminators count as well, so a loop of empty blocks also comes to its end.
      if (++steps > maximumSteps) stop(tooLong);
      if (!fault.empty()) return 0;
      if (isTerminator(node.kind)) {
        uint64_t a = node.a ? frame.values[size_t(node.a.index)] : 0;
        previous = block;
        if (node.kind == LirOpKind::Return) {
          // Drops the stack objects of this function. Leaving because of a fault skips this.
          memory.resize(stackStart);
          return a;
        }
        if (node.kind == LirOpKind::Unreachable) return stop("unreachable code ran"), 0;
        block =
            node.kind == LirOpKind::ConditionalBranch && a == 0 ? node.falseTarget : node.target;
        if (node.kind == LirOpKind::Switch) {
          int64_t value = truncateSigned(int64_t(a), sizeOf(typeOf(node.a)) * 8);
          // The subtraction is unsigned, so one comparison covers both ends. With a first case of
          // 10, the value 12 picks entry 2, while 9 wraps to a huge number and stays with
          // `node.target`, chosen above.
          uint64_t entry = uint64_t(value) - uint64_t(node.immediate);
          std::span<const Id<LirBlock>> cases = lirBlocks(module, node);
          if (entry < cases.size()) block = cases[entry];
        }
        break;
      }
      uint64_t value = evaluate(frame, node);
      // Keeps the rule that narrow values have zeros above them, on which unsigned comparison,
      // division, right shift and `ZeroExtend` rely.
      if (hasValue(node)) {
        frame.values[size_t(id.index)] = truncateUnsigned(value, sizeOf(node.type) * 8);
      }
    }
  }
}

}  // namespace rung
