// Which shell runs the commands of agents and hooks, and with what environment.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process/environment.h"
#include "models/shell_settings.h"

namespace brask {

struct DetectedShell {
  std::string program;
  std::string label;  // how it is called: "bash -lc", "sh -lc" or "PowerShell"
  bool powershell = false;

  // What makes it run that command line in the directory where it is started. One that nobody was
  // asked about gets only so much memory: some programs would read a link to endless zeros into it.
  std::vector<std::string> arguments(std::string command, const std::filesystem::path& directory,
                                     bool is_unasked = false) const;

  // The environment that the user's profile makes of this one. The profile is read by itself, and
  // by the user's own shell if that can: it may change the directory, become another shell or end,
  // and none of that is to happen to a command. One that doesn't come to its end changes nothing.
  // Programs that were there before are still found.
  //
  // What it has made is kept for a while, at most until one of the usual files has changed.
  Environment after_profile(Environment environment) const;
};

// The configured shell, whether it exists or not, or else the best one on our PATH.
DetectedShell detect_shell(const std::optional<std::string>& configured = {});

// Whether the configured shell is PowerShell. Unlike detect_shell() it looks for no program.
bool is_powershell(const std::optional<std::string>& configured);

// Tells the model for which shell it writes commands.
std::string exec_shell_hint(bool remote, const std::optional<std::string>& configured = {});

// What without_keys() does (settings/secret_places.h), for a shell on another machine: a line that
// has it forget them.
std::string_view forget_keys();

// What the policy leaves of an environment, and adds to it. All of it without a policy.
Environment filter_env(const Environment& environment, const std::optional<ShellEnvPolicy>& policy);

}  // namespace brask
