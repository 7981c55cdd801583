/*
 * Decides whether a turn may settle by comparing two numbers: generation, which rises when a tool
 * may have changed files, and verified_generation, the last one that passed its checks or was let
 * through without them. After a turn the loop runs the registered commands through the turn's
 * shell tool, stamps their results with the generation it started from, and accepts only a full
 * set that fits the present state; otherwise repair sends the failures back or rejects. The
 * extension and its configuring tool share one VerifyState behind a lock, which is released while
 * commands run.
 */
#include "agent/modes/verify_loop.h"

#include <algorithm>

#include "agent/history/branch_facts.h"
#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Names the extension and also the records that it keeps in the history.
constexpr std::string_view kId = "brask.verify_loop";

// What a run of a command has shown.
struct CheckEvidence {
  std::string check_id;  // the command
  CheckOutcome outcome;
  std::string output_ref;
  std::optional<std::string> inline_output;

  // The fields of the outcome are written flat, beside checkId, not as an object of their own.
  static void fields(auto& f, auto& it) {
    f("checkId", it.check_id);
    CheckOutcome::fields(f, it.outcome);
    f("outputRef", it.output_ref);
    f("inlineOutput", it.inline_output);
  }
};

// Counts characters, not bytes, and keeps the end: of 5000 characters the last 3000 remain, behind
// the mark that says so.
std::string tail_of(std::string_view text) {
  constexpr std::size_t kMost = 3000;
  if (count_characters(text) <= kMost) return std::string(text);
  return "...[truncated]\n" + std::string(last_characters(text, kMost));
}

struct VerifyState {
  std::vector<std::string> commands;
  std::uint64_t max_rounds = 1;
  std::uint64_t rounds_used = 0;  // in this turn
  std::uint64_t generation = 0;   // rises with every change of the workspace
  // Starts equal to generation, so a workspace in which nothing has changed needs no check. Empty
  // means that no generation counts as verified, whatever number generation has.
  std::optional<std::uint64_t> verified_generation = 0;
  std::vector<CheckEvidence> last_evidence;
  std::string active_check;  // the call that runs now
  Json active_arguments;
  bool was_rewritten = false;

  // Trims the commands and drops blank ones before comparing, so registering the same list again
  // with other spacing keeps the verified state. Clearing the list keeps it as well, and so does
  // any change at generation 0, where there is nothing to check yet.
  void set_commands(const std::vector<std::string>& wanted) {
    const auto before = std::exchange(commands, {});
    for (const std::string& command : wanted) {
      if (!is_blank(command)) commands.emplace_back(trim(command));
    }
    // Others haven't seen yet what has changed.
    if (generation > 0 && !commands.empty() && commands != before) verified_generation.reset();
  }
  void set_max_rounds(std::uint64_t rounds) {
    max_rounds = std::clamp<std::uint64_t>(rounds, 1, 8);
  }

  // Compares pair by pair and in order, so a missing, added or moved command fails the whole set.
  // A result from an older generation doesn't count either: evidence stamped 3 is worthless once
  // generation is 4.
  bool all_pass() const {
    const auto passes = [&](const CheckEvidence& it, const std::string& command) {
      return it.check_id == command && it.outcome.generation == generation && !it.outcome.failed();
    };
    return !commands.empty() && std::ranges::equal(last_evidence, commands, passes);
  }

  // Called with the state locked. With max_rounds at 2, the first two failures of a turn send the
  // agent on as 1/2 and 2/2, and the third rejects. The verified mark is dropped in either case,
  // so validate_settlement objects too until a later check passes.
  SettlementDecision repair(const std::string& details) {
    using enum SettlementDecision::Kind;
    verified_generation.reset();
    if (rounds_used < max_rounds) {
      ++rounds_used;
      return {go_on, fill_in("[VerifyLoop check {}/{} FAILED, generation {}]\n{}", rounds_used,
                             max_rounds, generation, details)};
    }
    return {reject, fill_in("VerifyLoop: generation {} unverified after {} repair rounds. {}",
                            generation, rounds_used, details)};
  }
};
using SharedState = std::shared_ptr<Guarded<VerifyState>>;

class ConfigureVerifyChecksTool final : public KernelTool {
 public:
  explicit ConfigureVerifyChecksTool(SharedState state) : state_(std::move(state)) {}

  std::string name() const override { return "ConfigureVerifyChecks"; }
  std::string description() const override {
    return "Inspect the last check evidence or register the relevant shell checks for this "
           "workspace. After edits VerifyLoop requires registered checks to pass on the latest "
           "files.";
  }
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "commands": {"type": "array", "items": {"type": "string"},
                     "description": "Ordered list of shell verification commands (e.g. `[\"cargo test\", \"npx tsc --noEmit\"]`). Pass an empty array to clear."},
        "max_rounds": {"type": "integer",
                       "description": "Maximum automated fix-and-reverify rounds per turn (1..=8)."}
      },
      "additionalProperties": false
    })");
  }
  // Without either argument the call only reads the state, so it may run beside others.
  bool concurrency_safe(const Json& arguments, const EngineSettings&) const override {
    return !arguments.find("commands") && !arguments.find("max_rounds");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const auto state = state_->lock();
    const Json& commands = arguments["commands"];
    // An absent list leaves the commands as they are, while an empty array clears them. The answer
    // is built under the same lock, so it shows the state right after this change.
    if (commands.array()) state->set_commands(texts_in(commands));
    if (const auto rounds = arguments["max_rounds"].natural()) state->set_max_rounds(*rounds);
    const Json answer{{"commands", to_json(state->commands)},
                      {"maxRounds", state->max_rounds},
                      {"generation", state->generation},
                      {"lastChecks", to_json(state->last_evidence)}};
    return {.text = write_json(answer), .structured = answer};
  }

 private:
  const SharedState state_;
};

class VerifyLoop final : public KernelExtension {
 public:
  VerifyLoop(const std::vector<std::string>& commands, std::uint64_t max_rounds, VerifyGate goal)
      : goal_(std::move(goal)) {
    const auto state = state_->lock();
    state->set_commands(commands);
    state->set_max_rounds(max_rounds);
  }

  std::string_view id() const override { return kId; }

  void on_mount(ExtensionMountCtx& session) override {
    // The tool gets the same state as the loop, so what the model registers holds from the next
    // look at it.
    session.tools = {std::make_shared<ConfigureVerifyChecksTool>(state_)};
  }
  void before_turn(BeforeTurnCtx&) override { state_->lock()->rounds_used = 0; }

  void after_tool_execution(std::string_view, std::string_view call, const Json& arguments,
                            bool may_have_changed_files, const ToolOutput&) override {
    const auto state = state_->lock();
    // The loop's own checks don't raise generation, even if they write files, as a build does.
    // Otherwise each run would make its own evidence outdated and no generation could ever pass.
    if (state->active_check == call) {
      state->was_rewritten = arguments != state->active_arguments;
    } else if (may_have_changed_files) {
      ++state->generation;
    }
  }

  SettlementDecision after_turn(const AfterTurnContext& turn) override {
    std::vector<std::string> commands;
    std::uint64_t generation = 0;
    {
      // The lock covers only this snapshot. check and after_tool_execution take it themselves
      // while the commands run, so holding it on would block them.
      const auto state = state_->lock();
      if (state->commands.empty() && !needs_commands()) return {};
      if (state->verified_generation == state->generation) return {};
      if (state->commands.empty()) {
        return state->repair(
            "No check is registered for these changes. Register the relevant test, build or lint "
            "command with ConfigureVerifyChecks so it can run on the latest files.");
      }
      commands = state->commands;
      generation = state->generation;
    }
    const char* shell = turn.tools.find("ExecCommand") ? "ExecCommand" : "bash";
    if (!turn.tools.find(shell)) {
      return {SettlementDecision::Kind::reject,
              "VerifyLoop: unverified (no registered shell tool)"};
    }
    std::vector<CheckEvidence> evidence;
    std::string failures;
    // A failing command doesn't end the loop, so the model gets all failures in one round. A call
    // that was refused or left does end it, and the evidence gathered so far is dropped.
    for (const std::string& command : commands) {
      throw_if_cancelled();
      const Check made = check(turn, shell, command, generation, failures);
      if (made.is_left) return {};
      if (made.is_refused) return leave_unchecked(command);
      evidence.push_back(made.evidence);
    }
    throw_if_cancelled();
    const auto state = state_->lock();
    state->last_evidence = std::move(evidence);
    // Judged against the present state, not the snapshot. If commands or generation changed
    // meanwhile, this is false even when nothing failed, and then failures is empty.
    if (state->all_pass()) {
      state->verified_generation = state->generation;
      return {};
    }
    return state->repair(
        failures.empty()
            ? "Check plan or workspace generation changed during verification. Verify again."
            : failures);
  }

  // Repeats the two tests of after_turn just before the turn settles, so a change that came after
  // the checks still stops it. Returns the objection, or nothing when the turn may settle.
  std::optional<std::string> validate_settlement() override {
    const auto state = state_->lock();
    if (state->commands.empty() && !needs_commands()) return std::nullopt;
    if (state->verified_generation == state->generation) return std::nullopt;
    return fill_in(
        "VerifyLoop: generation {} unverified; files or checks changed before settlement",
        state->generation);
  }

 private:
  struct Check {
    CheckEvidence evidence = {};
    bool is_refused = false;  // these two are as OwnToolCall has them
    bool is_left = false;
  };

  // A null goal demands commands, just as a goal that is set to true does; only one that is false
  // lets changes pass with none registered.
  bool needs_commands() const { return !goal_ || *goal_; }

  // Without a goal that insists, the present generation is marked as verified although nothing
  // ran. So the refused command isn't tried again until files or commands change.
  SettlementDecision leave_unchecked(const std::string& command) {
    if (goal_ && *goal_) {
      return {SettlementDecision::Kind::reject,
              fill_in("VerifyLoop: unverified. The goal demands `{}`, which wasn't allowed to run.",
                      command)};
    }
    const auto state = state_->lock();
    state->verified_generation = state->generation;
    return {.text = fill_in("[Nothing was checked: `{}` wasn't allowed to run]", command)};
  }

  // Runs one of the commands. The history tells of it before and after, so that a summary of the
  // conversation knows what fails.
  Check check(const AfterTurnContext& turn, const char* shell, const std::string& command,
              std::uint64_t generation, std::string& failures) {
    const std::string call = "verify_" + new_hex_id();
    // Tests may take long; whoever doesn't want to wait stops the turn.
    const Json arguments = {
        {"command", command},
        {"timeout_s", 3600},
        {"description", fill_in("Verify generation {}: {}", generation, command)}};
    const auto note = [&](const char* phase, Json data) {
      turn.keep(kId,
                {{"phase", phase}, {"tool", shell}, {"callId", call}, {"data", std::move(data)}});
    };
    note("intent", arguments);
    {
      const auto state = state_->lock();
      // Has to be set before the tool runs, since after_tool_execution knows the check by this id
      // and compares its arguments with these.
      state->active_check = call;
      state->active_arguments = arguments;
      state->was_rewritten = false;
    }
    OwnToolCall made =
        turn.run_tool({.id = call, .name = shell, .arguments = write_json(arguments)});
    ToolOutput& output = made.output;
    {
      const auto state = state_->lock();
      state->active_check.clear();
      // Other arguments may have run another command, whose success would prove nothing about this
      // one. So the output is replaced by an error, which then counts as a tool error in the
      // evidence.
      if (state->was_rewritten) {
        output = ToolOutput::error(
            "[blocked by hook] verification tool arguments were rewritten; no matching evidence");
      }
    }
    // Output without structured details yields no exit code and no timeout. Cancellation is also
    // taken from the current task, in case the tool didn't report it.
    const Json details = output.structured.value_or(Json());
    CheckEvidence evidence{.check_id = command,
                           .outcome = {.generation = generation,
                                       .exit_code = details["exit_code"].integer(),
                                       .timed_out = details["timed_out"].boolean() == true,
                                       .cancelled = details["cancelled"].boolean() == true ||
                                                    CancelToken::current().cancelled(),
                                       .tool_error = output.is_error},
                           .output_ref = output.full_output_path.value_or("tool-call:" + call)};
    if (!output.full_output_path) evidence.inline_output = tail_of(output.text);
    // Noted before the refused and left calls are sorted out, so their intent gets its result in
    // the history as well.
    note("result", to_json(evidence));
    if (made.is_left || made.is_refused) {
      return {.is_refused = made.is_refused, .is_left = made.is_left};
    }

    const CheckOutcome& outcome = evidence.outcome;
    if (outcome.failed()) {
      const auto word = [](bool value) { return value ? "true" : "false"; };
      // An exit code of 1 is shown as Some(1), and None means that the tool gave no code.
      const std::string code =
          outcome.exit_code ? fill_in("Some({})", *outcome.exit_code) : std::string("None");
      failures += failures.empty() ? "" : "\n\n";
      failures += fill_in("Check `{}` failed (exit={}, timeout={}, cancelled={}, output={}):\n{}",
                          command, code, word(outcome.timed_out), word(outcome.cancelled),
                          evidence.output_ref, tail_of(output.text));
    }
    return {std::move(evidence)};
  }

  const VerifyGate goal_;  // null in modes that work without one
  const SharedState state_ = std::make_shared<Guarded<VerifyState>>();
};

}  // namespace

std::shared_ptr<KernelExtension> verify_loop(std::vector<std::string> commands,
                                             std::uint64_t max_rounds, VerifyGate goal) {
  return std::make_shared<VerifyLoop>(commands, max_rounds, std::move(goal));
}

}  // namespace brask
