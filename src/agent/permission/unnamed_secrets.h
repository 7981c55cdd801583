// Files that are called like secrets, and leave the machine by the way: nobody has named them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

// One that a line shows by a pattern, as "cat *" does. What searches find there nobody gets to see:
// see hide_secret_matches().
std::optional<std::filesystem::path> secret_shown_unnamed(const ShellLine& line,
                                                          const std::filesystem::path& directory,
                                                          const Surroundings& around);

// What the user has to know before "git push" sends such files to a remote for the first time.
// Empty when it sends none.
std::string said_of_published_secrets(const ShellLine& line, const std::filesystem::path& directory,
                                      const Surroundings& around);

}  // namespace brask
