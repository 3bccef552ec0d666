/*
 * Builds a random low-level module whose behaviour can be compared between ways of compiling it.
 * `write` declares the helpers, globals and functions first and then fills each body with nested
 * statements, which draw on random expressions. Every choice comes from `random`, so a starting
 * state repeats its program within one build. The generated code has to end and to give one
 * defined answer: loops and recursion are counted, divisors are never zero, shift counts stay in
 * range, and odd floats are replaced before their bits matter. The members from `own` to `known`
 * describe the function being written and are set anew or restored along the way.
 */
#pragma once

#include <cmath>
#include <tuple>

#include "lir/low_ir_builder.h"
#include "lir/runtime_functions.h"
#include "support/arithmetic.h"

namespace rung {

/// Writes a program for tests: functions with the shapes that the lowering makes, and some that it
/// does not. Whatever compiles it must keep what it does. Its last function is the program.
struct RandomProgram {
  using enum LirValueType;

  struct Numbers {
    uint64_t state;

    uint64_t next() {
      // A linear congruential step; the unsigned arithmetic wraps modulo 2^64.
      state = state * 6364136223846793005 + 1442695040888963407;
      // The low bits of such a state repeat after short periods, and `below` depends on the low
      // bits of the result. So the upper 31 bits of the state go to the bottom, and bits 17 to 40
      // go to the top.
      return (state >> 33) ^ (state >> 17 << 40);
    }
    // Gives 0 to `limit` - 1. The limit must be positive, so `pick` must not be given an empty
    // list.
    int64_t below(int64_t limit) { return int64_t(next() % uint64_t(limit)); }
    bool chance(int percent) { return below(100) < percent; }
    template <typename Value>
    Value pick(std::initializer_list<Value> values) {
      return values.begin()[below(int64_t(values.size()))];
    }
    template <typename Value>
    Value pick(const std::vector<Value>& values) {
      return values[size_t(below(int64_t(values.size())))];
    }
  };

  struct RecordField {
    int64_t offset = 0;
    LirValueType type = None;
  };
  /// Records are known by their place in this list. The last one is only accessed by marked nodes.
  static inline const std::vector<std::vector<RecordField>> recordFields = {
      {{0, Int64}, {8, Int32}, {12, Int16}, {14, Int8}, {15, Int8}},
      {{0, Int64}, {8, Float64}, {16, Int64}},
      {{0, Float32}, {4, Int32}, {8, Int64}},
      {{0, Int64}, {8, Int64}, {16, Float64}, {24, Int32}, {28, Float32}, {32, Int64}},
      {{0, Int64}, {8, Int64}},
  };
  // In the order of `recordFields`; both lists must change together. Each size reaches the end of
  // the last field: layout 3 ends with eight bytes at 32, which makes 40.
  static constexpr int64_t recordSizes[] = {16, 24, 16, 40, 16};
  // The index of the last layout. Drawing `below(markedRecord)` therefore leaves it out, and
  // `below(markedRecord + 1)` lets it in.
  static constexpr size_t markedRecord = 4;

  struct Variable {
    Id<LirNode> address{};
    LirValueType type = None;
  };
  struct Record {
    Id<LirNode> address{};
    size_t layout = 0;
    bool isPointer = false;  // `address` is that of a variable that holds the address
  };
  struct Callee {
    Id<LirFunction> function{};
    std::vector<size_t> records;  // layouts of its pointer parameters, in order
    bool isLeaf = false;          // takes no count of the calls that it may still make
  };

  LowIrModule& module;
  // Must stand before `floats` and `overlaps`: members are initialized in the order of their
  // declaration, and those two draw from it.
  Numbers random;
  int floats = random.pick({5, 20, 70});  // among a hundred values
  bool overlaps = random.chance(20);      // parts of fields are read and written
  std::vector<Callee> callees{};
  std::vector<Id<LirSymbol>> globals{};
  Id<LirFunction> observe{};
  Id<LirFunction> fail{};

  // Of the current function.
  const Callee* own = nullptr;
  std::vector<Variable> variables{};
  std::vector<Record> records{};
  // The first parameter of a function that is no leaf. It is empty in a leaf and until the check
  // at the start has passed, and while it is empty no counted call is written.
  Id<LirNode> callsLeft{};
  LirValueType result = None;
  Id<LirNode> loopCounter{};  // the address of its variable
  Id<LirBlock> loopEnd{};
  Id<LirBlock> loopNext{};
  // Falls with each new value and condition. At zero, expressions shrink to loads and constants
  // and no further statements begin.
  int budget = 0;
  std::vector<Id<LirNode>> known{};  // values of the current block

  LirValueType anyInteger() { return random.pick({Int8, Int16, Int32, Int64, Int64, Int64}); }
  LirValueType anyType() {
    return random.chance(floats) ? random.pick({Float64, Float64, Float32}) : anyInteger();
  }
  void begin(Id<LirBlock> block) {
    // Known values are dropped with the block, because one computed on another path need not have
    // been computed when control arrives here.
    module.currentBlock = block;
    known.clear();
  }

  Id<LirNode> integer(LirValueType type) {
    int bits = sizeOf(type) * 8;
    constexpr int64_t edges[] = {0,   1,   -1,  2,   3,   7,   8,         10,       64,
                                 100, 127, 128, 200, 255, 256, INT64_MIN, INT64_MAX};
    // For Int8 this is 128 and its complement is -129. Cut to eight bits they are 0x80 and 0x7f,
    // the smallest and the largest signed number.
    int64_t highest = int64_t(1) << (bits - 1);
    int64_t value = edges[random.below(int64_t(std::size(edges)))];
    if (random.chance(30)) value = random.pick({highest, ~highest, random.below(20) - 5});
    // The same bits reach the constant in either of two forms, so that 255 as an Int8 may come as
    // -1 or as 255.
    return lirIntConst(module, type,
                       random.chance(50) ? truncateSigned(value, bits)
                                         : int64_t(truncateUnsigned(uint64_t(value), bits)));
  }
  Id<LirNode> number(LirValueType type) {
    if (!isFloat(type)) return integer(type);
    // The list holds both zeros, a number far beyond every integer type, a NaN and an infinity.
    return lirFloatConst(module, type,
                         random.pick({0.0, -0.0, 1.0, -2.5, 3.0, 0x1p100, double(NAN), HUGE_VAL}));
  }

  Id<LirNode> loadVariable(LirValueType type) {
    std::vector<Id<LirNode>> fitting;
    for (const Variable& variable : variables) {
      if (variable.type == type) fitting.push_back(variable.address);
    }
    return fitting.empty() ? number(type) : lirLoad(module, type, random.pick(fitting));
  }
  // For a pointer variable this writes a load into the current block, so call it where the address
  // is needed.
  Id<LirNode> addressOf(const Record& record) {
    return record.isPointer ? lirLoad(module, Pointer, record.address) : record.address;
  }
  enum class Mark : uint8_t { None, Header, Typed };
  /// A place in memory that holds a value of the type; none when there is none. `mark` is what
  /// loads and stores there may have.
  Id<LirNode> place(LirValueType type, Mark& mark) {
    std::vector<std::pair<Id<LirNode>, int64_t>> places;
    // With `overlaps`, the same bytes are accessed as different types, so no access may claim by
    // its mark that the type of the place is fixed.
    Mark ordinary = overlaps || random.chance(30) ? Mark::None : Mark::Typed;
    mark = ordinary;
    if (random.chance(30)) {
      const Record& record = random.pick(records);
      const std::vector<RecordField>& fields = recordFields[record.layout];
      Id<LirNode> address = addressOf(record);
      if (record.layout == markedRecord) mark = Mark::Header;
      for (const RecordField& field : fields) {
        // A narrower integer may be accessed at the offset of a wider integer field; it then
        // covers a part of that field.
        bool isPart =
            overlaps && !isFloat(type) && !isFloat(field.type) && sizeOf(type) < sizeOf(field.type);
        if (field.type == type || isPart) places.emplace_back(address, field.offset);
      }
      // The last offset of such layouts is 8, 16 or 32, a single bit. The And below thus yields 0
      // or exactly that offset, so the computed address is that of the first or the last field,
      // both of them Int64.
      bool isArray = fields[0].type == Int64 && fields.back().type == Int64;
      if (type == Int64 && isArray && random.chance(40)) {
        Id<LirNode> index = binary(LirOpKind::And, Int64, loadVariable(Int64),
                                   lirIntConst(module, Int64, fields.back().offset));
        return lirNewNode(module, LirOpKind::Offset, Pointer, address, index);
      }
    }
    if (places.empty()) {
      // The place will be a variable and not the record that was tried, so a header mark must not
      // stay.
      mark = ordinary;
      for (const Variable& variable : variables) {
        if (variable.type == type) places.emplace_back(variable.address, 0);
      }
    }
    if (places.empty()) return {};
    auto [address, offset] = random.pick(places);
    return lirAddOffset(module, address, offset);
  }
  Id<LirNode> load(LirValueType type) {
    Mark mark = Mark::None;
    Id<LirNode> address = place(type, mark);
    // Without a fitting place a constant stands in, so that a load can be asked for with any type.
    if (!address) return number(type);
    switch (mark) {
      case Mark::None: return lirLoad(module, type, address);
      case Mark::Header: return lirRawLoad(module, type, address);
      case Mark::Typed: return lirTypedLoad(module, type, address);
    }
    failCheck("unknown mark");
  }
  void store(LirValueType type, Id<LirNode> value) {
    Mark mark = Mark::None;
    Id<LirNode> address = place(type, mark);
    // Nothing is stored then, though the nodes of `value` have already been written.
    if (!address) return;
    switch (mark) {
      case Mark::None: return lirStore(module, type, value, address);
      case Mark::Header: {
        auto* write = random.chance(50) ? lirHeaderStore : lirMarkedStore;
        return write(module, type, value, address);
      }
      case Mark::Typed: return lirTypedStore(module, type, value, address);
    }
  }

  Id<LirNode> binary(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, kind, type, a, b);
  }
  // Gives a constant from 1 to 100 or, from the low three bits of any value, 1 to 8. Neither zero
  // nor -1 can occur, so a division neither traps nor overflows.
  Id<LirNode> divisor(LirValueType type, int depth) {
    if (random.chance(60)) {
      return lirIntConst(module, type, random.pick<int64_t>({1, 2, 3, 4, 5, 7, 9, 10, 64, 100}));
    }
    Id<LirNode> low =
        binary(LirOpKind::And, type, value(type, depth), lirIntConst(module, type, 7));
    return binary(LirOpKind::Add, type, low, lirIntConst(module, type, 1));
  }
  Id<LirNode> integerOperation(LirValueType type, int depth) {
    using enum LirOpKind;
    // Relies on the order of `LirOpKind`: the operations from Add to ArithmeticShiftRight must be
    // adjacent, with the four divisions together and the shifts at the end.
    auto kind = LirOpKind(int(Add) + random.below(int(ArithmeticShiftRight) - int(Add) + 1));
    Id<LirNode> a = value(type, depth);
    if (random.chance(8)) return lirNewNode(module, random.pick({Negate, Not}), type, a);
    if (kind >= SignedDivide && kind <= UnsignedRemainder) {
      Id<LirNode> b = divisor(type, depth);
      // The division does not undo a product or sum that wraps around.
      if (random.chance(40)) a = binary(random.pick({Multiply, Multiply, Add}), type, a, b);
      if (kind != SignedRemainder || random.chance(50)) return binary(kind, type, a, b);
      // Turns the remainder into one that has the sign of the divisor, which is positive here: for
      // -7 and 4 the rest is -3, and adding 4 gives 1.
      Id<LirNode> rest = binary(kind, type, a, b);
      Id<LirNode> isNegative =
          lirIntCompare(module, LirCompareCode::SignedLess, rest, lirIntConst(module, type, 0));
      return lirSelect(module, isNegative, binary(Add, type, rest, b), rest, type);
    }
    if (kind >= ShiftLeft) {
      // The shift count stays below the width of the type. For Int32 the constant is 0 to 31, and
      // a computed count is masked with 31.
      int64_t limit = sizeOf(type) * 8 - 1;
      if (random.chance(70))
        return binary(kind, type, a, lirIntConst(module, type, random.below(limit + 1)));
      Id<LirNode> mask = lirIntConst(module, type, limit);
      return binary(kind, type, a, binary(And, type, value(type, depth), mask));
    }
    // The same operand twice gives a compiler something to simplify, such as a value minus itself.
    return binary(kind, type, a, random.chance(10) ? a : value(type, depth));
  }
  /// Processors differ in what they make of numbers that are none, and of those too large to
  /// convert.
  Id<LirNode> clean(Id<LirNode> value, double limit) {
    using enum LirCompareCode;
    LirValueType type = module.nodes[value].type;
    // Comparisons with a NaN are false, so a NaN fails both bounds and becomes 7, as does a number
    // outside the limits. With an infinite limit the infinities pass and the NaNs alone are
    // replaced.
    auto isWithin = [&](LirCompareCode code, double bound) {
      return lirFloatCompare(module, code, value, lirFloatConst(module, type, bound));
    };
    Id<LirNode> isUsable = binary(LirOpKind::And, Int8, isWithin(FloatLessOrEqual, limit),
                                  isWithin(FloatGreaterOrEqual, -limit));
    return lirSelect(module, isUsable, value, lirFloatConst(module, type, 7), type);
  }
  Id<LirNode> convert(Id<LirNode> from, LirValueType type) {
    using enum LirOpKind;
    LirValueType old = module.nodes[from].type;
    if (old == type) return from;
    LirOpKind kind;
    if (isFloat(old) && isFloat(type)) {
      kind = type == Float64 ? FloatExtend : FloatTruncate;
    } else if (isFloat(old)) {
      kind = FloatToSigned;
      // A number from -100 to 100 fits even an Int8, so the conversion to an integer is defined
      // for each target type.
      from = clean(from, 100);
    } else if (isFloat(type)) {
      kind = random.pick({SignedToFloat, UnsignedToFloat});
    } else if (sizeOf(type) < sizeOf(old)) {
      kind = Truncate;
    } else {
      kind = random.pick({ZeroExtend, SignExtend});
    }
    return lirNewNode(module, kind, type, from);
  }
  Id<LirNode> value(LirValueType type, int depth) {
    // Sharing a value gives its node several uses. The search runs from the newest to the oldest
    // and takes each fitting one with an even chance.
    if (random.chance(20)) {
      for (size_t i = known.size(); i > 0; i--) {
        if (module.nodes[known[i - 1]].type == type && random.chance(50)) return known[i - 1];
      }
    }
    // `newValue` runs first and may add its own parts, so operands stand in `known` before the
    // values made of them.
    known.push_back(newValue(type, depth));
    return known.back();
  }
  Id<LirNode> newValue(LirValueType type, int depth) {
    budget--;
    // This ends the recursion: with no depth or budget left, what follows is a load or a constant
    // and has no operands that are values.
    if (depth <= 0 || budget < 0) return random.chance(85) ? load(type) : number(type);
    int64_t choice = random.below(100);
    if (choice < 25) return load(type);
    if (choice < 35) return number(type);
    if (choice < 45) {
      Id<LirNode> which = condition(depth - 1);
      return lirSelect(module, which, value(type, depth - 1), value(type, depth - 1), type);
    }
    if (choice < 55) return convert(value(anyType(), depth - 1), type);
    // A float passes over this case, so 55 to 64 all lead to a call for it; an integer gets a call
    // from 60 to 64.
    if (choice < 60 && !isFloat(type)) return convert(condition(depth - 1), type);
    if (choice < 65) return call(type, depth - 1);
    if (!isFloat(type)) return integerOperation(type, depth - 1);
    if (random.chance(40)) {
      Id<LirNode> negated =
          lirNewNode(module, LirOpKind::FloatNegate, type, value(type, depth - 1));
      return random.chance(70) ? negated
                               : lirNewNode(module, LirOpKind::FloatNegate, type, negated);
    }
    if (random.chance(10)) {
      // Draws from the first kind up to `Truncate`, so the intrinsics that take one float must
      // come first in their enum.
      auto kind = LirIntrinsicKind(random.below(int(LirIntrinsicKind::Truncate) + 1));
      return lirIntrinsic(module, kind, type, {value(type, depth - 1)});
    }
    // Counts on four float operations in a row, beginning with FloatAdd.
    auto kind = LirOpKind(int(LirOpKind::FloatAdd) + random.below(4));
    return binary(kind, type, value(type, depth - 1), value(type, depth - 1));
  }
  /// A truth value.
  Id<LirNode> condition(int depth) {
    using enum LirCompareCode;
    budget--;
    if (depth > 0 && random.chance(20)) {
      auto kind = random.pick({LirOpKind::And, LirOpKind::Or, LirOpKind::Xor});
      return binary(kind, Int8, condition(depth - 1), condition(depth - 1));
    }
    // Comparing a truth value with 0 reverses it.
    if (random.chance(10)) {
      return lirIntCompare(module, Equal, condition(depth - 1), lirIntConst(module, Int8, 0));
    }
    if (random.chance(10)) {
      auto code = LirCompareCode(int(FloatEqual) + random.below(6));
      return lirFloatCompare(module, code, value(Float64, depth), value(Float64, depth));
    }
    LirValueType type = anyInteger();
    // The integer codes must begin at 0 and end with `UnsignedGreaterOrEqual`; the six float codes
    // above follow on from `FloatEqual` in the same way.
    auto code = LirCompareCode(random.below(int(UnsignedGreaterOrEqual) + 1));
    Id<LirNode> a = value(type, depth);
    Id<LirNode> b = random.chance(50) ? integer(type) : value(type, depth);
    // Swapped operands put a constant on the left now and then.
    return random.chance(20) ? lirIntCompare(module, code, b, a)
                             : lirIntCompare(module, code, a, b);
  }

  /// Passes the address of a record with the layout.
  Id<LirNode> recordOf(size_t layout) {
    // Never empty for a valid layout, because `writeFunction` enters one global record for each of
    // them.
    std::vector<Record> fitting;
    for (const Record& record : records) {
      if (record.layout == layout) fitting.push_back(record);
    }
    Id<LirNode> address = addressOf(random.pick(fitting));
    if (random.chance(85)) return address;
    // A choice between two records hides which of them is accessed. Both have the layout, so the
    // field offsets stay right.
    return lirSelect(module, condition(0), address, addressOf(random.pick(fitting)), Pointer);
  }
  // Writes the arguments in the order of the parameter types. `first` is the count of calls left
  // for a callee that takes one, and is empty for a leaf. Pointer parameters use up
  // `callee.records` in step, so each gets a record of the layout that its body expects.
  Id<LirNode> callOf(const Callee& callee, Id<LirNode> first, int depth) {
    const LirFunction& function = module.functions[callee.function];
    std::vector<Id<LirNode>> arguments;
    size_t record = 0;
    for (LirValueType type : std::vector(function.parameterTypes)) {
      if (arguments.empty() && first) {
        arguments.push_back(first);
      } else if (type == Pointer) {
        arguments.push_back(recordOf(callee.records[record++]));
      } else {
        arguments.push_back(value(type, depth));
      }
    }
    if (random.chance(90)) return lirCallFunction(module, callee.function, arguments);
    // Goes through the address of the function now and then, so that the call does not name its
    // target.
    Id<LirNode> address = lirGlobalAddress(module, function.symbol);
    return lirCallIndirect(module, address, function.resultType, arguments);
  }
  Id<LirNode> fewerCalls() {
    return binary(LirOpKind::Subtract, Int64, callsLeft, lirIntConst(module, Int64, 1));
  }
  Id<LirNode> call(LirValueType type, int depth) {
    const Callee& callee = random.pick(callees);
    // A leaf is called only by functions declared after it, so leaves cannot call in a circle.
    // Other functions can be called only where a count is at hand to pass on, smaller by one.
    // Together this bounds the depth of calls.
    if (callee.isLeaf ? callee.function.index >= own->function.index : !callsLeft) {
      return load(type);
    }
    LirValueType given = module.functions[callee.function].resultType;
    Id<LirNode> node = callOf(callee, callee.isLeaf ? Id<LirNode>{} : fewerCalls(), depth);
    return given == None ? number(type) : convert(node, type);
  }

  void returnValue(Id<LirNode> node) { lirReturn(module, result == None ? Id<LirNode>{} : node); }
  void writeReturn() {
    if (result == None) return lirReturn(module);
    // Often the result of the function for other arguments, which may then become a loop.
    if (callsLeft && random.chance(50)) {
      using enum LirOpKind;
      Id<LirNode> extra = value(result, 1);
      Id<LirNode> rest = callOf(*own, fewerCalls(), 1);
      // Returned as it is, the call stands last in the function. Otherwise an operation with
      // `extra` follows it, with the two operands in either order.
      if (isFloat(result) || random.chance(40)) return lirReturn(module, rest);
      auto kind = random.pick({Add, Multiply, And, Or, Xor});
      return lirReturn(module, random.chance(50) ? binary(kind, result, extra, rest)
                                                 : binary(kind, result, rest, extra));
    }
    lirReturn(module, value(result, 2));
  }

  /// Fills a block that then leads to `next`.
  void writeBlock(Id<LirBlock> block, int depth, Id<LirBlock> next) {
    begin(block);
    writeStatements(depth);
    // The statements may have opened further blocks, so this ends the block that is current by
    // now, which need not be `block`.
    lirBranch(module, next);
  }
  void writeIf(int depth) {
    Id<LirBlock> yes = lirNewBlock(module);
    Id<LirBlock> no = lirNewBlock(module);
    // Without an else part, `no` is the end itself. It then must not be filled and branched from,
    // hence the test further down.
    Id<LirBlock> end = random.chance(70) ? lirNewBlock(module) : no;
    if (random.chance(30)) {  // a chain of tests with one way out
      Id<LirBlock> second = lirNewBlock(module);
      bool isAnd = random.chance(50);
      Id<LirNode> first = condition(2);
      // For an "and", a false first test goes to `no` at once; for an "or", a true one goes to
      // `yes`. The second test decides the rest.
      lirCondBranch(module, first, isAnd ? second : yes, isAnd ? no : second);
      begin(second);
      lirCondBranch(module, random.chance(20) ? first : condition(1), yes, no);
    } else {
      lirCondBranch(module, condition(2), yes, no);
    }
    writeBlock(yes, depth - 1, end);
    if (no != end) writeBlock(no, depth - 1, end);
    begin(end);
  }
  // Tests one value against a lower and an upper bound with a shared way out, as a range check
  // does. The bounds are drawn independently, so the range may be empty.
  void writeRangeTest(int depth) {
    LirValueType type = anyInteger();
    Id<LirNode> tested = value(type, 1);
    bool isSigned = random.chance(50);
    // The unsigned codes must lie four places behind their signed counterparts in
    // `LirCompareCode`.
    auto code = [&](LirCompareCode base) { return LirCompareCode(int(base) + (isSigned ? 0 : 4)); };
    Id<LirBlock> second = lirNewBlock(module);
    Id<LirBlock> yes = lirNewBlock(module);
    Id<LirBlock> no = lirNewBlock(module);
    auto low =
        code(random.pick({LirCompareCode::SignedGreater, LirCompareCode::SignedGreaterOrEqual}));
    auto high = code(random.pick({LirCompareCode::SignedLess, LirCompareCode::SignedLessOrEqual}));
    lirCondBranch(module, lirIntCompare(module, low, tested, integer(type)), second, no);
    begin(second);
    lirCondBranch(module, lirIntCompare(module, high, tested, integer(type)), yes, no);
    writeBlock(yes, depth - 1, no);
    begin(no);
  }
  void writeChain(int depth) {
    LirValueType type = anyInteger();
    Id<LirNode> tested = value(type, 1);
    int64_t first = random.pick<int64_t>({-2, 0, 126, 198, 254, INT64_MAX - 2, INT64_MIN});
    Id<LirBlock> end = lirNewBlock(module);
    for (int64_t i = 0, count = 3 + random.below(4); i < count; i++) {
      Id<LirBlock> match = lirNewBlock(module);
      Id<LirBlock> next = lirNewBlock(module);
      // The constants lie within seven neighbours and may repeat. Near the largest number the sum
      // wraps, and the cut to the type wraps too: 126 + 2 becomes -128 for an Int8.
      Id<LirNode> constant = lirIntConst(
          module, type, truncateSigned(addWrapping(first, random.below(7)), sizeOf(type) * 8));
      lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, tested, constant), match,
                    next);
      writeBlock(match, depth - 2, end);
      begin(next);
    }
    lirBranch(module, end);
    begin(end);
  }
  void writeSwitch(int depth) {
    Id<LirNode> tested = value(anyInteger(), 1);
    int64_t first = random.pick<int64_t>({-2, 0, 126, 254});
    std::vector<Id<LirBlock>> targets;
    for (int64_t count = 2 + random.below(3); count > 0; count--) {
      targets.push_back(lirNewBlock(module));
    }
    Id<LirBlock> end = lirNewBlock(module);
    Id<LirNode> node = lirNewNode(module, LirOpKind::Switch, None, tested);
    module.nodes[node].immediate = first;
    module.nodes[node].target = random.chance(50) ? end : targets[0];
    std::vector<Id<LirBlock>> cases;
    for (int64_t count = 1 + random.below(6); count > 0; count--)
      cases.push_back(random.pick(targets));
    // Each target is listed at least once, so no block is left without a way into it. The random
    // cases before may name a target repeatedly.
    cases.insert(cases.end(), targets.begin(), targets.end());
    lirSetBlocks(module, node, cases);
    for (Id<LirBlock> target : targets) writeBlock(target, depth - 2, end);
    begin(end);
  }
  // Counts in a stack slot that is entered in neither `variables` nor `records`, so the random
  // stores of the body cannot reach it. The test block computes the limit anew each round, but it
  // is at most 4, or at most 3 when masked, and so the loop ends.
  void writeLoop(int depth) {
    Id<LirNode> counter = lirNewStackSlot(module, 8, 8);
    lirStore(module, Int64, lirIntConst(module, Int64, 0), counter);
    Id<LirBlock> test = lirNewBlock(module);
    Id<LirBlock> body = lirNewBlock(module);
    Id<LirBlock> next = lirNewBlock(module);
    Id<LirBlock> end = lirNewBlock(module);
    lirBranch(module, test);
    begin(test);
    Id<LirNode> limit = lirIntConst(module, Int64, random.below(5));
    if (random.chance(40)) {
      limit = binary(LirOpKind::And, Int64, value(Int64, 1), lirIntConst(module, Int64, 3));
    }
    Id<LirNode> count = lirLoad(module, Int64, counter);
    lirCondBranch(module, lirIntCompare(module, LirCompareCode::SignedLess, count, limit), body,
                  end);
    begin(body);
    // Saved for nested loops and put back after the body. Outside any loop the three are empty, so
    // `writeFunction` finds them empty as well.
    auto outer = std::tuple{loopCounter, loopEnd, loopNext};
    auto countUp = [&] {
      Id<LirNode> more = binary(LirOpKind::Add, Int64, lirLoad(module, Int64, counter),
                                lirIntConst(module, Int64, 1));
      lirStore(module, Int64, more, counter);
    };
    bool countsFirst = random.chance(30);
    if (countsFirst) countUp();
    loopCounter = counter;
    loopEnd = end;
    // An early jump to the next round must not skip the counting, or the loop might not end. When
    // the body counts at its start it may go straight to the test; otherwise it has to pass
    // through `next`, which counts.
    loopNext = countsFirst ? test : next;
    writeStatements(depth - 1);
    std::tie(loopCounter, loopEnd, loopNext) = outer;
    lirBranch(module, next);
    begin(next);
    if (!countsFirst) countUp();
    lirBranch(module, test);
    begin(end);
  }
  /// Whether an index that may grow with the loop is in range.
  Id<LirNode> indexCheck() {
    // Needs a loop around it: `loopCounter` is the address that is loaded here.
    Id<LirNode> index = random.chance(80) ? lirLoad(module, Int64, loopCounter) : value(Int64, 1);
    auto steady = [&] {
      return random.chance(50) ? lirIntConst(module, Int64, random.pick<int64_t>({-1, 1, 2, 8}))
                               : loadVariable(Int64);
    };
    if (random.chance(30)) index = binary(LirOpKind::Multiply, Int64, index, steady());
    if (random.chance(40)) index = binary(LirOpKind::Add, Int64, index, steady());
    Id<LirNode> length =
        random.chance(50) ? lirIntConst(module, Int64, random.below(12)) : loadVariable(Int64);
    // The unsigned comparison tests both ends at once, because a negative index counts as a huge
    // one.
    return lirIntCompare(module, LirCompareCode::UnsignedLess, index, length);
  }
  /// Leaves by a way that is only taken sometimes.
  void writeExit() {
    Id<LirBlock> leaving = lirNewBlock(module);
    Id<LirBlock> rest = lirNewBlock(module);
    // The index check leads on when it holds, whereas the other condition leaves when it holds;
    // hence the swapped targets.
    if (loopCounter && random.chance(60)) {
      lirCondBranch(module, indexCheck(), rest, leaving);
    } else {
      lirCondBranch(module, condition(1), leaving, rest);
    }
    begin(leaving);
    if (loopEnd && random.chance(60)) {
      // Either leaves the loop or goes on with its next round.
      lirBranch(module, random.pick({loopEnd, loopNext}));
    } else if (random.chance(loopCounter ? 60 : 20)) {
      lirCallFunction(module, fail, {});
      // The call of `fail` is taken not to come back, so the block ends here without a branch.
      lirUnreachable(module);
    } else {
      writeReturn();
    }
    begin(rest);
  }
  void writeCopy() {
    const Record from = random.pick(records);
    // Plain copies and fills are no marked accesses, so this layout is left alone.
    if (from.layout == markedRecord) return;
    int64_t size = recordSizes[from.layout];
    Id<LirNode> to = recordOf(from.layout);
    // Makes the pointer variable point to another record. The layout is the same, so the entry in
    // `records` stays true.
    if (from.isPointer && random.chance(50)) return lirStore(module, Pointer, to, from.address);
    if (random.chance(20)) return lirFill(module, to, size, 0);
    if (overlaps && random.chance(20)) {  // whatever fields it belongs to
      // Picks a multiple of four that leaves room for the store: for size 24, an offset from 0 to
      // 20.
      return lirStore(module, Int32, lirIntConst(module, Int32, 0),
                      lirAddOffset(module, to, random.below(size / 4) * 4));
    }
    if (overlaps && random.chance(30)) return lirFill(module, to, size / 2, 3);
    // Source and target are drawn from the same list and may be one record.
    lirCopy(module, to, addressOf(from), overlaps && random.chance(30) ? size / 2 : size);
  }
  /// Uses the memory of an object for something else in between, as an allocator does.
  void writeReuse() {
    Id<LirNode> address = recordOf(markedRecord);
    Id<LirNode> before = lirRawLoad(module, Int64, address);
    // A plain store, a plain load and a marked store hit the same address in turn. Observing
    // `before` afterwards shows whether the first load still gives the old value.
    lirStore(module, Int64, value(Int64, 0), address);
    lirMarkedStore(module, Int64, lirLoad(module, Int64, address), address);
    observed(before);
  }
  Id<LirNode> observed(Id<LirNode> seen) {
    LirValueType type = module.nodes[seen].type;
    // Floats are observed by their bits, which also tells the two zeros apart. The bits of a NaN
    // may differ between processors, so NaNs are replaced first, while infinities stay.
    if (isFloat(type)) {
      LirValueType bits = type == Float64 ? Int64 : Int32;
      seen = lirNewNode(module, LirOpKind::BitCast, bits, clean(seen, HUGE_VAL));
    }
    return lirCallFunction(module, observe, {convert(seen, Int64)});
  }
  void writeObservation() {
    Id<LirNode> answer = observed(value(anyType(), 2));
    // The stored answer makes later results depend on what `observe` returns.
    if (random.chance(30)) store(Int64, answer);
  }
  void writeStatements(int depth) {
    for (int64_t count = 1 + random.below(3); count > 0 && budget > 0; count--) {
      // The ranges are cumulative: 15 in a hundred for an if, 8 for a loop and so on. When the
      // depth rules out a nested form, its share falls to `writeExit`. Chains and switches need a
      // depth above 1 because they hand on two less.
      int64_t choice = random.below(100);
      if (depth > 0 && choice < 15)
        writeIf(depth);
      else if (depth > 0 && choice < 23)
        writeLoop(depth);
      else if (depth > 0 && choice < 28)
        writeRangeTest(depth);
      else if (depth > 1 && choice < 31)
        writeChain(depth);
      else if (depth > 1 && choice < 33)
        writeSwitch(depth);
      else if (choice < 37 || (loopCounter && random.chance(15)))
        writeExit();
      else if (choice < 39)
        writeReuse();
      else if (choice < 50)
        writeCopy();
      else if (choice < 62)
        writeObservation();
      else {
        LirValueType type = anyType();
        store(type, value(type, 3));
      }
    }
  }

  void declareFunction(bool isLeaf) {
    Callee callee{.isLeaf = isLeaf};
    std::vector<LirValueType> types;
    // The count of calls left must be the first parameter: `callOf` passes it first, and
    // `writeFunction` reads it from there.
    if (!isLeaf) types.push_back(Int64);
    for (int64_t count = random.below(4); count > 0; count--) {
      types.push_back(random.chance(30) ? Pointer : anyType());
      // Notes the layout in the order of the pointer parameters, so that callers and the body
      // agree on it.
      if (types.back() == Pointer) callee.records.push_back(size_t(random.below(markedRecord + 1)));
    }
    callee.function =
        lirNewFunction(module, Text("f" + std::to_string(callees.size())), types,
                       random.chance(25) ? None : anyType(), Text(random.chance(50) ? "" : "f"));
    callees.push_back(callee);
  }
  void writeFunction(const Callee& callee) {
    std::vector<LirValueType> types = module.functions[callee.function].parameterTypes;
    result = module.functions[callee.function].resultType;
    lirSetFunction(module, callee.function);
    own = &callee;
    known.clear();
    variables.clear();
    records.clear();
    callsLeft = {};
    std::vector<Id<LirNode>> parameters;
    for (size_t i = 0; i < types.size(); i++) {
      parameters.push_back(lirParam(module, int64_t(i), types[i]));
    }
    // There is one global for each layout in the same order, so its index is the layout.
    for (size_t layout = 0; layout < globals.size(); layout++) {
      records.push_back({lirGlobalAddress(module, globals[layout]), layout});
    }
    size_t record = 0;
    for (size_t i = 0; i < types.size(); i++) {
      if (types[i] == Pointer) {
        records.push_back({parameters[i], callee.records[record++]});
        continue;
      }
      // Parameters are copied into stack slots, where random loads and stores can reach them like
      // any other variable.
      variables.push_back({lirNewStackSlot(module, sizeOf(types[i]), sizeOf(types[i])), types[i]});
      lirStore(module, types[i], parameters[i], variables.back().address);
    }
    for (int64_t count = 1 + random.below(4); count > 0; count--) {
      LirValueType type = anyType();
      variables.push_back({lirNewStackSlot(module, sizeOf(type), sizeOf(type)), type});
      // Each variable gets a value at once, so no load reads a slot that was not set.
      lirStore(module, type, number(type), variables.back().address);
    }
    for (int64_t count = random.below(3); count > 0; count--) {
      auto layout = size_t(random.below(markedRecord));
      records.push_back({lirNewStackSlot(module, recordSizes[layout], 8), layout});
      // Filled with zeros for the same reason, as any field may be read before it is written.
      lirFill(module, records.back().address, recordSizes[layout], 0);
    }
    for (int64_t count = random.below(3); count > 0; count--) {
      Record target = random.pick(records);
      Id<LirNode> pointer = lirNewStackSlot(module, 8, 8);
      // The target may itself be a pointer variable. `addressOf` loads through it, so the new slot
      // holds the address of a record and not that of another pointer.
      lirStore(module, Pointer, addressOf(target), pointer);
      records.push_back({pointer, target.layout, true});
    }
    budget = callee.isLeaf ? 20 : 40 + int(random.below(120));
    if (!callee.isLeaf) {
      // A count of zero or less returns a constant without another call, which ends the recursion.
      Id<LirBlock> stop = lirNewBlock(module);
      Id<LirBlock> body = lirNewBlock(module);
      lirCondBranch(module,
                    lirIntCompare(module, LirCompareCode::SignedLessOrEqual, parameters[0],
                                  lirIntConst(module, Int64, 0)),
                    stop, body);
      begin(stop);
      returnValue(result == None ? Id<LirNode>{} : number(result));
      begin(body);
      // The parameter itself and not its copy in `variables`: stores may change the copy, and the
      // recursion would then lose its bound.
      callsLeft = parameters[0];
    }
    while (budget > 0) writeStatements(3);
    writeReturn();
  }

  Bytes randomBytes(int64_t count) {
    // The mask clears bit 6 of each byte. In the top byte of a float or double that is the highest
    // bit of the exponent, so the exponent cannot be all ones, as in a NaN or an infinity.
    Bytes bytes;
    // Read as floats, these are all numbers.
    for (int64_t i = 0; i < count; i++) bytes.push_back(uint8_t(random.next() & 0xbf));
    return bytes;
  }
  void write() {
    observe = lirNewFunction(module, Text("observe"), std::vector{Int64}, Int64);
    fail = lirNewFunction(module, Text(runtimeLinkName(RuntimeFunction::Fail)),
                          std::vector<LirValueType>{}, None);
    module.compactCalls = random.chance(50);
    module.compactCallTarget = fail;
    for (int64_t size : recordSizes) {
      Id<LirGlobal> global = lirNewGlobal(module, Text("g" + std::to_string(globals.size())),
                                          randomBytes(size), 0, 8, false);
      globals.push_back(module.globals[global].symbol);
    }
    // Leaves come first and so have lower indices than the others, which may therefore call all of
    // them.
    for (int64_t count = 1 + random.below(3); count > 0; count--) declareFunction(true);
    for (int64_t count = 1 + random.below(3); count > 0; count--) declareFunction(false);
    // Bodies are written after all declarations, so calls may go to functions that follow, and
    // references into `callees` stay valid.
    for (const Callee& callee : callees) writeFunction(callee);
    // The last function is not a leaf, so whoever runs the program passes the count of calls as
    // its first argument.
    module.functions[callees.back().function].keep = true;
  }
};

}  // namespace rung
