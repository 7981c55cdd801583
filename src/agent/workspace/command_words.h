// The words of a shell command line, for judging what it runs.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct CommandWord {
  std::string text;  // without quotes
  // The shell puts something else in its place: the value of a variable, names of files,
  // what braces stand for. It may become any option then, or several words.
  bool expands = false;
};

using SimpleCommand = std::vector<CommandWord>;
using CommandPipeline = std::vector<SimpleCommand>;

// Commands that follow each other by "&&". Redirected input is left out, and so are errors
// that are thrown away or go where the output goes. Nothing when the line has anything else
// than words, quotes, pipes and "&&", or might mean something else to the shell than to us.
std::optional<std::vector<CommandPipeline>> read_command_line(std::string_view line);

}  // namespace brask
