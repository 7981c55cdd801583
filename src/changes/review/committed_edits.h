// What is committed as a session has left it is as good as accepted, whoever has committed it:
// "Reject" is about what comes after.
#pragma once

#include <cstdint>
#include <filesystem>
#include <limits>
#include <vector>

#include "base/rpc/event_bus.h"
#include "changes/review/review_decisions.h"

namespace brask {

// Accepts the edits that the current commit of their working tree has, and that it hadn't when they
// were made. What has gone on record since that moment was made by a tool which began then. Gives
// these edits. Never throws.
EditsOfSessions accept_committed(OpenReview& review, const EventBus& events,
                                 std::uint64_t since = std::numeric_limits<std::uint64_t>::max());
// The same in all workspaces around these files.
void accept_committed(ReviewStore& reviews, const std::vector<std::filesystem::path>& files,
                      const EventBus& events);

}  // namespace brask
