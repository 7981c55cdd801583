/*
 * Turns sessions and checkpoints into names of git references, and adds or deletes these with git
 * update-ref, so that git's garbage collection keeps or drops what they name. The commit of a
 * snapshot is sought in its own store if it has one, and else in the workspace. Both ways to
 * release snapshots build a list of delete commands and give it to one helper, which has git run
 * them as one batch.
 */
#include "changes/checkpoints/snapshot_names.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "base/async/cancel.h"
#include "base/git/git_error.h"
#include "base/log/attempt.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"
#include "changes/checkpoints/own_repository.h"
#include "settings/chats_in_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The commands are made inside the attempt, so that a Failure while they are looked up is caught
// as well.
void delete_refs(const std::string& place, const auto& find_commands) {
  attempt<Failure>("changes", "Old checkpoints stay in " + place, [&] {
    std::string commands = find_commands();
    if (commands.empty()) return;
    git_in(place, {"update-ref", "--stdin"}, {.changes = true, .input = std::move(commands)});
  });
}

}  // namespace

std::string ref_name(const std::string& session_id, const std::string& checkpoint_id) {
  return checkpoint_names_of(session_id) + plain_name(checkpoint_id, "-.");
}

const std::string& place_of(const CheckpointSnapshot& snapshot) {
  return snapshot.store ? *snapshot.store : snapshot.workspace_path;
}

bool add_ref(const std::string& ref, const CheckpointSnapshot& snapshot) {
  try {
    git_in(place_of(snapshot), {"update-ref", ref, snapshot.checkpoint_commit.value()},
           {.changes = true});
    return true;
  } catch (const GitError&) {
    return false;
  }
}

std::string keep_tree(const fs::path& workspace, const std::string& session_id,
                      const std::string& head) {
  const CancelShield shield;  // a git that is ended may leave its lock, and nobody else could do so
  const GitOptions options{.changes = true};
  const std::string tree(trim(git_in(workspace, {"rev-parse", head + "^{tree}"}, options)));
  // The name ends with the id of the commit, so a second call for the same commit writes the same
  // reference.
  git_in(workspace, {"update-ref", checkpoint_names_of(session_id) + head, tree}, options);
  return tree;
}

void release_snapshots(const std::vector<CheckpointSnapshot>& snapshots) {
  // A set, because snapshots may share a reference, and git refuses a batch that names one twice.
  std::map<std::string, std::set<std::string>> refs;  // by where they are
  for (const CheckpointSnapshot& it : snapshots) {
    if (it.checkpoint_ref) refs[place_of(it)].insert(*it.checkpoint_ref);
  }
  for (const auto& [place, all] : refs) {
    delete_refs(place, [&] {
      std::string commands;
      for (const std::string& ref : all) commands += "delete " + ref + "\n";
      return commands;
    });
  }
}

void release_snapshots(const std::string& place, const std::vector<std::string>& session_ids,
                       bool is_ours) {
  std::vector<std::string> folders;
  std::ranges::transform(session_ids, std::back_inserter(folders), checkpoint_names_of);
  delete_refs(place, [&] {
    std::vector<std::string> find = {"for-each-ref", "--format=delete %(refname)"};
    find.insert(find.end(), folders.begin(), folders.end());
    std::string commands = git_in(place, std::move(find));
    // This runs while the references are still there: the deletion starts only when the commands
    // have been returned.
    if (is_ours && !commands.empty()) forget_objects(place, folders);
    return commands;
  });
}

}  // namespace brask
