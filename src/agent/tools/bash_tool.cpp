/*
 * Offers a plain shell to modes that have little else. Permission, the question whether a command
 * may run beside others, and the run itself are all left to the shared shell functions, which get
 * the same arguments and the same working directory from the settings. What is added here is the
 * description with user and shell, and a clear note in the output of a cancelled command.
 */
#include "agent/tools/builtin_tools.h"
#include "agent/tools/shell_command.h"
#include "base/json/schema.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Makes sure that the output says once that the command was interrupted. "half" becomes "half", a
// line break and the note; nothing but blanks or "[cancelled]" is replaced by the note; an output
// that has the note already stays as it is.
std::string interrupted(std::string output) {
  if (output.find(kInterrupted) != output.npos) return output;
  const std::string_view said = trim(output);
  if (said.empty() || said == "[cancelled]") return std::string(kInterrupted);
  return output.append("\n").append(kInterrupted);
}

class BashTool final : public KernelTool {
 public:
  BashTool(std::string user, std::string shell)
      : user_(std::move(user)), shell_(std::move(shell)) {}

  std::string name() const override { return "bash"; }
  std::string description() const override {
    return "Run a shell command (" + shell_ + ") as " + user_ +
           " in the workdir. Returns combined stdout+stderr and the exit code; the process tree is "
           "killed after timeout_s seconds (default from config). For a job that should keep "
           "running, start it detached and log to a file, then read the log later.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"command", kText},
         {"timeout_s",
          described(Json{{"type", "integer"}}, "seconds before the command is killed")},
         {"description", described(kText,
                                   "Required: a clear, concise description of what this command "
                                   "does, in active voice and in the person's language.")}},
        {"command", "description"});
  }
  bool concurrency_safe(const Json& arguments, const EngineSettings& config) const override {
    return runs_only_reading(arguments, config);
  }
  Intents permission_intents(const Json& arguments, const EngineSettings& config) const override {
    // Has to name the directory that execute runs in, or permission would be given for another
    // place.
    return exec_intent(arguments, config.workdir.text, config);
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    ToolOutput output =
        run_shell_command(arguments, context, name(), context.config.workdir.text, "cmd");
    // Relies on run_shell_command having filled in `structured`, also for a command that was
    // cancelled.
    if ((*output.structured)["cancelled"] == true) output.text = interrupted(output.text);
    return output;
  }

 private:
  const std::string user_;
  const std::string shell_;
};

}  // namespace

std::shared_ptr<const KernelTool> bash_tool(std::string user, std::string shell) {
  return std::make_shared<BashTool>(std::move(user), std::move(shell));
}

}  // namespace brask
