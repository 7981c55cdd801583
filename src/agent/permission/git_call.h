// What git does: which files it shows and changes, and whose programs it would run.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"
#include "base/process/environment.h"
#include "settings/secret_places.h"

namespace brask {

struct GitCall {
  ShellCommand command;             // "git", the subcommand, and what stands behind it
  std::filesystem::path directory;  // where git works, if `is_there`
  bool is_there = true;
  bool is_plain = true;  // no option before the subcommand could change what that does

  std::string_view subcommand() const;
  // Whether the subcommand is none that git has itself, as far as this program knows.
  bool may_be_alias() const;

  // Whether it only looks, and runs no program that isn't its own; see names_programs() for those
  // of the repository.
  bool only_reads() const;

  // False when it is known to show nothing of what is in files.
  bool may_show_text() const;
  // The files of which it shows what is or was in them.
  struct Shown {
    std::vector<std::filesystem::path> files = {};
    bool is_all = true;  // otherwise nobody can tell of the rest
  };
  Shown files_shown(const Surroundings& around) const;

  // The files that it deletes or writes over, as far as its words name them.
  struct Changed {
    std::vector<ShellWord> removed = {}, written = {};
  };
  Changed files_changed() const;
  // Those that go unnamed, or by a folder: untracked ones, and what nobody has committed of others.
  struct Cleared {
    std::vector<std::filesystem::path> removed = {}, written = {};
    bool is_all = true;
  };
  Cleared files_cleared(const Surroundings& around) const;
};
// Has a call to git say what the alias stands for that is its subcommand.
void name_as_aliased(std::vector<ShellWord>& words, const std::string& alias);
// Nothing for other programs.
std::optional<GitCall> read_git_call(ShellCommand command, std::filesystem::path directory);

// Whose git it is.
enum class GitRunner {
  ours,   // which runs as without_foreign_programs() and forbid_foreign_programs() have it
  others  // and any other
};
// Whether git, there, would run a program that the settings of the repository name, or take the
// working tree from among secrets. True also where nobody can tell. `secrets` are of this machine.
bool names_programs(std::string_view subcommand, const std::filesystem::path& directory,
                    const SecretPlaces& secrets, GitRunner runner,
                    const Surroundings& around = surroundings_here());

// The line as it has to run, with an environment as this one leaves it. Other lines stay as
// they are.
std::string without_foreign_programs(std::string line);
void forbid_foreign_programs(Environment& environment);

}  // namespace brask
