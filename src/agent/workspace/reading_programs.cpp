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

ReadingProgram reading_program(std::string_view name) {
  constexpr ReadingProgram kPrograms[] = {{"grep", true, "rRd", "R"},
                                          {"egrep", true, "rRd", "R"},
                                          {"fgrep", true, "rRd", "R"},
                                          {"rg", true, "", "L"},
                                          {"sed", true, "", ""}};
  const auto* known = std::ranges::find(kPrograms, name, &ReadingProgram::name);
  return known == std::end(kPrograms) ? ReadingProgram{} : *known;
}

bool has_option(std::span<const CommandWord> words, std::string_view letters,
                std::initializer_list<std::string_view> names) {
  return std::ranges::any_of(words, [&](const CommandWord& word) {
    const std::string_view option = std::string_view(word.text).substr(0, word.text.find('='));
    if (!option.starts_with('-')) return false;
    if (!option.starts_with("--")) return option.find_first_of(letters, 1) != option.npos;
    return option != "--" && std::ranges::any_of(names, [&](std::string_view name) {
             return name.starts_with(option.substr(2));
           });
  });
}

}  // namespace brask
