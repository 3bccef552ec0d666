/*
 * Makes the module's shared data on first use and hands out the same symbol afterwards.
 * `state.namedSymbols` remembers data by name and `state.stringLiterals` remembers string objects
 * by the id of their constant. Some functions return the symbol, for relocations and tables;
 * others return a node with the address, for use in generated code.
 */
#include "lir/lower/named_globals.h"

#include <string>

#include "lir/file_names.h"
#include "lir/lower/record_descriptors.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"
#include "support/utf8.h"

namespace rung {
namespace {

using enum LirValueType;

/// Data that was made under the name, or what `make` makes now.
template <typename Make>
Id<LirSymbol> getOrMake(CodegenState& state, Text name, Make make) {
  // `make` runs before the name is entered, so it still sees the old size of `namedSymbols`;
  // `cStringGlobal` numbers its data by that.
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirSymbol> symbol = make();
  state.namedSymbols[name] = symbol;
  return symbol;
}

// The count and the zero word of an empty name table.
constexpr int64_t nameTableHeaderSize = 16;

}  // namespace

// Does not look for earlier data: a second call with the same name makes another global and
// redirects the name to it. `getNamedData` does the lookup first.
Id<LirGlobal> newNamedData(CodegenState& state, Text name, Bytes bytes) {
  Id<LirGlobal> global = lirNewGlobal(state.module, name, std::move(bytes), 0, 8, true);
  state.namedSymbols[name] = state.module.globals[global].symbol;
  return global;
}

// The symbol is not entered in `namedSymbols`; a caller that wants to share the text has to do
// that itself.
Id<LirSymbol> newTextData(CodegenState& state, Text name, std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  bytes.push_back(0);
  Id<LirGlobal> global = lirNewGlobal(state.module, name, std::move(bytes), 0, 1, true);
  return state.module.globals[global].symbol;
}

Id<LirSymbol> getNamedData(CodegenState& state, Text name, int64_t size) {
  // For a known name `size` is ignored, so the first caller decides how large the data is.
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  return state.module.globals[newNamedData(state, name, Bytes(size_t(size)))].symbol;
}

Id<LirSymbol> getNamedGlobal(CodegenState& state, Text name, int64_t size) {
  return getOrMake(state, name, [&] {
    Id<LirGlobal> global = lirNewGlobal(state.module, name, {}, size, 8, false);
    return state.module.globals[global].symbol;
  });
}

Id<LirSymbol> locationTableGlobal(CodegenState& state) {
  return getNamedData(state, Text(locationTableName), 0);
}

Id<LirSymbol> nameTableGlobal(CodegenState& state) {
  return getNamedData(state, Text(nameTableName), nameTableHeaderSize);
}

Id<LirSymbol> fileNameTable(CodegenState& state) {
  Text name(fileNamesName);
  return getOrMake(state, name, [&] {
    // A module of a unit gets a bare symbol with row -1, that is, with no global behind it here;
    // otherwise the table is built and filled in place.
    if (state.moduleIndex >= 0) return lirAddSymbol(state.module, name, LirSymbolKind::Global, -1);
    std::vector<std::string_view> names;
    for (const SourceFile& file : state.context.diagnostics.files) names.push_back(file.name);
    Id<LirGlobal> table = lirNewGlobal(state.module, name, {}, 0, 8, true);
    fillFileNames(state.module, table, names);
    return state.module.globals[table].symbol;
  });
}

Id<LirNode> threadBlockAddress(CodegenState& state) {
  // With threads the block differs by thread and has to be asked for; without them one zeroed
  // global serves the whole program.
  if (state.module.usesThreads) {
    return lirIntrinsic(state.module, LirIntrinsicKind::ReadThreadBlock, Pointer, {});
  }
  return lirGlobalAddress(state.module,
                          getNamedGlobal(state, Text(threadBlockName), ThreadBlock::size));
}

Id<LirNode> cStringGlobal(CodegenState& state, std::string_view text) {
  // Equal texts share one global. The quote in front of the key keeps a text apart from a symbol
  // that is named like it.
  Id<LirSymbol> symbol = getOrMake(state, Text(joinTexts('"', text)), [&] {
    Text name(joinTexts(cStringPrefix, state.namedSymbols.size()));
    Id<LirSymbol> made = newTextData(state, name, text);
    lirSetSymbolFlag(state.module, made, LirLinkage::Internal);
    return made;
  });
  return lirGlobalAddress(state.module, symbol);
}

Id<LirNode> stringLiteralConstant(CodegenState& state, Id<IrString> string) {
  LowIrModule& module = state.module;
  if (const Id<LirSymbol>* known = state.stringLiterals.find(string)) {
    return lirGlobalAddress(module, *known);
  }
  Text text = state.program.strings[string].text;
  std::string_view characters = text.view();
  // The bytes and the object carry the same number; their prefixes keep the names apart.
  int64_t number = state.stringLiterals.size();
  auto addGlobal = [&](std::string_view prefix, Bytes bytes, bool readOnly) {
    Id<LirGlobal> global =
        lirNewGlobal(module, Text(joinTexts(prefix, number)), std::move(bytes), 0, 8, readOnly);
    lirSetSymbolFlag(module, module.globals[global].symbol, LirLinkage::Internal);
    return global;
  };

  ByteWriter buffer;
  buffer.writeU64(0);  // no capacity: the text is never changed in place
  buffer.writeRaw(bytesOf(characters));
  buffer.writeU8(0);
  Id<LirGlobal> bytes = addGlobal(literalBytesPrefix, std::move(buffer.bytes), true);

  Bytes words = Bytes(size_t(TextObject::inlineText));
  writeRecord(words, size_t(Object::references), Object::countOfConstants);
  // The size is in bytes and the count in characters: "é" in UTF-8 has size 2 and count 1.
  writeRecord(words, size_t(TextObject::size), int64_t(characters.size()));
  writeRecord(words, size_t(TextObject::count), countCharacters(characters));
  // The object itself is writable, unlike its bytes.
  Id<LirGlobal> object = addGlobal(literalPrefix, std::move(words), false);
  lirAddGlobalRelocation(module, object, Object::description,
                         builtinDescriptor(state, BuiltinObject::String));
  // The data pointer skips the capacity word, so it leads to the first character.
  lirAddGlobalRelocation(module, object, TextObject::data, module.globals[bytes].symbol,
                         TextObject::capacityBytes);

  Id<LirSymbol> symbol = module.globals[object].symbol;
  state.stringLiterals.add(string, symbol);
  module.stringObjects.add(symbol, text);
  return lirGlobalAddress(module, symbol);
}

}  // namespace rung
