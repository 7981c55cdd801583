-- A room as the first version of its tables had it.
CREATE TABLE room_meta (
  id INTEGER PRIMARY KEY CHECK (id = 1), room_id TEXT NOT NULL, name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '', project_slug TEXT, current_epoch INTEGER NOT NULL DEFAULT 1,
  routing_key_b64u TEXT NOT NULL, relay_urls_json TEXT NOT NULL DEFAULT '[]', git_collab_json TEXT,
  status TEXT NOT NULL DEFAULT 'active', inviter_device_id TEXT, inviter_x25519 TEXT,
  last_spool_seq INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL, updated_at INTEGER NOT
  NULL);
CREATE TABLE epoch_keys (
  epoch INTEGER PRIMARY KEY, key_b64u TEXT NOT NULL, created_at INTEGER NOT NULL, created_by TEXT
  NOT NULL);
CREATE TABLE members (
  device_id TEXT PRIMARY KEY, principal_id TEXT NOT NULL, x25519_pub TEXT NOT NULL DEFAULT '',
  display_name TEXT NOT NULL DEFAULT '', role_json TEXT NOT NULL DEFAULT '"member"',
  active INTEGER NOT NULL DEFAULT 1, joined_epoch INTEGER NOT NULL DEFAULT 1, removed_epoch INTEGER,
  mounted_agents_json TEXT NOT NULL DEFAULT '[]');
CREATE TABLE local_bindings (room_agent_id TEXT PRIMARY KEY, root TEXT, revision INTEGER NOT NULL);
CREATE TABLE local_rotations (
  id INTEGER PRIMARY KEY AUTOINCREMENT, old_tag TEXT NOT NULL, new_tag TEXT UNIQUE NOT NULL,
  revoked TEXT NOT NULL, event_json TEXT NOT NULL, confirmed INTEGER NOT NULL DEFAULT 0);
CREATE TABLE pending_broadcasts (event_id TEXT PRIMARY KEY, envelope TEXT NOT NULL, job_event TEXT,
  agent TEXT);
CREATE TABLE local_agent_grants (
  room_agent_id TEXT PRIMARY KEY, principal_id TEXT NOT NULL, assistant_id TEXT NOT NULL,
  display_name TEXT NOT NULL, engine_type TEXT NOT NULL DEFAULT 'standard',
  role_tags_json TEXT NOT NULL DEFAULT '[]', access_tier TEXT NOT NULL DEFAULT 'observe',
  offline_access_tier TEXT NOT NULL DEFAULT 'observe', priority INTEGER NOT NULL DEFAULT 100,
  allow_project_memory_read INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL);
CREATE TABLE events (
  event_id TEXT PRIMARY KEY, room_id TEXT NOT NULL, epoch INTEGER NOT NULL, sender_device_id TEXT
  NOT NULL,
  sender_seq INTEGER NOT NULL, hlc TEXT NOT NULL, prev_heads_json TEXT NOT NULL DEFAULT '[]',
  raw_envelope_json TEXT NOT NULL, decrypted_payload_json TEXT NOT NULL, kind TEXT NOT NULL,
  thread_id TEXT,
  schema_version INTEGER NOT NULL DEFAULT 1, received_at INTEGER NOT NULL, UNIQUE(sender_device_id,
  sender_seq));
CREATE INDEX idx_events_hlc ON events(hlc, event_id);
CREATE INDEX idx_events_thread ON events(thread_id, hlc);
CREATE TABLE pending_invites (
  invite_nonce TEXT PRIMARY KEY, expires_at INTEGER NOT NULL, share_history INTEGER NOT NULL DEFAULT
  1,
  consumed_by TEXT, consumed_at INTEGER);
CREATE TABLE pending_joins (
  room_id TEXT PRIMARY KEY, inviter_device_id TEXT NOT NULL, join_request_json TEXT NOT NULL,
  created_at INTEGER NOT NULL);
CREATE TABLE pending_key_deliveries (
  id INTEGER PRIMARY KEY AUTOINCREMENT, recipient_device_id TEXT NOT NULL, epoch INTEGER NOT NULL,
  key_envelope_json TEXT NOT NULL, created_at INTEGER NOT NULL, acked_at INTEGER,
  UNIQUE(recipient_device_id, epoch));
CREATE TABLE deferred_envelopes (
  event_id TEXT PRIMARY KEY, epoch INTEGER NOT NULL, raw_envelope_json TEXT NOT NULL, spool_seq
  INTEGER, received_at INTEGER NOT NULL);
CREATE TABLE mention_jobs (
  event_id TEXT NOT NULL, room_agent_id TEXT NOT NULL, payload_json TEXT NOT NULL, status TEXT NOT
  NULL DEFAULT 'pending',
  created_at INTEGER NOT NULL, completed_at INTEGER, PRIMARY KEY (event_id, room_agent_id));
CREATE TABLE agent_sessions (
  room_agent_id TEXT NOT NULL, thread_key TEXT NOT NULL, local_session_id TEXT NOT NULL, updated_at
  INTEGER NOT NULL,
  PRIMARY KEY (room_agent_id, thread_key));
INSERT INTO room_meta (id, room_id, name, routing_key_b64u, created_at, updated_at)
  VALUES (1, 'room_garden', 'Garden', 'AwMDAwMDAwMDAwMDAwMDAwMDAwMDAwMDAwMDAwMDAwM', 1748764800,
  1748764800);
INSERT INTO epoch_keys VALUES (1, 'BAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQ', 1748764800,
  'iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w');
INSERT INTO members (device_id, principal_id, x25519_pub, display_name, role_json,
  mounted_agents_json) VALUES
  ('iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w', 'iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w',
  'zo060abyEJAV5Hyxd55E_6mHjZVbCsrPcYvyY2Q6Xxk', 'Ann', '"owner"',
   '[{"roomAgentId":"agt_rose","principalId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","assistantId":"anna","displayName":"Rose","engineType":"standard","roleTags":[],"accessTier":"read_only","offlineAccessTier":"read_only","status":"idle","priority":100,"allowProjectMemoryRead":false,"rolePreset":null,"endpointSlug":null}]');
INSERT INTO local_bindings VALUES ('agt_rose', '$PROJECT', 1);
INSERT INTO local_agent_grants (room_agent_id, principal_id, assistant_id, display_name,
  access_tier, offline_access_tier, updated_at)
  VALUES ('agt_rose', 'iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w', 'anna', 'Rose', 'read_only',
  'read_only', 1748764800);
INSERT INTO events (event_id, room_id, epoch, sender_device_id, sender_seq, hlc, raw_envelope_json,
  decrypted_payload_json, kind, received_at) VALUES
  ('evt_1', 'room_garden', 1, 'iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w', 1,
  '1748764800000:0000:a',
   '{"t":"room_event","roomId":"room_garden","epoch":1,"eventId":"evt_1","senderDeviceId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","senderSeq":1,"hlc":"1748764800000:0000:a","prevHeads":[],"nonce":"AAAAAAAAAAAAAAAA","ciphertext":"AAAA","sig":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"}',
   '{"schemaVersion":1,"kind":"chat.message","data":{"bodyMarkdown":"@Rose What grows?","mentions":[{"displayName":"Rose","principalId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","roomAgentId":"agt_rose"}],"replyToEventId":null,"senderAgentId":null,"senderDisplayName":"Ann","senderRole":"human","threadId":null}}', 'chat.message', 1748764800);
INSERT INTO mention_jobs (event_id, room_agent_id, payload_json, created_at) VALUES
  ('evt_1', 'agt_rose', '{"roomId":"room_garden","eventId":"evt_1","threadId":null,"senderDeviceId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","senderDisplayName":"Ann","senderRole":"human","senderAgentId":null,"bodyMarkdown":"@Rose What grows?","agent":{"roomAgentId":"agt_rose","principalId":"iojj3XQJ8ZX9UtstPLpdcspnCb8dlBIb83SIAbQPb1w","assistantId":"anna","displayName":"Rose","engineType":"standard","roleTags":[],"accessTier":"read_only","offlineAccessTier":"read_only","status":"idle","priority":100,"allowProjectMemoryRead":false,"rolePreset":null,"endpointSlug":null},"effectiveTier":"read_only","epoch":1,"grantVersion":1}', 1748764800);
