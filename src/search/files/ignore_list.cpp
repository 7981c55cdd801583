/*
 * Turns lines of ignore syntax into rules and asks them about paths. add() takes the marks off
 * both ends of a line, keeps them as flags, and makes a Glob of what is left. ignores() goes
 * through the rules from the last to the first and stops at the first that applies, so the order
 * of the add() calls decides between rules that disagree.
 */
#include "search/files/ignore_list.h"

#include <ranges>

namespace brask::search {

namespace {

// White space at the end doesn't count, unless a backslash stands before it.
std::string_view without_end(std::string_view line) {
  std::size_t size = 0;
  for (std::size_t at = 0; at < line.size(); ++at) {
    if (line[at] == '\\' && at + 1 < line.size()) {
      size = ++at + 1;
    } else if (line[at] != ' ' && line[at] != '\t' && line[at] != '\r') {
      size = at + 1;
    }
  }
  return line.substr(0, size);
}

}  // namespace

std::size_t IgnoreList::add(std::string_view line, bool ignore_case) {
  line = without_end(line);
  // Looked at before the `!` is taken off, so "!#a" is a rule about "#a" and no comment.
  if (line.starts_with('#')) return 0;
  const bool ignores = !line.starts_with('!');
  if (!ignores) line.remove_prefix(1);
  const bool only_directories = line.ends_with('/');
  if (only_directories) line.remove_suffix(1);
  // Comes after the slash at the end is gone and before the one at the start is. So "build/" is
  // still a mere name, found at any depth, while "/build" and "a/b" are held against the whole
  // path.
  const bool only_name = line.find('/') == line.npos;
  if (line.starts_with('/')) line.remove_prefix(1);
  // Also reached by "!" and "/", of which nothing is left.
  if (line.empty()) return 0;
  // The Glob is made before the list is touched, so a line that throws BadGlob leaves the earlier
  // rules as they were.
  rules_.push_back(
      {Glob(line, {.ignore_case = ignore_case}), ignores, only_directories, only_name});
  return rules_.back().glob.size();
}

std::optional<bool> IgnoreList::ignores(std::string_view path, bool is_directory) const {
  // Without a slash rfind gives npos, and npos + 1 wraps to 0: the whole path is the name.
  const std::string_view name = path.substr(path.rfind('/') + 1);
  for (const Rule& rule : rules_ | std::views::reverse) {
    // Passed over, not answered, so that an earlier rule can still decide about a file of that
    // name.
    if (rule.only_directories && !is_directory) continue;
    if (rule.glob.matches(rule.only_name ? name : path)) return rule.ignores;
  }
  return std::nullopt;
}

}  // namespace brask::search
