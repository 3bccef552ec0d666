/*
 * Builds the archive that linkers read to import from a DLL: three objects for the DLL as a whole,
 * then a short member for each function. The objects hang together by symbol names alone. The
 * descriptor has undefined references to the null descriptor and to the list ends, so a linker
 * that takes the first also looks for the other two. The architecture decides the width of the
 * words, the type of the relocations and how function names are decorated.
 */
#include "link/import_library.h"

#include "link/archive_writer.h"
#include "link/coff_object_writer.h"
#include "lir/symbol_names.h"
#include "support/text.h"

namespace rung {
namespace {

// Three objects bring the record by which the system finds the DLL, the end of the list of such
// records, and the ends of the DLL's own lists. Linkers sort their sections by what follows the
// "$", and add to the lists what the short members behind them name.

constexpr std::string_view nullDescriptor = "__NULL_IMPORT_DESCRIPTOR";
constexpr uint32_t tableData = CoffInitializedData | CoffReadable | CoffWritable;
constexpr uint32_t alignedTo2 = 0x200000, alignedTo4 = 0x300000, alignedTo8 = 0x400000;
constexpr int64_t descriptorSize = 20;

// The names come from the DLL's name, so that import libraries of several DLLs do not clash in one
// link. Definition and reference must use the same text.
struct ImportNames {
  std::string descriptor;
  std::string listEnds;
};

// Section 1 is the record itself, section 2 the file name. The record is all zeros here, and its
// three addresses are left to relocations.
Bytes writeDescriptor(Architecture architecture, std::string_view fileName,
                      const ImportNames& names) {
  // The type of an address from the image base.
  constexpr KindTable<Architecture, uint16_t> addressTypes({{Architecture::X64, 3},
                                                            {Architecture::X86, 7},
                                                            {Architecture::Arm64, 2},
                                                            {Architecture::Wasm32, 0}});
  uint16_t type = addressTypes[architecture];
  Bytes text;
  appendCString(text, fileName);
  // Keeps the length even, as the section is aligned to 2: "ab.dll" with its final zero has 7
  // bytes and gets an eighth.
  if (text.size() % 2 == 1) text.push_back(0);
  CoffObject object{.architecture = architecture};
  object.sections = {{".idata$2", tableData | alignedTo4, Bytes(descriptorSize)},
                     {".idata$6", tableData | alignedTo2, text}};
  auto reference = [&](std::string_view name, int16_t section, CoffStorage storage) {
    // A symbol that stands for a section carries the flags of that section as its value.
    uint32_t flags = storage == CoffStorage::Section ? tableData : 0;
    return object.addSymbol(name, {.value = flags, .section = section, .storage = storage});
  };
  reference(names.descriptor, 1, CoffStorage::External);
  reference(".idata$2", 1, CoffStorage::Section);
  uint32_t name = reference(".idata$6", 2, CoffStorage::Static);
  // This object has no sections 4 and 5. The undefined symbols refer to those that the linker
  // gathers from other members.
  uint32_t lookup = reference(".idata$4", coffUndefined, CoffStorage::Section);
  uint32_t addresses = reference(".idata$5", coffUndefined, CoffStorage::Section);
  reference(nullDescriptor, coffUndefined, CoffStorage::External);
  reference(names.listEnds, coffUndefined, CoffStorage::External);
  // The fields of the record: the DLL's name at 12, the lookup list at 0, the list of addresses at
  // 16.
  object.sections[0].relocations = {{12, name, type}, {0, lookup, type}, {16, addresses, type}};
  return writeCoffObject(object);
}

Bytes writeNullDescriptor(Architecture architecture) {
  CoffObject object{.architecture = architecture};
  object.sections = {{".idata$3", tableData | alignedTo4, Bytes(descriptorSize)}};
  object.addSymbol(nullDescriptor, {.section = 1});
  return writeCoffObject(object);
}

// A zero word ends each of the two lists. Its width must be that of the list's entries: 4 bytes on
// X86, otherwise 8.
Bytes writeListEnds(Architecture architecture, const ImportNames& names) {
  bool isNarrow = architecture == Architecture::X86;
  Bytes word(isNarrow ? 4 : 8);
  uint32_t flags = tableData | (isNarrow ? alignedTo4 : alignedTo8);
  CoffObject object{.architecture = architecture};
  object.sections = {{".idata$5", flags, word}, {".idata$4", flags, word}};
  object.addSymbol(names.listEnds, {.section = 1});
  return writeCoffObject(object);
}

/// Linkers make the code and the words for the function themselves.
Bytes writeFunction(Architecture architecture, std::string_view fileName, std::string_view name) {
  bool hasPrefix = architecture == Architecture::X86;
  Bytes member;
  // The size counts both strings with their final zeros: "first" from "a.dll" gives 5 + 5 + 2 =
  // 12.
  appendRecord(member, ShortImport{.machine = coffMachines[architecture],
                                   .dataSize = uint32_t(name.size() + fileName.size() + 2),
                                   .type = uint16_t(hasPrefix ? 8 : 4)});
  appendCString(member, name);
  appendCString(member, fileName);
  return member;
}

}  // namespace

Bytes writeImportLibrary(std::string_view fileName, std::span<const std::string> functions,
                         Architecture architecture) {
  // "small.dll" gives "small"; a name with another ending, such as ".DLL", stays whole.
  std::string_view stem =
      fileName.substr(0, fileName.size() - (fileName.ends_with(".dll") ? 4 : 0));
  ImportNames names{joinTexts("__IMPORT_DESCRIPTOR_", stem),
                    joinTexts("\x7f", stem, "_NULL_THUNK_DATA")};
  std::string member(fileName);
  std::vector<ArchiveMember> members = {
      {member, writeDescriptor(architecture, fileName, names), {names.descriptor}},
      {member, writeNullDescriptor(architecture), {std::string(nullDescriptor)}},
      {member, writeListEnds(architecture, names), {names.listEnds}}};
  for (const std::string& function : functions) {
    std::string name = coffName(architecture, function);
    // The index offers the member under both names, so it is found by code that reads the imported
    // address itself and by code that simply calls the function.
    members.push_back({member,
                       writeFunction(architecture, fileName, name),
                       {joinTexts(importPrefix, name), name}});
  }
  return writeCoffArchive(members);
}

}  // namespace rung
