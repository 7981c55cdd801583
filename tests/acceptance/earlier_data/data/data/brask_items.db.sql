-- The items, as each version of their tables was filled.
CREATE TABLE items (
  id TEXT PRIMARY KEY, number INTEGER UNIQUE NOT NULL, version INTEGER NOT NULL DEFAULT 1,
  title TEXT NOT NULL, description TEXT NOT NULL DEFAULT '', done_means TEXT NOT NULL,
  status TEXT NOT NULL, waiting_note TEXT, workspace_path TEXT, session_id TEXT,
  questions_json TEXT NOT NULL DEFAULT '[]', created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
CREATE TABLE item_links (
  id TEXT PRIMARY KEY, item_id TEXT NOT NULL REFERENCES items(id), kind TEXT NOT NULL,
  target TEXT NOT NULL, label TEXT, status TEXT, created_at TEXT NOT NULL);
CREATE INDEX item_links_item ON item_links(item_id);
CREATE TABLE item_events (
  id TEXT PRIMARY KEY, item_id TEXT NOT NULL REFERENCES items(id), seq INTEGER NOT NULL,
  kind TEXT NOT NULL, author TEXT NOT NULL, body TEXT NOT NULL, metadata_json TEXT,
  created_at TEXT NOT NULL, UNIQUE(item_id, seq));
INSERT INTO items VALUES
  ('i1', 1, 3, 'Paint the fence', 'All of it', 'It is green', 'in_progress', NULL, '$PROJECT',
   'old', '[]', '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('i2', 2, 1, 'Choose a colour', '', 'There is one', 'needs_you', NULL, '$PROJECT', NULL,
   '[{"id":"q1","prompt":"Which one?","options":[{"label":"green"},{"label":"red"}]}]',
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00'),
  ('i3', 3, 1, 'Buy paint', '', '', 'waiting', 'The shop is closed', NULL, NULL, '[]',
   '2025-06-01T08:00:00+00:00', '2025-06-01T08:00:00+00:00');
INSERT INTO item_links VALUES
  ('l1', 'i1', 'worker', 'r1', 'Mower', 'running', '2025-06-01T08:00:00+00:00');
INSERT INTO item_events VALUES
  ('e1', 'i1', 1, 'created', 'owner', 'Paint the fence', NULL, '2025-06-01T08:00:00+00:00'),
  ('e2', 'i1', 2, 'comment', 'agent', 'Half of it is done', '{"number":1}',
   '2025-06-01T08:00:00+00:00'),
  ('e3', 'i2', 1, 'asked', 'agent', 'Which one?', NULL, '2025-06-01T08:00:00+00:00');
PRAGMA user_version = 1;

ALTER TABLE items ADD COLUMN last_event_id TEXT;
ALTER TABLE item_events ADD COLUMN request_id TEXT;
CREATE UNIQUE INDEX item_events_request ON item_events(item_id, request_id)
  WHERE request_id IS NOT NULL;
UPDATE items SET last_event_id = 'e2' WHERE id = 'i1';
PRAGMA user_version = 2;

ALTER TABLE items ADD COLUMN owner_json TEXT;
ALTER TABLE items ADD COLUMN made_by_json TEXT;
ALTER TABLE items ADD COLUMN origin_json TEXT;
ALTER TABLE items ADD COLUMN close_note TEXT;
ALTER TABLE items ADD COLUMN waiting_at TEXT;
ALTER TABLE items ADD COLUMN waiting_ask_event_id TEXT;
ALTER TABLE items ADD COLUMN others_last_event_id TEXT;
ALTER TABLE items ADD COLUMN snoozed_until TEXT;
ALTER TABLE items ADD COLUMN mail_state TEXT;
ALTER TABLE item_events ADD COLUMN actor_json TEXT;
ALTER TABLE item_events ADD COLUMN action TEXT;
ALTER TABLE item_events ADD COLUMN mail TEXT;
PRAGMA user_version = 3;
