/*
 * Mounts this device's agents in a room, changes their tiers, takes them out again, and looks up
 * their bindings and projects. The three changes run through change_agents, which checks
 * membership, applies the edit, announces the agents and returns a summary. The terms lie in
 * local_agent_grants, while local_bindings holds a revision and the project root. Each of these
 * changes also ends the agent's sessions and mentions, and mounting or a new tier raises the
 * revision.
 */
#include "rooms/messages/mounted_agents.h"

#include "base/files/is_within.h"
#include "base/log/attempt.h"
#include "base/sqlite/columns.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "rooms/members/room_life.h"
#include "rooms/messages/mention_jobs.h"

namespace brask {

namespace {

using enum RoomError::Kind;

constexpr std::string_view kLog = "brask_collab_room::runtime";
constexpr std::string_view kWebhook = "tavel_webhook";

// The form in which the terms are stored. Throws for those that can't be granted.
void settle(MountedAgentInfo& agent, const std::string& device_id) {
  // This relies on the order of the enumerators: a tier declared after read_only is refused,
  // online or offline.
  if (is_blank(agent.assistant_id) || agent.access_tier > RoomAccessTier::read_only ||
      agent.offline_access_tier > RoomAccessTier::read_only) {
    throw RoomError(denied, "invalid Phase 1 grant");
  }
  if (agent.role_preset) {
    // The result goes into its own variable first, so the message below can still quote what was
    // given.
    auto preset = MountedAgentInfo::normalize_role_preset(*agent.role_preset);
    if (!preset) {
      throw RoomError(invalid_state, "invalid role_preset '" + *agent.role_preset +
                                         "': expected builder, reviewer, or general");
    }
    agent.role_preset = std::move(preset);
  }
  if (agent.endpoint_slug) {
    if (!MountedAgentInfo::validate_endpoint_slug(*agent.endpoint_slug)) {
      throw RoomError(invalid_state,
                      "invalid endpoint_slug: must be a short alphanumeric slug (never a URL, "
                      "path, or secret)");
    }
    agent.endpoint_slug = to_lower(trim(*agent.endpoint_slug));
  }
  if (agent.is_tavel_webhook()) {
    agent.engine_type = kWebhook;
    if (!agent.endpoint_slug) agent.endpoint_slug = to_lower(trim(agent.assistant_id));
    // A slug taken from assistant_id hasn't been checked yet. By now the optional is filled in
    // either case, so it can be read.
    if (!MountedAgentInfo::validate_endpoint_slug(*agent.endpoint_slug)) {
      throw RoomError(invalid_state, "tavel_webhook agent requires a valid endpoint_slug");
    }
  }
  agent.principal_id = device_id;
  // Device "a1b2c3d4e5" and assistant "helper" give "a1b2c3d4:helper". The same assistant mounted
  // again without an id therefore meets its earlier grant.
  if (is_blank(agent.room_agent_id)) {
    agent.room_agent_id = device_id.substr(0, 8) + ":" + agent.assistant_id;
  }
}

struct AgentGrant {
  MountedAgentInfo agent;
  std::int64_t updated_at = 0;

  static void columns(auto& f, auto& it) {
    MountedAgentInfo::columns(f, it.agent);
    f("updated_at", it.updated_at);
  }
};

void save_agent(RoomJournal& room, const MountedAgentInfo& agent) {
  put_row(room.database, "local_agent_grants", AgentGrant{agent, unix_seconds()},
          {"room_agent_id"});
}

// Work under other terms than the present ones ends.
void void_work(RoomJournal& room, const std::string& room_agent_id) {
  room.database.run("DELETE FROM agent_sessions WHERE room_agent_id = ?", room_agent_id);
  revoke_mentions(room, room_agent_id);
}

// Lets `change` alter what the agents of this device may do there, and tells the room.
RoomSummaryView change_agents(Rooms& rooms, const std::string& room_id, const auto& change) {
  return rooms.in(room_id, [&](RoomJournal& room) {
    const RoomMetaRecord meta = room.meta();
    // This comes before the change, so a device that is no active member alters nothing. If the
    // change itself throws, nothing is announced.
    MemberRecord me = require_active_member(room, meta);
    change(room);
    announce_agents(room, meta, std::move(me));
    return room_summary(room);
  });
}

}  // namespace

AgentBinding agent_binding(RoomJournal& room, const std::string& room_agent_id) {
  Query row(room.database, "SELECT revision, root FROM local_bindings WHERE room_agent_id = ?",
            room_agent_id);
  // Stored revisions start at 1, so 0 can't be mistaken for a binding. The root may be null even
  // where a row exists.
  return row.next() ? AgentBinding{row.integer(0), row.optional_text(1)} : AgentBinding();
}

std::string validated_project_root(const std::filesystem::path& rooms_root,
                                   const std::string& project) {
  return in_room_terms([&]() -> std::string {
    const auto real = std::filesystem::canonical(project);
    const auto ours = std::filesystem::canonical(rooms_root);
    // The leading slash is tested on the text as given, since a canonical path is absolute anyway.
    // The other tests take the real path, so a symbolic link can't hide where it leads. The file
    // system root has no relative path and is refused. With rooms in /home/u/collab, both /home/u
    // and /home/u/collab/x are refused, while /home/u/work passes.
    if (!project.starts_with('/') || !std::filesystem::is_directory(real) ||
        !real.has_relative_path() || is_within(ours, real) || is_within(real, ours) ||
        !is_utf8(real.native())) {
      throw RoomError(invalid_path, "unsafe project root");
    }
    return real;
  });
}

void follow_project(Rooms& rooms, const ProjectMove& move) {
  for (const std::string& room_id : rooms.ids()) {
    attempt<RoomError>(kLog, "Agents in " + room_id + " don't find their project", [&] {
      rooms.in(room_id,
               [&](RoomJournal& room) { move.follow_in(room.database, "local_bindings", "root"); });
    });
  }
}

std::vector<std::pair<std::string, std::string>> agents_where(
    Rooms& rooms, const std::function<bool(const MountedAgentInfo&)>& holds) {
  std::vector<std::pair<std::string, std::string>> found;
  for (const std::string& room : rooms.ids()) {
    attempt<RoomError>(kLog, "Nobody knows the agents in " + room, [&] {
      // The list is complete before the loop begins, so the predicate runs after rooms.read has
      // returned.
      for (const auto& agent :
           rooms.read(room, [](RoomJournal& journal) { return journal.local_agents(); })) {
        if (holds(agent)) found.emplace_back(room, agent.room_agent_id);
      }
    });
  }
  return found;
}

RoomSummaryView mount_agent(Rooms& rooms, const std::string& room_id, MountedAgentInfo agent,
                            const std::optional<std::string>& project) {
  std::optional<std::string> root;
  if (project) root = validated_project_root(rooms.root, *project);
  return change_agents(rooms, room_id, [&](RoomJournal& room) {
    // This must come first: it may fill in room_agent_id, by which the steps below find their
    // rows.
    settle(agent, room.device_id());
    save_agent(room, agent);
    void_work(room, agent.room_agent_id);
    // The root is replaced even by null. A first mount with /work/a stores revision 1 and that
    // root; mounting again without a project makes it revision 2 and no root.
    room.database.run(
        "INSERT INTO local_bindings (room_agent_id, root, revision) VALUES (?, ?, 1) "
        "ON CONFLICT(room_agent_id) DO UPDATE SET revision = revision + 1, root = excluded.root",
        agent.room_agent_id, root);
  });
}

RoomSummaryView update_agent_tier(Rooms& rooms, const std::string& room_id,
                                  const std::string& room_agent_id, const AgentTiers& tiers) {
  return change_agents(rooms, room_id, [&](RoomJournal& room) {
    auto agent = room.local_agent(room_agent_id);
    if (!agent) throw RoomError(invalid_state, "local grant not found");
    agent->access_tier = tiers.access;
    agent->offline_access_tier = tiers.offline.value_or(agent->offline_access_tier);
    agent->allow_project_memory_read =
        tiers.allow_project_memory_read.value_or(agent->allow_project_memory_read);
    // The new tiers pass the same checks as at mounting, before anything is written.
    settle(*agent, room.device_id());
    save_agent(room, *agent);
    void_work(room, room_agent_id);
    // Unlike mounting, this leaves the root alone: revision 2 with /work/a becomes revision 3 with
    // /work/a. Without a row, it starts at 1 with no root.
    room.database.run(
        "INSERT INTO local_bindings (room_agent_id, revision) VALUES (?, 1) "
        "ON CONFLICT(room_agent_id) DO UPDATE SET revision = revision + 1",
        room_agent_id);
  });
}

RoomSummaryView unmount_agent(Rooms& rooms, const std::string& room_id,
                              const std::string& room_agent_id) {
  return change_agents(rooms, room_id, [&](RoomJournal& room) {
    // No deleted row means an unknown agent, and the throw comes before its binding or work is
    // touched.
    if (room.database.run("DELETE FROM local_agent_grants WHERE room_agent_id = ?",
                          room_agent_id) == 0) {
      throw RoomError(invalid_state, "mounted agent '" + room_agent_id + "' not found");
    }
    // From here on agent_binding reports revision 0, and a later mount starts again at 1.
    room.database.run("DELETE FROM local_bindings WHERE room_agent_id = ?", room_agent_id);
    void_work(room, room_agent_id);
  });
}

}  // namespace brask
