// Invitations into a room, and how they are answered.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "rooms/protocol/invite.h"
#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {

// All throw RoomError. Only the founder of a room invites. With `share_history` the other reads all
// that was said before. Without relays those of the room are named.
CollabInviteToken create_invite(Rooms& rooms, const std::string& room_id, std::uint64_t ttl_secs,
                                bool share_history, const std::vector<std::string>& relay_urls);

// The room is there from then on, but empty until a member has sent its keys.
RoomSummaryView prepare_join(Rooms& rooms, const std::string& invite_uri,
                             const std::string& display_name);

// The request that waits for an answer. Nothing when there is none.
std::optional<JoinRequest> pending_join(RoomJournal& room);

// Lets somebody in. Who asks again, because the answer was lost, gets the same one. What he and the
// others have to hear waits in the journal.
void admit(Rooms& rooms, const std::string& room_id, const JoinRequest& request);

}  // namespace brask
