#pragma once

#include <string_view>

namespace rung {

/// The script of a function of the web page: an expression, or statements that return their value.
struct ScriptText {
  std::string_view code;  // an expression has no semicolon and no comment behind it
  bool isExpression = false;
  bool waits = false;  // it awaits something
  bool givesValue = false;
};

ScriptText readScriptText(std::string_view code);

}  // namespace rung
