#include "changes/checkpoints/checkpoint_trees.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

MadeTrees::MadeTrees(const std::string& workspace,
                     const std::vector<const CheckpointSnapshot*>& snapshots)
    : workspace_(workspace) {
  const auto git = git_directories(workspace);
  if (!git) throw Failure("There is no git repository in " + workspace);
  for (const CheckpointSnapshot* it : snapshots) {
    if (it->store) stores_.insert(*it->store);
  }
  fs::create_directory(directory_ / "info");
  std::ofstream others(directory_ / "info/alternates");
  others << quoted_for_git((git->shared / "objects").native()) << "\n";
  for (const fs::path it : stores_) others << quoted_for_git((it / "objects").native()) << "\n";
  others.close();
  if (!others) throw Failure("There is no room for the trees of checkpoints");
}

bool MadeTrees::can_have(const CheckpointSnapshot& snapshot) const {
  return !snapshot.store || stores_.contains(*snapshot.store);
}

CheckpointTrees::CheckpointTrees(std::string workspace,
                                 const std::vector<const CheckpointSnapshot*>& snapshots)
    : workspace_(std::move(workspace)) {
  for (const CheckpointSnapshot* it : snapshots) {
    const bool is_fit = it->trees && it->trees->workspace_ == workspace_ &&
                        std::ranges::all_of(snapshots, [&](const CheckpointSnapshot* other) {
                          return it->trees->can_have(*other);
                        });
    if (is_fit) made_ = it->trees;
  }
  if (!made_) made_ = std::make_shared<MadeTrees>(workspace_, snapshots);
  make_trees(snapshots);
}

std::string CheckpointTrees::git(std::vector<std::string> arguments, GitOptions options) const {
  options.objects = objects();
  return git_bytes(workspace_, std::move(arguments), options);
}

void CheckpointTrees::make_trees(const std::vector<const CheckpointSnapshot*>& snapshots) {
  const std::string ref = "refs/brask/trees";
  std::map<std::string, std::string> known = *made_->ids_.lock();
  std::vector<std::string> missing;  // by the checkpoints' commits
  std::string stream;
  for (const CheckpointSnapshot* it : snapshots) {
    const std::string& commit = it->checkpoint_commit.value();
    if (!it->store || !known.emplace(commit, "").second) continue;
    missing.push_back(commit);
    const std::string mark = std::to_string(missing.size());
    stream += "commit " + ref + "\nmark :" + mark + "\ncommitter Brask <> 0 +0000\ndata 0\n";
    stream += "deleteall\n";
    if (it->head_tree) stream += "M 040000 " + *it->head_tree + " \"\"\n";
    // First what goes: a file may have taken the place of a directory, or the other way round.
    for (const CheckpointFileRecord& file : it->files) {
      if (file.deleted) stream += "D " + quoted_for_git(file.path) + "\n";
    }
    for (const CheckpointFileRecord& file : it->files) {
      if (!file.deleted) add_file(stream, file, file.path);
    }
    stream += "\nls :" + mark + " \"\"\n";
  }
  if (!missing.empty()) {
    // The project gets no reference: the last word on this one is that there is none.
    stream += "reset " + ref + "\nfrom " + std::string(missing.front().size(), '0') + "\n";
    stream += "\ndone\n";
    const std::string told = git({"fast-import", "--quiet", "--force", "--done"},
                                 {.changes = true, .input = std::move(stream)});
    const auto trees = split_lines(told);
    if (trees.size() != missing.size()) throw Failure("git operation failed: no answer");
    const auto made = made_->ids_.lock();
    for (std::size_t at = 0; at < missing.size(); ++at) {
      (*made)[missing[at]] = known[missing[at]] = id_of_tree(trees[at]);
    }
  }
  for (const CheckpointSnapshot* it : snapshots) {
    const std::string& commit = it->checkpoint_commit.value();
    ids_.push_back(it->store ? known.at(commit) : commit);
  }
}

void CheckpointTrees::read_files(const std::string& tree, const std::vector<std::string>& files,
                                 const std::string& index_file) const {
  std::set<std::string> names(files.begin(), files.end()), folders;
  for (const std::string& file : files) {
    for (std::size_t end = file.rfind('/'); end != file.npos; end = file.rfind('/', end - 1)) {
      if (!folders.insert(file.substr(0, end + 1)).second) break;
    }
  }
  folders.insert("");
  for (const std::string& folder : folders) {
    names.insert(folder + ".gitignore");
    names.insert(folder + ".gitattributes");
  }
  const GitOptions into_index{.index_file = index_file};
  // What a command line takes at the most. For so many git reads all in less time.
  constexpr std::size_t kMostNames = 2000;
  if (names.size() > kMostNames) {
    git({"read-tree", tree}, into_index);
    return;
  }
  std::vector<std::string> arguments = {"--literal-pathspecs", "ls-tree", "-r", "-z",
                                        "--full-tree",         tree,      "--"};
  arguments.insert(arguments.end(), names.begin(), names.end());
  GitOptions options = into_index;
  options.input = git(std::move(arguments));
  git({"update-index", "-z", "--index-info"}, std::move(options));
}

void add_file(std::string& stream, const CheckpointFileRecord& file, const std::string& path) {
  std::ostringstream mode;
  mode << std::oct << file.mode;
  stream += "M " + mode.str() + " " + file.blob_oid.value() + " " + quoted_for_git(path) + "\n";
}

std::string id_of_tree(std::string_view told) {
  const std::string_view tree = trim(told);  // "040000 tree {id}\t"
  return std::string(tree.substr(tree.rfind(' ') + 1));
}

}  // namespace brask
