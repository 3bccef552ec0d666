#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lir/low_ir_module.h"
#include "object/object_module.h"

namespace rung {

struct UnitSymbol {
  std::string_view name;
  LirSymbolKind kind = LirSymbolKind::Function;
  LirLinkage linkage = LirLinkage::Unique;
  int64_t external = -1;   // position in `CompiledUnit::externals`
  bool isLeftOut = false;  // a function of the unit that no program has asked for yet
};

struct UnitExternal {
  std::string library;
  std::string name;
  bool weak = false;
};

/// What the linker of WebAssembly modules needs beside the object module.
struct UnitExtension {
  struct Function {              // one for each function of the object module
    int64_t type = 0;            // position in `types`
    bool ownConvention = false;  // pointers to the function need an adapter
  };
  struct External {         // one for each external of the unit
    int64_t type = -1;      // -1: nobody calls it
    int64_t namePair = -1;  // -1: it is no function of the page
    std::string glue;
    bool maySuspend = false;
  };
  std::vector<std::string> types;  // codes of the parameters, a colon, that of the result
  std::vector<Function> functions;
  std::vector<External> externals;
  std::vector<std::string> pairNames;
  std::vector<std::string> pairTexts;
  std::vector<int64_t> exportSymbols;
  std::vector<std::string> exportNames;
};

/// A module that was compiled alone: its code, and what the linker needs to join it with the
/// others. Symbol i of the object module is symbol i of `symbols`. The names of a stored unit, and
/// what its sections hold, stay in the bytes that it was read from.
struct CompiledUnit {
  std::vector<UnitSymbol> symbols;
  std::vector<UnitExternal> externals;
  int64_t fixedGlobalWords = 0;        // length of the table of location words
  std::vector<std::string> fileNames;  // source files that its call sites refer to
  std::vector<std::string> libraries;  // static libraries to link with
  bool fixedDataExports = false;
  int64_t entrySymbol = -1;
  ObjectModule module;                                       // scopes of call sites are not stored
  std::array<std::span<const uint8_t>, 3> storedSections{};  // code, read-only data, data
  std::optional<UnitExtension> extension;
};

CompiledUnit makeCompiledUnit(const LowIrModule& lir, ObjectModule module,
                              std::vector<std::string> fileNames, Id<LirFunction> entry);

/// The bytes of a section that has some.
std::span<const uint8_t> sectionBytes(const CompiledUnit& unit, SectionKind section);

Bytes serializeCompiledUnit(const CompiledUnit& unit);
/// None when the bytes at the offset are no sound unit. They have to live as long as the unit.
std::optional<CompiledUnit> deserializeCompiledUnit(std::span<const uint8_t> bytes, size_t offset);

}  // namespace rung
