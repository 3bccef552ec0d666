#pragma once

#include "frontend/source_files.h"
#include "object/link_job.h"

namespace rung {

/// Compiles the functions and data of one unit. The errors go to the job.
CompiledUnit compileUnitToObject(LinkJob& job, LowIrModule& lir, const Table<SourceFile>& files,
                                 Id<LirFunction> entry);

/// Makes one program of the units, without the functions and data that nothing refers to. The
/// symbol map and the errors are in the job; with errors there is no program.
Bytes linkCompiledUnits(LinkJob& job);

}  // namespace rung
