/*
 * Answers HTTP requests of browsers on this machine from one loop, `serveRequests`. A connection
 * carries one request and moves forward through Reading, Answering and Draining to Done, or
 * straight to Done on failure. A round waits for the sockets, takes one step for the ready
 * connections, removes those that are done and accepts new ones. A path is looked up among the
 * files in memory first and then below the root directory, and the answer leaves in pieces as the
 * socket takes them. `startListening` has to succeed first, since the loop waits on the listener
 * it stores.
 */
#include "web/development_server.h"

#include <algorithm>
#include <memory>

#include "platform/platform.h"
#include "platform/regular_files.h"
#include "support/names.h"
#include "web/http_request.h"

namespace rung {
namespace {

constexpr uint32_t thisMachine = 0x7f000001;  // 127.0.0.1
constexpr uint16_t firstPort = 8000, lastPort = 8099;
constexpr size_t mostConnections = 256;
constexpr size_t pieceSize = 65'536;
constexpr int64_t drainMicros = 1'000'000;
constexpr std::string_view textType = "text/plain; charset=utf-8";

/// One request and its answer.
struct Connection {
  enum class State : uint8_t { Reading, Answering, Draining, Done };

  int socket = -1;
  State state = State::Reading;
  std::string received;
  std::string output;                // bytes of the answer that wait for the socket
  size_t sent = 0;                   // of them
  // A view into the bytes that `DevServer::files` holds: that map must stay unchanged while a
  // connection still sends from it.
  std::span<const uint8_t> content;  // what comes behind them: bytes in memory,
  int file = -1;                     // or the rest of a file
  int64_t fileRest = 0;
  int64_t drainUntil = 0;  // Draining: when the connection is closed

  explicit Connection(int accepted) : socket(accepted) {}
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;
  ~Connection() {
    platform::closeSocket(socket);
    if (file >= 0) platform::closeFile(file);
  }
};

struct ContentType {
  std::string_view suffix, type;
};
constexpr ContentType contentTypes[] = {
    {"html", "text/html; charset=utf-8"},
    {"htm", "text/html; charset=utf-8"},
    {"js", "text/javascript; charset=utf-8"},
    {"mjs", "text/javascript; charset=utf-8"},
    {"wasm", "application/wasm"},
    {"css", "text/css; charset=utf-8"},
    {"json", "application/json"},
    {"map", "application/json"},
    {"txt", textType},
    {"md", textType},
    {"csv", "text/csv; charset=utf-8"},
    {"xml", "application/xml"},
    {"svg", "image/svg+xml"},
    {"png", "image/png"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},
    {"webp", "image/webp"},
    {"ico", "image/x-icon"},
    {"mp3", "audio/mpeg"},
    {"wav", "audio/wav"},
    {"ogg", "audio/ogg"},
    {"mp4", "video/mp4"},
    {"ttf", "font/ttf"},
    {"woff2", "font/woff2"},
};

std::string_view contentTypeForPath(std::string_view path) {
  // Without a slash `rfind` gives `npos`, and adding 1 wraps to 0, so the whole path is the name.
  // Cutting off the directories first keeps a dot in one of them from counting: "/v1.2/readme" has
  // no suffix.
  std::string_view name = path.substr(path.rfind('/') + 1);
  size_t dot = name.rfind('.');
  if (dot != std::string_view::npos) {
    std::string suffix = toLowerCase(name.substr(dot + 1));
    for (const ContentType& row : contentTypes) {
      if (row.suffix == suffix) return row.type;
    }
  }
  return "application/octet-stream";
}

/// Pages of other sites may reach this address under a name of their own; they get nothing.
bool isFromThisMachine(const HttpRequest& request) {
  // The port is cut off before the comparison: "LocalHost:8000" becomes "localhost" and passes. A
  // request without a host passes as well.
  std::string host = toLowerCase(request.header("host"));
  if (size_t colon = host.find(':'); colon != std::string::npos) host.resize(colon);
  return host.empty() || host == "127.0.0.1" || host == "localhost";
}

/// The file below the root that a path names; empty when it leads elsewhere.
std::string staticFilePath(const DevServer& server, std::string_view path) {
  constexpr std::string_view forbidden("\\:\0", 3);
  // Looking for "/." refuses ".." as a step of the path and also names that begin with a dot. A
  // backslash or a colon could be a separator or name a drive on Windows.
  if (server.root.empty() || !path.starts_with('/') ||
      path.find_first_of(forbidden) != std::string_view::npos ||
      path.find("/.") != std::string_view::npos) {
    return {};
  }
  std::string file = joinTexts(server.root, path);
  return platform::isRegularFile(file) ? file : std::string();
}

void answer(Connection& connection, HttpStatus status, std::string_view contentType,
            int64_t length) {
  connection.output = writeHttpHead(status, contentType, length);
  connection.state = Connection::State::Answering;
}

void answerWithText(Connection& connection, const HttpRequest& request, HttpStatus status) {
  std::string body = joinTexts(reasonPhrase(status), "\n");
  answer(connection, status, textType, int64_t(body.size()));
  // The head announces the length for HEAD too, but the body stays away.
  if (request.method != "HEAD") connection.output += body;
}

void answerRequest(const DevServer& server, Connection& connection, const HttpRequest& request) {
  bool isHead = request.method == "HEAD";
  if (!isFromThisMachine(request)) {
    return answerWithText(connection, request, HttpStatus::Forbidden);
  }
  if (!isHead && request.method != "GET") {
    return answerWithText(connection, request, HttpStatus::MethodNotAllowed);
  }
  std::string path = request.path == "/" ? server.defaultDocument : request.path;
  std::string_view type = contentTypeForPath(path);
  if (const Bytes* bytes = server.files.find(path)) {
    answer(connection, HttpStatus::Ok, type, int64_t(bytes->size()));
    if (!isHead) connection.content = *bytes;
    return;
  }
  std::string file = staticFilePath(server, path);
  int handle = file.empty() ? -1 : platform::openFile(file, false, false);
  if (handle < 0) return answerWithText(connection, request, HttpStatus::NotFound);
  // From here on the connection owns the handle and its destructor closes it, also for HEAD, where
  // nothing is read from it.
  connection.file = handle;
  int64_t size = platform::fileSize(handle);
  answer(connection, HttpStatus::Ok, type, size);
  if (!isHead) connection.fileRest = size;
}

/// The method and the target, with every byte that a console could obey as %XX.
void logRequest(const DevServer& server, const HttpRequest& request) {
  if (server.requestLog == nullptr) return;
  std::string line = joinTexts(request.method, " ", request.target), shown;
  for (char c : line) {
    // A line break becomes %0A and the escape byte %1B; bytes from 0x80 on are written this way
    // too. A space or a percent sign stays as it is.
    if (c >= ' ' && c <= '~') {
      shown += c;
    } else {
      constexpr std::string_view digits = "0123456789ABCDEF";
      shown += joinTexts('%', digits[uint8_t(c) >> 4], digits[c & 0xf]);
    }
  }
  printErrorLine(*server.requestLog, shown + "\n");
}

// Takes at most one buffer per call; the loop calls again when more has arrived. A request that is
// still incomplete stays in `received`.
void readRequest(const DevServer& server, Connection& connection) {
  char buffer[8192];
  int64_t count = platform::receiveBytes(connection.socket, buffer, sizeof buffer);
  if (count == platform::wouldBlock) return;
  if (count <= 0) {
    connection.state = Connection::State::Done;
    return;
  }
  size_t searched = connection.received.size();
  connection.received.append(buffer, size_t(count));
  HttpRequest request;
  std::optional<HttpStatus> status = parseHttpRequest(request, connection.received, searched);
  if (!status) return;
  connection.received = {};
  if (*status != HttpStatus::Ok) return answerWithText(connection, request, *status);
  answerRequest(server, connection, request);
  logRequest(server, request);
}

/// The next piece of the answer into `output`. False when there is none.
bool refill(Connection& connection) {
  connection.sent = 0;
  if (!connection.content.empty()) {
    // With 100,000 bytes in memory, the calls give 65,536, then 34,464, and then false.
    size_t size = std::min(pieceSize, connection.content.size());
    connection.output = textOf(connection.content.first(size));
    connection.content = connection.content.subspan(size);
    return true;
  }
  if (connection.fileRest == 0) return false;
  // Asks for no more than the head has announced, so a file that grows meanwhile does not send
  // bytes beyond that length.
  connection.output.resize(size_t(std::min(int64_t(pieceSize), connection.fileRest)));
  int64_t count =
      platform::readHandle(connection.file, connection.output.data(), connection.output.size());
  // A file that has become shorter: the browser sees that the answer is not complete.
  connection.fileRest = count > 0 ? connection.fileRest - count : 0;
  connection.output.resize(size_t(std::max<int64_t>(count, 0)));
  return count > 0;
}

void sendAnswer(Connection& connection) {
  // Goes on until the socket takes no more; `sent` and the rest keep the position for the next
  // call. `refill` sets `sent` back to 0, and a HEAD answer ends after its head because there is
  // nothing to refill.
  while (connection.sent < connection.output.size() || refill(connection)) {
    int64_t count =
        platform::sendBytes(connection.socket, connection.output.data() + connection.sent,
                            connection.output.size() - connection.sent);
    if (count == platform::wouldBlock) return;
    if (count < 0) {
      connection.state = Connection::State::Done;
      return;
    }
    connection.sent += size_t(count);
  }
  // What the browser still sends is read for a while: a plain close would take the answer back.
  platform::finishSending(connection.socket);
  connection.state = Connection::State::Draining;
  connection.drainUntil = platform::monotonicMicros() + drainMicros;
}

// Throws away what arrives. The connection ends when the browser closes its side or on an error,
// otherwise at `drainUntil`, which `serveRequests` watches.
void drain(Connection& connection) {
  char buffer[pieceSize];
  int64_t count = platform::receiveBytes(connection.socket, buffer, sizeof buffer);
  if (count <= 0 && count != platform::wouldBlock) connection.state = Connection::State::Done;
}

using Connections = std::vector<std::unique_ptr<Connection>>;  // the oldest first

/// Takes all connections that wait. When there is no room for one, the oldest makes it.
void acceptConnections(const DevServer& server, Connections& connections) {
  while (true) {
    int64_t socket = platform::acceptTcp(server.listener);
    if (socket == platform::wouldBlock) return;
    if (socket < 0 && connections.empty()) {
      // Nothing is left to close, and the listener would stay ready: without the pause the loop
      // would spin.
      platform::sleepMicros(10'000);  // other programs have all handles
      return;
    }
    // A failed accept also drops the oldest connection, whatever its state, which frees its
    // handles for the next try. Each failure makes the list shorter, so repeated ones end in the
    // branch above.
    if (socket < 0 || connections.size() == mostConnections) connections.erase(connections.begin());
    if (socket >= 0) connections.push_back(std::make_unique<Connection>(int(socket)));
  }
}

void serveConnection(const DevServer& server, Connection& connection) {
  switch (connection.state) {
    case Connection::State::Reading: return readRequest(server, connection);
    case Connection::State::Answering: return sendAnswer(connection);
    case Connection::State::Draining: return drain(connection);
    case Connection::State::Done: return;
  }
}

}  // namespace

bool startListening(DevServer& server, uint16_t port) {
  server.port = port != 0 ? port : firstPort;
  while (true) {
    server.listener = platform::listenTcp(thisMachine, server.port);
    if (server.listener >= 0) return true;
    if (port != 0 || server.port == lastPort) return false;
    server.port++;
  }
}

void serveRequests(DevServer& server) {
  Connections connections;
  std::vector<platform::SocketWait> waits;
  while (true) {
    // Entry 0 is the listener and entry i + 1 belongs to `connections[i]`. So the list must not
    // change between here and the loop that serves: finished connections are removed after it, and
    // new ones join last.
    waits.assign(1, {.socket = server.listener});
    int64_t now = platform::monotonicMicros(), wake = now + drainMicros;
    bool isDraining = false;
    for (const std::unique_ptr<Connection>& connection : connections) {
      waits.push_back({.socket = connection->socket,
                       .forWriting = connection->state == Connection::State::Answering});
      if (connection->state != Connection::State::Draining) continue;
      isDraining = true;
      wake = std::min(wake, connection->drainUntil);
    }
    // Whole milliseconds, rounded up past the deadline: 2,500 microseconds left give 3, and 500
    // give 1 where 0 would make the loop spin. Without a draining connection there is no deadline
    // to wake up for.
    int timeout = isDraining ? int(std::max<int64_t>(0, wake - now) / 1000 + 1) : -1;
    platform::waitForSockets(waits, timeout);

    now = platform::monotonicMicros();
    for (size_t i = 0; i < connections.size(); i++) {
      Connection& connection = *connections[i];
      if (waits[i + 1].ready) serveConnection(server, connection);
      // Checked also for connections that are not ready, as a silent browser would never end its
      // own draining.
      if (connection.state == Connection::State::Draining && connection.drainUntil <= now) {
        connection.state = Connection::State::Done;
      }
    }
    std::erase_if(connections, [](const std::unique_ptr<Connection>& connection) {
      return connection->state == Connection::State::Done;
    });
    if (waits[0].ready) acceptConnections(server, connections);
  }
}

}  // namespace rung
