// What programs do with their words: the one table of those that people look around with, copy,
// write and delete files, and start other programs.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/shell_line.h"
#include "search/files/path_filter.h"

namespace brask {

// What a command is about, as far as its words tell.
struct Touched {
  std::vector<ShellWord> shown;    // files that it shows, and directories in which it searches
  std::vector<ShellWord> copied;   // files and directories of which it makes another
  std::vector<ShellWord> changed;  // files that it writes
  std::vector<ShellWord> removed;  // and those that it deletes, also by moving them
  std::vector<ShellWord> reached;  // addresses of sites
  // Directories in which it may write any file: only an archive or another folder names them.
  std::vector<ShellWord> filled;

  bool searches = false;       // in directories; where it runs, unless
  bool names_place = false;    // its words say where
  bool removes_below = false;  // what it deletes may be directories
  bool follows = false;        // links that it finds there
  bool hidden = true;          // whether it looks at hidden files there,
  bool ignored = true;         // and at those that git ignores
  search::PathScope scope;     // which files it looks into, as ripgrep has it

  bool shows_files = false;  // that is what its words are, also those that stand elsewhere
  bool only_reads = true;    // nothing is written, and no program run
  bool does_more = false;    // that is known, and by its options and words
  bool tells_keys = false;   // it shows the environment
  // The shell may put other words in the place of one that stands for something else than files.
  bool may_shift = false;
  bool runs_texts = false;  // it gets a script that starts programs
  // One that writes files, or removes some: mostly those that it shows otherwise, but for these.
  bool script_writes = false, script_removes = false;
  std::vector<std::string> only_read = {};
  bool runs_file = false;  // one of its words is a program, and the others are for that
};

// Nothing for a program that isn't in the table, and for git, which git_call.h is about.
std::optional<Touched> touched_by(const ShellCommand& command);

// Whether its words have a program write or run something that only reads by itself. True for all
// others.
bool does_more(const ShellCommand& command);

// Whether it is no deed of its own beside the others of its line: it goes to a folder, prints a
// text that stands there, starts another command, or passes on what that says.
bool only_serves_others(const ShellCommand& command);

// The files that a command shows or copies, and the directories in which it searches, also the one
// where it runs. What it does not `search` it shows only if it's a file.
struct ShownWord {
  ShellWord word;
  bool is_searched = false, is_copied = false;
  ShellWord goal = {};  // of what is copied, within the target
};
std::vector<ShownWord> words_shown(const ShellCommand& command, const Touched& touched);

// What a command starts: further commands, and texts that a shell reads as lines.
struct Started {
  std::vector<ShellCommand> commands = {};
  std::vector<std::string> scripts = {};
};
Started started_by(const ShellCommand& command);

// Whether it shows the lines of files that fit a pattern, as grep does.
bool looks_for_texts(const ShellCommand& command);

// Whether it is a shell that reads what to do from its input.
bool reads_commands(const ShellCommand& command);
// Whether a program may run what its words say. Those that only show and print don't.
bool may_run_texts(const ShellCommand& command);

// What a word may name to a program: itself, or what stands behind an option in it, as in "-fFILE"
// and
// "--file=FILE".
std::vector<ShellWord> values_in(const ShellWord& word);

// Whether one of the words is an option with one of the letters, or with one of the long names,
// which stand here without dashes. Most programs take the beginning of a long name for the whole.
bool has_option(std::span<const ShellWord> words, std::string_view letters,
                const std::vector<std::string_view>& names);

}  // namespace brask
