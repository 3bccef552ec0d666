#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cache/code_cache.h"
#include "codegen/code_target.h"
#include "link/shared_imports.h"
#include "lir/low_ir_module.h"
#include "model/target.h"
#include "object/object_module.h"

namespace rung {

/// A whole program on its way to machine code.
struct CodegenUnit {
  CodegenUnit(LowIrModule& program, TargetPair pair);

  LowIrModule& lir;  // back ends add routines and constants
  TargetPair target;
  ObjectModule module;
  std::unique_ptr<CodeTarget> codeTarget;  // not of the web
  std::vector<std::string> errors;         // of the back end and the linker
  std::vector<std::string> ownModules;     // of the main package; their functions come last
  CodeCache* codeCache = nullptr;          // what earlier builds compiled, if anything keeps it
  bool packsData = false;                  // once it is unpacked, the program finds it all
  SharedImports imports;                   // filled by the linker of libraries
  int64_t codeOffset = 0;                  // of the code in the image, once that is written
};

/// Compiles all functions and places the data.
void generateNativeCode(CodegenUnit& unit, Id<LirFunction> entry);
/// Adds the code that the program uses of static libraries.
void linkLibraries(CodegenUnit& unit, bool isSharedObject = false);
/// The program as a file that the system can run.
Bytes writeExecutableImage(CodegenUnit& unit, Id<LirFunction> entry);
/// The same for a program whose functions have their code already.
Bytes linkPrebuiltModule(CodegenUnit& unit, Id<LirFunction> entry);

/// The functions in the order of their code. Programs without locations of call sites are sorted,
/// so that small changes move little.
std::vector<Id<LirFunction>> functionOrder(const CodegenUnit& unit);

}  // namespace rung
