/*
 * Instantiates the JSON code for five of the records and tells which kinds of event this version
 * knows.
 */
#include "rooms/protocol/event_payloads.h"

#include <algorithm>

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<GitCollabMetadata>;
template struct RecordCode<ChatMessagePayload>;
template struct RecordCode<MemberUpdatePayload>;
template struct RecordCode<RoomMetaPayload>;
template struct RecordCode<RoomEventPayload>;

bool RoomEventPayload::is_known_kind() const {
  // The match is exact, case included. A known kind needn't have a record: "item.op" is listed
  // without one.
  constexpr std::array<std::string_view, 9> kKnown{
      "chat.message", "member.update",   "room.meta",        "item.op",          "handoff.ack",
      "artifact.ref", "approval.notice", "handoff.dispatch", "autopilot.control"};
  return std::ranges::find(kKnown, kind) != kKnown.end();
}

}  // namespace brask
