#pragma once

#include <cstdint>
#include <string_view>

namespace rung {

/// The libraries that programs in the virtual machine can import from. Calls of the second one
/// compile, but end the run.
constexpr std::string_view hostLibrary = "vm";
constexpr std::string_view systemLibrary = "system";

/// The services of the virtual machine, in the order of their numbers. In the comments: arguments,
/// then the result. A text result is its length in bytes, or -1; `TakeText` fetches the bytes. A
/// reason is the opposite number of a `platform::FileCode`.
enum class HostFunction : uint8_t {
  Unbound,
  Write,                  // handle, address, length: 1 or a reason
  Read,                   // handle, address, length: bytes read
  OutputIsTerminal,       // : 1 or 0
  Exit,                   // code
  Allocate,               // size: address or 0
  Free,                   // address
  Resize,                 // address, size: address or 0
  SpawnThread,            // handle, stack low, stack high, start function: 1 or 0
  SwitchThread,           // own handle, target handle
  EndThread,              // handle
  EnvironmentVariable,    // name: text
  RunCommand,             // command line: exit code or a reason
  OpenFile,               // path, write, append, unused: handle or a reason
  CloseFile,              // handle: 1 or 0
  FileSize,               // handle: bytes or -1
  IsFile,                 // path: 1 or 0
  DeleteFile,             // path: 1 or a reason
  CreateDirectory,        // path: 1 or a reason
  RemoveDirectory,        // path: 1 or a reason
  ListDirectory,          // path: text
  FileInformation,        // path, what: see `dispatchFileCall`
  CreateFile,             // path: file code
  Move,                   // from, to, replace: file code
  CurrentDirectory,       // : text
  ExecutablePath,         // : text
  DeleteTree,             // path: file code
  WallClock,              // : the bits of a float, seconds since 1970
  MonotonicClock,         // : microseconds
  Sleep,                  // microseconds
  ArgumentCount,          // : count
  Argument,               // index: text
  TakeText,               // address
  Listen,                 // address, port: socket or -1
  NewSocket,              // : socket, -1, -5 too many open files
  Connect,                // socket, address, port: 0, -2 in progress, -1 and below: why not
  ConnectionEstablished,  // socket: 1, or why not
  Accept,                 // socket: socket, -2 none waits, -1, -5 too many open files
  Receive,                // socket, address, length: bytes, -2 none yet, -1
  Send,                   // socket, address, length: bytes, -2 none yet, -1
  CloseSocket,            // socket
  WaitForSockets,         // pairs, count, milliseconds: how many are ready, -1
  UnreadInput,            // size: 1, or 0 where the input cannot take it back
  Last = UnreadInput,
};

/// The name under which the library imports a service.
std::string_view hostFunctionName(HostFunction function);
/// `Unbound` when there is no service of this name.
HostFunction findHostFunction(std::string_view name);

}  // namespace rung
