#pragma once

#include <string>
#include <vector>

#include "lir/low_ir_module.h"
#include "object/object_module.h"
#include "support/map.h"
#include "support/side_column.h"
#include "web/wasm_format.h"
#include "web/wasm_module.h"

// What the steps of `buildWasmModule` share: the numbers that code needs before it is written, and
// the finished bodies.

namespace rung {

/// What the loader script and the library know the module's parts by.
constexpr std::string_view wasmHostModule = "host";

struct WasmSignature {
  std::vector<WasmType> parameters;
  std::vector<WasmType> results;  // one or none

  friend bool operator==(const WasmSignature&, const WasmSignature&) = default;
};

struct WasmFunction {
  int32_t number = -1;  // imports come first; -1 when the function has no code
  int32_t type = -1;
  int32_t tableSlot = 0;  // the value of a pointer to the function; 0: nobody takes its address
  /// Called through pointers: takes and gives only 64-bit integers and floats, and always has a
  /// result.
  bool isWide = false;
};

struct WasmImport {
  Id<LirExternal> external{};
  int32_t type = -1;
};

/// Where a value is between its computation and its uses. Most are in local variables.
struct ValuePlace {
  int32_t local = -1;
  int32_t useCount = 0;
  int64_t offset = 0;            // of stack slots in the frame; of folded addresses what they add
  bool isFoldedAddress = false;  // pointer plus constant, which the loads and stores at it add up
  bool isPartOfUser = false;     // computed where its only user needs it
  bool staysOnStack = false;     // waits for its only user on the operand stack
  bool isReadNext = false;       // in its local, and read from the operand stack by the next node
  bool isSkipped = false;        // nobody needs it
  bool isZeroExtended = false;   // of 8 and 16 bits: the upper bits of the local are 0
  bool leavesBlock = false;      // read in other blocks, too

  // How the code reads it.
  int32_t readCount = 0;
  Id<LirNode> lastReader{};
  int32_t block = -1;
  int32_t position = 0;  // in its block, or that of the node at whose place it is computed
};

struct WasmBody {
  Bytes code;  // local variables, instructions, end
  // Offsets count from the start of `code`.
  std::vector<CallSite> callSites;
  std::vector<ObjectRelocation> relocations;  // of units
};

/// How program code uses the memory: a guard at address 0, the stack, the data, the heap.
constexpr int64_t wasmStackTop = 0x100010;
constexpr int64_t wasmDataStart = wasmStackTop;

struct WasmEmitter {
  LowIrModule& module;
  std::vector<std::string>& errors;
  bool isUnit = false;  // the linker puts in all numbers that other units have a part in

  std::vector<WasmSignature> types;
  Map<Text, int32_t> typeOfKey;
  std::vector<WasmImport> imports;
  SideColumn<LirExternal, int32_t> importOfExternal;
  SideColumn<LirFunction, WasmFunction> functions;
  std::vector<Id<LirFunction>> defined;      // in the order of their numbers
  std::vector<Id<LirFunction>> table;        // in the order of their slots, the first of which is 1
  SideColumn<LirGlobal, int64_t> addresses;  // of data
  int64_t dataEnd = 0;                       // without the location table, which comes last
  Id<LirGlobal> locationTable{};
  std::vector<WasmBody> bodies;  // of `defined`
  SideColumn<LirNode, ValuePlace> places;
};

/// Numbers functions, types and imports, and gives the data its places. Of a unit, only types have
/// numbers.
void layoutWasmModule(WasmEmitter& emitter);
/// The module, once the functions have their bodies. `image` is what the memory holds behind the
/// stack when the program starts, but for the location table.
Bytes writeWasmModule(WasmEmitter& emitter, const WasmOptions& options, Bytes image);

int32_t internWasmType(WasmEmitter& emitter, const WasmSignature& signature);
/// The types as a text, which units keep.
std::string wasmTypeKey(const WasmSignature& signature);
/// The type that values of this one have as locals and operands.
WasmType wasmTypeOf(LirValueType type);
WasmSignature wasmSignatureOf(const WasmEmitter& emitter, Id<LirFunction> function);
/// Of a call through a pointer.
WasmSignature wideSignatureOf(const LowIrModule& module, const LirNode& call);
/// Of data its place, of a function its slot in the table. Externals have none, which is an error.
int64_t wasmSymbolAddress(WasmEmitter& emitter, Id<LirSymbol> symbol);

/// The body of a function that is in `defined`.
WasmBody emitWasmFunction(WasmEmitter& emitter, Id<LirFunction> function);

}  // namespace rung
