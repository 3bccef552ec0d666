/*
 * Answers questions about a loaded program that depend on its target: whether it carries the name
 * table, whether it needs a pass for threads, and whether it calls foreign functions the target
 * lacks. The first two read the compilation context and the build's options and change nothing.
 * The last one walks the libraries of the intermediate program, reports an error at a call of each
 * refused library, and prints the diagnostics itself when the build has to stop.
 */
#include "driver/code_generation_checks.h"

#include "driver/diagnostics_summary.h"
#include "driver/output_files.h"
#include "driver/target_build.h"
#include "ir/foreign_libraries.h"
#include "model/declaration_queries.h"
#include "support/text.h"

namespace rung {
namespace {

constexpr std::string_view nameTablePackage = "loader";
constexpr std::string_view nameTableDeclaration = "UnitLoader";
constexpr std::string_view onlyOnPages = "can be called only on the web";
constexpr std::string_view notOnPages = "cannot be called on the web";

bool isNameTableDeclaration(const CompilationContext& context, Id<Declaration> declaration) {
  // The name alone is not enough: a project may have a package called "loader" of its own, so the
  // directory must also lie under the built-in prefix.
  Id<SearchRoot> root = context.modules[context.declarations[declaration].module].searchRoot;
  return root && context.searchRoots[root].name == nameTablePackage &&
         context.searchRoots[root].directory.starts_with(builtinPrefix);
}

/// Why the target cannot call the library; empty when it can, or when the program runs without.
std::string_view refusalOf(const TargetBuild& build, const ForeignLibrary& library) {
  ForeignLibraryClass libraryClass = library.libraryClass;
  // This comes first, so that a library which may be missing is accepted on a target that cannot
  // have it, whatever its class.
  if (library.mayMiss() && !canHaveLibrary(build.context->target, libraryClass)) return "";
  bool isMachineService = libraryClass == ForeignLibraryClass::VirtualMachine ||
                          libraryClass == ForeignLibraryClass::Reserved;
  bool isHost = libraryClass == ForeignLibraryClass::Host;
  // The virtual machine is decided before the platform: with it, its own services are the one kind
  // that passes, and the platform rules below no longer matter.
  if (build.options.useVirtualMachine) {
    return isMachineService ? "" : "cannot be called in the virtual machine";
  }
  if (isMachineService) return "can be called only in the virtual machine";
  // On the web the rule is turned round: host functions pass and other libraries are refused.
  // After this line the platform is a native one, so host functions can be refused outright.
  if (build.pair.platform == Platform::Web) return isHost ? "" : notOnPages;
  if (isHost) return onlyOnPages;
  if (build.pair.platform == Platform::MacOs && libraryClass == ForeignLibraryClass::StaticFile) {
    return "is a static library, which programs for macos cannot use";
  }
  if (build.pair.platform == Platform::Android && libraryClass == ForeignLibraryClass::File &&
      !library.isOptional) {
    return "is not packed into apps; name its static form, which ends in '.a'";
  }
  return "";
}

/// Where the program first calls a function of the library; none when it calls none.
std::optional<SourceLocation> findCall(const IrProgram& program, Id<ForeignLibrary> library) {
  for (const IrNode& node : program.nodes) {
    if (node.kind != IrNodeKind::CallForeign) continue;
    // The target of a foreign call is the index of a declared function, and that function's row
    // names the library.
    Id<DeclaredFunction> function{node.target};
    if (program.declaredFunctions[function].library == library) return node.location;
  }
  return {};
}

}  // namespace

bool importsNameTable(const TargetBuild& build) {
  const CompilationContext& context = *build.context;
  Id<SearchRoot> mainPackage = context.modules[mainModule(context)].searchRoot;
  Text name(nameTableDeclaration);
  for (const Module& module : context.modules) {
    // Modules of other packages are passed over, so an import inside a dependency does not count.
    if (module.searchRoot != mainPackage) continue;
    for (Id<SourceFile> file : module.files) {
      // The table of names can be shorter than the list of files; a file beyond its end has no
      // imports to look up.
      if (file.index >= context.fileNames.size()) continue;
      const Id<Declaration>* found = context.fileNames[file].importedNames.find(name);
      if (found != nullptr && isNameTableDeclaration(context, *found)) return true;
    }
  }
  return false;
}

bool needsThreads(const TargetBuild& build) {
  const CompilationContext& context = *build.context;
  // Callbacks may come from any thread. On the web there is but one that could call.
  bool isCalledBack = build.pair.platform != Platform::Web && declaresCallbacks(context);
  // Parallel objects, calls or loops are each reason enough, and so are callbacks outside the web.
  // A program that has callbacks but no parallel code thus goes on to the checks below for Linux
  // and gets false for the web.
  if (context.parallelObjectRecords.empty() && context.parallelCalls.empty() &&
      context.parallelLoops.empty() && !isCalledBack) {
    return false;
  }
  const Options& options = build.options;
  // Even with parallel code the pass is left out when no native code is made, when a library is
  // built, when the target has no threads, or when the build variable switches it off.
  return build.generatesCode && !options.useVirtualMachine && !options.buildLibrary &&
         runsOnThreads(build.pair) && !isSwitchedOff(BuildVariable::ExtraPass);
}

bool checkTargetDeclarations(TargetBuild& build, const IrProgram& program) {
  for (Id<ForeignLibrary> id : program.libraries.ids()) {
    const ForeignLibrary& library = program.libraries[id];
    if (library.libraryClass == ForeignLibraryClass::Runtime ||
        library.libraryClass == ForeignLibraryClass::Intrinsic) {
      continue;
    }
    std::string_view refusal = refusalOf(build, library);
    if (refusal.empty()) continue;
    // Declaring a function the target lacks is allowed; calling it is not. One error per library
    // is reported, at the first call in node order.
    std::optional<SourceLocation> call = findCall(program, id);
    if (!call) continue;
    bool isHost = library.libraryClass == ForeignLibraryClass::Host;
    // Host blocks go without the library's name, except in the virtual machine, where the message
    // reads like that of other libraries.
    std::string place = isHost && !build.options.useVirtualMachine
                            ? ""
                            : joinTexts(" (library '", library.library, "')");
    Id<Diagnostic> error = reportError(
        *build.diagnostics, *call, joinTexts("foreign block ", library.name, place, " ", refusal));
    if (refusal == onlyOnPages) addNote(*build.diagnostics, error, "--target web makes a page");
    if (refusal == notOnPages) {
      addNote(*build.diagnostics, error,
              "a page has no C libraries; its own functions stand in a block like "
              "'foreign Page(\"host\"):'");
    }
  }
  // The count belongs to the whole store, so errors reported there before this check end the build
  // here as well.
  if (build.diagnostics->errorCount == 0) return true;
  build.hidesWarnings = true;  // they stand above already
  printDiagnosticsSummary(build);
  return false;
}

}  // namespace rung
