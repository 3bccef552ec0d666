/*
 * Compiles functions through the back end, but reuses machine code from the code cache when a
 * function of the same structure was compiled under the same target and settings. A stored entry
 * holds the code with its relocations and call sites relative to the function's start. Targets are
 * kept in forms that another build can resolve, since symbol numbers and places in the constant
 * pool may differ there. An entry that does not fit is passed over, and the function is compiled
 * and stored as if none had been found. `encodeFunction` and `installFunction` must agree on the
 * order of the fields.
 */
#include "link/function_cache.h"

#include <iterator>

#include "cache/code_cache.h"
#include "cache/structural_hash.h"
#include "link/codegen_unit.h"
#include "lir/low_ir_builder.h"

namespace rung {
namespace {

// Part of the hash behind each key, so changing it leaves older entries unfound. It has to change
// whenever the layout of an entry does.
constexpr std::string_view formatText = "machine code 2";

/// What the target of a relocation is written as.
enum class TargetForm : uint8_t {
  // These numbers are written into entries, so the order matters to what is already stored.
  Node,      // the symbol that the function's node at this position names
  Name,      // a routine of the library or the back end
  Constant,  // a float in the constant pool
  Pair,      // the same twice, for instructions that read 16 bytes
  Last = Pair,
};

// Serves one run over a unit: `base` is computed once, while the nodes and positions are replaced
// for each function that can be hashed.
struct FunctionCache {
  CodegenUnit& unit;
  StructuralHashContext hashes;
  StructuralHasher base{};

  // The function that is being compiled, before the back end reorders its blocks.
  std::vector<Id<LirNode>> nodes{};
  Map<Id<LirSymbol>, int64_t> positions{};  // of the first node that names the symbol
};

/// Everything outside a function that shapes its code.
StructuralHasher codeCacheBaseHash(const CodegenUnit& unit) {
  const LowIrModule& lir = unit.lir;
  StructuralHasher hasher;
  hashStringInto(hasher, formatText);
  hashStringInto(hasher, targetText(unit.target));
  hashModuleSettings(lir, hasher);
  return hasher;
}

// Has to run before the back end compiles the function, as the positions must be the same when the
// entry is written and when it is read.
void enterFunction(FunctionCache& cache, Id<LirFunction> function) {
  const LowIrModule& lir = cache.unit.lir;
  cache.nodes = functionNodeIds(lir, function);
  cache.positions.clear();
  for (size_t i = 0; i < cache.nodes.size(); i++) {
    Id<LirSymbol> symbol = lir.nodes[cache.nodes[i]].symbol;
    if (symbol) cache.positions.add(symbol, int64_t(i));
  }
}

void writeText(ByteWriter& out, std::string_view text) {
  out.writeUnsignedLeb(text.size());
  out.writeRaw(bytesOf(text));
}

// The view points into the entry, which has to outlive it.
std::string_view readText(ByteReader& in) {
  return textOf(in.readRaw(size_t(in.readUnsignedLeb())));
}

/// Where the parts of the object module ended before the function was compiled.
struct Mark {
  size_t relocations = 0;
  size_t callSites = 0;
  size_t functions = 0;
};

/// Whether the constant stands there twice. All others stand in the pool once.
bool isPair(const Bytes& pool, int64_t place) {
  // The size is tested before the second half is read, so the last constant of the pool cannot
  // lead past its end.
  return place % 16 == 0 && place + 16 <= int64_t(pool.size()) &&
         readRecord<uint64_t>(pool, size_t(place)) == readRecord<uint64_t>(pool, size_t(place) + 8);
}

/// False when the target cannot be found again by another build.
bool writeTarget(FunctionCache& cache, const ObjectRelocation& relocation, ByteWriter& out) {
  const LowIrModule& lir = cache.unit.lir;
  CodeTarget& target = *cache.unit.codeTarget;
  if (relocation.target == target.constantPoolSymbol()) {
    // The place of a constant in the pool differs from build to build.
    int64_t place = (relocation.addend + 7) / 8 * 8;
    const Bytes& pool = lir.globals[{lir.symbols[relocation.target].row}].bytes;
    if (place < 0 || place + 8 > int64_t(pool.size())) return false;
    out.writeUnsignedLeb(uint64_t(isPair(pool, place) ? TargetForm::Pair : TargetForm::Constant));
    out.writeU64(readRecord<uint64_t>(pool, size_t(place)));
    out.writeSignedLeb(relocation.addend - place);
    return true;
  }
  // Position comes before name, because it also works for internal and nameless symbols: a
  // function with the same hash has the same nodes.
  if (const int64_t* position = cache.positions.find(relocation.target)) {
    out.writeUnsignedLeb(uint64_t(TargetForm::Node));
    out.writeUnsignedLeb(uint64_t(*position));
  } else {
    const LirSymbol& symbol = lir.symbols[relocation.target];
    // Such a symbol cannot be looked up by name in another build, so the function is not stored.
    if (symbol.linkage == LirLinkage::Internal || symbol.name.empty()) return false;
    out.writeUnsignedLeb(uint64_t(TargetForm::Name));
    writeText(out, symbol.name);
  }
  out.writeSignedLeb(relocation.addend);
  return true;
}

/// None when the code refers to something that other builds may not have.
std::optional<Bytes> encodeFunction(FunctionCache& cache, Id<LirFunction> id, const Mark& mark) {
  const ObjectModule& module = cache.unit.module;
  // The function just compiled; `compileFunction` has checked that exactly one was added.
  const EmittedFunction& function = module.functions.back();
  CodeAlignment alignment = cache.unit.codeTarget->codeAlignment();
  Id<LirSymbol> symbol = cache.unit.lir.functions[id].symbol;
  ByteWriter out;
  out.writeUnsignedLeb(uint64_t(alignment.alignment));
  out.writeUnsignedLeb(uint64_t(alignment.modulus));
  // The back end's code may depend on where it starts within the modulus, so the remainder is kept
  // and must be met again.
  out.writeUnsignedLeb(uint64_t(function.start % alignment.modulus));
  // The symbol need not stand at the first byte of the function, so its distance is stored.
  out.writeUnsignedLeb(uint64_t(module.symbols[size_t(symbol.index)].offset - function.start));
  out.writeUnsignedLeb(uint64_t(function.end - function.start));
  out.writeRaw(std::span(module.code)
                   .subspan(size_t(function.start), size_t(function.end - function.start)));
  out.writeUnsignedLeb(module.relocations.size() - mark.relocations);
  for (size_t i = mark.relocations; i < module.relocations.size(); i++) {
    const ObjectRelocation& row = module.relocations[i];
    // A relocation outside the function's own bytes belongs to something the entry would not
    // contain.
    if (row.section != SectionKind::Code || row.offset < function.start ||
        row.offset >= function.end) {
      return {};
    }
    out.writeUnsignedLeb(uint64_t(row.offset - function.start));
    out.writeUnsignedLeb(uint64_t(row.kind));
    if (!writeTarget(cache, row, out)) return {};
  }
  out.writeUnsignedLeb(module.callSites.size() - mark.callSites);
  for (size_t i = mark.callSites; i < module.callSites.size(); i++) {
    out.writeUnsignedLeb(uint64_t(module.callSites[i].offset - function.start));
    out.writeU64(module.callSites[i].location.bits);
  }
  return std::move(out.bytes);
}

// Helpers and constants stay unresolved here, because looking them up can add to the module, and
// that must wait until the whole entry has been accepted.
struct StoredRelocation {
  ObjectRelocation row;
  std::string_view helper;           // a routine that the back end has yet to make
  std::optional<uint64_t> constant;  // in the pool
  bool isPair = false;               // it stands there twice
};

/// False when the target does not exist in this program.
bool readTarget(FunctionCache& cache, ByteReader& in, StoredRelocation& relocation) {
  const LowIrModule& lir = cache.unit.lir;
  uint64_t form = in.readUnsignedLeb();
  if (form > uint64_t(TargetForm::Last)) return false;
  switch (TargetForm(form)) {
    case TargetForm::Node: {
      uint64_t position = in.readUnsignedLeb();
      if (position >= cache.nodes.size()) return false;
      relocation.row.target = lir.nodes[cache.nodes[size_t(position)]].symbol;
      if (!relocation.row.target) return false;
      break;
    }
    case TargetForm::Name: {
      std::string_view name = readText(in);
      relocation.row.target = lirFindSymbol(lir, findText(name));
      if (!relocation.row.target) {
        // The helper may not have a symbol yet; it is enough that the back end can make it.
        if (!cache.unit.codeTarget->knowsHelper(name)) return false;
        relocation.helper = name;
      }
      break;
    }
    case TargetForm::Constant:
    case TargetForm::Pair:
      relocation.constant = in.readU64();
      relocation.isPair = TargetForm(form) == TargetForm::Pair;
      break;
  }
  relocation.row.addend = in.readSignedLeb();
  return !in.failed;
}

/// False, and nothing but padding is added, when the code does not fit this program.
bool installFunction(FunctionCache& cache, Id<LirFunction> id, const Bytes& bytes) {
  CodegenUnit& unit = cache.unit;
  ObjectModule& module = unit.module;
  ByteReader in{.bytes = bytes};
  auto alignment = int64_t(in.readUnsignedLeb());
  auto modulus = int64_t(in.readUnsignedLeb());
  auto residue = int64_t(in.readUnsignedLeb());
  auto entry = int64_t(in.readUnsignedLeb());
  std::span<const uint8_t> code = in.readRaw(size_t(in.readUnsignedLeb()));
  // The lower bounds also keep the remainders below from dividing by zero, and catch large numbers
  // that became negative in the conversion.
  if (in.failed || alignment < 1 || modulus < 1 || alignment > 4096 || modulus > 4096) return false;

  std::vector<StoredRelocation> relocations;
  // The count comes from the entry, so the loop also ends as soon as the reader fails.
  for (uint64_t left = in.readUnsignedLeb(); left > 0 && !in.failed; left--) {
    StoredRelocation& relocation = relocations.emplace_back();
    relocation.row.offset = int64_t(in.readUnsignedLeb());
    uint64_t kind = in.readUnsignedLeb();
    if (kind > uint64_t(RelocationKind::GotRelative32)) return false;
    relocation.row.kind = RelocationKind(kind);
    if (!readTarget(cache, in, relocation)) return false;
  }
  std::vector<CallSite> sites;
  for (uint64_t left = in.readUnsignedLeb(); left > 0 && !in.failed; left--) {
    auto offset = int64_t(in.readUnsignedLeb());
    sites.push_back({.offset = offset, .location = {in.readU64()}});
  }
  // Leftover bytes mean that the entry was not read the way it was written. Up to here the module
  // is unchanged.
  if (in.failed || in.remaining() > 0) return false;

  auto size = int64_t(module.code.size());
  int64_t wanted = residue % alignment;
  // The next place at or after the end of the code with the wanted remainder; the added alignment
  // corrects the negative remainder of C++. With alignment 16, modulus 64, residue 32 and size 90,
  // the start is 96, and 96 % 64 is 32, so it fits. With size 100 it is 112, which leaves 48, and
  // the entry is refused before any padding.
  int64_t start = size + ((wanted - size) % alignment + alignment) % alignment;
  if (start % modulus != residue % modulus) return false;
  unit.codeTarget->padCode(alignment, wanted);
  raiseAlignment(module, SectionKind::Code, alignment);
  // The padding must end at the computed start, since all offsets below are added to it.
  if (int64_t(module.code.size()) != start) return false;

  module.code.insert(module.code.end(), code.begin(), code.end());
  const LirFunction& function = unit.lir.functions[id];
  defineSymbol(module, function.symbol, SectionKind::Code, start + entry);
  for (const StoredRelocation& relocation : relocations) {
    ObjectRelocation row = relocation.row;
    row.offset += start;
    if (!relocation.helper.empty()) {
      row.target = unit.codeTarget->helperSymbol(relocation.helper);
    } else if (relocation.constant) {
      CodeTarget& target = *unit.codeTarget;
      // The addend so far is the stored remainder: -4 with the constant now at 40 gives 36.
      row.addend += (relocation.isPair ? target.constantPairOffset(*relocation.constant)
                                       : target.constantPoolOffset(*relocation.constant))
                        .value_or(0);
      row.target = unit.codeTarget->constantPoolSymbol();
    }
    addRelocation(module, row);
  }
  for (CallSite site : sites) {
    site.offset += start;
    module.callSites.push_back(site);
  }
  // The text and link name come from this program's function, not from the entry.
  module.functions.push_back(
      {start, start + int64_t(code.size()), function.text, function.linkName, alignment});
  return true;
}

void compileFunction(FunctionCache& cache, Id<LirFunction> id) {
  CodegenUnit& unit = cache.unit;
  unit.codeCache->compiled.all++;
  StructuralHasher hasher;
  mixHash(hasher, cache.base);
  // Numbers given to symbols of earlier functions must not enter this hash, or it would depend on
  // the order of compilation.
  forgetSymbolNumbers(cache.hashes);
  // A function that cannot be hashed has no key, so it is compiled without a lookup or a store.
  if (!hashFunctionStructure(cache.hashes, hasher, id)) return unit.codeTarget->compileFunction(id);
  enterFunction(cache, id);
  if (std::optional<Bytes> bytes = codeCacheLookup(*unit.codeCache, hasher.key, hasher.check)) {
    if (installFunction(cache, id, *bytes)) {
      unit.codeCache->compiled.found++;
      return;
    }
  }
  // Taken just before compiling, so that `encodeFunction` sees only the relocations and call sites
  // this function adds.
  Mark mark{unit.module.relocations.size(), unit.module.callSites.size(),
            unit.module.functions.size()};
  unit.codeTarget->compileFunction(id);
  // An entry describes exactly one function, so nothing is stored when the back end added none or
  // several.
  if (unit.module.functions.size() != mark.functions + 1) return;
  if (std::optional<Bytes> bytes = encodeFunction(cache, id, mark)) {
    codeCacheStore(*unit.codeCache, hasher.key, hasher.check, *bytes);
  }
}

}  // namespace

void compileFunctionsCached(CodegenUnit& unit, std::span<const Id<LirFunction>> functions) {
  if (unit.codeCache == nullptr || !unit.lir.compactCalls) {
    for (Id<LirFunction> function : functions) unit.codeTarget->compileFunction(function);
  } else {
    // The base hash is shared by all functions of the run, so the target and module settings must
    // stay as they are until the loop ends.
    FunctionCache cache{unit, {unit.lir}, codeCacheBaseHash(unit)};
    for (Id<LirFunction> function : functions) compileFunction(cache, function);
  }
}

}  // namespace rung
