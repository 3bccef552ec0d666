/*
 * Hashes the layouts of what separately built units share, and writes a table by which such units
 * find it by name. `state.nameTableEntries` connects the steps: `rememberLayoutHash` puts a hash
 * there under the name of a shared symbol, and `writeNameTable` lists the address and the hash of
 * those names, so it has to run after the last name is remembered. The hashes are chains of steps
 * in which order counts; where the order of the input carries no meaning, the texts are sorted
 * first.
 */
#include "lir/lower/name_table.h"

#include <algorithm>

#include "lir/lower/named_globals.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Among the layout hashes. No descriptor has this name, and the name table leaves it out.
constexpr std::string_view layoutHashKey = "layout";

// Hashed for a function without a result type, so that the absence also adds a step to the hash.
constexpr std::string_view noResultText = "-";

/// Adds the descriptions of the declarations that this one includes, directly or not, each once.
void collectIncludedDeclarationTexts(const CompilationContext& context, Id<Declaration> declaration,
                                     std::vector<std::string>& texts) {
  // The text goes into `texts` before the recursion, so a declaration that is reached twice is
  // walked once, and a cycle would end.
  for (Id<Declaration> included : context.declarations[declaration].interfaces) {
    std::string text = describeDeclaration(context, included);
    if (std::find(texts.begin(), texts.end(), text) != texts.end()) continue;
    texts.push_back(std::move(text));
    collectIncludedDeclarationTexts(context, included, texts);
  }
}

}  // namespace

uint64_t layoutHash(CodegenState& state) {
  // The result is kept beside the remembered names, so later calls do not walk the declarations
  // again.
  Text key(layoutHashKey);
  if (const uint64_t* known = state.nameTableEntries.find(key)) return *known;
  const CompilationContext& context = state.context;
  std::vector<std::string> texts;
  for (Id<Declaration> id : context.declarations.ids()) {
    const Declaration& declaration = context.declarations[id];
    if (!isRecordKind(declaration.kind) || !declaration.node ||
        !isCoreModule(context, declaration.module)) {
      continue;
    }
    std::string text = describeDeclaration(context, id);
    // Fields are added in their declared order, so swapping two of them changes the hash. A field
    // without a type counts as `?`.
    for (Id<Member> field : declaration.members) {
      const Member& member = context.members[field];
      text += joinTexts(' ', member.name, ':',
                        member.type ? typeSymbolText(context, member.type) : std::string("?"));
    }
    texts.push_back(std::move(text));
  }
  // Whole records are sorted, so the order in which the declarations were read does not matter.
  std::sort(texts.begin(), texts.end());
  uint64_t hash = hashOffsetBasis;
  for (const std::string& text : texts) hash = hashFnv1a(hash, text);
  state.nameTableEntries.add(key, hash);
  return hash;
}

// `name` must start with `runtimePrefix`: the length of the prefix is cut off unchecked to form
// the name of the hash.
void rememberLayoutHash(CodegenState& state, Text name, uint64_t hash) {
  if (!state.context.hasNameTable && !state.context.separateCompilation) return;
  state.nameTableEntries[name] = hash;
  // With a module index, the hash also becomes an 8-byte read-only global of that module.
  if (state.moduleIndex < 0) return;
  Bytes bytes;
  appendRecord(bytes, hash);
  Text globalName(joinTexts(layoutPrefix, name.view().substr(runtimePrefix.size())));
  lirNewGlobal(state.module, globalName, std::move(bytes), 0, 8, true);
}

uint64_t recordLayoutHash(CodegenState& state, Id<Type> type) {
  const CompilationContext& context = state.context;
  const Type& row = context.types[type];
  uint64_t hash = hashFnv1a(hashOffsetBasis, typeSymbolText(context, type));
  // Counts generated members too, because `fieldOffset` takes the position among all members.
  int64_t i = 0;
  for (Id<Member> id : context.declarations[row.declaration].members) {
    const Member& member = context.members[id];
    // Generated names may hold numbers that differ from build to build.
    bool isGenerated = member.name.view().starts_with(generatedPrefix);
    hash = hashFnv1a(hash, isGenerated ? generatedPrefix : member.name.view());
    hash = hashFnv1a(hash, typeSymbolText(context, member.type));
    hash = hashNumber(hash, uint64_t(fieldOffset(state, type, i++)));
  }
  // An unboxed reference type counts with the size of its object, other types with the size of
  // their value.
  bool isObject = row.kind == TypeKind::Reference && !isBoxedRecordType(state, type);
  hash = hashNumber(hash,
                    uint64_t(isObject ? extendedObjectSize(state, type) : typeSizeOf(state, type)));
  Id<IrRecord> record = recordOf(state, type);
  // Gaining or losing a destroy function changes the hash even when the fields stay where they
  // are.
  hash = hashNumber(hash, record && state.program.records[record].destroy ? 1 : 0);
  std::vector<std::string> interfaces;
  collectIncludedDeclarationTexts(context, row.declaration, interfaces);
  std::sort(interfaces.begin(), interfaces.end());
  for (const std::string& text : interfaces) hash = hashFnv1a(hash, text);
  return hash;
}

/// Holds units of separate builds to the same functions in the same order.
uint64_t interfaceHash(const CodegenState& state, const IrInterface& interface) {
  const CompilationContext& context = state.context;
  uint64_t hash = hashFnv1a(hashOffsetBasis, typeSymbolText(context, interface.type));
  for (Id<Function> slot : interface.slots) {
    const Function& function = context.functions[slot];
    hash = hashFnv1a(hash, function.name);
    // The types of the parameters count but not their names, so renaming a parameter keeps the
    // hash.
    for (Id<Parameter> parameter : function.parameters) {
      hash = hashFnv1a(hash, typeSymbolText(context, context.parameters[parameter].type));
    }
    hash = hashFnv1a(hash, function.resultType ? typeSymbolText(context, function.resultType)
                                               : std::string(noResultText));
  }
  return hash;
}

void writeNameTable(CodegenState& state) {
  struct Entry {
    std::string name;
    Id<LirSymbol> symbol{};
    uint64_t value = 0;
  };
  // Entries with a symbol keep the value 0 here; a relocation at the end supplies the address.
  std::vector<Entry> entries{
      {std::string(threadBlockName),
       getNamedGlobal(state, Text(threadBlockName), ThreadBlock::size)},
      {std::string(locationTableName), locationTableGlobal(state)},
      {std::string(fileNamesName), fileNameTable(state)},
  };

  std::vector<std::string_view> hashed;
  for (const auto& entry : state.nameTableEntries) {
    if (entry.key.view().starts_with(runtimePrefix)) hashed.push_back(entry.key.view());
  }
  // Sorting gives the same table for the same names, whatever order the map is walked in.
  std::sort(hashed.begin(), hashed.end());
  for (std::string_view name : hashed) {
    const Id<LirSymbol>* symbol = state.namedSymbols.find(Text(name));
    check(symbol != nullptr, "what has a layout hash has a symbol");
    // A shared name takes two entries, its address and its hash, so one such name makes 3 + 2 + 1
    // = 6 entries in total.
    entries.push_back({std::string(name), *symbol});
    entries.push_back({joinTexts(layoutPrefix, name.substr(runtimePrefix.size())),
                       {},
                       *state.nameTableEntries.find(Text(name))});
  }
  entries.push_back({std::string(layoutHashName), {}, layoutHash(state)});

  constexpr int64_t headerSize = 16;
  constexpr int64_t entrySize = 24;
  Bytes bytes;
  appendRecord(bytes, int64_t(entries.size()));
  appendRecord(bytes, int64_t(0));
  // The names begin behind the last entry: with 6 entries at 16 + 24 * 6 = 160. The offsets are
  // summed up here, so the second pass must append the names in the same order and without gaps.
  int64_t nameOffset = headerSize + entrySize * int64_t(entries.size());
  for (const Entry& entry : entries) {
    appendRecord(bytes, nameOffset);
    appendRecord(bytes, int64_t(entry.name.size()));
    appendRecord(bytes, entry.value);
    nameOffset += int64_t(entry.name.size());
  }
  for (const Entry& entry : entries) {
    std::span<const uint8_t> name = bytesOf(entry.name);
    bytes.insert(bytes.end(), name.begin(), name.end());
  }

  // The bytes are replaced inside the existing global, so addresses that were taken of it earlier
  // still lead to the table.
  Id<LirGlobal> table{state.module.symbols[nameTableGlobal(state)].row};
  state.module.globals[table].bytes = std::move(bytes);
  for (size_t i = 0; i < entries.size(); i++) {
    if (!entries[i].symbol) continue;
    // The value is the third word of an entry: for entry 1 it stands at 16 + 24 + 16 = 56.
    int64_t valueOffset = headerSize + entrySize * int64_t(i) + 16;
    lirAddGlobalRelocation(state.module, table, valueOffset, entries[i].symbol);
  }
}

}  // namespace rung
