// LineWalk: goes through the commands of a line with the directories in which each may run, and
// tells what their words stand for there.
#pragma once

#include <algorithm>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "agent/permission/git_call.h"
#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

class LineWalk {
 public:
  using path = std::filesystem::path;

  // Both outlive it.
  LineWalk(const ShellLine& line, path start, const Surroundings& around)
      : line_(line), around_(around), now_{.directories = {std::move(start)}} {}

  // `visit` gets each command with each directory, and ends the walk when it gives true. So does a
  // line that is too much to look at.
  void run(const auto& visit) {
    const auto ends_at = [&](const ShellCommand& command) {
      return std::ranges::any_of(now_.directories, [&](const path& place) {
        return visit(command, place) ||
               std::ranges::any_of(named_by_variable(command, place),
                                   [&](const auto& named) { return visit(named, place); });
      });
    };
    for (const ShellCommand& command : line_.commands) {
      if (around_.are_too_many()) return;
      if (command.comes_anyway) now_.come_from_failure();
      outside_.insert(outside_.end(), command.shells_begun, now_);
      if (changes_directory(command)) {
        enter(command);
      } else if (ends_at(command)) {
        return;
      } else {
        now_.may_have_failed = true;
      }
      for (int ended = 0; ended < command.shells_ended; ++ended) {
        now_ = std::move(outside_.back());
        now_.may_have_failed = true;
        outside_.pop_back();
      }
    }
  }

  // Since a change of the directory that only the shell understands.
  bool is_anywhere() const { return now_.is_anywhere; }

  // What a word may stand for. Nothing when only the shell knows, unless somebody takes variables
  // for what they most `likely` hold.
  std::optional<std::vector<path>> files_of(const ShellWord& word, path directory,
                                            bool likely = false) const;

  // A word for each text that the line makes of this one: by what it puts into variables, also in
  // loops, and by the names that other commands tell. Nothing when only the shell knows.
  std::optional<std::vector<ShellWord>> values_of(const ShellWord& word,
                                                  const path& directory) const {
    return values_of(word, directory, 0);
  }
  // What all these stand for, as far as anybody can tell.
  struct Meant {
    std::vector<path> files = {};
    bool is_all = true;
  };
  Meant all_files_of(const ShellWord& word, const path& directory, bool likely = true) const;
  // The same with what the environment has in its variables. "$" stands for what only the shell
  // knows.
  std::vector<std::string> texts_of(const ShellWord& word, const path& directory) const;
  // The lines for which a command stands whose program a variable holds, or another command tells.
  std::vector<std::string> lines_named(const ShellCommand& command, const path& directory) const;
  // The command with the words that "xargs" and "find" give it, or one for each of them where it
  // names them twice. Nothing when only they know.
  std::optional<std::vector<ShellCommand>> with_more(const ShellCommand& command,
                                                     const path& directory) const;

  // The command with the names of files in the place of a pattern, where some of them are called
  // like options: to the program they are some. Nothing where there are none.
  std::optional<std::string> with_options_found(const ShellCommand& command,
                                                const path& directory) const;

  // The command as it is where what nobody knows has no value: "rm a$x" is "rm a". Nothing where
  // all is known, or stands for a whole word or folder, as in "$OUT/a": such variables are mostly
  // set.
  std::optional<std::string> without_unknown(const ShellCommand& command,
                                             const path& directory) const;

  // A call to git as it comes from the shell: git itself knows no "~".
  std::optional<GitCall> git_call(ShellCommand command, const path& directory) const;

 private:
  using Texts = std::vector<std::string>;

  static bool changes_directory(const ShellCommand& command);
  // What it is when a variable holds its program, as in "$SHELL -c 'cat a'".
  std::vector<ShellCommand> named_by_variable(const ShellCommand& command,
                                              const path& directory) const;
  void enter(const ShellCommand& command);
  std::optional<std::vector<ShellWord>> values_of(const ShellWord& word, const path& directory,
                                                  int depth) const;
  std::optional<Texts> held_by(std::string_view variable, const path& directory, int depth) const;
  const std::optional<Texts>& told_by(const std::string& line, const path& directory,
                                      int depth) const;
  std::optional<Texts> ask_for(const std::string& line, const path& directory, int depth) const;

  const Environment& environment() const;
  std::string home() const;

  const ShellLine& line_;
  const Surroundings& around_;
  mutable std::optional<Environment> environment_;
  mutable std::map<std::pair<std::string, path>, std::optional<Texts>> told_;
  // Where a shell may be.
  struct Places {
    std::vector<path> directories;
    std::vector<path> left = {};    // where "cd -" and "popd" may lead
    std::vector<path> failed = {};  // where it is if a command has failed before "&&"
    bool may_have_failed = false;   // one has, since the last that comes anyway
    bool is_anywhere = false;

    void come_from_failure();
  };
  Places now_;
  std::vector<Places> outside_;  // of each shell around that one
  // Folders that aren't there yet, each with the directory from which the line goes there.
  std::map<path, path> coming_;
};

}  // namespace brask
