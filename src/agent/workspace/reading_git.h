// What git does in lines that only read: which files it shows, and whose programs it would run. See
// reading_command.h.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/workspace/command_words.h"
#include "base/process/environment.h"
#include "settings/secret_places.h"

namespace brask {

// Such as "log". Nothing when the command is another program.
std::optional<std::string_view> git_subcommand(const SimpleCommand& command);

// Whether it shows what is in files, as they are or were.
bool shows_changes(std::string_view subcommand);
// Whether it names changed files at most, and shows nothing of what is in them.
bool only_tells_of_changes(const SimpleCommand& command);

// Any command of git, with all that it may do.
struct GitCall {
  SimpleCommand command;            // without the options before the subcommand
  std::filesystem::path directory;  // where git works, if `is_there`
  bool is_there = true;

  // False when it is known to show nothing of what is in files.
  bool may_show_text() const;
  // The files of which it shows what is or was in them.
  struct Shown {
    std::vector<std::filesystem::path> files = {};
    bool is_all = true;  // otherwise nobody can tell of the rest
  };
  Shown files_shown() const;
};
// Nothing for other programs.
std::optional<GitCall> read_git_call(SimpleCommand command, std::filesystem::path directory);

// Whether it could show a secret in that directory, or run a program that only the user can allow.
bool git_does_more_than_read(std::string_view subcommand, const std::filesystem::path& directory,
                             const SecretPlaces& secrets);
// The same for another machine: a script that succeeds there when it only reads. Empty when there
// is nothing to find out.
std::string_view script_before_git(std::string_view subcommand);

// Whether it shows changes without what is in files, or only in files that stand behind "--" and
// are no secrets.
bool shows_nothing_kept(const SimpleCommand& command, const std::filesystem::path& directory,
                        const SecretPlaces& secrets);

// The line as it has to run, with an environment as this one leaves it. Other lines stay as
// they are.
std::string without_foreign_programs(std::string line);
void forbid_foreign_programs(Environment& environment);

}  // namespace brask
