#include <gtest/gtest.h>

#include "link/codegen_unit.h"
#include "link/elf_writer.h"
#include "link/program_data.h"
#include "lir/low_ir_builder.h"
#include "lir/symbol_names.h"
#include "platform/platform.h"

namespace rung {
namespace {

constexpr LirValueType int64Type = LirValueType::Int64;
constexpr LirValueType pointerType = LirValueType::Pointer;
constexpr int64_t writeCall = 1;
constexpr int64_t exitCall = 231;

/// An image in a folder of its own, which other tools have read without a complaint.
struct ImageFile {
  std::string directory = platform::createPrivateDirectory(platform::temporaryDirectory(), "rung-");
  std::string path = directory + "/image";

  explicit ImageFile(const Bytes& image) {
    EXPECT_EQ(platform::writeWholeFile(path, textOf(image), platform::WriteMode::Executable),
              platform::FileCode::Ok);
    const std::string read =
        "test -z \"$({ readelf -a \"$0\" && objdump -x \"$0\"; } 2>&1 >/dev/null)\"";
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

  Program() {
    entry = lirNewFunction(module, Text(programEntryName), {pointerType}, LirValueType::None);
    lirSetFunction(module, entry);
  }
  Id<LirNode> number(int64_t value) { return lirIntConst(module, int64Type, value); }
  void systemCall(int64_t code, Id<LirNode> first, Id<LirNode> second = {},
                  Id<LirNode> third = {}) {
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
    lirUnreachable(module);
    CodegenUnit unit(module, {Platform::Linux, Architecture::X64});
    generateNativeCode(unit, entry);
    image = writeExecutableImage(unit, entry);
    errors = unit.errors;
    return platform::runProcess({ImageFile(image).path});
  }
  int segmentCount() const { return image[56]; }
};

}  // namespace

TEST(Link, StaticProgramRuns) {
  Program program;
  LowIrModule& module = program.module;
  Id<LirGlobal> text = lirNewGlobal(module, Text("text"), {'h', 'i', '\n'}, 0, 1, true);
  Id<LirGlobal> pointer = lirNewGlobal(module, Text("pointer"), Bytes(8), 8, 8, false);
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
  EXPECT_EQ(program.segmentCount(), 7);
}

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
  Bytes image = writeExecutableImage(unit, program.entry);
  ASSERT_GT(unit.module.code.size(), 0U);
  EXPECT_TRUE(std::equal(unit.module.code.begin(), unit.module.code.end(),
                         image.begin() + unit.codeOffset));
}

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

TEST(Link, WritesImagesForEveryMachine) {
  enum class Form { Static, DynamicWithThreads, Shared };
  for (Architecture architecture : {Architecture::X64, Architecture::Arm64, Architecture::X86}) {
    for (Form form : {Form::Static, Form::DynamicWithThreads, Form::Shared}) {
      SCOPED_TRACE(testing::Message() << architectureWord(architecture) << ' ' << int(form));
      LowIrModule lir;
      lir.usesThreads = form != Form::Static;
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
      EXPECT_EQ(readRecord<uint32_t>(module.data, 0),
                sectionAddress(image, SectionKind::ZeroInit) + 4);
      if (form == Form::Static && is64) {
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
  ImageFile file(image);
  EXPECT_EQ(writer.tables.movingAddresses.size(), 1U);
}

}  // namespace rung
