#include "base/git/ignored.h"

#include <string_view>
#include <utility>

#include "base/git/run_git.h"

namespace brask {

std::optional<std::set<std::string, std::less<>>> ignored_among(
    const std::string& tree, const std::set<std::string, std::less<>>& paths) {
  std::set<std::string, std::less<>> ignored;
  if (paths.empty()) return ignored;
  constexpr std::string_view kHere = "./";  // git takes names such as ":(top)" for more than that
  std::string names;
  for (const std::string& path : paths) names.append(kHere).append(path) += '\0';
  const Output output =
      run_git(tree, {"check-ignore", "--no-index", "-z", "--stdin"}, {.input = std::move(names)});
  constexpr int kNone = 1;
  if (!output.status.success() && output.status.code != kNone) return std::nullopt;
  for (const std::string_view path : split_records(output.text)) {
    ignored.emplace(path.substr(kHere.size()));
  }
  return ignored;
}

}  // namespace brask
