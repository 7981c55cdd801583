/*
 * Gathers the paths that turns have added, from two sources: recorded edits of files that didn't
 * exist before, and git's comparison of the trees before and after a turn. One run of git answers
 * for all pairs, which it reads from its input. The set joins both sources, so a file found twice
 * counts once.
 */
#include "changes/rewind/made_files.h"

#include <map>

#include "base/git/run_git.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

using Paths = std::set<std::string, std::less<>>;

// "{tree before} {tree after}" of each turn that has both.
std::vector<std::string> pairs_of_trees(const std::vector<TurnCheckpointRecord>& checkpoints,
                                        const TurnCut& cut) {
  std::map<std::string, std::string> before;  // by turn
  std::vector<std::string> pairs;
  for (const TurnCheckpointRecord& it : checkpoints) {
    const auto& tree = it.snapshot.index_digest;
    if (!tree || !cut.takes(it.turn_id, it.turn_index)) continue;
    if (it.boundary == TurnCheckpointBoundary::before_turn) {
      // The record from before a turn has to come ahead of its later ones, or these find no
      // partner. Equal trees make no pair, as nothing can have been added between them.
      before[it.turn_id] = *tree;
    } else if (const auto known = before.find(it.turn_id);
               known != before.end() && known->second != *tree) {
      pairs.push_back(known->second + " " + *tree);
    }
  }
  return pairs;
}

}  // namespace

Paths files_made_by(const fs::path& workspace, const std::vector<TurnCheckpointRecord>& checkpoints,
                    const std::vector<OperationRecord>& edits, const TurnCut& cut) {
  Paths made;
  for (const OperationRecord& it : edits) {
    if (it.before.existed || !cut.takes(it.turn_id, it.turn_index)) continue;
    // An absolute path replaces the workspace in the join, so with the workspace "/w" both "a.txt"
    // and "/w/a.txt" become "a.txt".
    made.insert((workspace / it.file_path).lexically_relative(workspace));
  }
  const auto pairs = pairs_of_trees(checkpoints, cut);
  if (pairs.empty()) return made;
  std::string question;
  for (const std::string& pair : pairs) question += pair + "\n";
  const std::string answer = git_bytes(
      workspace,
      {"diff-tree", "--stdin", "-r", "-z", "--name-only", "--no-renames", "--diff-filter=A"},
      {.input = question});
  // Each pair stands on a line before its files.
  std::size_t next = 0;
  for (std::string_view rest = answer; !rest.empty();) {
    // For the pairs "1 2" and "3 4", "1 2\na\0" and then "3 4\nb\0" give a and b.
    if (next < pairs.size() && rest.starts_with(pairs[next] + "\n")) {
      rest.remove_prefix(pairs[next++].size() + 1);
    } else {
      made.emplace(take_until('\0', rest));
    }
  }
  return made;
}

}  // namespace brask
