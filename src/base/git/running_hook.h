// Hooks that git runs before a commit or a push often put aside what isn't staged, and bring it
// back at their end. Meanwhile nobody can tell by the files what has become of it.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace brask {

struct RunningHook {
  pid_t process = 0;
  // Files that have changed since it began, and are now as the index has them.
  std::set<std::filesystem::path> put_aside;
};

// Such a hook that is at work in the working tree around this, whoever has called git. None that
// has put nothing aside.
std::optional<RunningHook> running_hook(const std::filesystem::path& inside);

// For whoever has to know what the files hold. `what` may be missing there.
std::string may_have_put_aside(const RunningHook& hook, const std::string& what = "changes");

}  // namespace brask
