// AutopilotState: the goal of a long run, how far it has come, and what follows from that when the
// model thinks it is done.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "agent/turn/kernel_extension.h"
#include "base/json/record.h"

namespace brask {

enum class MilestoneStatus { pending, in_progress, done, blocked };
constexpr auto words(MilestoneStatus) {
  return std::array{"pending", "in_progress", "done", "blocked"};
}

// What has to hold at the end, besides milestones that are done: files that exist, or commands
// that succeed on every change.
enum class AutopilotVerificationMode { automatic, artifact, command, none };
constexpr auto words(AutopilotVerificationMode) {
  return std::array{"auto", "artifact", "command", "none"};
}

struct AutopilotMilestone {
  std::string id;
  std::string title;
  MilestoneStatus status = MilestoneStatus::pending;
  std::optional<std::string> note;
  std::optional<std::string> evidence;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("title", it.title, required);
    f("status", it.status);
    f("note", it.note);
    f("evidence", it.evidence);
  }
};

struct AutopilotLedgerEntry {
  std::string milestone_id;
  std::string milestone_title;
  MilestoneStatus status{};
  std::optional<std::string> evidence;
  std::uint64_t recorded_at_ms = 0;

  static void fields(auto& f, auto& it) {
    f("milestoneId", it.milestone_id, required);
    f("milestoneTitle", it.milestone_title, required);
    f("status", it.status, required);
    f("evidence", it.evidence);
    f("recordedAtMs", it.recorded_at_ms, required);
  }
};

// A file that has to be there at the end, and isn't empty.
struct RequiredArtifact {
  std::string path;
  std::optional<std::uint64_t> min_bytes;
  std::optional<std::uint64_t> min_lines;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("minBytes", it.min_bytes);
    f("minLines", it.min_lines);
  }
};

struct AutopilotState {
  std::optional<std::string> goal;
  std::optional<std::string> done_means;
  std::optional<std::string> plan_path;
  std::vector<std::string> locked_decisions;
  AutopilotVerificationMode verification_mode{};
  std::vector<AutopilotMilestone> milestones;
  std::vector<RequiredArtifact> required_artifacts;
  std::uint64_t continues_used = 0;
  std::uint64_t max_continue_rounds = 24;
  std::uint64_t stagnation_rounds = 0;
  std::uint64_t max_stagnation_rounds = 3;
  std::vector<AutopilotLedgerEntry> ledger_entries;
  // The user has spoken since, so nobody works on it until the agent takes it up again.
  bool rests = false;
  std::vector<std::string> users_words;  // since the goal was set, the latest

  static void fields(auto& f, auto& it) {
    f("goal", it.goal, null_when_absent);
    f("doneMeans", it.done_means, null_when_absent);
    f("planPath", it.plan_path);
    f("lockedDecisions", it.locked_decisions, omit_if(it.locked_decisions.empty()));
    f("verificationMode", it.verification_mode);
    f("milestones", it.milestones);
    f("requiredArtifacts", it.required_artifacts, omit_if(it.required_artifacts.empty()));
    f("continuesUsed", it.continues_used);
    f("maxContinueRounds", it.max_continue_rounds);
    f("stagnationRounds", it.stagnation_rounds);
    f("maxStagnationRounds", it.max_stagnation_rounds);
    f("ledgerEntries", it.ledger_entries, omit_if(it.ledger_entries.empty()));
    f("rests", it.rests, omit_if(!it.rests));
    f("usersWords", it.users_words, omit_if(it.users_words.empty()));
  }

  // How far the run was when it was last looked at. Not kept on disk.
  std::optional<std::pair<std::vector<MilestoneStatus>, std::size_t>> seen;

  // The state of the session in that directory. A file that can't be read is set aside.
  static AutopilotState load(const std::filesystem::path& session);
  // Throws Failure.
  void save(const std::filesystem::path& session) const;

  // Numbers from outside have to make sense.
  void set_limits(std::uint64_t continue_rounds, std::uint64_t stagnation);

  // For the model.
  std::string progress_summary() const;
  std::string ledger(std::size_t last_entries) const;
  // What it has to know of a goal that rests; empty when there is nothing left to do.
  std::string at_rest() const;

  // The user has said something. What he says goes before the goal.
  void hear(std::string_view words);

  // Whether the turn may end: also when the session sleeps until something wakes it.
  // `missing_artifacts` gives a line for each that isn't as it should be; it is asked only when all
  // milestones are done. `is_awaited` is as BeforeTurnCtx has it.
  SettlementDecision evaluate(bool sleeps, bool is_awaited,
                              const std::function<std::vector<std::string>()>& missing_artifacts);

 private:
  std::string remaining(std::string_view item, std::string_view between) const;
  std::string blocked() const;
  std::string next_round() const;
};

// A goal with all its parts, from a plan that the planning mode has saved.
struct ImportedPlan {
  std::optional<std::string> goal;
  std::optional<std::string> done_means;
  std::vector<std::string> decisions;
  std::vector<AutopilotMilestone> milestones;
};
ImportedPlan import_plan(std::string_view text);

}  // namespace brask
