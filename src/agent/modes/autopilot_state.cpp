#include "agent/modes/autopilot_state.h"

#include <algorithm>

#include "agent/engine_session.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<AutopilotState>;

namespace {

constexpr std::string_view kUpdate = "UpdateAutopilotMilestone";

std::filesystem::path state_path(const std::filesystem::path& session) {
  return EngineSession(session).notes() / "autopilot.json";
}

bool says_something(const std::optional<std::string>& text) { return text && !is_blank(*text); }

std::string artifact_text(const RequiredArtifact& artifact) {
  std::string limits;
  if (artifact.min_bytes) limits = fill_in("minBytes={}", *artifact.min_bytes);
  if (artifact.min_lines) {
    limits += fill_in("{}minLines={}", limits.empty() ? "" : ", ", *artifact.min_lines);
  }
  return artifact.path + (limits.empty() ? "" : " (" + limits + ")");
}

}  // namespace

AutopilotState AutopilotState::load(const std::filesystem::path& session) {
  const auto path = state_path(session);
  AutopilotState state;
  try {
    state = read_json_file<AutopilotState>(path).value_or(AutopilotState());
  } catch (const MalformedJsonFile& malformed) {
    set_aside(path, malformed.what());
  }
  for (auto* text : {&state.goal, &state.done_means, &state.plan_path}) {
    if (!says_something(*text)) text->reset();
  }
  state.set_limits(state.max_continue_rounds, state.max_stagnation_rounds);
  state.continues_used = std::min(state.continues_used, state.max_continue_rounds);
  return state;
}

void AutopilotState::save(const std::filesystem::path& session) const {
  write_json_text(state_path(session), write_record(*this));
}

void AutopilotState::set_limits(std::uint64_t continue_rounds, std::uint64_t stagnation) {
  max_continue_rounds = std::clamp<std::uint64_t>(continue_rounds, 1, 64);
  max_stagnation_rounds = std::clamp<std::uint64_t>(stagnation, 1, 6);
}

std::string AutopilotState::ledger(std::size_t last_entries) const {
  std::vector<std::string> lines;
  const std::size_t begin = ledger_entries.size() - std::min(last_entries, ledger_entries.size());
  for (std::size_t at = begin; at < ledger_entries.size(); ++at) {
    const AutopilotLedgerEntry& it = ledger_entries[at];
    lines.push_back(
        fill_in("- [{}] {} -> {}", it.milestone_id, it.milestone_title, to_word(it.status)));
    if (says_something(it.evidence)) lines.back() += " — evidence: " + *it.evidence;
  }
  return joined(lines, "\n");
}

std::string AutopilotState::progress_summary() const {
  std::vector<std::string> lines;
  if (goal) lines.push_back("Goal: " + *goal);
  if (done_means) lines.push_back("Done means: " + *done_means);
  if (plan_path) lines.push_back("Plan source: " + *plan_path);
  if (!locked_decisions.empty()) lines.push_back("Locked user decisions (honor verbatim):");
  for (const std::string& decision : locked_decisions) lines.push_back("  - " + decision);
  lines.push_back(fill_in("Verification mode: {}", to_word(verification_mode)));
  if (!required_artifacts.empty()) {
    std::vector<std::string> artifacts;
    std::ranges::transform(required_artifacts, std::back_inserter(artifacts), artifact_text);
    lines.push_back("Required artifacts: " + joined(artifacts, ", "));
  }
  lines.push_back(fill_in("Auto-continue budget: {}/{}", continues_used, max_continue_rounds));
  lines.push_back(fill_in("Stagnation guard: {}/{}", stagnation_rounds, max_stagnation_rounds));
  for (const AutopilotMilestone& it : milestones) {
    lines.push_back(fill_in("- [{}] ({}) {}", it.id, to_word(it.status), it.title));
    if (says_something(it.note)) lines.back() += " — " + *it.note;
    if (says_something(it.evidence)) lines.push_back("  evidence: " + *it.evidence);
  }
  if (!ledger_entries.empty()) lines.push_back("Recent ledger:\n" + ledger(6));
  return joined(lines, "\n");
}

// The milestones that aren't done, each as `item` has it.
std::string AutopilotState::remaining(std::string_view item, std::string_view between) const {
  std::vector<std::string> open;
  for (const AutopilotMilestone& it : milestones) {
    if (it.status != MilestoneStatus::done) open.push_back(fill_in(item, it.id, it.title));
  }
  return joined(open, between);
}

void AutopilotState::hear(std::string_view words) {
  constexpr std::size_t kMostWords = 5, kMostCharacters = 500;
  if (!goal || is_blank(words)) return;
  users_words.push_back(shortened(trim(words), kMostCharacters, " […]"));
  if (users_words.size() > kMostWords) users_words.erase(users_words.begin());
}

// The milestones that wait for the user, and why.
std::string AutopilotState::blocked() const {
  std::vector<std::string> all;
  for (const AutopilotMilestone& it : milestones) {
    if (it.status != MilestoneStatus::blocked) continue;
    all.push_back(fill_in("{} ({})", it.title, it.note.value_or("needs user input")));
  }
  return joined(all, "; ");
}

// What the model is told when it thinks that it is done.
std::string AutopilotState::next_round() const {
  std::string text = fill_in(
      "[Autopilot round {}/{}] Goal not yet complete (doneMeans: {}). Continue autonomously on "
      "remaining milestones and update them via `{}`:\n{}",
      continues_used, max_continue_rounds, done_means.value_or("all milestones done"), kUpdate,
      remaining("- [{}] {}", "\n"));
  if (stagnation_rounds != 0) {
    text += fill_in(
        "\nStagnation warning {}/{}: this round must advance a milestone or record new "
        "`evidence`.",
        stagnation_rounds, max_stagnation_rounds);
  }
  if (users_words.empty()) return text;
  text +=
      "\nSince the goal was set the user has said what stands here. His words go first: do nothing "
      "that they rule out, and change the milestones that they change.";
  for (const std::string& words : users_words) {
    text += "\n> " + joined(split_lines(words), "\n> ");
  }
  return text;
}

std::string AutopilotState::at_rest() const {
  std::string open;
  for (const AutopilotMilestone& it : milestones) {
    if (it.status == MilestoneStatus::done) continue;
    open += fill_in("\n- [{}] {}", it.id, it.title);
    if (it.status == MilestoneStatus::blocked) {
      open += fill_in(" (blocked: {})", it.note.value_or("needs user input"));
    }
  }
  if (!goal || open.empty()) return "";
  return fill_in(
      "[Autopilot] An earlier goal of this conversation rests, because the user has spoken since: "
      "{}\nNot done yet:{}\nWhat he says goes first. Where he still wants the goal, go on by "
      "telling with `{}` how far a milestone is; where he wants something else, set the goal anew. "
      "To give it up, call `ConfigureAutopilotGoal` with an empty `goal`.",
      *goal, open, kUpdate);
}

SettlementDecision AutopilotState::evaluate(
    bool sleeps, bool is_awaited,
    const std::function<std::vector<std::string>()>& missing_artifacts) {
  using enum SettlementDecision::Kind;
  if (!goal || milestones.empty() || rests) return {};
  if (const std::string waiting = blocked(); !waiting.empty()) {
    if (!is_awaited) return {};  // the user reads what the agent needs
    return {reject, "Autopilot paused on blocked milestone(s): " + waiting};
  }
  if (sleeps) return {};
  const std::string open = remaining("[{}] {}", ", ");
  std::vector<std::string> missing;
  if (open.empty()) {
    if (verification_mode != AutopilotVerificationMode::none) missing = missing_artifacts();
    if (missing.empty()) {
      rests = true;  // the conversation goes on as a plain one
      return {};
    }
  }

  std::pair now(std::vector<MilestoneStatus>(), ledger_entries.size());
  for (const AutopilotMilestone& it : milestones) now.first.push_back(it.status);
  stagnation_rounds = seen == now ? stagnation_rounds + 1 : 0;
  seen = now;
  if (stagnation_rounds >= max_stagnation_rounds) {
    return {reject,
            fill_in("Autopilot stagnation breaker reached: {} consecutive round(s) without "
                    "milestone or ledger progress (max {}). Remaining milestones: {}. Change "
                    "approach, advance a milestone, or record `evidence` via `{}`; if genuinely "
                    "stuck, mark the milestone `blocked` with the exact blocker.",
                    stagnation_rounds, max_stagnation_rounds, open, kUpdate)};
  }
  const bool may_go_on = continues_used < max_continue_rounds;
  if (may_go_on) ++continues_used;
  if (open.empty()) {
    const std::string lines = joined(missing, "\n");
    if (!may_go_on) {
      return {reject, fill_in("Autopilot circuit breaker reached ({}/{} auto-continue rounds) with "
                              "required deliverables still missing:\n{}",
                              continues_used, max_continue_rounds, lines)};
    }
    return {go_on, fill_in("[Autopilot artifact acceptance {}/{}] Milestones are done but required "
                           "deliverables are missing or below minimums:\n{}\nProduce these files "
                           "(exact path, non-empty, respecting minBytes/minLines) before claiming "
                           "completion.",
                           continues_used, max_continue_rounds, lines)};
  }
  if (!may_go_on) {
    return {reject, fill_in("Autopilot circuit breaker reached ({}/{} auto-continue rounds). "
                            "Remaining milestones: {}",
                            continues_used, max_continue_rounds, open)};
  }
  return {go_on, next_round()};
}

namespace {

enum class Section { none, goal, decisions, steps, verification };

Section section_of(std::string_view heading) {
  const std::string lower = to_lower(heading);
  const std::pair<Section, std::vector<std::string_view>> kSections[] = {
      {Section::goal, {"goal", "目标"}},
      {Section::decisions, {"decision", "决策"}},
      {Section::steps, {"step", "步骤"}},
      {Section::verification, {"verification", "验证", "验收"}}};
  for (const auto& [section, words] : kSections) {
    if (contains_any(lower, words)) return section;
  }
  return Section::none;
}

// Without the mark of a list before it. What is printed bold begins with "*" as well.
std::string_view without_bullet(std::string_view line) {
  for (const std::string_view bullet : {"- ", "* ", "• "}) {
    if (line.starts_with(bullet)) return trim(line.substr(bullet.size()));
  }
  return line;
}

// How long the number is with which a line begins, "12. "; 0 when there is none.
std::size_t number_size(std::string_view line) {
  const std::size_t dot = line.find(". ");
  const bool is_number =
      dot != line.npos && dot > 0 && std::ranges::all_of(line.substr(0, dot), is_digit);
  return is_number ? dot + 2 : 0;
}

// Where steps are numbered, all up to the next number belongs to one. Otherwise each line is one.
std::vector<std::string> steps_in(const std::vector<std::string_view>& lines) {
  const bool is_numbered = std::ranges::any_of(lines, number_size);
  std::vector<std::string> steps;
  std::size_t indent = 0;
  for (const std::string_view line : lines) {
    if (is_blank(line)) continue;
    const std::size_t number = number_size(line);
    if (number > 0 || !is_numbered) {
      const std::string_view step = trim(line.substr(number));
      steps.emplace_back(number > 0 ? step : without_bullet(step));
      indent = number;
    } else if (!steps.empty()) {
      const std::size_t margin = std::min(line.find_first_not_of(' '), indent);
      steps.back().append("\n  ").append(line.substr(margin));
    }
  }
  std::erase_if(steps, [](const std::string& step) { return step.empty(); });
  return steps;
}

std::string_view without_box(std::string_view line) {
  line = without_bullet(line);
  for (const std::string_view box : {"[ ]", "[x]", "[X]"}) {
    while (line.starts_with(box)) line = trim(line.substr(box.size()));
  }
  return line;
}

}  // namespace

ImportedPlan import_plan(std::string_view text) {
  ImportedPlan plan;
  std::optional<std::string> title;
  std::vector<std::string> goal;
  std::vector<std::string> checks;
  std::vector<std::string_view> steps;
  Section section = Section::none;
  const auto add = [](std::vector<std::string>& lines, std::string_view line) {
    if (!line.empty()) lines.emplace_back(line);
  };
  for (const std::string_view whole : split_lines(text)) {
    const std::string_view line = trim(whole);
    // What is indented belongs to a step.
    if (whole.starts_with("# ")) {
      if (!title) title = trim(line.substr(2));
    } else if (whole.starts_with("## ")) {
      section = section_of(line.substr(3));
    } else if (section == Section::goal) {
      add(goal, line);
    } else if (section == Section::decisions) {
      add(plan.decisions, without_bullet(line));
    } else if (section == Section::verification) {
      add(checks, without_box(line));
    } else if (section == Section::steps) {
      steps.push_back(whole);
    }
  }
  for (std::string& step : steps_in(steps)) {
    plan.milestones.push_back(
        {.id = fill_in("m{}", plan.milestones.size() + 1), .title = std::move(step)});
  }
  plan.goal = goal.empty() ? title : joined(goal, " ");
  if (!checks.empty()) plan.done_means = joined(checks, "; ");
  return plan;
}

}  // namespace brask
