/*
 * Brings the Chief's database to the current layout and then tries to add a full-text index over
 * the timeline. The connection's settings come first, then the numbered steps together with the
 * plain indexes, and last the search table, which stands apart because SQLite may lack what it
 * needs. Everything else works without it, so its failure is only logged. Once the table exists,
 * triggers on global_timeline keep it in step, and nobody has to write to it directly.
 */
#include "work/chief/ledger/ledger_schema.h"

#include <string>

#include "base/log/log.h"
#include "base/sqlite/schema.h"

namespace brask {

namespace {

// The order matters, as later steps build on earlier ones: the one that adds part_of_json reads
// depends_on_json, which an earlier one created. ADD COLUMN and a plain CREATE TABLE fail when
// repeated, so new changes belong at the end as a step of their own. In may_begin, a mission that
// needs m1 and m2 is left out while m2 isn't completed; invalid JSON counts as no needs. A failed
// delegation counts as told at once, a completed one only when no mission of its workflow is open.
// Without a workflow the join finds nothing, so completed is enough.
constexpr const char* kVersions[] = {
    R"(
  CREATE TABLE IF NOT EXISTS chief_config (
    id TEXT PRIMARY KEY,
    display_name TEXT NOT NULL,
    proactive_enabled INTEGER NOT NULL DEFAULT 1,
    patrol_cooldown_secs INTEGER NOT NULL DEFAULT 900,
    stall_threshold_secs INTEGER NOT NULL DEFAULT 1800,
    max_concurrent_write_workers INTEGER NOT NULL DEFAULT 4,
    max_retry_rounds INTEGER NOT NULL DEFAULT 2,
    updated_at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS missions (
    id TEXT PRIMARY KEY,
    lead_assistant_id TEXT NOT NULL,
    delegated_by_chief INTEGER NOT NULL DEFAULT 0,
    item_id TEXT,
    workspace_path TEXT,
    title TEXT NOT NULL,
    summary TEXT NOT NULL DEFAULT '',
    kind TEXT NOT NULL,
    status TEXT NOT NULL,
    retry_count INTEGER NOT NULL DEFAULT 0,
    max_retries INTEGER NOT NULL DEFAULT 2,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS missions_lead_idx ON missions(lead_assistant_id, status);
  CREATE TABLE IF NOT EXISTS worker_runs (
    id TEXT PRIMARY KEY,
    mission_id TEXT NOT NULL REFERENCES missions(id) ON DELETE CASCADE,
    lead_assistant_id TEXT NOT NULL,
    item_id TEXT,
    template_id TEXT NOT NULL,
    role_name TEXT NOT NULL,
    title TEXT NOT NULL,
    engine TEXT NOT NULL,
    layer INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL,
    uses_worktree INTEGER NOT NULL DEFAULT 0,
    worktree_id TEXT,
    worktree_path TEXT,
    branch TEXT,
    claim_key TEXT,
    depends_on_json TEXT NOT NULL DEFAULT '[]',
    retry_round INTEGER NOT NULL DEFAULT 0,
    mandate_json TEXT NOT NULL DEFAULT '{}',
    handoff_json TEXT,
    started_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    finished_at TEXT);
  CREATE INDEX IF NOT EXISTS worker_runs_mission_idx ON worker_runs(mission_id);
  CREATE INDEX IF NOT EXISTS worker_runs_status_idx ON worker_runs(status);
  CREATE INDEX IF NOT EXISTS worker_runs_claim_idx ON worker_runs(claim_key);
  CREATE TABLE IF NOT EXISTS approval_queue (
    id TEXT PRIMARY KEY,
    item_id TEXT,
    mission_id TEXT NOT NULL REFERENCES missions(id) ON DELETE CASCADE,
    worker_id TEXT,
    lead_assistant_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    title TEXT NOT NULL,
    summary TEXT NOT NULL,
    diff_stats TEXT,
    branch TEXT,
    worktree_path TEXT,
    options_json TEXT NOT NULL DEFAULT '[]',
    status TEXT NOT NULL,
    decision_note TEXT,
    created_at TEXT NOT NULL,
    resolved_at TEXT);
  CREATE INDEX IF NOT EXISTS approval_queue_status_idx ON approval_queue(status, created_at);
  CREATE TABLE IF NOT EXISTS proactive_alerts (
    id TEXT PRIMARY KEY,
    kind TEXT NOT NULL,
    dedup_key TEXT NOT NULL UNIQUE,
    severity TEXT NOT NULL,
    title TEXT NOT NULL,
    summary TEXT NOT NULL,
    related_assistant_ids_json TEXT NOT NULL DEFAULT '[]',
    related_item_ids_json TEXT NOT NULL DEFAULT '[]',
    requires_user_approval INTEGER NOT NULL DEFAULT 1,
    draft_action_json TEXT,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    cooldown_until TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS proactive_alerts_status_idx
    ON proactive_alerts(status, cooldown_until);
  CREATE TABLE IF NOT EXISTS global_timeline (
    id TEXT PRIMARY KEY,
    assistant_id TEXT NOT NULL,
    track TEXT NOT NULL,
    category TEXT NOT NULL,
    title TEXT NOT NULL,
    summary TEXT NOT NULL,
    tags_json TEXT NOT NULL DEFAULT '[]',
    tags_text TEXT NOT NULL DEFAULT '',
    item_id TEXT,
    status TEXT NOT NULL DEFAULT 'active',
    superseded_by TEXT,
    content_hash TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS global_timeline_status_idx
    ON global_timeline(status, created_at DESC);
  CREATE INDEX IF NOT EXISTS global_timeline_assistant_idx
    ON global_timeline(assistant_id, created_at DESC);
  CREATE TABLE IF NOT EXISTS global_timeline_vectors (
    entry_id TEXT NOT NULL REFERENCES global_timeline(id) ON DELETE CASCADE,
    model_fingerprint TEXT NOT NULL,
    content_hash TEXT NOT NULL,
    dimensions INTEGER NOT NULL,
    vector BLOB NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (entry_id, model_fingerprint));
  CREATE TABLE IF NOT EXISTS assistant_profiles (
    assistant_id TEXT PRIMARY KEY,
    display_name TEXT NOT NULL,
    engine TEXT NOT NULL DEFAULT '',
    specialties_json TEXT NOT NULL DEFAULT '[]',
    preferred_worker_engines_json TEXT NOT NULL DEFAULT '[]',
    total_completed INTEGER NOT NULL DEFAULT 0,
    total_failed INTEGER NOT NULL DEFAULT 0,
    total_rejected INTEGER NOT NULL DEFAULT 0,
    recent_pitfalls_json TEXT NOT NULL DEFAULT '[]',
    notes TEXT NOT NULL DEFAULT '',
    updated_at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS active_threads (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    assistant_ids_json TEXT NOT NULL DEFAULT '[]',
    item_ids_json TEXT NOT NULL DEFAULT '[]',
    status TEXT NOT NULL,
    conflict_note TEXT,
    updated_at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS cooldown_distill_cursors (
    assistant_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    watermark_seq INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (assistant_id, session_id));)",
    R"(
  ALTER TABLE chief_config ADD COLUMN engine TEXT NOT NULL DEFAULT 'Standard';
  ALTER TABLE chief_config ADD COLUMN model_id TEXT;)",
    R"(
  ALTER TABLE worker_runs ADD COLUMN superseded_by TEXT;
  ALTER TABLE worker_runs ADD COLUMN execution_epoch TEXT;
  ALTER TABLE worker_runs ADD COLUMN runtime_live INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE approval_queue ADD COLUMN review_snapshot_json TEXT;
  ALTER TABLE approval_queue ADD COLUMN operation_epoch TEXT;
  ALTER TABLE approval_queue ADD COLUMN git_result TEXT;
  ALTER TABLE approval_queue ADD COLUMN claim_cleanup TEXT;
  ALTER TABLE global_timeline ADD COLUMN source_session_id TEXT;)",
    R"(
  CREATE TABLE delegations (
    delegation_id TEXT PRIMARY KEY,
    mission_id TEXT NOT NULL UNIQUE REFERENCES missions(id),
    target_assistant_id TEXT NOT NULL,
    target_workspace_id TEXT,
    project_workspace_id TEXT,
    session_id TEXT,
    turn_id TEXT,
    engine TEXT,
    status TEXT NOT NULL,
    title TEXT NOT NULL,
    summary TEXT NOT NULL,
    last_report TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    execution_epoch TEXT NOT NULL,
    mandate_json TEXT NOT NULL,
    UNIQUE (session_id, turn_id));)",
    R"(
  ALTER TABLE missions ADD COLUMN workflow_id TEXT;
  ALTER TABLE missions ADD COLUMN depends_on_json TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE missions ADD COLUMN artifacts_json TEXT NOT NULL DEFAULT '[]';
  CREATE INDEX missions_workflow_idx ON missions(workflow_id);)",
    R"(
  ALTER TABLE assistant_profiles ADD COLUMN model_id TEXT;
  ALTER TABLE assistant_profiles ADD COLUMN persona_summary TEXT NOT NULL DEFAULT '';
  ALTER TABLE assistant_profiles ADD COLUMN active_focus_json TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE assistant_profiles ADD COLUMN last_active_at TEXT;)",
    R"(
  CREATE TABLE workflow_drafts (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    summary TEXT NOT NULL DEFAULT '',
    source TEXT NOT NULL DEFAULT 'user',
    status TEXT NOT NULL DEFAULT 'draft',
    workspace_path TEXT,
    project_workspace_id TEXT,
    steps_json TEXT NOT NULL DEFAULT '[]',
    launched_workflow_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL);
  CREATE INDEX workflow_drafts_status_idx ON workflow_drafts(status, updated_at);)",
    R"(
  ALTER TABLE delegations ADD COLUMN reused_session INTEGER NOT NULL DEFAULT 0;)",
    R"(
  ALTER TABLE delegations ADD COLUMN progress_json TEXT;)",
    R"(
  ALTER TABLE workflow_drafts ADD COLUMN chief_delivery_json TEXT;)",
    // What was there before these columns may be years old. What could begin at once counts as
    // begun by a process that is gone: so it's for the user to say whether it goes on. What could
    // be reported counts as told. The working trees of those who are done lack the name of a
    // process that would put them away.
    R"(
  ALTER TABLE missions ADD COLUMN part_of_json TEXT NOT NULL DEFAULT '[]';
  ALTER TABLE missions ADD COLUMN parts_stopped INTEGER NOT NULL DEFAULT 0;
  CREATE TEMP VIEW may_begin AS SELECT id FROM missions AS m
    WHERE status NOT IN ('completed', 'failed', 'cancelled') AND NOT EXISTS (
      SELECT 1 FROM json_each(iif(json_valid(m.depends_on_json), m.depends_on_json, '[]')) AS need
      WHERE need.value NOT IN (SELECT id FROM missions WHERE status = 'completed'));
  UPDATE delegations SET status = 'starting'
    WHERE status = 'queued' AND mission_id IN (SELECT id FROM may_begin);
  UPDATE worker_runs AS w SET status = 'starting'
    WHERE status = 'queued' AND superseded_by IS NULL AND mission_id IN (SELECT id FROM may_begin)
      AND NOT EXISTS (
        SELECT 1 FROM json_each(iif(json_valid(w.depends_on_json), w.depends_on_json, '[]')) AS need
        WHERE need.value NOT IN (
          SELECT id FROM worker_runs WHERE status IN ('merged', 'completed')));
  DROP VIEW may_begin;
  UPDATE delegations AS d
    SET mandate_json = json_set(mandate_json, '$.chiefDeliveryClaimed', json('true'))
    WHERE json_valid(mandate_json) AND json_type(mandate_json, '$.chiefDelivery') = 'object'
      AND (status = 'failed' OR status = 'completed' AND NOT EXISTS (
        SELECT 1 FROM missions AS m JOIN missions AS other ON other.workflow_id = m.workflow_id
        WHERE m.id = d.mission_id AND other.status NOT IN ('completed', 'failed', 'cancelled')));
  UPDATE worker_runs SET execution_epoch = NULL
    WHERE status IN ('stopped', 'merged', 'completed');)",
    "ALTER TABLE global_timeline ADD COLUMN stays_here INTEGER NOT NULL DEFAULT 0;"};

// Every statement can be repeated, but the columns must be there: runtime_live and superseded_by
// come from the third step, delegations from the fourth. The indexes with WHERE hold only the rows
// that matter, which keeps them small when most rows have NULL or 0. SQLite uses such an index
// only when the query implies its condition: item_id = ? does, while a search for live runs has to
// say runtime_live = 1 itself and not bind the 1. The index on approval_queue(mission_id) also
// spares a scan of the whole table when a deleted mission takes its approvals along.
constexpr const char* kIndexes = R"(
  CREATE INDEX IF NOT EXISTS missions_updated_idx ON missions(updated_at);
  CREATE INDEX IF NOT EXISTS missions_status_idx ON missions(status, updated_at);
  CREATE INDEX IF NOT EXISTS missions_item_idx ON missions(item_id) WHERE item_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS worker_runs_updated_idx ON worker_runs(updated_at);
  CREATE INDEX IF NOT EXISTS worker_runs_item_idx ON worker_runs(item_id)
    WHERE item_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS worker_runs_live_idx ON worker_runs(runtime_live)
    WHERE runtime_live = 1;
  CREATE INDEX IF NOT EXISTS worker_runs_superseded_idx ON worker_runs(superseded_by)
    WHERE superseded_by IS NOT NULL;
  CREATE INDEX IF NOT EXISTS delegations_status_idx ON delegations(status);
  CREATE INDEX IF NOT EXISTS delegations_updated_idx ON delegations(updated_at);
  CREATE INDEX IF NOT EXISTS approval_queue_mission_idx ON approval_queue(mission_id);)";

// Finds parts of words. What is there already gets into it as well: rows that it doesn't know could
// never be changed.
constexpr const char* kFullText = R"(
  CREATE VIRTUAL TABLE global_timeline_fts USING fts5(
    title, summary, tags_text,
    content='global_timeline', content_rowid='rowid', tokenize='trigram');
  CREATE TRIGGER IF NOT EXISTS global_timeline_fts_ai AFTER INSERT ON global_timeline BEGIN
    INSERT INTO global_timeline_fts(rowid, title, summary, tags_text)
      VALUES (new.rowid, new.title, new.summary, new.tags_text);
  END;
  CREATE TRIGGER IF NOT EXISTS global_timeline_fts_ad AFTER DELETE ON global_timeline BEGIN
    INSERT INTO global_timeline_fts(global_timeline_fts, rowid, title, summary, tags_text)
      VALUES ('delete', old.rowid, old.title, old.summary, old.tags_text);
  END;
  CREATE TRIGGER IF NOT EXISTS global_timeline_fts_au AFTER UPDATE ON global_timeline BEGIN
    INSERT INTO global_timeline_fts(global_timeline_fts, rowid, title, summary, tags_text)
      VALUES ('delete', old.rowid, old.title, old.summary, old.tags_text);
    INSERT INTO global_timeline_fts(rowid, title, summary, tags_text)
      VALUES (new.rowid, new.title, new.summary, new.tags_text);
  END;
  INSERT INTO global_timeline_fts(global_timeline_fts) VALUES ('rebuild');)";

// Looks for any object of that name, be it a table, an index, a trigger or a view; temporary ones
// aren't listed there.
bool has(Database& database, const char* name) {
  // Selecting the constant 1 makes the presence of a row the whole answer.
  return database.number("SELECT 1 FROM sqlite_master WHERE name = ?", name).has_value();
}

}  // namespace

// Can be called on a database that is already current: the search table is made only if it is
// missing. If it couldn't be made, the next call tries again. Errors from the settings and the
// numbered steps reach the caller; only those of the search table are held back.
void migrate_chief_ledger(Database& database) {
  // SQLite keeps this setting per connection and ignores the change inside a transaction, so it
  // has to come before the steps. With it, deleting a mission also deletes its worker runs and
  // approvals, but is refused while a delegation refers to it, since that reference has no
  // cascade.
  database.run("PRAGMA foreign_keys = ON");
  // Deleted content is overwritten with zeros in the database file, not just marked as free space.
  // This costs extra writing on each deletion.
  database.run("PRAGMA secure_delete = ON");
  // The full-text script needs global_timeline for its triggers and its first filling, so it must
  // not run before the steps, and it is left out when this returns false.
  if (!bring_up_to_date(database, {"Brask Super-Agent", kVersions, kIndexes})) return;
  // The usual case after the first successful start: this costs one lookup and opens no
  // transaction.
  if (has(database, "global_timeline_fts")) return;
  try {
    // Table, triggers and first filling belong together. If one statement throws, the commit isn't
    // reached, so no search table is left behind that would pass the check above while lacking its
    // triggers or its rows.
    Transaction change(database);
    // Asked again because another connection may have made the table since the first look, and
    // CREATE VIRTUAL TABLE has no IF NOT EXISTS here. The index keeps no copy of the text, so
    // taking a row out requires exactly the old values; that is why the update trigger first
    // deletes with old and then inserts with new. The rebuild comes last and reads everything that
    // global_timeline already holds. With trigrams a search term needs at least three characters
    // to match.
    if (!has(database, "global_timeline_fts")) database.run_script(kFullText);
    change.commit();
  } catch (const SqliteError& error) {
    // Reached when SQLite was built without FTS5 or doesn't know the trigram tokenizer, but also
    // on any other SQLite error of this block. The tables and indexes made before are untouched by
    // it. Exceptions of other kinds aren't caught.
    log_warning("chief", std::string("super_agent: FTS5 trigram unavailable, falling back to LIKE "
                                     "search: ") +
                             error.what());
  }
}

}  // namespace brask
