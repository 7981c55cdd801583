// Drives that hang, as those of a network do: whoever looks there is kept for as long as they like,
// and can't be cancelled. So somebody else looks first.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"

namespace brask {

// Whether there is a directory. Nothing when the drive hasn't answered by then, or not yet to an
// earlier look: nobody else waits there.
std::optional<bool> is_directory_by(Deadline deadline, const std::string& path);

// Whether a drive answers before people lose patience, counted from when anybody has first looked
// there in vain.
bool drive_answers(const std::string& path);
// Throws Failure for the first path whose drive doesn't.
void require_answers(const std::vector<std::string>& paths);

}  // namespace brask
