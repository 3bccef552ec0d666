#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "support/map.h"

namespace rung {

enum class HttpStatus : uint16_t {
  Ok = 200,
  BadRequest = 400,
  Forbidden = 403,
  NotFound = 404,
  MethodNotAllowed = 405,
  ContentTooLarge = 413,
  HeadTooLarge = 431,
};

struct HttpLimits {
  size_t headBytes = 65'536;  // with the empty line at its end
  int64_t bodyBytes = 67'108'864;
};

struct HttpRequest {
  std::string method;
  std::string target;  // as it was sent
  std::string path;    // what stands before the first question mark, decoded
  std::string query;   // what stands behind it
  std::string version;
  Map<std::string, std::string> headers;  // names in small letters

  std::string_view header(std::string_view name) const;  // empty when there is none
};

/// Reads the head of a request; its body is left alone. `received` is all that has come so far, and
/// `searched` how much of it an earlier call has seen. None: more has to come. `Ok`: the request is
/// complete. Anything else is the answer to it.
std::optional<HttpStatus> parseHttpRequest(HttpRequest& request, std::string_view received,
                                           size_t searched, const HttpLimits& limits = {});

/// None when a percent sign is not followed by two hexadecimal digits.
std::optional<std::string> percentDecode(std::string_view text);

std::string_view reasonPhrase(HttpStatus status);
/// The head of an answer after which the connection ends.
std::string writeHttpHead(HttpStatus status, std::string_view contentType, int64_t contentLength);

}  // namespace rung
