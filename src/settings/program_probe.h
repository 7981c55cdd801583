// Which outside programs there are.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/process/managed_runtimes.h"

namespace brask {

// Looks along the PATH as it is now, and then where package managers put things.
class ProgramProbe {
 public:
  ProgramProbe();

  // The file of a command. White space around the name doesn't count; a name with
  // a slash, or one that begins with a dot, is a path.
  std::optional<std::string> find(std::string_view command) const;

  // The same, and behind it the runtimes that the application installed itself.
  Json capability(const std::string& command, const ManagedRuntimes& runtimes) const;

 private:
  Directories directories_;
};

}  // namespace brask
