// What the members of a room tell each other. Only they can read it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/json/record.h"
#include "rooms/protocol/mounted_agent.h"

namespace brask {

enum class MemberUpdateAction { joined, updated, removed, rekeyed };
// The words follow the order of the enumerators, so a new action needs its word at the same
// position.
constexpr auto words(MemberUpdateAction) {
  return std::array{"joined", "updated", "removed", "rekeyed"};
}
enum class MemberRole { owner, admin, member };
constexpr auto words(MemberRole) { return std::array{"owner", "admin", "member"}; }
enum class SenderRole { human, agent, system };
constexpr auto words(SenderRole) { return std::array{"human", "agent", "system"}; }

struct GitBranchRef {
  std::string principal_id;
  std::string branch;
  std::optional<std::string> last_commit_sha;

  // These names are the JSON form that other devices read, so renaming one changes what is
  // exchanged, while renaming a C++ member doesn't.
  static void fields(auto& f, auto& it) {
    f("principalId", it.principal_id, required);
    f("branch", it.branch, required);
    f("lastCommitSha", it.last_commit_sha, null_when_absent);
  }
  bool operator==(const GitBranchRef&) const = default;
};

// The repository on which the members work together.
struct GitCollabMetadata {
  std::optional<std::string> remote_name;
  std::optional<std::string> remote_url_hint;
  std::string branch_prefix;
  std::optional<std::string> default_branch;
  std::vector<GitBranchRef> branches;

  static void fields(auto& f, auto& it) {
    f("remoteName", it.remote_name, null_when_absent);
    f("remoteUrlHint", it.remote_url_hint, null_when_absent);
    f("branchPrefix", it.branch_prefix);
    f("defaultBranch", it.default_branch, null_when_absent);
    f("branches", it.branches);
  }
  bool operator==(const GitCollabMetadata&) const = default;
};

// Only room_agent_id is required, so code that reads a mention must cope without a principal or a
// display name.
struct MentionTarget {
  std::string room_agent_id;
  std::optional<std::string> principal_id;
  std::optional<std::string> display_name;

  static void fields(auto& f, auto& it) {
    f("roomAgentId", it.room_agent_id, required);
    f("principalId", it.principal_id, null_when_absent);
    f("displayName", it.display_name, null_when_absent);
  }
  bool operator==(const MentionTarget&) const = default;
};

struct ChatMessagePayload {
  // RoomEventPayload::of writes this word and as() compares it, so it ties the record to its
  // events. It must also be in the list of is_known_kind, or is_understood turns the message down.
  static constexpr std::string_view kind = "chat.message";

  std::optional<std::string> thread_id;
  std::string body_markdown;
  std::vector<MentionTarget> mentions;
  std::optional<std::string> reply_to_event_id;
  // The empty braces give human, the first enumerator. The field isn't marked required, unlike
  // body_markdown.
  SenderRole sender_role{};
  std::optional<std::string> sender_agent_id;
  std::optional<std::string> sender_display_name;

  static void fields(auto& f, auto& it) {
    f("threadId", it.thread_id, null_when_absent);
    f("bodyMarkdown", it.body_markdown, required);
    f("mentions", it.mentions);
    f("replyToEventId", it.reply_to_event_id, null_when_absent);
    f("senderRole", it.sender_role);
    f("senderAgentId", it.sender_agent_id, null_when_absent);
    f("senderDisplayName", it.sender_display_name, null_when_absent);
  }
};

// One record serves all four actions. Only the action and the device are required, so a reader
// must check that the optional values it needs for an action are there.
struct MemberUpdatePayload {
  static constexpr std::string_view kind = "member.update";

  MemberUpdateAction action{};
  std::string device_id;
  std::optional<std::string> principal_id;
  std::optional<std::string> x25519_pub;
  std::optional<std::string> display_name;
  // The default is spelled out because empty braces would give owner, the first enumerator.
  MemberRole role = MemberRole::member;
  std::optional<std::uint64_t> new_epoch;
  std::vector<MountedAgentInfo> mounted_agents;

  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("deviceId", it.device_id, required);
    f("principalId", it.principal_id, null_when_absent);
    f("x25519Pub", it.x25519_pub, null_when_absent);
    f("displayName", it.display_name, null_when_absent);
    f("role", it.role);
    f("newEpoch", it.new_epoch, null_when_absent);
    f("mountedAgents", it.mounted_agents);
  }
};

// Only the name is required; the description starts empty, and the project and the repository may
// be absent.
struct RoomMetaPayload {
  static constexpr std::string_view kind = "room.meta";

  std::string name;
  std::string description;
  std::optional<std::string> project_slug;
  std::optional<GitCollabMetadata> git_collab;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("description", it.description);
    f("projectSlug", it.project_slug, null_when_absent);
    f("gitCollab", it.git_collab, null_when_absent);
  }
};

// Any of these payloads, and what newer versions may add.
struct RoomEventPayload {
  // is_understood asks for exactly this number: a "chat.message" with version 2 counts as not
  // understood, although its kind is known.
  static constexpr std::uint32_t kVersion = 1;

  std::uint32_t schema_version = kVersion;
  std::string kind;
  // This stays plain JSON, so a payload of an unknown kind can still be held, compared and written
  // out.
  Json data;

  template <class Payload>
  static RoomEventPayload of(const Payload& payload) {
    // schema_version isn't named here and so keeps its default, kVersion.
    return {.kind = std::string(Payload::kind), .data = to_json(payload)};
  }
  // The payload as a record; nothing when it is of another kind, or can't be read as that.
  template <class Payload>
  std::optional<Payload> as() const {
    // The kind is compared before the data is read, so a "room.meta" asked for as
    // ChatMessagePayload gives nothing without any parsing. The schema version plays no part here;
    // is_understood is what tests it.
    if (kind != Payload::kind) return std::nullopt;
    try {
      return from_json<Payload>(data);
    } catch (const JsonError&) {
      return std::nullopt;
    }
  }

  bool is_known_kind() const;
  // Whether this version knows all that it means.
  bool is_understood() const { return schema_version == kVersion && is_known_kind(); }

  std::optional<std::string> thread_id() const {
    // This looks straight into the data, whatever the kind, and needs no full record. A chat
    // message that as() can't read may therefore still tell its thread. The text is copied, so the
    // result doesn't depend on the payload's lifetime.
    const auto thread = data["threadId"].text();
    return thread ? std::optional(std::string(*thread)) : std::nullopt;
  }

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version);
    // Only the kind is required at this level. What the data must contain is settled later, when
    // as() reads it as a certain record.
    f("kind", it.kind, required);
    f("data", it.data);
  }
  bool operator==(const RoomEventPayload&) const = default;
};

}  // namespace brask
