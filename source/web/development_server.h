#pragma once

#include <string>

#include "platform/console_sink.h"
#include "support/bytes.h"
#include "support/map.h"

namespace rung {

/// Serves the files of a program to browsers on this machine.
struct DevServer {
  Map<std::string, Bytes> files;  // by path, "/name.html"
  std::string defaultDocument;    // path of the page for "/"
  std::string root;               // directory of all other files; empty: there are none
  const platform::ConsoleSink* requestLog = nullptr;
  int listener = -1;
  uint16_t port = 0;
};

/// Listens on this port, or with 0 on the first free one from 8000 to 8099. On failure `port` is
/// the last that was tried.
bool startListening(DevServer& server, uint16_t port);

/// Answers requests until the process ends.
[[noreturn]] void serveRequests(DevServer& server);

}  // namespace rung
