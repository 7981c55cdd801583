/*
 * Finds the ignore file a user has chosen by reading settings files, and has git itself judge
 * which of a set of paths are ignored. The two functions share no state. The second puts its whole
 * question to a single run of git, and a failure there is logged or dropped and comes back as an
 * empty optional.
 */
#include "base/git/ignored.h"

#include <cstdlib>
#include <string_view>
#include <utility>

#include "base/git/git_setting.h"
#include "base/git/run_git.h"
#include "base/log/log.h"

namespace brask {

namespace fs = std::filesystem;

fs::path users_ignore_file(const fs::path& settings) {
  std::vector<fs::path> all = users_git_settings();
  fs::path file = all.front().parent_path() / "ignore";
  all.push_back(settings);
  for (const fs::path& config : all) {
    const auto chosen = git_setting(config, "core.excludesfile");
    const char* const home = std::getenv("HOME");
    // A later file overrides an earlier one, so `settings` has the last word. With HOME=/h, "~/a"
    // becomes "/h" + "/a"; without HOME it stays as written.
    if (chosen) file = chosen->starts_with("~/") && home ? home + chosen->substr(1) : *chosen;
  }
  return file;
}

std::optional<std::set<std::string, std::less<>>> ignored_among(
    const std::string& tree, const std::set<std::string, std::less<>>& paths,
    const std::string& repository) try {
  std::set<std::string, std::less<>> ignored;
  if (paths.empty()) return ignored;
  constexpr std::string_view kHere = "./";  // git takes names such as ":(top)" for more than that
  std::string names;
  for (const std::string& path : paths) names.append(kHere).append(path) += '\0';
  std::vector<std::string> question = {"check-ignore", "--no-index", "-z", "--stdin"};
  if (!repository.empty()) {
    question.insert(question.begin(), {"--git-dir=" + repository, "--work-tree=" + tree});
  }
  const Output output = run_git(tree, std::move(question), {.input = std::move(names)});
  constexpr int kNone = 1;
  // check-ignore exits with 1 when no path matches: that is an answer, the empty set, and not a
  // failure.
  if (!output.status.success() && output.status.code != kNone) return std::nullopt;
  for (const std::string_view path : split_records(output.text)) {
    ignored.emplace(path.substr(kHere.size()));
  }
  return ignored;
} catch (const std::exception& failure) {
  log_warning("git", failure.what());
  return std::nullopt;
}

}  // namespace brask
