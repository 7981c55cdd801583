// CheckpointTrees: some checkpoints of one workspace as whole trees, for git to compare and read.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// The trees are made for as long as this is there: a checkpoint has only what wasn't committed.
class CheckpointTrees {
 public:
  // Each has a commit, and knows its files (file_lists.h). Throws Failure.
  CheckpointTrees(std::string workspace, const std::vector<const CheckpointSnapshot*>& snapshots);

  // What git calls the tree of each, in their order.
  const std::vector<std::string>& ids() const { return ids_; }
  // The directory where git finds them, as in GitOptions.
  const std::string& objects() const { return objects_; }

  // What git says in the workspace. Throws GitError.
  std::string git(std::vector<std::string> arguments, GitOptions options = {}) const;

 private:
  void make_trees(const std::vector<const CheckpointSnapshot*>& snapshots);

  const std::string workspace_;
  const TemporaryDirectory directory_;
  const std::string objects_ = directory_.path();
  std::vector<std::string> ids_;
};

// A path as "fast-import" reads it, and "info/alternates".
std::string quoted_for_git(std::string_view path);

}  // namespace brask
