-- What the Chief knows, as each version of its tables was filled.
CREATE TABLE chief_config (
  id TEXT PRIMARY KEY, display_name TEXT NOT NULL, proactive_enabled INTEGER NOT NULL DEFAULT 1,
  patrol_cooldown_secs INTEGER NOT NULL DEFAULT 900, stall_threshold_secs INTEGER NOT NULL DEFAULT
  1800,
  max_concurrent_write_workers INTEGER NOT NULL DEFAULT 4, max_retry_rounds INTEGER NOT NULL DEFAULT
  2,
  updated_at TEXT NOT NULL);
CREATE TABLE missions (
  id TEXT PRIMARY KEY, lead_assistant_id TEXT NOT NULL, delegated_by_chief INTEGER NOT NULL DEFAULT
  0,
  item_id TEXT, workspace_path TEXT, title TEXT NOT NULL, summary TEXT NOT NULL DEFAULT '',
  kind TEXT NOT NULL, status TEXT NOT NULL, retry_count INTEGER NOT NULL DEFAULT 0,
  max_retries INTEGER NOT NULL DEFAULT 2, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE INDEX missions_lead_idx ON missions(lead_assistant_id, status);
CREATE TABLE worker_runs (
  id TEXT PRIMARY KEY, mission_id TEXT NOT NULL REFERENCES missions(id) ON DELETE CASCADE,
  lead_assistant_id TEXT NOT NULL, item_id TEXT, template_id TEXT NOT NULL, role_name TEXT NOT NULL,
  title TEXT NOT NULL, engine TEXT NOT NULL, layer INTEGER NOT NULL DEFAULT 0, status TEXT NOT NULL,
  uses_worktree INTEGER NOT NULL DEFAULT 0, worktree_id TEXT, worktree_path TEXT, branch TEXT,
  claim_key TEXT, depends_on_json TEXT NOT NULL DEFAULT '[]', retry_round INTEGER NOT NULL DEFAULT
  0,
  mandate_json TEXT NOT NULL DEFAULT '{}', handoff_json TEXT, started_at TEXT NOT NULL,
  updated_at TEXT NOT NULL, finished_at TEXT);
CREATE INDEX worker_runs_mission_idx ON worker_runs(mission_id);
CREATE INDEX worker_runs_status_idx ON worker_runs(status);
CREATE INDEX worker_runs_claim_idx ON worker_runs(claim_key);
CREATE TABLE approval_queue (
  id TEXT PRIMARY KEY, item_id TEXT, mission_id TEXT NOT NULL REFERENCES missions(id) ON DELETE
  CASCADE,
  worker_id TEXT, lead_assistant_id TEXT NOT NULL, kind TEXT NOT NULL, title TEXT NOT NULL,
  summary TEXT NOT NULL, diff_stats TEXT, branch TEXT, worktree_path TEXT,
  options_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL, decision_note TEXT,
  created_at TEXT NOT NULL, resolved_at TEXT);
CREATE INDEX approval_queue_status_idx ON approval_queue(status, created_at);
CREATE TABLE proactive_alerts (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, dedup_key TEXT NOT NULL UNIQUE, severity TEXT NOT NULL,
  title TEXT NOT NULL, summary TEXT NOT NULL, related_assistant_ids_json TEXT NOT NULL DEFAULT '[]',
  related_item_ids_json TEXT NOT NULL DEFAULT '[]', requires_user_approval INTEGER NOT NULL DEFAULT
  1,
  draft_action_json TEXT, status TEXT NOT NULL, created_at TEXT NOT NULL, cooldown_until TEXT NOT
  NULL);
CREATE INDEX proactive_alerts_status_idx ON proactive_alerts(status, cooldown_until);
CREATE TABLE global_timeline (
  id TEXT PRIMARY KEY, assistant_id TEXT NOT NULL, track TEXT NOT NULL, category TEXT NOT NULL,
  title TEXT NOT NULL, summary TEXT NOT NULL, tags_json TEXT NOT NULL DEFAULT '[]',
  tags_text TEXT NOT NULL DEFAULT '', item_id TEXT, status TEXT NOT NULL DEFAULT 'active',
  superseded_by TEXT, content_hash TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT
  NULL);
CREATE INDEX global_timeline_status_idx ON global_timeline(status, created_at DESC);
CREATE INDEX global_timeline_assistant_idx ON global_timeline(assistant_id, created_at DESC);
CREATE TABLE global_timeline_vectors (
  entry_id TEXT NOT NULL REFERENCES global_timeline(id) ON DELETE CASCADE, model_fingerprint TEXT
  NOT NULL,
  content_hash TEXT NOT NULL, dimensions INTEGER NOT NULL, vector BLOB NOT NULL, updated_at TEXT NOT
  NULL,
  PRIMARY KEY (entry_id, model_fingerprint));
CREATE TABLE assistant_profiles (
  assistant_id TEXT PRIMARY KEY, display_name TEXT NOT NULL, engine TEXT NOT NULL DEFAULT '',
  specialties_json TEXT NOT NULL DEFAULT '[]', preferred_worker_engines_json TEXT NOT NULL DEFAULT
  '[]',
  total_completed INTEGER NOT NULL DEFAULT 0, total_failed INTEGER NOT NULL DEFAULT 0,
  total_rejected INTEGER NOT NULL DEFAULT 0, recent_pitfalls_json TEXT NOT NULL DEFAULT '[]',
  notes TEXT NOT NULL DEFAULT '', updated_at TEXT NOT NULL);
CREATE TABLE active_threads (
  id TEXT PRIMARY KEY, title TEXT NOT NULL, assistant_ids_json TEXT NOT NULL DEFAULT '[]',
  item_ids_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL, conflict_note TEXT, updated_at
  TEXT NOT NULL);
CREATE TABLE cooldown_distill_cursors (
  assistant_id TEXT NOT NULL, session_id TEXT NOT NULL, watermark_seq INTEGER NOT NULL DEFAULT 0,
  updated_at TEXT NOT NULL, PRIMARY KEY (assistant_id, session_id));
INSERT INTO chief_config VALUES
  ('brask-chief', 'Boss', 0, 900, 1800, 2, 1, '2025-06-01T08:00:00+00:00');
INSERT INTO missions VALUES
  ('m1', 'anna', 0, 'i1', '$PROJECT', 'Mow the lawn', '', 'squad', 'running', 0, 2,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('m2', 'anna', 0, NULL, '$PROJECT', 'Cut the hedge', '', 'solo', 'running', 0, 2,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00');
INSERT INTO worker_runs (id, mission_id, lead_assistant_id, item_id, template_id, role_name, title,
  engine,
    status, depends_on_json, mandate_json, started_at, updated_at) VALUES
  ('r1', 'm1', 'anna', 'i1', 'implementer', 'Implementer', 'Mow the front', 'Standard', 'running',
  '[]',
   '{"goal":"Mow the front","readonly":true}', '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('r2', 'm1', 'anna', 'i1', 'implementer', 'Implementer', 'Mow the back', 'Standard', 'queued',
  '[]',
   '{"goal":"Mow the back","readonly":true}', '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('r3', 'm2', 'anna', NULL, 'implementer', 'Implementer', 'Cut the hedge', 'Standard', 'queued',
  '[]',
   '{"goal":"Cut the hedge","readonly":true}', '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00');
INSERT INTO approval_queue (id, mission_id, worker_id, lead_assistant_id, kind, title, summary,
  status, created_at)
  VALUES ('a1', 'm1', 'r1', 'anna', 'decision', 'Which mower?', 'There are two', 'pending',
  '2025-06-01T08:00:00+00:00');
INSERT INTO proactive_alerts (id, kind, dedup_key, severity, title, summary, status, created_at,
  cooldown_until)
  VALUES ('t1', 'stalled_worker', 'stall:r1', 'warning', 'The mower is silent', 'Since noon', 'active',
    '2025-06-01T08:00:00+00:00', '2025-06-01T08:15:00+00:00');
INSERT INTO global_timeline (id, assistant_id, track, category, title, summary, content_hash,
  created_at, updated_at)
  VALUES ('g1', 'anna', 'decision', 'decision', 'Grass stays short', 'He likes short grass', 'h1',
    '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00');
INSERT INTO assistant_profiles (assistant_id, display_name, engine, notes, updated_at)
  VALUES ('anna', 'Anna', 'Standard', 'Likes roses', '2025-06-01T08:00:00+00:00');
PRAGMA user_version = 1;

ALTER TABLE chief_config ADD COLUMN engine TEXT NOT NULL DEFAULT 'Standard';
ALTER TABLE chief_config ADD COLUMN model_id TEXT;
PRAGMA user_version = 2;

ALTER TABLE worker_runs ADD COLUMN superseded_by TEXT;
ALTER TABLE worker_runs ADD COLUMN execution_epoch TEXT;
ALTER TABLE worker_runs ADD COLUMN runtime_live INTEGER NOT NULL DEFAULT 0;
ALTER TABLE approval_queue ADD COLUMN review_snapshot_json TEXT;
ALTER TABLE approval_queue ADD COLUMN operation_epoch TEXT;
ALTER TABLE approval_queue ADD COLUMN git_result TEXT;
ALTER TABLE approval_queue ADD COLUMN claim_cleanup TEXT;
ALTER TABLE global_timeline ADD COLUMN source_session_id TEXT;
UPDATE worker_runs SET execution_epoch = 'then', runtime_live = 1 WHERE id = 'r1';
PRAGMA user_version = 3;

CREATE TABLE delegations (
  delegation_id TEXT PRIMARY KEY, mission_id TEXT NOT NULL UNIQUE REFERENCES missions(id),
  target_assistant_id TEXT NOT NULL, target_workspace_id TEXT, project_workspace_id TEXT, session_id
  TEXT,
  turn_id TEXT, engine TEXT, status TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL,
  last_report TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, execution_epoch TEXT NOT
  NULL,
  mandate_json TEXT NOT NULL, UNIQUE (session_id, turn_id));
INSERT INTO missions VALUES
  ('m3', 'anna', 1, NULL, '$PROJECT', 'Water the roses', '', 'solo', 'planned', 0, 2,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('m4', 'anna', 1, NULL, '$PROJECT', 'Feed the birds', '', 'solo', 'completed', 0, 2,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('m5', 'anna', 1, NULL, '$PROJECT', 'Sweep the path', '', 'solo', 'running', 0, 2,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00');
INSERT INTO delegations VALUES
  ('dlg_3', 'm3', 'anna', 'w1', 'w1', NULL, NULL, 'Standard', 'queued', 'Water the roses', '', NULL,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00', 'then', '{"goal":"Water the roses"}'),
  ('dlg_4', 'm4', 'anna', 'w1', 'w1', NULL, NULL, 'Standard', 'completed', 'Feed the birds', '',
  'They are full',
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00', 'then',
   '{"goal":"Feed the birds"}'),
  ('dlg_5', 'm5', 'anna', 'w1', 'w1', 'annas', 't0', 'Standard', 'running', 'Sweep the path', '',
  NULL,
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00', 'then', '{"goal":"Sweep the path"}');
PRAGMA user_version = 4;

ALTER TABLE missions ADD COLUMN workflow_id TEXT;
ALTER TABLE missions ADD COLUMN depends_on_json TEXT NOT NULL DEFAULT '[]';
ALTER TABLE missions ADD COLUMN artifacts_json TEXT NOT NULL DEFAULT '[]';
CREATE INDEX missions_workflow_idx ON missions(workflow_id);
PRAGMA user_version = 5;

ALTER TABLE assistant_profiles ADD COLUMN model_id TEXT;
ALTER TABLE assistant_profiles ADD COLUMN persona_summary TEXT NOT NULL DEFAULT '';
ALTER TABLE assistant_profiles ADD COLUMN active_focus_json TEXT NOT NULL DEFAULT '[]';
ALTER TABLE assistant_profiles ADD COLUMN last_active_at TEXT;
PRAGMA user_version = 6;

CREATE TABLE workflow_drafts (
  id TEXT PRIMARY KEY, title TEXT NOT NULL, summary TEXT NOT NULL DEFAULT '', source TEXT NOT NULL
  DEFAULT 'user',
  status TEXT NOT NULL DEFAULT 'draft', workspace_path TEXT, project_workspace_id TEXT,
  steps_json TEXT NOT NULL DEFAULT '[]', launched_workflow_id TEXT, created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL);
CREATE INDEX workflow_drafts_status_idx ON workflow_drafts(status, updated_at);
INSERT INTO workflow_drafts (id, title, steps_json, created_at, updated_at) VALUES
  ('p1', 'Spring', '[{"id":"s1","leadAssistantId":"anna","title":"Sow"}]', '2025-06-01T08:00:00+00:00',
   '2025-06-01T08:00:00+00:00');
PRAGMA user_version = 7;

ALTER TABLE delegations ADD COLUMN reused_session INTEGER NOT NULL DEFAULT 0;
PRAGMA user_version = 8;

ALTER TABLE delegations ADD COLUMN progress_json TEXT;
PRAGMA user_version = 9;

ALTER TABLE workflow_drafts ADD COLUMN chief_delivery_json TEXT;
PRAGMA user_version = 10;
