#include "search/workspace/watch_files.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"

namespace brask::search {

namespace {

bool is_one_of(std::string_view name, const auto& names) {
  return std::ranges::find(names, name) != names.end();
}

// Both with the directories on the way.
constexpr std::array<std::string_view, 3> kOfOneTree = {"", "HEAD", "index"};
constexpr std::array<std::string_view, 7> kOfAllTrees = {
    "", "config", "packed-refs", "info", "info/exclude", "refs", "refs/heads"};

// Wherever they are, they say how git sees other files.
constexpr std::array<std::string_view, 4> kRules = {".git", ".gitignore", ".gitattributes",
                                                    ".gitmodules"};

class Paths {
 public:
  Paths(const GitWorkspace& workspace, const std::filesystem::path& storage_root)
      : root_(workspace.repo_root),
        git_dir_(workspace.git_dir),
        common_dir_(workspace.git_common_dir),
        storage_root_(normalize_path(storage_root, workspace.repo_root)) {
    // Whoever keeps his index around the files themselves still wants to hear of them.
    if (path_within(storage_root_, root_)) storage_root_.clear();
  }

  std::vector<std::string> watched() const { return {root_, git_dir_, common_dir_}; }

  bool leaves_out(std::string_view path) const {
    if (is_in_git(path)) return !is_git_file(path);
    const std::string_view below = path_within(root_, path).value_or("");
    if (is_workspace_internal_path(below)) return true;
    if (!storage_root_.empty() && path_within(storage_root_, path)) return true;
    // A repository in this one hides its files from git, as soon as it has a HEAD.
    const std::size_t inner = below.find(".git/");
    return inner != below.npos && (inner == 0 || below[inner - 1] == '/') &&
           below.substr(inner) != ".git/HEAD";
  }

  // Whether a change there says something about other files.
  bool concerns_all(std::string_view path) const {
    return is_in_git(path) || path.ends_with("/.git/HEAD") ||
           is_one_of(path.substr(path.rfind('/') + 1), kRules);
  }

 private:
  // Git's directory may lie in the working tree, and the tree in a bare repository.
  bool is_in_git(std::string_view path) const {
    const auto holds = [&](const std::string& git) {
      return path_within(git, path) && (git.size() > root_.size() || !path_within(root_, path));
    };
    return holds(git_dir_) || holds(common_dir_);
  }

  bool is_git_file(std::string_view path) const {
    const auto own = path_within(git_dir_, path);
    if (own && is_one_of(*own, kOfOneTree)) return true;
    const auto shared = path_within(common_dir_, path);
    return shared && (is_one_of(*shared, kOfAllTrees) ||
                      (shared->starts_with("refs/heads/") && !shared->ends_with(".lock")));
  }

  const std::string root_;
  const std::string git_dir_;
  const std::string common_dir_;
  std::string storage_root_;
};

}  // namespace

struct WatchFiles::Impl {
  Impl(const GitWorkspace& workspace, const std::filesystem::path& storage_root)
      : paths(workspace, storage_root) {}

  const Paths paths;
  WatchTree tree{paths.watched(), [this](std::string_view path) { return paths.leaves_out(path); }};
};

WatchFiles::WatchFiles(const GitWorkspace& workspace, const std::filesystem::path& storage_root)
    : impl_(std::make_unique<Impl>(workspace, storage_root)) {}

WatchFiles::~WatchFiles() = default;

FileChanges WatchFiles::take() {
  FileChanges changes = impl_->tree.take();
  if (std::ranges::any_of(changes.paths, [&](const std::string& path) {
        return impl_->paths.concerns_all(path);
      })) {
    changes = {.all = true};
  }
  return changes;
}

void WatchFiles::wait(std::chrono::steady_clock::time_point until) {
  wait_any(impl_->tree.changed(), at(until));
}

bool WatchFiles::is_complete() const { return impl_->tree.is_complete(); }

}  // namespace brask::search
