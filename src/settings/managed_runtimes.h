// Runtimes that the application installs for itself, such as Node or Python.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/process/find_program.h"

namespace brask {

// They lie in directories of their own below one root, each version in "current".
class ManagedRuntimes {
 public:
  explicit ManagedRuntimes(std::filesystem::path root) : root_(std::move(root)) {}

  // The file of a command such as "npx" or "Python3.exe", if a runtime that
  // provides it is installed.
  std::optional<std::filesystem::path> find(std::string_view command) const;

  // The directories that belong on a PATH.
  Directories directories() const;

  // A PATH with them first, then `base`, then tool_directories(). Nothing when
  // that is empty.
  std::optional<std::string> search_path(std::string_view base) const;

  struct Resolved {
    std::filesystem::path program;
    bool managed = false;
  };
  // What to run for a command: what the user has installed wins. A path is taken
  // as it is, if there is a file.
  std::optional<Resolved> resolve(std::string_view command) const;

 private:
  std::filesystem::path root_;
};

}  // namespace brask
