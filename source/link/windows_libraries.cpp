/*
 * Finds out which DLL offers a function by reading the export tables of a few DLLs from the folder
 * that an environment variable names. The first lookup loads the files into the `WindowsLibraries`
 * it is given; later ones only search the map that this filled. The function names in the map are
 * views into the file contents, so the files are kept beside it. Without the variable nothing is
 * read and nothing is added to the map.
 */
#include "link/windows_libraries.h"

#include "link/coff_format.h"
#include "support/bytes.h"
#include "support/product.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view libraryNames[] = {"kernel32.dll", "ucrtbase.dll", "ntdll.dll"};
// Larger than the size of a file can be, so the callers' test against `file.size()` catches it
// together with places behind the end.
constexpr size_t missing = ~size_t(0);

struct ExportReader {
  std::span<const uint8_t> file;
  size_t sections = 0;  // where their headers are
  size_t sectionCount = 0;

  /// The place in the file of an address from the image base.
  size_t placeOf(uint32_t address) const {
    for (size_t i = 0; i < sectionCount; i++) {
      auto section = readRecord<CoffSectionHeader>(file, sections + i * sizeof(CoffSectionHeader));
      uint32_t size = std::max(section.virtualSize, section.rawDataSize);
      if (address >= section.virtualAddress && address - section.virtualAddress < size) {
        // Address 0x3010 in a section that is loaded at 0x3000 and stored at 0x1800 gives 0x10 +
        // 0x1800 = 0x1810.
        return size_t(address - section.virtualAddress) + section.rawData;
      }
    }
    return missing;
  }
};

void readLibraries(WindowsLibraries& libraries, std::vector<std::string>& errors) {
  std::string folder = platform::environmentVariable(windowsFolderVariable).value_or("");
  if (folder.empty()) return;
  for (std::string_view library : libraryNames) {
    std::string path = joinTexts(folder, '/', library);
    platform::FileCode code{};
    const platform::FileView& file = libraries.files.emplace_back(path, &code);
    // A library that cannot be opened is passed over without an error; its functions are then just
    // not found.
    if (code != platform::FileCode::Ok) continue;
    std::vector<std::string_view> names;
    if (!readExportedNames(file.bytes(), names)) errors.push_back(path + " is damaged");
    // Names that were read before the damage showed are added all the same.
    for (std::string_view name : names) libraries.libraryOf.add(name, library);
  }
}

}  // namespace

const std::string windowsFolderVariable = joinTexts(variablePrefix, "WINDOWS_SYSTEM");

bool readExportedNames(std::span<const uint8_t> file, std::vector<std::string_view>& names) {
  constexpr uint16_t narrowImage = 0x10b;
  size_t header = readRecord<uint32_t>(file, 0x3c) + size_t(4);
  auto coff = readRecord<CoffFileHeader>(file, header);
  size_t optional = header + sizeof(CoffFileHeader);
  bool isNarrow = readRecord<uint16_t>(file, optional) == narrowImage;
  // In the narrow form the address of the table stands 16 bytes earlier.
  auto table = readRecord<uint32_t>(file, optional + (isNarrow ? 96 : 112));
  if (readRecord<uint32_t>(file, header - 4) != 0x4550) return false;
  // An image may offer nothing, which is no damage.
  if (table == 0) return true;
  ExportReader reader{file, optional + coff.optionalHeaderSize, coff.sectionCount};
  size_t place = reader.placeOf(table);
  if (place >= file.size()) return false;
  auto count = readRecord<uint32_t>(file, place + 24);
  size_t list = reader.placeOf(readRecord<uint32_t>(file, place + 32));
  // Dividing the bytes that are left avoids an overflow of `count * 4`: with 100 bytes behind
  // `list`, up to 25 names pass.
  if (count > 0 && (list >= file.size() || count > (file.size() - list) / 4)) return false;
  for (size_t i = 0; i < count; i++) {
    size_t name = reader.placeOf(readRecord<uint32_t>(file, list + i * 4));
    if (name >= file.size()) return false;
    std::string_view text = textOf(file.subspan(name));
    size_t length = text.find('\0');
    if (length == std::string_view::npos) return false;
    names.push_back(text.substr(0, length));
  }
  return true;
}

WindowsFunction findWindowsFunction(WindowsLibraries& libraries, Architecture architecture,
                                    std::string_view name, std::vector<std::string>& errors) {
  // The flag is set before reading, so a failed attempt is not repeated and its errors are
  // reported once.
  if (!std::exchange(libraries.isRead, true)) readLibraries(libraries, errors);
  if (architecture == Architecture::X86) {  // _Sleep@4
    if (name.starts_with(x86NamePrefix)) name.remove_prefix(x86NamePrefix.size());
    // "_Sleep@4" has become "Sleep@4" and now "Sleep". A name without '@' stays whole, as does one
    // that starts with it.
    if (size_t end = name.find('@'); end != 0) name = name.substr(0, end);
  }
  // Plain names like "open" are old; today's have a mark.
  for (std::string function :
       {std::string(name == "atexit" ? "_crt_atexit" : name), joinTexts('_', name)}) {
    // The name with an underscore gets its turn only when no library has the plain one.
    if (std::string_view* library = libraries.libraryOf.find(std::string_view(function))) {
      return {*library, std::move(function)};
    }
  }
  return {};
}

}  // namespace rung
