// What the programs are like that people read files with: which of their words are files, and which
// are options.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "agent/workspace/command_words.h"

namespace brask {

// Whether it tells what files are called, and never what is in them.
bool only_tells_names(std::string_view program);

// Whether one of the words is an option with one of the letters, or with one of the long names,
// which stand here without dashes. Most programs take the beginning of a long name for the whole.
bool has_option(std::span<const CommandWord> words, std::string_view letters,
                const std::vector<std::string_view>& names);

struct ReadingProgram {
  std::string_view name;
  bool takes_pattern = false;         // before the files, or behind an option that ends with "e"
  bool searches_directories = false;  // also when no option says so
  std::string_view recursive;         // the letters of options that search directories
  std::string_view follows;           // and of those that follow links there

  // Of these words, which stand behind its name. The first that is no option may be a pattern.
  bool is_pattern_first(std::span<const CommandWord> words) const;
  bool searches_directories_with(std::span<const CommandWord> words) const;
  bool follows_links_with(std::span<const CommandWord> words) const;
};
// Without anything special for most.
ReadingProgram reading_program(std::string_view name);

}  // namespace brask
