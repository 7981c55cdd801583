// What a device knows of a room and its members.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "rooms/protocol/event_payloads.h"
#include "rooms/protocol/key_envelope.h"

namespace brask {

enum class RoomLifecycleStatus { pending_join, active, left };
constexpr auto words(RoomLifecycleStatus) { return std::array{"pending_join", "active", "left"}; }
constexpr RoomLifecycleStatus unknown_word(RoomLifecycleStatus) {
  return RoomLifecycleStatus::left;
}

struct RoomMetaRecord {
  std::string room_id;
  std::string name;
  std::string description;
  std::optional<std::string> project_slug;
  std::uint64_t current_epoch = 1;  // in which this device writes
  std::string routing_key_b64u;
  std::uint64_t routing_generation = 1;
  std::vector<std::string> relay_urls;  // the one that was used last comes first
  std::optional<GitCollabMetadata> git_collab;
  RoomLifecycleStatus status = RoomLifecycleStatus::active;
  std::optional<std::string> inviter_device_id;
  std::optional<std::string> inviter_x25519;
  std::uint64_t last_spool_seq = 0;  // how much of the relay's events we have
  std::optional<std::string> relay_generation;
  bool is_refused = false;  // by the relay, which doesn't let this device in
  std::int64_t created_at = 0;
  std::int64_t updated_at = 0;
  int id = 1;  // of the only row

  static void columns(auto& f, auto& it) {
    f("id", it.id);
    f("room_id", it.room_id);
    f("name", it.name);
    f("description", it.description);
    f("project_slug", it.project_slug);
    f("current_epoch", it.current_epoch);
    f("routing_key_b64u", it.routing_key_b64u);
    f("routing_generation", it.routing_generation);
    f("relay_urls_json", it.relay_urls);
    f("git_collab_json", it.git_collab);
    f("status", it.status);
    f("inviter_device_id", it.inviter_device_id);
    f("inviter_x25519", it.inviter_x25519);
    f("last_spool_seq", it.last_spool_seq);
    f("relay_generation", it.relay_generation);
    f("is_refused", it.is_refused);
    f("created_at", it.created_at);
    f("updated_at", it.updated_at);
  }
};

struct MemberRecord {
  std::string device_id;
  std::string principal_id;
  std::string x25519_pub;    // empty when it isn't known
  std::string display_name;  // the same
  MemberRole role = MemberRole::member;
  bool active = true;
  std::uint64_t joined_epoch = 1;
  std::optional<std::uint64_t> removed_epoch;
  std::vector<MountedAgentInfo> mounted_agents;

  // Whether he was a member in that epoch, and has been one since.
  bool belongs_since(std::uint64_t epoch) const { return active && joined_epoch <= epoch; }
  bool is_staff() const { return active && role != MemberRole::member; }

  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id);
    f("principalId", it.principal_id);
    f("x25519Pub", it.x25519_pub);
    f("displayName", it.display_name);
    f("role", it.role);
    f("active", it.active);
    f("joinedEpoch", it.joined_epoch);
    f("removedEpoch", it.removed_epoch, null_when_absent);
    f("mountedAgents", it.mounted_agents);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it, {{"role", ""}}); }
};

}  // namespace brask
