// How a room begins, changes and ends on this device.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {

// All throw RoomError. What others have to hear of waits in the journal until the relay has it.
std::vector<RoomSummaryView> list_rooms(Rooms& rooms);  // the latest change first

struct CreateRoomInput {
  std::string name;
  std::string description;
  std::vector<std::string> relay_urls;
  std::string owner_display_name;
  std::optional<std::string> project_slug;
  std::optional<GitCollabMetadata> git_collab;
};
RoomSummaryView create_room(Rooms& rooms, const CreateRoomInput& input);

RoomSummaryView rename_room(Rooms& rooms, const std::string& room_id, const std::string& name,
                            const std::optional<std::string>& description);
// What this device has of the room stays.
RoomSummaryView leave_room(Rooms& rooms, const std::string& room_id);

// That URL is tried first from then on. Gives it without the white space around it.
std::string persist_relay_url(Rooms& rooms, const std::string& room_id, const std::string& url);

// These work within somebody's change.

// Whether this device may act in the room. Throws RoomError.
MemberRecord require_active_member(RoomJournal& room, const RoomMetaRecord& meta);
// Whether the others will hear what is said here: at once, or when their relay is back. Throws
// RoomError.
MemberRecord require_hearing(RoomJournal& room, const RoomMetaRecord& meta);

// That name for a member, with a number behind it when another one bears it already.
std::string free_name(RoomJournal& room, const std::string& device_id, std::string_view wanted);

// Tells the members in that epoch what has become of one of them, who may have changed the epoch.
SignedRoomEnvelope tell_of_member(RoomJournal& room, MemberUpdateAction action,
                                  const MemberRecord& member, std::uint64_t epoch,
                                  std::optional<std::uint64_t> new_epoch = {});
// Tells the members what the room is about.
void announce_meta(RoomJournal& room, const RoomMetaRecord& meta);
// Tells the members which agents of this device are there now.
void announce_agents(RoomJournal& room, const RoomMetaRecord& meta, MemberRecord me);

}  // namespace brask
