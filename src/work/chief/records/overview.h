// The Chief's settings, and all that the application shows of him at once.
#pragma once

#include "work/chief/records/approvals.h"
#include "work/chief/records/awareness.h"
#include "work/chief/records/drafts.h"
#include "work/chief/records/profiles.h"

namespace brask {

// Gathers the records behind one view of the Chief. A ChiefConfigPatch comes in as JSON and its
// apply_to() changes a ChiefConfig; such a config then stands in ChiefOverview beside the
// templates, the counts and the lists of work. Each record names its members in fields(), and the
// list in ChiefOverview takes in the nested records, so a member left out of its own list is
// missing from the whole. ChiefConfig alone here also has columns().
inline constexpr std::string_view kChiefId = "brask-chief";

struct ChiefConfig {
  // Braces are needed: std::string takes a string_view only through an explicit constructor, so "=
  // kChiefId" would not compile.
  std::string chief_id{kChiefId};
  std::string display_name = "Chief";
  std::string engine = "Standard";
  std::optional<std::string> model_id;
  bool proactive_enabled = true;
  // In seconds: 900 is a quarter of an hour, and the 1800 below is half an hour.
  std::int64_t patrol_cooldown_secs = 900;
  std::int64_t stall_threshold_secs = 1800;
  std::uint64_t max_concurrent_write_workers = 4;
  std::uint32_t max_retry_rounds = 2;
  std::string updated_at;

  // auto& also binds to a const record, so one list can serve both reading and writing. A member
  // may be renamed freely, its quoted name may not, since that is what the JSON holds.
  static void fields(auto& f, auto& it) {
    f("chiefId", it.chief_id);
    f("displayName", it.display_name);
    f("engine", it.engine);
    f("modelId", it.model_id);
    f("proactiveEnabled", it.proactive_enabled);
    f("patrolCooldownSecs", it.patrol_cooldown_secs);
    f("stallThresholdSecs", it.stall_threshold_secs);
    f("maxConcurrentWriteWorkers", it.max_concurrent_write_workers);
    f("maxRetryRounds", it.max_retry_rounds);
    f("updatedAt", it.updated_at);
  }
  // The columns take their names from fields(), except that chiefId goes under id.
  static void columns(auto& f, auto& it) { as_in_json(f, it, {{"chiefId", "id"}}); }
};

// The Chief's id and the time of the update have no member here, so a patch cannot carry them.
struct ChiefConfigPatch {
  std::optional<std::string> display_name;
  std::optional<std::string> engine;
  // A blank text clears the model: in records_test.cpp " " turns "m" into nullopt. Absence could
  // not ask for that, as it only means that the patch says nothing.
  std::optional<std::string> model_id;
  std::optional<bool> proactive_enabled;
  // Numbers out of range move to a bound. In the test -5 becomes 30 here, a stall threshold of 10
  // becomes 60, 100 write workers become 32 and 9 rounds become 5.
  std::optional<std::int64_t> patrol_cooldown_secs;
  std::optional<std::int64_t> stall_threshold_secs;
  std::optional<std::uint64_t> max_concurrent_write_workers;
  std::optional<std::uint32_t> max_retry_rounds;

  // Values that make no sense become the nearest that do.
  void apply_to(ChiefConfig& config) const;

  static void fields(auto& f, auto& it) {
    f("displayName", it.display_name);
    f("engine", it.engine);
    f("modelId", it.model_id);
    f("proactiveEnabled", it.proactive_enabled);
    f("patrolCooldownSecs", it.patrol_cooldown_secs);
    f("stallThresholdSecs", it.stall_threshold_secs);
    // A negative count never gets as far as apply_to(): the test expects reading -1 to throw.
    f("maxConcurrentWriteWorkers", it.max_concurrent_write_workers, usize);
    f("maxRetryRounds", it.max_retry_rounds);
  }
};

// A kind of workers.
struct SubagentTemplate {
  // looks_at_others() compares this text exactly, so "Verifier" with a capital would give false.
  std::string id;
  std::string label;
  std::string role_prefix;
  std::string engine;
  bool uses_worktree = false;
  bool readonly = false;
  std::string description;

  // They look at what others have done, so they begin when these are ready.
  bool looks_at_others() const { return id == "verifier" || id == "researcher"; }

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("label", it.label);
    f("rolePrefix", it.role_prefix);
    f("engine", it.engine);
    f("usesWorktree", it.uses_worktree);
    f("readonly", it.readonly);
    f("description", it.description);
  }
};

const std::vector<SubagentTemplate>& builtin_subagent_templates();

struct OverviewTotals {
  // Absent is not the same as 0 here, whereas the counts below start at 0.
  std::optional<std::uint64_t> recent_terminal_window;
  std::uint64_t missions = 0;
  std::uint64_t workers = 0;
  std::uint64_t delegations = 0;

  static void fields(auto& f, auto& it) {
    f("recentTerminalWindow", it.recent_terminal_window);
    f("missions", it.missions);
    f("workers", it.workers);
    f("delegations", it.delegations);
  }
};

struct GlobalPoolStats {
  std::uint64_t active_write_workers = 0;
  // Starts at 0, not at the 4 of ChiefConfig, so whoever fills these counts has to set the limit
  // too.
  std::uint64_t max_concurrent_write_workers = 0;
  std::uint64_t active_readonly_workers = 0;
  std::uint64_t active_lead_assistants = 0;
  std::uint64_t interrupted_workers = 0;
  std::uint64_t pending_approvals = 0;
  std::uint64_t active_alerts = 0;

  static void fields(auto& f, auto& it) {
    f("activeWriteWorkers", it.active_write_workers);
    f("maxConcurrentWriteWorkers", it.max_concurrent_write_workers);
    f("activeReadonlyWorkers", it.active_readonly_workers);
    f("activeLeadAssistants", it.active_lead_assistants);
    f("interruptedWorkers", it.interrupted_workers);
    f("pendingApprovals", it.pending_approvals);
    f("activeAlerts", it.active_alerts);
  }
};

// Holds its parts by value, so it is a snapshot that later changes to the records do not reach.
// The counts in pool_stats are separate from the lists, so both have to be filled from the same
// state to agree.
struct ChiefOverview {
  OverviewTotals history_totals;
  ChiefConfig chief_config;
  std::vector<SubagentTemplate> templates;
  GlobalPoolStats pool_stats;
  std::vector<AssistantProfileCard> profiles;
  std::vector<MissionRecord> missions;
  std::vector<WorkerRunRecord> workers;
  std::vector<DelegationRecord> delegations;
  std::vector<WorkflowDraftRecord> workflow_drafts;
  std::vector<ApprovalItem> pending_approvals;
  std::vector<ProactiveAlert> active_alerts;
  std::vector<ActiveThreadEntry> active_threads;
  std::vector<GlobalTimelineEntry> recent_timeline;
  VectorModelConfig vector_config;

  static void fields(auto& f, auto& it) {
    f("historyTotals", it.history_totals);
    f("chiefConfig", it.chief_config);
    f("templates", it.templates);
    f("poolStats", it.pool_stats);
    f("profiles", it.profiles);
    f("missions", it.missions);
    f("workers", it.workers);
    f("delegations", it.delegations);
    f("workflowDrafts", it.workflow_drafts);
    f("pendingApprovals", it.pending_approvals);
    f("activeAlerts", it.active_alerts);
    f("activeThreads", it.active_threads);
    f("recentTimeline", it.recent_timeline);
    f("vectorConfig", it.vector_config);
  }
};

}  // namespace brask
