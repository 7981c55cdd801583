// CheckpointTrees: some checkpoints of one workspace as whole trees, for git to compare and read.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// Where the trees lie that were made of checkpoints: each has only what wasn't committed. A
// snapshot may bring these along, so that each tree is made once.
class MadeTrees {
 public:
  // For these checkpoints, and all others of the workspace that are in the same repositories.
  // Throws Failure.
  MadeTrees(const std::string& workspace, const std::vector<const CheckpointSnapshot*>& snapshots);

 private:
  friend class CheckpointTrees;

  bool can_have(const CheckpointSnapshot& snapshot) const;

  const std::string workspace_;
  std::set<std::string> stores_;
  const TemporaryDirectory directory_;
  Guarded<std::map<std::string, std::string>> ids_;  // by the checkpoints' commits
};

// The trees are there for as long as this is.
class CheckpointTrees {
 public:
  // Each has a commit, and knows its files (file_lists.h). Throws Failure.
  CheckpointTrees(std::string workspace, const std::vector<const CheckpointSnapshot*>& snapshots);

  // What git calls the tree of each, in their order.
  const std::vector<std::string>& ids() const { return ids_; }
  // The directory where git finds them, as in GitOptions.
  std::string objects() const { return made_->directory_.path(); }

  // What git says in the workspace. Throws GitError.
  std::string git(std::vector<std::string> arguments, GitOptions options = {}) const;

  // Makes an index that has these files as a tree has them, with the rules that hold for them: the
  // ".gitignore" and ".gitattributes" in their folders and in those around. In a large workspace
  // git takes long to read one of all files, and does so each time. Throws GitError.
  void read_files(const std::string& tree, const std::vector<std::string>& files,
                  const std::string& index_file) const;

 private:
  void make_trees(const std::vector<const CheckpointSnapshot*>& snapshots);

  const std::string workspace_;
  std::shared_ptr<MadeTrees> made_;
  std::vector<std::string> ids_;
};

// Adds a file of a commit to what "fast-import" reads.
void add_file(std::string& stream, const CheckpointFileRecord& file, const std::string& path);
// The tree that it names when it is asked by "ls" for that of a commit.
std::string id_of_tree(std::string_view told);

}  // namespace brask
