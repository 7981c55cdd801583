#include "changes/checkpoints/checkpoint_trees.h"

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "base/git/linked_tree.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

CheckpointTrees::CheckpointTrees(std::string workspace,
                                 const std::vector<const CheckpointSnapshot*>& snapshots)
    : workspace_(std::move(workspace)) {
  const auto git = git_directories(workspace_);
  if (!git) throw Failure("There is no git repository in " + workspace_);
  std::set<std::string> places = {git->shared / "objects"};
  for (const CheckpointSnapshot* it : snapshots) {
    if (it->store) places.insert(fs::path(*it->store) / "objects");
  }
  fs::create_directory(directory_ / "info");
  std::ofstream others(directory_ / "info/alternates");
  for (const std::string& it : places) others << quoted_for_git(it) << "\n";
  others.close();
  if (!others) throw Failure("There is no room for the trees of checkpoints");
  make_trees(snapshots);
}

std::string CheckpointTrees::git(std::vector<std::string> arguments, GitOptions options) const {
  options.objects = objects_;
  return git_bytes(workspace_, std::move(arguments), options);
}

void CheckpointTrees::make_trees(const std::vector<const CheckpointSnapshot*>& snapshots) {
  const std::string ref = "refs/brask/trees";
  std::map<std::string, std::size_t> marks;  // by the checkpoints' commits
  std::string stream;
  for (const CheckpointSnapshot* it : snapshots) {
    const std::string& commit = it->checkpoint_commit.value();
    if (!it->store || !marks.emplace(commit, marks.size() + 1).second) continue;
    const std::string mark = std::to_string(marks.size());
    stream += "commit " + ref + "\nmark :" + mark + "\ncommitter Brask <> 0 +0000\ndata 0\n";
    stream += "deleteall\n";
    if (it->head_tree) stream += "M 040000 " + *it->head_tree + " \"\"\n";
    // First what goes: a file may have taken the place of a directory, or the other way round.
    for (const CheckpointFileRecord& file : it->files) {
      if (file.deleted) stream += "D " + quoted_for_git(file.path) + "\n";
    }
    for (const CheckpointFileRecord& file : it->files) {
      if (file.deleted) continue;
      std::ostringstream mode;
      mode << std::oct << file.mode;
      stream +=
          "M " + mode.str() + " " + file.blob_oid.value() + " " + quoted_for_git(file.path) + "\n";
    }
    stream += "\nls :" + mark + " \"\"\n";
  }
  std::string told;
  if (!marks.empty()) {
    // The project gets no reference: the last word on this one is that there is none.
    stream += "reset " + ref + "\nfrom " + std::string(marks.begin()->first.size(), '0') + "\n";
    stream += "\ndone\n";
    told = git(
        {"-c", "core.hooksPath=/dev/null", "fast-import", "--quiet", "--force", "--done"},
        {.changes = true, .foreign_filters = false, .may_fetch = true, .input = std::move(stream)});
  }
  // "040000 tree {id}\t"
  const auto trees = split_lines(told);
  if (trees.size() != marks.size()) throw Failure("git operation failed: no answer");
  for (const CheckpointSnapshot* it : snapshots) {
    const std::string& commit = it->checkpoint_commit.value();
    if (!it->store) {
      ids_.push_back(commit);
      continue;
    }
    const std::string_view tree = trim(trees[marks.at(commit) - 1]);
    ids_.emplace_back(tree.substr(tree.rfind(' ') + 1));
  }
}

std::string quoted_for_git(std::string_view path) {
  std::string text = "\"";
  for (const char c : path) {
    if (c == '"' || c == '\\') text += '\\';
    if (c == '\n') {
      text += "\\n";
    } else {
      text += c;
    }
  }
  return text + '"';
}

}  // namespace brask
