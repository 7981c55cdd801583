-- Assistants of a cloud service, as the first version of these tables had them.
CREATE TABLE tavel_bridge_config (
  id INTEGER PRIMARY KEY CHECK (id = 1), bind_port INTEGER NOT NULL DEFAULT 18793,
  auto_start INTEGER NOT NULL DEFAULT 0, public_base_url TEXT,
  updated_at INTEGER NOT NULL DEFAULT 0);
CREATE TABLE tavel_endpoints (
  endpoint_slug TEXT PRIMARY KEY, display_name TEXT NOT NULL,
  role_preset TEXT NOT NULL DEFAULT 'general', workspace_hint TEXT NOT NULL DEFAULT '',
  branch_hint TEXT NOT NULL DEFAULT '', max_hops INTEGER NOT NULL DEFAULT 6,
  bearer_token TEXT NOT NULL, signing_secret TEXT NOT NULL, enabled INTEGER NOT NULL DEFAULT 1,
  updated_at INTEGER NOT NULL);
CREATE TABLE tavel_subscriptions (
  endpoint_slug TEXT NOT NULL, event_type TEXT NOT NULL, callback_url TEXT NOT NULL,
  subscription_id TEXT NOT NULL, refresh_before INTEGER, status TEXT NOT NULL DEFAULT 'active',
  last_error TEXT, updated_at INTEGER NOT NULL, PRIMARY KEY (endpoint_slug, event_type),
  FOREIGN KEY (endpoint_slug) REFERENCES tavel_endpoints(endpoint_slug) ON DELETE CASCADE);
CREATE TABLE tavel_tasks (
  task_id TEXT PRIMARY KEY, endpoint_slug TEXT NOT NULL, room_id TEXT NOT NULL,
  thread_key TEXT NOT NULL, event_id TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'pending',
  progress_summary TEXT NOT NULL DEFAULT '', reply_markdown TEXT,
  mention_targets_json TEXT NOT NULL DEFAULT '[]', created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL);
CREATE TABLE tavel_thread_hops (
  room_id TEXT NOT NULL, thread_key TEXT NOT NULL, hop_count INTEGER NOT NULL DEFAULT 0,
  last_human_event_id TEXT, tripped INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (room_id, thread_key));
INSERT INTO tavel_endpoints (endpoint_slug, display_name, bearer_token, signing_secret, updated_at)
  VALUES ('cloud', 'Cloud', 'in-plain-words', 'in-plain-words', 1748764800);
