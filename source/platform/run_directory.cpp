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
constexpr time_t youngestLeftover = 60;  // seconds: a new directory has no lock for a moment

/// A handle whose lock ends with the process at the latest. -1 when somebody else has the lock, or
/// the file system has none.
int lockDirectory(const std::string& path) {
  int handle = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (handle >= 0 && flock(handle, LOCK_EX | LOCK_NB) != 0) {
    close(handle);
    return -1;
  }
  return handle;
}

bool isOwnAndOld(int directory) {
  struct stat information {};
  return fstat(directory, &information) == 0 && information.st_uid == geteuid() &&
         (information.st_mode & 077) == 0 &&
         time(nullptr) - information.st_mtime > youngestLeftover;
}

void deleteLeftovers(const std::string& parent) {
  for (const std::string& name : listDirectory(parent).value_or(Words{})) {
    if (!name.starts_with(prefix) || !name.ends_with('/')) continue;
    std::string path = parent + "/" + name.substr(0, name.size() - 1);
    int lock = lockDirectory(path);
    if (lock < 0) continue;
    if (isOwnAndOld(lock)) deleteTree(path);
    close(lock);
  }
}

}  // namespace

RunDirectory::RunDirectory(const std::string& parent) {
  deleteLeftovers(parent);
  path_ = createPrivateDirectory(parent, std::string(prefix));
  if (!path_.empty()) lock_ = lockDirectory(path_);
}

RunDirectory::~RunDirectory() {
  if (!path_.empty()) deleteTree(path_);
  if (lock_ >= 0) close(lock_);
}

}  // namespace rung::platform
