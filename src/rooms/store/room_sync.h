// What keeps a room in step with its relay and with the other members.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "rooms/protocol/room_clock.h"
#include "rooms/store/room_journal.h"

namespace brask {

// All events that this device has, also those that it can't read yet.
SyncVector sync_vector(RoomJournal& room);

// The same for others, who send what isn't in it. After a backup was restored they may know this
// device's latest numbers from different events. So its own ones count only when they have come
// back from somebody.
SyncVector vector_for_others(RoomJournal& room);
// Whether others know events of this device that haven't come back yet.
bool may_have_others_of_ours(RoomJournal& room, const SyncVector& theirs);
// This device's events have come back up to that number.
void record_own_seq(RoomJournal& room, std::uint64_t seq);

// Events that somebody lacks, oldest first, as many as fit into so many bytes. The next page goes
// on from the cursor.
struct MissingEnvelopes {
  std::vector<SignedRoomEnvelope> envelopes;
  std::optional<std::string> next_cursor;
  bool has_more = false;
};
MissingEnvelopes missing_envelopes(RoomJournal& room, const SyncVector& theirs, std::size_t budget,
                                   const std::optional<std::string>& cursor);

// Events whose key, or whose sender's admission, has yet to come. False when there are too many. Of
// those who aren't members, as far as this device knows, only a part of them may be: whoever holds
// an invitation can send them.
struct DeferredEnvelope {
  std::string event_id;
  SignedRoomEnvelope envelope;
};
bool defer_envelope(RoomJournal& room, const SignedRoomEnvelope& envelope,
                    std::optional<std::uint64_t> spool_seq);
// The waiting events whose key is there by now, in the order in which they happened.
std::vector<DeferredEnvelope> deferred_envelopes(RoomJournal& room);
void drop_deferred_envelope(RoomJournal& room, const std::string& event_id);

// Events of this device that the relay may not have. It has them when that is known for sure.
std::vector<SignedRoomEnvelope> pending_broadcasts(RoomJournal& room);
// The relay has the event. One that was signed anew since still waits.
void drop_pending_broadcast(RoomJournal& room, const std::string& event_id, const std::string& sig);

// How much of the relay's events we have. A relay that has begun anew counts from 1 again.
void record_spool_seq(RoomJournal& room, const std::string& relay_generation, std::uint64_t seq);
void observe_relay_generation(RoomJournal& room, const std::string& relay_generation);

}  // namespace brask
