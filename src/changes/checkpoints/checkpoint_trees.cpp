/*
 * Builds a whole git tree for each checkpoint and has git compare them. The constructor lists the
 * object stores in a temporary directory, sends one "fast-import" stream that lays each
 * checkpoint's files over its head tree, and keeps the resulting ids in ids_, one per snapshot.
 * Both forms of changes() then run "diff-tree" on those ids. Each of these calls goes through
 * git(), which names the temporary directory as the place of objects, so the list of stores has to
 * be written first.
 */
#include "changes/checkpoints/checkpoint_trees.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

CheckpointTrees::CheckpointTrees(std::string workspace,
                                 const std::vector<const CheckpointSnapshot*>& snapshots)
    : workspace_(std::move(workspace)) {
  const auto repository = git_directories(workspace_);
  if (!repository) throw Failure("There is no git repository in " + workspace_);
  // A set, since many snapshots may share one store, and each needs to be named once.
  std::set<fs::path> stores = {repository->shared};
  for (const CheckpointSnapshot* it : snapshots) {
    if (it->store) stores.insert(*it->store);
  }
  fs::create_directory(directory_ / "info");
  std::ofstream others(directory_ / "info/alternates");
  for (const fs::path& it : stores) others << quoted_for_git((it / "objects").native()) << "\n";
  // Closing flushes, so a full disk shows here and not later as objects that git can't find.
  others.close();
  if (!others) throw Failure("There is no room for the trees of checkpoints");

  const std::string ref = "refs/brask/trees";
  std::map<std::string, std::string> known;
  std::vector<std::string> made;  // by the checkpoints' commits
  std::string stream;
  for (const CheckpointSnapshot* it : snapshots) {
    const std::string& commit = it->checkpoint_commit.value();
    // Snapshots with the same commit share one tree. It is built once, but ids_ still gets an
    // entry for each of them.
    const auto [tree, is_new] = known.try_emplace(commit);
    if (!is_new) continue;
    if (!it->store) {  // an earlier version has put all files there
      tree->second = trim(git({"rev-parse", "--verify", commit + "^{tree}"}));
      continue;
    }
    made.push_back(commit);
    const std::string mark = std::to_string(made.size());
    stream += "commit " + ref + "\nmark :" + mark + "\ncommitter Brask <> 0 +0000\ndata 0\n";
    // All commits go to one ref, so each would start with the files of the one before.
    stream += "deleteall\n";
    if (it->head_tree) stream += "M 040000 " + *it->head_tree + " \"\"\n";
    // First what goes: a file may have taken the place of a directory, or the other way round.
    for (const CheckpointFileRecord& file : it->files) {
      if (file.deleted) stream += "D " + quoted_for_git(file.path) + "\n";
    }
    for (const CheckpointFileRecord& file : it->files) {
      if (!file.deleted) add_file(stream, file, file.path);
    }
    // Has git print the root tree of this commit, so the answers come one line each in the order
    // of `made`.
    stream += "\nls :" + mark + " \"\"\n";
  }
  if (!made.empty()) {
    // The project gets no reference: the last word on this one is that there is none.
    stream += "reset " + ref + "\nfrom " + std::string(made.front().size(), '0') + "\n";
    stream += "\ndone\n";
    const std::string told = git({"fast-import", "--quiet", "--force", "--done"},
                                 {.changes = true, .input = std::move(stream)});
    const auto trees = split_lines(told);
    // Answers are matched to commits by position alone, so a missing line would give checkpoints
    // the wrong trees.
    if (trees.size() != made.size()) throw Failure("git operation failed: no answer");
    for (std::size_t at = 0; at < made.size(); ++at) known[made[at]] = id_of_tree(trees[at]);
  }
  for (const CheckpointSnapshot* it : snapshots) ids_.push_back(known.at(*it->checkpoint_commit));
}

namespace {

const std::vector<std::string> kCompare = {"diff-tree",   "-r", "-z",           "--raw",
                                           "--no-abbrev", "-M", "--no-ext-diff"};

}  // namespace

// Asks git about all pairs in one run and cuts the answer at the line that git repeats before each
// pair. Equal neighbours aren't asked about: ids A, A, B send only "A B", and give an empty string
// and then what follows that line.
std::vector<std::string> CheckpointTrees::changes() const {
  std::vector<std::string> names, arguments = kCompare;  // git repeats each of these names
  std::string input;
  // Written as a sum because size() - 1 would wrap around without any checkpoints.
  for (std::size_t at = 0; at + 1 < ids_.size(); ++at) {
    const bool is_same = ids_[at] == ids_[at + 1];
    names.push_back(is_same ? "" : ids_[at] + " " + ids_[at + 1] + "\n");
    input += names.back();
  }
  arguments.emplace_back("--stdin");
  const std::string told = input.empty() ? "" : git(arguments, {.input = input});
  std::vector<std::string> changes(names.size());
  std::size_t begin = 0;
  for (std::size_t at = 0; at < names.size(); ++at) {
    if (names[at].empty()) continue;
    begin += names[at].size();
    // A part ends where the next pair that was asked about is named, or with the whole answer if
    // there is none.
    const auto next = std::find_if(names.begin() + static_cast<std::ptrdiff_t>(at) + 1, names.end(),
                                   [](const std::string& it) { return !it.empty(); });
    const std::size_t end = next == names.end() ? told.size() : told.find(*next, begin);
    changes[at] = told.substr(begin, end - begin);
    begin = end;
  }
  return changes;
}

std::string CheckpointTrees::changes(std::size_t from, std::size_t to) const {
  std::vector<std::string> arguments = kCompare;
  arguments.insert(arguments.end(), {ids_[from], ids_[to], "--"});
  return git(std::move(arguments));
}

std::string CheckpointTrees::git(std::vector<std::string> arguments, GitOptions options) const {
  options.objects = directory_.path();
  return git_bytes(workspace_, std::move(arguments), options);
}

void add_file(std::string& stream, const CheckpointFileRecord& file, const std::string& path) {
  std::ostringstream mode;
  // Git wants the mode in octal: 33188 becomes 100644.
  mode << std::oct << file.mode;
  stream += "M " + mode.str() + " " + file.blob_oid.value() + " " + quoted_for_git(path) + "\n";
}

std::string id_of_tree(std::string_view told) {
  // Trimming takes the tab off, as the path after it is empty. What follows the last space is then
  // the id.
  const std::string_view tree = trim(told);  // "040000 tree {id}\t"
  return std::string(tree.substr(tree.rfind(' ') + 1));
}

}  // namespace brask
