/*
 * Gives an agent the tools to start, read, list and cancel background jobs. When a session is
 * mounted, the extension notes its id and workspace and adds the advice to the system prompt;
 * without a workspace on this machine it does nothing more. Before a turn it passes on news of
 * jobs and offers the tools that fit. A call is first checked in before_tool_call for what needs
 * the user, and JobTool::execute then completes its arguments and runs the function of its entry
 * in kTools.
 */
#include "work/jobs/job_tools.h"

#include <array>

#include "agent/tool_effects.h"
#include "agent/workspace/shell.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/json/schema.h"
#include "base/rpc/json_rpc.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Has two places to fill, both with the session's id. on_mount passes exactly two values, so text
// and call have to change together.
constexpr const char* kAdvice =
    R"(## Non-Blocking Background Jobs & Tool Discipline (Brask Host Managed)

Current Brask Session ID: `{}`

- A shell command that is likely to take more than 15 to 20 seconds (builds, remote syncs, test suites, benchmarks, long crawls) must not block the turn through `ExecCommand` or synchronous `sleep` polling. Call `job_start` with `sessionId="{}"`, a concise `title`, the shell `command`, optional `cwd` and optional `onCompletePrompt`, then end the turn with a short status note. Brask wakes this session automatically on completion.
- Inspect a deferred tool once with `GetToolSpec` before calling it through `CallDeferredTool` instead of guessing argument names. Where Pellwick's `workflow_run` is among your tools, consult `workflow_guide` before running scripts with it instead of guessing helper methods.
- Never dump large raw base64 payloads into terminal output or chat replies: write binary and image artefacts to workspace files and refer to their paths.)";

using namespace schema;

// The tools are offered in this order. JobTool refers to these entries and doesn't copy them, so
// they have to live as long as the program.
const std::array kTools = {
    JobToolEntry{
        "job_start",
        "Start a detached host-managed background command bound to a Brask session so long builds, "
        "tests, or remote scripts run without blocking chat. On Windows, default `shell` (`auto` / "
        "`powershell`) executes in Windows PowerShell 5.1 (`powershell.exe -NoProfile "
        "-NonInteractive -Command ...`); pass `shell: \"bash\"` to run Bash scripts directly in "
        "Git Bash with `MSYS_NO_PATHCONV=1` and UTF-8 stdio. Returns immediately with jobId; end "
        "your turn so the user can keep chatting freely. Brask automatically wakes the session on "
        "completion when wakeOnComplete is true (default).",
        members({{"sessionId", kFilledText},
                 {"title", kFilledText},
                 {"command", kFilledText},
                 {"cwd", kText},
                 {"workspacePath", kText},
                 {"shell", one_of({"auto", "powershell", "bash"})},
                 {"onCompletePrompt", kText},
                 {"wakeOnComplete", kYesOrNo}},
                {"sessionId", "title", "command"}),
        true, start_job},
    JobToolEntry{
        "job_status",
        "Read live status, exit code, log path, and recent output lines of a detached "
        "background job without interrupting it. Pass your own sessionId when re-reading a "
        "finished job so its stale queued wakeup notification is retracted instead of waking "
        "the session again.",
        members({{"jobId", kFilledText}, {"tailLines", kCount}, {"sessionId", kText}}, {"jobId"}),
        true, job_status},
    JobToolEntry{"job_list", "List detached background jobs for a session or workspace.",
                 members({{"sessionId", kText}, {"includeDismissed", kYesOrNo}}), false, list_jobs},
    JobToolEntry{"job_cancel",
                 "Terminate a running detached background job and its process tree. Only call when "
                 "the user explicitly asks to stop that job.",
                 members({{"jobId", kFilledText}}, {"jobId"}), false, cancel_job}};

// The job that a call names, under either name that JobTargetRequest takes.
std::optional<std::string> job_in(const Json& arguments) {
  return trimmed_text(first_member(arguments, {"jobId", "job_id"}));
}

// One entry of kTools bound to one session. The entry brings name, schema and function; this class
// adds the permissions, the context of the call and the translation of errors.
class JobTool final : public KernelTool {
 public:
  JobTool(BackgroundJobs& jobs, const JobToolEntry& definition, std::string session)
      : jobs_(jobs), it_(definition), session_(std::move(session)) {}

  std::string name() const override { return it_.name; }
  std::string description() const override { return it_.description; }
  Json input_schema() const override { return it_.schema; }
  bool is_deferred() const override { return true; }
  std::string display_description(const Json& arguments) const override {
    // Shows the title the agent gave, and the name of the tool for calls without one.
    return trimmed_text(arguments["title"]).value_or(name());
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

  Intents permission_intents(const Json& arguments, const EngineSettings& config) const override {
    // A tool that changes no files asks for nothing. For starting a job the command itself is
    // shown, for the others the tool's name and the job's id, cut to 120 characters.
    if (changes_no_files(effect_of(it_.name))) return {};
    if (it_.run == start_job) {
      return job_intents(jobs_, session_, arguments, config.workdir.text,
                         is_powershell(config.shell_executable));
    }
    const std::string job = job_in(arguments).value_or("");
    return {CustomIntent{it_.name, std::string(first_characters(job, 120))}};
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // Empty when the session works elsewhere; then the call fails before any job is touched.
    const auto workspace = context.config.workdir.here();
    if (!workspace) {
      throw ToolError(ToolError::Kind::failed, "Background jobs run on this machine only");
    }
    // A call without arguments may come as null. complete() only fills in objects, so without this
    // the session would be missing.
    Json given = arguments.is_null() ? Json(JsonObject()) : arguments;
    it_.complete(given, context.session_id);
    try {
      const EngineSettings& config = context.config;
      Json answer = it_.run(jobs_,
                            {.workspace = *workspace,
                             .hearers = Hearers(config.address()),
                             .session = session_,
                             .environment = config.shell_environment_policy,
                             .shell = config.shell_executable,
                             .unasked = context.unasked},
                            given);
      // How it ends nobody knows yet.
      const bool may_fail = context.unasked && it_.run == start_job;
      std::string text = write_json_pretty(answer);
      // The hint goes into the text alone; the structured answer stays as the function gave it.
      // The text is written first, since the answer is moved away below.
      if (may_fail) text.append("\n").append(kCouldOnlyLook);
      return {.text = std::move(text), .structured = std::move(answer), .looked_in_vain = may_fail};
    } catch (const JsonRpcError& error) {
      // Errors of the job functions become tool errors, so the agent reads the message as the
      // result of its call.
      throw ToolError(ToolError::Kind::failed, error.what());
    }
  }

 private:
  BackgroundJobs& jobs_;
  const JobToolEntry& it_;
  const std::string session_;  // whose agent calls
};

// on_mount has to come first, because the other steps rely on the session and workspace it notes.
// An empty workspace_ turns them all off.
class JobToolsExtension final : public KernelExtension {
 public:
  JobToolsExtension(BackgroundJobs& jobs, JobCallerOf caller)
      : jobs_(jobs), caller_(std::move(caller)) {}

  std::string_view id() const override { return "brask-background-jobs"; }

  void on_mount(ExtensionMountCtx& session) override {
    workspace_ = session.config.workdir.here();
    session_ = session.session_id;
    if (workspace_) {
      session.append_system_prompt(fill_in(kAdvice, session.session_id, session.session_id));
    }
  }

  void before_turn(BeforeTurnCtx& turn) override {
    if (!workspace_) return;
    // Comes before the check below, which returns early on most turns: news must be told even when
    // the tools stay as they are.
    if (std::string told = jobs_.tell_news(session_); !told.empty()) {
      turn.extra_context.push_back(std::move(told));
    }
    // The list is set only when the kind of turn changes. only_reads_ is empty at first, so the
    // first turn sets it. With turns that write, write and only read, it is set at the first and
    // the third.
    if (only_reads_ == turn.only_reads) return;
    only_reads_ = turn.only_reads;
    turn.tools.emplace();
    for (const JobToolEntry& each : kTools) {
      // In a turn that only reads, tools that change files are left out altogether, not merely
      // refused when called.
      if (!turn.only_reads || changes_no_files(effect_of(each.name))) {
        turn.tools->push_back(std::make_shared<JobTool>(jobs_, each, session_));
      }
    }
  }

  // Where the agent may do all without asking, the user is still asked about other projects.
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                    const Json& arguments) override {
    if (!workspace_) return {};
    if (tool == "job_start") {
      const auto named = trimmed_text(first_member(arguments, {"sessionId", "session_id"}));
      // A call that names no session means its own. The name is resolved before it is compared, so
      // another way to name the own session needs no question.
      const std::string woken = woken_session(jobs_, session_, named.value_or(session_));
      // The rights are looked up anew for each call, not kept from the mounting.
      return {.needs_user = woken != session_ && !caller_(*workspace_, session_).may_prompt(woken)};
    }
    const auto id = tool == "job_cancel" ? job_in(arguments) : std::nullopt;
    // One line is enough, as only the view is needed here. If no such job is found there is
    // nothing to ask the user about.
    const auto job = id ? jobs_.read(*id, 1) : std::nullopt;
    return {.needs_user = job && !caller_(*workspace_, session_).may_stop(job->view)};
  }

 private:
  // Only a reference: the jobs have to outlive the extension and the tools it has made.
  BackgroundJobs& jobs_;
  const JobCallerOf caller_;
  std::string session_;
  std::optional<std::filesystem::path> workspace_;  // on this machine
  std::optional<bool> only_reads_;                  // of the tools that the session has
};

}  // namespace

void JobToolEntry::complete(Json& arguments, const std::string& session) const {
  if (!knows_session || !arguments.object()) return;
  // A job may be for another session. But what one has read, another hasn't heard.
  if (!changes_no_files(effect_of(name)) &&
      trimmed_text(first_member(arguments, {"sessionId", "session_id"})))
    return;
  // Both spellings must not stand side by side: from session "a", {"session_id": "b"} on a reading
  // tool becomes {"sessionId": "a"}.
  arguments.object()->erase("session_id");
  arguments.set("sessionId", session);
}

std::span<const JobToolEntry> job_tool_entries() { return kTools; }

std::vector<PermissionIntent> job_intents(const BackgroundJobs& jobs, const std::string& session,
                                          const Json& arguments, const std::string& directory,
                                          bool powershell) {
  const auto command = trimmed_text(arguments["command"]);
  // Without a command there are no intents at all, not even the one for another session.
  if (!command) return {};
  const auto place = job_directory(directory, path_text(arguments["cwd"]));
  std::vector<PermissionIntent> intents{ExecShellIntent{*command, place, powershell}};
  // What the job's end says to another session is done with the rights of that one.
  const auto woken = trimmed_text(first_member(arguments, {"sessionId", "session_id"}));
  // A job that wakes its own session needs the shell intent only. For another session a second one
  // shows who is spoken to and what is said: "b: Deploy it", or "b: " without a prompt.
  if (woken && woken_session(jobs, session, *woken) != session) {
    const auto prompt =
        trimmed_text(first_member(arguments, {"onCompletePrompt", "on_complete_prompt"}));
    intents.push_back(CustomIntent{"prompt_session", *woken + ": " + prompt.value_or("")});
  }
  return intents;
}

std::shared_ptr<KernelExtension> job_tools(BackgroundJobs& jobs, JobCallerOf caller) {
  // The jobs are passed on by reference, while the extension takes over the caller function as its
  // own.
  return std::make_shared<JobToolsExtension>(jobs, std::move(caller));
}

}  // namespace brask
