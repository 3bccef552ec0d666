#include <gtest/gtest.h>

#include <cmath>
#include <tuple>

#include "lir/low_ir_listing.h"
#include "lir/low_ir_verifier.h"
#include "lir/runtime_functions.h"
#include "liropt/lir_optimizer.h"
#include "liropt/test_machine.h"

// Programs made at random must do the same before and after the optimiser.
namespace rung {
namespace {

using enum LirValueType;

struct Random {
  uint64_t state;

  uint64_t next() {
    state = state * 6364136223846793005 + 1442695040888963407;
    return (state >> 33) ^ (state >> 17 << 40);
  }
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
const std::vector<std::vector<RecordField>> recordFields = {
    {{0, Int64}, {8, Int32}, {12, Int16}, {14, Int8}, {15, Int8}},
    {{0, Int64}, {8, Float64}, {16, Int64}},
    {{0, Float32}, {4, Int32}, {8, Int64}},
    {{0, Int64}, {8, Int64}},
};
constexpr int64_t recordSizes[] = {16, 24, 16, 16};
constexpr size_t markedRecord = 3;

struct Variable {
  Id<LirNode> address{};
  LirValueType type = None;
};
struct Record {
  Id<LirNode> address{};
  size_t layout = 0;
};
struct Callee {
  Id<LirFunction> function{};
  std::vector<size_t> records;  // layouts of its pointer parameters, in order
  bool isLeaf = false;          // takes no count of the calls that it may still make
};

/// Writes functions with the shapes that the lowering makes, and some that it does not.
struct ProgramWriter {
  LowIrModule& module;
  Random random;
  int floats = random.pick({5, 20, 70});  // among a hundred values
  std::vector<Callee> callees{};
  std::vector<Id<LirSymbol>> globals{};
  Id<LirFunction> observe{};
  Id<LirFunction> fail{};

  // Of the current function.
  std::vector<Variable> variables{};
  std::vector<Record> records{};
  Id<LirNode> callsLeft{};
  LirValueType result = None;
  Id<LirBlock> loopEnd{};
  Id<LirBlock> loopNext{};
  int budget = 0;
  std::vector<Id<LirNode>> known{};  // values of the current block

  LirValueType anyInteger() { return random.pick({Int8, Int16, Int32, Int64, Int64, Int64}); }
  LirValueType anyType() {
    return random.chance(floats) ? random.pick({Float64, Float64, Float32}) : anyInteger();
  }
  void begin(Id<LirBlock> block) {
    module.currentBlock = block;
    known.clear();
  }

  Id<LirNode> integer(LirValueType type) {
    int bits = sizeOf(type) * 8;
    int64_t value = random.pick<int64_t>({0,
                                          1,
                                          -1,
                                          2,
                                          3,
                                          7,
                                          8,
                                          10,
                                          64,
                                          100,
                                          127,
                                          128,
                                          200,
                                          255,
                                          256,
                                          INT64_MIN,
                                          INT64_MAX,
                                          int64_t(1) << (bits - 1),
                                          (int64_t(1) << (bits - 1)) - 1,
                                          random.below(20) - 5});
    return lirIntConst(module, type,
                       random.chance(50) ? truncateSigned(value, bits)
                                         : int64_t(truncateUnsigned(uint64_t(value), bits)));
  }
  Id<LirNode> number(LirValueType type) {
    if (!isFloat(type)) return integer(type);
    return lirFloatConst(module, type,
                         random.pick({0.0, -0.0, 1.0, -2.5, 3.0, 1e300, double(NAN), HUGE_VAL}));
  }

  /// A place in memory that holds a value of the type; none when there is none.
  Id<LirNode> place(LirValueType type, bool& isMarked) {
    std::vector<std::pair<Id<LirNode>, int64_t>> places;
    isMarked = false;
    if (random.chance(30)) {
      const Record& record = random.pick(records);
      isMarked = record.layout == markedRecord;
      for (const RecordField& field : recordFields[record.layout]) {
        if (field.type == type) places.emplace_back(record.address, field.offset);
      }
    }
    if (places.empty()) {
      isMarked = false;
      for (const Variable& variable : variables) {
        if (variable.type == type) places.emplace_back(variable.address, 0);
      }
    }
    if (places.empty()) return {};
    auto [address, offset] = random.pick(places);
    return lirAddOffset(module, address, offset);
  }
  Id<LirNode> load(LirValueType type) {
    bool isMarked = false;
    Id<LirNode> address = place(type, isMarked);
    if (!address) return number(type);
    return isMarked ? lirRawLoad(module, type, address) : lirLoad(module, type, address);
  }
  void store(LirValueType type, Id<LirNode> value) {
    bool isMarked = false;
    Id<LirNode> address = place(type, isMarked);
    if (!address) return;
    isMarked ? lirMarkedStore(module, type, value, address)
             : lirStore(module, type, value, address);
  }

  Id<LirNode> binary(LirOpKind kind, LirValueType type, Id<LirNode> a, Id<LirNode> b) {
    return lirNewNode(module, kind, type, a, b);
  }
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
    auto kind = LirOpKind(int(Add) + random.below(int(ArithmeticShiftRight) - int(Add) + 1));
    Id<LirNode> a = value(type, depth);
    if (kind >= SignedDivide && kind <= UnsignedRemainder) {
      Id<LirNode> b = divisor(type, depth);
      if (kind != SignedRemainder || random.chance(50)) return binary(kind, type, a, b);
      Id<LirNode> rest = binary(kind, type, a, b);
      Id<LirNode> isNegative =
          lirIntCompare(module, LirCompareCode::SignedLess, rest, lirIntConst(module, type, 0));
      return lirSelect(module, isNegative, binary(Add, type, rest, b), rest, type);
    }
    if (kind >= ShiftLeft) {
      return binary(kind, type, a, lirIntConst(module, type, random.below(sizeOf(type) * 8)));
    }
    return binary(kind, type, a, random.chance(10) ? a : value(type, depth));
  }
  Id<LirNode> convert(Id<LirNode> from, LirValueType type) {
    using enum LirOpKind;
    LirValueType old = module.nodes[from].type;
    if (old == type) return from;
    LirOpKind kind;
    if (isFloat(old) && isFloat(type)) {
      kind = type == Float64 ? FloatExtend : FloatTruncate;
    } else if (isFloat(old)) {
      kind = sizeOf(old) == sizeOf(type) ? BitCast : FloatToSigned;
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
    if (random.chance(20)) {
      for (size_t i = known.size(); i > 0; i--) {
        if (module.nodes[known[i - 1]].type == type && random.chance(50)) return known[i - 1];
      }
    }
    known.push_back(newValue(type, depth));
    return known.back();
  }
  Id<LirNode> newValue(LirValueType type, int depth) {
    budget--;
    if (depth <= 0 || budget < 0) return random.chance(85) ? load(type) : number(type);
    int64_t choice = random.below(100);
    if (choice < 25) return load(type);
    if (choice < 35) return number(type);
    if (choice < 45) {
      Id<LirNode> which = condition(depth - 1);
      return lirSelect(module, which, value(type, depth - 1), value(type, depth - 1), type);
    }
    if (choice < 55) return convert(value(anyType(), depth - 1), type);
    if (choice < 60 && !isFloat(type)) return convert(condition(depth - 1), type);
    if (choice < 65) return call(type, depth - 1);
    if (!isFloat(type)) return integerOperation(type, depth - 1);
    if (random.chance(40)) {
      Id<LirNode> negated =
          lirNewNode(module, LirOpKind::FloatNegate, type, value(type, depth - 1));
      return random.chance(70) ? negated
                               : lirNewNode(module, LirOpKind::FloatNegate, type, negated);
    }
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
    if (random.chance(10)) {
      return lirIntCompare(module, Equal, condition(depth - 1), lirIntConst(module, Int8, 0));
    }
    if (random.chance(10)) {
      auto code = LirCompareCode(int(FloatEqual) + random.below(6));
      return lirFloatCompare(module, code, value(Float64, depth), value(Float64, depth));
    }
    LirValueType type = anyInteger();
    auto code = LirCompareCode(random.below(int(UnsignedGreaterOrEqual) + 1));
    Id<LirNode> a = value(type, depth);
    Id<LirNode> b = random.chance(50) ? integer(type) : value(type, depth);
    return random.chance(20) ? lirIntCompare(module, code, b, a)
                             : lirIntCompare(module, code, a, b);
  }

  /// Passes the address of a record with the layout.
  Id<LirNode> recordOf(size_t layout) {
    std::vector<Id<LirNode>> fitting;
    for (const Record& record : records) {
      if (record.layout == layout) fitting.push_back(record.address);
    }
    return random.pick(fitting);
  }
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
    return lirCallFunction(module, callee.function, arguments);
  }
  Id<LirNode> fewerCalls() {
    return binary(LirOpKind::Subtract, Int64, callsLeft, lirIntConst(module, Int64, 1));
  }
  Id<LirNode> call(LirValueType type, int depth) {
    const Callee& callee = random.pick(callees);
    bool isOwn = callee.function == callees.back().function;
    if (callee.isLeaf ? isOwn : !callsLeft) return load(type);
    LirValueType given = module.functions[callee.function].resultType;
    Id<LirNode> node = callOf(callee, callee.isLeaf ? Id<LirNode>{} : fewerCalls(), depth);
    return given == None ? number(type) : convert(node, type);
  }

  void returnValue(Id<LirNode> node) { lirReturn(module, result == None ? Id<LirNode>{} : node); }
  void writeReturn() {
    if (result == None) return lirReturn(module);
    // Often the result of the function for other arguments, which may then become a loop.
    const Callee& own = callees.back();
    if (callsLeft && random.chance(50)) {
      using enum LirOpKind;
      Id<LirNode> extra = value(result, 1);
      Id<LirNode> rest = callOf(own, fewerCalls(), 1);
      if (isFloat(result) || random.chance(40)) return lirReturn(module, rest);
      auto kind = random.pick({Add, Multiply, And, Or, Xor});
      return lirReturn(module, random.chance(50) ? binary(kind, result, extra, rest)
                                                 : binary(kind, result, rest, extra));
    }
    lirReturn(module, value(result, 2));
  }

  void writeIf(int depth) {
    Id<LirBlock> yes = lirNewBlock(module);
    Id<LirBlock> no = lirNewBlock(module);
    Id<LirBlock> end = random.chance(70) ? lirNewBlock(module) : no;
    if (random.chance(30)) {  // a chain of tests with one way out
      Id<LirBlock> second = lirNewBlock(module);
      bool isAnd = random.chance(50);
      Id<LirNode> first = condition(2);
      lirCondBranch(module, first, isAnd ? second : yes, isAnd ? no : second);
      begin(second);
      lirCondBranch(module, random.chance(20) ? first : condition(1), yes, no);
    } else {
      lirCondBranch(module, condition(2), yes, no);
    }
    begin(yes);
    writeStatements(depth - 1);
    lirBranch(module, end);
    if (no != end) {
      begin(no);
      writeStatements(depth - 1);
      lirBranch(module, end);
    }
    begin(end);
  }
  void writeRangeTest(int depth) {
    LirValueType type = anyInteger();
    Id<LirNode> tested = value(type, 1);
    bool isSigned = random.chance(50);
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
    begin(yes);
    writeStatements(depth - 1);
    lirBranch(module, no);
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
      Id<LirNode> constant =
          lirIntConst(module, type, truncateSigned(first + random.below(7), sizeOf(type) * 8));
      lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, tested, constant), match,
                    next);
      begin(match);
      writeStatements(depth - 2);
      lirBranch(module, end);
      begin(next);
    }
    lirBranch(module, end);
    begin(end);
  }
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
    auto outer = std::pair{loopEnd, loopNext};
    loopEnd = end;
    loopNext = next;
    writeStatements(depth - 1);
    std::tie(loopEnd, loopNext) = outer;
    lirBranch(module, next);
    begin(next);
    Id<LirNode> more = binary(LirOpKind::Add, Int64, lirLoad(module, Int64, counter),
                              lirIntConst(module, Int64, 1));
    lirStore(module, Int64, more, counter);
    lirBranch(module, test);
    begin(end);
  }
  /// Leaves by a way that is only taken sometimes.
  void writeExit() {
    Id<LirBlock> leaving = lirNewBlock(module);
    Id<LirBlock> rest = lirNewBlock(module);
    lirCondBranch(module, condition(1), leaving, rest);
    begin(leaving);
    if (loopEnd && random.chance(60)) {
      lirBranch(module, random.pick({loopEnd, loopNext}));
    } else if (random.chance(20)) {
      lirCallFunction(module, fail, {});
      lirUnreachable(module);
    } else {
      writeReturn();
    }
    begin(rest);
  }
  void writeCopy() {
    const Record& from = random.pick(records);
    if (from.layout == markedRecord) return;
    Id<LirNode> to = recordOf(from.layout);
    if (random.chance(20)) return lirFill(module, to, recordSizes[from.layout], 0);
    lirCopy(module, to, from.address, recordSizes[from.layout]);
  }
  void writeObservation() {
    LirValueType type = anyType();
    Id<LirNode> seen = value(type, 2);
    if (isFloat(type))
      seen = lirNewNode(module, LirOpKind::BitCast, type == Float64 ? Int64 : Int32, seen);
    Id<LirNode> answer = lirCallFunction(module, observe, {convert(seen, Int64)});
    if (random.chance(30)) store(Int64, answer);
  }
  void writeStatements(int depth) {
    for (int64_t count = 1 + random.below(3); count > 0 && budget > 0; count--) {
      int64_t choice = random.below(100);
      if (depth > 0 && choice < 15)
        writeIf(depth);
      else if (depth > 0 && choice < 23)
        writeLoop(depth);
      else if (depth > 0 && choice < 28)
        writeRangeTest(depth);
      else if (depth > 1 && choice < 32)
        writeChain(depth);
      else if (choice < 36)
        writeExit();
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

  void writeFunction(int size, bool isLeaf) {
    Callee callee{.isLeaf = isLeaf};
    std::vector<LirValueType> types;
    if (!isLeaf) types.push_back(Int64);
    for (int64_t count = random.below(4); count > 0; count--) {
      types.push_back(random.chance(30) ? Pointer : anyType());
      if (types.back() == Pointer) callee.records.push_back(size_t(random.below(4)));
    }
    result = random.chance(25) ? None : anyType();
    callee.function = lirNewFunction(module, Text("f" + std::to_string(callees.size())), types,
                                     result, Text(random.chance(50) ? "" : "f"));
    lirSetFunction(module, callee.function);
    known.clear();
    callees.push_back(callee);
    variables.clear();
    records.clear();
    callsLeft = {};
    std::vector<Id<LirNode>> parameters;
    for (size_t i = 0; i < types.size(); i++) {
      parameters.push_back(lirParam(module, int64_t(i), types[i]));
    }
    for (size_t layout = 0; layout < globals.size(); layout++) {
      records.push_back({lirGlobalAddress(module, globals[layout]), layout});
    }
    size_t record = 0;
    for (size_t i = 0; i < types.size(); i++) {
      if (types[i] == Pointer) {
        records.push_back({parameters[i], callee.records[record++]});
        continue;
      }
      variables.push_back({lirNewStackSlot(module, sizeOf(types[i]), sizeOf(types[i])), types[i]});
      lirStore(module, types[i], parameters[i], variables.back().address);
    }
    for (int64_t count = 1 + random.below(4); count > 0; count--) {
      LirValueType type = anyType();
      variables.push_back({lirNewStackSlot(module, sizeOf(type), sizeOf(type)), type});
      lirStore(module, type, number(type), variables.back().address);
    }
    for (int64_t count = random.below(3); count > 0; count--) {
      auto layout = size_t(random.below(3));
      records.push_back({lirNewStackSlot(module, recordSizes[layout], 8), layout});
      lirFill(module, records.back().address, recordSizes[layout], 0);
    }
    budget = size;
    if (!isLeaf) {
      Id<LirBlock> stop = lirNewBlock(module);
      Id<LirBlock> body = lirNewBlock(module);
      lirCondBranch(module,
                    lirIntCompare(module, LirCompareCode::SignedLessOrEqual, parameters[0],
                                  lirIntConst(module, Int64, 0)),
                    stop, body);
      begin(stop);
      returnValue(result == None ? Id<LirNode>{} : number(result));
      begin(body);
      callsLeft = parameters[0];
    }
    while (budget > 0) writeStatements(3);
    writeReturn();
  }

  Bytes randomBytes(int64_t count) {
    Bytes bytes;
    // Read as floats, these are all numbers.
    for (int64_t i = 0; i < count; i++) bytes.push_back(uint8_t(random.next() & 0xbf));
    return bytes;
  }
  /// The last function is the program.
  void write() {
    observe = lirNewFunction(module, Text("observe"), std::vector{Int64}, Int64);
    fail = lirNewFunction(module, Text(runtimeLinkName(RuntimeFunction::Fail)),
                          std::vector<LirValueType>{}, None);
    for (int64_t size : recordSizes) {
      Id<LirGlobal> global = lirNewGlobal(module, Text("g" + std::to_string(globals.size())),
                                          randomBytes(size), 0, 8, false);
      globals.push_back(module.globals[global].symbol);
    }
    for (int64_t count = 1 + random.below(3); count > 0; count--) writeFunction(20, true);
    for (int64_t count = 1 + random.below(3); count > 0; count--)
      writeFunction(40 + int(random.below(120)), false);
    module.functions[callees.back().function].keep = true;
  }
};

struct Outcome {
  std::string report;  // everything that can be told from outside
  std::string fault;
  int64_t steps = 0;
};

Outcome runProgram(const LowIrModule& module, Id<LirFunction> function, int64_t maximumSteps) {
  TestMachine machine(module);
  machine.maximumSteps = maximumSteps;
  size_t globalsEnd = machine.memory.size();
  std::vector<uint64_t> arguments;
  for (LirValueType type : module.functions[function].parameterTypes) {
    if (type == Pointer) {
      arguments.push_back(machine.memory.size());
      machine.memory.resize(machine.memory.size() + 24);
    } else {
      arguments.push_back(
          arguments.empty() ? 3 : truncateUnsigned(0x4008'0000'40a0'00ff, sizeOf(type) * 8));
    }
  }
  uint64_t result = machine.run(function, arguments);
  std::string report = joinTexts(machine.events, machine.fault, "\nresult ", result, "\n");
  for (size_t i = TestMachine::memoryStart; i < globalsEnd; i++) {
    report += joinTexts(int(machine.memory[i]), " ");
  }
  return {report + "\n", machine.fault, machine.steps};
}

struct Variant {
  const char* name;
  void (*optimize)(LowIrModule& module);
};
constexpr Variant variants[] = {
    {"promoted locals", promoteLocals},
    {"all passes", [](LowIrModule& module) { runLirOptimizer(module, {.makeSwitches = true}); }},
    {"the passes for the web",
     [](LowIrModule& module) {
       runLirOptimizer(module, {.inlineCallers = false,
                                .rotateLoops = false,
                                .keepLoopHeaders = true,
                                .thresholds = inlineThresholds(4)});
     }},
};

/// How the program with this number changes when it is optimised; empty when it does not.
std::string findDifference(uint64_t number) {
  LowIrModule original;
  ProgramWriter writer{original, {number}};
  writer.write();
  if (std::string fault = verifyLowIr(original); !fault.empty()) return fault;
  Outcome expected = runProgram(original, writer.callees.back().function, 300'000);
  if (expected.fault == TestMachine::tooLong) return "";
  for (const Variant& variant : variants) {
    LowIrModule module;
    ProgramWriter{module, {number}}.write();
    variant.optimize(module);
    std::string difference = verifyLowIr(module);
    if (difference.empty()) {
      Outcome outcome =
          runProgram(module, writer.callees.back().function, expected.steps * 2 + 1000);
      if (outcome.report == expected.report) continue;
      difference = joinTexts("instead of\n", expected.report, "it gives\n", outcome.report);
    }
    return joinTexts("with ", variant.name, ": ", difference, "\n", lirPrintModule(original), "\n",
                     lirPrintModule(module));
  }
  return "";
}

}  // namespace

// Other numbers of --gtest_random_seed make other programs.
TEST(LowLevelOptimizer, KeepsWhatRandomProgramsDo) {
  constexpr uint64_t count = 300;
  uint64_t first = uint64_t(GTEST_FLAG_GET(random_seed)) * count;
  for (uint64_t number = first; number < first + count; number++) {
    ASSERT_EQ(findDifference(number), "") << "program " << number;
  }
}

}  // namespace rung
