// What files hold that are about to change is kept until the change is on record. When the daemon
// dies in between, OpenReview puts the change on record as soon as somebody opens the review.
#pragma once

#include <functional>
#include <string>

#include "agent/tool.h"
#include "changes/review/change_recorder.h"

namespace brask {

// See FileMutationPort::keep(). `left` is the digest of what the file is about to hold, if anybody
// knows; an empty one says that it is removed.
FileMutationPort::Kept keep_before(const ChangeRecording& recording, const TurnOfTool& by,
                                   const std::string& path, const std::optional<std::string>& left,
                                   const std::function<std::string()>& read);

}  // namespace brask
