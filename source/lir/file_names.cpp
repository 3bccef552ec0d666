/*
 * Writes the table as a count and an 8-byte slot for each name, then gives each name that matters
 * a read-only global and a relocation that puts its address into the slot.
 */
#include "lir/file_names.h"

#include "frontend/virtual_file_system.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {

void fillFileNames(LowIrModule& module, Id<LirGlobal> table,
                   std::span<const std::string_view> names) {
  auto isLibraryFile = [](std::string_view name) { return name.starts_with(builtinPrefix); };
  while (!names.empty() && isLibraryFile(names.back())) names = names.first(names.size() - 1);
  Bytes bytes;
  appendRecord(bytes, int64_t(names.size()));
  bytes.resize(8 + 8 * names.size());
  module.globals[table].bytes = std::move(bytes);
  // A library file in the middle keeps its empty slot, so the indices hold: the third name is at 8
  // + 8 * 2 = 24.
  for (size_t i = 0; i < names.size(); i++) {
    if (isLibraryFile(names[i])) continue;
    Bytes text(names[i].begin(), names[i].end());
    text.push_back(0);
    Id<LirGlobal> name =
        lirNewGlobal(module, Text(joinTexts(fileNamePrefix, i)), std::move(text), 0, 1, true);
    lirAddGlobalRelocation(module, table, 8 + 8 * int64_t(i), module.globals[name].symbol);
  }
}

}  // namespace rung
