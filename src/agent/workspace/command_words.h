// The words of a shell command line, for judging what it runs.
#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct CommandWord {
  std::string text;  // without quotes
  // The shell puts something else in its place: the value of a variable, names of files,
  // what braces stand for. It may become any option then, or several words.
  bool expands = false;
  std::size_t end = 0;  // where it ends in the line
};

struct SimpleCommand {
  std::vector<CommandWord> words;
  std::vector<CommandWord> inputs;  // the files behind "<"
};
using CommandPipeline = std::vector<SimpleCommand>;

// Commands that follow each other by "&&". Errors that are thrown away or go where the output
// goes are left out. Nothing when the line has anything else than words, quotes, pipes and
// "&&", or might mean something else to the shell than to us.
std::optional<std::vector<CommandPipeline>> read_command_line(std::string_view line);

// What a program is known as, in small letters. One that lies just anywhere may be anything,
// whatever its name, and has none.
std::string program_name(std::string_view word);

// For lists of what programs, subcommands and options are called.
constexpr bool contains(const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::ranges::end(list);
}
inline bool contains_word(std::span<const CommandWord> words, std::string_view text) {
  return std::ranges::find(words, text, &CommandWord::text) != words.end();
}

}  // namespace brask
