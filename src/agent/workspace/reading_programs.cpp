/*
 * Judges a command by its words alone, from small tables of program names and option letters,
 * without running it or looking at the disk. reading_program() gives the traits of a program, and
 * its methods then check the options at hand with has_option(). The words they get must leave out
 * the program's name.
 */
#include "agent/workspace/reading_programs.h"

#include <algorithm>

namespace brask {

bool only_tells_names(std::string_view program) {
  constexpr std::string_view kTellNames[] = {
      "ls",    "dir",    "pwd",      "stat", "df",           "realpath", "readlink", "which",
      "where", "uname",  "whoami",   "id",   "printenv",     "env",      "true",     "false",
      "echo",  "printf", "basename", "cd",   "set-location", "dirname"};
  return contains(kTellNames, program);
}

bool has_option(std::span<const CommandWord> words, std::string_view letters,
                const std::vector<std::string_view>& names) {
  return std::ranges::any_of(words, [&](const CommandWord& word) {
    // The value behind "=" is cut off first, so "--file=x" is compared as "--file".
    const std::string_view option = std::string_view(word.text).substr(0, word.text.find('='));
    if (!option.starts_with('-')) return false;
    // Short options may share a dash: "-nr" has the letter "r". A lone "-" has no letters and
    // doesn't count.
    if (!option.starts_with("--")) return option.find_first_of(letters, 1) != option.npos;
    // "--rec" stands for "recursive". A bare "--" leaves an empty beginning, which would fit every
    // name, so it is ruled out first.
    return option != "--" && std::ranges::any_of(names, [&](std::string_view name) {
             return name.starts_with(option.substr(2));
           });
  });
}

bool ReadingProgram::is_pattern_first(std::span<const CommandWord> words) const {
  // Behind "--" options are words themselves.
  return takes_pattern && !contains_word(words, "--") &&
         !has_option(words, "ef",
                     {"regexp", "expression", "file", "files", "ignore-file", "exclude-from"});
}

bool ReadingProgram::searches_directories_with(std::span<const CommandWord> words) const {
  return searches_directories ||
         has_option(words, recursive, {"recursive", "dereference-recursive", "directories"});
}

bool ReadingProgram::follows_links_with(std::span<const CommandWord> words) const {
  return has_option(words, follows, {"follow", "dereference-recursive"});
}

ReadingProgram reading_program(std::string_view name) {
  constexpr ReadingProgram kPrograms[] = {
      {"grep", true, false, "rRd", "R"},  {"egrep", true, false, "rRd", "R"},
      {"fgrep", true, false, "rRd", "R"}, {"rg", true, true, "", "L"},
      {"sed", true, false, "", ""},       {"diff", false, true, "", ""}};
  const auto* known = std::ranges::find(kPrograms, name, &ReadingProgram::name);
  return known == std::end(kPrograms) ? ReadingProgram{} : *known;
}

}  // namespace brask
