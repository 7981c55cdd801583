#include "rooms/protocol/relay_frames.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<PeerPresence>;
template struct RecordCode<DirectSignalKind>;
template struct RecordCode<RoomRelayFrame>;

}  // namespace brask
