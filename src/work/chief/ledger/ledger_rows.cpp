/*
 * Turns rows of the Chief's tables into records and writes new worker runs and approvals. Each
 * reader walks the columns with a running index, so its statements and the column list in the
 * header must keep the same order. Enum words pass through word_or, and lists and nested records
 * through the small JSON helpers, which replace damaged text by an empty or default value so that
 * the rest of the row survives. Delegations are stricter: an unknown status or an unreadable
 * mandate or progress throws. The two inserts use the matching writers, so what they store can be
 * read back.
 */
#include "work/chief/ledger/ledger_rows.h"

#include <algorithm>

#include "base/json/texts_in.h"

namespace brask::ledger {

namespace {

// Negative numbers become 0 before the cast to an unsigned type: a stored -1 would otherwise turn
// into 4294967295 retries in a 32-bit field.
template <class Number>
Number count(std::int64_t stored) {
  return static_cast<Number>(std::max<std::int64_t>(stored, 0));
}

// All or nothing: the try surrounds the whole loop, so one element that raises a JsonError empties
// the list, even if those before it were read. Valid JSON that isn't an array gives an empty list
// too.
template <class Record>
std::vector<Record> records_of(const std::string& json) {
  try {
    const Json list = parse_json(json);
    std::vector<Record> records;
    if (list.array()) {
      for (const Json& each : *list.array()) records.push_back(from_json<Record>(each));
    }
    return records;
  } catch (const JsonError&) {
    return {};
  }
}

// NULL and unreadable JSON both end as nullopt, so the caller can't tell them apart. Only
// JsonError is caught; other exceptions pass through.
template <class Record>
std::optional<Record> record_of(const std::optional<std::string>& json) {
  if (!json) return std::nullopt;
  try {
    return parse_record<Record>(*json);
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

// For JSON of no fixed shape: it is parsed but not matched to a record type.
std::optional<Json> value_of(const std::optional<std::string>& json) {
  if (!json) return std::nullopt;
  try {
    return parse_json(*json);
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

// The counterpart of record_of: an absent record stays nullopt and is stored as NULL, not as the
// JSON word null.
template <class Record>
std::optional<std::string> record_json(const std::optional<Record>& record) {
  return record ? std::optional(write_record(*record)) : std::nullopt;
}

}  // namespace

std::string texts_json(const std::vector<std::string>& texts) {
  return write_json(JsonArray(texts.begin(), texts.end()));
}

// Unreadable text is replaced by a default Json before texts_in picks out the strings, so a broken
// list of dependencies looks like an empty one.
std::vector<std::string> texts_of(const std::string& json) {
  return texts_in(value_of(json).value_or(Json()));
}

// The index moves on with every read, one per statement, which keeps the order certain. A column
// put into the middle of kMissionColumns needs its read at the same place here, or every later
// field gets its neighbour's value.
MissionRecord read_mission(Query& row) {
  int at = 0;
  MissionRecord it;
  it.id = row.text(at++);
  it.lead_assistant_id = row.text(at++);
  it.delegated_by_chief = row.integer(at++) != 0;
  it.item_id = row.optional_text(at++);
  it.workspace_path = row.optional_text(at++);
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.kind = word_or(row.text(at++), MissionKind::solo);
  // An unknown word counts as planned, not as one of the finished statuses.
  it.status = word_or(row.text(at++), MissionStatus::planned);
  it.retry_count = count<std::uint32_t>(row.integer(at++));
  it.max_retries = count<std::uint32_t>(row.integer(at++));
  it.created_at = row.text(at++);
  it.updated_at = row.text(at++);
  it.workflow_id = row.optional_text(at++);
  it.depends_on_mission_ids = texts_of(row.text(at++));
  it.artifacts = records_of<MissionArtifact>(row.text(at++));
  return it;
}

// Fills 23 fields, one more than insert_worker writes: superseded_by comes last and is NULL for a
// freshly inserted run.
WorkerRunRecord read_worker(Query& row) {
  int at = 0;
  WorkerRunRecord it;
  it.id = row.text(at++);
  it.mission_id = row.text(at++);
  it.lead_assistant_id = row.text(at++);
  it.item_id = row.optional_text(at++);
  it.template_id = row.text(at++);
  it.role_name = row.text(at++);
  it.title = row.text(at++);
  it.engine = row.text(at++);
  it.layer = count<std::uint32_t>(row.integer(at++));
  it.status = word_or(row.text(at++), WorkerRunStatus::queued);
  it.uses_worktree = row.integer(at++) != 0;
  it.worktree_id = row.optional_text(at++);
  it.worktree_path = row.optional_text(at++);
  it.branch = row.optional_text(at++);
  it.claim_key = row.optional_text(at++);
  it.depends_on = texts_of(row.text(at++));
  it.retry_round = count<std::uint32_t>(row.integer(at++));
  // The column is NOT NULL, so it is read as plain text. If that text is damaged, the run gets a
  // default mandate and still appears, while a damaged handoff looks as if there were none yet.
  it.mandate = record_of<WorkerMandate>(row.text(at++)).value_or(WorkerMandate());
  it.handoff = record_of<WorkerHandoff>(row.optional_text(at++));
  it.started_at = row.text(at++);
  it.updated_at = row.text(at++);
  it.finished_at = row.optional_text(at++);
  it.superseded_by = row.optional_text(at++);
  return it;
}

// The last two columns, git_result and claim_cleanup, aren't written by insert_approval; they are
// empty until something else sets them.
ApprovalItem read_approval(Query& row) {
  int at = 0;
  ApprovalItem it;
  it.id = row.text(at++);
  it.item_id = row.optional_text(at++);
  it.mission_id = row.text(at++);
  it.worker_id = row.optional_text(at++);
  it.lead_assistant_id = row.text(at++);
  it.kind = word_or(row.text(at++), ApprovalKind::decision);
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.diff_stats = row.optional_text(at++);
  it.branch = row.optional_text(at++);
  it.worktree_path = row.optional_text(at++);
  it.options = texts_of(row.text(at++));
  // An approval with an unknown status counts as still pending, so it isn't taken for decided.
  it.status = word_or(row.text(at++), ApprovalStatus::pending);
  it.decision_note = row.optional_text(at++);
  it.created_at = row.text(at++);
  it.resolved_at = row.optional_text(at++);
  it.merge_review = record_of<MergeReview>(row.optional_text(at++));
  it.git_result = row.optional_text(at++);
  it.claim_cleanup = row.optional_text(at++);
  return it;
}

ProactiveAlert read_alert(Query& row) {
  int at = 0;
  ProactiveAlert it;
  it.id = row.text(at++);
  it.kind = word_or(row.text(at++), ProactiveAlertKind::cross_domain_suggestion);
  it.dedup_key = row.text(at++);
  it.severity = row.text(at++);
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.related_assistant_ids = texts_of(row.text(at++));
  it.related_item_ids = texts_of(row.text(at++));
  it.requires_user_approval = row.integer(at++) != 0;
  // The action stays a free JSON value. NULL and damaged text both mean that there is no draft.
  it.draft_action = value_of(row.optional_text(at++));
  it.status = word_or(row.text(at++), ProactiveAlertStatus::active);
  it.created_at = row.text(at++);
  it.cooldown_until = row.text(at++);
  return it;
}

GlobalTimelineEntry read_timeline(Query& row) {
  int at = 0;
  GlobalTimelineEntry it;
  it.id = row.text(at++);
  it.assistant_id = row.text(at++);
  it.track = word_or(row.text(at++), DigestTrack::structured_event);
  it.category = word_or(row.text(at++), DigestCategory::mission_outcome);
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.tags = texts_of(row.text(at++));
  it.item_id = row.optional_text(at++);
  it.status = word_or(row.text(at++), TimelineEntryStatus::active);
  it.superseded_by = row.optional_text(at++);
  it.created_at = row.text(at++);
  it.updated_at = row.text(at++);
  return it;
}

// Doesn't guess as the other readers do: a status, mandate or progress that it can't read makes
// the whole row fail. Reading through all_rows keeps one such Failure from spoiling the other
// rows.
DelegationRecord read_delegation(Query& row) {
  int at = 0;
  DelegationRecord it;
  it.delegation_id = row.text(at++);
  it.mission_id = row.text(at++);
  it.target_assistant_id = row.text(at++);
  it.target_workspace_id = row.optional_text(at++);
  it.project_workspace_id = row.optional_text(at++);
  it.session_id = row.optional_text(at++);
  it.turn_id = row.optional_text(at++);
  it.engine = row.optional_text(at++);
  const std::string status = row.text(at++);
  // No fallback here: any default would present the delegation as being in a state that nobody has
  // stored.
  if (const auto known = from_word<DelegationStatus>(status)) {
    it.status = *known;
  } else {
    throw Failure("Unknown status of a delegation: " + status);
  }
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.last_report = row.optional_text(at++);
  it.created_at = row.text(at++);
  it.updated_at = row.text(at++);
  it.reused_session = row.integer(at++) != 0;
  // Called directly and not through record_of, so a JsonError leaves this function instead of
  // becoming default options.
  it.execution = parse_record<DelegationExecutionOptions>(row.text(at++));
  // NULL is normal, as the column was added later without a default. Only text that is there has
  // to parse.
  if (const auto progress = row.optional_text(at++)) {
    it.progress = parse_record<DelegationProgress>(*progress);
  }
  return it;
}

WorkflowDraftRecord read_workflow_draft(Query& row) {
  int at = 0;
  WorkflowDraftRecord it;
  it.id = row.text(at++);
  it.title = row.text(at++);
  it.summary = row.text(at++);
  it.source = row.text(at++);
  it.status = word_or(row.text(at++), WorkflowDraftStatus::draft);
  it.workspace_path = row.optional_text(at++);
  it.project_workspace_id = row.optional_text(at++);
  // If one step is unreadable, the draft comes back with no steps at all, not with a part of them.
  it.steps = records_of<WorkflowDraftStep>(row.text(at++));
  it.launched_workflow_id = row.optional_text(at++);
  it.created_at = row.text(at++);
  it.updated_at = row.text(at++);
  return it;
}

AssistantProfileCard read_profile(Query& row) {
  int at = 0;
  AssistantProfileCard it;
  it.assistant_id = row.text(at++);
  it.display_name = row.text(at++);
  it.engine = row.text(at++);
  it.specialties = texts_of(row.text(at++));
  it.preferred_worker_engines = texts_of(row.text(at++));
  // The three totals are 64 bits wide, unlike the retry counts, and are also held at 0 or above.
  it.total_completed = count<std::uint64_t>(row.integer(at++));
  it.total_failed = count<std::uint64_t>(row.integer(at++));
  it.total_rejected = count<std::uint64_t>(row.integer(at++));
  it.recent_pitfalls = texts_of(row.text(at++));
  it.notes = row.text(at++);
  it.updated_at = row.text(at++);
  it.model_id = row.optional_text(at++);
  it.persona_summary = row.text(at++);
  it.active_focus = texts_of(row.text(at++));
  it.last_active_at = row.optional_text(at++);
  return it;
}

ActiveThreadEntry read_thread(Query& row) {
  int at = 0;
  ActiveThreadEntry it;
  it.id = row.text(at++);
  it.title = row.text(at++);
  it.assistant_ids = texts_of(row.text(at++));
  it.item_ids = texts_of(row.text(at++));
  it.status = word_or(row.text(at++), ActiveThreadStatus::active);
  it.conflict_note = row.optional_text(at++);
  it.updated_at = row.text(at++);
  return it;
}

// Writes 22 columns, with the values in the order of the names; a new column needs a name, a
// question mark and a value at the same position. The columns left out take their defaults:
// superseded_by and execution_epoch are NULL, runtime_live is 0. It is a plain INSERT, so a second
// run with the same id fails, and so does a run whose mission isn't stored yet while foreign keys
// are on.
void insert_worker(Database& database, const WorkerRunRecord& run) {
  database.run(
      "INSERT INTO worker_runs (id, mission_id, lead_assistant_id, item_id, template_id, "
      "role_name, title, engine, layer, status, uses_worktree, worktree_id, worktree_path, branch, "
      "claim_key, depends_on_json, retry_round, mandate_json, handoff_json, started_at, "
      "updated_at, finished_at) "
      "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      run.id, run.mission_id, run.lead_assistant_id, run.item_id, run.template_id, run.role_name,
      run.title, run.engine, run.layer, to_word(run.status), run.uses_worktree, run.worktree_id,
      run.worktree_path, run.branch, run.claim_key, texts_json(run.depends_on), run.retry_round,
      write_record(run.mandate), record_json(run.handoff), run.started_at, run.updated_at,
      run.finished_at);
}

// Binds 17 values by position. The merge review goes into review_snapshot_json, or NULL without
// one. As with runs, the mission must be there first and the id must be new.
void insert_approval(Database& database, const ApprovalItem& it) {
  database.run(
      "INSERT INTO approval_queue (id, item_id, mission_id, worker_id, lead_assistant_id, kind, "
      "title, summary, diff_stats, branch, worktree_path, options_json, status, decision_note, "
      "created_at, resolved_at, review_snapshot_json) "
      "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      it.id, it.item_id, it.mission_id, it.worker_id, it.lead_assistant_id, to_word(it.kind),
      it.title, it.summary, it.diff_stats, it.branch, it.worktree_path, texts_json(it.options),
      to_word(it.status), it.decision_note, it.created_at, it.resolved_at,
      record_json(it.merge_review));
}

}  // namespace brask::ledger
