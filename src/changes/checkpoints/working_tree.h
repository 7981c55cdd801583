// What has changed in the working tree of a git repository.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

struct WorkingTreeStatus {
  struct Change {
    std::string path;  // from the root, with "/"
    bool untracked = false;
    bool deleted = false;  // in the index or on disk, or maybe so
    bool in_conflict = false;
    // One that isn't looked into: of another repository, or because it has too many files.
    bool is_directory = false;
    std::optional<std::string> staged = {};  // as a CheckpointFileRecord has it
  };

  std::optional<std::string> head;   // the current commit
  std::vector<Change> changes;       // by their paths, each once
  std::vector<std::string> ignored;  // files, and directories as a whole
};

// `directory` is the root of the tree. Untracked directories are looked into, small ones first, as
// long as there are no more than `most_untracked` files in them, nor, if these are many, more than
// so many bytes. Throws GitError.
WorkingTreeStatus working_tree_status(const std::filesystem::path& directory,
                                      std::size_t most_untracked, std::uintmax_t most_bytes,
                                      const GitOptions& options = {});

// What somebody may miss of what git ignores: all but what programs make again.
struct DearIgnored {
  std::vector<std::string> files;  // small ones first
  std::vector<std::string> rest;   // folders and files for which there is no room
};
// `places` are given as a WorkingTreeStatus has them. Gives `most` files at most, and rather those
// of which there are few of a kind, such as ".env".
DearIgnored dear_among_ignored(const std::filesystem::path& directory,
                               const std::vector<std::string>& places, std::size_t most);

// Whether all that git would look at there is as it was at that moment: no file and no folder has
// changed since, nor what git itself has noted. `ignored` are passed over, as `working_tree_status`
// gives them. Sooner done than asking git, and false when it can't be told. `directory` is given
// without links.
bool is_unchanged_since(std::uint64_t moment, const std::filesystem::path& directory,
                        const std::vector<std::string>& ignored);

// Whether git has never seen the files that lie there, as in a copy: it reads all of them each time
// that somebody asks, until it may note what it has seen.
bool is_new_to_git(const GitDirectories& git);

// Files that git calls unchanged, and couldn't give back: of some a filter leaves something out of
// commits, such as the outputs of notebooks, and of others it was told to overlook the user's own
// settings. Only the former take a question to git. Throws GitError.
std::set<std::string> untold_files(const GitDirectories& git, bool with_filtered);

// Those of the files in git's index, after a look at each.
FilePermissions permissions_of_files(const GitDirectories& git);

}  // namespace brask
