/*
 * Runs a shell command for the model in a directory of its choice. The running itself is left to
 * run_shell_command; what is added here is the working directory and some more details of the
 * result. Permission and execution both take the directory from directory_of, and have to go on
 * doing so, or the user would approve one place and the command would run in another.
 */
#include "agent/tools/builtin_tools.h"
#include "agent/tools/shell_command.h"
#include "agent/workspace/written_path.h"
#include "base/json/path_text.h"
#include "base/json/schema.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class ExecCommandTool final : public KernelTool {
 public:
  std::string name() const override { return "ExecCommand"; }
  std::string description() const override {
    return "Execute a shell command in the workspace (local or remote SSH). Returns combined "
           "stdout+stderr and exit code; kills the process tree if `timeout_s` elapses.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"command", described(kText, "Shell command to execute.")},
         {"description",
          described(kText, "Concise human-readable summary of what the command does.")},
         {"workdir", described(kText, "Optional working directory (defaults to workspace root).")},
         {"timeout_s",
          described(number(1, 3600), "Timeout in seconds (default from session config).")}},
        {"command", "description"});
  }
  // Depends on the arguments, unlike for tools that only look at files: a command may run beside
  // others if it is found to do nothing but read.
  bool concurrency_safe(const Json& arguments, const EngineSettings& config) const override {
    return runs_only_reading(arguments, config);
  }
  Intents permission_intents(const Json& arguments, const EngineSettings& config) const override {
    return exec_intent(arguments, directory_of(arguments, config), config);
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string workdir = directory_of(arguments, context.config);
    ToolOutput output = run_shell_command(arguments, context, name(), workdir, "exec");
    // Relies on run_shell_command having filled `structured`, with `duration_s` among its members.
    Json& details = *output.structured;
    details.set("output", output.text);
    // Copied first, since the value comes from the same object that gets a new member.
    details.set("wall_time_seconds", Json(details["duration_s"]));
    details.set("workdir", workdir);
    return output;
  }

 private:
  // The user is asked about the directory where the command runs, however it is written.
  static std::string directory_of(const Json& arguments, const EngineSettings& config) {
    const auto written = path_text(arguments["workdir"]);
    // Without a directory in the call, the one of the session counts. Where that has no path on
    // this machine, the written one is merely trimmed.
    if (!written) return config.workdir.text;
    const auto root = config.workdir.here();
    return root ? meant_path(*root, *written) : std::string(trim(*written));
  }
};

}  // namespace

std::shared_ptr<const KernelTool> exec_command_tool() {
  return std::make_shared<ExecCommandTool>();
}

}  // namespace brask
