#pragma once

#include <cstdint>
#include <string_view>

// The binary format of WebAssembly modules, version 1: a header, then sections, each with its
// number, its size and its content. Numbers are in LEB128.

namespace rung {

constexpr std::string_view wasmHeader("\0asm\1\0\0\0", 8);

enum class WasmSection : uint8_t {
  Custom = 0,
  Types = 1,
  Imports = 2,
  Functions = 3,
  Tables = 4,
  Memories = 5,
  Globals = 6,
  Exports = 7,
  Elements = 9,
  Code = 10,
};

enum class WasmType : uint8_t { F64 = 0x7c, F32 = 0x7d, I64 = 0x7e, I32 = 0x7f };

constexpr uint8_t wasmFunctionType = 0x60;
constexpr uint8_t wasmFunctionReference = 0x70;
constexpr uint8_t wasmNoResult = 0x40;  // of a block

enum class WasmExportKind : uint8_t { Function, Table, Memory, Global };

/// Instructions. Those of one kind stand in the same order for all types: an offset from the first
/// one gives the others.
enum class WasmOp : uint8_t {
  Unreachable = 0x00,
  Block = 0x02,
  Loop = 0x03,
  If = 0x04,
  Else = 0x05,
  End = 0x0b,
  Branch = 0x0c,
  BranchIf = 0x0d,
  Return = 0x0f,
  Call = 0x10,
  CallIndirect = 0x11,
  Drop = 0x1a,
  Select = 0x1b,
  LocalGet = 0x20,
  LocalSet = 0x21,
  LocalTee = 0x22,
  GlobalGet = 0x23,
  GlobalSet = 0x24,
  I32Load = 0x28,
  I64Load = 0x29,
  F32Load = 0x2a,
  F64Load = 0x2b,
  I32Load8Signed = 0x2c,  // then the unsigned one, and both for 16 bits
  I32Load8U = 0x2d,
  I32Load16U = 0x2f,
  I64Load8Signed = 0x30,  // the same, and both for 32 bits
  I32Store = 0x36,
  I64Store = 0x37,
  F32Store = 0x38,
  F64Store = 0x39,
  I32Store8 = 0x3a,
  I32Store16 = 0x3b,
  I64Store8 = 0x3c,  // then those of 16 and 32 bits
  I32Const = 0x41,
  I64Const = 0x42,
  F32Const = 0x43,
  F64Const = 0x44,
  I32IsZero = 0x45,
  I32Equal = 0x46,  // then the other compares
  I32LessUnsigned = 0x49,
  I64IsZero = 0x50,
  I64Equal = 0x51,
  F32Equal = 0x5b,
  F64Equal = 0x61,
  I32Add = 0x6a,  // then the other arithmetic
  I32Subtract = 0x6b,
  I32And = 0x71,
  I32Xor = 0x73,
  I64Add = 0x7c,
  I64Subtract = 0x7d,
  I64Xor = 0x85,
  F32Negate = 0x8c,
  F32Ceiling = 0x8d,
  F32Floor = 0x8e,
  F32Truncate = 0x8f,
  F32SquareRoot = 0x91,
  F32Add = 0x92,
  F64Negate = 0x9a,
  F64Add = 0xa0,
  I32WrapI64 = 0xa7,
  I64ExtendSigned = 0xac,
  I64ExtendUnsigned = 0xad,
  F32ConvertI32Signed = 0xb2,
  F32DemoteF64 = 0xb6,
  F64ConvertI32Signed = 0xb7,
  F64PromoteF32 = 0xbb,
  I32ReinterpretF32 = 0xbc,
  I64ReinterpretF64 = 0xbd,
  F32ReinterpretI32 = 0xbe,
  F64ReinterpretI64 = 0xbf,
  I32Extend8Signed = 0xc0,
  I32Extend16Signed = 0xc1,
  Extended = 0xfc,  // a `WasmExtendedOp` follows
};

/// 0 to 7 turn a float into an integer, the nearest one when it is out of range: 4 for a 64-bit
/// result, 2 for a 64-bit float, 1 for an unsigned result.
enum class WasmExtendedOp : uint8_t { CopyMemory = 10, FillMemory = 11 };

constexpr WasmOp operator+(WasmOp op, int offset) { return WasmOp(int(op) + offset); }

}  // namespace rung
