// TavelBridgeStore: the cloud assistants that take part in rooms, what they have subscribed to, and
// what they were asked.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/json/record.h"
#include "base/sqlite/database.h"
#include "rooms/protocol/event_payloads.h"
#include "rooms/store/column_seal.h"

namespace brask {

// The only event that assistants can subscribe to.
inline constexpr std::string_view kMentionedEvent = "collab_room.mentioned";

struct TavelBridgeConfig {
  std::uint16_t bind_port = 18793;
  bool auto_start = false;
  std::optional<std::string> public_base_url;
  std::int64_t updated_at = 0;
  int id = 1;  // there is only one

  static void columns(auto& f, auto& it) {
    f("bind_port", it.bind_port);
    f("auto_start", it.auto_start);
    f("public_base_url", it.public_base_url);
    f("updated_at", it.updated_at);
    f("id", it.id);
  }
};

// One assistant, and how it and we know each other. Where the keys can't be read any more they are
// empty, and the assistant is switched off until it gets new ones.
struct TavelEndpointRecord {
  std::string endpoint_slug;
  std::string display_name;
  std::string role_preset;
  std::string workspace_hint;
  std::string branch_hint;
  std::uint32_t max_hops = 6;
  std::string bearer_token;    // what it shows to us
  std::string signing_secret;  // with which we sign what it hears
  bool enabled = true;
  std::int64_t updated_at = 0;

  static void fields(auto& f, auto& it) {
    f("endpointSlug", it.endpoint_slug);
    f("displayName", it.display_name);
    f("rolePreset", it.role_preset);
    f("workspaceHint", it.workspace_hint);
    f("branchHint", it.branch_hint);
    f("maxHops", it.max_hops);
    f("bearerToken", it.bearer_token);
    f("signingSecret", it.signing_secret);
    f("enabled", it.enabled);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

struct UpsertTavelEndpointInput {
  std::string endpoint_slug;
  std::string display_name;
  std::optional<std::string> role_preset;
  std::optional<std::string> workspace_hint;
  std::optional<std::string> branch_hint;
  std::optional<std::uint32_t> max_hops;
  std::optional<std::string> bearer_token;
  std::optional<std::string> signing_secret;
  std::optional<bool> rotate_tokens;
  std::optional<bool> enabled;

  static void fields(auto& f, auto& it) {
    f("endpointSlug", it.endpoint_slug);
    f("displayName", it.display_name);
    f("rolePreset", it.role_preset);
    f("workspaceHint", it.workspace_hint);
    f("branchHint", it.branch_hint);
    f("maxHops", it.max_hops);
    f("bearerToken", it.bearer_token);
    f("signingSecret", it.signing_secret);
    f("rotateTokens", it.rotate_tokens);
    f("enabled", it.enabled);
  }
};

enum class SubscriptionLiveness { missing, active, expiring_soon, expired, unsubscribed, error };
constexpr auto words(SubscriptionLiveness) {
  return std::array{"missing", "active", "expiring_soon", "expired", "unsubscribed", "error"};
}

// In which form an assistant gets its messages.
enum class SubscriptionProtocol { legacy, mcp2 };
constexpr auto words(SubscriptionProtocol) { return std::array{"legacy", "mcp2"}; }

// Where an assistant wants to be woken.
struct TavelSubscriptionRecord {
  std::string endpoint_slug;
  std::string event_type{kMentionedEvent};
  std::string callback_url;
  std::string subscription_id;
  std::optional<std::int64_t> refresh_before;
  std::string status = "active";
  std::optional<std::string> last_error;
  std::int64_t updated_at = 0;
  std::optional<std::string> signing_secret;  // in place of the endpoint's
  SubscriptionProtocol protocol{};
  std::optional<std::string> room_filter;

  SubscriptionLiveness liveness_at(std::int64_t now) const;
  // As the user sees it.
  Json view(std::int64_t now) const;

  static void columns(auto& f, auto& it) {
    f("endpoint_slug", it.endpoint_slug);
    f("event_type", it.event_type);
    f("callback_url", it.callback_url);
    f("subscription_id", it.subscription_id);
    f("refresh_before", it.refresh_before);
    f("status", it.status);
    f("last_error", it.last_error);
    f("updated_at", it.updated_at);
    f("signing_secret", it.signing_secret);
    f("protocol_mode", it.protocol);
    f("room_filter", it.room_filter);
  }
};

struct TavelTaskRecord {
  std::string task_id;
  std::string endpoint_slug;
  std::string room_id;
  std::string thread_key;
  std::string event_id;
  std::string room_agent_id;
  std::string status = "pending";
  std::string sender_device_id, sender_name;  // who has asked
  SenderRole sender_role{};
  std::string body;  // what he has said
  std::int64_t created_at = 0, updated_at = 0;

  static void columns(auto& f, auto& it) {
    f("task_id", it.task_id);
    f("endpoint_slug", it.endpoint_slug);
    f("room_id", it.room_id);
    f("thread_key", it.thread_key);
    f("event_id", it.event_id);
    f("room_agent_id", it.room_agent_id);
    f("status", it.status);
    f("trigger_sender_device_id", it.sender_device_id);
    f("trigger_sender_name", it.sender_name);
    f("trigger_sender_role", it.sender_role);
    f("trigger_body_markdown", it.body);
    f("created_at", it.created_at);
    f("updated_at", it.updated_at);
  }
};

// How often assistants have handed a thread to each other since a human has last said something.
struct TavelThreadHopsRecord {
  std::string room_id;
  std::string thread_key;
  std::uint32_t hop_count = 0;
  std::optional<std::string> last_human_event_id;
  std::optional<std::string> last_counted_event_id;
  bool tripped = false;
  std::int64_t updated_at = 0;

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("threadKey", it.thread_key);
    f("hopCount", it.hop_count);
    f("lastHumanEventId", it.last_human_event_id, null_when_absent);
    f("lastCountedEventId", it.last_counted_event_id, null_when_absent);
    f("tripped", it.tripped);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

// For any number of tasks, and several processes. Everything throws RoomError. Slugs may be written
// in any case, with white space around them.
class TavelBridgeStore {
 public:
  // Touches nothing yet.
  TavelBridgeStore(std::filesystem::path path, const ColumnSeal& seal)
      : path_(std::move(path)), seal_(seal) {}

  TavelBridgeConfig config();
  void save(TavelBridgeConfig config);

  std::optional<TavelEndpointRecord> endpoint(const std::string& slug);
  std::vector<TavelEndpointRecord> endpoints();
  // What isn't given stays as it is; keys are made when there are none.
  TavelEndpointRecord upsert_endpoint(const UpsertTavelEndpointInput& input);
  // With its subscriptions.
  bool delete_endpoint(const std::string& slug);

  std::optional<TavelSubscriptionRecord> subscription(const std::string& slug);
  std::vector<TavelSubscriptionRecord> subscriptions();
  void save(TavelSubscriptionRecord subscription);
  void set_subscription_status(const std::string& slug, const std::string& status,
                               const std::optional<std::string>& error);
  // By its id, else by its URL, else the one for that event.
  bool delete_subscription(const std::string& slug, const std::string& event_type,
                           const std::optional<std::string>& id,
                           const std::optional<std::string>& callback_url);

  // Nothing when the assistant was asked about that event before.
  std::optional<TavelTaskRecord> create_task(TavelTaskRecord task);
  std::optional<TavelTaskRecord> task(const std::string& task_id);
  std::optional<TavelTaskRecord> task_of(const std::string& slug, const std::string& event_id);
  void set_task(const std::string& task_id, const std::string& status, const std::string& summary);
  void set_task_reply(const std::string& task_id, const std::string& status,
                      const std::string& reply, const std::vector<std::string>& mentions);
  void forget_room(const std::string& room_id);

  TavelThreadHopsRecord hops(const std::string& room_id, const std::string& thread_key);
  TavelThreadHopsRecord reset_hops(const std::string& room_id, const std::string& thread_key,
                                   const std::optional<std::string>& human_event_id = {});
  // Counts the event as one more, unless it was counted or there are too many: then the thread is
  // tripped until a human says something.
  TavelThreadHopsRecord count_hop(const std::string& room_id, const std::string& thread_key,
                                  std::uint32_t most, const std::string& event_id);
  // Whether there has ever been a cloud assistant.
  bool exists() const { return std::filesystem::exists(path_); }

 private:
  auto run(Transaction::Kind kind, const auto& work);
  auto in(const auto& work);
  auto read(const auto& work);

  const std::filesystem::path path_;
  const ColumnSeal& seal_;
  FairGuarded<std::optional<Database>> database_;  // opened by the first who needs it
};

}  // namespace brask
