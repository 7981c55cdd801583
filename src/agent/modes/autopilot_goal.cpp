/*
 * Lets the model set a goal with milestones and report progress on them, and judges after a turn
 * whether the run may settle. Two tools and one extension share a single Run: the tools change its
 * state, while the extension loads it, lets it rest when the user speaks and evaluates it after a
 * turn. Mounting has to come first, since it loads the saved state, stores the workspace and hands
 * out the tools. Larger changes are made on a copy and put back under the lock, and the gate is
 * worked out again from that copy. Saving to the session directory happens outside the lock.
 */
#include "agent/modes/autopilot_goal.h"

#include <algorithm>
#include <set>

#include "agent/engine_session.h"
#include "agent/modes/autopilot_state.h"
#include "agent/tools/tool_arguments.h"
#include "base/async/guarded.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

// The state and the gate that follows from it.
struct Run {
  Guarded<AutopilotState> state;
  // Handed in by whoever creates the extension and written through a pointer, so its holder sees a
  // change without touching the state.
  VerifyGate gate;

  // A goal that rests demands nothing.
  void set_gate(const AutopilotState& now) const {
    // Three conditions must hold together. A goal in `automatic` mode leaves the gate down, and so
    // does a `command` goal that rests; it rises again once a milestone update ends the rest.
    gate->store(now.goal && !now.rests &&
                now.verification_mode == AutopilotVerificationMode::command);
  }
};
using SharedRun = std::shared_ptr<Run>;

// An entry may be a bare path or an object with limits. The two forms exist only in the input:
// execute turns both into RequiredArtifact, so the state knows one form.
struct RequiredArtifactInput : Untagged<std::string, RequiredArtifact> {
  static constexpr std::string_view record_name = "RequiredArtifactInput";
  using Untagged::Untagged;
};

struct ConfigureGoalInput {
  // Absent and blank differ here: a blank goal without a plan path gives the goal up, an absent
  // one is refused unless a plan supplies it.
  std::optional<std::string> goal;
  std::optional<std::string> done_means;
  // Not optional, because an absent list and an empty one mean the same: take the milestones of
  // the plan.
  std::vector<AutopilotMilestone> milestones;
  std::optional<std::string> plan_path;
  std::optional<std::uint64_t> max_continue_rounds;
  std::optional<AutopilotVerificationMode> verification_mode;
  std::optional<std::vector<RequiredArtifactInput>> required_artifacts;
  std::optional<std::uint64_t> max_stagnation_rounds;

  // These keys have to agree with the properties in input_schema, which admits no others.
  static void fields(auto& f, auto& it) {
    f("goal", it.goal);
    f("doneMeans", it.done_means);
    f("milestones", it.milestones);
    f("planPath", it.plan_path);
    f("maxContinueRounds", it.max_continue_rounds);
    f("verificationMode", it.verification_mode);
    f("requiredArtifacts", it.required_artifacts);
    f("maxStagnationRounds", it.max_stagnation_rounds);
  }
};

struct UpdateMilestoneInput {
  std::string id;
  MilestoneStatus status{};
  // Absent leaves the stored note as it is, blank clears it. The same holds for the evidence.
  std::optional<std::string> note;
  std::optional<std::string> evidence;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("status", it.status, required);
    f("note", it.note);
    f("evidence", it.evidence);
  }
};

// What the model reads, and that the state is on disk, if it is.
std::string saved_text(std::string text, const AutopilotState& state, const ToolCtx& context) {
  // A failed save must not fail the call, because the shared state has already changed by then.
  // The model gets the usual text with a warning added, and the run goes on from memory.
  try {
    state.save(context.session_directory);
  } catch (const std::exception& error) {
    text += fill_in("\n(warning: failed to persist autopilot state: {})", error.what());
  }
  return text;
}

class ConfigureAutopilotGoalTool final : public KernelTool {
 public:
  explicit ConfigureAutopilotGoalTool(SharedRun run) : run_(std::move(run)) {}

  std::string name() const override { return "ConfigureAutopilotGoal"; }
  std::string description() const override {
    return "Set the Autopilot goal, explicit doneMeans criteria, ordered milestones (or "
           "auto-import "
           "them from a saved `.brask/plans/<slug>.md` via `planPath`), acceptance mode "
           "(auto|artifact|command|none), optional requiredArtifacts, and circuit breakers.";
  }
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "planPath": {"type": "string",
                     "description": "Optional workspace-relative path to a saved Plan Markdown file (e.g. `.brask/plans/auth.md`). Auto-imports goal, locked decisions, steps as milestones, and verification criteria when omitted."},
        "goal": {"type": "string",
                 "description": "Overall objective of this autonomous run (optional if `planPath` is provided). An empty text gives up the goal that was set."},
        "doneMeans": {"type": "string",
                      "description": "Concrete completion criteria (optional if `planPath` is provided)."},
        "milestones": {
          "type": "array",
          "minItems": 1,
          "items": {
            "type": "object",
            "properties": {
              "id": {"type": "string"}, "title": {"type": "string"}, "note": {"type": "string"},
              "evidence": {"type": "string"},
              "status": {"type": "string", "enum": ["pending", "in_progress", "done", "blocked"]}
            },
            "required": ["id", "title"],
            "additionalProperties": false
          }
        },
        "verificationMode": {"type": "string", "enum": ["auto", "artifact", "command", "none"],
                             "description": "Acceptance mode: auto (default; registered commands run strictly, otherwise ledger acceptance), artifact (requiredArtifacts gate final settlement), command (strict registered-command gate), none (no extra gate)."},
        "requiredArtifacts": {
          "type": "array",
          "description": "Final deliverables that must exist and be non-empty at settlement; entries are paths or objects {path, minBytes, minLines}. Paths resolve against the session workdir.",
          "items": {"anyOf": [
            {"type": "string"},
            {"type": "object",
             "properties": {"path": {"type": "string"}, "minBytes": {"type": "integer", "minimum": 1},
                            "minLines": {"type": "integer", "minimum": 1}},
             "required": ["path"], "additionalProperties": false}
          ]}
        },
        "maxContinueRounds": {"type": "integer", "minimum": 1, "maximum": 64,
                              "description": "Maximum automatic continuation rounds before pausing (default 24)."},
        "maxStagnationRounds": {"type": "integer", "minimum": 1, "maximum": 6,
                                "description": "Consecutive rounds without milestone or ledger progress before pausing (default 3)."}
      },
      "additionalProperties": false
    })");
  }
  // Names the plan file as something the call reads; without a `planPath` there is nothing to
  // name.
  std::vector<std::string> paths_read(const Json& arguments) const override {
    const auto plan = trimmed_text(arguments["planPath"]);
    return plan ? std::vector{*plan} : std::vector<std::string>();
  }
  std::string display_description(const Json&) const override { return "Configure Autopilot goal"; }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    auto input = read_arguments<ConfigureGoalInput>(arguments, name());
    ImportedPlan plan;
    const auto plan_path = filled(input.plan_path);
    // Only a goal that was sent, is blank and comes without a plan ends up here. With {"goal": ""}
    // the goal is given up; with a `planPath` beside it, the blank goal falls back to the one in
    // the plan; with {} the call goes on and is refused below.
    if (input.goal && !filled(input.goal) && !plan_path) return give_up(context);
    if (plan_path) {
      const std::string about =
          fill_in("ConfigureAutopilotGoal failed to read planPath `{}`", *plan_path);
      plan = import_plan(
          to_utf8(in_workspace(about, [&] { return context.workspace.read_file(*plan_path); })));
    }
    AutopilotState next;
    // What the call says wins over the plan, field by field. A call with its own goal and a
    // `planPath` keeps that goal and can still take doneMeans and milestones from the plan.
    next.goal = filled(input.goal) ? filled(input.goal) : plan.goal;
    if (!next.goal) {
      refuse("ConfigureAutopilotGoal requires non-empty `goal` (or a `planPath` with a goal)");
    }
    next.done_means = filled(input.done_means) ? filled(input.done_means) : plan.done_means;
    if (!next.done_means) next.done_means = "All milestones completed with verified evidence";
    // The two lists are never merged: one milestone in the call is enough to set aside those of
    // the plan.
    next.milestones = input.milestones.empty() ? plan.milestones : std::move(input.milestones);
    if (next.milestones.empty()) {
      refuse("ConfigureAutopilotGoal requires at least one milestone (or a `planPath` with steps)");
    }
    // The second of two could never be finished.
    std::set<std::string> ids;
    // Ids are compared trimmed and in lower case, because the update tool finds them that way and
    // stops at the first match. " M1" and "m1" therefore clash.
    for (const AutopilotMilestone& it : next.milestones) {
      if (!ids.insert(to_lower(trim(it.id))).second) {
        refuse(fill_in("ConfigureAutopilotGoal got two milestones with the id `{}`", it.id));
      }
    }
    next.plan_path = plan_path;
    next.locked_decisions = std::move(plan.decisions);
    next.verification_mode = input.verification_mode.value_or(AutopilotVerificationMode::automatic);
    // The schema's descriptions tell the model these same defaults, 24 and 3, so the two places
    // have to change together.
    next.set_limits(input.max_continue_rounds.value_or(24),
                    input.max_stagnation_rounds.value_or(3));
    if (input.required_artifacts) {
      for (const RequiredArtifactInput& it : *input.required_artifacts) {
        // Null when the entry is an object, which is then copied with its limits. A bare path sets
        // no limits, and fault_of then asks for at least one byte.
        const auto* path = it.as<std::string>();
        next.required_artifacts.push_back(
            path ? RequiredArtifact{.path = *path, .min_bytes = {}, .min_lines = {}}
                 : *it.as<RequiredArtifact>());
      }
    }
    // Has to come before the summary and the save: it puts the earlier ledger into `next`, which
    // both of them use.
    take(next);
    const std::string summary = next.progress_summary();
    return {.text = saved_text("Autopilot goal configured:\n" + summary, next, context),
            .structured = Json{
                {"status", summary},
                {"goal", next.goal},
                {"doneMeans", next.done_means},
                {"planPath", next.plan_path},
                {"milestones", to_json(next.milestones)},
                {"verificationMode", to_word(next.verification_mode)},
                {"maxContinueRounds", next.max_continue_rounds},
                {"persisted",
                 (EngineSession(context.session_directory).notes() / "autopilot.json").string()}}};
  }

 private:
  // Replaces the state but carries the ledger over, so a new goal does not wipe the record of
  // earlier work. The argument is changed on purpose: the caller goes on to save and show it with
  // the ledger in it. The lock ends before the gate is set.
  void take(AutopilotState& next) const {
    {
      const auto state = run_->state.lock();
      next.ledger_entries = state->ledger_entries;
      *state = next;
    }
    run_->set_gate(next);
  }
  // An empty state goes the same way as a new goal. The gate falls because there is no goal, while
  // the ledger entries stay and are saved with it.
  ToolOutput give_up(const ToolCtx& context) const {
    AutopilotState none;
    take(none);
    return {.text = saved_text("There is no Autopilot goal any more.", none, context)};
  }

  const SharedRun run_;
};

class UpdateAutopilotMilestoneTool final : public KernelTool {
 public:
  explicit UpdateAutopilotMilestoneTool(SharedRun run) : run_(std::move(run)) {}

  std::string name() const override { return "UpdateAutopilotMilestone"; }
  std::string description() const override {
    return "Update the status (`pending`, `in_progress`, `done`, or `blocked`) of a configured "
           "Autopilot milestone. Marking `done` should record `evidence` (artifact paths, exit "
           "codes, entry counts) into the persistent progress ledger.";
  }
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "id": {"type": "string"},
        "status": {"type": "string", "enum": ["pending", "in_progress", "done", "blocked"]},
        "note": {"type": "string"},
        "evidence": {"type": "string",
                     "description": "Hard completion evidence: artifact paths, exit codes, entry counts. Encouraged whenever marking `done`."}
      },
      "required": ["id", "status"],
      "additionalProperties": false
    })");
  }
  std::string display_description(const Json& arguments) const override {
    return fill_in("Update Autopilot milestone {}", arguments["id"].text().value_or("milestone"));
  }

  // Changes the milestone in place under the lock and copies the result out, so that the gate, the
  // summary and the write to disk work on the copy without holding the lock.
  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const auto input = read_arguments<UpdateMilestoneInput>(arguments, name());
    AutopilotState now;
    {
      const auto state = run_->state.lock();
      const auto found = std::ranges::find_if(state->milestones, [&](const auto& it) {
        return equal_ignoring_case(trim(it.id), trim(input.id));
      });
      // Returns before anything has changed, so an unknown id neither ends the rest nor writes to
      // the ledger.
      if (found == state->milestones.end()) {
        return ToolOutput::error(
            fill_in("Unknown Autopilot milestone `{}`. Configure milestones first with "
                    "`ConfigureAutopilotGoal`.",
                    input.id));
      }
      found->status = input.status;
      // Work on a milestone means the goal is being pursued again. In `command` mode the gate
      // rises with it, through set_gate below.
      state->rests = false;
      if (input.note) found->note = filled(input.note);
      // Set before the ledger entry is made, which copies the stored evidence. Evidence given with
      // `in_progress` thus still appears when a later `done` brings none.
      if (input.evidence) found->evidence = filled(input.evidence);
      // Only these two outcomes are recorded; `pending` and `in_progress` change just the
      // milestone. Marking `done` twice adds two entries, since nothing looks for an earlier one.
      if (input.status == MilestoneStatus::done || input.status == MilestoneStatus::blocked) {
        state->ledger_entries.push_back(
            {.milestone_id = found->id,
             .milestone_title = found->title,
             .status = input.status,
             .evidence = found->evidence,
             .recorded_at_ms = static_cast<std::uint64_t>(unix_milliseconds())});
      }
      now = *state;
    }
    run_->set_gate(now);
    const std::string summary = now.progress_summary();
    return {.text = saved_text("Autopilot progress:\n" + summary, now, context),
            .structured = Json{{"status", summary}}};
  }

 private:
  const SharedRun run_;
};

// Ties the shared state to the life of a session: mounting, turns, settlement and compaction. It
// has its own take, which replaces the whole state, ledger included, unlike the one in the
// configure tool.
class AutopilotGoalExtension final : public KernelExtension {
 public:
  explicit AutopilotGoalExtension(VerifyGate gate) { run_->gate = std::move(gate); }

  std::string_view id() const override { return "brask.autopilot_goal"; }

  void on_mount(ExtensionMountCtx& session) override {
    directory_ = session.session_dir;
    workspace_ = session.ports.workspace;
    // The port may be empty, and then sleeps_ keeps its default answer of false. The lambda holds
    // copies of the function and the session id, so it does not depend on `session` outliving this
    // call.
    if (const auto& will_be_woken = session.ports.will_be_woken) {
      sleeps_ = [will_be_woken, id = session.session_id] { return will_be_woken(id); };
    }
    // Loaded before the tools are handed out, so that their first call already finds the saved
    // goal. A later restore can replace it.
    take(AutopilotState::load(directory_));  // the history of older sessions has none
    session.tools = {std::make_shared<ConfigureAutopilotGoalTool>(run_),
                     std::make_shared<UpdateAutopilotMilestoneTool>(run_)};
  }

  Json state() const override {
    const auto state = run_->state.lock();
    // A ledger without a goal still counts as used, which is how the record outlives a goal that
    // was given up.
    const bool is_unused = !state->goal && state->ledger_entries.empty();
    return is_unused ? Json(JsonObject()) : to_json(*state);
  }
  void restore(const Json& kept) override {
    // Spares a parse and a replacement when nothing differs. A fresh session that kept an empty
    // object returns here, because state() gives an empty object too.
    if (kept == state()) return;
    try {
      take(from_json<AutopilotState>(kept));
    } catch (const JsonError& error) {
      // The parse throws before take is entered, so the state and the gate stay as they were.
      log_warning("agent", std::string("The goal of the session can't be read: ") + error.what());
    }
  }

  // What drives the agent on knows nothing of what the user wants now. The agent does.
  void before_turn(BeforeTurnCtx& turn) override {
    // Noted before the early return, because after_turn reads it whether or not there is a goal.
    is_awaited_ = turn.is_awaited;
    // The lock is released at the end of this statement. It must not be held further, since take
    // locks again below.
    AutopilotState now = *run_->state.lock();
    if (!now.goal) return;
    // Input that is not news is taken as the user's own words: the goal comes to rest and the
    // counts of rounds and stagnation start again from zero. News leaves all of this alone.
    if (!turn.is_news) {
      now.hear(turn.input);
      now.rests = true;
      now.continues_used = now.stagnation_rounds = 0;
      now.seen.reset();
    }
    // Also reached on a turn with news, so a goal already at rest is mentioned again until
    // something ends the rest.
    if (now.rests) turn.extra_context.push_back(now.at_rest());
    take(std::move(now));
  }
  // Text that arrives this way is only heard; it neither puts the goal to rest nor resets the
  // counters.
  void on_steering(const std::string& text) override { run_->state.lock()->hear(text); }

  SettlementDecision after_turn(const AfterTurnContext&) override {
    AutopilotState now = *run_->state.lock();  // no call runs that could change it meanwhile
    // Evaluation may change the copy, which is why it is put back afterwards. The check of the
    // artifacts is passed as a function, so evaluate decides if the files are looked at.
    auto decision =
        now.evaluate(sleeps_(), is_awaited_, [&] { return missing(now.required_artifacts); });
    take(now);
    // An accepted settlement returns without a write to disk; the state in memory is already up to
    // date.
    if (decision.kind == SettlementDecision::Kind::accept) return decision;
    try {
      now.save(directory_);
    } catch (const std::exception&) {  // the run goes on without it
    }
    return decision;
  }

  CompactionContribution before_compaction(std::uint64_t, std::string_view) override {
    // Held to the end of the function, as the text is built straight from the shared state.
    // Milestones alone are enough to contribute, even without a goal.
    const auto state = run_->state.lock();
    if (!state->goal && state->milestones.empty()) return {};
    std::string text =
        "This session is running in `autopilot` long-horizon unattended mode. Preserve the overall "
        "goal, doneMeans, verification requirements, milestone statuses with their evidence, the "
        "progress ledger, and remaining milestones verbatim so execution continues smoothly "
        "without repeating completed work:\n" +
        state->progress_summary();
    if (!state->ledger_entries.empty()) {
      // Passing the number of entries as the limit asks for the whole ledger.
      text +=
          "\nFull progress ledger (pin verbatim):\n" + state->ledger(state->ledger_entries.size());
    }
    return {.instructions = std::move(text)};
  }

 private:
  void take(AutopilotState state) const {
    // The gate must be worked out first, because the next line moves the state away.
    run_->set_gate(state);
    *run_->state.lock() = std::move(state);
  }

  std::vector<std::string> missing(const std::vector<RequiredArtifact>& artifacts) const {
    std::vector<std::string> lines;
    for (const RequiredArtifact& it : artifacts) {
      const std::string fault = fault_of(it);
      // An artifact in order gives a blank fault and no line, so an empty result means that
      // nothing is missing.
      if (!fault.empty()) lines.push_back(it.path + " — " + fault);
    }
    return lines;
  }

  // Wherever the workspace lies. Blank when the file is as it should be.
  std::string fault_of(const RequiredArtifact& artifact) const {
    try {
      const WorkspaceStat stat = workspace_->stat(artifact.path);
      if (!stat.exists) return "missing or unreadable: No such file or directory";
      if (!stat.is_file) return "not a regular file";
      // Without a limit one byte is still required, so an empty file fails: size 0 gives "only 0
      // bytes, needs >= 1".
      const std::uint64_t least = artifact.min_bytes.value_or(1);
      if (stat.size_bytes < least) {
        return fill_in("only {} bytes, needs >= {}", stat.size_bytes, least);
      }
    } catch (const WorkspaceError& error) {
      return fill_in("missing or unreadable: {}", error.detail);
    }
    // The content is read only when a number of lines is asked for; otherwise the stat is enough.
    if (!artifact.min_lines) return "";
    try {
      const std::string text = workspace_->read_file(artifact.path);
      const std::size_t lines = split_lines(text).size();
      // Comes before the line count is judged, so a file that isn't text is reported as such even
      // if it has enough lines. A text of 3 lines with a minimum of 5 gives "only 3 lines, needs
      // >= 5".
      if (!is_utf8(text)) return "unreadable as text: stream did not contain valid UTF-8";
      if (lines >= *artifact.min_lines) return "";
      return fill_in("only {} lines, needs >= {}", lines, *artifact.min_lines);
    } catch (const WorkspaceError& error) {
      return fill_in("unreadable as text: {}", error.detail);
    }
  }

  // Made before the constructor body runs, which stores the gate in it. The tools hold the same
  // pointer, so the state lives as long as any of them.
  const SharedRun run_ = std::make_shared<Run>();
  std::filesystem::path directory_;
  // Null until on_mount sets it, and fault_of uses it unchecked, so artifacts can be examined only
  // after mounting.
  std::shared_ptr<WorkspacePort> workspace_;
  std::function<bool()> sleeps_ = [] { return false; };
  bool is_awaited_ = false;  // the turn that runs
};

}  // namespace

// The one way in from outside: the classes above are local to this file, and the caller gets only
// the KernelExtension interface.
std::shared_ptr<KernelExtension> autopilot_goal(VerifyGate gate) {
  return std::make_shared<AutopilotGoalExtension>(std::move(gate));
}

}  // namespace brask
