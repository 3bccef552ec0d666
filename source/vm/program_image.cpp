/*
 * Turns a program image into bytes and back. Tables are stored by column: each field of all rows
 * forms a list with its own length. The writer and the reader name the same fields in the same
 * order, so a change to one needs the same change in the other and a new version. While reading,
 * errors collect in the reader's `failed` flag, and an image is handed out only after
 * validateProgramImage finds nothing wrong.
 */
#include "vm/program_image.h"

#include "support/hash.h"
#include "vm/bytecode_opcode.h"

namespace rung {
namespace {

constexpr uint32_t imageMagic = 0x31474d49;  // "IMG1"
constexpr uint64_t imageVersion = 3;

// Images hold the numbers of instructions. Who changes their list (or what one of them does) raises
// the version, and then enters the new hash here.
#define NAME(name) #name " "
// Covers the names in their order, so adding, renaming or moving an instruction changes the hash.
// A change in what an instruction does goes unnoticed here.
constexpr uint64_t instructionsHash = hashFnv1a(hashOffsetBasis, BYTECODE_OPCODES(NAME));
#undef NAME
static_assert(instructionsHash == 16897774555856919712u,
              "other instructions need another imageVersion");

void writeNumbers(ByteWriter& writer, const std::vector<int64_t>& numbers) {
  writer.writeU64(numbers.size());
  // Negative numbers pass through as two's complement: the codeStart -1 is written as 2^64 - 1,
  // and readNumbers turns it back into -1.
  for (int64_t number : numbers) writer.writeU64(uint64_t(number));
}

template <typename Row, typename Number>
void writeColumn(ByteWriter& writer, const std::vector<Row>& rows, Number Row::*field) {
  // Every column repeats the number of rows, which fillColumn compares with the first column.
  writer.writeU64(rows.size());
  for (const Row& row : rows) writer.writeU64(uint64_t(row.*field));
}

template <typename Row>
void writeTextColumn(ByteWriter& writer, const std::vector<Row>& rows, std::string Row::*field) {
  writer.writeU64(rows.size());
  for (const Row& row : rows) writer.writeString(row.*field);
}

void writeFixups(ByteWriter& writer, const std::vector<ImageFixup>& fixups) {
  writeColumn(writer, fixups, &ImageFixup::site);
  writeColumn(writer, fixups, &ImageFixup::kind);
  writeColumn(writer, fixups, &ImageFixup::value);
  writeColumn(writer, fixups, &ImageFixup::extra);
}

std::vector<int64_t> readNumbers(ByteReader& reader) {
  std::vector<uint64_t> words = reader.readU64List();
  return {words.begin(), words.end()};
}

/// The first column of a table makes the rows; the others must have as many entries.
template <typename Row, typename Number>
void readFirstColumn(ByteReader& reader, std::vector<Row>& rows, Number Row::*field) {
  // Rows are appended, so the table has to be empty before.
  for (uint64_t word : reader.readU64List()) rows.emplace_back().*field = Number(int64_t(word));
}

template <typename Row, typename Value, typename Values>
void fillColumn(ByteReader& reader, std::vector<Row>& rows, Value Row::*field, Values values) {
  // A column of another length fails the whole image but does not stop the reading;
  // readProgramImage looks at the flag at its end.
  if (values.size() != rows.size()) {
    reader.failed = true;
    return;
  }
  // The cast also makes fix-up kinds out of numbers, known or not. Unknown ones are left for
  // validateProgramImage to refuse.
  for (size_t i = 0; i < rows.size(); i++) rows[i].*field = Value(std::move(values[i]));
}

void readFixups(ByteReader& reader, std::vector<ImageFixup>& fixups) {
  readFirstColumn(reader, fixups, &ImageFixup::site);
  fillColumn(reader, fixups, &ImageFixup::kind, readNumbers(reader));
  fillColumn(reader, fixups, &ImageFixup::value, readNumbers(reader));
  fillColumn(reader, fixups, &ImageFixup::extra, readNumbers(reader));
}

}  // namespace

// Does not validate, so an unsound image is written as it stands. The parameterCount of functions
// is left out and reads back as 0.
Bytes writeProgramImage(const ProgramImage& image) {
  ByteWriter writer;
  writer.writeU32(imageMagic);
  writer.writeU64(imageVersion);
  std::string target[] = {image.platform, image.architecture};
  writer.writeStringList(target);
  writer.writeU64List(image.code);
  writeNumbers(writer, image.jumpTargetSites);
  writeNumbers(writer, image.functionRefSites);
  writeFixups(writer, image.codeFixups);
  writeColumn(writer, image.functions, &ImageFunction::codeStart);
  writeColumn(writer, image.functions, &ImageFunction::frameBytes);
  writeColumn(writer, image.functions, &ImageFunction::objectBytes);
  writeTextColumn(writer, image.functions, &ImageFunction::name);
  writeTextColumn(writer, image.imports, &ImageImport::library);
  writeTextColumn(writer, image.imports, &ImageImport::name);
  writer.writeBytes(image.data);
  writeFixups(writer, image.dataFixups);
  writer.writeU64(uint64_t(image.entryFunction));
  // `bytes` is a member, which a plain return would copy.
  return std::move(writer.bytes);
}

std::optional<ProgramImage> readProgramImage(std::span<const uint8_t> bytes) {
  ByteReader reader{bytes};
  // Tested before anything else, since the layout of the rest depends on the version.
  if (reader.readU32() != imageMagic || reader.readU64() != imageVersion) return {};
  std::vector<std::string> target = reader.readStringList();
  // Must come before the two elements are used, as damaged input may give fewer.
  if (target.size() != 2) return {};

  ProgramImage image;
  image.platform = target[0];
  image.architecture = target[1];
  image.code = reader.readU64List();
  image.jumpTargetSites = readNumbers(reader);
  image.functionRefSites = readNumbers(reader);
  readFixups(reader, image.codeFixups);
  readFirstColumn(reader, image.functions, &ImageFunction::codeStart);
  fillColumn(reader, image.functions, &ImageFunction::frameBytes, readNumbers(reader));
  fillColumn(reader, image.functions, &ImageFunction::objectBytes, readNumbers(reader));
  fillColumn(reader, image.functions, &ImageFunction::name, reader.readStringList());
  // The first column of this table is text, so the rows are made here instead of in
  // readFirstColumn, which takes numbers.
  for (std::string& library : reader.readStringList()) {
    image.imports.push_back({.library = std::move(library), .name = {}});
  }
  fillColumn(reader, image.imports, &ImageImport::name, reader.readStringList());
  std::span<const uint8_t> data = reader.readBytes();
  // A span owns nothing, so the image takes a copy of its own.
  image.data.assign(data.begin(), data.end());
  readFixups(reader, image.dataFixups);
  image.entryFunction = int64_t(reader.readU64());
  // Validation runs only on an image that was read completely.
  if (reader.failed || !validateProgramImage(image).empty()) return {};
  return image;
}

}  // namespace rung
