// What git does: which files it shows and changes.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

struct GitCall {
  ShellCommand command;             // "git", the subcommand, and what stands behind it
  std::filesystem::path directory;  // where git works, if `is_there`
  bool is_there = true;
  bool is_plain = true;  // no option before the subcommand could change what that does

  std::string_view subcommand() const;
  // Whether that is for showing what is in files, as they are or were.
  bool shows_changes() const;
  // Whether the subcommand is none that git has itself, as far as this program knows.
  bool may_be_alias() const;

  // The line that stands for it when its subcommand is an alias of that meaning.
  std::string as_aliased(std::string_view meant) const;

  // Its options without what they take, as far as that matters to files: "-fdxe.env" is "-fdx".
  std::vector<ShellWord> options() const;

  // Whether an option has it write a file or run a program that the line names. True for what may
  // be an alias.
  bool does_more() const;
  // Whether it's there for looking, with whatever options.
  bool looks() const;
  // Whether it only looks, and runs no program that isn't its own; see names_programs() for those
  // of the repository.
  bool only_reads() const;

  // False when it is known to show nothing of what is in files.
  bool may_show_text() const;
  // Of which of these files it may show changes. Others are only counted, or "-- PATH" leaves them
  // out.
  std::vector<std::filesystem::path> shown_among(std::vector<std::filesystem::path> files,
                                                 const Surroundings& around) const;
  // The files of which it shows what is or was in them, but for those that its words name.
  struct Shown {
    std::vector<std::filesystem::path> files = {};
    bool is_all = true;  // otherwise nobody can tell of the rest
  };
  Shown files_shown(const Surroundings& around) const;

  // What to ask git for the new files that it takes into the index, by their names from the top;
  // blank when it takes none. Where there is no repository yet only "git grep" can tell.
  std::vector<std::string> question_of_added(bool is_repository_coming = false) const;
  // The same for all files whose text it puts into the index, a commit or a stash, as that is by
  // then.
  std::vector<std::vector<std::string>> questions_of_taken(const Surroundings& around) const;

  // The files that it deletes or writes over, as far as its words name them. Of directories that it
  // fills only a patch says which files it writes there.
  struct Changed {
    std::vector<ShellWord> removed = {}, written = {}, filled = {};
  };
  Changed files_changed() const;
  // Those that go unnamed, or by a folder: untracked ones, and what nobody has committed of others.
  struct Cleared {
    std::vector<std::filesystem::path> removed = {}, written = {};
    bool is_all = true;
  };
  Cleared files_cleared(const Surroundings& around) const;
};
// The working trees of the submodules that a repository has there, but not those in them.
std::vector<std::filesystem::path> submodules_in(const std::filesystem::path& directory,
                                                 const Surroundings& around);

// Nothing for other programs.
std::optional<GitCall> read_git_call(ShellCommand command, std::filesystem::path directory);

}  // namespace brask
