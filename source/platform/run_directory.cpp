#include "platform/run_directory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include "platform/platform.h"

namespace rung::platform {
namespace {

constexpr std::string_view prefix = "rung-run-";
constexpr size_t randomLetters = 6;      // which `createPrivateDirectory` puts behind it
constexpr time_t youngestLeftover = 60;  // seconds: a new directory has no lock for a moment

int openDirectory(const std::string& path) {
  return open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

/// The lock ends with the process at the latest. False when somebody else has it, or the file
/// system has none.
bool lockDirectory(int directory) { return flock(directory, LOCK_EX | LOCK_NB) == 0; }

bool isOwnAndOld(int directory) {
  struct stat information {};
  return fstat(directory, &information) == 0 && information.st_uid == geteuid() &&
         (information.st_mode & 077) == 0 &&
         time(nullptr) - information.st_mtime > youngestLeftover;
}

void deleteLeftovers(const std::string& parent) {
  for (const std::string& name : listDirectory(parent).value_or(Words{})) {
    if (!name.starts_with(prefix) || !name.ends_with('/')) continue;
    if (name.size() != prefix.size() + randomLetters + 1) continue;  // somebody's own
    std::string path = parent + "/" + name.substr(0, name.size() - 1);
    int directory = openDirectory(path);
    if (directory < 0) continue;
    // The lock of a new directory is left to the process that has just made it.
    if (isOwnAndOld(directory) && lockDirectory(directory)) deleteTree(path);
    close(directory);
  }
}

}  // namespace

RunDirectory::RunDirectory(const std::string& parent) {
  deleteLeftovers(parent);
  path_ = createPrivateDirectory(parent, std::string(prefix));
  if (!path_.empty()) lock_ = openDirectory(path_);
  if (lock_ >= 0) lockDirectory(lock_);
}

RunDirectory::~RunDirectory() {
  if (!path_.empty()) deleteTree(path_);
  if (lock_ >= 0) close(lock_);
}

}  // namespace rung::platform
