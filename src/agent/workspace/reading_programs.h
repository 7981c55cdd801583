// What the programs are like that people read files with: which of their words are files.
#pragma once

#include <initializer_list>
#include <span>
#include <string_view>

#include "agent/workspace/command_words.h"

namespace brask {

// Whether it tells what files are called, and never what is in them.
bool only_tells_names(std::string_view program);

struct ReadingProgram {
  std::string_view name;
  bool takes_pattern = false;  // before the files, or behind an option that ends with "e"
  std::string_view recursive;  // the letters of options that search directories
  std::string_view follows;    // and of those that follow links there
};
// Without anything special for most.
ReadingProgram reading_program(std::string_view name);

// Most programs take the beginning of a long name for the whole.
bool has_option(std::span<const CommandWord> words, std::string_view letters,
                std::initializer_list<std::string_view> names);

}  // namespace brask
