// What files hold that are about to change is kept until the change is on record. When the daemon
// dies in between, OpenReview puts the change on record as soon as somebody opens the review.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

#include "agent/tool.h"
#include "changes/review/change_recorder.h"

namespace brask {

// What a command leaves in a file nobody knows before. It dies with its daemon, so that is what
// somebody finds there next.
inline constexpr const char* kWhatIsThere = "*";

// See FileMutationPort::keep(). `left` is the digest of what the file is about to hold, if anybody
// knows; an empty one says that it is removed.
FileMutationPort::Kept keep_before(const ChangeRecording& recording, const TurnOfTool& by,
                                   const std::string& path, const std::optional<std::string>& left,
                                   const std::function<std::string()>& read);

// The tool has ended: puts on record what has become of a file that was kept so. `steps` has what
// all sessions have done since before that.
void record_kept(OpenReview& review, NewEdits& edits, const std::filesystem::path& kept,
                 const std::vector<TurnSteps>& steps);

// The same of a command that may go on behind its call: whoever opens the review next finds out
// what has become of the file, and for a day at most.
void leave_kept(const std::filesystem::path& kept);

}  // namespace brask
