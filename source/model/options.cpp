#include "model/options.h"

#include "platform/platform.h"
#include "support/product.h"
#include "support/text.h"

namespace rung {

bool isSwitchedOff(std::string_view name) {
  return platform::environmentVariable(joinTexts(variablePrefix, name)) == "off";
}

}  // namespace rung
