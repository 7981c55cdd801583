// What the tools share that run commands of a shell.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"
#include "base/process/environment.h"

namespace brask {

// Whether a call only reads, so that it may run beside others.
bool runs_only_reading(const Json& arguments, const EngineSettings& config);

// How a command runs, wherever its output goes. One that nobody was asked about gets no secrets,
// and git shows there what has changed by itself: no program of a repository's has a say in that.
struct PreparedCommand {
  std::string line;
  Environment environment = {};  // ours, as the policy wants it
  bool login = true;             // whether its shell reads the user's profile
};
PreparedCommand prepare_command(std::string line, std::optional<ShellEnvPolicy> policy,
                                bool unasked, const std::filesystem::path& session = {});
// The same for the session's workspace, which may lie on another machine.
PreparedCommand prepare_command(std::string line, const ToolCtx& context, bool unasked);

// Ends the output of a command for which looking around may not have been enough.
inline constexpr std::string_view kCouldOnlyLook =
    "[this command could only look around, since nobody was asked about it; sent again as it is, "
    "it is asked about and runs with all rights, unless the chat only reads]";

// The permission to run the command that a call gives; none without a command.
std::vector<PermissionIntent> exec_intent(const Json& arguments, std::string workdir,
                                          const EngineSettings& config);

// Runs the command that a call gives. All that it writes is kept in a file of the session
// with the given beginning of its name. A command that fails, takes too long or is
// cancelled gives an output that says so. Throws ToolError when there is no command, or
// the workspace can't run it.
ToolOutput run_shell_command(const Json& arguments, const ToolCtx& context, std::string_view tool,
                             const std::string& workdir, std::string_view file_prefix);

}  // namespace brask
