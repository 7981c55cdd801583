// What files hold that are about to change is kept until the change is on record. When the daemon
// dies in between, OpenReview puts the change on record as soon as somebody opens the review.
#pragma once

#include <functional>
#include <string>

#include "agent/tool.h"
#include "changes/review/change_recorder.h"

namespace brask {

// See FileMutationPort::keep().
FileMutationPort::Kept keep_before(const ChangeRecording& recording, const TurnOfTool& by,
                                   const std::string& path, bool is_removed,
                                   const std::function<std::string()>& read);

}  // namespace brask
