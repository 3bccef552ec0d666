/*
 * Tests the virtual machine from end to end: each test builds a module in the low-level form, has
 * it compiled to an image, runs it and compares the exit code and the error texts. Program holds
 * the module and does the common steps in `run`. Its `hidden` makes operands that have to be
 * computed at run time, so the same operation can be tested with constants and with values from
 * slots. The first tests cover results, then come the limits of a frame, calls, threads and the
 * ways a program is stopped.
 */
#include "vm/virtual_machine.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "lir/low_ir_verifier.h"
#include "vm/host_functions.h"

namespace rung {
namespace {

constexpr LirValueType int8Type = LirValueType::Int8;
constexpr LirValueType int64Type = LirValueType::Int64;
constexpr LirValueType pointerType = LirValueType::Pointer;

/// A module with an entry function; its block is current.
struct Program {
  LowIrModule module;
  Id<LirFunction> entry{};
  std::vector<std::string> errors;

  Program() {
    entry = lirNewFunction(module, Text("main"), {}, int64Type);
    lirSetFunction(module, entry);
  }
  Id<LirNode> number(int64_t value, LirValueType type = int64Type) {
    return lirIntConst(module, type, value);
  }
  Id<LirNode> binary(LirOpKind kind, Id<LirNode> a, Id<LirNode> b, LirValueType type = int64Type) {
    return lirNewNode(module, kind, type, a, b);
  }
  /// What no pass of the compiler knows beforehand.
  Id<LirNode> hidden(int64_t value, LirValueType type = int64Type) {
    // The value goes through memory: it is stored in a stack slot of its own and loaded again.
    Id<LirNode> slot = lirNewStackSlot(module, 8, 8);
    lirStore(module, type, number(value, type), slot);
    return lirLoad(module, type, slot);
  }
  Id<LirNode> callHost(HostFunction function, LirValues arguments) {
    Id<LirSymbol> symbol =
        lirDeclareExternal(module, Text(hostLibrary), Text(hostFunctionName(function)));
    return lirCallSymbol(module, symbol, int64Type, arguments);
  }
  // Verifies and compiles the module, then sends the image through its written form, so each test
  // checks writing and reading as well. Gives -1 if compiling failed or the copy could not be
  // read, otherwise the exit code. `errors` is replaced by those of this compilation before the
  // run adds its own, so a second run starts without the texts of the first.
  int64_t run(const std::vector<std::string>& arguments = {"test"}) {
    EXPECT_EQ(verifyLowIr(module), "");
    BytecodeJob job{module, arguments};
    std::optional<ProgramImage> image = compileBytecodeImage(job, entry);
    errors = job.errors;
    if (!image) return -1;
    std::optional<ProgramImage> copy = readProgramImage(writeProgramImage(*image));
    EXPECT_TRUE(copy) << validateProgramImage(*image);
    return copy ? runProgramImage(*copy, arguments, errors) : -1;
  }
};

/// a, b = b, a in a loop: its phis exchange their slots. Behind it the sum of values from before:
/// with thousands of them, the frame has no slots for all.
int64_t runExchange(int keptValues) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirBlock> entry = module.currentBlock;
  Id<LirBlock> loop = lirNewBlock(module);
  Id<LirBlock> exit = lirNewBlock(module);
  Id<LirNode> ten = program.hidden(10);
  Id<LirNode> three = program.hidden(3);
  Id<LirNode> zero = program.number(0);
  std::vector<Id<LirNode>> kept;
  // The values 1 to keptValues are made before the loop and used only behind it, so all of them
  // have to survive it. 9000 are far more than the 512 slots that can be shared.
  for (int i = 1; i <= keptValues; i++) kept.push_back(program.hidden(i));
  lirBranch(module, loop);
  module.currentBlock = loop;
  Id<LirNode> phis[3];
  // The phis come without operands first, because two of them need each other and the third needs
  // `next`, which does not exist yet. The operands are set once the loop is built.
  for (Id<LirNode>& phi : phis) {
    phi = lirAppendPhi(module, int64Type, {}, {});
    module.blocks[loop].nodes.push_back(phi);
  }
  Id<LirNode> next = program.binary(LirOpKind::Add, phis[2], program.number(1));
  Id<LirBlock> latch = lirNewBlock(module);
  // `next` takes the values 1, 2, 3 and 4, so the latch runs three times. Three exchanges turn
  // (10, 3) into (3, 10), and the difference behind the loop is -7. Copying the phis one after the
  // other would make both 3 and give 0.
  Id<LirNode> more = lirIntCompare(module, LirCompareCode::SignedLess, next, program.hidden(4));
  lirCondBranch(module, more, latch, exit);
  module.currentBlock = latch;
  lirBranch(module, loop);
  // The columns follow the order of the blocks set below: first the value from `entry`, then the
  // one from `latch`.
  Id<LirNode> incoming[3][2] = {{ten, phis[1]}, {three, phis[0]}, {zero, next}};
  for (int i = 0; i < 3; i++) {
    lirSetBlocks(module, phis[i], {entry, latch});
    lirSetOperands(module, phis[i], {incoming[i][0], incoming[i][1]});
  }
  module.currentBlock = exit;
  Id<LirNode> result = program.binary(LirOpKind::Subtract, phis[0], phis[1]);
  for (Id<LirNode> value : kept) result = program.binary(LirOpKind::Add, result, value);
  lirReturn(module, result);
  return program.run();
}

}  // namespace

TEST(VirtualMachine, ComputesLikeTheLanguage) {
  using Kind = LirOpKind;
  // The cases sit at the edges: wrapping at the limits, division that rounds towards zero, and -1
  // as the largest unsigned number, whose remainder by 10 is 5. In the Int8 cases 200 is the byte
  // of -56, so an arithmetic shift by 1 gives -28 and a logical one 100.
  const struct {
    Kind kind;
    LirValueType type;
    int64_t a, b, result;
  } cases[] = {
      {Kind::Add, int64Type, INT64_MAX, 1, INT64_MIN},
      {Kind::Subtract, int64Type, 5, -32768, 32773},
      {Kind::Multiply, int64Type, 7, -3, -21},
      {Kind::SignedDivide, int64Type, -7, 3, -2},
      {Kind::SignedDivide, int64Type, INT64_MIN, -1, INT64_MIN},
      {Kind::SignedRemainder, int64Type, -7, 3, -1},
      {Kind::SignedRemainder, int64Type, INT64_MIN, -1, 0},
      {Kind::UnsignedDivide, int64Type, -1, 2, INT64_MAX},
      {Kind::UnsignedRemainder, int64Type, -1, 10, 5},
      {Kind::ShiftLeft, int64Type, 3, 2, 12},
      {Kind::LogicalShiftRight, int64Type, -1, 60, 15},
      {Kind::ArithmeticShiftRight, int64Type, -16, 2, -4},
      {Kind::SignedDivide, int8Type, 100, 255, -100},
      {Kind::UnsignedDivide, int8Type, 200, 3, 66},
      {Kind::LogicalShiftRight, int8Type, 200, 1, 100},
      {Kind::ArithmeticShiftRight, int8Type, 200, 1, -28},
  };
  for (const auto& c : cases) {
    // Bit 0 hides the first operand and bit 1 the second, so each case runs with both constant,
    // either one constant and none.
    for (int hiddenOperands = 0; hiddenOperands < 4; hiddenOperands++) {
      SCOPED_TRACE(testing::Message() << int(c.kind) << ": " << c.a << ", " << c.b);
      Program program;
      Id<LirNode> a =
          hiddenOperands & 1 ? program.hidden(c.a, c.type) : program.number(c.a, c.type);
      Id<LirNode> b =
          hiddenOperands & 2 ? program.hidden(c.b, c.type) : program.number(c.b, c.type);
      Id<LirNode> result = program.binary(c.kind, a, b, c.type);
      // The bits above a narrow result are not part of it. Extending it makes the whole number
      // comparable.
      if (c.type != int64Type) {
        result = lirNewNode(program.module, Kind::SignExtend, int64Type, result);
      }
      lirReturn(program.module, result);
      EXPECT_EQ(program.run(), c.result);
    }
  }
}

TEST(VirtualMachine, ComparesInBothForms) {
  using Code = LirCompareCode;
  // 200 and -56 are the same byte and must be equal as Int8, while 200 is below 3 when signed and
  // above it when unsigned. 256 against 0 would come out equal if only the low byte were compared.
  const struct {
    Code code;
    LirValueType type;
    int64_t a, b;
    bool result;
  } cases[] = {
      {Code::SignedLess, int64Type, -1, 1, true},
      {Code::UnsignedLess, int64Type, -1, 1, false},
      {Code::SignedGreaterOrEqual, int64Type, 5, 5, true},
      {Code::SignedLessOrEqual, int64Type, 6, 5, false},
      {Code::Equal, int8Type, 200, -56, true},
      {Code::SignedLess, int8Type, 200, 3, true},
      {Code::UnsignedGreater, int8Type, 200, 3, true},
      {Code::NotEqual, int64Type, 256, 0, true},
  };
  for (const auto& c : cases) {
    // Bits 0 and 1 hide the operands. Bit 2 chooses between the two uses of a comparison: as the
    // condition of a branch, or as a value that is widened and returned.
    for (int form = 0; form < 8; form++) {
      SCOPED_TRACE(testing::Message() << int(c.code) << ": " << c.a << ", " << c.b << " " << form);
      Program program;
      LowIrModule& module = program.module;
      Id<LirNode> a = form & 1 ? program.hidden(c.a, c.type) : program.number(c.a, c.type);
      Id<LirNode> b = form & 2 ? program.hidden(c.b, c.type) : program.number(c.b, c.type);
      Id<LirNode> compare = lirIntCompare(module, c.code, a, b);
      if (form & 4) {
        Id<LirBlock> yes = lirNewBlock(module);
        Id<LirBlock> no = lirNewBlock(module);
        lirCondBranch(module, compare, yes, no);
        module.currentBlock = yes;
        lirReturn(module, program.number(1));
        module.currentBlock = no;
        lirReturn(module, program.number(0));
      } else {
        lirReturn(module, lirNewNode(module, LirOpKind::ZeroExtend, int64Type, compare));
      }
      EXPECT_EQ(program.run(), c.result);
    }
  }
}

/// Each is needed for a moment only, so that they all find room in the frame.
TEST(VirtualMachine, LoadsThousandsOfConstants) {
  Program program;
  Id<LirNode> place = lirNewStackSlot(program.module, 8, 8);
  // Stores 9001 constants to the same place. The last one, 100000 + 9000, is what remains.
  for (int i = 0; i <= 9000; i++) {
    lirStore(program.module, int64Type, program.number(100'000 + i), place);
  }
  lirReturn(program.module, lirLoad(program.module, int64Type, place));
  EXPECT_EQ(program.run(), 109'000);
}

TEST(VirtualMachine, RefusesFunctionsWithTooManyVariables) {
  Program program;
  // 17 << 20 is 17825792 bytes, one mebibyte above the limit in the message. The compiler refuses
  // the function, so nothing runs and the result is -1.
  lirReturn(program.module, lirNewStackSlot(program.module, 17 << 20, 8));
  EXPECT_EQ(program.run(), -1);
  EXPECT_EQ(program.errors,
            std::vector<std::string>{"main: the variables of the function take 17825792 bytes, the "
                                     "virtual machine has room for 16777216"});
}

TEST(VirtualMachine, MovesPhisAllAtOnce) {
  EXPECT_EQ(runExchange(0), -7);
  // The kept values add up to 9000 * 9001 / 2 = 40504500, on top of the -7 from the exchange.
  EXPECT_EQ(runExchange(9000), 9000 * 9001 / 2 - 7);
}

TEST(VirtualMachine, CallsFunctionsAndHost) {
  Program program;
  LowIrModule& module = program.module;
  // count(n) = n == 0 ? 0 : count(n - 1) + 1
  Id<LirFunction> count = lirNewFunction(module, Text("count"), {int64Type}, int64Type);
  lirSetFunction(module, count);
  Id<LirNode> n = lirParam(module, 0, int64Type);
  Id<LirBlock> zero = lirNewBlock(module);
  Id<LirBlock> more = lirNewBlock(module);
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::NotEqual, n, program.number(0)), more,
                zero);
  module.currentBlock = zero;
  lirReturn(module, n);
  module.currentBlock = more;
  // The addition behind the call keeps the frame of each level in use, so the depth of the
  // recursion is what fills the stack.
  Id<LirNode> rest =
      lirCallFunction(module, count, {program.binary(LirOpKind::Subtract, n, program.number(1))});
  lirReturn(module, program.binary(LirOpKind::Add, rest, program.number(1)));

  // Building goes back to main by hand: both the function and its first block have to be made
  // current, or the next nodes would land in `count`.
  module.currentFunction = program.entry;
  module.currentBlock = module.functions[program.entry].blocks[0];
  Id<LirNode> depth = program.callHost(HostFunction::ArgumentCount, {});
  Id<LirNode> scaled = program.binary(LirOpKind::Multiply, depth, program.number(1000));
  // Calls `count` by its address, so the indirect call is tested along with the direct one inside
  // it.
  Id<LirNode> function = lirGlobalAddress(module, module.functions[count].symbol);
  lirReturn(module, lirCallIndirect(module, function, int64Type, {scaled}));

  // Two arguments give a depth of 2 * 1000, which `count` returns. The 70 arguments further down
  // ask for 70000 levels, more than the stack holds, and the program is stopped with 1.
  EXPECT_EQ(program.run({"a", "b"}), 2000);
  EXPECT_TRUE(program.errors.empty());
  EXPECT_EQ(program.run(std::vector<std::string>(70)), 1);
  ASSERT_EQ(program.errors.size(), 1u);
  EXPECT_NE(program.errors[0].find("stack overflow in count"), std::string::npos);
}

/// main starts a thread, which adds 1 to its parameter, hands it back and waits for ever.
TEST(VirtualMachine, SwitchesThreads) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirGlobal> shared = lirNewGlobal(module, Text("shared"), {}, 8, 8, false);
  Id<LirFunction> worker = lirNewFunction(module, Text("worker"), {int64Type}, int64Type);
  lirSetFunction(module, worker);
  Id<LirNode> more =
      program.binary(LirOpKind::Add, lirParam(module, 0, int64Type), program.number(1));
  lirStore(module, int64Type, more, lirGlobalAddress(module, module.globals[shared].symbol));
  // Hands control back to main, which went to sleep as number 9. Main ends this thread without
  // waking it again, so the return below is not reached.
  program.callHost(HostFunction::SwitchThread, {program.number(5), program.number(9)});
  lirReturn(module, more);

  module.currentFunction = program.entry;
  module.currentBlock = module.functions[program.entry].blocks[0];
  Id<LirNode> stack = program.callHost(HostFunction::Allocate, {program.number(4096)});
  // The worker finds its parameter at the low end of its stack: 41 is put there before the thread
  // starts, and the worker stores 42 in the global.
  lirStore(module, int64Type, program.number(41), stack);
  Id<LirNode> end = program.binary(LirOpKind::Add, stack, program.number(4096));
  Id<LirNode> start = lirGlobalAddress(module, module.functions[worker].symbol);
  program.callHost(HostFunction::SpawnThread, {program.number(5), stack, end, start});
  // The first number is the one main can be woken by, the second is the thread that goes on. Main
  // continues behind this call when the worker switches to 9.
  program.callHost(HostFunction::SwitchThread, {program.number(9), program.number(5)});
  program.callHost(HostFunction::EndThread, {program.number(5)});
  lirReturn(module,
            lirLoad(module, int64Type, lirGlobalAddress(module, module.globals[shared].symbol)));
  EXPECT_EQ(program.run(), 42);
  EXPECT_TRUE(program.errors.empty());
}

TEST(VirtualMachine, StopsProgramsThatGoAstray) {
  // Each function adds its mistake to main, and the loop below adds `return 0` behind it. A
  // mistake that went unnoticed would therefore give 0 instead of 1. The division and the load
  // have results that nobody uses, so they also show that the compiler does not drop an
  // instruction that can stop the program.
  const struct {
    const char* error;
    void (*build)(Program&);
  } cases[] = {
      {"division by zero in main",
       [](Program& p) { p.binary(LirOpKind::SignedDivide, p.hidden(1), p.hidden(0)); }},
      {"never reach in first",  // though the code of another function follows at once
       [](Program& p) {
         Id<LirFunction> first = lirNewFunction(p.module, Text("first"), {}, LirValueType::None);
         lirSetFunction(p.module, first);
         lirUnreachable(p.module);
         lirSetFunction(p.module, lirNewFunction(p.module, Text("second"), {}, int64Type));
         lirReturn(p.module, p.number(0));
         p.module.currentFunction = p.entry;
         p.module.currentBlock = p.module.functions[p.entry].blocks[0];
         lirCallFunction(p.module, first, {});
       }},
      {"load from address 8",
       [](Program& p) { lirLoad(p.module, int64Type, p.hidden(8, pointerType)); }},
      {"store to address",
       [](Program& p) {
         // The address is 4 GiB past a valid stack slot. The offset is hidden, so the check has to
         // happen when the store runs.
         Id<LirNode> far = p.binary(LirOpKind::Offset, lirNewStackSlot(p.module, 8, 8),
                                    p.hidden(int64_t(1) << 32), pointerType);
         lirStore(p.module, int64Type, far, far);
       }},
      {"fill outside",
       [](Program& p) {
         // Taken as unsigned, a length of -1 is the largest there is, far beyond the memory.
         lirIntrinsic(p.module, LirIntrinsicKind::FillMemory, LirValueType::None,
                      {lirNewStackSlot(p.module, 8, 8), p.number(0), p.hidden(-1)});
       }},
      {"which is no function",
       [](Program& p) { lirCallIndirect(p.module, p.hidden(4096), int64Type, {}); }},
      {"the memory given to 'write' is invalid",
       [](Program& p) {
         p.callHost(HostFunction::Write, {p.number(1), p.number(64), p.number(1)});
       }},
      {"a thread that does not exist",
       [](Program& p) {
         p.callHost(HostFunction::SwitchThread, {p.number(1), p.number(2)});
       }},
      {"cannot call 'fopen'",
       [](Program& p) {
         lirCallSymbol(p.module, lirDeclareExternal(p.module, Text("system"), Text("fopen")),
                       int64Type, {});
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.error);
    Program program;
    c.build(program);
    lirReturn(program.module, program.number(0));
    EXPECT_EQ(program.run(), 1);
    // Ends the test here if there is no error or more than one, since the next line reads the
    // first.
    ASSERT_EQ(program.errors.size(), 1u);
    EXPECT_NE(program.errors[0].find(c.error), std::string::npos) << program.errors[0];
  }
}

}  // namespace rung
