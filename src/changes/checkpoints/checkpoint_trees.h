// CheckpointTrees: some checkpoints of one workspace as whole trees, for git to compare and read.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// The trees are there for as long as this is. Of each only what wasn't committed is written.
class CheckpointTrees {
 public:
  // Each has a commit, and knows its files (file_lists.h). Throws Failure.
  CheckpointTrees(std::string workspace, const std::vector<const CheckpointSnapshot*>& snapshots);

  // What git calls the tree of each, in their order.
  const std::vector<std::string>& ids() const { return ids_; }

  // What differs from each to the next, as raw_changes() reads it.
  std::vector<std::string> changes() const;
  std::string changes(std::size_t from, std::size_t to) const;

  // What git says in the workspace. Throws GitError.
  std::string git(std::vector<std::string> arguments, GitOptions options = {}) const;

 private:
  const std::string workspace_;
  const TemporaryDirectory directory_;
  std::vector<std::string> ids_;
};

// Adds a file of a commit to what "fast-import" reads.
void add_file(std::string& stream, const CheckpointFileRecord& file, const std::string& path);
// The tree that it names when it is asked by "ls" for that of a commit.
std::string id_of_tree(std::string_view told);

}  // namespace brask
