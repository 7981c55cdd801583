// Which outside programs there are.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"
#include "base/process/managed_runtimes.h"

namespace brask {

enum class RuntimeSource { system, managed };
constexpr auto words(RuntimeSource) { return std::array{"system", "managed"}; }

struct RuntimeCapability {
  std::string command;  // as it was asked for
  bool available = false;
  std::optional<RuntimeSource> source;
  std::optional<std::string> path;

  static void fields(auto& f, auto& it) {
    f("command", it.command);
    f("available", it.available);
    f("source", it.source, null_when_absent);
    f("resolvedPath", it.path, null_when_absent);
  }
};

// Looks along the PATH as it is now, and then where package managers put things.
class ProgramProbe {
 public:
  ProgramProbe();

  // The file of a command. White space around the name doesn't count; a name with
  // a slash, or one that begins with a dot, is a path.
  std::optional<std::string> find(std::string_view command) const;

  // The same, and behind it the runtimes that the application installed itself.
  RuntimeCapability capability(const std::string& command, const ManagedRuntimes& runtimes) const;

 private:
  Directories directories_;
};

}  // namespace brask
