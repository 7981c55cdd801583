#include "search/workspace/watch_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "base/async/guarded.h"
#include "search/files/ignore_rules.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

namespace {

bool is_one_of(std::string_view name, const auto& names) {
  return std::ranges::find(names, name) != names.end();
}

// The files of git that tell what is tracked, and at which commit a tree is: its own, and those
// that all trees share. The directories on the way to them are listed as well.
constexpr std::array<std::string_view, 3> kOfOneTree = {"", "HEAD", "index"};
constexpr std::array<std::string_view, 7> kOfAllTrees = {
    "", "config", "packed-refs", "info", "info/exclude", "refs", "refs/heads"};

// Wherever they are, they say how git sees other files.
constexpr std::array<std::string_view, 5> kRules = {".git", ".gitignore", ".gitattributes",
                                                    ".gitmodules", ".ignore"};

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

  // Git's directory may lie in the working tree, and the tree in a bare repository.
  bool is_in_git(std::string_view path) const {
    const auto holds = [&](const std::string& git) {
      return path_within(git, path) && (git.size() > root_.size() || !path_within(root_, path));
    };
    return holds(git_dir_) || holds(common_dir_);
  }

 private:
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

// The folders that git ignores and holds nothing of, by the rules as they were when they were read.
class IgnoredFolders {
 public:
  explicit IgnoredFolders(const GitWorkspace& tree)
      : root_(tree.repo_root), exclude_(tree.git_common_dir / "info/exclude") {
    const CancelShield shield;  // who is cancelled here would lose what has changed
    try {
      for (const std::string& file : tracked_ignored_paths(root_)) {
        for (std::size_t end = file.rfind('/'); end != file.npos; end = file.rfind('/', end - 1)) {
          with_tracked_.insert(root_ + "/" + file.substr(0, end));
          if (end == 0) break;
        }
      }
    } catch (const std::exception&) {
      is_known_ = false;
    }
  }

  // For a folder that isn't in another one of them.
  bool has(const std::string& folder) {
    if (!is_known_ || with_tracked_.contains(folder) || !path_within(root_, folder) ||
        folder == root_) {
      return false;
    }
    const IgnoreRules& rules = rules_in(folder.substr(0, folder.rfind('/')));
    return rules.git_ignores(folder, true) == true && rules.ignores(folder, true) != false;
  }

  // Whether a file with rules has come, gone or changed in the folders that are known.
  bool has_other_rules() const {
    return std::ranges::any_of(
        rules_, [&](const auto& entry) { return entry.second.stamps != stamps_in(entry.first); });
  }

  // Compared with what has been read just now.
  bool is_outdated(const IgnoredFolders& now) const {
    return is_known_ != now.is_known_ || with_tracked_ != now.with_tracked_ || has_other_rules();
  }

 private:
  // When each of the files with rules was written; zeros for none.
  using Stamps = std::array<std::pair<std::int64_t, std::int64_t>, 3>;
  Stamps stamps_in(const std::string& folder) const {
    Stamps stamps;
    auto stamp = stamps.begin();
    // Of all trees but the first, ".git" isn't where their rules are.
    const std::string exclude = folder == root_ ? exclude_ : folder + "/.git/info/exclude";
    for (const std::string& file : {folder + "/.gitignore", folder + "/.ignore", exclude}) {
      struct stat status = {};
      ::stat(file.c_str(), &status);
      *stamp++ = {status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    }
    return stamps;
  }
  struct Rules {
    Stamps stamps;
    IgnoreRules rules;
  };

  const IgnoreRules& rules_in(const std::string& folder) {
    if (const auto known = rules_.find(folder); known != rules_.end()) return known->second.rules;
    const IgnoreRules above =
        folder == root_ ? IgnoreRules() : rules_in(folder.substr(0, folder.rfind('/')));
    const Stamps stamps = stamps_in(folder);
    Rules& now = rules_[folder] = {stamps, above.enter(folder, {true, true, true})};
    return now.rules;
  }

  std::string root_;
  std::string exclude_;
  bool is_known_ = true;
  std::set<std::string> with_tracked_;
  std::map<std::string, Rules> rules_;
};

}  // namespace

struct WatchFiles::Impl {
  Impl(const GitWorkspace& workspace, const std::filesystem::path& storage_root, bool with_ignored)
      : workspace(workspace),
        paths(workspace, storage_root),
        ignored(with_ignored ? std::nullopt : std::optional<IgnoredFolders>(workspace)) {}

  bool leaves_out(std::string_view path, bool is_directory) {
    if (paths.leaves_out(path)) return true;
    if (paths.is_in_git(path)) return false;  // no rule is about git's own files
    const auto folders = ignored.lock();
    return is_directory && *folders && (*folders)->has(std::string(path));
  }

  bool has_other_rules() {
    const auto folders = ignored.lock();
    return *folders && (*folders)->has_other_rules();
  }

  // After a change of what git tracks, or of its rules. True when other folders are ignored now.
  bool read_rules() {
    if (!*ignored.lock()) return false;
    IgnoredFolders now(workspace);
    const auto before = ignored.lock();
    if (!(*before)->is_outdated(now)) return false;
    *before = std::move(now);
    return true;
  }

  const GitWorkspace workspace;
  const Paths paths;
  Guarded<std::optional<IgnoredFolders>> ignored;
  WatchTree tree{paths.watched(), [this](std::string_view path, bool is_directory) {
                   return leaves_out(path, is_directory);
                 }};
};

WatchFiles::WatchFiles(const GitWorkspace& workspace, const std::filesystem::path& storage_root,
                       bool with_ignored)
    : impl_(std::make_unique<Impl>(workspace, storage_root, with_ignored)) {}

WatchFiles::~WatchFiles() = default;

FileChanges WatchFiles::take(bool with_rules) {
  FileChanges changes = impl_->tree.take();
  // Of many changes only the folders are told. There may be rules among them.
  const auto is_folder = [](const std::string& path) {
    std::error_code error;
    return std::filesystem::is_directory(path, error);
  };
  if (with_rules ||
      std::ranges::any_of(
          changes.paths,
          [&](const std::string& path) { return impl_->paths.concerns_all(path); }) ||
      (std::ranges::any_of(changes.paths, is_folder) && impl_->has_other_rules())) {
    changes = {.all = true};
  }
  if (changes.all && impl_->read_rules()) {
    impl_->tree.look_again();
    impl_->tree.take();
  }
  return changes;
}

bool WatchFiles::hears_of(const std::filesystem::path& folder) const {
  const auto ignored = impl_->ignored.lock();
  if (!*ignored) return true;
  const std::string root = impl_->workspace.repo_root;
  for (std::string path = folder; path_within(root, path) && path != root;
       path.resize(path.rfind('/'))) {
    if ((*ignored)->has(path)) return false;
  }
  return true;
}

void WatchFiles::wait(std::chrono::steady_clock::time_point until) {
  wait_any(impl_->tree.changed(), at(until));
}

bool WatchFiles::is_complete() const { return impl_->tree.is_complete(); }

}  // namespace brask::search
