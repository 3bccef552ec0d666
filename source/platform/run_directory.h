#pragma once

#include <string>

namespace rung::platform {

/// A new directory that only this user can enter. It goes with the object; when the process is
/// killed before, a later one that makes such a directory deletes it.
class RunDirectory {
 public:
  explicit RunDirectory(const std::string& parent);
  ~RunDirectory();
  RunDirectory(const RunDirectory&) = delete;
  RunDirectory& operator=(const RunDirectory&) = delete;

  const std::string& path() const { return path_; }  // empty when it cannot be made

 private:
  std::string path_;
  int lock_ = -1;  // says that somebody still uses it
};

}  // namespace rung::platform
