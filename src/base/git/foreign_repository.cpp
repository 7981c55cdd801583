#include "base/git/foreign_repository.h"

#include <chrono>
#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_setting.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The top of the working tree that a repository itself has for that `own`, all without links.
// Nothing where it has none, or the user has moved that.
std::optional<fs::path> tree_of(const fs::path& own) {
  const auto linked = linked_top(own), noted = linked ? linked : first_tree(own);
  std::error_code error;
  const fs::path top = noted ? fs::canonical(*noted, error) : fs::path();
  const auto there = top.empty() ? std::nullopt : git_directories(top);
  const bool is_it = there && there->top == top && fs::equivalent(there->own, own, error);
  return is_it ? std::optional(top) : std::nullopt;
}

// Whether a folder is there for nothing but the repository in it. In a linked tree only a file
// leads to that.
bool holds_one_thing(const fs::path& folder) {
  std::error_code error;
  const fs::directory_iterator all(folder, error);
  return !error && std::distance(begin(all), end(all)) == 1 &&
         fs::is_directory(folder / ".git", error);
}

// Whether git has made a linked tree at this place, or the user has moved it since. Anybody may
// have written its file ".git", but not at the very moment at which git has written the other one.
bool was_linked(const GitDirectories& git) {
  const auto noted = linked_top(git.own);
  std::error_code error;
  if (!noted || fs::exists(*noted / ".git", error)) return true;  // they tell themselves
  const auto apart =
      fs::last_write_time(git.top / ".git", error) - fs::last_write_time(git.own / "gitdir", error);
  return std::chrono::abs(apart) < std::chrono::seconds(2);
}

// Whether the settings of a repository name a tree outside of the folder in which it lies: git
// would take all that is there for files of the project, and replace them.
bool names_tree_outside(const fs::path& own, const fs::path& top) {
  constexpr std::string_view kName = "worktree";
  for (const char* file : {"config", "config.worktree"}) {
    const std::string text = readable_file(own / file, 1 << 20).value_or("");
    const std::string lower = to_lower(text);
    for (std::size_t at = 0; (at = lower.find(kName, at)) != lower.npos;) {
      at += kName.size();
      std::string_view rest = std::string_view(text).substr(at);
      rest = trim_start(rest.substr(0, rest.find('\n')));
      if (!rest.starts_with('=')) continue;
      if (trim(rest).ends_with('\\')) return true;  // it goes on in the next line
      std::error_code error;
      const fs::path tree = fs::weakly_canonical(own / without_git_quotes(rest.substr(1)), error);
      if (!is_within(tree, fs::weakly_canonical(top, error))) return true;
    }
  }
  return false;
}

}  // namespace

bool is_foreign(const GitDirectories& git) {
  std::error_code error;
  const fs::path own = fs::weakly_canonical(git.own, error);
  const fs::path common = fs::weakly_canonical(settings_directory(git.own), error);
  const fs::path shared = shared_by_all(common);
  // Git has a linked tree inside of the repository that it belongs to. Else that would get its
  // references and objects.
  const bool is_inside = is_within(own, shared) || is_within(shared, own);
  const auto tree = own == git.top / ".git" ? git.top : tree_of(own);
  const bool is_others = tree && *tree != git.top && !holds_one_thing(*tree);
  // Each commit would replace what the user has staged there.
  const fs::path index = fs::weakly_canonical(own / "index", error).parent_path();
  const bool has_others_index = index != own && fs::exists(index / "HEAD", error);
  // Or move his branch, unless his settings hold as well.
  const fs::path branches = fs::weakly_canonical(common / "refs/heads", error);
  const fs::path settings = fs::weakly_canonical(common / "config", error).parent_path();
  const bool has_others_branches = !is_within(branches, common) && !is_within(branches, settings) &&
                                   !is_within(branches, shared);
  // One without a tree, such as that of his dotfiles, is there for whoever names it by hand.
  const bool is_bare = !is_within(own, git.top) && !linked_top(own) &&
                       git_setting(common / "config", "core", "bare") == "true";
  if (own == git.top / ".git" && names_tree_outside(own, git.top)) return true;
  return !is_inside || !was_linked(git) || is_bare || is_others || has_others_index ||
         has_others_branches;
}

bool has_room_for(const fs::path& directory, const std::string& reference) {
  std::error_code error;
  const auto git = git_directories(fs::canonical(directory, error));
  if (error || !git) return false;
  const fs::path common = settings_directory(git->own), shared = fs::canonical(git->shared, error);
  return is_within(fs::weakly_canonical(common / reference, error), shared) &&
         is_within(fs::weakly_canonical(common / "logs" / reference, error), shared);
}

}  // namespace brask
