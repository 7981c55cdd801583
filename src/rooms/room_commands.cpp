/*
 * Registers the commands with which rooms are listed, made, joined, used and left, and agents put
 * into them. A request's fields() ties the JSON names to its members, and the handler reads or
 * changes the journal through all.rooms and answers in JSON. A changed room is given back through
 * changed(), which tells the others, and a new one through entered(), which connects it first if
 * it has a relay. Where a handler also stops the work of agents or ends a connection, the order of
 * its steps matters.
 */
#include "base/json/record_code.h"
#include "rooms/commands.h"
#include "rooms/members/invites.h"
#include "rooms/members/room_keys.h"
#include "rooms/members/room_life.h"
#include "rooms/messages/mounted_agents.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

namespace {

// Without threadId and limit the handler decides: the limit becomes 200, and the thread is passed
// on as not given.
struct GetRoomRequest {
  std::string room_id;
  std::optional<std::string> thread_id;
  std::optional<std::uint64_t> limit;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("threadId", it.thread_id);
    f("limit", it.limit);
  }
};
struct CreateRoomRequest {
  std::string name;
  std::optional<std::string> description;
  std::optional<std::string> project_slug;
  std::vector<std::string> relay_urls;
  std::optional<GitCollabMetadata> git_collab;
  std::string owner_display_name;
  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("description", it.description);
    f("projectSlug", it.project_slug);
    // This member isn't an optional and couldn't hold a null as such, hence null_is_default; the
    // same goes for ownerDisplayName.
    f("relayUrls", it.relay_urls, null_is_default);
    f("gitCollab", it.git_collab);
    f("ownerDisplayName", it.owner_display_name, null_is_default);
  }
};
struct RenameRoomRequest {
  std::string room_id;
  std::string name;
  std::optional<std::string> description;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("name", it.name);
    f("description", it.description);
  }
};
struct RoomIdRequest {
  std::string room_id;
  static void fields(auto& f, auto& it) { f("roomId", it.room_id); }
};
// What is left out gets its value in the handler: a day to live, and the history shared.
struct CreateInviteRequest {
  std::string room_id;
  std::optional<std::uint64_t> ttl_secs;
  std::optional<bool> share_history;
  std::vector<std::string> relay_urls;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("ttlSecs", it.ttl_secs);
    f("shareHistory", it.share_history);
    f("relayUrls", it.relay_urls, null_is_default);
  }
};
struct JoinRoomRequest {
  std::string invite_uri;
  std::string display_name;
  static void fields(auto& f, auto& it) {
    f("inviteUri", it.invite_uri);
    f("displayName", it.display_name);
  }
};
struct RemoveMemberRequest {
  std::string room_id;
  std::string target_device_id;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("targetDeviceId", it.target_device_id);
  }
};
// Without relayUrl RoomLinks takes the room's own, and throws Failure when it has none.
struct ConnectRoomRequest {
  std::string room_id;
  std::optional<std::string> relay_url;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("relayUrl", it.relay_url);
  }
};
struct SendMessageRequest {
  std::string room_id;
  std::optional<std::string> thread_id;
  std::string body_markdown;
  std::vector<MentionTarget> mentions;
  std::optional<std::string> reply_to_event_id;
  std::optional<std::string> sender_display_name;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("threadId", it.thread_id);
    f("bodyMarkdown", it.body_markdown);
    f("mentions", it.mentions);
    f("replyToEventId", it.reply_to_event_id);
    f("senderDisplayName", it.sender_display_name);
  }
};
// roomAgentId narrows the request to one agent; without it only the room is named, as when
// leaving.
struct CancelMentionRequest {
  std::string room_id;
  std::optional<std::string> room_agent_id;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("roomAgentId", it.room_agent_id);
  }
};
// The optionals are settled in the handler, on the narrow side, so that a request that says
// nothing about access doesn't grant much.
struct MountAgentRequest {
  std::string room_id;
  std::string assistant_id;
  std::optional<std::string> workspace_id;
  std::string display_name;
  std::optional<std::string> engine_type;
  std::vector<std::string> role_tags;
  std::optional<RoomAccessTier> access_tier;
  std::optional<RoomAccessTier> offline_access_tier;
  std::optional<bool> allow_project_memory_read;
  std::optional<std::string> role_preset;
  std::optional<std::string> endpoint_slug;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("assistantId", it.assistant_id);
    f("workspaceId", it.workspace_id);
    f("displayName", it.display_name);
    f("engineType", it.engine_type);
    f("roleTags", it.role_tags);
    f("accessTier", it.access_tier);
    f("offlineAccessTier", it.offline_access_tier);
    f("allowProjectMemoryRead", it.allow_project_memory_read);
    f("rolePreset", it.role_preset);
    f("endpointSlug", it.endpoint_slug);
  }
};
struct UnmountAgentRequest {
  std::string room_id;
  std::string room_agent_id;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("roomAgentId", it.room_agent_id);
  }
};
struct UpdateAgentTierRequest {
  std::string room_id;
  std::string room_agent_id;
  // Not an optional, unlike in MountAgentRequest: a change of terms has to name the tier. The
  // braces give it a definite value until it is read.
  RoomAccessTier access_tier{};
  // This and the next are passed on as they are, so that update_agent_tier() can tell what wasn't
  // mentioned from what was set.
  std::optional<RoomAccessTier> offline_access_tier;
  std::optional<bool> allow_project_memory_read;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("roomAgentId", it.room_agent_id);
    f("accessTier", it.access_tier);
    f("offlineAccessTier", it.offline_access_tier);
    f("allowProjectMemoryRead", it.allow_project_memory_read);
  }
};

// The directory of a workspace that can be shown to others.
std::string project_of(const WorkspaceStore& workspaces, const std::string& id) {
  const auto workspace = workspaces.find_workspace_any(id);
  // The id is compared once more, so a workspace that the lookup returns under another id is
  // turned down. One that is unavailable, of another kind, tied to an assistant or with a remote
  // identity fails as well, and all with the same message.
  if (!workspace || workspace->id != id || !workspace->is_available ||
      workspace->workspace_kind != "normal" || workspace->assistant_id ||
      workspace->has_remote_identity()) {
    throw Failure("expected an authorized local workspace");
  }
  return workspace->root_path;
}

// What is said in a room, and who is in it under what terms.
constexpr Taking kTells = tells("room", {"roomId"});

// Tells everybody that the room is like this now.
Json changed(Collaboration& all, const RoomSummaryView& room, bool presence_changed = false) {
  // The others are told first, but the answer is made from the view that the caller passed in: it
  // shows the room as the change left it, not what may have come since.
  all.changed(room.meta.room_id, presence_changed);
  return to_json(room);
}

// The same of one that is new to this device.
Json entered(Collaboration& all, const RoomSummaryView& room) {
  // connect() without a URL throws when the room has no relay, so a room without one is left
  // unconnected and the command still succeeds.
  if (!room.meta.relay_urls.empty()) all.links.connect(room.meta.room_id, {});
  return changed(all, room);
}

void add_life_commands(const RoomCommands& commands) {
  commands.add("collab_list_rooms", RoomCommands::by_owner, {},
               [](Collaboration& all, Call&) { return to_json(list_rooms(all.rooms)); });
  commands.add<GetRoomRequest>(
      "collab_get_room", RoomCommands::by_owner, {}, [](Collaboration& all, const auto& it) {
        constexpr std::uint64_t kUsual = 200;
        Json detail = to_json(all.rooms.read(it.room_id, [&](RoomJournal& room) {
          // A request without a limit gets at most 200; one that names a limit has it passed on
          // unchanged, even if it is larger.
          return room_detail(room, it.thread_id, it.limit.value_or(kUsual));
        }));
        // The state of the connection isn't part of the journal, so it is added from the snapshots
        // after the read.
        detail.set("connection", to_json(all.snapshots.get(it.room_id)));
        return detail;
      });
  commands.add<CreateRoomRequest>(
      "collab_create_room", RoomCommands::by_owner, {}, [](Collaboration& all, const auto& it) {
        // A description that was left out becomes an empty one here, as there is no former one to
        // keep.
        return entered(all, create_room(all.rooms, {.name = it.name,
                                                    .description = it.description.value_or(""),
                                                    .relay_urls = it.relay_urls,
                                                    .owner_display_name = it.owner_display_name,
                                                    .project_slug = it.project_slug,
                                                    .git_collab = it.git_collab}));
      });
  commands.add<RenameRoomRequest>(
      "collab_rename_room", RoomCommands::by_owner, kTells, [](Collaboration& all, const auto& it) {
        // Unlike at creation the description stays optional, so rename_room() can tell one that
        // was left out from one that was emptied.
        return changed(all, rename_room(all.rooms, it.room_id, it.name, it.description));
      });
  commands.add<RoomIdRequest>("collab_delete_room", RoomCommands::anybody, {},
                              [](Collaboration& all, const auto& it) {
                                // Checked before anything is touched, as delete_room() gets the id
                                // just as the request gave it.
                                validate_room_id(it.room_id);
                                all.delete_room(it.room_id);
                                return Json{{"deleted", true}, {"roomId", it.room_id}};
                              });
}

void add_member_commands(const RoomCommands& commands) {
  commands.add<CreateInviteRequest>(
      "collab_create_invite", RoomCommands::by_owner, {}, [](Collaboration& all, const auto& it) {
        // In seconds, so an invitation without ttlSecs lasts 24 hours.
        constexpr std::uint64_t kDay = 86'400;
        const CollabInviteToken token =
            create_invite(all.rooms, it.room_id, it.ttl_secs.value_or(kDay),
                          it.share_history.value_or(true), it.relay_urls);
        // The token is given twice, as a URI to pass on and as JSON to show. Nobody is told of a
        // change, since the answer goes to the one who asked.
        return Json{{"roomId", it.room_id},
                    {"inviteUri", token.encode_uri()},
                    {"token", to_json(token)},
                    {"expiresAt", token.expires_at}};
      });
  commands.add<JoinRoomRequest>(
      "collab_join_room", RoomCommands::by_owner, {}, [](Collaboration& all, const auto& it) {
        // This only prepares and begins to connect. RoomSession asks the inviter to let this
        // device in when the relay has subscribed it, and the keys come after that, so the room
        // may be returned before anybody has agreed.
        return entered(all, prepare_join(all.rooms, it.invite_uri, it.display_name));
      });
  commands.add<RoomIdRequest>("collab_leave_room", RoomCommands::anybody, {},
                              [](Collaboration& all, const auto& it) {
                                validate_room_id(it.room_id);
                                // The steps have an order. Agents stop first, while the room is
                                // still ours. Then leave_room() writes to the journal, and only
                                // after that the link is told to leave, since it sends what waits
                                // there before it ends. Ended earlier, it could miss what leaving
                                // has added.
                                all.mentions.cancel(it.room_id);
                                const RoomSummaryView room = leave_room(all.rooms, it.room_id);
                                all.links.leave(it.room_id);
                                return changed(all, room);
                              });
  commands.add<RemoveMemberRequest>(
      "collab_remove_member", RoomCommands::by_owner, {}, [](Collaboration& all, const auto& it) {
        const RoomSummaryView room = remove_member(all.rooms, it.room_id, it.target_device_id);
        // After the removal, so that nothing is forgotten when remove_member() throws.
        all.mentions.forget(it.room_id, it.target_device_id);
        return changed(all, room);
      });
  commands.add<ConnectRoomRequest>("collab_connect_room", RoomCommands::anybody, {},
                                   [](Collaboration& all, const auto& it) {
                                     // Returns as soon as the attempt has begun; the snapshot
                                     // needn't say connected yet, and later states come from the
                                     // session.
                                     return to_json(all.links.connect(it.room_id, it.relay_url));
                                   });
}

void add_message_commands(const RoomCommands& commands) {
  commands.add<SendMessageRequest>("collab_send_message", RoomCommands::by_owner, kTells,
                                   [](Collaboration& all, const auto& it) {
                                     // Whether the owner is online is asked at this moment and
                                     // handed over with the message.
                                     const RoomNews news = post_message(
                                         all.rooms, it.room_id,
                                         {.thread_id = it.thread_id,
                                          .body_markdown = it.body_markdown,
                                          .mentions = it.mentions,
                                          .reply_to_event_id = it.reply_to_event_id,
                                          .sender_display_name = it.sender_display_name},
                                         all.is_owner_online());
                                     // Told only when the message is in the journal, because the
                                     // connection sends from there.
                                     all.posted(it.room_id, news);
                                     return to_json(news.item);
                                   });
  commands.add<CancelMentionRequest>("collab_cancel_mention", RoomCommands::anybody, urgent(),
                                     [](Collaboration& all, const auto& it) {
                                       const std::size_t cancelled =
                                           all.mentions.cancel(it.room_id, it.room_agent_id);
                                       // With nothing cancelled the room is as it was, so nobody
                                       // is told, and the answer is a count of 0.
                                       if (cancelled > 0) all.changed(it.room_id);
                                       return Json{{"cancelled", cancelled}};
                                     });
}

void add_agent_commands(const RoomCommands& commands, const WorkspaceStore& workspaces) {
  commands.add<MountAgentRequest>(
      "collab_mount_agent", RoomCommands::by_owner, kTells,
      [&](Collaboration& all, const auto& it) {
        const std::string& device = all.rooms.identity.device_id();
        // Made of the first eight characters of the device id and the assistant's id: device
        // "abcdef0123" and assistant "helper" give "abcdef01:helper". The same assistant on the
        // same device gets the same id again, which is why mounting it anew may meet work that is
        // still running.
        const std::string agent = device.substr(0, 8) + ":" + it.assistant_id;
        std::optional<std::string> project;
        // Throws for a workspace that can't be shown, before anything in the room has changed.
        // Without a workspace the agent is mounted with no project.
        if (it.workspace_id) project = project_of(workspaces, *it.workspace_id);
        // What wasn't asked for is set low: read_only while the owner is there, observe while he
        // is away, and no reading of the project's memory.
        const RoomSummaryView room = mount_agent(
            all.rooms, it.room_id,
            {.room_agent_id = agent,
             .principal_id = device,
             .assistant_id = it.assistant_id,
             .display_name = it.display_name,
             .engine_type = it.engine_type.value_or("standard"),
             .role_tags = it.role_tags,
             .access_tier = it.access_tier.value_or(RoomAccessTier::read_only),
             .offline_access_tier = it.offline_access_tier.value_or(RoomAccessTier::observe),
             .allow_project_memory_read = it.allow_project_memory_read.value_or(false),
             .role_preset = it.role_preset,
             .endpoint_slug = it.endpoint_slug},
            project);
        // What the agent is doing was asked under other terms.
        all.mentions.cancel(it.room_id, agent);
        // True because the presence that others see holds the number of mounted agents, which this
        // may have changed.
        return changed(all, room, true);
      });
  commands.add<UnmountAgentRequest>(
      "collab_unmount_agent", RoomCommands::by_owner, kTells,
      [](Collaboration& all, const auto& it) {
        // Cancelled before the agent is taken out, so that its work doesn't go on for a room it is
        // no longer in.
        all.mentions.cancel(it.room_id, it.room_agent_id);
        return changed(all, unmount_agent(all.rooms, it.room_id, it.room_agent_id), true);
      });
  commands.add<UpdateAgentTierRequest>(
      "collab_update_agent_tier", RoomCommands::by_owner, kTells,
      [](Collaboration& all, const auto& it) {
        // The new terms are in force before the work is cancelled, so what starts after the
        // cancelling runs under them. In the other order something could start in between and go
        // on under the old ones. If the update throws, the work isn't touched.
        const RoomSummaryView room = update_agent_tier(
            all.rooms, it.room_id, it.room_agent_id,
            {it.access_tier, it.offline_access_tier, it.allow_project_memory_read});
        all.mentions.cancel(it.room_id, it.room_agent_id);
        return changed(all, room, true);
      });
}

}  // namespace

// Only the agent commands need the workspaces, to turn an id into a directory. They keep the
// reference, so the store has to outlive the commands.
void add_room_commands(const RoomCommands& commands, const WorkspaceStore& workspaces) {
  add_life_commands(commands);
  add_member_commands(commands);
  add_message_commands(commands);
  add_agent_commands(commands, workspaces);
}

}  // namespace brask
