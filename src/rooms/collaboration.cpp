/*
 * Ties the rooms of this device to their connections, their agents and the assistant bridge. What
 * is said here goes through posted, which wakes the links, resets the assistants' hops if a human
 * spoke, tells the application and then dispatches mentions. A dispatched mention comes back to
 * answer, which either wakes a cloud assistant or runs a local turn. Only the daemon that holds
 * the role runs the connections: start hands the role what to begin and what to end.
 */
#include "rooms/collaboration.h"

#include "base/log/attempt.h"
#include "rooms/members/room_life.h"
#include "rooms/mentions/mention_prompt.h"

namespace brask {

// The callbacks capture this and reach members that are built later, such as mentions and links,
// so none of them may be called before the constructor is done.
Collaboration::Collaboration(const std::filesystem::path& root, std::filesystem::path sessions,
                             const ConfigStore& config, const DaemonModelCatalog& models,
                             const BindingRules& rules, EventBus events)
    : events(events),
      rooms(root),
      turns{std::move(sessions), models, events},
      config_(config),
      rules_(rules),
      peers_{.rooms = rooms,
             .events = events,
             .snapshots = snapshots,
             .is_in_charge = [this] { return is_in_charge(); },
             .is_owner_online = [this] { return is_owner_online(); },
             .heard = [this](const TimelineItem& item) { heard(item); },
             .mentioned = [this](const std::string& room_id) { mentions.dispatch(room_id); },
             .removed = [this](const std::string& room_id,
                               const std::string& member) { mentions.forget(room_id, member); }},
      mentions({.rooms = rooms,
                .events = events,
                .is_owner_online = [this] { return is_owner_online(); },
                .keep_owner_online = [this] { owner_is_here(); },
                .answer = [this](const MentionInvocation& it) { return answer(it); },
                .posted = [this](const TimelineItem& item) { posted(item.room_id, {item}); }}),
      bridge({.rooms = rooms,
              .events = events,
              .is_owner_online = [this] { return is_owner_online(); },
              .posted = [this](const std::string& room_id,
                               const RoomNews& news) { posted(room_id, news); }}),
      role_(root / "connection.role") {}

void Collaboration::owner_is_here() {
  constexpr std::chrono::minutes kStays{5};
  // Asked before the deadline moves, or the answer would be yes each time. After a command at
  // 10:00, one at 10:03 just moves the end to 10:08, while one at 10:09 finds the owner gone and
  // dispatches the mentions of all rooms again.
  const bool was_online = is_owner_online();
  *online_until_.lock() = after(kStays);
  if (was_online) return;
  // Some agents have waited for him.
  tasks_.start([this] {
    for (const std::string& room_id : rooms.ids()) mentions.dispatch(room_id);
  });
}

void Collaboration::posted(const std::string& room_id, const RoomNews& news) {
  links.wake(room_id);
  // Comes before the mentions are dispatched, so that a human's message has reset the hop count by
  // the time an assistant mentioned in it is woken.
  peers_.heard(news.item);
  events.emit("collab://message", to_json(news.item));
  if (news.has_mentions) mentions.dispatch(room_id);
}

void Collaboration::changed(const std::string& room_id, bool presence_changed) {
  links.wake(room_id, presence_changed);
  events.emit("collab://room-updated", {{"roomId", room_id}});
}

void Collaboration::speak_for_others(const std::string& room_id) {
  if (!is_in_charge()) return;
  // The room id is copied into the task, which may run after the caller's string is gone.
  tasks_.start([this, room_id] {
    keep_connected(room_id);
    links.wake(room_id);
    mentions.dispatch(room_id);
  });
}

void Collaboration::keep_connected(const std::string& room_id) {
  if (room_id.empty()) return;
  try {
    links.keep(room_id);
  } catch (const RoomError&) {
    // Whoever has asked knows already that there is no such room, or what is wrong with it.
  }
}

void Collaboration::delete_room(const std::string& room_id) {
  // The others hear that he is gone, and his agents with him.
  mentions.cancel(room_id);
  try {
    // Needs the room's store, so it comes before the removal below. Links, mentions and turns also
    // let go of the room before its store goes.
    leave_room(rooms, room_id);
  } catch (const RoomError&) {
    // There is none, or nobody can read it: it goes all the same.
  }
  links.disconnect(room_id);
  mentions.stop(room_id);
  turns.forget(room_id);
  rooms.remove(room_id);
  // Without a bridge database there is nothing to forget. A failure in it is merely noted, so the
  // snapshots are still dropped and the application still hears of the deletion.
  if (bridge.store.exists()) {
    TavelBridge::note([&] { bridge.store.forget_room(room_id); });
  }
  snapshots.forget(room_id);
  events.emit("collab://room-updated", {{"roomId", room_id}, {"deleted", true}});
}

// Assistants that hand a thread to each other may go on once a human has said something.
void Collaboration::heard(const TimelineItem& item) {
  const auto message = item.payload.as<ChatMessagePayload>();
  if (!message || message->sender_role != SenderRole::human || !bridge.store.exists()) return;
  TavelBridge::note([&] {
    // A message without a thread belongs to the main one, so it resets the count there and leaves
    // those of other threads alone.
    bridge.store.reset_hops(item.room_id, item.thread_id.value_or(std::string(kMainThread)),
                            item.event_id);
  });
}

std::string Collaboration::answer(const MentionInvocation& invocation) {
  const MountedAgentInfo& agent = invocation.agent;
  if (agent.is_tavel_webhook()) {
    bridge.dispatch_mention(invocation);
    return "";  // it posts its answer itself
  }
  std::string prompt = mention_prompt(peers_.rooms, invocation.mention);
  if (agent.role_preset == "reviewer") {
    prompt.insert(0,
                  "[Mounted role focus: Independent Code Reviewer — focus on bugs, risks, and "
                  "edge cases]\n");
  } else if (agent.role_preset == "builder") {
    prompt.insert(0, "[Mounted role focus: Builder / Implementation specialist]\n");
  }
  ReadonlyTurn turn{.session_id = invocation.session_id,
                    .room_id = invocation.mention.room_id,
                    .room_agent_id = agent.room_agent_id,
                    .memory = invocation.memory,
                    .project = invocation.project,
                    .allow_project_memory_read = agent.allow_project_memory_read,
                    .prompt = std::move(prompt),
                    .model = collab_agent_model(*config_.document(), agent.assistant_id)};
  // Without a project there are no rules to compare, so one run is enough.
  if (turn.project.empty()) return turns.run(turn);
  // Nobody gets to read what the owner has forbidden while the agent was at it.
  for (;;) {
    // The rules are read before the run and again after it. If they went from A to B meanwhile,
    // the answer made under A is dropped and the turn runs again under B, until a run begins and
    // ends with the same rules.
    turn.rules = rules_.of(agent.assistant_id, turn.project);
    std::string answer = turns.run(turn);
    if (rules_.of(agent.assistant_id, turn.project) == turn.rules) return answer;
  }
}

void Collaboration::resume(const std::string& room_id) {
  // Comes before the look at the status, so that a room still waiting to be joined is connected
  // too, though nothing is replayed or dispatched for it.
  links.keep(room_id);
  const RoomMetaRecord meta = rooms.read(room_id, [](RoomJournal& room) { return room.meta(); });
  if (meta.status != RoomLifecycleStatus::active) return;
  const auto news = replay_deferred(rooms, room_id, is_owner_online());
  tell_news(peers_, room_id, news);
  if (!news.empty()) events.emit("collab://room-updated", {{"roomId", room_id}});
  mentions.dispatch(room_id);
}

void Collaboration::start() {
  const auto begin = [this] {
    bridge.auto_start();
    for (const std::string& room_id : rooms.ids()) {
      // Each room is tried by itself, so that one that fails doesn't keep the rest from being
      // connected.
      attempt<Failure>("brask_collab_room::runtime", "room " + room_id + " stays unconnected",
                       [&] { resume(room_id); });
    }
  };
  const auto end = [this] {
    // The tasks go first because they call links and mentions, and then the bridge, which reaches
    // both through posted.
    tasks_.close();
    bridge.close();
    links.close();
    mentions.close();
  };
  role_.start(begin, end);
  if (!role_.is_mine()) bridge.wait_for_other();
}

}  // namespace brask
