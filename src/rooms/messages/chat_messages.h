// What this device says in a room, and what it hears from the others.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "rooms/messages/mention_jobs.h"
#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {

// A new event, and whether an agent of this device has something to do because of it.
struct RoomNews {
  TimelineItem item;
  bool has_mentions = false;
  std::optional<std::string> removed = {};  // a member has to go: nothing is owed to him any more
};

// Both throw RoomError.
RoomNews post_message(Rooms& rooms, const std::string& room_id, ChatMessagePayload message,
                      bool owner_online);
// Says something in the name of an agent that this device has brought into the room.
RoomNews post_agent_message(Rooms& rooms, const std::string& room_id,
                            const std::string& room_agent_id, ChatMessagePayload message,
                            bool owner_online, std::string event_id = RoomJournal::new_event_id());
RoomError not_authorized(const std::string& room_agent_id, const std::string& room_id);

// What became of an event that has come from elsewhere. Neither `news` nor `deferred` is set when
// it was known already.
struct IngestOutcome {
  std::optional<RoomNews> news;
  bool deferred = false;         // it can't be read yet, or its sender isn't known yet
  bool lacks_key = false;        // and that is why: this device should have the key
  bool may_free_others = false;  // events that had to wait may be readable now
};

// Checks the event, stores it and does what it means for the room. Throws RoomError.
IngestOutcome ingest_envelope(Rooms& rooms, const std::string& room_id,
                              const SignedRoomEnvelope& envelope, bool owner_online,
                              std::optional<std::uint64_t> spool_seq = {});

// Takes what had to wait, as far as that can be read by now.
std::vector<RoomNews> replay_deferred(Rooms& rooms, const std::string& room_id, bool owner_online);

}  // namespace brask
