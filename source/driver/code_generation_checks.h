#pragma once

namespace rung {

struct IrProgram;
struct TargetBuild;

/// Whether the main package imports the library's access to the name table, which the program then
/// has to carry.
bool importsNameTable(const TargetBuild& build);

/// Whether the program has parallel code and the target runs it on threads: a further pass then
/// generates the code for that.
bool needsThreads(const TargetBuild& build);

/// Refuses foreign functions that the target cannot call. False, with the errors printed, when
/// there are any.
bool checkTargetDeclarations(TargetBuild& build, const IrProgram& program);

}  // namespace rung
