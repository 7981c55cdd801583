// Files that are called like secrets, and that "git push" would send to a remote.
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

}  // namespace brask
