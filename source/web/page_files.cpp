#include "web/page_files.h"

#include <algorithm>
#include <vector>

#include "lir/low_ir_module.h"
#include "support/hash.h"
#include "support/product.h"
#include "support/text.h"

namespace rung {
namespace {

std::string escapeHtml(std::string_view text) {
  std::string result;
  for (char c : text) {
    switch (c) {
      case '&': result += "&amp;"; break;
      case '<': result += "&lt;"; break;
      case '>': result += "&gt;"; break;
      case '"': result += "&quot;"; break;
      default: result += c;
    }
  }
  return result;
}

void appendHexByte(std::string& result, uint8_t byte) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  result += digits[byte >> 4];
  result += digits[byte & 15];
}

/// For a string between double quotes and for a comment of one line.
std::string escapeScript(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); i++) {
    std::string_view rest = text.substr(i);
    if (rest.starts_with("\u2028") || rest.starts_with("\u2029")) {  // they end a line
      result += rest[2] == '\xa8' ? "\\u2028" : "\\u2029";
      i += 2;
    } else if (text[i] == '"' || text[i] == '\\') {
      result += '\\';
      result += text[i];
    } else if (uint8_t(text[i]) < 0x20 || text[i] == 0x7f) {
      result += "\\x";
      appendHexByte(result, uint8_t(text[i]));
    } else {
      result += text[i];
    }
  }
  return result;
}

/// A mistake in the script of one function keeps the whole program away, so the page says it. Of
/// scripts from the disk, browsers tell a page nothing.
constexpr std::string_view mistakeScript = R"(<script>
{
  const show = ({error, lineno, filename}) => {
    if (error && !(error instanceof SyntaxError)) return;
    const place = document.createElement("pre");
    const reason = error
      ? `${error.message}, line ${lineno} of ${filename}`
      : "the script has a mistake, which the console of the browser names";
    place.textContent = `failure: ${reason}`;
    document.body.append(place);
    document.documentElement.dataset.exit = 101;
  };
  addEventListener("error", show);
  addEventListener("DOMContentLoaded", () => removeEventListener("error", show));
}
</script>
)";

std::string pageText(std::string_view name, std::string_view icon, std::string_view firstScript) {
  return joinTexts("<!doctype html>\n<html>\n<head>\n<meta charset=\"utf-8\">\n<title>",
                   escapeHtml(name), "</title>\n", icon, "</head>\n<body>\n", firstScript,
                   "<script src=\"", percentEncode(name), scriptSuffix,
                   "\"></script>\n</body>\n</html>\n");
}

/// The lines of a script as pages load them: without indentation, and without those that are empty
/// or nothing but a comment. No text of the script may go over several lines.
std::string shortenScript(std::string_view script) {
  std::string result;
  while (!script.empty()) {
    size_t end = std::min(script.find('\n'), script.size() - 1) + 1;
    std::string_view line = script.substr(0, end);
    script.remove_prefix(end);
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    if (line != "\n" && !line.starts_with("//")) result += line;
  }
  return result;
}

constexpr std::string_view pageMarkStart = "<!-- written by ";

/// The last line of a page, which tells whether somebody has changed what stands before it.
std::string pageMark(std::string_view page) {
  return joinTexts(pageMarkStart, productName, ", which replaces this page until it is changed: ",
                   hashFnv1a(hashOffsetBasis, page), " -->\n");
}

}  // namespace

std::string percentEncode(std::string_view text) {
  constexpr std::string_view plain = "-._~";
  std::string result;
  for (char c : text) {
    bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    if (isLetter || plain.find(c) != std::string_view::npos) {
      result += c;
    } else {
      result += '%';
      appendHexByte(result, uint8_t(c));
    }
  }
  return result;
}

std::string buildHostPage(std::string_view name) {
  std::string page = pageText(name, "", mistakeScript);
  return page + pageMark(page);
}

bool isHostPage(std::string_view page, std::string_view name) {
  size_t end = page.rfind(pageMarkStart);
  if (end != std::string_view::npos) return page.substr(end) == pageMark(page.substr(0, end));
  // Older builds left no mark.
  return page == pageText(name, "", "") || page == pageText(name, "", mistakeScript) ||
         page == pageText(name, "<link rel=\"icon\" href=\"data:,\">\n", mistakeScript);
}

std::string buildLoaderScript(const LowIrModule& module, std::string_view name,
                              std::string_view runtimeText) {
  std::string file = escapeScript(name);
  // Nothing in the function becomes a name of the page.
  std::string script =
      joinTexts("// ", file, scriptSuffix, " loads ", file, moduleSuffix,
                "\n(function $script() {\n\"use strict\";\n", shortenScript(runtimeText));
  for (size_t pair = 0; pair < module.namePairs.size(); pair++) {
    const auto& [block, text] = module.namePairs[pair];
    script += joinTexts("try { // ", escapeScript(block), '\n', text, text.empty() ? "" : "\n");
    for (Id<LirExternal> id : module.externals.ids()) {
      const LirExternal& external = module.externals[id];
      if (external.importIndex != int64_t(pair)) continue;
      std::string_view function = external.name;
      script += joinTexts("$host.functions[\"", id.index, "\"] = [\"",
                          escapeScript(function.substr(0, function.rfind('.'))), "\", ",
                          external.glue, "]\n");
    }
    script += "} catch (error) { $host.give_up_block(error); }\n";
  }
  script += joinTexts("$host.run_program(\"", file, moduleSuffix, "\", [");
  std::string_view separator;
  for (Id<LirExternal> id : module.externals.ids()) {
    if (!module.externals[id].maySuspend) continue;
    script += joinTexts(separator, id.index);
    separator = ", ";
  }
  return script + "]);\n}).call(this);\n";
}

}  // namespace rung
