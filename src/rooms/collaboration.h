// Collaboration: conversations of several people and their agents, each of whom has all of it on
// his own device. What goes between them only they can read.
#pragma once

#include <string>

#include "base/async/background_tasks.h"
#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/files/role.h"
#include "chat/requests/binding_rules.h"
#include "rooms/assistants/tavel_bridge.h"
#include "rooms/mentions/mention_runner.h"
#include "rooms/mentions/readonly_turn.h"
#include "rooms/relay/room_links.h"
#include "settings/config/config_store.h"

namespace brask {

// Of several daemons one is connected, and lets agents and assistants answer: to the rooms all are
// one device. Commands are for that one.
//
// For any number of tasks.
class Collaboration {
 public:
  // `root` keeps all of it, `sessions` those of agents in rooms. Throws RoomError when the device's
  // own identity can't be had: nothing works without it.
  Collaboration(const std::filesystem::path& root, std::filesystem::path sessions,
                const ConfigStore& config, const DaemonModelCatalog& models,
                const BindingRules& rules, EventBus events);

  const EventBus events;
  Rooms rooms;
  ConnectionSnapshots snapshots{events};
  const ReadonlyTurns turns;

  // Agents may do more while their owner is there, which is for five minutes after whatever he
  // does.
  void owner_is_here();
  bool is_owner_online() const { return Clock::now() < *online_until_.lock(); }

  // Tells the room and the application what this device has said.
  void posted(const std::string& room_id, const RoomNews& news);
  // Tells them that something else has changed.
  void changed(const std::string& room_id, bool presence_changed = false);

  // Another daemon has said something there by itself, and has no connections: this one sends it if
  // it has them. Returns at once.
  void speak_for_others(const std::string& room_id);

  // Somebody asks about that room, which another daemon may have made since the start.
  void keep_connected(const std::string& room_id);

  // With all that anybody has said in it.
  void delete_room(const std::string& room_id);

  // Connects all rooms again, and takes up what was left undone, unless another daemon does.
  // Returns at once.
  void start();
  void close() { role_.stop(); }
  bool is_in_charge() const { return role_.is_mine(); }

 private:
  std::string answer(const MentionInvocation& invocation);
  void heard(const TimelineItem& item);
  void resume(const std::string& room_id);

  const ConfigStore& config_;
  const BindingRules& rules_;
  Guarded<Deadline> online_until_{Deadline::min()};
  const RoomPeers peers_;

 public:
  MentionRunner mentions;
  RoomLinks links{peers_};
  TavelBridge bridge;

 private:
  BackgroundTasks tasks_;
  Role role_;  // ends first
};

}  // namespace brask
