// RoomLinks: keeps rooms connected to their relays, as long as they are to be.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "rooms/relay/room_session.h"

namespace brask {

// Only in the daemon that has this to do. For any number of tasks.
class RoomLinks {
 public:
  explicit RoomLinks(const RoomPeers& peers) : peers_(peers) {}
  ~RoomLinks() { close(); }

  // Begins to connect, in place of what there was. Without a URL the room's own holds. Throws
  // Failure when there is none, or the room was left.
  RoomConnectionSnapshot connect(const std::string& room_id, const std::optional<std::string>& url);
  // Connects a room that isn't yet, though it should be: another daemon may have made it. One that
  // was left should be as long as the others haven't heard of that. Throws RoomError.
  void keep(const std::string& room_id);
  // What waits to be sent is sent first, if that takes no longer than a moment.
  void disconnect(const std::string& room_id);
  // The same, but whatever waits is sent, however long that takes.
  void leave(const std::string& room_id);

  // There is something new in the journal that others should hear of.
  void wake(const std::string& room_id, bool presence_changed = false);

  // Ends them all.
  void close();

 private:
  struct Link {
    RoomWishes wishes;
    Task<> task;  // ends first
  };
  std::shared_ptr<Link> take(const std::string& room_id);
  // One that has ended by itself, as after the user has left the room, connects it no more.
  bool has(const std::string& room_id) const;
  std::shared_ptr<Link> begin(const std::string& room_id, const std::string& url);
  void let_finish(Link& link, const std::string& room_id) const;
  void run(RoomWishes& wishes, const std::string& room_id, const std::string& url) const;

  const RoomPeers& peers_;
  FairMutex changing_;  // so that a room never has two connections
  Guarded<std::map<std::string, std::shared_ptr<Link>>> links_;
};

// Where the relay speaks about rooms, for that device.
std::string room_socket_url(const std::string& relay_url, std::string_view device_id);

}  // namespace brask
