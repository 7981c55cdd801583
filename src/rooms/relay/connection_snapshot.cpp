/*
 * Keeps the last known connection state of the rooms under a lock and tells the application of
 * each update. get answers for an unknown room with an unconnected snapshot and doesn't store it,
 * whereas update does.
 */
#include "rooms/relay/connection_snapshot.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<RoomConnectionSnapshot>;

RoomConnectionSnapshot ConnectionSnapshots::get(const std::string& room_id) const {
  const auto snapshots = snapshots_.lock();
  const auto found = snapshots->find(room_id);
  return found == snapshots->end() ? RoomConnectionSnapshot{.room_id = room_id} : found->second;
}

RoomConnectionSnapshot ConnectionSnapshots::update(
    const std::string& room_id, const std::function<void(RoomConnectionSnapshot&)>& change) {
  const RoomConnectionSnapshot now = [&] {
    const auto snapshots = snapshots_.lock();
    auto& snapshot =
        snapshots->try_emplace(room_id, RoomConnectionSnapshot{.room_id = room_id}).first->second;
    // Runs under the lock, so it has to be short and mustn't call back into this object.
    change(snapshot);
    return snapshot;
  }();
  // Sent from the copy once the lock is released, so that nobody waits for the lock meanwhile.
  events_.emit("collab://connection", to_json(now));
  return now;
}

}  // namespace brask
