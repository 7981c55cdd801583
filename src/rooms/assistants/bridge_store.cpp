#include "rooms/assistants/bridge_store.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/devices/protocol_text.h"
#include "base/json/record_code.h"
#include "base/sqlite/columns.h"
#include "base/sqlite/in_transaction.h"
#include "base/sqlite/schema.h"
#include "base/sqlite/whole_database.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/mounted_agent.h"
#include "rooms/store/room_error.h"

namespace brask {

template struct RecordCode<TavelEndpointRecord>;
template struct RecordCode<UpsertTavelEndpointInput>;
template struct RecordCode<TavelThreadHopsRecord>;

namespace {

using enum RoomError::Kind;

constexpr std::uint32_t kUsualHops = 6, kMostHops = 50;

// Secrets are sealed: bearer_token and both columns signing_secret.
constexpr const char* kSchema = R"(
PRAGMA journal_mode = WAL;
PRAGMA synchronous = NORMAL;
PRAGMA foreign_keys = ON;
CREATE TABLE IF NOT EXISTS tavel_bridge_config (
  id INTEGER PRIMARY KEY CHECK (id = 1), bind_port INTEGER NOT NULL DEFAULT 18793,
  auto_start INTEGER NOT NULL DEFAULT 0, public_base_url TEXT,
  updated_at INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS tavel_endpoints (
  endpoint_slug TEXT PRIMARY KEY, display_name TEXT NOT NULL,
  role_preset TEXT NOT NULL DEFAULT 'general', workspace_hint TEXT NOT NULL DEFAULT '',
  branch_hint TEXT NOT NULL DEFAULT '', max_hops INTEGER NOT NULL DEFAULT 6,
  bearer_token TEXT NOT NULL, signing_secret TEXT NOT NULL, enabled INTEGER NOT NULL DEFAULT 1,
  updated_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS tavel_subscriptions (
  endpoint_slug TEXT NOT NULL, event_type TEXT NOT NULL, callback_url TEXT NOT NULL,
  subscription_id TEXT NOT NULL, refresh_before INTEGER, status TEXT NOT NULL DEFAULT 'active',
  last_error TEXT, updated_at INTEGER NOT NULL, signing_secret TEXT,
  protocol_mode TEXT NOT NULL DEFAULT 'legacy', room_filter TEXT,
  PRIMARY KEY (endpoint_slug, event_type),
  FOREIGN KEY (endpoint_slug) REFERENCES tavel_endpoints(endpoint_slug) ON DELETE CASCADE);
CREATE TABLE IF NOT EXISTS tavel_tasks (
  task_id TEXT PRIMARY KEY, endpoint_slug TEXT NOT NULL, room_id TEXT NOT NULL,
  thread_key TEXT NOT NULL, event_id TEXT NOT NULL, room_agent_id TEXT NOT NULL DEFAULT '',
  trigger_sender_device_id TEXT NOT NULL DEFAULT '', trigger_sender_name TEXT NOT NULL DEFAULT '',
  trigger_sender_role TEXT NOT NULL DEFAULT 'human',
  trigger_body_markdown TEXT NOT NULL DEFAULT '', status TEXT NOT NULL DEFAULT 'pending',
  progress_summary TEXT NOT NULL DEFAULT '', reply_markdown TEXT,
  mention_targets_json TEXT NOT NULL DEFAULT '[]', created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL);
CREATE UNIQUE INDEX IF NOT EXISTS idx_tavel_tasks_event_endpoint
  ON tavel_tasks(event_id, endpoint_slug);
CREATE INDEX IF NOT EXISTS idx_tavel_tasks_room_created ON tavel_tasks(room_id, created_at DESC);
CREATE TABLE IF NOT EXISTS tavel_thread_hops (
  room_id TEXT NOT NULL, thread_key TEXT NOT NULL, hop_count INTEGER NOT NULL DEFAULT 0,
  last_human_event_id TEXT, last_counted_event_id TEXT, tripped INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (room_id, thread_key));
)";

// A new column is one more line here, also for new files.
constexpr LaterColumn kLaterColumns[] = {
    {"tavel_tasks", "room_agent_id", "TEXT NOT NULL DEFAULT ''"},
    {"tavel_tasks", "trigger_sender_device_id", "TEXT NOT NULL DEFAULT ''"},
    {"tavel_tasks", "trigger_sender_name", "TEXT NOT NULL DEFAULT ''"},
    {"tavel_tasks", "trigger_sender_role", "TEXT NOT NULL DEFAULT 'human'"},
    {"tavel_tasks", "trigger_body_markdown", "TEXT NOT NULL DEFAULT ''"},
    {"tavel_subscriptions", "signing_secret", "TEXT"},
    {"tavel_subscriptions", "protocol_mode", "TEXT NOT NULL DEFAULT 'legacy'"},
    {"tavel_subscriptions", "room_filter", "TEXT"},
    {"tavel_thread_hops", "last_counted_event_id", "TEXT"},
    {"tavel_thread_hops", "updated_at", "INTEGER NOT NULL DEFAULT 0"}};

const std::string kEndpoints =
    "SELECT " + columns_of<TavelEndpointRecord>() + " FROM tavel_endpoints ";
const std::string kSubscriptions =
    "SELECT " + columns_of<TavelSubscriptionRecord>() + " FROM tavel_subscriptions ";
const std::string kTasks = "SELECT " + columns_of<TavelTaskRecord>() + " FROM tavel_tasks ";

std::string slug_in(const std::string& text) { return to_lower(trim(text)); }

// A secret from the database. Nothing when it is damaged, or was sealed with a key that is gone.
std::optional<std::string> secret_in(const std::string& stored, const ColumnSeal& seal,
                                     std::string_view column) {
  try {
    return seal.open(stored, column);
  } catch (const RoomError&) {
    return std::nullopt;
  }
}

TavelEndpointRecord endpoint_in(Query& row, const ColumnSeal& seal) {
  auto it = read_row<TavelEndpointRecord>(row);
  const auto token = secret_in(it.bearer_token, seal, "tavel_endpoints.bearer_token");
  const auto secret = secret_in(it.signing_secret, seal, "tavel_endpoints.signing_secret");
  it.max_hops = std::clamp(it.max_hops, 1U, kMostHops);
  it.bearer_token = token.value_or("");
  it.signing_secret = secret.value_or("");
  it.enabled = it.enabled && token && secret;
  return it;
}

TavelSubscriptionRecord subscription_in(Query& row, const ColumnSeal& seal) {
  auto it = read_row<TavelSubscriptionRecord>(row);
  if (it.signing_secret) {
    it.signing_secret = secret_in(*it.signing_secret, seal, "tavel_subscriptions.signing_secret");
    if (!it.signing_secret) {
      it.status = "error";
      it.last_error = "its signing secret can't be read: it has to subscribe again";
    }
  }
  return it;
}

std::optional<TavelEndpointRecord> find_endpoint(Database& database, const ColumnSeal& seal,
                                                 const std::string& slug) {
  Query row(database, kEndpoints + "WHERE endpoint_slug = ?", slug);
  return row.next() ? std::optional(endpoint_in(row, seal)) : std::nullopt;
}

TavelThreadHopsRecord find_hops(Database& database, const std::string& room_id,
                                const std::string& thread_key) {
  Query row(database,
            "SELECT " + columns_of<TavelThreadHopsRecord>() +
                " FROM tavel_thread_hops WHERE room_id = ? AND thread_key = ?",
            room_id, thread_key);
  return one_row<TavelThreadHopsRecord>(row).value_or(
      TavelThreadHopsRecord{.room_id = room_id, .thread_key = thread_key});
}

void connect(std::optional<Database>& database, const std::filesystem::path& path) {
  std::filesystem::create_directories(path.parent_path());
  if (std::filesystem::is_symlink(path)) {
    throw RoomError(invalid_path, "symlinked tavel_bridge database is forbidden");
  }
  try {
    open_whole(path, [&] {
      database.emplace(path);
      database->run_script(kSchema);
      add_columns(*database, kLaterColumns);
    });
  } catch (...) {
    database.reset();
    throw;
  }
}

void save_hops(Database& database, const TavelThreadHopsRecord& hops) {
  put_row(database, "tavel_thread_hops", hops, {"room_id", "thread_key"});
}

}  // namespace

SubscriptionLiveness TavelSubscriptionRecord::liveness_at(std::int64_t now) const {
  constexpr std::int64_t kSoon = 900;
  if (status == "expired") return SubscriptionLiveness::expired;
  if (status == "unsubscribed") return SubscriptionLiveness::unsubscribed;
  if (status != "active") return SubscriptionLiveness::error;
  if (!refresh_before || *refresh_before - now > kSoon) return SubscriptionLiveness::active;
  return now >= *refresh_before ? SubscriptionLiveness::expired
                                : SubscriptionLiveness::expiring_soon;
}

Json TavelSubscriptionRecord::view(std::int64_t now) const {
  return {{"endpointSlug", endpoint_slug},
          {"eventType", event_type},
          {"callbackUrl", callback_url},
          {"subscriptionId", subscription_id},
          {"refreshBefore", refresh_before},
          {"status", status},
          {"liveness", to_word(liveness_at(now))},
          {"secondsUntilRefresh", refresh_before ? Json(*refresh_before - now) : Json()},
          {"lastError", last_error},
          {"updatedAt", updated_at}};
}

auto TavelBridgeStore::run(Transaction::Kind kind, const auto& work) {
  return in_room_terms([&] {
    const auto connection = database_.lock();
    if (!*connection) connect(*connection, path_);
    return in_transaction(**connection, kind, [&] { return work(**connection); });
  });
}

// Runs `work` as one transaction.
auto TavelBridgeStore::in(const auto& work) { return run(Transaction::Kind::write, work); }

// Runs `work` that changes nothing, and needn't wait for others who write.
auto TavelBridgeStore::read(const auto& work) { return run(Transaction::Kind::snapshot, work); }

TavelBridgeConfig TavelBridgeStore::config() {
  return read([](Database& database) {
    Query row(database, "SELECT " + columns_of<TavelBridgeConfig>() +
                            " FROM tavel_bridge_config WHERE id = 1");
    return one_row<TavelBridgeConfig>(row).value_or(TavelBridgeConfig());
  });
}

void TavelBridgeStore::save(TavelBridgeConfig config) {
  const std::string url(without_slashes_at_end(trim(config.public_base_url.value_or(""))));
  config.public_base_url = filled(url);
  config.updated_at = unix_seconds();
  in([&](Database& database) { put_row(database, "tavel_bridge_config", config, {"id"}); });
}

std::optional<TavelEndpointRecord> TavelBridgeStore::endpoint(const std::string& slug) {
  return read([&](Database& database) { return find_endpoint(database, seal_, slug_in(slug)); });
}

std::vector<TavelEndpointRecord> TavelBridgeStore::endpoints() {
  return read([&](Database& database) {
    Query rows(database, kEndpoints + "ORDER BY endpoint_slug");
    return all_rows(rows, [&](Query& row) { return endpoint_in(row, seal_); });
  });
}

TavelEndpointRecord TavelBridgeStore::upsert_endpoint(const UpsertTavelEndpointInput& input) {
  if (!MountedAgentInfo::validate_endpoint_slug(input.endpoint_slug)) {
    throw RoomError(invalid_state, "invalid endpoint_slug '" + input.endpoint_slug +
                                       "': must match [a-z0-9][a-z0-9_-]{0,47}");
  }
  TavelEndpointRecord endpoint{.endpoint_slug = slug_in(input.endpoint_slug),
                               .display_name = std::string(trim(input.display_name)),
                               .role_preset = "general"};
  if (endpoint.display_name.empty()) {
    throw RoomError(invalid_state, "display_name must not be empty");
  }
  if (filled(input.role_preset)) {
    const auto preset = MountedAgentInfo::normalize_role_preset(*input.role_preset);
    if (!preset) {
      throw RoomError(invalid_state, "unsupported role_preset '" + *input.role_preset +
                                         "': expected builder, reviewer, or general");
    }
    endpoint.role_preset = *preset;
  }
  return in([&](Database& database) {
    const auto known = find_endpoint(database, seal_, endpoint.endpoint_slug);
    const bool rotates = input.rotate_tokens.value_or(false);
    const auto secret = [&](const std::optional<std::string>& given, const std::string* old,
                            const std::string& fresh) {
      if (rotates) return fresh;
      return filled(given).value_or(old ? *old : fresh);
    };
    endpoint.bearer_token = secret(input.bearer_token, known ? &known->bearer_token : nullptr,
                                   "brask_tavel_" + random_b64u(24));
    endpoint.signing_secret = secret(input.signing_secret, known ? &known->signing_secret : nullptr,
                                     "whsec_" + to_hex(b64u_decode(random_b64u(24))));
    const auto hint = [&](const std::optional<std::string>& given, const std::string& old) {
      return given ? std::string(trim(*given)) : old;
    };
    const TavelEndpointRecord before = known.value_or(TavelEndpointRecord());
    endpoint.workspace_hint = hint(input.workspace_hint, before.workspace_hint);
    endpoint.branch_hint = hint(input.branch_hint, before.branch_hint);
    endpoint.max_hops =
        std::clamp(input.max_hops.value_or(known ? known->max_hops : kUsualHops), 1U, kMostHops);
    const auto was_enabled = database.number(
        "SELECT enabled FROM tavel_endpoints WHERE endpoint_slug = ?", endpoint.endpoint_slug);
    const bool is_wanted = input.enabled.value_or(was_enabled.value_or(1) != 0);
    endpoint.enabled =
        is_wanted && !endpoint.bearer_token.empty() && !endpoint.signing_secret.empty();
    endpoint.updated_at = unix_seconds();
    TavelEndpointRecord stored = endpoint;
    stored.bearer_token = seal_.seal(endpoint.bearer_token);
    stored.signing_secret = seal_.seal(endpoint.signing_secret);
    stored.enabled = is_wanted;
    insert_row(database, "tavel_endpoints", stored,
               "ON CONFLICT(endpoint_slug) DO UPDATE SET " +
                   replacing_all_but<TavelEndpointRecord>(
                       {"endpoint_slug", "bearer_token", "signing_secret"}) +
                   ", bearer_token = CASE WHEN excluded.bearer_token <> '' "
                   "THEN excluded.bearer_token ELSE tavel_endpoints.bearer_token END, "
                   "signing_secret = CASE WHEN excluded.signing_secret <> '' "
                   "THEN excluded.signing_secret ELSE tavel_endpoints.signing_secret END");
    return endpoint;
  });
}

bool TavelBridgeStore::delete_endpoint(const std::string& slug) {
  return in([&](Database& database) {
    return database.run("DELETE FROM tavel_endpoints WHERE endpoint_slug = ?", slug_in(slug)) > 0;
  });
}

std::optional<TavelSubscriptionRecord> TavelBridgeStore::subscription(const std::string& slug) {
  return read([&](Database& database) {
    Query row(database, kSubscriptions + "WHERE endpoint_slug = ? AND event_type = ?",
              slug_in(slug), kMentionedEvent);
    return row.next() ? std::optional(subscription_in(row, seal_)) : std::nullopt;
  });
}

std::vector<TavelSubscriptionRecord> TavelBridgeStore::subscriptions() {
  return read([&](Database& database) {
    Query rows(database, kSubscriptions + "WHERE event_type = ?", kMentionedEvent);
    return all_rows(rows, [&](Query& row) { return subscription_in(row, seal_); });
  });
}

void TavelBridgeStore::save(TavelSubscriptionRecord it) {
  it.endpoint_slug = slug_in(it.endpoint_slug);
  it.updated_at = unix_seconds();
  it.signing_secret = filled(it.signing_secret);
  if (it.signing_secret) it.signing_secret = seal_.seal(*it.signing_secret);
  it.room_filter = filled(it.room_filter);
  in([&](Database& database) {
    put_row(database, "tavel_subscriptions", it, {"endpoint_slug", "event_type"});
  });
}

void TavelBridgeStore::set_subscription_status(const std::string& slug, const std::string& status,
                                               const std::optional<std::string>& error) {
  in([&](Database& database) {
    database.run(
        "UPDATE tavel_subscriptions SET status = ?, last_error = ?, updated_at = ? "
        "WHERE endpoint_slug = ? AND event_type = ?",
        status, error, unix_seconds(), slug_in(slug), kMentionedEvent);
  });
}

bool TavelBridgeStore::delete_subscription(const std::string& slug, const std::string& event_type,
                                           const std::optional<std::string>& id,
                                           const std::optional<std::string>& callback_url) {
  return in([&](Database& database) {
    return database.run(
               "DELETE FROM tavel_subscriptions WHERE endpoint_slug = ?1 AND CASE "
               "WHEN ?2 IS NOT NULL THEN subscription_id = ?2 "
               "ELSE event_type = ?3 AND (?4 IS NULL OR callback_url = ?4) END",
               slug_in(slug), id, event_type, callback_url) > 0;
  });
}

std::optional<TavelTaskRecord> TavelBridgeStore::create_task(TavelTaskRecord task) {
  task.task_id = "taveltask_" + new_hex_id();
  task.endpoint_slug = slug_in(task.endpoint_slug);
  task.created_at = task.updated_at = unix_seconds();
  const bool is_new = in([&](Database& database) {
    return insert_row(database, "tavel_tasks", task, "ON CONFLICT DO NOTHING") > 0;
  });
  return is_new ? std::optional(std::move(task)) : std::nullopt;
}

std::optional<TavelTaskRecord> TavelBridgeStore::task(const std::string& task_id) {
  return read([&](Database& database) {
    Query row(database, kTasks + "WHERE task_id = ?", task_id);
    return one_row<TavelTaskRecord>(row);
  });
}

std::optional<TavelTaskRecord> TavelBridgeStore::task_of(const std::string& slug,
                                                         const std::string& event_id) {
  return read([&](Database& database) {
    Query row(database, kTasks + "WHERE event_id = ? AND endpoint_slug = ?", event_id,
              slug_in(slug));
    return one_row<TavelTaskRecord>(row);
  });
}

void TavelBridgeStore::set_task(const std::string& task_id, const std::string& status,
                                const std::string& summary) {
  in([&](Database& database) {
    database.run(
        "UPDATE tavel_tasks SET status = ?, progress_summary = ?, updated_at = ? WHERE task_id = ?",
        status, summary, unix_seconds(), task_id);
  });
}

void TavelBridgeStore::set_task_reply(const std::string& task_id, const std::string& status,
                                      const std::string& reply,
                                      const std::vector<std::string>& mentions) {
  in([&](Database& database) {
    database.run(
        "UPDATE tavel_tasks SET status = ?, reply_markdown = ?, mention_targets_json = ?, "
        "updated_at = ? WHERE task_id = ?",
        status, reply, write_json(JsonArray(mentions.begin(), mentions.end())), unix_seconds(),
        task_id);
  });
}

void TavelBridgeStore::forget_room(const std::string& room_id) {
  in([&](Database& database) {
    database.run("DELETE FROM tavel_tasks WHERE room_id = ?", room_id);
    database.run("DELETE FROM tavel_thread_hops WHERE room_id = ?", room_id);
  });
}

TavelThreadHopsRecord TavelBridgeStore::hops(const std::string& room_id,
                                             const std::string& thread_key) {
  return read([&](Database& database) { return find_hops(database, room_id, thread_key); });
}

TavelThreadHopsRecord TavelBridgeStore::reset_hops(
    const std::string& room_id, const std::string& thread_key,
    const std::optional<std::string>& human_event_id) {
  return in([&](Database& database) {
    TavelThreadHopsRecord hops = find_hops(database, room_id, thread_key);
    hops = {.room_id = room_id,
            .thread_key = thread_key,
            .last_human_event_id = human_event_id ? human_event_id : hops.last_human_event_id,
            .updated_at = unix_seconds()};
    save_hops(database, hops);
    return hops;
  });
}

TavelThreadHopsRecord TavelBridgeStore::count_hop(const std::string& room_id,
                                                  const std::string& thread_key, std::uint32_t most,
                                                  const std::string& event_id) {
  return in([&](Database& database) {
    TavelThreadHopsRecord hops = find_hops(database, room_id, thread_key);
    const bool is_counted = hops.last_counted_event_id == event_id;
    if (is_counted && !hops.tripped && hops.hop_count <= most) return hops;
    hops.tripped = is_counted || hops.tripped || hops.hop_count >= most;
    if (!hops.tripped) {
      ++hops.hop_count;
      hops.last_counted_event_id = event_id;
    }
    hops.updated_at = unix_seconds();
    save_hops(database, hops);
    return hops;
  });
}

}  // namespace brask
