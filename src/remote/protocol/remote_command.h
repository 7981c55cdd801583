// RemoteCommand: what a device of the user asks another one to do.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// {"cmd": "read_file", "path": "a.txt"}
struct RemoteCommand {
  std::string name;
  Json members = JsonObject();
  // The id of the device that is to do it. Some don't say.
  std::optional<std::string> for_device = {};

  const Json& operator[](std::string_view member) const { return members[member]; }
};

// Whatever a host may be asked is checked, also what this one doesn't do: its members have the
// right types, and those that are needed are there. Throws JsonError.
RemoteCommand parse_remote_command(std::string_view text);

// A command as it is sent to that device. Both ends seal with the same key, so a relay could bring
// it back to its sender as if the other device had said it.
std::string addressed_command(Json command, std::string_view device_id);

}  // namespace brask
