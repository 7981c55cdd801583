// RoomSession: one connection of a room to its relay, from the greeting to its end.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/watched.h"
#include "base/net/web_socket/web_socket.h"
#include "rooms/messages/chat_messages.h"
#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/relay_frames.h"
#include "rooms/relay/connection_snapshot.h"
#include "rooms/store/rooms.h"

namespace brask {

// What a connection works with, and whom it tells what has come. All of it outlives it.
struct RoomPeers {
  Rooms& rooms;
  EventBus events;
  ConnectionSnapshots& snapshots;
  std::function<bool()> is_in_charge;  // whether this daemon is the one that is connected
  std::function<bool()> is_owner_online;
  // A new event; both may be called for one.
  std::function<void(const TimelineItem&)> heard;
  std::function<void(const std::string& room_id)> mentioned;
  // A member has gone: agents stop what they do for him.
  std::function<void(const std::string& room_id, const std::string& member)> removed;
};

// Tells the application and all others of events. That the room has changed is left to the caller.
void tell_news(const RoomPeers& peers, const std::string& room_id,
               const std::vector<RoomNews>& news);

// What this device tells of itself in the room.
PresencePayload local_presence(Rooms& rooms, const std::string& room_id);

// What others wish of a connection.
struct RoomWishes {
  Watched<bool> to_send;  // something new waits in the journal
  Watched<bool> leaving;  // it may end when all is sent
  std::atomic<bool> presence_changed = false;
};

// Used by one task.
class RoomSession {
 public:
  // `refused` is that the relay doesn't let this device into the room.
  enum class End { left, again_now, again_later, refused };

  // Greets the relay and subscribes. Throws Failure, also for what the relay has refused.
  RoomSession(const RoomPeers& peers, const std::string& room_id, WebSocket socket);

  // Runs until the connection ends. What this device has to say stays in its journal until the
  // relay has it.
  End run(RoomWishes& wishes);

 private:
  static constexpr Duration kFirstRest = std::chrono::seconds(2);
  static constexpr Duration kKeysRest = std::chrono::seconds(5);

  void put(const RoomRelayFrame& frame);
  void put_signal(const DirectSignalKind& signal, const std::optional<std::string>& to);
  void put_rotation(const AuthRotation& rotation);
  void subscribe();
  void flush();
  void confirm();
  void send_again_later();
  void deliver_keys_to(const std::string& device_id);
  void ask_to_join(const JoinRequest& request);
  void wait_no_longer_to_join();
  void ask_for_keys();
  void ask_for_missed_keys();
  void ask_for_events(const std::optional<std::string>& from = {},
                      const std::optional<std::string>& cursor = {});
  void tell_change() const;
  struct Ingested {
    bool is_new = false;
    bool lacks_key = false;  // so it can't be read yet
    bool is_refused = false;
  };
  Ingested ingest(const SignedRoomEnvelope& envelope, std::optional<std::uint64_t> spool_seq);

  std::optional<End> handle(const RoomRelayFrame& frame);
  void on(const room_frame::Subscribed& frame);
  void on(const room_frame::RoomEvent& frame);
  void on(const room_frame::Presence& frame);
  std::optional<End> on(const room_frame::Error& frame);
  std::optional<End> on(const room_frame::DirectSignal& frame);
  void let_in(const JoinRequest& request);
  std::optional<End> take_keys(const KeyEnvelope& envelope, const std::optional<std::string>& from);
  void answer(const room_signal::AskForEvents& request, const std::optional<std::string>& from);
  void take(const room_signal::Events& batch, const std::optional<std::string>& from);

  const RoomPeers& peers_;
  Rooms& rooms_;
  const std::string room_id_;
  WebSocket socket_;
  std::string generation_;  // the relay's
  bool subscribed_ = false;
  bool reclaimed_ = false;  // the way to the room, once at most

  struct SentEvent {
    std::string id, sig;
  };
  std::set<std::string> online_;
  std::set<std::string> sent_;          // what was sent, by signatures and tags
  std::vector<SentEvent> confirming_;   // events that the relay will have with the next sign
  std::vector<SentEvent> unconfirmed_;  // and those that came later
  std::uint64_t own_seq_heard_ = 0;     // the highest of ours in the present batches
  Deadline again_ = kNever;             // when to send what the relay didn't take
  Duration rest_ = kFirstRest;
  Deadline keys_due_ = kNever;  // when to ask once more for keys that haven't come
  Duration keys_rest_ = kKeysRest;
  Deadline join_due_ = kNever;  // by then the inviter should have let us in
  bool shows_refusal_ = false;  // the user reads that he wasn't let in
  std::optional<WebSocket::Received> received_;
};

}  // namespace brask
