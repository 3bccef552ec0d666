#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "support/bytes.h"

namespace rung {

/// Every image is made for this one target, whatever the host is.
constexpr std::string_view imagePlatform = "linux";
constexpr std::string_view imageArchitecture = "x64";

constexpr std::string_view imageSuffix = ".image";

/// What the loader writes into a word of the code or the data.
enum class ImageFixupKind : int64_t {
  DataAddress = 0,    // an address in the data area; `extra` is the offset
  FunctionEntry = 1,  // the address of the table entry of function `value`, plus `extra`
  CodeAddress = 3,    // the address of the first code word, plus `extra`
};

struct ImageFixup {
  int64_t site = 0;  // a position in the code, or a byte offset in the data
  ImageFixupKind kind = ImageFixupKind::DataAddress;
  int64_t value = 0;
  int64_t extra = 0;

  friend bool operator==(const ImageFixup&, const ImageFixup&) = default;
};

constexpr int64_t maximumFrameBytes = 65536;
constexpr int64_t maximumObjectBytes = 0x100'0000;

struct ImageFunction {
  int64_t codeStart = -1;      // position of its first instruction, -1 without code
  int64_t frameBytes = 0;      // 8 for each slot
  int64_t objectBytes = 0;     // its stack objects, which lie above the slots
  std::string name;            // link name, for messages
  int64_t parameterCount = 0;  // not stored in files

  friend bool operator==(const ImageFunction&, const ImageFunction&) = default;
};

struct ImageImport {
  std::string library;  // `vm` or `system`
  std::string name;

  friend bool operator==(const ImageImport&, const ImageImport&) = default;
};

/// A whole program for the virtual machine. Positions in the code count 64-bit words.
struct ProgramImage {
  std::string platform;
  std::string architecture;
  std::vector<uint64_t> code;             // all functions, one after another
  std::vector<int64_t> jumpTargetSites;   // words that hold a position in the code
  std::vector<int64_t> functionRefSites;  // words that hold the index of a function
  std::vector<ImageFixup> codeFixups;
  std::vector<ImageFunction> functions;
  std::vector<ImageImport> imports;
  Bytes data;  // initial bytes of the data area
  std::vector<ImageFixup> dataFixups;
  int64_t entryFunction = 0;

  friend bool operator==(const ProgramImage&, const ProgramImage&) = default;
};

Bytes writeProgramImage(const ProgramImage& image);

/// Nothing when the bytes are not a sound image: one that this returns can be run without harm to
/// the host, whoever wrote it.
std::optional<ProgramImage> readProgramImage(std::span<const uint8_t> bytes);

/// The first thing that is wrong with the image, or an empty text.
std::string validateProgramImage(const ProgramImage& image);

}  // namespace rung
