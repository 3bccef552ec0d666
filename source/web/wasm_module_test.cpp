#include "web/wasm_module.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "lir/low_ir_module.h"

namespace rung {
namespace {

using enum LirValueType;

/// The body of the only function in hexadecimal.
std::string codeOf(LowIrModule& module) {
  std::vector<std::string> errors;
  Bytes bytes = buildWasmModule(module, {}, errors);
  for (const std::string& error : errors) return error;
  std::string text;
  size_t at = 8;
  while (bytes[at] != 10) at += 2 + bytes[at + 1];  // sections of less than 128 bytes
  for (size_t i = at + 4; i < at + 2 + bytes[at + 1]; i++) {
    constexpr std::string_view digits = "0123456789abcdef";
    text += digits[bytes[i] >> 4];
    text += digits[bytes[i] & 15];
  }
  return text;
}

/// A module with one function, whose body `build` writes.
template <typename Build>
std::string codeFor(std::vector<LirValueType> parameters, LirValueType result, Build build) {
  LowIrModule module;
  Id<LirFunction> function = lirNewFunction(module, Text("f"), parameters, result);
  lirSetFunction(module, function);
  std::vector<Id<LirNode>> values;
  for (LirValueType type : parameters) {
    values.push_back(lirParam(module, int64_t(values.size()), type));
  }
  build(module, values);
  return codeOf(module);
}

TEST(WasmModule, KeepsFewValuesInLocals) {
  // The sum of two loads: one tree, without locals of its own.
  EXPECT_EQ(codeFor({Pointer}, Int64,
                    [](LowIrModule& m, auto& p) {
                      Id<LirNode> a = lirLoad(m, Int64, lirAddOffset(m, p[0], 8));
                      Id<LirNode> b = lirLoad(m, Int64, lirAddOffset(m, p[0], 16));
                      lirReturn(m, lirNewNode(m, LirOpKind::Add, Int64, a, b));
                    }),
            "00"
            "2000a7290308"
            "2000a7290310"
            "7c"
            "0b");
  // A store between a load and its use: the load stays in front, and its value on the stack.
  EXPECT_EQ(codeFor({Pointer}, Int64,
                    [](LowIrModule& m, auto& p) {
                      Id<LirNode> a = lirLoad(m, Int64, p[0]);
                      lirStore(m, Int64, lirIntConst(m, Int64, 1), p[0]);
                      lirReturn(m, a);
                    }),
            "00"
            "2000a7290300"
            "2000a7"
            "4201"
            "370300"
            "0b");
  // Read twice, once by the next instruction.
  EXPECT_EQ(codeFor({Pointer}, Int64,
                    [](LowIrModule& m, auto& p) {
                      Id<LirNode> a = lirLoad(m, Int64, p[0]);
                      lirReturn(m, lirNewNode(m, LirOpKind::Multiply, Int64, a, a));
                    }),
            "01017e"
            "2000a7290300"
            "2201"
            "2001"
            "7e"
            "0b");
}

TEST(WasmModule, MasksOnlyUnknownUpperBits) {
  auto shift = [](bool isSum) {
    return codeFor({Int8, Int8}, Int8, [&](LowIrModule& m, auto& p) {
      Id<LirNode> a = isSum ? lirNewNode(m, LirOpKind::Add, Int8, p[0], p[1]) : p[0];
      lirReturn(m, lirNewNode(m, LirOpKind::LogicalShiftRight, Int8, a, p[1]));
    });
  };
  EXPECT_EQ(shift(false),
            "00"
            "2000"
            "2001"
            "76"
            "0b");
  EXPECT_EQ(shift(true),
            "00"
            "2000"
            "2001"
            "6a"
            "41ff0171"
            "2001"
            "76"
            "0b");
}

TEST(WasmModule, CopiesAndFillsAreWrittenOutUpToALimit) {
  auto fill = [](int64_t size) {
    return codeFor({Pointer}, None, [&](LowIrModule& m, auto& p) {
      lirFill(m, p[0], size, 0);
      lirReturn(m);
    });
  };
  EXPECT_EQ(fill(7),
            "00"
            "2000a7"
            "4100"
            "360000"
            "2000a7"
            "4100"
            "3b0004"
            "2000a7"
            "4100"
            "3a0006"
            "0b");
  EXPECT_EQ(fill(65),
            "00"
            "2000a7"
            "4100"
            "41c100"
            "fc0b00"
            "0b");
}

TEST(WasmModule, RefusesWhatPagesDoNotHave) {
  LowIrModule module;
  Id<LirFunction> function = lirNewFunction(module, Text("f"), {}, None);
  lirSetFunction(module, function);
  lirCallSymbol(module, lirDeclareExternal(module, Text("libc.so.6"), Text("puts")), None, {});
  lirReturn(module);
  EXPECT_EQ(codeOf(module), "a page cannot call 'puts' of the library 'libc.so.6'");
}

}  // namespace
}  // namespace rung
