#include "link/elf_libraries.h"

#include <algorithm>
#include <array>

#include "link/arm64_atomics.h"
#include "link/elf_objects.h"
#include "lir/low_ir_builder.h"
#include "support/text.h"

// How code reaches what another file defines depends on the flags of its compiler:
//
// - Calls go to the function, or to a stub that jumps through the slot of an import.
// - Code for any address (-fPIC) reads addresses from a table. An import needs no entry there: its
//   slot holds what the code wants.
// - Other code has the address built in. An imported function then has the address of its stub, for
//   everybody, so that comparisons hold. A variable is copied into the program, and the loader
//   makes its library use the copy.

namespace rung {
namespace {

using enum RelocationKind;

constexpr std::string_view passHint =
    "; a foreign block with 'pass' takes in the library that has it";

// --- Placing ---

int64_t alignmentOf(const ElfInputSection& section) {
  return std::max<int64_t>(int64_t(section.alignment), 1);
}

void placeSections(ElfLinker& linker) {
  ObjectModule& module = linker.unit.module;
  std::array<size_t, 3> room{};
  auto visit = [&](auto action) {
    for (LoadedObject& object : linker.objects) {
      for (size_t i = 0; i < object.places.size(); i++) {
        if (isLinked(object.places[i])) action(object, object.file.sections[i], object.places[i]);
      }
    }
  };
  visit([&](const LoadedObject&, const ElfInputSection& section, const ObjectSymbol& place) {
    if (place.section == SectionKind::ZeroInit) return;
    room[size_t(place.section)] += section.bytes.size() + size_t(alignmentOf(section));
  });
  for (size_t i = 0; i < room.size(); i++) {
    Bytes& bytes = sectionBytes(module, SectionKind(i));
    bytes.reserve(bytes.size() + room[i]);
  }
  visit([&](const LoadedObject& object, const ElfInputSection& section, ObjectSymbol& place) {
    if (linker.linksFrames && isFrameSection(object, section)) return;
    place = placeBytes(module, place.section, section.bytes, int64_t(section.size),
                       alignmentOf(section));
  });
  if (!linker.linksFrames) return;

  // The frames of all objects form one list. It ends with a zero, and its place stands in a header.
  Bytes& bytes = module.readOnlyData;
  int64_t start = padToAlignment(bytes, 8);
  visit([&](const LoadedObject& object, const ElfInputSection& section, ObjectSymbol& place) {
    if (!isFrameSection(object, section)) return;
    place = {SectionKind::ReadOnlyData, int64_t(bytes.size())};
    bytes.insert(bytes.end(), section.bytes.begin(), section.bytes.end());
  });
  appendRecord<uint32_t>(bytes, 0);
  linker.unit.imports.frameHeader = padToAlignment(bytes, 4);
  constexpr uint32_t distanceOnly = 0xffff1b01;  // version 1, a distance of 32 bits, no table
  appendRecord(bytes, distanceOnly);
  Id<LirSymbol> section =
      sectionStart(linker.libraries, linker.unit.lir, module, SectionKind::ReadOnlyData);
  addRelocation(
      module, {SectionKind::ReadOnlyData, int64_t(bytes.size()), PcRelative32, section, start + 4});
  appendRecord<uint32_t>(bytes, 0);
}

// --- Names ---

/// Functions that C programs get from the static part of the C library: they call another one with
/// zeros behind the arguments that they were given.
struct ForwardedFunction {
  std::string_view name;
  std::string_view target;
  int given = 0;
  int zeros = 0;
};
constexpr ForwardedFunction forwardedFunctions[] = {{"atexit", "__cxa_atexit", 1, 2},
                                                    {"at_quick_exit", "__cxa_at_quick_exit", 1, 1},
                                                    {"pthread_atfork", "__register_atfork", 3, 1},
                                                    {"__stack_chk_fail_local", "__stack_chk_fail"}};

constexpr std::string_view tableName = "_GLOBAL_OFFSET_TABLE_";
constexpr std::string_view libraryHandleName = "__dso_handle";

struct StubWriter {
  ObjectModule& module;
  Id<LirSymbol> import;

  void bytes(std::initializer_list<int> values) {
    for (int value : values) module.code.push_back(uint8_t(value));
  }
  void slot(RelocationKind kind) {
    addRelocation(module, {SectionKind::Code, int64_t(module.code.size()), kind, import});
    appendRecord<uint32_t>(module.code, 0);
  }
  void arm64Word(uint32_t instruction, RelocationKind kind) {
    addRelocation(module, {SectionKind::Code, int64_t(module.code.size()), kind, import});
    appendRecord<uint32_t>(module.code, instruction);
  }
};

void appendX86Call(StubWriter& stub, int given, int zeros) {
  // The caller left the stack 4 bytes below a multiple of 16; the callee wants the same.
  int words = given + zeros;
  int gap = (12 - words * 4) & 15;
  if (gap > 0) stub.bytes({0x83, 0xec, gap});             // sub esp, gap
  for (int i = 0; i < zeros; i++) stub.bytes({0x6a, 0});  // push 0
  for (int i = 0; i < given; i++) {
    stub.bytes({0xff, 0x74, 0x24, gap + words * 4});  // push [esp + ...]
  }
  stub.bytes({0xff, 0x15});  // call [slot]
  stub.slot(Absolute32);
  stub.bytes({0x83, 0xc4, gap + words * 4, 0xc3});  // add esp, ...; ret
}

/// Code that goes on at the address in the slot of the import.
ObjectSymbol appendStub(ElfLinker& linker, Id<LirSymbol> import, int given = 0, int zeros = 0) {
  ObjectModule& module = linker.unit.module;
  ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
  StubWriter stub{module, import};
  switch (linker.architecture()) {
    case Architecture::X64: {
      constexpr int clearArgument[][2] = {{0x31, 0xff}, {0x31, 0xf6}, {0x31, 0xd2}, {0x31, 0xc9}};
      for (int i = given; i < given + zeros; i++) {
        stub.bytes({clearArgument[i][0], clearArgument[i][1]});  // xor edi..ecx, the same
      }
      stub.bytes({0xff, 0x25});  // jmp [rip + slot]
      stub.slot(PcRelative32);
      break;
    }
    case Architecture::X86:
      if (zeros > 0) {
        appendX86Call(stub, given, zeros);
      } else {
        stub.bytes({0xff, 0x25});  // jmp [slot]
        stub.slot(Absolute32);
      }
      break;
    default:
      for (int i = given; i < given + zeros; i++) {
        appendRecord<uint32_t>(module.code, 0xd2800000 | uint32_t(i));  // mov xi, 0
      }
      stub.arm64Word(0x90000010, Arm64Page21);          // adrp x16, slot
      stub.arm64Word(0xf9400211, Arm64Load64Low12);     // ldr x17, [x16, slot]
      appendRecord<uint32_t>(module.code, 0xd61f0220);  // br x17
  }
  return place;
}

/// Where the table of addresses begins. Its entries stand behind it.
Id<LirSymbol> addressTable(ElfLinker& linker) {
  ObjectModule& module = linker.unit.module;
  if (!module.gotBaseSymbol) {
    module.gotBaseSymbol =
        lirAddSymbol(linker.unit.lir, Text(tableName), LirSymbolKind::Global, -1);
    int64_t place = padToAlignment(module.data, 8);
    appendU64(module.data, 0);
    defineSymbol(module, module.gotBaseSymbol, SectionKind::Data, place);
  }
  return module.gotBaseSymbol;
}

Id<LirSymbol> importName(ElfLinker& linker, std::string_view library, std::string_view name,
                         bool isNeeded) {
  LowIrModule& lir = linker.unit.lir;
  Id<LirSymbol> symbol = lirDeclareExternal(lir, Text(library), Text(name));
  LirExternal& external = lir.externals[Id<LirExternal>{lir.symbols[symbol].row}];
  external.weak = !isNeeded;
  return symbol;
}

/// Takes over a variable of a shared library with everybody who uses it.
ObjectSymbol copyVariable(ElfLinker& linker, const SystemDefinition& found) {
  SharedImports& imports = linker.unit.imports;
  std::vector<std::string_view> names = namesOfVariable(imports.system, found);
  for (const CopiedVariable& known : imports.variables) {
    if (known.names == names) return {SectionKind::ZeroInit, known.offset};
  }
  constexpr int64_t alignment = 32;  // of the largest variables that C libraries have
  ObjectSymbol place =
      placeBytes(linker.unit.module, SectionKind::ZeroInit, {}, found.symbol.size, alignment);
  imports.variables.push_back(
      {found.library, std::move(names), found.symbol.version, place.offset, found.symbol.size});
  return place;
}

/// A name that no member defines.
void resolveMissingName(ElfLinker& linker, const LibraryName& name, NameTarget& target) {
  auto uses = [&](FieldUse use) { return (target.uses & uint8_t(use)) != 0; };
  SystemLibraries& system = linker.unit.imports.system;
  if (name.text == tableName) {
    target.place = linker.unit.module.symbols[size_t(addressTable(linker).index)];
    return;
  }
  if (name.text == libraryHandleName) {
    target.place = {SectionKind::ZeroInit, reserveAligned(linker.unit.module, 8, 8)};
    return;
  }
  if (linker.architecture() == Architecture::Arm64) {
    Bytes& code = linker.unit.module.code;
    int64_t start = padToAlignment(code, 16);
    if (appendAtomicFunction(code, name.text)) {
      target.place = {SectionKind::Code, start};
      return;
    }
  }
  for (const ForwardedFunction& function : forwardedFunctions) {
    if (function.name != name.text) continue;
    SystemDefinition found = findSystemDefinition(system, function.target);
    if (found.library.empty()) break;
    Id<LirSymbol> import = importName(linker, found.library, function.target, true);
    target.place = appendStub(linker, import, function.given, function.zeros);
    return;
  }

  SystemDefinition found = findSystemDefinition(system, name.text);
  bool isCalledVariable = name.programSymbol && found.symbol.isData;
  if (found.library.empty() || isCalledVariable) {
    if (name.isNeeded) {
      bool isFirst = name.neededBy && linker.libraries.errors.empty();
      return reportUndefined(linker.libraries, name, isFirst ? passHint : "");
    }
    target.place = {SectionKind::Absolute, 0};
    return;
  }
  target.isVariable = found.symbol.isData;
  if (target.isVariable && !linker.isSharedObject && uses(FieldUse::Address)) {
    target.place = copyVariable(linker, found);
    return;
  }
  target.import = importName(linker, found.library, name.text, name.isNeeded);
  bool needsStub = uses(FieldUse::Address) || uses(FieldUse::Call) || name.programSymbol;
  if (needsStub && !target.isVariable) target.place = appendStub(linker, target.import);
}

void resolveName(ElfLinker& linker, Id<LibraryName> id) {
  const LibraryName& name = linker.libraries.names[id];
  NameTarget& target = linker.targets[id];
  const LibraryDefinition& definition = name.definition;
  if (definition.strength == DefinitionStrength::None) {
    resolveMissingName(linker, name, target);
  } else if (definition.strength == DefinitionStrength::Common) {
    target.place = placeBytes(linker.unit.module, SectionKind::ZeroInit, {}, definition.size,
                              definition.alignment);
  } else {
    const LoadedObject& object = linker.objects[*linker.objectOf.find(definition.member)];
    ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, definition.symbol);
    uint32_t section = sectionOf(object, symbol, definition.symbol);
    if (symbol.type() == ElfSymbolType::ChosenFunction) {
      reportMember(linker.libraries, definition.member,
                   joinTexts(" cannot be linked: it chooses the code of ", name.text,
                             " when the program starts (ifunc)"));
    } else if (section == absoluteSection) {
      target.place = {SectionKind::Absolute, symbol.value};
    } else {
      target.place = {object.places[section].section, object.places[section].offset + symbol.value};
    }
  }
  if (name.programSymbol && isLinked(target.place)) {
    defineSymbol(linker.unit.module, name.programSymbol, target.place.section, target.place.offset);
  }
}

void resolveNames(ElfLinker& linker) {
  linker.targets.growTo(linker.libraries.names.size(), {});
  for (Id<LibraryName> id : linker.libraries.names.ids()) {
    if (linker.libraries.names[id].isUsed) resolveName(linker, id);
  }
}

// --- Relocations ---

struct FieldTarget {
  Id<LirSymbol> symbol{};
  int64_t offset = 0;
};

FieldTarget targetAt(ElfLinker& linker, const ObjectSymbol& place) {
  CodegenUnit& unit = linker.unit;
  return {sectionStart(linker.libraries, unit.lir, unit.module, place.section), place.offset};
}

/// The place in the table that holds this address, or that of the import.
FieldTarget tableEntry(ElfLinker& linker, const ObjectSymbol& place, Id<LirSymbol> import = {}) {
  ObjectModule& module = linker.unit.module;
  addressTable(linker);
  int64_t& entry = import ? linker.tableEntries[{SectionKind::Undefined, import.index}]
                          : linker.tableEntries[{place.section, place.offset}];
  if (entry == 0) {
    int64_t word = linker.width().wordSize();
    entry = padToAlignment(module.data, word);
    appendLittleEndian(module.data, 0, word);
    if (import) {
      const LirSymbol& symbol = linker.unit.lir.symbols[import];
      linker.unit.imports.fields.push_back({SectionKind::Data, entry, {symbol.row}});
    } else {
      FieldTarget target = targetAt(linker, place);
      addRelocation(module, {SectionKind::Data, entry, word == 8 ? Absolute64 : Absolute32,
                             target.symbol, target.offset});
    }
  }
  return targetAt(linker, {SectionKind::Data, entry});
}

/// Without a base register the field holds the address of the entry itself.
bool hasBaseRegister(std::span<const uint8_t> code, uint64_t offset) {
  return offset == 0 || (code[offset - 1] & 0xc7) != 0x05;
}

struct Relocator {
  ElfLinker& linker;
  const LoadedObject& object;
  const ElfInputSection& section;
  ObjectSymbol place;  // of the section

  void report(const InputRelocation& row, std::string_view problem) const {
    reportMember(linker.libraries, object.member,
                 joinTexts(" cannot be linked: ", problem, symbolText(object, row.symbol)));
  }

  void add(const InputRelocation& row, RelocationKind kind, FieldTarget target) const {
    int64_t fromEnd = kind == PcRelative32 ? 4 : 0;
    addRelocation(linker.unit.module, {place.section, place.offset + int64_t(row.offset), kind,
                                       target.symbol, target.offset + row.addend + fromEnd});
  }

  void relocate(const InputRelocation& row) const {
    const FieldType* type = fieldType(linker.architecture(), row.type);
    if (type == nullptr) return;  // reported, or nothing to do
    RelocationKind kind = type->kind;
    if (type->use == FieldUse::Table) return add(row, kind, {addressTable(linker)});
    if (kind == GotRelative32) addressTable(linker);

    Id<LibraryName> name = object.names[row.symbol];
    NameTarget target;
    if (name) {
      target = linker.targets[name];
    } else if (row.symbol != 0) {
      ElfInputSymbol symbol = object.file.symbolAt(*object.symbols, row.symbol);
      uint32_t number = sectionOf(object, symbol, row.symbol);
      if (number == absoluteSection) {
        target.place = {SectionKind::Absolute, symbol.value};
      } else if (number < object.places.size() && isLinked(object.places[number])) {
        target.place = {object.places[number].section, object.places[number].offset + symbol.value};
      } else {
        // The frames of functions that another object has brought stay without a function.
        if (isFrameSection(object, section)) return;
        return report(row, "it refers to a part that is left out: ");
      }
    } else {
      target.place = {SectionKind::Absolute, 0};
    }

    if (type->use == FieldUse::Entry) {
      // Everybody has to see the same address.
      bool hasOwnAddress = !target.import || (!linker.isSharedObject && isLinked(target.place) &&
                                              (target.uses & uint8_t(FieldUse::Address)) != 0);
      if (hasOwnAddress && !isLinked(target.place)) return;  // undefined, and reported
      bool isPlain = kind == GotRelative32 && !hasBaseRegister(section.bytes, row.offset);
      // Some code reaches only what stands close to the start of the table.
      if (kind == Arm64TableLoad && !hasOwnAddress) {
        return add(row, kind, tableEntry(linker, {}, target.import));
      }
      return add(row, isPlain ? Absolute32 : kind,
                 hasOwnAddress ? tableEntry(linker, target.place) : FieldTarget{target.import});
    }
    if (linker.isSharedObject && type->use == FieldUse::Address) {
      bool isNarrow = kind == Absolute32 && linker.width().is64();
      if (isNarrow || (target.isVariable && kind != Absolute64 && kind != Absolute32)) {
        return report(row, "compile it with -fPIC; it has no room for the address of ");
      }
      if (target.import && (kind == Absolute64 || kind == Absolute32)) {
        const LirSymbol& import = linker.unit.lir.symbols[target.import];
        linker.unit.imports.fields.push_back(
            {place.section, place.offset + int64_t(row.offset), {import.row}, row.addend});
        return;
      }
    }
    if (isLinked(target.place)) add(row, kind, targetAt(linker, target.place));
  }
};

void relocateObjects(ElfLinker& linker) {
  for (const LoadedObject& object : linker.objects) {
    for (const ElfInputSection& table : object.file.sections) {
      if (!isRelocationTable(table) || !isLinked(object.places[table.info])) continue;
      Relocator relocator{linker, object, object.file.sections[table.info],
                          object.places[table.info]};
      visitRelocations(object, table, [&](const InputRelocation& row) {
        relocator.relocate(row);
        return true;
      });
    }
  }
}

/// False, and nothing has been linked, when the objects need frames.
bool linkObjects(CodegenUnit& unit, bool isSharedObject, bool linksFrames) {
  ElfLinker linker{unit, isSharedObject, linksFrames};
  StaticLibraries& libraries = linker.libraries;
  openStaticLibraries(libraries, unit.lir, unit.module);
  while (Id<LibraryMember> member = takeMember(libraries)) loadObject(linker, member);
  if (linker.needsFrames && !linksFrames) return false;
  if (libraries.errors.empty()) {
    placeSections(linker);
    resolveNames(linker);
  }
  if (libraries.errors.empty()) relocateObjects(linker);
  unit.errors.insert(unit.errors.end(), libraries.errors.begin(), libraries.errors.end());
  return true;
}

}  // namespace

void linkElfLibraries(CodegenUnit& unit, bool isSharedObject) {
  if (!linkObjects(unit, isSharedObject, false)) linkObjects(unit, isSharedObject, true);
}

}  // namespace rung
