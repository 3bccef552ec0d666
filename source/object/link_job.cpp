/*
 * Reads one stored unit and moves it into the job, or adds an error and leaves the units as they
 * were.
 */
#include "object/link_job.h"

namespace rung {

bool addCompiledUnit(LinkJob& job, std::span<const uint8_t> bytes, size_t offset) {
  std::optional<CompiledUnit> unit = deserializeCompiledUnit(bytes, offset);
  if (!unit) {
    job.errors.emplace_back("a stored unit cannot be read");
    return false;
  }
  job.units.push_back(std::move(*unit));
  return true;
}

}  // namespace rung
