// The one reader of command lines: which commands a shell runs when it is given one.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct ShellWord {
  std::string text;          // without quotes
  std::string written = {};  // as it stands in the line; blank when it doesn't
  // Only the shell knows all of it: the value of a variable, or what another command says.
  bool is_unknown = false;
  // It may stand for several words, or for one that the program takes for an option: names of
  // files that fit a pattern, and the many numbers of "{1..999}".
  bool may_be_more = false;
  // The shell may put any number of others in its place, also none: something in it that isn't
  // quoted is for the shell.
  bool is_open = false;
  std::size_t end = 0;  // where it ends in the line
  // For each "$()" in the text the line that the shell runs there.
  std::vector<std::string> lines = {};
};

struct ShellCommand {
  std::vector<ShellWord> words;
  std::vector<ShellWord> inputs;   // the files behind "<"
  std::vector<ShellWord> outputs;  // and those behind ">", whatever is written there
  bool is_started = false;         // by another one before it
  bool gets_more = false;   // words that stand nowhere in the line, as "xargs" and "find" give some
  bool reads_pipe = false;  // what the command before it says
  bool runs_for_all = true;  // a "cd" holds for the commands behind it
  bool comes_anyway = true;  // also when those before it have failed: it isn't behind "&&"
  // How many shells begin with it and end behind it, as with "(" and ")". A "cd" ends with its
  // shell.
  int shells_begun = 0, shells_ended = 0;
  // The line from which it gets more words, or what it reads. Empty where nobody can tell.
  std::string source = {};
};

struct ShellVariable {
  std::string name;
  ShellWord value;
};

struct ShellLine {
  // Also those in loops, in "$(…)", in scripts for "sh -c" and behind "sudo" or "find … -exec".
  std::vector<ShellCommand> commands;
  // Every shell does just that: there are no more than words, quotes, pipes, what stands between
  // commands, and errors that are thrown away or go where the output goes. Other lines are taken
  // for what they most likely mean.
  bool is_clear = true;
  // The same, but that commands start others, get values in front of them and say nothing, and that
  // there are comments and blank lines.
  bool only_starts = true;
  // A quote never ends, or commands lie too deep in others: the shell may see more than stands
  // here, and so the user is asked.
  bool is_lost = false;
  // Some of it may go on when the shell has ended: what stands before "&".
  bool runs_on = false;
  // What it puts into variables. In a loop one of them gets many values.
  std::vector<ShellVariable> variables = {};
};

// Stands in a line for words that nobody can tell: any program, and what it gets.
inline constexpr std::string_view kAnyWords = "$ANY_WORDS";

ShellLine read_line(std::string_view line);

// The text as it stood in the line, without quotes.
std::string with_lines(const ShellWord& word);
// The word as it may stand in another line. What is for the shell stays so.
std::string as_word(const ShellWord& word);

// The commands of a line, and those in texts that its words hold, since any program may run them.
// Programs that only show and print don't.
std::vector<ShellCommand> commands_meant_by(std::string_view line);

// The last part of a program's path, in small letters, without ".exe" and its version.
std::string program_name(std::string_view word);
std::string program_name(const ShellCommand& command);  // blank where it has none
// The same for a program of the system. One that lies just anywhere may be anything, whatever its
// name, and has none.
std::string system_program(std::string_view word);

// For lists of what programs, subcommands and options are called.
constexpr bool contains(const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::ranges::end(list);
}

}  // namespace brask
