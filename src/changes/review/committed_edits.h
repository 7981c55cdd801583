// What the user commits himself as a session has left it is as good as accepted: "Reject" is about
// what comes after.
#pragma once

#include <filesystem>
#include <vector>

#include "base/rpc/event_bus.h"
#include "changes/review/review_store.h"

namespace brask {

// The user has staged, committed or pulled these files, which git knows, of one working tree.
// Accepts the edits of those that are as committed now, if nothing but a hook of his commit has
// changed them since. Never throws.
void accept_committed(ReviewStore& reviews, const std::vector<std::filesystem::path>& files,
                      const EventBus& events);

}  // namespace brask
