#pragma once

#include "cache/code_cache.h"
#include "cache/structural_hash.h"
#include "liropt/lir_optimizer.h"
#include "support/packed_writer.h"

namespace rung {

/// Takes optimised functions from a `CodeCache`, and leaves there those that are new.
///
/// The key of a function holds everything that its optimisation can depend on: options, its body
/// before, what the passes over the whole module found out, and the keys of its callees, which
/// stand for their optimised bodies and for all that they call in turn. So the passes over one
/// function may look at whatever can be reached through calls. They must not look at other
/// functions or at `LowIrModule::dispatches`, and what they change must be the function's own body.
struct OptimizedFunctions {
  OptimizedFunctions(LirOptimizer& run, CodeCache& kept);

  LirOptimizer& optimizer;
  CodeCache& cache;
  StructuralHashContext hashes;
  StructuralHasher base{};

  /// What a function is to its callers.
  struct Done {
    StructuralHasher key{};
    bool isKnown = false;                // and its key stands for the body
    std::vector<Id<LirSymbol>> symbols;  // of the body, by first use
    std::vector<Id<LirSignature>> signatures;
  };
  std::vector<Done> done{};

  // Which body named a symbol or signature last, while names are collected.
  int32_t lastBody = 0;
  std::vector<int32_t> bodyOfSymbol{};
  std::vector<int32_t> bodyOfSignature{};

  // The current function: what its body and those of its callees name, by first use. Stored bodies
  // refer to it by position.
  StructuralHasher key{};
  std::vector<Id<LirSymbol>> symbols{};
  Map<Id<LirSymbol>, int32_t> symbolPositions{};
  std::vector<Id<LirSignature>> signatures{};
  Map<Id<LirSignature>, int32_t> signaturePositions{};
  PackedWriter body{};  // its bytes
};

/// Whether the current function has its optimised body now. `storeOptimizedFunction` has to follow
/// when the passes have made it instead.
bool restoreOptimizedFunction(OptimizedFunctions& functions);
void storeOptimizedFunction(OptimizedFunctions& functions);
/// After the facts about the current function have been found out, in either case.
void finishOptimizedFunction(OptimizedFunctions& functions);

}  // namespace rung
