// What a script finds out about a machine, and what the program there answers that runs jobs.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "ssh/command_target.h"

namespace brask {

// By names: lines such as "os=Linux".
struct MachineFacts : std::map<std::string, std::string, std::less<>> {
  // Empty when it's unknown.
  const std::string& operator[](std::string_view name) const;
};
MachineFacts read_facts(std::string_view text);

// "os", "arch", "home", and "cli": where the program is that runs jobs. With a workspace also
// "ws_exists", "ws_is_dir", "ws_is_git", "ws_trust_required", "ws_branch" and "ws_dirty". However
// the script ends.
Output look_at_machine(const CommandTarget& target, const std::string& workspace = {});

// Lets the program do something. What the user's shell says before, such as a greeting, is no part
// of the answer.
Output ask_dispatch_client(const CommandTarget& target, const std::string& client,
                           const std::string& method, const std::string& request, Duration time);

}  // namespace brask
