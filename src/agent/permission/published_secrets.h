// Files that are called like secrets, on their way to a remote of git.
#pragma once

#include <filesystem>
#include <string>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

// What the user has to know before "git push" sends such files to a remote for the first time.
// Empty when it sends none.
std::string said_of_published_secrets(const ShellLine& line, const std::filesystem::path& directory,
                                      const Surroundings& around);
// The same of a line that only commits them, for where he is asked anyway: "commits .env, called
// like secrets". The next push publishes them.
std::string said_of_committed_secrets(const ShellLine& line, const std::filesystem::path& directory,
                                      const Surroundings& around);
// The same as the first before somebody pushes a commit of a repository on this machine.
std::string said_of_pushed_secrets(const std::string& commit,
                                   const std::filesystem::path& directory);

}  // namespace brask
