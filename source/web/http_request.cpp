/*
 * Reads the head of an HTTP request from a buffer that may still be growing, and writes the head
 * of the answer. `parseHttpRequest` leaves the request untouched until the empty line has come;
 * then `takeUntil` cuts the request line and the header lines off a shrinking view. The declared
 * length of the body is checked last, once the headers are stored. A result other than `Ok` can
 * leave the request partly filled.
 */
#include "web/http_request.h"

#include <charconv>
#include <vector>

#include "support/names.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr std::string_view lineBreak = "\r\n", headEnd = "\r\n\r\n", protocol = "HTTP/";

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view blanks = " \t";
  size_t first = text.find_first_not_of(blanks);
  // Text of blanks alone must leave here, because `substr` throws when it starts at `npos`.
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

/// The text before the separator, which leaves `rest` with it.
std::string_view takeUntil(std::string_view& rest, std::string_view separator) {
  size_t end = rest.find(separator);
  std::string_view part = rest.substr(0, end);
  // Without a separator the part is the whole text and `rest` becomes empty. Adding to `npos`
  // would wrap around to a small number instead, and the loop over the header lines relies on
  // `rest` running out.
  rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + separator.size());
  return part;
}

// Two cuts at spaces leave the version in `line`. Two spaces in a row, as in "GET  / HTTP/1.1",
// make the target empty and so fail.
bool parseRequestLine(HttpRequest& request, std::string_view line) {
  request.method = takeUntil(line, " ");
  request.target = takeUntil(line, " ");
  request.version = line;
  if (request.method.empty() || request.target.empty() || !line.starts_with(protocol) ||
      line.find(' ') != std::string_view::npos) {
    return false;
  }
  // Works on a second view, so that `request.target` stays whole. The cut comes before decoding:
  // an encoded question mark, `%3F`, thus stays in the path.
  std::string_view target = request.target;
  std::optional<std::string> path = percentDecode(takeUntil(target, "?"));
  request.path = path.value_or("");
  request.query = target;
  return path.has_value();
}

HttpStatus checkContentLength(const HttpRequest& request, const HttpLimits& limits) {
  const std::string* text = request.headers.find(std::string("content-length"));
  if (text == nullptr) return HttpStatus::Ok;
  int64_t length = 0;
  const char* end = text->data() + text->size();
  auto [last, error] = std::from_chars(text->data(), end, length);
  // All characters were digits, but the number does not fit into 64 bits: that is too large, not
  // malformed.
  if (error == std::errc::result_out_of_range && last == end && text->front() != '-') {
    return HttpStatus::ContentTooLarge;
  }
  // Digits with something behind them, as in "12a", stop before the end. An empty value fails as
  // well.
  if (error != std::errc() || last != end || length < 0) return HttpStatus::BadRequest;
  return length > limits.bodyBytes ? HttpStatus::ContentTooLarge : HttpStatus::Ok;
}

int hexadecimalDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

// The name has to be given in small letters, as the headers are stored. The view points into the
// stored value and must not outlive it.
std::string_view HttpRequest::header(std::string_view name) const {
  const std::string* value = headers.find(std::string(name));
  return value != nullptr ? *value : std::string_view();
}

std::optional<HttpStatus> parseHttpRequest(HttpRequest& request, std::string_view received,
                                           size_t searched, const HttpLimits& limits) {
  // The end may have begun in what was searched before.
  size_t end = received.find(headEnd, searched - std::min(searched, headEnd.size() - 1));
  if (end == std::string_view::npos) {
    return received.size() > limits.headBytes ? std::optional(HttpStatus::HeadTooLarge)
                                              : std::nullopt;
  }
  // A head that came in one piece with its end is measured here, with its last four bytes.
  if (end + headEnd.size() > limits.headBytes) return HttpStatus::HeadTooLarge;
  std::string_view head = received.substr(0, end);
  if (!parseRequestLine(request, takeUntil(head, lineBreak))) return HttpStatus::BadRequest;
  while (!head.empty()) {
    std::string_view value = takeUntil(head, lineBreak);
    // Has to come before the cut, which would otherwise take the whole line as the name. Later
    // colons belong to the value: "X-Y: a:b" gives "a:b".
    if (value.find(':') == std::string_view::npos) return HttpStatus::BadRequest;
    std::string name = toLowerCase(trimmed(takeUntil(value, ":")));
    request.headers[name] = trimmed(value);
  }
  return checkContentLength(request, limits);
}

std::optional<std::string> percentDecode(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != '%') {
      decoded += text[i];
      continue;
    }
    // Counts from the percent sign: "%4" at the end leaves 2 characters where 3 are needed.
    if (text.size() - i < 3) return std::nullopt;
    int high = hexadecimalDigit(text[i + 1]), low = hexadecimalDigit(text[i + 2]);
    if (high < 0 || low < 0) return std::nullopt;
    // For `%20` this is 2 << 4 | 0 = 32, a space. The loop's own step passes the third character.
    decoded += char(high << 4 | low);
    i += 2;
  }
  return decoded;
}

std::string_view reasonPhrase(HttpStatus status) {
  switch (status) {
    case HttpStatus::Ok: return "OK";
    case HttpStatus::BadRequest: return "Bad Request";
    case HttpStatus::Forbidden: return "Forbidden";
    case HttpStatus::NotFound: return "Not Found";
    case HttpStatus::MethodNotAllowed: return "Method Not Allowed";
    case HttpStatus::ContentTooLarge: return "Content Too Large";
    case HttpStatus::HeadTooLarge: return "Request Header Fields Too Large";
  }
  failCheck("unknown status");
}

std::string writeHttpHead(HttpStatus status, std::string_view contentType, int64_t contentLength) {
  return joinTexts("HTTP/1.1 ", int(status), " ", reasonPhrase(status),
                   "\r\nContent-Type: ", contentType, "\r\nContent-Length: ", contentLength,
                   "\r\nConnection: close\r\n\r\n");
}

}  // namespace rung
