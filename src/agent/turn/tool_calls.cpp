#include "agent/turn/tool_calls.h"

#include <algorithm>
#include <array>
#include <system_error>
#include <utility>

#include "agent/seen_files.h"
#include "agent/tool_effects.h"
#include "agent/working_time.h"
#include "agent/workspace/kept_workspace.h"
#include "agent/workspace/running_commands.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/crypto/hash.h"
#include "base/json/elements.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using Finished = kernel::ToolFinished;

// Errors that may be gone in a moment, and those that won't, whatever else they say.
bool is_transient(const ToolError& error) {
  constexpr std::array kLasting = {"http 400",         "http 401",         "http 403",
                                   "http 404",         "http 422",         "not found",
                                   "invalid argument", "permission denied"};
  constexpr std::array kPassing = {"timed out",
                                   "timeout",
                                   "connection reset",
                                   "connection refused",
                                   "broken pipe",
                                   "unexpected eof",
                                   "temporarily unavailable",
                                   "resource busy",
                                   "http 429",
                                   "http 502",
                                   "http 503",
                                   "http 504",
                                   "502 bad gateway",
                                   "503 service unavailable",
                                   "504 gateway timeout",
                                   "too many requests",
                                   "sharing violation",
                                   "os error 32"};
  const std::string text = to_lower(error.what());
  return error.kind == ToolError::Kind::failed && !contains_any(text, kLasting) &&
         contains_any(text, kPassing);
}

// Tries again what only reads and may work the next time. Cancelled passes.
ToolOutput execute(const KernelTool& tool, const Json& arguments, const ToolCtx& context,
                   bool only_reads) {
  constexpr int kMostAttempts = 3;
  for (int attempt = 1;; ++attempt) {
    throw_if_cancelled();
    try {
      return tool.execute(arguments, context);
    } catch (const ToolError& error) {
      if (!only_reads || attempt == kMostAttempts || !is_transient(error)) {
        return ToolOutput::error(error.what());
      }
    } catch (const std::exception& error) {
      return ToolOutput::error(error.what());
    }
    sleep_for(std::chrono::milliseconds(150) * (1 << (attempt - 1)));
  }
}

// What is left of the list that the call has set, if it has.
std::optional<std::vector<TodoItem>> pending_items(const std::string& tool,
                                                   const ToolOutput& output) {
  if (tool != "TodoWrite" || output.is_error || !output.structured) return std::nullopt;
  auto items = from_json<TodoList>(*output.structured).todos;
  std::erase_if(items, [](const TodoItem& it) {
    return it.status != TodoStatus::pending && it.status != TodoStatus::in_progress;
  });
  return items;
}

// What a call does to files, by their paths.
struct ChangedFiles {
  Guarded<std::map<std::string, FileVersion>> versions;
  Guarded<std::map<std::string, FileMutationPort::Kept>> kept;  // until the change is on record
};

// Who looks at what a call does to files without a word.
struct Watches {
  // By what a command destroys that goes on record before the rest.
  void end(bool was_stopped) {
    lost.clear();
    if (unseen && !was_stopped) unseen->end();
    unseen.reset();
  }

  std::unique_ptr<FileMutationPort::Watch> unseen = {};
  std::vector<std::unique_ptr<FileMutationPort::Watch>> lost = {};
};

// A stopped command may still tidy up. What it does until then is its work as well, so the watch
// lasts as long.
class Rest {
 public:
  Rest(std::string command, Watches watches)
      : command_(std::move(command)), watches_(std::move(watches)) {}
  Rest(const Rest&) = delete;
  ~Rest() {
    const CancelShield shield;
    await_end_of_command(command_);
    watches_.end(true);
  }

 private:
  const std::string command_;
  Watches watches_;
};

// A call on its way. One of "CallDeferredTool" is a call of the tool that it names, for
// everybody who is asked or told.
class ToolCall {
 public:
  ToolCall(const ExtractedToolCall& call, const TurnLog& turn)
      : call_(call), turn_(turn), name_(call.name) {
    if (call.refusal) return;
    arguments_ = parse_json(call.arguments);
    if (name_ == kCallDeferredTool) {
      name_ = arguments_["name"].text().value_or("");
      effective_name_ = name_;
      Json given = arguments_.take("arguments");
      for (const char* name : {"name", "arguments"}) arguments_.object()->erase(name);
      // What stands beside these was meant as arguments: the tool shall not run without them.
      if (!given.is_null() || !arguments_.object()->empty()) arguments_ = std::move(given);
    }
    tool_ = session_.tools.catalog().find(name_);
  }

  const ExtractedToolCall& wanted() const { return call_; }
  bool may_run_beside_others() const {
    return looks_up() || (tool_ && tool_->concurrency_safe(arguments_, session_.config));
  }

  ToolResult run() {
    start_ = Clock::now();
    ToolResult result = reach_tool();
    result.observation = observe_call(name_, call_.refusal ? Json(call_.arguments) : arguments_,
                                      intents_, result.output);
    result.observation.reached_tool = result.finished.has_value();
    result.observation.is_waiting |= Clock::now() - start_ >= std::chrono::seconds(1);
    return result;
  }

 private:
  // The model has to say which tool it means: one may work on a copy, another one on the real data.
  std::string new_names() const {
    std::string names;
    const ToolOutput found = session_.tools.catalog().look_up({{"names", JsonArray{name_}}});
    for (const Json& tool : elements((*found.structured)["tools"])) {
      const auto name = *tool["name"].text();
      names +=
          fill_in("\n- {}: {}", name, session_.tools.catalog().find(name)->short_description());
    }
    if (names.empty()) return "";
    return ". It may have meant a tool that isn't there at the moment, or one of these:" + names;
  }

  bool looks_up() const { return !call_.refusal && call_.name == kGetToolSpec; }

  ToolResult reach_tool() {
    if (call_.refusal) return refused("invalid tool call: " + *call_.refusal);
    if (looks_up()) {
      session_.emit(kernel::ToolStarted{call_.id, name_, effective_name_, name_, arguments_});
      return end(session_.tools.catalog().look_up(arguments_), Finished::How::completed);
    }
    // An extension may have kept the tool from the model. If that calls it all the same, it hears
    // why it can't.
    if (tool_ || session_.extensions.rules_out(name_)) {
      if (const auto reason = ask_extensions()) {
        return end(ToolOutput::error("[blocked by hook] " + *reason), Finished::How::completed);
      }
    }
    if (!tool_) return refused("unknown tool: " + name_ + new_names());
    // A tool could read its arguments from an array as well, but asks for permission by their
    // names.
    if (!arguments_.object()) return refused("invalid tool call: `arguments` must be an object");
    const std::string description = tool_->display_description(arguments_);
    session_.emit(
        kernel::ToolStarted{call_.id, call_.name, effective_name_, description, arguments_});
    try {
      if (const auto reason = ask_permission(description)) {
        if (failed_early_) return end(*std::move(failed_early_), Finished::How::completed);
        return end(ToolOutput::error("[permission denied] " + *reason), Finished::How::rejected);
      }
    } catch (const std::exception& error) {
      return end(ToolOutput::error(error.what()), Finished::How::completed);
    }
    return run_tool();
  }

  // Why they don't let the call run. They may also change what it asks for.
  std::optional<std::string> ask_extensions() {
    try {
      auto decision = session_.extensions.before_tool_call(name_, call_.id, arguments_);
      if (decision.rewritten_arguments) arguments_ = *std::move(decision.rewritten_arguments);
      needs_user_ = decision.needs_user;
      return std::move(decision.blocked);
    } catch (const Cancelled&) {
      return "turn cancelled";
    }
  }

  // The user may have taken away full access since the turn began.
  BashPermissionPolicy strictest_policy() const {
    using enum BashPermissionPolicy;
    const auto begun = session_.config.permission_policy;
    const auto& latest = session_.config.latest_guards;
    const auto now = latest ? latest().policy : begun;
    for (const auto strict : {always_ask, smart}) {
      if (begun == strict || now == strict) return strict;
    }
    return begun;
  }

  // Why the call may not run.
  std::optional<std::string> ask_permission(const std::string& description) {
    intents_ = tool_->permission_intents(arguments_, session_.config);
    const auto reads = tool_->paths_read(arguments_);
    if (intents_.empty() && reads.empty()) return std::nullopt;
    try {
      auto decision = session_.ports.permissions->authorize(
          {.call_id = call_.id,
           .tool_name = name_,
           .description = description,
           .intents = intents_,
           .policy = strictest_policy(),
           .reads = reads,
           .agent = session_.mode.id,
           .needs_user = needs_user_,
           .looked_in_vain = looked_in_vain(),
           .fails_anyway = effect_of(name_) == ToolEffect::edits
                               ? std::function([this] { return fails_anyway(); })
                               : nullptr});
      unasked_ = decision.unasked;
      told_ = decision.told;
      said_of_lost_ = std::move(decision.said_of_lost);
      return std::move(decision.denied);
    } catch (const Cancelled&) {
      return "turn cancelled: the user hadn't answered yet whether this may run, and hasn't "
             "refused it";
    }
  }

  bool looked_in_vain() const {
    return std::ranges::any_of(intents_, [&](const PermissionIntent& intent) {
      const auto* command = intent.as<ExecShellIntent>();
      const auto in_vain = session_.looked_in_vain->lock();
      return command && std::ranges::find(*in_vain, *command) != in_vain->end();
    });
  }

  // Whether the user needn't be asked, since the call would fail in any case. Lets the tool work up
  // to its first change to find out.
  bool fails_anyway() {
    struct WouldChange {};
    KeptWorkspace workspace(*session_.ports.workspace,
                            [](const auto&, const auto&, const auto&) { throw WouldChange(); });
    ChangedFiles none;
    try {
      ToolOutput output = tool_->execute(arguments_, context(workspace, none));
      if (output.is_error) failed_early_ = std::move(output);
    } catch (const WouldChange&) {
      return false;
    } catch (const std::exception& error) {
      failed_early_ = ToolOutput::error(error.what());
    }
    return failed_early_.has_value();
  }

  ToolResult run_tool() {
    ChangedFiles changed;
    ToolOutput output;
    Watches watches{.unseen = watch_unseen_changes()};
    try {
      watches.lost = keep_lost_by_commands();
      KeptWorkspace workspace(*session_.ports.workspace,
                              [&](const auto& path, const auto& content, const auto& read) {
                                keep(path, content, read, changed);
                              });
      output = execute_in_time(context(workspace, changed));
    } catch (const Cancelled&) {
      output = ToolOutput::error("tool execution cancelled");
    } catch (const std::exception& failure) {  // also of who keeps files first, or is asked
      output = ToolOutput::error(failure.what());
    }
    std::shared_ptr<void> rest;
    if (output.structured && (*output.structured)["cancelled"].boolean() == true) {
      rest =
          std::make_shared<Rest>(command_mark(session_.id, turn_.id, call_.id), std::move(watches));
    }
    // The user needn't wait for what he has stopped, but a turn that goes on does.
    if (!CancelToken::current().cancelled()) rest.reset();
    watches.end(CancelToken::current().cancelled());
    if (said_of_lost_) output.text += said_of_lost_();
    if (output.looked_in_vain) {
      for (const PermissionIntent& intent : intents_) {
        const auto* command = intent.as<ExecShellIntent>();
        if (command) session_.looked_in_vain->lock()->push_back(*command);
      }
    }
    session_.extensions.after_tool_execution(name_, call_.id, arguments_,
                                             may_change_workspace(intents_), output);
    ToolFacts facts{std::move(*changed.versions.lock()), pending_items(name_, output)};
    ToolResult result = end(std::move(output), Finished::How::completed);
    if (!facts.empty()) result.facts = std::move(facts);
    result.rest = std::move(rest);
    return result;
  }

  ToolOutput execute_in_time(const ToolCtx& context) const {
    const bool only_reads = reads_workspace(effect_of(name_)) && !may_change_workspace(intents_);
    ToolOutput output;
    const auto work = [&] { output = execute(*tool_, arguments_, context, only_reads); };
    const auto& limit = session_.ports.tool_seconds;
    const auto seconds = limit ? limit() : std::nullopt;
    if (!seconds) {
      work();
      return output;
    }
    const std::string stopped =
        fill_in("[stopped after {} s, the limit that the user has set for tools]", *seconds);
    if (!within_working_time(std::chrono::seconds(*seconds), work)) {
      return ToolOutput::error(stopped);
    }
    if (output.text.ends_with(kInterrupted) && !CancelToken::current().cancelled()) {
      // A command tells what it has said until then.
      output.text.replace(output.text.size() - kInterrupted.size(), kInterrupted.size(), stopped);
    }
    return output;
  }

  // Null where there is nothing to watch, and where that fails: the tool runs all the same.
  std::unique_ptr<FileMutationPort::Watch> watch_unseen_changes() const {
    const ToolEffect effect = effect_of(name_);
    const bool only_reads = effect == ToolEffect::runs_commands && !may_change_workspace(intents_);
    if (!session_.ports.mutations || !may_change_unseen(effect) || only_reads) return nullptr;
    const CancelShield shield;
    try {
      return session_.ports.mutations->watch(doer());
    } catch (const std::exception& error) {
      log_warning("agent", "Can't watch what " + name_ + " changes: " + error.what());
      return nullptr;
    }
  }
  // Where something is lost for good that the user hasn't been told of he is asked, whatever he has
  // allowed.
  std::vector<std::unique_ptr<FileMutationPort::Watch>> keep_lost_by_commands() {
    std::vector<std::unique_ptr<FileMutationPort::Watch>> kept;
    if (!session_.ports.mutations || unasked_) return kept;
    for (const PermissionIntent& intent : intents_) {
      const auto* command = intent.as<ExecShellIntent>();
      if (!command) continue;
      std::string lost;
      try {
        auto losses = session_.ports.mutations->keep_lost_by(doer(), *command);
        if (losses && !told_) lost = losses->lost();
        kept.push_back(std::move(losses));
      } catch (const std::exception& failure) {
        lost = lost_for_good("what the command changes", failure);
      }
      if (!lost.empty()) require_leave_to_lose(lost);
    }
    return kept;
  }
  TurnOfTool doer() const { return {session_.id, turn_.id, turn_.number, name_}; }

  // Keeps the old content, so that the user can go back. Where that can't be he is asked first,
  // whatever he has allowed.
  void keep(const std::string& path, const std::optional<std::string_view>& content,
            const std::function<std::string()>& read, ChangedFiles& changed) {
    if (!session_.ports.mutations || !read) return;
    try {
      auto kept = session_.ports.mutations->keep(doer(), path, content, read);
      changed.kept.lock()->insert_or_assign(path, std::move(kept));
    } catch (const std::exception& failure) {
      require_leave_to_lose(lost_for_good(path, failure));
    }
  }

  void require_leave_to_lose(const std::string& lost) {
    ApprovalDecision decision = ApprovalDecision::deny("nobody is there to be asked");
    if (session_.ports.permissions) {
      decision = session_.ports.permissions->authorize(
          {.call_id = call_.id,
           .tool_name = name_,
           .description = tool_->display_description(arguments_),
           .intents = intents_,
           .policy = session_.config.permission_policy,
           .agent = session_.mode.id,
           .needs_user = true,
           .danger = lost});
    }
    if (!decision.denied) return;
    throw ToolError(ToolError::Kind::permission_denied,
                    fill_in("Nothing was changed. {}. {}", lost, *decision.denied));
  }

  // The change stands: whoever can't take note of it is no failure of the call.
  void note(FileMutation mutation, ChangedFiles& changed) {
    const CancelShield shield;
    const auto kept = std::exchange((*changed.kept.lock())[mutation.path], nullptr);
    if (kept) mutation.before.stored_at = *kept;
    SeenFiles(session_.directory, session_.ports.workspace->root()).changed(mutation);
    // The session may work on another machine, and those who are told don't know its home.
    if (mutation.path.starts_with("~/")) {
      attempt("agent", "Can't tell where " + mutation.path + " is", [&] {
        mutation.path = session_.ports.workspace->real_paths({mutation.path}).front();
      });
    }
    const std::string path = mutation.path;
    const auto hash = [](const FileState& state) {
      return state.content ? std::optional(sha256_hex(*state.content)) : std::nullopt;
    };
    const FileVersion version{hash(mutation.before), hash(mutation.after)};
    if (!version.before_sha || version.before_sha != version.after_sha) {
      changed.versions.lock()->insert_or_assign(path, version);
    }
    if (!session_.ports.mutations) return;
    attempt("agent", "Can't record the change of " + path,
            [&] { session_.ports.mutations->record(doer(), std::move(mutation)); });
  }

  ToolCtx context(WorkspacePort& workspace, ChangedFiles& changed) {
    return {
        .session_id = session_.id,
        .session_directory = session_.directory,
        .turn_id = turn_.id,
        .turn_number = turn_.number,
        .call_id = call_.id,
        .agent = session_.mode.id,
        .config = session_.config,
        .workspace = workspace,
        .changed_file = [&, this](FileMutation mutation) { note(std::move(mutation), changed); },
        .user_input = session_.ports.user_input.get(),
        .update =
            [this](const ToolUpdate& update) {
              session_.emit(kernel::ToolUpdated{call_.id, call_.name, effective_name_, update});
            },
        .permissions = session_.ports.permissions.get(),
        .unasked = unasked_};
  }

  // The call reached no tool.
  static ToolResult refused(const std::string& reason) {
    return {ToolOutput::error("[harness] " + reason), std::nullopt};
  }

  ToolResult end(ToolOutput output, Finished::How how) {
    const auto duration =
        std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start_);
    return {std::move(output),
            Finished{.call_id = call_.id,
                     .name = call_.name,
                     .effective_name = effective_name_,
                     .how = how,
                     .duration_ms = static_cast<std::uint64_t>(duration.count())}};
  }

  const ExtractedToolCall& call_;
  const TurnLog& turn_;
  const SessionCore& session_ = turn_.session;
  const KernelTool* tool_ = nullptr;
  std::string name_;  // of the tool that runs
  std::optional<std::string> effective_name_;
  Json arguments_;
  std::vector<PermissionIntent> intents_;
  bool needs_user_ = false, unasked_ = false, told_ = false;
  std::function<std::string()> said_of_lost_;  // as ApprovalDecision has it
  std::optional<ToolOutput> failed_early_;     // see fails_anyway()
  Deadline start_;
};

// Runs some calls at once, as many as the settings allow.
std::vector<ToolResult> run_wave(std::span<ToolCall> calls, std::size_t most) {
  std::vector<ToolResult> results(calls.size());
  if (calls.size() == 1) {
    results[0] = calls[0].run();
    return results;
  }
  TaskGroup<> running;
  const auto wait_for_one = [&] {
    const CancelShield shield;  // a cancelled call ends by itself, with a result
    wait_for(running.next()).join();
  };
  for (std::size_t at = 0; at < calls.size(); ++at) {
    if (running.size() == most) wait_for_one();
    const auto run = [&, at] { results[at] = calls[at].run(); };
    try {
      running.spawn(run);
    } catch (const std::system_error&) {  // there is no thread left
      run();
    }
  }
  while (!running.empty()) wait_for_one();
  return results;
}

}  // namespace

void run_tool_calls(const std::vector<ExtractedToolCall>& calls, const TurnLog& turn,
                    const std::function<void(const ExtractedToolCall&, ToolResult)>& keep) {
  std::vector<ToolCall> all;
  all.reserve(calls.size());
  for (const ExtractedToolCall& call : calls) all.emplace_back(call, turn);
  const std::size_t most = std::max<std::size_t>(turn.session.config.max_concurrent_tools, 1);

  for (std::span<ToolCall> left = all; !left.empty();) {
    if (CancelToken::current().cancelled()) {
      const CancelShield shield;
      for (const ToolCall& call : left) {
        keep(call.wanted(),
             {.output = ToolOutput::error(std::string(kInterrupted)), .is_interrupted = true});
      }
      return;
    }
    const auto alone = std::ranges::find_if_not(left, &ToolCall::may_run_beside_others);
    const std::size_t wave = std::max<std::size_t>(alone - left.begin(), 1);
    if (wave > 1) {
      turn.session.emit(kernel::Notice{"[harness] concurrent_wave count=" + std::to_string(wave)});
    }
    auto results = run_wave(left.first(wave), most);
    const CancelShield shield;
    for (std::size_t at = 0; at < wave; ++at) {
      auto rest = std::move(results[at].rest);
      if (rest) turn.session.ports.rests->lock()->push_back(std::move(rest));
      keep(left[at].wanted(), std::move(results[at]));
    }
    left = left.subspan(wave);
  }
}

}  // namespace brask
