// Files that are called like secrets, on their way to a remote of git.
#pragma once

#include <filesystem>
#include <string>

#include "agent/permission/permission_patterns.h"

namespace brask {

// What the user has to know before "git push" sends such files to a remote for the first time.
// Empty when it sends none.
std::string said_of_published_secrets(const ExecShellIntent& command, RealPaths& paths);
// The same of a line that only commits them, for where he is asked anyway: "commits .env, which
// may hold keys or passwords". The next push publishes them.
std::string said_of_committed_secrets(const ExecShellIntent& command, RealPaths& paths);
// Whether a line may commit anything.
bool may_commit(const ExecShellIntent& command);
// The same as the first before somebody pushes a commit of a repository on this machine. Files that
// only earlier commits have are told as such.
std::string said_of_pushed_secrets(const std::string& commit,
                                   const std::filesystem::path& directory);

}  // namespace brask
