// Hooks that git runs before a commit or a push often put aside what isn't committed, and bring it
// back at their end. Meanwhile nobody can tell by the files what has become of it.
#pragma once

#include <filesystem>

namespace brask {

// Whether such a hook is at work in the working tree around this, whoever has called git.
bool is_hook_running(const std::filesystem::path& inside);

// For whoever has to know what the files hold.
inline constexpr const char* kHookIsRunning =
    "A hook of Git is running, and may have put changes aside. Try again when it has ended";

}  // namespace brask
