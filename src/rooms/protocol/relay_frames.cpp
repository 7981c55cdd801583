/*
 * Builds the record code for the relay's frames in one place, and tests a peer's presence payload
 * by reading it once as a PresencePayload.
 */
#include "rooms/protocol/relay_frames.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<PresencePayload>;
template struct RecordCode<PeerPresence>;
template struct RecordCode<DirectSignalKind>;
template struct RecordCode<RoomRelayFrame>;

std::optional<Json> readable_presence(std::optional<Json> payload) {
  try {
    // The parsed record is dropped: just a JsonError counts, and an absent payload passes as
    // absent.
    if (payload) from_json<PresencePayload>(*payload);
    return payload;
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

}  // namespace brask
