// RemoteCommand: what a device of the user asks another one to do.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// {"cmd": "read_file", "path": "a.txt"}
struct RemoteCommand {
  std::string name;
  Json members = JsonObject();

  const Json& operator[](std::string_view member) const { return members[member]; }
};

// Whatever a host may be asked is checked, also what this one doesn't do: its members have the
// right types, and those that are needed are there. Throws JsonError.
RemoteCommand parse_remote_command(std::string_view text);

}  // namespace brask
