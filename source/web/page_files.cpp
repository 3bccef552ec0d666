#include "web/page_files.h"

#include <vector>

#include "lir/low_ir_module.h"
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
  return joinTexts("<!doctype html>\n<html>\n<head>\n<meta charset=\"utf-8\">\n<title>",
                   escapeHtml(name), "</title>\n</head>\n<body>\n<script src=\"",
                   percentEncode(name), scriptSuffix, "\"></script>\n</body>\n</html>\n");
}

std::string buildLoaderScript(const LowIrModule& module, std::string_view name,
                              std::string_view runtimeText) {
  std::string file = escapeScript(name);
  std::string script = joinTexts("// ", file, scriptSuffix, " loads ", file, moduleSuffix, '\n',
                                 runtimeText, "\nconst functions = {};\n");
  for (size_t pair = 0; pair < module.namePairs.size(); pair++) {
    const auto& [block, text] = module.namePairs[pair];
    script += joinTexts("try { // ", escapeScript(block), '\n', text, text.empty() ? "" : "\n");
    for (Id<LirExternal> id : module.externals.ids()) {
      const LirExternal& external = module.externals[id];
      if (external.importIndex != int64_t(pair)) continue;
      script += joinTexts("// ", escapeScript(external.name), "\nfunctions[\"", id.index,
                          "\"] = ", external.glue, '\n');
    }
    script += "} catch (error) { give_up_block(error); }\n";
  }
  script += joinTexts("run_program(\"", file, moduleSuffix, "\", functions, [");
  std::string_view separator;
  for (Id<LirExternal> id : module.externals.ids()) {
    if (!module.externals[id].maySuspend) continue;
    script += joinTexts(separator, id.index);
    separator = ", ";
  }
  return script + "]);\n";
}

}  // namespace rung
