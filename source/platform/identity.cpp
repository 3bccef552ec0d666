/*
 * Reads the build ID of the running program from its loaded segments, and checks who owns a
 * directory. `dl_iterate_phdr` hands the program headers to `visitProgram`, which searches each
 * note segment with `findIdentity`.
 */
#include "platform/identity.h"

#include <link.h>
#include <sys/stat.h>
#include <unistd.h>

#include <bit>
#include <cstring>

namespace rung::platform {
namespace {

/// The identity among the notes of a segment.
std::string findIdentity(const char* notes, size_t size) {
  // Names and contents are padded to four bytes: 5 becomes 8.
  auto padded = [](size_t length) { return (length + 3) & ~size_t(3); };
  size_t at = 0;
  while (at + sizeof(ElfW(Nhdr)) <= size) {
    ElfW(Nhdr) note;
    std::memcpy(&note, notes + at, sizeof(note));
    size_t name = at + sizeof(note);
    size_t contents = name + padded(note.n_namesz);
    at = contents + padded(note.n_descsz);
    bool isIdentity = note.n_type == NT_GNU_BUILD_ID && note.n_namesz == 4;
    // The end is checked before the name is compared, so a note that runs past the segment is not
    // read. The 4 bytes include the null behind "GNU".
    if (isIdentity && at <= size && std::memcmp(notes + name, "GNU", 4) == 0) {
      return {notes + contents, note.n_descsz};
    }
  }
  return {};
}

/// The program itself comes first; the libraries behind it do not count.
int visitProgram(dl_phdr_info* program, size_t, void* result) {
  for (int i = 0; i < program->dlpi_phnum; i++) {
    const ElfW(Phdr)& segment = program->dlpi_phdr[i];
    if (segment.p_type != PT_NOTE) continue;
    const char* notes = std::bit_cast<const char*>(program->dlpi_addr + segment.p_vaddr);
    std::string found = findIdentity(notes, segment.p_memsz);
    if (!found.empty()) *static_cast<std::string*>(result) = found;
  }
  // A value other than 0 ends the iteration after the first object.
  return 1;
}

}  // namespace

std::string buildIdentity() {
  std::string result;
  dl_iterate_phdr(visitProgram, &result);
  return result;
}

bool isOwnDirectory(const std::string& path) {
  struct stat information {};
  // The mask 022 covers writing by group and others.
  return lstat(path.c_str(), &information) == 0 && S_ISDIR(information.st_mode) &&
         information.st_uid == geteuid() && (information.st_mode & 022) == 0;
}

}  // namespace rung::platform
