#include "link/coff_libraries.h"

#include "link/coff_object_writer.h"
#include "link/coff_objects.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "support/text.h"

// Objects know two names for a function of a DLL: "f" is code that jumps to it, "__imp_f" a word
// that holds its address. Objects that expected a DLL and got a static library have the same two
// names.

namespace rung {
namespace {

using enum RelocationKind;

void placeSections(CoffLinker& linker) {
  for (CoffInput& object : linker.objects) {
    for (CoffInputSection& section : object.sections) {
      if (!isLinked(section.place)) continue;
      section.place = placeBytes(linker.unit.module, section.place.section, section.bytes,
                                 section.header.rawDataSize, alignmentOf(section));
    }
  }
}

// --- Names ---

ObjectSymbol appendCode(ObjectModule& module, std::initializer_list<int> code) {
  ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
  for (int value : code) module.code.push_back(uint8_t(value));
  return place;
}

/// Code that goes on at the address in the word of the import, if asked for with 0 as the second
/// argument.
ObjectSymbol appendStub(CoffLinker& linker, Id<LirSymbol> import, bool clearsSecond = false) {
  ObjectModule& module = linker.unit.module;
  if (linker.architecture() != Architecture::Arm64) {
    ObjectSymbol place = clearsSecond
                             ? appendCode(module, {0x31, 0xd2, 0xff, 0x25})  // xor edx, edx
                             : appendCode(module, {0xff, 0x25});             // jmp [word]
    addRelocation(module, {place.section, int64_t(module.code.size()),
                           linker.isX86() ? Absolute32 : PcRelative32, import});
    appendRecord<uint32_t>(module.code, 0);
    return place;
  }
  ObjectSymbol place = appendCode(module, {});
  if (clearsSecond) appendRecord<uint32_t>(module.code, 0xd2800001);  // mov x1, 0
  auto offset = int64_t(module.code.size());
  addRelocation(module, {place.section, offset, Arm64Page21, import});
  addRelocation(module, {place.section, offset + 4, Arm64Load64Low12, import});
  appendRecord<uint32_t>(module.code, 0x90000010);  // adrp x16, word
  appendRecord<uint32_t>(module.code, 0xf9400210);  // ldr x16, [x16, word]
  appendRecord<uint32_t>(module.code, 0xd61f0200);  // br x16
  return place;
}

ObjectSymbol placeOfName(CoffLinker& linker, std::string_view text);

/// Names that compilers use by themselves, and that every C program brings along.
ObjectSymbol makeCompilerName(CoffLinker& linker, std::string_view text) {
  ObjectModule& module = linker.unit.module;
  if (text == "_fltused" || text == "__fltused") {
    return {SectionKind::ZeroInit, reserveAligned(module, 8, 8)};
  }
  std::string_view cookie = linker.isX86() ? "___security_cookie" : "__security_cookie";
  if (text == cookie || text == coffName(linker.architecture(), "__stack_chk_guard")) {
    ObjectSymbol place{SectionKind::Data, padToAlignment(module.data, 8)};
    appendU64(module.data, linker.isX86() ? 0xbb40e64e : 0x2b992ddfa232);
    return place;
  }
  if (text == coffName(linker.architecture(), "__stack_chk_fail")) {
    if (linker.architecture() != Architecture::Arm64) {
      return appendCode(module, {0xb9, 2, 0, 0, 0, 0xcd, 0x29});  // mov ecx, 2; int 0x29
    }
    return appendCode(module, {0x40, 0, 0x80, 0x52, 0x60, 0, 0x3e, 0xd4});  // mov w0, 2; brk 0xf003
  }
  if (text == (linker.isX86() ? "@__security_check_cookie@4" : "__security_check_cookie")) {
    ObjectSymbol value = placeOfName(linker, cookie);
    Id<LirSymbol> data = sectionStart(linker.libraries, linker.unit.lir, module, value.section);
    if (linker.architecture() == Architecture::Arm64) {
      ObjectSymbol place{SectionKind::Code, padToAlignment(module.code, 16)};
      addRelocation(module, {place.section, place.offset, Arm64Page21, data, value.offset});
      addRelocation(module,
                    {place.section, place.offset + 4, Arm64Load64Low12, data, value.offset});
      for (uint32_t word : {0x90000010U,     // adrp x16, cookie
                            0xf9400210U,     // ldr x16, [x16, cookie]
                            0xeb10001fU,     // cmp x0, x16
                            0x54000041U,     // b.ne 1f
                            0xd65f03c0U,     // ret
                            0x52800040U,     // 1: mov w0, 2
                            0xd43e0060U}) {  // brk 0xf003
        appendRecord(module.code, word);
      }
      return place;
    }
    // cmp rcx, [cookie]; jne 1f; ret; 1: mov ecx, 2; int 0x29
    ObjectSymbol place = appendCode(
        module, {0x48, 0x3b, 0x0d, 0, 0, 0, 0, 0x75, 1, 0xc3, 0xb9, 2, 0, 0, 0, 0xcd, 0x29});
    addRelocation(module, {place.section, place.offset + 3,
                           linker.isX86() ? Absolute32 : PcRelative32, data, value.offset});
    if (linker.isX86()) place.offset++;  // without the prefix for 64 bits
    return place;
  }
  if (text != "___chkstk_ms") return {};
  // Touches every page below the stack pointer that the caller is about to take.
  if (linker.isX86()) {
    return appendCode(module, {0x51,                                // push ecx
                               0x50,                                // push eax
                               0x8d, 0x4c, 0x24, 0x0c,              // lea ecx, [esp+12]
                               0x3d, 0x00, 0x10, 0x00, 0x00,        // 1: cmp eax, 4096
                               0x72, 0x10,                          // jb 2f
                               0x81, 0xe9, 0x00, 0x10, 0x00, 0x00,  // sub ecx, 4096
                               0x83, 0x09, 0x00,                    // or dword [ecx], 0
                               0x2d, 0x00, 0x10, 0x00, 0x00,        // sub eax, 4096
                               0xeb, 0xe9,                          // jmp 1b
                               0x29, 0xc1,                          // 2: sub ecx, eax
                               0x83, 0x09, 0x00,                    // or dword [ecx], 0
                               0x58, 0x59, 0xc3});                  // pop eax; pop ecx; ret
  }
  return appendCode(module, {0x51,                                      // push rcx
                             0x50,                                      // push rax
                             0x48, 0x8d, 0x4c, 0x24, 0x18,              // lea rcx, [rsp+24]
                             0x48, 0x3d, 0x00, 0x10, 0x00, 0x00,        // 1: cmp rax, 4096
                             0x72, 0x12,                                // jb 2f
                             0x48, 0x81, 0xe9, 0x00, 0x10, 0x00, 0x00,  // sub rcx, 4096
                             0x83, 0x09, 0x00,                          // or dword [rcx], 0
                             0x48, 0x2d, 0x00, 0x10, 0x00, 0x00,        // sub rax, 4096
                             0xeb, 0xe6,                                // jmp 1b
                             0x48, 0x29, 0xc1,                          // 2: sub rcx, rax
                             0x83, 0x09, 0x00,                          // or dword [rcx], 0
                             0x58, 0x59, 0xc3});                        // pop rax; pop rcx; ret
}

/// The word of a function that a DLL of the system has; none when no DLL has it.
Id<LirSymbol> importFunction(CoffLinker& linker, std::string_view name) {
  WindowsFunction function =
      findWindowsFunction(linker.system, linker.architecture(), name, linker.libraries.errors);
  if (function.library.empty()) return {};
  return lirDeclareExternal(linker.unit.lir, Text(function.library), Text(function.name));
}

/// A word that holds the address of something in the program.
ObjectSymbol appendAddress(CoffLinker& linker, const ObjectSymbol& target) {
  ObjectModule& module = linker.unit.module;
  int64_t size = linker.isX86() ? 4 : 8;
  ObjectSymbol place{SectionKind::Data, padToAlignment(module.data, size)};
  appendLittleEndian(module.data, 0, size);
  addRelocation(module, {place.section, place.offset, linker.isX86() ? Absolute32 : Absolute64,
                         sectionStart(linker.libraries, linker.unit.lir, module, target.section),
                         target.offset});
  return place;
}

void resolveMissingName(CoffLinker& linker, const LibraryName& name, CoffTarget& target) {
  std::string_view text = name.text;
  if (text.starts_with(importPrefix)) {
    std::string_view function = text.substr(importPrefix.size());
    Id<LibraryName>* own = linker.libraries.nameOfText.find(function);
    if (own != nullptr &&
        linker.libraries.names[*own].definition.strength != DefinitionStrength::None) {
      target.place = appendAddress(linker, placeOfName(linker, function));
      return;
    }
    target.import = importFunction(linker, function);
  } else {
    target.place = makeCompilerName(linker, text);
    if (isLinked(target.place)) return;
    // Without a frame `longjmp` only restores the registers. It would otherwise unwind the stack by
    // tables that programs do not have.
    bool isJumpTarget = !linker.isX86() && (text == "_setjmp" || text == "_setjmpex");
    if (Id<LirSymbol> import = importFunction(linker, isJumpTarget ? "__intrinsic_setjmpex" : text))
      target.place = appendStub(linker, import, isJumpTarget);
  }
  if (target.import || isLinked(target.place)) return;
  if (!name.isNeeded) {
    target.place = {SectionKind::Absolute, 0};
    return;
  }
  std::string hint;
  if (linker.system.libraryOf.empty()) {
    hint = joinTexts(" (", windowsFolderVariable, " can name a folder with the DLLs of Windows)");
  } else if (text.find("__mingw_") != std::string_view::npos) {
    hint = " (libmingwex.a or libmingw32.a of MinGW has it)";
  }
  reportUndefined(linker.libraries, name, hint);
}

CoffTarget resolveName(CoffLinker& linker, Id<LibraryName> id, int depth = 0);

/// Where a symbol of the object stands, if its section is linked.
CoffTarget resolveSymbol(CoffLinker& linker, const CoffInput& object, int64_t index,
                         int depth = 0) {
  CoffWideSymbol symbol = object.symbolAt(index);
  if (symbol.section == coffAbsolute) return {{SectionKind::Absolute, symbol.value}};
  if (symbol.section > 0) {
    const ObjectSymbol& place = object.sections[size_t(symbol.section - 1)].place;
    if (!isLinked(place)) return {};
    return {{place.section, place.offset + symbol.value}};
  }
  Id<LibraryName> name = object.names[size_t(index)];
  // A name may stand for another one, and damaged files have rings.
  return name && depth < 8 ? resolveName(linker, name, depth + 1) : CoffTarget{};
}

CoffTarget resolveName(CoffLinker& linker, Id<LibraryName> id, int depth) {
  if (linker.targets[id].isResolved) return linker.targets[id];
  const LibraryName& name = linker.libraries.names[id];
  const LibraryDefinition& definition = name.definition;
  CoffTarget target;
  switch (definition.strength) {
    case DefinitionStrength::None: resolveMissingName(linker, name, target); break;
    case DefinitionStrength::Common:
      target.place = placeBytes(linker.unit.module, SectionKind::ZeroInit, {}, definition.size,
                                definition.alignment);
      break;
    case DefinitionStrength::Weak: {
      const CoffInput& object = linker.objects[*linker.objectOf.find(definition.member)];
      auto other = readRecord<uint32_t>(object.recordAt(definition.symbol + 1), 0);
      target = resolveSymbol(linker, object, other, depth);
      if (!isLinked(target.place) && !target.import) target.place = {SectionKind::Absolute, 0};
      break;
    }
    case DefinitionStrength::Strong: {
      const CoffInput& object = linker.objects[*linker.objectOf.find(definition.member)];
      target = resolveSymbol(linker, object, definition.symbol);
      break;
    }
  }
  target.isResolved = true;
  linker.targets[id] = target;
  if (name.programSymbol && isLinked(target.place)) {
    defineSymbol(linker.unit.module, name.programSymbol, target.place.section, target.place.offset);
  }
  return target;
}

ObjectSymbol placeOfName(CoffLinker& linker, std::string_view text) {
  Id<LibraryName> id = nameOf(linker.libraries, text);
  linker.targets.growTo(linker.libraries.names.size(), {});
  return resolveName(linker, id).place;
}

void resolveNames(CoffLinker& linker) {
  linker.targets.growTo(linker.libraries.names.size(), {});
  for (Id<LibraryName> id : linker.libraries.names.ids()) {
    if (linker.libraries.names[id].isUsed) resolveName(linker, id);
  }
}

// --- Relocations ---

/// The addend stands in the field itself.
int64_t readAddend(std::span<const uint8_t> bytes, size_t offset, const CoffField& type) {
  if (type.size == 8) return readRecord<int64_t>(bytes, offset);
  auto word = readRecord<uint32_t>(bytes, offset);
  auto field = [&](int start, int width) {
    return int64_t(uint64_t(word) << (64 - start - width)) >> (64 - width);
  };
  int64_t unsignedLow = word >> 10 & 0xfff;
  switch (type.kind) {
    case Arm64Branch26: return field(0, 26) * 4;
    case Arm64Immediate19: return field(5, 19) * 4;
    case Arm64Immediate14: return field(5, 14) * 4;
    case Arm64Page21:
    case Arm64Adr21: return field(5, 19) * 4 + (word >> 29 & 3);
    case Arm64AddLow12: return unsignedLow;
    case Arm64AccessLow12: {
      bool is128Bits = (word & 0x4800000) == 0x4800000 && word >> 30 == 0;
      return unsignedLow << (is128Bits ? 4 : word >> 30);
    }
    default: return int32_t(word) - type.fromEnd;
  }
}

void relocateSection(CoffLinker& linker, const CoffInput& object, const CoffInputSection& section) {
  CodegenUnit& unit = linker.unit;
  for (size_t at = 0; at < section.relocations.size(); at += sizeof(CoffRelocation)) {
    auto row = readRecord<CoffRelocation>(section.relocations, at);
    const CoffField* type = coffField(linker.architecture(), row.type);
    if (row.type == 0 || type == nullptr) continue;
    auto refuse = [&](std::string_view problem) {
      reportMember(linker.libraries, object.member,
                   joinTexts(" cannot be linked: ", problem, symbolText(object, row.symbol)));
    };
    Id<LibraryName> name = object.names[row.symbol];
    CoffTarget target = name ? linker.targets[name] : resolveSymbol(linker, object, row.symbol);
    if (!target.import && !isLinked(target.place)) {
      refuse("it refers to a part that is left out: ");
      continue;
    }
    bool isAbsolute = !target.import && target.place.section == SectionKind::Absolute;
    if (type->kind == Absolute32 && !linker.isX86() && !isAbsolute) {
      refuse("it has no room for the address of ");
      continue;
    }
    ObjectRelocation relocation{section.place.section, section.place.offset + row.offset,
                                type->kind, target.import,
                                readAddend(section.bytes, row.offset, *type)};
    if (!target.import) {
      relocation.target =
          sectionStart(linker.libraries, unit.lir, unit.module, target.place.section);
      relocation.addend += target.place.offset;
    }
    addRelocation(unit.module, relocation);
  }
}

}  // namespace

void linkCoffLibraries(CodegenUnit& unit) {
  CoffLinker linker{unit};
  StaticLibraries& libraries = linker.libraries;
  openStaticLibraries(libraries, unit.lir, unit.module);
  while (Id<LibraryMember> member = takeMember(libraries)) loadObject(linker, member);
  if (libraries.errors.empty()) {
    placeSections(linker);
    resolveNames(linker);
  }
  if (libraries.errors.empty()) {
    for (const CoffInput& object : linker.objects) {
      for (const CoffInputSection& section : object.sections) {
        if (isLinked(section.place)) relocateSection(linker, object, section);
      }
    }
  }
  unit.errors.insert(unit.errors.end(), libraries.errors.begin(), libraries.errors.end());
}

}  // namespace rung
