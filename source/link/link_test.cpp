/*
 * Tests code generation and the writers of images, objects and archives together. Some tests build
 * a program with the functions for the low IR, let it run as a process and look at its exit code,
 * which needs Linux on x86-64. Others hand a small object module straight to a writer, for
 * machines and systems that need not be present, and let tools such as readelf, llvm-readobj and
 * lld-link read the result. Those tools must be installed under the names used here. Further tests
 * look into the unit after compiling, or at the error texts.
 */
#include <gtest/gtest.h>

#include "link/archive_writer.h"
#include "link/codegen_unit.h"
#include "link/coff_object_writer.h"
#include "link/elf_writer.h"
#include "link/import_library.h"
#include "link/macho_writer.h"
#include "link/pe_writer.h"
#include "link/program_data.h"
#include "lir/low_ir_builder.h"
#include "lir/runtime_functions.h"
#include "lir/symbol_names.h"
#include "platform/platform.h"
#include "support/hash.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr LirValueType int64Type = LirValueType::Int64;
constexpr LirValueType pointerType = LirValueType::Pointer;
// Both are numbers of Linux system calls on x86-64, so programs that use them run nowhere else.
constexpr int64_t writeCall = 1;
constexpr int64_t exitCall = 231;

/// An image in a folder of its own, which other tools have read without a complaint.
struct ImageFile {
  // Must be declared before `path`, which is initialised from it.
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  std::string path = directory + "/image";

  // `readers` is a shell command that finds the path of the image in `$0`. It may write further
  // files next to the image; they go away with the directory.
  explicit ImageFile(const Bytes& image,
                     const std::string& readers = "readelf -a \"$0\" && objdump -x \"$0\"") {
    EXPECT_EQ(platform::writeWholeFile(path, textOf(image), platform::WriteMode::Executable),
              platform::FileCode::Ok);
    // The order of the redirections matters: errors first go where the output went, into the text
    // that is tested, and then the output is dropped. So a mere warning fails the test, while the
    // exit codes of the tools do not count.
    std::string read = "test -z \"$({ " + readers + "; } 2>&1 >/dev/null)\"";
    EXPECT_EQ(platform::runProcess({"/bin/sh", "-c", read, path}), 0);
  }
  ~ImageFile() { platform::deleteTree(directory); }
};

/// A program whose entry function gets the first stack pointer and never returns.
struct Program {
  LowIrModule module;
  Id<LirFunction> entry{};
  Bytes image;
  std::vector<std::string> errors;

  // Leaves the entry as the current function, so that what a test builds next is put into it.
  Program() {
    entry = lirNewFunction(module, Text(programEntryName), {pointerType}, LirValueType::None);
    lirSetFunction(module, entry);
  }
  Id<LirNode> number(int64_t value) { return lirIntConst(module, int64Type, value); }
  void systemCall(int64_t code, Id<LirNode> first, Id<LirNode> second = {},
                  Id<LirNode> third = {}) {
    // The intrinsic gets the code and six arguments. Those that are not given, which includes ids
    // that are unset, become 0.
    Id<LirNode> zero = number(0);
    lirIntrinsic(
        module, LirIntrinsicKind::SystemCall, int64Type,
        {number(code), first, second ? second : zero, third ? third : zero, zero, zero, zero});
  }
  Id<LirNode> callPlatform(Id<LirSymbol> external, LirValueType result, LirValues arguments) {
    Id<LirNode> call = lirCallSymbol(module, external, result, arguments);
    lirSetCallConvention(module, call, LirCallConvention::Platform);
    return call;
  }
  /// Builds the program, runs it, and gives its exit code.
  int64_t run() {
    // Closes the entry function, which has no return. Tests that compile without run() have to do
    // this themselves.
    lirUnreachable(module);
    CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
    generateNativeCode(unit, entry);
    image = writeExecutableImage(unit, entry);
    errors = unit.errors;
    // The temporary ImageFile lives until the end of this statement, so the file is deleted after
    // the process has ended and not before.
    return platform::runProcess({ImageFile(image).path});
  }
  // The low byte of the count of program headers in a 64-bit ELF header. It can be read once run()
  // has filled `image`.
  int segmentCount() const { return image[56]; }
};

/// A module with one function, data that points to it, and imports from several libraries.
struct SmallModule {
  LowIrModule lir;
  ObjectModule module;
  Id<LirSymbol> function{};

  SmallModule(Architecture architecture, int libraryCount) {
    lir.fixedDataExports = true;
    for (int i = 0; i < libraryCount; i++) {
      std::string library = "library" + std::to_string(i);
      // Two externals per library, so that a writer has to group them: with 3 libraries there are
      // 6 externals, and the last is "library2_second".
      lirDeclareExternal(lir, Text(library), Text(library + "_first"));
      lirDeclareExternal(lir, Text(library), Text(library + "_second"));
    }
    // The row of -1 says that no function of the low IR stands behind the symbol. Its place comes
    // from defineSymbol below, 16 bytes into the code.
    function = lirAddSymbol(lir, Text("function"), LirSymbolKind::Function, -1);
    // Has to come after the symbols above, as the module gets its size from their number. A symbol
    // added later is undefined for it.
    module = newObjectModule(lir.symbols.size());
    module.code.resize(0x1234);
    module.data.resize(0x2000);
    module.zeroInitSize = 5;
    defineSymbol(module, function, SectionKind::Code, 16);
    RelocationKind pointer =
        architecture == Architecture::X86 ? RelocationKind::Absolute32 : RelocationKind::Absolute64;
    // The offsets 0x1ff8, 0x1000 and 8 fall, and they lie in two pages of 4096 bytes. A writer
    // that lists fields by page must cope with that order. With 8 bytes the first field ends
    // exactly at the end of the data, 0x2000.
    for (int64_t offset : {0x1ffc - 4, 0x1000, 8}) {
      addRelocation(module, {SectionKind::Data, offset, pointer, function});
    }
  }
};

/// The errors of a program for Windows that calls `part` in a library with this object, which gets
/// one more reference and a weak name for the symbol `meant`.
std::string linkWithReference(CoffRelocation reference, uint8_t meant) {
  CoffObject object;
  // Fills a further record: four bytes with the number, little-endian, and the rest with 0x55.
  // Code that takes such a record for a symbol therefore meets values that cannot be right.
  auto appendRecordOf = [&](uint8_t number) {  // as a symbol it would be in section 0x5555
    object.symbols.push_back(number);
    object.symbols.insert(object.symbols.end(), 3, 0);
    object.symbols.insert(object.symbols.end(), sizeof(CoffSymbol) - 4, 0x55);
  };
  object.sections = {{".text", CoffCode | CoffReadable, Bytes(16), -1, {reference}}};
  // Further records count as symbols in the numbering: "part" is 0, ".text" 1 with its record 2,
  // "weak" 3 with its record 4. So 2 and 4 are the middle of a symbol, and 5 does not exist. The
  // cases of RefusesDamagedObjects rely on these numbers.
  object.addSymbol("part", {.section = 1, .type = coffFunctionType});
  object.addSymbol(".text", {.section = 1, .storage = CoffStorage::Static, .furtherRecords = 1});
  appendRecordOf(0);
  object.addSymbol("weak", {.storage = CoffStorage::WeakExternal, .furtherRecords = 1});
  appendRecordOf(meant);
  ArchiveMember member{"part.o", writeCoffObject(object), {"part"}};
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  std::string path = directory + "/x.lib";
  platform::writeWholeFile(path, textOf(writeCoffArchive({&member, 1})),
                           platform::WriteMode::Plain);

  Program program;
  program.module.libraries.push_back(Text(path));
  // The call makes the linker look for `part` in the library; without it the member with the
  // reference under test would not be needed.
  Id<LirSymbol> part = lirAddSymbol(program.module, Text(joinTexts(cNamePrefix, "part")),
                                    LirSymbolKind::Library, -1);
  program.callPlatform(part, LirValueType::None, {});
  lirUnreachable(program.module);
  CodegenUnit unit(program.module, {Platform::Windows, Architecture::X64});
  generateNativeCode(unit, program.entry);
  writeExecutableImage(unit, program.entry);
  // The library has been read by now, so its directory can go.
  platform::deleteTree(directory);
  std::string errors;
  // Errors begin with the path of the library. Directory and slash are cut off, since the
  // directory has another name in each run, and "x.lib(part.o) ..." remains.
  for (const std::string& error : unit.errors) errors += error.substr(directory.size() + 1) + "; ";
  return errors;
}

/// What is wrong with the signature of a macOS program; nothing when the system would take it.
std::string signatureFault(const Bytes& file) {
  // The header and the load commands are little-endian, the signature is big-endian.
  auto little = [&](size_t at) { return readRecord<uint32_t>(file, at); };
  auto big = [&](size_t at) -> uint32_t { return readRecord<BigEndian<uint32_t>>(file, at); };
  // The commands begin behind the header of 32 bytes. Their number is at 16 and the size of all of
  // them at 20; the loop adds the size of each but the last and so stops at the last one.
  size_t command = 32;
  for (uint32_t left = little(16); left > 1; left--) command += little(command + 4);
  // Command 29 names the place of the signature and is 16 bytes long. It must end exactly where
  // the commands end.
  if (little(command) != 29 || command + 16 != 32 + little(20)) return "not the last command";
  // The signature has to be aligned to 16 and reach to the end of the file.
  size_t start = little(command + 8);
  if (start % 16 != 0 || start + little(command + 12) != file.size()) return "not the end";
  if (big(start) != 0xfade0cc0 || big(start + 4) != file.size() - start) return "not one blob";
  // The first entry of the blob's index tells at 16 how far the code directory is from the start
  // of the blob.
  size_t directory = start + big(start + 16);
  // The code directory must fill the rest of the file, and the number at 32 is where the signed
  // bytes end: right before the signature.
  if (big(directory) != 0xfade0c02 || big(directory + 4) != file.size() - directory ||
      big(directory + 32) != start) {
    return "no code directory";
  }
  // Rounded up, so that a part of a page counts: 5000 signed bytes make 2 pages. The hashes, 32
  // bytes for each page, must be the last thing in the file.
  size_t pages = (start + 4095) / 4096;
  size_t hashes = directory + big(directory + 16);
  if (big(directory + 28) != pages || hashes + pages * 32 != file.size()) return "missing pages";
  for (size_t page = 0; page < pages; page++) {
    // The last page is hashed only as far as the signature: with 5000 signed bytes, page 1 has
    // 5000 - 4096 = 904.
    size_t size = std::min<size_t>(4096, start - page * 4096);
    Sha256Digest digest = computeSha256(std::span(file).subspan(page * 4096, size));
    if (!std::equal(digest.begin(), digest.end(), file.begin() + ptrdiff_t(hashes + page * 32))) {
      return "page " + std::to_string(page) + " has another hash";
    }
  }
  return {};
}

}  // namespace

// Goes through several kinds of data at once: a constant text, a pointer that the linker must fill
// in, and a counter without contents that starts as zeros. The exit code is read back from the
// counter, so 42 shows that it can be written.
TEST(Link, StaticProgramRuns) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirGlobal> text = lirNewGlobal(module, Text("text"), {'h', 'i', '\n'}, 0, 1, true);
  Id<LirGlobal> pointer = lirNewGlobal(module, Text("pointer"), Bytes(8), 8, 8, false);
  // Points one byte into the text, so the program writes the two bytes "i\n". This makes use of
  // the addend of the relocation.
  lirAddGlobalRelocation(module, pointer, 0, module.globals[text].symbol, 1);
  Id<LirGlobal> counter = lirNewGlobal(module, Text("counter"), {}, 64, 16, false);

  Id<LirNode> loaded =
      lirLoad(module, pointerType, lirGlobalAddress(module, module.globals[pointer].symbol));
  program.systemCall(writeCall, program.number(1), loaded, program.number(2));
  Id<LirNode> place = lirGlobalAddress(module, module.globals[counter].symbol);
  lirStore(module, int64Type, program.number(42), place);
  program.systemCall(exitCall, lirLoad(module, int64Type, place));
  EXPECT_EQ(program.run(), 42);
  EXPECT_EQ(program.errors, std::vector<std::string>{});
  EXPECT_EQ(program.segmentCount(), 4);
}

// The text "17" is turned into a number by the C library and becomes the exit code, so both
// imported functions must have been bound. `exit` is declared with the mark "?" and can still be
// called, since the unmarked declaration of `atoll` loads the same library.
TEST(Link, LibraryOfTheSystemIsLoaded) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirGlobal> text = lirNewGlobal(module, Text("text"), {'1', '7', 0}, 0, 1, true);
  Id<LirSymbol> convert = lirDeclareExternal(module, Text("libc.so.6"), Text("atoll"));
  Id<LirSymbol> exit = lirDeclareExternal(module, Text("?libc.so.6"), Text("exit"));
  Id<LirNode> value = program.callPlatform(convert, int64Type,
                                           {lirGlobalAddress(module, module.globals[text].symbol)});
  program.callPlatform(exit, LirValueType::None, {value});
  EXPECT_EQ(program.run(), 17);
  // Three more than the 4 of the static programs in these tests.
  EXPECT_EQ(program.segmentCount(), 7);
}

// No unmarked declaration asks for the library here, so it is not loaded. The program ends with
// the contents of the import slot as its exit code: 0 means that nobody has filled the slot.
TEST(Link, MarkedLibrariesKeepAProgramStatic) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirSymbol> exit = lirDeclareExternal(module, Text("?libc.so.6"), Text("exit"));
  Id<LirNode> slot = lirLoad(module, int64Type, lirGlobalAddress(module, exit));
  program.systemCall(exitCall, slot);
  EXPECT_EQ(program.run(), 0);
  EXPECT_EQ(program.segmentCount(), 4);
}

TEST(Link, MissingSymbolsAreNamed) {
  Program program;
  LowIrModule& module = program.module;
  // A symbol of the kind `Library` has to be found in a static library, and this program names
  // none. Its address is wanted by the system call, which leads to the error.
  Id<LirSymbol> missing = lirAddSymbol(module, Text("lost"), LirSymbolKind::Library, -1);
  program.systemCall(exitCall, lirGlobalAddress(module, missing));
  lirUnreachable(module);
  CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
  generateNativeCode(unit, program.entry);
  writeExecutableImage(unit, program.entry);
  EXPECT_EQ(unit.errors, std::vector<std::string>{"undefined symbol lost"});
}

TEST(Link, TellsWhereTheImageHasTheCode) {
  Program program;
  program.systemCall(exitCall, program.number(0));
  lirUnreachable(program.module);
  CodegenUnit unit(program.module, {Platform::Linux, Architecture::X64});
  generateNativeCode(unit, program.entry);
  // Copied before the image is written, because that step may change the module. The comparison
  // below holds as long as no relocation patches the code.
  Bytes code = unit.module.code;
  Bytes image = writeExecutableImage(unit, program.entry);
  // Without this the comparison would pass for empty code.
  ASSERT_GT(code.size(), 0U);
  EXPECT_TRUE(std::equal(code.begin(), code.end(), image.begin() + unit.codeOffset));
}

// Only `used` is mentioned by a function; `target` is reached through the pointer in it. The
// globals are created in the opposite order, so the expected result cannot come from leaving them
// as they were.
TEST(Link, GlobalsFollowTheFunctionsThatUseThem) {
  Program program;
  LowIrModule& module = program.module;
  module.compactCalls = true;
  Id<LirGlobal> unused = lirNewGlobal(module, Text("unused"), {1}, 0, 1, true);
  Id<LirGlobal> target = lirNewGlobal(module, Text("target"), {1}, 0, 1, true);
  Id<LirGlobal> used = lirNewGlobal(module, Text("used"), Bytes(8), 0, 8, true);
  lirAddGlobalRelocation(module, used, 0, module.globals[target].symbol);
  lirGlobalAddress(module, module.globals[used].symbol);
  lirUnreachable(module);
  CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
  EXPECT_EQ(orderGlobals(unit), (std::vector{used, target, unused}));
}

// The loop is created before the shorter function but is expected behind it. The entry starts at 0
// and the loop at 32, and the shorter function takes the place at 16 that would otherwise be lost.
TEST(Link, ShortFunctionsFillTheRoomBeforeLoops) {
  Program program;
  LowIrModule& module = program.module;
  module.compactCalls = true;
  lirUnreachable(module);
  Id<LirFunction> loop = lirNewFunction(module, Text("rt_loop"), {}, LirValueType::None);
  lirSetFunction(module, loop);
  // A block that branches to itself: the smallest loop there is.
  Id<LirBlock> round = lirNewBlock(module);
  lirBranch(module, round);
  module.currentBlock = round;
  lirBranch(module, round);
  Id<LirFunction> shorter = lirNewFunction(module, Text("rt_shorter"), {}, LirValueType::None);
  lirSetFunction(module, shorter);
  lirReturn(module);
  CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
  generateNativeCode(unit, program.entry);
  auto placeOf = [&](Id<LirFunction> id) {
    return unit.module.symbols[size_t(module.functions[id].symbol.index)].offset;
  };
  EXPECT_EQ(placeOf(program.entry), 0);
  EXPECT_EQ(placeOf(shorter), 16);
  EXPECT_EQ(placeOf(loop), 32);
}

TEST(Link, PacksTheDataOfLargePrograms) {
  // The limit lies at 4096 bytes: `data` with 4088 and `pointer` with 8 reach it, 4087 and 8 stay
  // one below. The third case has enough data but no header, and then nothing may be packed.
  const struct {
    const char* name;
    size_t size;
    bool hasHeader, isPacked;
  } cases[] = {
      {"little data", 4087, true, false},
      {"enough data", 4088, true, true},
      {"no code that unpacks it", 4088, false, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    LowIrModule module;
    Id<LirFunction> function = lirNewFunction(module, Text("entry"), {}, LirValueType::None);
    lirSetFunction(module, function);
    lirReturn(module, {});
    Id<LirSymbol> external = lirDeclareExternal(module, Text("libc.so.6"), Text("exit"));
    Id<LirGlobal> data = lirNewGlobal(module, Text("data"), Bytes(c.size, 7), 0, 1, true);
    Id<LirGlobal> pointer = lirNewGlobal(module, Text("pointer"), Bytes(8), 0, 8, false);
    Id<LirGlobal> outside = lirNewGlobal(module, Text("outside"), Bytes(8), 0, 8, false);
    Id<LirGlobal> names = lirNewGlobal(module, Text(nameTableName), Bytes(16), 0, 8, true);
    // Both globals hold an address, but of different kinds. `pointer` refers to packed data and
    // can be packed with it, while `outside` refers to an external and must stay in the data
    // section.
    lirAddGlobalRelocation(module, pointer, 0, module.globals[data].symbol, 2);
    lirAddGlobalRelocation(module, outside, 0, external);
    Id<LirGlobal> header;
    if (c.hasHeader) header = lirNewGlobal(module, Text(dataImageName), Bytes(80), 0, 8, true);

    CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
    unit.packsData = true;
    generateNativeCode(unit, function);
    auto place = [&](Id<LirGlobal> id) {
      return unit.module.symbols[size_t(module.globals[id].symbol.index)];
    };
    // Packed globals have their place in the zeroed memory, where they are unpacked at the start.
    // This tells them from the others without a look at the packed bytes.
    SectionKind packed = SectionKind::ZeroInit;
    EXPECT_EQ(place(data).section == packed, c.isPacked);
    EXPECT_EQ(place(pointer).section == packed, c.isPacked);
    EXPECT_EQ(place(outside).section, SectionKind::Data);
    EXPECT_EQ(place(names).section, SectionKind::ReadOnlyData);
    // Without a header its id is unset, and `place` could not be asked for it.
    if (!c.hasHeader) continue;
    // Reads a word of 8 bytes from the header, which has ten of them and was created with zeros.
    auto word = [&](int64_t index) {
      return readRecord<int64_t>(unit.module.readOnlyData,
                                 size_t(place(header).offset + index * 8));
    };
    // 4096 bytes that are nearly all 7 shrink to less than 100. The second word is therefore small
    // but not 0 when the data is packed.
    EXPECT_EQ(word(1) > 0 && word(1) < 100, c.isPacked);
    EXPECT_EQ(word(5), c.isPacked ? 4096 : 0);  // the list of addresses follows the data
    EXPECT_EQ(word(3), c.isPacked ? 4096 + 3 : 0);
  }
}

// The entry calls `unpack` and `shared`, and `unpack` calls `shared` and `own`. With 8 bytes
// nothing is packed, so what is needed by unpacking alone has to disappear; with 4096 it has to
// stay.
TEST(Link, ProgramsWithoutPackedDataHaveNoCodeThatUnpacks) {
  for (size_t size : {8, 4096}) {
    SCOPED_TRACE(size);
    LowIrModule module;
    module.compactCalls = true;
    // Leaves the new function current and without an end, so the caller must add a lirReturn
    // before the next function is made.
    auto newCaller = [&module](std::string_view name, const std::vector<Id<LirFunction>>& callees) {
      Id<LirFunction> function = lirNewFunction(module, Text(name), {}, LirValueType::None);
      lirSetFunction(module, function);
      for (Id<LirFunction> callee : callees) lirCallFunction(module, callee, {});
      return function;
    };
    auto newData = [&module](std::string_view name, size_t bytes) {
      return module.globals[lirNewGlobal(module, Text(name), Bytes(bytes, 7), 0, 8, true)].symbol;
    };
    Id<LirSymbol> header = newData(dataImageName, 80);
    Id<LirSymbol> data = newData("data", size);
    // Nothing refers to this global, and being internal it cannot be wanted from outside, so it is
    // left out at both sizes.
    Id<LirSymbol> unused = newData("unused", size);
    lirSetSymbolFlag(module, unused, LirLinkage::Internal);
    Id<LirFunction> shared = newCaller("shared", {});
    lirReturn(module, lirGlobalAddress(module, data));
    Id<LirFunction> own = newCaller("own", {});
    lirReturn(module, lirGlobalAddress(module, header));
    Id<LirFunction> unpack = newCaller(runtimeLinkName(RuntimeFunction::UnpackData), {shared, own});
    lirReturn(module);
    Id<LirFunction> entry = newCaller("entry", {unpack, shared});
    lirReturn(module);

    CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
    unit.packsData = true;
    generateNativeCode(unit, entry);
    auto isPlaced = [&unit](Id<LirSymbol> symbol) {
      return unit.module.symbols[size_t(symbol.index)].section != SectionKind::Undefined;
    };
    // `shared` is also called by the entry and may not vanish with the code that unpacks. `unpack`
    // keeps its place at both sizes, since the entry still calls it.
    EXPECT_TRUE(isPlaced(module.functions[shared].symbol));
    EXPECT_TRUE(isPlaced(module.functions[unpack].symbol));
    // `own` is reached through `unpack` alone, and the header through `own` alone, so both depend
    // on whether data is packed.
    EXPECT_EQ(isPlaced(module.functions[own].symbol), size == 4096);
    EXPECT_EQ(isPlaced(header), size == 4096);
    EXPECT_FALSE(isPlaced(unused));
  }
}

TEST(Link, PacksNoMoreDataThanStartsTakeNoticeOf) {
  LowIrModule module;
  Id<LirFunction> function = lirNewFunction(module, Text("entry"), {}, LirValueType::None);
  lirSetFunction(module, function);
  lirReturn(module, {});
  // The sizes are tried in this order against a sum of 16384. After 8192, 8193 would make 16385
  // and is passed over; 8184 makes 16376; 9 would again be one too many; 8 reaches the limit
  // exactly, and nothing is left for the last 8. So a global that does not fit does not keep later
  // ones out.
  const struct {
    size_t size;
    bool isPacked;
  } data[] = {{8192, true}, {8193, false}, {8184, true}, {9, false}, {8, true}, {8, false}};
  std::vector<Id<LirGlobal>> globals;
  for (const auto& d : data) {
    Text name(joinTexts("data", globals.size()));
    globals.push_back(lirNewGlobal(module, name, Bytes(d.size, 7), 0, 1, true));
    // Data outside that points into the packed data finds it there.
    lirAddGlobalRelocation(module, globals.back(), 0, module.globals[globals[0]].symbol);
  }
  lirNewGlobal(module, Text(dataImageName), Bytes(80), 0, 8, true);
  CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
  unit.packsData = true;
  generateNativeCode(unit, function);
  for (size_t i = 0; i < globals.size(); i++) {
    SCOPED_TRACE(data[i].size);
    ObjectSymbol symbol = unit.module.symbols[size_t(module.globals[globals[i]].symbol.index)];
    EXPECT_EQ(symbol.section == SectionKind::ZeroInit, data[i].isPacked);
  }
}

// Combines three machines with three forms of an ELF file. ImageFile lets readelf and objdump look
// at each, so a header that does not suit the machine shows up as a complaint.
TEST(Link, WritesImagesForEveryMachine) {
  enum class Form { Static, DynamicWithThreads, Shared };
  for (Architecture architecture : {Architecture::X64, Architecture::Arm64, Architecture::X86}) {
    for (Form form : {Form::Static, Form::DynamicWithThreads, Form::Shared}) {
      SCOPED_TRACE(testing::Message() << architectureWord(architecture) << ' ' << int(form));
      LowIrModule lir;
      lir.usesThreads = form != Form::Static;
      // An external makes the image dynamic, so the static form may not have one.
      if (form != Form::Static) lirDeclareExternal(lir, Text("libc.so.6"), Text("exit"));
      Id<LirSymbol> symbol = lirAddSymbol(lir, Text("symbol"), LirSymbolKind::Global, -1);
      ObjectModule module = newObjectModule(lir.symbols.size());
      module.code.resize(100);
      module.data.resize(8);
      module.zeroInitSize = 16;
      defineSymbol(module, symbol, SectionKind::ZeroInit, 4);
      bool is64 = architecture != Architecture::X86;
      RelocationKind pointer = is64 ? RelocationKind::Absolute64 : RelocationKind::Absolute32;
      addRelocation(module, {SectionKind::Data, 0, pointer, symbol});
      ImageLayout image{.lir = lir, .module = module};
      ElfWriter writer{.image = image,
                       .architecture = architecture,
                       .isSharedObject = form == Form::Shared,
                       .sharedName = "libsymbol.so"};
      ImageFile file(writeElfImage(writer));
      EXPECT_EQ(image.errors, std::vector<std::string>{});
      // Writing the image also fills in the module, so the field can be read there. Its low four
      // bytes are enough on all three machines as long as the addresses are below 4 GiB. The 4 is
      // the offset of the symbol in its section.
      EXPECT_EQ(readRecord<uint32_t>(module.data, 0),
                sectionAddress(image, SectionKind::ZeroInit) + 4);
      if (form == Form::Static && is64) {
        // The first address fits a file header of 64 bytes and four program headers of 56: 64 + 4
        // * 56 = 0x120 behind 0x400000. The 32-bit headers have other sizes, so X86 is not
        // compared.
        EXPECT_EQ(image.sectionAddresses,
                  (std::array<int64_t, 4>{0x400120, 0x410190, 0x4201a0, 0x4201b0}));
      }
    }
  }
}

TEST(Link, SharedObjectsHaveSectionHeaders) {
  LowIrModule module;
  Id<LirFunction> function = lirNewFunction(module, Text("answer"), {}, int64Type);
  lirSetFunction(module, function);
  lirReturn(module, lirIntConst(module, int64Type, 42));
  Id<LirGlobal> pointer = lirNewGlobal(module, Text("pointer"), Bytes(8), 0, 8, false);
  lirAddGlobalRelocation(module, pointer, 0, module.functions[function].symbol);
  CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
  generateNativeCode(unit, function);
  ImageLayout layout{.lir = module, .module = unit.module};
  ElfWriter writer{.image = layout,
                   .isSharedObject = true,
                   .sharedName = "libanswer.so",
                   .exports = {{"answer", module.functions[function].symbol}}};
  Bytes image = writeElfImage(writer);
  EXPECT_EQ(layout.errors, std::vector<std::string>{});
  // Section headers that do not agree with the file would make the default tools complain.
  ImageFile file(image);
  // The field in `pointer` holds an address inside the library, which is unknown until it is
  // loaded, so one relocation is left for the system.
  EXPECT_EQ(writer.tables.relocations.size(), 1U);
}

TEST(Link, WritesWindowsImages) {
  for (Architecture architecture : {Architecture::X64, Architecture::Arm64, Architecture::X86}) {
    for (bool isLibrary : {false, true}) {
      for (int libraryCount : {0, 3}) {
        SCOPED_TRACE(testing::Message() << architectureWord(architecture) << isLibrary);
        SmallModule program(architecture, libraryCount);
        ImageLayout image{.lir = program.lir, .module = program.module};
        PeWriter writer{.image = image, .architecture = architecture};
        if (isLibrary) {
          writer.libraryName = "small.dll";
          // Given in the wrong order on purpose of the check below: the system searches the names
          // of exports by halves and needs them sorted.
          writer.exports = {{"second", program.function}, {"first", program.function}};
        } else {
          writer.entry = program.function;
        }
        std::string read =
            "llvm-readobj-19 --file-headers --sections --coff-imports --coff-exports "
            "--coff-basereloc \"$0\" > \"$0.txt\"";
        ImageFile file(writePeImage(writer), read);
        EXPECT_EQ(image.errors, std::vector<std::string>{});
        std::string text = platform::readWholeFile(file.path + ".txt").value_or("");
        // A part that is missing gives `npos`, the largest number. "Less than" would then hold for
        // a missing second name, so its presence is checked separately below.
        auto place = [&](const char* part) { return text.find(part); };
        size_t missing = std::string::npos;
        if (isLibrary) {
          EXPECT_LT(place("Name: first"), place("Name: second"));
        } else {
          EXPECT_LT(place("AmdPowerXpress"), place("NvOptimus"));
        }
        EXPECT_NE(place(isLibrary ? "second" : "NvOptimusEnablement"), missing);
        // Imports are listed for 3 libraries, and with 0 there may be none.
        EXPECT_EQ(place("library2_second") != missing, libraryCount > 0);
        // The three pointers in the data need base relocations: HIGHLOW is the type for fields of
        // 32 bits, DIR64 for those of 64 bits.
        EXPECT_NE(place(architecture == Architecture::X86 ? "HIGHLOW" : "DIR64"), missing);
      }
    }
  }
}

TEST(Link, LinkersOfWindowsTakeLibraries) {
  // A library whose file has a long name, and more relocations than a section header can count.
  constexpr int64_t references = 70'000;
  for (Architecture architecture : {Architecture::X64, Architecture::Arm64, Architecture::X86}) {
    SCOPED_TRACE(architectureWord(architecture));
    SmallModule program(architecture, 1);
    // The first external, "library0_first". Under its new link name the data refers to the word
    // with the imported address, which the linker finds through the import library.
    Id<LirSymbol> imported = program.lir.externals[Id<LirExternal>{0}].symbol;
    lirSetLinkName(program.lir, imported,
                   Text("__imp_" + coffName(architecture, "library0_first")));
    // The new fields begin at 8 * 0x1000 = 0x8000, well behind the three pointers that SmallModule
    // has put into the first 0x2000 bytes, so that no two fields overlap.
    program.module.data.resize(8 * (references + 0x2000));
    bool isNarrow = architecture == Architecture::X86;
    for (int64_t i = 0; i < references; i++) {
      addRelocation(program.module,
                    {SectionKind::Data, 8 * (i + 0x1000),
                     isNarrow ? RelocationKind::Absolute32 : RelocationKind::Absolute64, imported});
    }
    std::vector<std::string> errors;
    std::string name = coffName(architecture, "offered");
    ArchiveMember member{"a_long_member_name.obj",
                         writeCoffLibraryObject(program.lir, program.module, architecture,
                                                {{"offered", program.function}}, errors),
                         {name}};
    EXPECT_EQ(errors, std::vector<std::string>{});
    // Offers two functions, though the object uses just one. llvm-ar must be able to list the
    // archive before it goes to the linker.
    ImageFile imports(
        writeImportLibrary("a_long_library_name.dll",
                           std::vector<std::string>{"other", "library0_first"}, architecture),
        "llvm-ar-19 t \"$0\"");
    std::string machine = isNarrow ? "x86" : std::string(architectureWord(architecture));
    // The shell goes to the directory of this file, where it is called `image`, and copies the
    // import library there. `/include:` asks for the exported function; nothing else would make
    // the linker take the member out of the archive. What llvm-readobj prints is kept for the
    // checks below.
    ImageFile library(writeCoffArchive({&member, 1}),
                      joinTexts("cd \"$(dirname \"$0\")\" && cp ", imports.path,
                                " imports.lib && lld-link-19 /dll /noentry /nodefaultlib /machine:",
                                machine, " /include:", name,
                                " image imports.lib /out:image.dll && llvm-readobj-19 "
                                "--coff-imports --coff-basereloc image.dll > image.txt"));
    std::string text = platform::readWholeFile(library.directory + "/image.txt").value_or("");
    EXPECT_NE(text.find("Name: a_long_library_name.dll"), std::string::npos);
    EXPECT_NE(text.find("Symbol: library0_first"), std::string::npos);
    // A function that is offered but not used must not become an import of the DLL.
    EXPECT_EQ(text.find("Symbol: other"), std::string::npos);
    int64_t moving = 0;
    for (size_t at = 0;
         (at = text.find(isNarrow ? "Type: HIGHLOW" : "Type: DIR64", at)) != std::string::npos;
         at++) {
      moving++;
    }
    // All 70000 new fields and the 3 of SmallModule. A count cut to 16 bits would lose some of
    // them.
    EXPECT_EQ(moving, references + 3);
  }
}

TEST(Link, WritesSignedMacOsImages) {
  for (Architecture architecture : {Architecture::X64, Architecture::Arm64}) {
    // With 20 libraries the last has a number above 15, the most that fits into the same byte as
    // its bind opcode, so the longer form is needed too.
    for (int libraryCount : {0, 20}) {
      SCOPED_TRACE(testing::Message() << architectureWord(architecture) << libraryCount);
      SmallModule program(architecture, libraryCount);
      ImageLayout image{.lir = program.lir, .module = program.module};
      // The entry is 16 bytes into the code, where SmallModule has its function.
      MachOWriter writer{.image = image, .architecture = architecture, .entryOffset = 16};
      Bytes bytes = writeMachOImage(writer);
      EXPECT_EQ(image.errors, std::vector<std::string>{});
      EXPECT_EQ(signatureFault(bytes), "");
      std::string read =
          "llvm-objdump-19 --macho --private-headers --bind --rebase --exports-trie \"$0\" > "
          "\"$0.txt\"";
      ImageFile file(bytes, read);
      std::string text = platform::readWholeFile(file.path + ".txt").value_or("");
      EXPECT_NE(text.find("__mh_execute_header"), std::string::npos);
      EXPECT_EQ(text.find("library19 _library19_second") != std::string::npos, libraryCount > 0);
      // Byte 5000 lies in page 1, which goes from 4096 to 8191. One changed bit must be noticed
      // there, which also shows that signatureFault really compares the hashes.
      bytes[5000] ^= 1;
      EXPECT_EQ(signatureFault(bytes), "page 1 has another hash");
    }
  }
}

TEST(Link, RefusesDamagedObjects) {
  // The type for a distance of 32 bits on x86-64. Its field has 4 bytes, so in a section of 16
  // bytes offset 12 is the last that fits, and 13 reaches out by one.
  constexpr uint16_t distance = 4;
  const std::string damaged = "x.lib(part.o) is damaged; ";
  // A reference consists of offset, symbol and type; the numbers of the symbols are those given in
  // linkWithReference. An empty text means that the program must link without an error.
  const struct {
    const char* name;
    CoffRelocation reference;
    uint8_t meant = 0;  // by the weak name
    std::string errors;
  } cases[] = {
      {"a whole object", {12, 3, distance}, 0, ""},
      {"a field that reaches out of its section", {13, 0, distance}, 0, damaged},
      {"a symbol that does not exist", {0, 5, distance}, 0, damaged},
      {"the middle of a symbol", {0, 2, distance}, 0, damaged},
      {"a name that stands for itself is like a missing one", {0, 3, distance}, 3, ""},
      {"a name that stands for the middle of a symbol", {0, 3, distance}, 2, damaged},
      {"an unknown way to refer",
       {0, 0, 99},
       0,
       "x.lib(part.o) cannot be linked: it refers to part in an unknown way (type 99); "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(linkWithReference(c.reference, c.meant), c.errors);
  }
}

TEST(Link, RefusesWhatNoImageCanHold) {
  // Each case adds one field that cannot be filled in to a module that is otherwise in order.
  // `error` is a part of the expected text, as the rest may depend on the platform.
  const struct {
    const char* name;
    RelocationKind kind;
    SectionKind section;
    bool isDefined;
    std::string_view error;
    bool onlyOnMacOs = false;
  } cases[] = {
      {"a short address", RelocationKind::Absolute32, SectionKind::Data, true, "-fPIC"},
      {"a table that is missing", RelocationKind::GotRelative32, SectionKind::Code, true,
       "unknown kind"},
      {"a symbol that is missing", RelocationKind::PcRelative32, SectionKind::Code, false,
       "undefined symbol lost"},
      {"an address in the code", RelocationKind::Absolute64, SectionKind::Code, true,
       "cannot hold addresses", true},
  };
  for (const auto& c : cases) {
    for (Platform platform : {Platform::Linux, Platform::Windows, Platform::MacOs}) {
      SCOPED_TRACE(testing::Message() << c.name << ' ' << platformWord(platform));
      SmallModule program(Architecture::X64, 1);
      // Added after the object module was made, so the module has no entry for it and
      // symbolAddress reports it as undefined.
      Id<LirSymbol> lost = lirAddSymbol(program.lir, Text("lost"), LirSymbolKind::Library, -1);
      addRelocation(program.module, {c.section, 32, c.kind, c.isDefined ? program.function : lost});
      ImageLayout image{.lir = program.lir, .module = program.module};
      if (platform == Platform::Windows) {
        PeWriter writer{.image = image, .entry = program.function};
        writePeImage(writer);
      } else if (platform == Platform::MacOs) {
        MachOWriter writer{.image = image};
        writeMachOImage(writer);
      } else {
        // Has to be a shared object: an address of 32 bits is refused where the system may choose
        // the place of the image.
        ElfWriter writer{.image = image, .isSharedObject = true};
        writeElfImage(writer);
      }
      // An address of 64 bits in the code is refused on macOS; the other two writers must accept
      // the same module.
      if (c.onlyOnMacOs && platform != Platform::MacOs) {
        EXPECT_EQ(image.errors, std::vector<std::string>{});
        continue;
      }
      // Exactly one error, so the same field may not be reported twice. The test has to stop here
      // if there is none, because the next line reads the first.
      ASSERT_EQ(image.errors.size(), 1U);
      EXPECT_NE(image.errors[0].find(c.error), std::string::npos) << image.errors[0];
    }
  }
}

}  // namespace rung
