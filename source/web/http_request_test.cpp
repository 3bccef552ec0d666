/*
 * Checks the request parser with growing prefixes of one request and with a table of heads and the
 * status that each must get.
 */
#include "web/http_request.h"

#include <gtest/gtest.h>

namespace rung {
namespace {

TEST(HttpRequest, IsReadPieceByPiece) {
  std::string_view text =
      "GET /a%20b/100%25.png?x=%31&y HTTP/1.1\r\nHost:  localhost:8000 \r\nX-Y: a:b\r\n\r\nrest";
  // The four letters of "rest" are the body. Each prefix here lacks at least the last byte of the
  // head, so the parser has to ask for more.
  for (size_t size = 1; size < text.size() - 4; size++) {
    HttpRequest request;
    std::optional<HttpStatus> status = parseHttpRequest(request, text.substr(0, size), size - 1);
    EXPECT_EQ(status.has_value(), size == text.size() - 4) << size;
  }
  HttpRequest request;
  EXPECT_EQ(parseHttpRequest(request, text, 0), HttpStatus::Ok);
  EXPECT_EQ(request.path, "/a b/100%.png");
  // The path is decoded, but the query keeps its `%31`.
  EXPECT_EQ(request.query, "x=%31&y");
  EXPECT_EQ(request.header("host"), "localhost:8000");
  EXPECT_EQ(request.header("x-y"), "a:b");
}

TEST(HttpRequest, MistakesGetTheirStatus) {
  using enum HttpStatus;
  std::string longHead = "GET / HTTP/1.1\r\nA: ";
  // Leaves room for the four bytes that end the head: with them it has exactly the permitted size,
  // and one more letter is too much. Five more letters pass the limit even without an end.
  longHead.resize(HttpLimits().headBytes - 4, 'a');
  const struct {
    std::string text;
    HttpStatus status;
  } cases[] = {
      {"GET  / HTTP/1.1\r\n\r\n", BadRequest},
      {"GET /\r\n\r\n", BadRequest},
      {"GET / FTP/1.1\r\n\r\n", BadRequest},
      {"GET /%4 HTTP/1.1\r\n\r\n", BadRequest},
      {"GET /%zz HTTP/1.1\r\n\r\n", BadRequest},
      {"GET / HTTP/1.1\r\nno colon\r\n\r\n", BadRequest},
      {"POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", BadRequest},
      {"POST / HTTP/1.1\r\nContent-Length: ten\r\n\r\n", BadRequest},
      {"POST / HTTP/1.1\r\nContent-Length: 67108864\r\n\r\n", Ok},
      {"POST / HTTP/1.1\r\nContent-Length: 67108865\r\n\r\n", ContentTooLarge},
      {"POST / HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n", ContentTooLarge},
      {longHead + "\r\n\r\n", Ok},
      {longHead + "a\r\n\r\n", HeadTooLarge},
      {longHead + "aaaaa", HeadTooLarge},
  };
  for (const auto& c : cases) {
    HttpRequest request;
    // Prints the beginning alone, since some texts have over 65,000 characters.
    EXPECT_EQ(parseHttpRequest(request, c.text, 0), c.status) << c.text.substr(0, 60);
  }
}

}  // namespace
}  // namespace rung
