#include "rooms/assistants/bridge_store.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/devices/protocol_text.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/mounted_agent.h"
#include "rooms/store/add_column.h"
#include "rooms/store/room_error.h"

namespace brask {

template struct RecordCode<TavelEndpointRecord>;
template struct RecordCode<UpsertTavelEndpointInput>;
template struct RecordCode<TavelThreadHopsRecord>;

namespace {

using enum RoomError::Kind;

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

constexpr std::string_view kEndpoints =
    "SELECT endpoint_slug, display_name, role_preset, workspace_hint, branch_hint, max_hops, "
    "bearer_token, signing_secret, enabled, updated_at FROM tavel_endpoints ";
constexpr std::string_view kSubscriptions =
    "SELECT endpoint_slug, event_type, callback_url, subscription_id, refresh_before, status, "
    "last_error, updated_at, signing_secret, protocol_mode, room_filter FROM tavel_subscriptions ";
constexpr std::string_view kTasks =
    "SELECT task_id, endpoint_slug, room_id, thread_key, event_id, room_agent_id, status, "
    "created_at FROM tavel_tasks ";

std::string slug_in(const std::string& text) { return to_lower(trim(text)); }

template <class Number>
Number within_limits(std::int64_t number, std::int64_t least, std::int64_t most) {
  return static_cast<Number>(std::clamp(number, least, most));
}

// Nothing when it was sealed with a key that is gone, or is damaged.
std::optional<std::string> secret_in(const std::string& stored, const ColumnSeal& seal,
                                     std::string_view column) {
  try {
    return seal.open(stored, column);
  } catch (const RoomError&) {
    return std::nullopt;
  }
}

TavelEndpointRecord endpoint_in(Query& row, const ColumnSeal& seal) {
  const auto token = secret_in(row.text(6), seal, "tavel_endpoints.bearer_token");
  const auto secret = secret_in(row.text(7), seal, "tavel_endpoints.signing_secret");
  return {.endpoint_slug = row.text(0),
          .display_name = row.text(1),
          .role_preset = row.text(2),
          .workspace_hint = row.text(3),
          .branch_hint = row.text(4),
          .max_hops = within_limits<std::uint32_t>(row.integer(5), 1, 50),
          .bearer_token = token.value_or(""),
          .signing_secret = secret.value_or(""),
          .enabled = token && secret && row.integer(8) != 0,
          .updated_at = row.integer(9)};
}

TavelSubscriptionRecord subscription_in(Query& row, const ColumnSeal& seal) {
  const auto sealed = row.optional_text(8);
  const auto secret =
      sealed ? secret_in(*sealed, seal, "tavel_subscriptions.signing_secret") : std::nullopt;
  const bool is_readable = !sealed || secret;
  return {.endpoint_slug = row.text(0),
          .event_type = row.text(1),
          .callback_url = row.text(2),
          .subscription_id = row.text(3),
          .refresh_before = row.optional_integer(4),
          .status = is_readable ? row.text(5) : "error",
          .last_error = is_readable ? row.optional_text(6)
                                    : "its signing secret can't be read: it has to subscribe again",
          .updated_at = row.integer(7),
          .signing_secret = secret,
          .is_mcp2 = row.text(9) == "mcp2",
          .room_filter = row.optional_text(10)};
}

std::optional<TavelTaskRecord> task_in(Query& row) {
  if (!row.next()) return std::nullopt;
  return TavelTaskRecord{row.text(0), row.text(1), row.text(2), row.text(3),
                         row.text(4), row.text(5), row.text(6), row.integer(7)};
}

std::optional<TavelEndpointRecord> find_endpoint(Database& database, const ColumnSeal& seal,
                                                 const std::string& slug) {
  Query row(database, std::string(kEndpoints) + "WHERE endpoint_slug = ?", slug);
  return row.next() ? std::optional(endpoint_in(row, seal)) : std::nullopt;
}

TavelThreadHopsRecord find_hops(Database& database, const std::string& room_id,
                                const std::string& thread_key) {
  Query row(database,
            "SELECT hop_count, last_human_event_id, last_counted_event_id, tripped, updated_at "
            "FROM tavel_thread_hops WHERE room_id = ? AND thread_key = ?",
            room_id, thread_key);
  TavelThreadHopsRecord hops{.room_id = room_id, .thread_key = thread_key};
  if (!row.next()) return hops;
  hops.hop_count = within_limits<std::uint32_t>(row.integer(0), 0, INT32_MAX);
  hops.last_human_event_id = row.optional_text(1);
  hops.last_counted_event_id = row.optional_text(2);
  hops.tripped = row.integer(3) != 0;
  hops.updated_at = row.integer(4);
  return hops;
}

void save_hops(Database& database, const TavelThreadHopsRecord& hops) {
  database.run(
      "INSERT OR REPLACE INTO tavel_thread_hops (room_id, thread_key, hop_count, "
      "last_human_event_id, last_counted_event_id, tripped, updated_at) "
      "VALUES (?, ?, ?, ?, ?, ?, ?)",
      hops.room_id, hops.thread_key, hops.hop_count, hops.last_human_event_id,
      hops.last_counted_event_id, int{hops.tripped}, hops.updated_at);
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

void TavelBridgeStore::open() {
  if (database_) return;
  std::filesystem::create_directories(path_.parent_path());
  if (std::filesystem::is_symlink(path_)) {
    throw RoomError(invalid_path, "symlinked tavel_bridge database is forbidden");
  }
  database_.emplace(path_);
  try {
    database_->run_script(kSchema);
    add_column(*database_, "tavel_tasks", "room_agent_id", "TEXT NOT NULL DEFAULT ''");
    add_column(*database_, "tavel_tasks", "trigger_sender_device_id", "TEXT NOT NULL DEFAULT ''");
    add_column(*database_, "tavel_tasks", "trigger_sender_name", "TEXT NOT NULL DEFAULT ''");
    add_column(*database_, "tavel_tasks", "trigger_sender_role", "TEXT NOT NULL DEFAULT 'human'");
    add_column(*database_, "tavel_tasks", "trigger_body_markdown", "TEXT NOT NULL DEFAULT ''");
    add_column(*database_, "tavel_subscriptions", "signing_secret", "TEXT");
    add_column(*database_, "tavel_subscriptions", "protocol_mode",
               "TEXT NOT NULL DEFAULT 'legacy'");
    add_column(*database_, "tavel_subscriptions", "room_filter", "TEXT");
    add_column(*database_, "tavel_thread_hops", "last_counted_event_id", "TEXT");
    add_column(*database_, "tavel_thread_hops", "updated_at", "INTEGER NOT NULL DEFAULT 0");
  } catch (...) {
    database_.reset();
    throw;
  }
}

// Runs `work` as one transaction.
auto TavelBridgeStore::in(auto work) {
  return in_room_terms([&] {
    const auto held = mutex_.lock();
    open();
    Transaction transaction(*database_);
    if constexpr (std::is_void_v<decltype(work(*database_))>) {
      work(*database_);
      transaction.commit();
    } else {
      auto result = work(*database_);
      transaction.commit();
      return result;
    }
  });
}

TavelBridgeConfig TavelBridgeStore::config() {
  return in([](Database& database) {
    Query row(
        database,
        "SELECT bind_port, auto_start, public_base_url FROM tavel_bridge_config WHERE id = 1");
    if (!row.next()) return TavelBridgeConfig();
    return TavelBridgeConfig{within_limits<std::uint16_t>(row.integer(0), 0, UINT16_MAX),
                             row.integer(1) != 0, row.optional_text(2)};
  });
}

void TavelBridgeStore::save(const TavelBridgeConfig& config) {
  auto url = filled(config.public_base_url);
  if (url) url = std::string(without_slashes_at_end(*url));
  if (url && url->empty()) url.reset();
  in([&](Database& database) {
    database.run(
        "INSERT OR REPLACE INTO tavel_bridge_config "
        "(id, bind_port, auto_start, public_base_url, updated_at) VALUES (1, ?, ?, ?, ?)",
        config.bind_port, int{config.auto_start}, url, unix_seconds());
  });
}

std::optional<TavelEndpointRecord> TavelBridgeStore::endpoint(const std::string& slug) {
  return in([&](Database& database) { return find_endpoint(database, seal_, slug_in(slug)); });
}

std::vector<TavelEndpointRecord> TavelBridgeStore::endpoints() {
  return in([&](Database& database) {
    std::vector<TavelEndpointRecord> all;
    for (Query row(database, std::string(kEndpoints) + "ORDER BY endpoint_slug"); row.next();) {
      all.push_back(endpoint_in(row, seal_));
    }
    return all;
  });
}

std::size_t TavelBridgeStore::endpoint_count() {
  return in([](Database& database) {
    return static_cast<std::size_t>(
        database.number("SELECT COUNT(*) FROM tavel_endpoints").value_or(0));
  });
}

TavelEndpointRecord TavelBridgeStore::upsert_endpoint(const UpsertTavelEndpointInput& input) {
  constexpr std::uint32_t kUsualHops = 6, kMostHops = 50;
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
    // Replacing the row would take its subscriptions along.
    database.run(
        "INSERT INTO tavel_endpoints (endpoint_slug, display_name, role_preset, workspace_hint, "
        "branch_hint, max_hops, bearer_token, signing_secret, enabled, updated_at) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT(endpoint_slug) DO UPDATE SET "
        "display_name = excluded.display_name, role_preset = excluded.role_preset, "
        "workspace_hint = excluded.workspace_hint, branch_hint = excluded.branch_hint, "
        "max_hops = excluded.max_hops, "
        "bearer_token = CASE WHEN excluded.bearer_token <> '' THEN excluded.bearer_token "
        "ELSE tavel_endpoints.bearer_token END, "
        "signing_secret = CASE WHEN excluded.signing_secret <> '' THEN excluded.signing_secret "
        "ELSE tavel_endpoints.signing_secret END, enabled = excluded.enabled, "
        "updated_at = excluded.updated_at",
        endpoint.endpoint_slug, endpoint.display_name, endpoint.role_preset,
        endpoint.workspace_hint, endpoint.branch_hint, endpoint.max_hops,
        seal_.seal(endpoint.bearer_token), seal_.seal(endpoint.signing_secret), int{is_wanted},
        endpoint.updated_at);
    return endpoint;
  });
}

bool TavelBridgeStore::delete_endpoint(const std::string& slug) {
  return in([&](Database& database) {
    return database.run("DELETE FROM tavel_endpoints WHERE endpoint_slug = ?", slug_in(slug)) > 0;
  });
}

std::optional<TavelSubscriptionRecord> TavelBridgeStore::subscription(const std::string& slug) {
  return in([&](Database& database) {
    Query row(database, std::string(kSubscriptions) + "WHERE endpoint_slug = ? AND event_type = ?",
              slug_in(slug), kMentionedEvent);
    return row.next() ? std::optional(subscription_in(row, seal_)) : std::nullopt;
  });
}

std::vector<TavelSubscriptionRecord> TavelBridgeStore::subscriptions() {
  return in([&](Database& database) {
    std::vector<TavelSubscriptionRecord> all;
    for (Query row(database, std::string(kSubscriptions) + "WHERE event_type = ?", kMentionedEvent);
         row.next();) {
      all.push_back(subscription_in(row, seal_));
    }
    return all;
  });
}

void TavelBridgeStore::save(const TavelSubscriptionRecord& it) {
  const auto secret = filled(it.signing_secret);
  in([&](Database& database) {
    database.run(
        "INSERT OR REPLACE INTO tavel_subscriptions (endpoint_slug, event_type, callback_url, "
        "subscription_id, refresh_before, status, last_error, updated_at, signing_secret, "
        "protocol_mode, room_filter) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        slug_in(it.endpoint_slug), it.event_type, it.callback_url, it.subscription_id,
        it.refresh_before, it.status, it.last_error, unix_seconds(),
        secret ? std::optional(seal_.seal(*secret)) : std::nullopt, it.is_mcp2 ? "mcp2" : "legacy",
        filled(it.room_filter));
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
    if (id) {
      return database.run(
                 "DELETE FROM tavel_subscriptions WHERE endpoint_slug = ? AND subscription_id = ?",
                 slug_in(slug), *id) > 0;
    }
    return database.run(
               "DELETE FROM tavel_subscriptions WHERE endpoint_slug = ?1 AND event_type = ?2 "
               "AND (?3 IS NULL OR callback_url = ?3)",
               slug_in(slug), event_type, callback_url) > 0;
  });
}

std::optional<TavelTaskRecord> TavelBridgeStore::create_task(TavelTaskRecord task,
                                                             std::string_view sender_device_id,
                                                             std::string_view sender_name,
                                                             std::string_view sender_role,
                                                             std::string_view body) {
  task.task_id = "taveltask_" + new_hex_id();
  task.endpoint_slug = slug_in(task.endpoint_slug);
  task.created_at = unix_seconds();
  const bool is_new = in([&](Database& database) {
    return database.run(
               "INSERT OR IGNORE INTO tavel_tasks (task_id, endpoint_slug, room_id, thread_key, "
               "event_id, room_agent_id, trigger_sender_device_id, trigger_sender_name, "
               "trigger_sender_role, trigger_body_markdown, status, created_at, updated_at) "
               "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?12, ?12)",
               task.task_id, task.endpoint_slug, task.room_id, task.thread_key, task.event_id,
               task.room_agent_id, sender_device_id, sender_name, sender_role, body, task.status,
               task.created_at) > 0;
  });
  return is_new ? std::optional(std::move(task)) : std::nullopt;
}

std::optional<TavelTaskRecord> TavelBridgeStore::task(const std::string& task_id) {
  return in([&](Database& database) {
    Query row(database, std::string(kTasks) + "WHERE task_id = ?", task_id);
    return task_in(row);
  });
}

std::optional<TavelTaskRecord> TavelBridgeStore::task_of(const std::string& slug,
                                                         const std::string& event_id) {
  return in([&](Database& database) {
    Query row(database, std::string(kTasks) + "WHERE event_id = ? AND endpoint_slug = ?", event_id,
              slug_in(slug));
    return task_in(row);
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
  return in([&](Database& database) { return find_hops(database, room_id, thread_key); });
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
