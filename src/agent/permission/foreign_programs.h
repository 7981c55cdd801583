// Whose programs git would run: those that the settings of a repository name, and how to keep git
// from them.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"
#include "base/process/environment.h"

namespace brask {

// Whose git it is.
enum class GitRunner {
  ours,   // which runs as without_foreign_programs() and forbid_foreign_programs() have it
  others  // and any other
};
// Whether git, there, would run a program that the settings of the repository name, or take files
// from elsewhere. True also where nobody can tell. What the user has said yes to is his own.
bool names_programs(std::string_view subcommand, const std::filesystem::path& directory,
                    GitRunner runner, const Surroundings& around = *surroundings_here());

// The lines for which a line stands where git knows an alias, of the user, the repository or the
// line itself, and where a variable or another command tells the program. kAnyWords stands for what
// only the shell or git knows.
std::vector<std::string> meant_by_aliases(const std::string& line,
                                          const std::filesystem::path& directory,
                                          const Surroundings& around);

// Whether a line that only reads does no more than that, whatever the shell and the settings of
// repositories make of it.
bool is_held_to_looking(const ShellLine& line, const std::filesystem::path& directory,
                        GitRunner runner, const Surroundings& around, bool rules_keep_files);

// The line as it has to run, with an environment as this one leaves it. Other lines stay as
// they are.
std::string without_foreign_programs(std::string line);
void forbid_foreign_programs(Environment& environment);

}  // namespace brask
