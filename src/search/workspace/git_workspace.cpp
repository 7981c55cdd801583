#include "search/workspace/git_workspace.h"

#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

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

}  // namespace

GitWorkspace GitWorkspace::discover(const fs::path& path) {
  try {
    GitWorkspace it;
    it.repo_root = fs::canonical(ask(path, {"--show-toplevel"}));
    it.head_commit = ask(it.repo_root, {"--verify", "HEAD^{commit}"});
    // Asked in the top folder, since git may answer with a path from there.
    const auto directory = [&](const char* which) {
      return fs::weakly_canonical(it.repo_root / ask(it.repo_root, {which}));
    };
    it.git_dir = directory("--git-dir");
    it.git_common_dir = directory("--git-common-dir");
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
  return search::normalize_path(given.value_or(repo_root / search::kIndexDirectory));
}

std::string GitWorkspace::repo_id() const { return to_utf8(repo_root.string()); }

}  // namespace brask::search
