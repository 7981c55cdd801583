// follow_progress: what the events of a turn say of how far its work is.
#pragma once

#include "base/rpc/event_bus.h"
#include "work/chief/records/delegations.h"

namespace brask {

// Returns whether the event says anything new.
bool follow_progress(DelegationProgress& progress, const HostEvent& event, bool is_external);

}  // namespace brask
