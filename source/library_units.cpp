// library_units PATH: compiles the core library for this machine and writes the file of units that
// the compiler carries.
#include "driver/target_build.h"
#include "platform/platform.h"
#include "support/product.h"
#include "support/text.h"

namespace {

/// What a parallel program finds out about the library is kept, too.
constexpr std::string_view programs[] = {
    R"(Main:
    init(args=[string]):
        pass
)",
    R"(Main:
    init(args=[string]):
        print(parallel [Main.size(word) for word in args])

    size(word=string) -> int:
        return length(word)
)",
};

int64_t writeLibraryUnits(const std::string& path) {
  using namespace rung;
  platform::ConsoleSink sink;
  Options options{.sink = &sink, .mode = BuildMode::BuildToFile};
  options.inputPath = joinTexts(path, sourceSuffix);
  Bytes units;
  for (std::string_view program : programs) {
    platform::writeWholeFile(options.inputPath, program, platform::WriteMode::Plain);
    TargetBuild build(options, "");
    build.libraryUnits = &units;
    if (int64_t code = runBuild(build); code != 0) return code;
  }
  return platform::writeWholeFile(path, textOf(units), platform::WriteMode::Plain) !=
         platform::FileCode::Ok;
}

}  // namespace

int main(int count, char** words) {
  using namespace rung;
  if (count != 2) return 2;
  platform::prepareProcess();
  platform::endProcess(platform::runOnLargeStack(size_t(1) << 30, [&] {
    platform::useSmallBlocks();
    return writeLibraryUnits(words[1]);
  }));
}
