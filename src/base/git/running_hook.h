// Hooks that git runs before a commit or a push often put aside what isn't staged, and bring it
// back at their end. Meanwhile nobody can tell by the files what has become of it, and where a file
// has changed it may find no place any more.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/process/process_group.h"

namespace brask {

// Such a hook that is at work in the working tree around this, whoever has called git. None that
// can't have put anything aside: files that git knows would have changed.
std::optional<MarkedProcess> running_hook(const std::filesystem::path& inside);
// Whether a file has changed since the hook began.
bool has_changed_beside(const MarkedProcess& hook, const std::filesystem::path& file);

// For whoever has to know what the files hold. `what` may be missing there.
std::string may_have_put_aside(const MarkedProcess& hook, const std::string& what = "changes");

}  // namespace brask
