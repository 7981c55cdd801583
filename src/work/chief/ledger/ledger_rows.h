// Rows of the Chief's database as records. Each reader wants the columns that stand beside it, in
// that order; further ones may follow.
#pragma once

#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "base/json/json.h"
#include "base/log/log.h"
#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// These names have no table prefix, so a join with another table that has an id or a status would
// make them ambiguous.
inline const std::string kMissionColumns =
    "id, lead_assistant_id, delegated_by_chief, item_id, workspace_path, title, summary, kind, "
    "status, retry_count, max_retries, created_at, updated_at, workflow_id, depends_on_json, "
    "artifacts_json";
MissionRecord read_mission(Query& row);

// All with "w." before them.
inline const std::string kWorkerColumns =
    "w.id, w.mission_id, w.lead_assistant_id, w.item_id, w.template_id, w.role_name, w.title, "
    "w.engine, w.layer, w.status, w.uses_worktree, w.worktree_id, w.worktree_path, w.branch, "
    "w.claim_key, w.depends_on_json, w.retry_round, w.mandate_json, w.handoff_json, w.started_at, "
    "w.updated_at, w.finished_at, w.superseded_by";
// Counted from 0, as the readers count: w.id is 0, w.retry_round 16 and the mandate 17. It has to
// move when a column is put in before it.
inline constexpr int kWorkerMandate = 17;  // the column
// Also the index of the first column that a query adds after these: the 23 take 0 to 22, so an
// extra one is at 23.
inline constexpr int kWorkerColumnCount = 23;
WorkerRunRecord read_worker(Query& row);

inline const std::string kApprovalColumns =
    "id, item_id, mission_id, worker_id, lead_assistant_id, kind, title, summary, diff_stats, "
    "branch, worktree_path, options_json, status, decision_note, created_at, resolved_at, "
    "review_snapshot_json, git_result, claim_cleanup";
ApprovalItem read_approval(Query& row);

inline const std::string kAlertColumns =
    "id, kind, dedup_key, severity, title, summary, related_assistant_ids_json, "
    "related_item_ids_json, requires_user_approval, draft_action_json, status, created_at, "
    "cooldown_until";
ProactiveAlert read_alert(Query& row);

// All with "t." before them.
inline const std::string kTimelineColumns =
    "t.id, t.assistant_id, t.track, t.category, t.title, t.summary, t.tags_json, t.item_id, "
    "t.status, t.superseded_by, t.created_at, t.updated_at";
// An extra column after these has index 12.
inline constexpr int kTimelineColumnCount = 12;
GlobalTimelineEntry read_timeline(Query& row);

// All with "d." before them. What a newer program has written may be unreadable: this throws then.
inline const std::string kDelegationColumns =
    "d.delegation_id, d.mission_id, d.target_assistant_id, d.target_workspace_id, "
    "d.project_workspace_id, d.session_id, d.turn_id, d.engine, d.status, d.title, d.summary, "
    "d.last_report, d.created_at, d.updated_at, d.reused_session, d.mandate_json, d.progress_json";
// From 0 again: d.reused_session is 14, the mandate 15 and the progress 16.
inline constexpr int kDelegationMandate = 15;  // the column
inline constexpr int kDelegationColumnCount = 17;
DelegationRecord read_delegation(Query& row);

// The table's chief_delivery_json isn't among these, so read_workflow_draft doesn't return the
// delivery; it needs a query of its own.
inline const std::string kDraftColumns =
    "id, title, summary, source, status, workspace_path, project_workspace_id, steps_json, "
    "launched_workflow_id, created_at, updated_at";
WorkflowDraftRecord read_workflow_draft(Query& row);

inline const std::string kProfileColumns =
    "assistant_id, display_name, engine, specialties_json, preferred_worker_engines_json, "
    "total_completed, total_failed, total_rejected, recent_pitfalls_json, notes, updated_at, "
    "model_id, persona_summary, active_focus_json, last_active_at";
AssistantProfileCard read_profile(Query& row);

inline const std::string kThreadColumns =
    "id, title, assistant_ids_json, item_ids_json, status, conflict_note, updated_at";
ActiveThreadEntry read_thread(Query& row);

// All rows. One that can't be read costs itself only.
template <class Read>
auto all_rows(Query& query, const Read& read) {
  // The element type follows from what the reader returns, so any of the readers above fits.
  std::vector<std::invoke_result_t<const Read&, Query&>> rows;
  while (query.next()) {
    // Only the reading stands in the try. An error while stepping to the next row leaves the
    // function, since no further rows could be trusted to come.
    try {
      rows.push_back(read(query));
    } catch (const Failure& failure) {
      log_warning("chief", std::string("Passing over a damaged row: ") + failure.what());
    }
  }
  return rows;
}
// The first row, if there is any.
template <class Read>
auto one_row(Query& query, const Read& read) {
  // Unlike all_rows, this lets a Failure from the reader reach the caller, so nullopt means that
  // there was no row, not that it was damaged.
  return query.next() ? std::optional(read(query)) : std::nullopt;
}

std::string texts_json(const std::vector<std::string>& texts);
// Damaged text holds none.
std::vector<std::string> texts_of(const std::string& json);

// The value with that word, or `otherwise`.
template <class Enum>
Enum word_or(const std::string& word, Enum otherwise) {
  // The unknown word is lost here without a log entry; who saves the record again writes the
  // fallback's word.
  return from_word<Enum>(word).value_or(otherwise);
}

// Joins the written records by hand: for A and B the text grows from [A to [A,B and is closed at
// the end.
template <class Record>
std::string records_json(const std::vector<Record>& records) {
  std::string list;
  for (const Record& each : records) {
    // An empty text marks the first record. This holds because the text begins with a bracket from
    // then on.
    list += list.empty() ? "[" : ",";
    list += write_record(each);
  }
  return list.empty() ? "[]" : list + "]";
}

// Both inserts need the mission's row to exist already, because their tables refer to it.
void insert_worker(Database& database, const WorkerRunRecord& run);
void insert_approval(Database& database, const ApprovalItem& approval);

}  // namespace brask::ledger
