// How a room is connected, as the application shows it.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/json/record.h"
#include "base/rpc/event_bus.h"
#include "rooms/protocol/relay_frames.h"

namespace brask {

struct RoomConnectionSnapshot {
  std::string room_id;
  bool connected = false;
  std::optional<std::string> relay_url;
  std::vector<PeerPresence> online_peers;
  std::optional<std::string> last_error;

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("connected", it.connected);
    f("relayUrl", it.relay_url, null_when_absent);
    f("onlinePeers", it.online_peers);
    f("lastError", it.last_error, null_when_absent);
  }
};

// For any number of tasks.
class ConnectionSnapshots {
 public:
  explicit ConnectionSnapshots(EventBus events) : events_(std::move(events)) {}

  RoomConnectionSnapshot get(const std::string& room_id) const;
  // Tells the application, also when nothing has changed.
  RoomConnectionSnapshot update(const std::string& room_id,
                                const std::function<void(RoomConnectionSnapshot&)>& change);
  void forget(const std::string& room_id) { snapshots_.lock()->erase(room_id); }

 private:
  const EventBus events_;
  Guarded<std::map<std::string, RoomConnectionSnapshot>> snapshots_;
};

}  // namespace brask
