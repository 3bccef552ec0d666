#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rung {

struct CompilationContext;

/// Lists the records and interfaces of a package, each behind those that it uses, and what each of
/// them uses. An empty name stands for all packages of the program. None when there is no package
/// of that name. The last line has no line end.
std::optional<std::string> queryModule(const CompilationContext& context, std::string_view name);

}  // namespace rung
