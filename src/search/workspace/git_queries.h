// What git tells about commits and the working tree: the facts that an index is built from
// and kept up to date by.
//
// `root` is the top folder of a working tree, and paths are relative to it. What isn't UTF-8
// in a path is replaced. Everything here starts git, and so can be cancelled; it throws
// std::system_error when git can't be started, and a Failure when git fails.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

namespace brask::search {

struct CommitFile {
  std::string path;
  std::string object_id;  // of its content, in git
  std::string mode = {};  // "100644", "100755", or "120000" for a symbolic link
};

// The files of a commit, in git's order. Submodules are none. Needs none of their contents, which
// may still be elsewhere.
std::vector<CommitFile> head_tracked_entries(const std::filesystem::path& root,
                                             const std::string& commit);

// Whether contents of commits may be missing here, and git would fetch those that are asked for.
bool is_partial_clone(const std::filesystem::path& root);

// The files of HEAD that are changed, staged or not, and those that are newly staged.
std::unordered_set<std::string> dirty_tracked_paths(const std::filesystem::path& root);

// Files that came, differ or went since a commit, each in git's order. Symbolic links and
// submodules are no files: one in the place of a file means that the file went.
struct GitCommitDiff {
  std::vector<std::string> added;
  std::vector<std::string> modified;
  std::vector<std::string> deleted;
};

GitCommitDiff commit_diff_paths(const std::filesystem::path& root, const std::string& old_commit,
                                const std::string& new_commit);

// The files that git tracks although its rules ignore them.
std::vector<std::string> tracked_ignored_paths(const std::filesystem::path& root);

// What git tracks and tells no change of.
struct Untold {
  // Files that git was told to take for unchanged, or to leave out of the working tree, though
  // they are there: many people keep their own settings so. And all that have another text in the
  // working tree than in a commit, by a filter or their encoding: nobody hears when that changes,
  // as when large files take the place of their pointers.
  std::vector<std::string> marked;
  std::vector<std::string> apart;  // submodules among them; see WorktreeProbe
};
Untold untold_paths(const std::filesystem::path& root);

struct WorktreeProbe {
  GitCommitDiff changes;
  std::string mode;  // how git was asked, for the log
  // Untracked files and folders of which git tells no text: repositories of their own, and names
  // that aren't UTF-8. These alone are as the file system has them.
  std::vector<std::string> apart;
};

// How the working tree differs from a commit. Files that git doesn't track count as added,
// also where the commit has them; those it ignores only if `with_ignored`. What counts as
// modified may have its old content again. With a scope, absolute paths of files and folders,
// only these and what is below them is looked at; neither `root` itself nor what is outside it.
WorktreeProbe probe_worktree(const std::filesystem::path& root, const std::string& commit,
                             bool with_ignored = false,
                             const std::optional<std::vector<std::string>>& scope = std::nullopt);

}  // namespace brask::search
