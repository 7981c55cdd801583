/*
 * Finds the working tree around a path by asking git, and decides where its index may lie.
 * discover asks for the top folder first, since the later questions are put there, and gives
 * whatever std::exception comes up one common beginning. storage_root looks for links on the path
 * while they are still in it, then resolves them; only a place below the top folder is checked
 * further, for other repositories on the way and for links inside.
 */
#include "search/workspace/git_workspace.h"

#include <algorithm>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "base/files/entries_in.h"
#include "base/git/linked_tree.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/workspace/git_look.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

// The one line that git answers; the path in it may end with white space.
std::string ask(const fs::path& directory, std::vector<std::string> what) {
  what.insert(what.begin(), "rev-parse");
  Output output = git_look(directory, std::move(what));
  if (!output.status.success() || !output.text.ends_with('\n')) {
    throw Failure(to_utf8(trim(output.errors.substr(0, output.errors.find('\n')))));
  }
  output.text.pop_back();
  return std::move(output.text);
}

// Only the beginning counts, so base-snapshot.old passes too, while thesis.txt doesn't.
bool is_of_index(const fs::path& file) {
  constexpr std::string_view kOurs[] = {".gitignore", "base-snapshot", "workspace-overlay",
                                        "daemon-state"};
  const std::string name = file.filename();
  return std::ranges::any_of(kOurs, [&](std::string_view it) { return name.starts_with(it); });
}

// A link that a clone brings would have us write anywhere; one that the user has made may.
void refuse_tracked_links(const fs::path& root, const fs::path& storage) {
  const std::string plain = resolve_repo_path(root, storage);
  std::vector<std::string> links;
  fs::path place;
  // Each beginning of the path is tried: a/b/c gives a, a/b and a/b/c. A place outside the root
  // gives no names, and so no links to refuse.
  for (const fs::path& name : fs::path(path_within(root.native(), plain).value_or(""))) {
    place /= name;
    std::error_code error;
    if (fs::is_symlink(root / place, error)) links.push_back(place);
  }
  if (links.empty()) return;
  const Output tracked = git_look(root, {"ls-files", "-z"}, links);
  // No output means that git tracks none of these links. When git fails, nothing is known, and the
  // place is refused as if they were tracked.
  if (tracked.status.success() && tracked.text.empty()) {
    // What was unpacked may have links of its own as well.
    if (std::ranges::all_of(entries_in(plain), is_of_index)) return;
    throw Failure("protocol error: the link " + (root / links.front()).string() +
                  " leads to a folder with other files: choose a --storage-root");
  }
  throw Failure("protocol error: git tracks the link " + (root / links.front()).string() +
                ", so anybody may have chosen where the index would lie: choose a --storage-root");
}

// An index has none. What lies behind one of an unpacked repository would be written and removed.
void refuse_links_in(const fs::path& folder) {
  std::error_code error;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
    std::error_code unknown;
    const fs::file_type type = at->symlink_status(unknown).type();
    if (type == fs::file_type::directory) refuse_links_in(at->path());
    if (type != fs::file_type::symlink) continue;
    throw Failure("protocol error: the index would lead to another place by the link " +
                  at->path().string() + ": remove it, or choose a --storage-root");
  }
}

// Git doesn't tell what it tracks there.
void refuse_submodules(const fs::path& root, fs::path folder) {
  std::error_code error;
  // The folder must lie below the root, or this would never get there and stay at "/" for ever.
  // For root/part/index it looks in index and then in part; the root's own .git isn't looked at.
  for (; folder != root; folder = folder.parent_path()) {
    if (!fs::exists(folder / ".git", error)) continue;
    throw Failure("protocol error: the index would lie in another repository, " + folder.string() +
                  ": choose a --storage-root");
  }
}

}  // namespace

GitWorkspace GitWorkspace::discover(const fs::path& path) {
  try {
    GitWorkspace it;
    it.repo_root = fs::canonical(ask(path, {"--show-toplevel"}));
    it.head_commit = ask(it.repo_root, {"--verify", "HEAD^{commit}"});
    // Asked in the top folder, since git may answer with a path from there.
    const auto directory = [&](const char* which) {
      // An absolute answer replaces the root in this join, a relative one such as .git is put
      // behind it.
      return fs::weakly_canonical(it.repo_root / ask(it.repo_root, {which}));
    };
    it.git_dir = directory("--git-dir");
    it.git_common_dir = shared_by_all(directory("--git-common-dir"));
    return it;
  } catch (const std::exception& error) {
    std::string text =
        "protocol error: indexed daemon workspace requires a Git worktree with a HEAD commit: " +
        to_utf8(path.string());
    if (const std::string_view reason = error.what(); !reason.empty()) {
      text.append(" (").append(reason) += ')';
    }
    throw Failure(text);
  }
}

fs::path GitWorkspace::storage_root(const std::optional<fs::path>& given) const {
  const fs::path storage = given.value_or(repo_root / search::kIndexDirectory);
  refuse_tracked_links(repo_root, storage);
  const std::string place = search::normalize_path(storage);
  // Empty stands for two cases, a place outside the root and the root itself; both skip the
  // checks.
  if (!path_within(repo_root.native(), place).value_or("").empty()) {
    refuse_submodules(repo_root, place);
    refuse_links_in(place);
  }
  return place;
}

// A linked tree has a top folder of its own, and so an id of its own.
std::string GitWorkspace::repo_id() const { return to_utf8(repo_root.string()); }

}  // namespace brask::search
