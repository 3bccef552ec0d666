/*
 * Keeps what compiling a unit produced, its interface, flow summaries and object code, and decides
 * whether a later build may use it again. `loadUnitFiles` fills `loaded`, validates each record
 * and hands out the source texts; `applyCachedUnitRecords` then gives bodiless functions their
 * facts back. Where a unit depends on one that is not valid, validation leaves a condition, which
 * `findStaleUnits` and `findStaleTaskUsers` settle against the program as it is now.
 * `storeCompiledUnit` writes the record of a unit that was compiled. `UnitCache::find` shows valid
 * records only, so it finds nothing before validation.
 */
#include "cache/unit_cache.h"

#include <algorithm>

#include "cache/library_units.h"
#include "model/compilation_context.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "platform/identity.h"
#include "platform/platform.h"

namespace rung {
namespace {

constexpr std::string_view unitDirectoryName = "/units";
constexpr std::string_view unitFileMagic = "UNT3";
constexpr uint64_t maximumEntries = 12;  // in one file: there are eleven targets

// --- Files ---

struct RecordWriter {
  // Has the same members as `RecordReader`, so that `transferRecord` works with either. That is
  // why the values come in as references that are not const, though nothing here changes them.
  ByteWriter out{};

  void number(uint64_t& value) { out.writeU64(value); }
  void flag(bool& value) { out.writeU8(value); }
  void text(std::string& value) {
    out.writeUnsignedLeb(value.size());
    out.writeRaw(bytesOf(value));
  }
  template <typename Row, typename Transfer>
  void each(std::vector<Row>& rows, Transfer transfer) {
    out.writeUnsignedLeb(rows.size());
    for (Row& row : rows) transfer(row);
  }
};

struct RecordReader {
  ByteReader in;

  void number(uint64_t& value) { value = in.readU64(); }
  void flag(bool& value) { value = in.readU8() != 0; }
  size_t count() {
    // Each character and each row takes at least one byte, so a count above what remains means
    // damage. With 20 bytes left, a count of 1000 fails here, before `each` reserves memory for
    // it.
    uint64_t value = in.readUnsignedLeb();
    if (value <= in.remaining()) return size_t(value);
    in.failed = true;
    return 0;
  }
  void text(std::string& value) { value = textOf(in.readRaw(count())); }
  template <typename Row, typename Transfer>
  void each(std::vector<Row>& rows, Transfer transfer) {
    size_t total = count();
    rows.reserve(total);
    // After a failure the last row may be half filled. `readRecord` drops the whole record then.
    for (size_t left = total; left > 0 && !in.failed; left--) transfer(rows.emplace_back());
  }
};

/// Writes or reads everything but the object code.
template <typename Stream>
void transferRecord(Stream& stream, UnitCacheRecord& record) {
  auto text = [&](std::string& value) { stream.text(value); };
  // The order of these calls is the format of the record. Writer and reader both run through it,
  // so a field added here is written and read at the same position.
  stream.each(record.dependencies, [&](Dependency& row) {
    stream.text(row.name);
    stream.number(row.hash);
  });
  stream.each(record.definesRead, [&](UnitCacheRecord::DefineRead& row) {
    stream.text(row.path);
    stream.text(row.name);
  });
  stream.each(record.interface.sources, [&](UnitInterface::Source& row) {
    stream.text(row.path);
    stream.text(row.text);
    stream.each(row.items, [&](OnDemandItem& item) {
      for (uint64_t* number :
           {&item.start, &item.end, &item.line, &item.endLine, &item.nameStart, &item.nameEnd}) {
        stream.number(*number);
      }
    });
  });
  // The `function` of a row is not stored: an id means something only in the build that made it.
  stream.each(record.interface.functions, [&](UnitInterface::FunctionFacts& row) {
    stream.text(row.key);
    stream.number(row.flags);
    stream.text(row.accessSummary);
  });
  stream.number(record.interface.hash);
  stream.each(record.flowSummaries, text);
  stream.flag(record.hasFlowSummaries);
}

/// A file holds one entry for each target and set of defines, the newest first.
struct UnitFileEntry {
  // The text and the spans point into the file they were read from, which has to outlive the
  // entry.
  std::string_view keyText;
  uint64_t fullKey = 0;
  std::span<const uint8_t> record;
  uint64_t recordChecksum = 0;
  std::span<const uint8_t> objectCode;
  uint64_t objectChecksum = 0;
};

std::vector<UnitFileEntry> readEntries(std::string_view file) {
  std::vector<UnitFileEntry> entries;
  if (!file.starts_with(unitFileMagic)) return entries;
  ByteReader reader{.bytes = bytesOf(file), .position = unitFileMagic.size()};
  for (uint64_t left = reader.readU64(); left > 0 && !reader.failed; left--) {
    UnitFileEntry entry;
    entry.keyText = textOf(reader.readBytes());
    entry.fullKey = reader.readU64();
    entry.record = reader.readBytes();
    entry.recordChecksum = reader.readU64();
    entry.objectCode = reader.readBytes();
    entry.objectChecksum = reader.readU64();
    // An entry that is cut off is dropped, and those before it stay usable. Checksums are not
    // compared here, as most entries are for other keys.
    if (!reader.failed) entries.push_back(entry);
  }
  return entries;
}

// Must write the fields in the order in which `readEntries` takes them.
void appendEntry(ByteWriter& file, const UnitFileEntry& entry) {
  file.writeString(entry.keyText);
  file.writeU64(entry.fullKey);
  file.writeBytes(entry.record);
  file.writeU64(entry.recordChecksum);
  file.writeBytes(entry.objectCode);
  file.writeU64(entry.objectChecksum);
}

std::string unitDirectory(const CacheState& state) {
  return joinTexts(state.baseDirectory, unitDirectoryName);
}

std::string unitPath(const CacheState& state, std::string_view unit) {
  return joinTexts(unitDirectory(state), '/', unit, unitFileSuffix);
}

/// The entry with these keys; its record is empty when there is none.
UnitFileEntry findEntry(std::string_view file, std::string_view keyText, uint64_t fullKey) {
  for (const UnitFileEntry& entry : readEntries(file)) {
    // Both keys have to match. An entry with the same text but another full key counts as missing,
    // and `unitFileWith` replaces it when the unit is stored again.
    if (entry.keyText == keyText && entry.fullKey == fullKey) return entry;
  }
  return {};
}

/// Whether the items lie in the text one behind the other.
bool isSound(const UnitInterface::Source& source) {
  uint64_t end = 0;
  for (const OnDemandItem& item : source.items) {
    // Items may touch but not overlap, and a name must not be empty. In a text of 90 bytes, items
    // at 0 to 40 and 40 to 90 pass; if the second one started at 39, the source would be rejected.
    bool isInOrder = end <= item.start && item.start <= item.nameStart &&
                     item.nameStart < item.nameEnd && item.nameEnd <= item.end;
    if (!isInOrder || item.end > source.text.size()) return false;
    end = item.end;
  }
  return true;
}

std::optional<UnitCacheRecord> readRecord(const UnitFileEntry& entry) {
  // This covers the record alone. The checksum of the object code is only carried along, for
  // `isObjectCodeSound` to compare.
  if (entry.record.empty() || checksumOf(entry.record) != entry.recordChecksum) return {};
  UnitCacheRecord record{.objectCode = entry.objectCode, .objectChecksum = entry.objectChecksum};
  RecordReader reader{{.bytes = entry.record}};
  transferRecord(reader, record);
  if (reader.in.failed || !std::ranges::all_of(record.interface.sources, isSound)) return {};
  return record;
}

/// The old file with the record in front.
Bytes unitFileWith(std::string_view keyText, uint64_t fullKey, UnitCacheRecord& record,
                   std::span<const uint8_t> objectBytes, std::string_view old) {
  RecordWriter writer;
  transferRecord(writer, record);
  // The new entry points into `writer` and `objectBytes`, and the old ones into `old`, so all
  // three have to live until the file is put together.
  std::vector<UnitFileEntry> entries{{keyText, fullKey, writer.out.bytes,
                                      checksumOf(writer.out.bytes), objectBytes,
                                      checksumOf(objectBytes)}};
  for (const UnitFileEntry& entry : readEntries(old)) {
    // An old entry with the same key text gives way even if its full key differs. Since the new
    // entry is in front, at most eleven old ones follow, and the last ones in the file are the
    // first to go.
    if (entry.keyText != keyText && entries.size() < maximumEntries) entries.push_back(entry);
  }
  ByteWriter file;
  file.bytes.reserve(writer.out.bytes.size() + objectBytes.size() + old.size() + 1024);
  file.writeRaw(bytesOf(unitFileMagic));
  file.writeU64(entries.size());
  for (const UnitFileEntry& entry : entries) appendEntry(file, entry);
  return std::move(file.bytes);
}

void writeUnitFile(const CacheState& state, const std::string& unit, UnitCacheRecord& record,
                   std::span<const uint8_t> objectBytes) {
  std::string directory = unitDirectory(state);
  if (!makeCacheDirectory(state, directory)) return;
  std::string path = unitPath(state, unit);
  // Read first because the write replaces the file: this is how the entries of other targets
  // survive. A missing file counts as one without entries.
  std::string old = platform::readWholeFile(path).value_or("");
  writeCacheFile(path, unitFileWith(state.keyText, state.fullKey, record, objectBytes, old));
}

// --- Validity ---

bool isPackageRecord(const UnitCacheRecord& record) { return !record.dependencies.empty(); }

// Needed up here because `checkDependencies` and `validate` call each other along the
// dependencies.
bool validate(UnitCache& cache, const std::string& unit);

bool checkDependencies(UnitCache& cache, const std::string& unit, const UnitCacheRecord& record) {
  std::vector<UnitCondition> interfaces;
  std::vector<UnitCondition> tasks;
  for (const Dependency& dependency : record.dependencies) {
    bool isTasks = dependency.name.starts_with(tasksDependencyPrefix);
    if (!isTasks && !dependency.name.starts_with(unitDependencyPrefix)) continue;
    std::string other = dependency.name.substr(dependency.name.find(':') + 1);
    // A unit that has to be compiled again may still end up with the same interface. So this one
    // is not given up yet: the hash it was built against becomes a condition, to be compared once
    // the new interface is known.
    if (!validate(cache, other)) {
      (isTasks ? tasks : interfaces).push_back({unit, other, dependency.hash});
      continue;
    }
    // `validate` returned true, so there is a loaded record and its hashes can be compared at
    // once.
    const UnitInterface& interface = cache.loaded.find(other)->interface;
    uint64_t hash = isTasks ? hashOfTasks(cache.state.context, interface) : interface.hash;
    if (hash != dependency.hash) return false;
  }
  if (!revalidateDependencies(cache.state, record.dependencies)) return false;
  auto add = [](std::vector<UnitCondition>& to, const std::vector<UnitCondition>& conditions) {
    to.insert(to.end(), conditions.begin(), conditions.end());
  };
  // Conditions are passed on only when everything else holds. A unit that is invalid anyway leaves
  // none behind.
  add(cache.interfaceConditions, interfaces);
  add(cache.taskConditions, tasks);
  return true;
}

bool validate(UnitCache& cache, const std::string& unit) {
  Validity known = cache.validity.valueOr(unit, Validity::Unknown);
  // `InProgress` counts as not valid, which ends cycles. If A and B use each other, validating A
  // asks for B, and B asks for A again: B gets a condition on A and can be valid, and A then
  // compares the hash of B.
  if (known != Validity::Unknown) return known == Validity::Valid;
  cache.validity[unit] = Validity::InProgress;
  const UnitCacheRecord* record = cache.loaded.find(unit);
  // The test for a record has to come first, since the later ones read it. `isAllStale` spares
  // records without dependencies.
  bool isValid = record != nullptr && !cache.staleUnits.contains(unit) &&
                 !(cache.isAllStale && isPackageRecord(*record)) &&
                 checkDependencies(cache, unit, *record);
  cache.validity[unit] = isValid ? Validity::Valid : Validity::Invalid;
  return isValid;
}

// --- The loaded program ---

bool isRecordFunction(const CompilationContext& context, const Function& function) {
  return function.owner && !function.isEvent &&
         isRecordKind(declarationKindOf(context, function.owner));
}

const std::vector<Id<Function>>& functionsOf(UnitCache& cache, size_t unit) {
  // The first call sorts the functions of all units in one pass, and later calls find the list
  // filled. The partition must be complete before that, and functions added afterwards are not
  // seen.
  if (cache.functionsOfUnits.empty()) {
    const CompilationContext& context = cache.state.context;
    cache.functionsOfUnits.resize(cache.partition.names.size());
    for (Id<Function> id : context.functions.ids()) {
      Id<Declaration> owner = context.functions[id].owner;
      if (!owner) continue;
      Id<Module> module = context.declarations[owner].module;
      int32_t number = cache.partition.unitOfModule[size_t(module.index)];
      cache.functionsOfUnits[size_t(number)].push_back(id);
    }
  }
  return cache.functionsOfUnits[unit];
}

const UnitInterface& interfaceOf(UnitCache& cache, const std::string& unit) {
  // A valid record answers from its stored interface. Otherwise the interface is described from
  // the loaded program, once, and kept in `interfaces`. A name that is no longer in the partition
  // gets an empty interface.
  if (const UnitCacheRecord* record = cache.find(unit)) return record->interface;
  if (!cache.interfaces.contains(unit)) {
    auto found = std::ranges::find(cache.partition.names, unit);
    UnitInterface made;
    if (found != cache.partition.names.end()) {
      size_t number = size_t(found - cache.partition.names.begin());
      made = describeUnit(cache.state.context, cache.partition.modules[number],
                          functionsOf(cache, number));
    }
    cache.interfaces.add(unit, std::move(made));
  }
  return *cache.interfaces.find(unit);
}

std::vector<std::string> flowSummariesOf(const UnitCache& cache, int32_t unit) {
  const BuildRecords& records = cache.state.context.records;
  std::vector<std::string> lines;
  for (const auto& [key, summary] : records.flowSummaryTexts) {
    int64_t module = records.flowSummaryModules.valueOr(key, -1);
    if (module < 0 || cache.partition.unitOfModule[size_t(module)] != unit) continue;
    // `applyCachedUnitRecords` splits the line at the first '=', so a key must not contain one.
    lines.push_back(joinTexts(key, '=', summary));
  }
  std::ranges::sort(lines);
  return lines;
}

/// The units whose interfaces the unit sees, also through others. The library has none: it belongs
/// to the compiler.
std::vector<std::string> usedUnits(const UnitCache& cache, int32_t unit) {
  const CompilationContext& context = cache.state.context;
  std::vector<std::string> names;
  for (Id<Module> module : cache.partition.modules[size_t(unit)]) {
    for (Id<Module> other : context.modules[module].importClosure) {
      int32_t used = cache.partition.unitOfModule[size_t(other.index)];
      if (used != unit && !isBuiltinModule(context, other)) {
        names.push_back(cache.partition.names[size_t(used)]);
      }
    }
  }
  // `unique` removes only equal neighbours, so the names have to be sorted first.
  std::ranges::sort(names);
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

std::vector<std::string> listOf(const Set<std::string>& names) {
  std::vector<std::string> list;
  for (const std::string& name : names) list.push_back(name);
  return list;
}

void readProjectUnits(UnitCache& cache) {
  const CacheState& state = cache.state;
  // Without a compiler key nothing is read; `storeCompiledUnit` writes nothing then, either.
  if (state.compilerKey == 0) return;
  std::string directory = unitDirectory(state);
  if (!platform::isOwnDirectory(directory)) return;
  for (const std::string& name : platform::listDirectory(directory).value_or(platform::Words())) {
    if (!name.ends_with(unitFileSuffix)) continue;
    std::string file = platform::readWholeFile(joinTexts(directory, '/', name)).value_or("");
    std::optional<UnitCacheRecord> record =
        readRecord(findEntry(file, state.keyText, state.fullKey));
    if (!record) continue;
    // `objectCode` points into this text, so the record has to own it; otherwise the span would
    // dangle after this round of the loop.
    record->file = std::move(file);
    cache.loaded.add(name.substr(0, name.size() - unitFileSuffix.size()), std::move(*record));
  }
}

/// A project has a core library of its own where the one of this program did not fit.
void addLibraryUnit(UnitCache& cache) {
  const CompilationContext& context = cache.state.context;
  std::string name(coreSymbolName);
  // A record from the project's own directory goes first, which is why `readProjectUnits` has to
  // run before this.
  if (!context.vfs.builtinRoot.empty() || cache.loaded.contains(name)) return;
  // The full key is 0 because `addLibraryRecord` writes these entries with 0. `file` stays empty,
  // and `isObjectCodeSound` recognises the record by that.
  std::optional<UnitCacheRecord> record =
      readRecord(findEntry({libraryUnits, libraryUnitsSize}, targetKeyText(context.target), 0));
  if (record) cache.loaded.add(std::move(name), std::move(*record));
}

bool hasDiagnostics(const CompilationContext& context, const Set<Id<SourceFile>>& files) {
  return std::ranges::any_of(context.diagnostics.diagnostics, [&](const Diagnostic& diagnostic) {
    return files.contains(fileOf(diagnostic.location));
  });
}

/// None when the next build has to compile the unit again.
std::optional<UnitCacheRecord> describeCompiledUnit(UnitCache& cache, int32_t unit) {
  const CompilationContext& context = cache.state.context;
  Set<Id<SourceFile>> files;
  for (Id<Module> module : cache.partition.modules[size_t(unit)]) {
    for (Id<SourceFile> file : context.modules[module].files) files.add(file);
  }
  // It has to show them again.
  if (hasDiagnostics(context, files)) return {};
  for (Id<Module> module : cache.partition.modules[size_t(unit)]) {
    if (context.records.dependentModules.contains(module)) return {};
  }
  const std::string& name = cache.partition.names[size_t(unit)];
  // If this build made no flow summaries at all, `hasFlowSummaries` stays false. That tells an
  // empty list from one that was never made, and `completeRecord` can add it in a later build.
  UnitCacheRecord record{.dependencies = collectDependencies(cache.state, files),
                         .interface = interfaceOf(cache, name),
                         .flowSummaries = flowSummariesOf(cache, unit),
                         .hasFlowSummaries = !context.records.flowSummaryTexts.empty()};
  for (const std::string& used : usedUnits(cache, unit)) {
    const UnitInterface& interface = interfaceOf(cache, used);
    // Two rows for each used unit, so that `checkDependencies` can compare its interface and its
    // tasks separately.
    record.dependencies.push_back({joinTexts(unitDependencyPrefix, used), interface.hash});
    record.dependencies.push_back(
        {joinTexts(tasksDependencyPrefix, used), hashOfTasks(context, interface)});
  }
  for (Id<SourceFile> file : files) {
    const std::string& path = context.diagnostics.files[file].path;
    // A build that takes the unit from the cache does not compile these files, so the record has
    // to say which defines they read.
    if (const Set<Text>* names = context.target.definesRead.find(findText(path))) {
      for (Text define : *names) {
        record.definesRead.push_back({storedPath(cache.state, path), define.string()});
      }
    }
  }
  for (UnitInterface::FunctionFacts& row : record.interface.functions) {
    // `function` is set only in an interface that was described in this build, so the unit must
    // not be one whose record is still valid. The flag goes into the stored copy and leaves the
    // interface hash as it was.
    if (context.functions[row.function].runsTasks) row.flags |= runsTasksFlag;
  }
  for (UnitInterface::Source& source : record.interface.sources) {
    // Stored paths are turned back by `pathOfStored` when the record is loaded.
    source.path = storedPath(cache.state, source.path);
  }
  return record;
}

}  // namespace

const UnitCacheRecord* UnitCache::find(const std::string& unit) const {
  return validity.valueOr(unit, Validity::Unknown) == Validity::Valid ? loaded.find(unit) : nullptr;
}

Map<std::string, SourceOverride> loadUnitFiles(UnitCache& cache, bool wantTexts) {
  Map<std::string, SourceOverride> texts;
  readProjectUnits(cache);
  addLibraryUnit(cache);
  // Collects the dependencies of every record, so that the files are hashed in one go before the
  // first `validate` compares anything.
  std::vector<const Dependency*> dependencies;
  for (const auto& [unit, record] : cache.loaded) {
    for (const Dependency& dependency : record.dependencies) dependencies.push_back(&dependency);
  }
  hashSourceFiles(cache.state, dependencies);
  TargetRecord& target = cache.state.context.target;
  for (auto& [unit, record] : cache.loaded) {
    // The record stays in `loaded` when it is not valid, but `find` no longer returns it.
    if (!validate(cache, unit)) continue;
    for (const auto& [path, name] : record.definesRead) {
      target.definesRead[Text(pathOfStored(cache.state, path))].add(Text(name));
    }
    if (!wantTexts) continue;
    for (UnitInterface::Source& source : record.interface.sources) {
      // Hashes are kept by stored path, while the texts are handed out under the path it stands
      // for in this build. A file without a hash gets 0.
      uint64_t hash = cache.state.fileHashes.valueOr(source.path, 0);
      texts.add(pathOfStored(cache.state, source.path),
                {std::move(source.text), hash, std::move(source.items)});
    }
  }
  return texts;
}

bool isObjectCodeSound(const UnitCacheRecord& record) {
  // Object code that came with the compiler is not checked. For the rest the checksum is computed
  // here and not on loading, so that it costs time only when somebody asks.
  bool isFromCompiler = record.file.empty();
  return isFromCompiler || checksumOf(record.objectCode) == record.objectChecksum;
}

void applyCachedUnitRecords(UnitCache& cache) {
  CompilationContext& context = cache.state.context;
  // The keys and pointers lead into the loaded records, so `loaded` must not change while this map
  // is in use.
  Map<std::string_view, const UnitInterface::FunctionFacts*> facts;
  for (const auto& [unit, record] : cache.loaded) {
    if (cache.find(unit) == nullptr) continue;
    for (const UnitInterface::FunctionFacts& row : record.interface.functions) {
      facts[row.key] = &row;
    }
    for (const std::string& line : record.flowSummaries) {
      size_t middle = line.find('=');
      context.records.savedFlowSummaryTexts.add(Text(std::string_view(line).substr(0, middle)),
                                                line.substr(middle + 1));
    }
  }
  for (Id<Function> id : context.functions.ids()) {
    Function& function = context.functions[id];
    if (function.bodyNode || !isRecordFunction(context, function)) continue;
    if (!context.modules[context.declarations[function.owner].module].isCached) continue;
    // Set before the lookup: a function of a cached module may lack its body even if no facts were
    // kept for it.
    function.mayLackBody = true;
    auto found = facts.find(functionCacheKey(context, id));
    if (found == nullptr) continue;
    restoreFunctionFlags(context, id, (*found)->flags);
    if (!(*found)->accessSummary.empty()) {
      context.records.savedAccessSummaryTexts.add(id, (*found)->accessSummary);
    }
  }
}

std::vector<std::string> findStaleUnits(UnitCache& cache) {
  const CompilationContext& context = cache.state.context;
  Set<std::string> stale;
  for (const UnitCondition& condition : cache.interfaceConditions) {
    // What `checkDependencies` left open is decided here, by the interface as it is now. The unit
    // that relied on the old hash becomes stale, not the one that changed.
    if (interfaceOf(cache, condition.dependency).hash != condition.hash) {
      stale.add(condition.dependent);
    }
  }
  // Whoever implements an interface or handles an event decides whether its calls wait.
  for (size_t unit = 0; unit < cache.partition.names.size(); unit++) {
    const UnitCacheRecord* record = cache.find(cache.partition.names[unit]);
    if (record == nullptr) continue;
    Map<std::string_view, uint64_t> flags;  // filled when the first one is asked for
    auto keptFlags = [&](Id<Function> function) {
      if (flags.empty()) {
        for (const UnitInterface::FunctionFacts& row : record->interface.functions) {
          flags.add(row.key, row.flags);
        }
      }
      // A function the record does not know counts as having no flags, so it makes the unit stale
      // as soon as it has one. `describeCompiledUnit` added `runsTasksFlag` on top of the
      // described flags, so it is taken off before the comparison.
      return flags.valueOr(functionCacheKey(context, function), 0) & ~runsTasksFlag;
    };
    for (Id<Module> module : cache.partition.modules[unit]) {
      for (Id<Declaration> declaration : context.modules[module].declarations) {
        const Declaration& row = context.declarations[declaration];
        std::vector<Id<Function>> functions = row.events;
        // Events are always compared. Other functions are compared when they belong to an
        // interface or to a module that is not marked as cached.
        if (row.kind == DeclarationKind::Interface || !context.modules[module].isCached) {
          functions.insert(functions.end(), row.functions.begin(), row.functions.end());
        }
        for (Id<Function> function : functions) {
          if (functionFlags(context, function) != keptFlags(function))
            stale.add(cache.partition.names[unit]);
        }
      }
    }
  }
  return listOf(stale);
}

// Settles the conditions on tasks as `findStaleUnits` does those on interfaces, but compares
// `hashOfTasks`, so a unit can be stale here although every interface it uses has kept its hash.
std::vector<std::string> findStaleTaskUsers(UnitCache& cache) {
  Set<std::string> stale;
  for (const UnitCondition& condition : cache.taskConditions) {
    const UnitInterface& interface = interfaceOf(cache, condition.dependency);
    if (hashOfTasks(cache.state.context, interface) != condition.hash) {
      stale.add(condition.dependent);
    }
  }
  return listOf(stale);
}

void storeCompiledUnit(UnitCache& cache, int32_t unit, const Bytes& objectBytes) {
  if (cache.state.compilerKey == 0) return;
  std::optional<UnitCacheRecord> record = describeCompiledUnit(cache, unit);
  // Without a record the file on disk stays as it was, with the entries of other targets.
  if (!record) return;
  writeUnitFile(cache.state, cache.partition.names[size_t(unit)], *record, objectBytes);
}

void addLibraryRecord(UnitCache& cache, int32_t unit, const Bytes& objectBytes, Bytes& file) {
  std::optional<UnitCacheRecord> record = describeCompiledUnit(cache, unit);
  check(record.has_value(), "nobody finds fault with the library");
  // `textOf(file)` points into the bytes that the result replaces. That works because
  // `unitFileWith` has copied what it keeps into a new buffer before the assignment. Called once
  // for each target, this collects their entries in one file.
  file = unitFileWith(targetKeyText(cache.state.context.target), 0, *record, objectBytes,
                      textOf(file));
}

void completeRecord(UnitCache& cache, int32_t unit) {
  const std::string& name = cache.partition.names[size_t(unit)];
  UnitCacheRecord* record = cache.loaded.find(name);
  // Nothing to add when the record already has its summaries or this build made none. The unit
  // must have been loaded, since `record` is used without a test.
  if (record->hasFlowSummaries || cache.state.context.records.flowSummaryTexts.empty()) return;
  record->flowSummaries = flowSummariesOf(cache, unit);
  record->hasFlowSummaries = true;
  // The object code goes back unchanged from the loaded record; only the summaries are new.
  writeUnitFile(cache.state, name, *record, record->objectCode);
}

}  // namespace rung
