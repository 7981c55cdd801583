/*
 * Answers whether workspace directories are there without waiting long for any disk, and fills
 * that into copies of the records. All records of one answer share a `DirectoryProbe`, and with it
 * the time limit and the results so far.
 */
#include "workspaces/catalog/availability.h"

#include <algorithm>

#include "base/files/drive_answers.h"
#include "base/git/linked_tree.h"

namespace brask {

bool DirectoryProbe::operator()(const std::string& root) {
  const auto [entry, is_new] = known_.try_emplace(root);
  // A disk that is slow today has a moment, though another one has taken all the time.
  constexpr auto kLeast = std::chrono::milliseconds(50);
  // The later of two deadlines counts. If the first disk uses up the whole second, the next still
  // gets 50 ms from now. No answer in time counts as not available.
  if (is_new)
    entry->second = is_directory_by(std::max(enough_, after(kLeast)), root).value_or(false);
  return entry->second;
}

WorkspaceInfoDto with_availability(WorkspaceInfoDto record, DirectoryProbe& is_directory) {
  // Remote records are settled first, so their paths are never looked up on this machine.
  record.is_available = record.has_remote_identity() || is_directory(record.root_path);
  JsonObject* const worktree = record.worktree ? record.worktree->object() : nullptr;
  if (worktree && record.is_available && !record.has_remote_identity()) {
    const auto git = git_directories(record.root_path);
    // Erased first, so that a tree with no branch checked out doesn't keep the old one.
    worktree->erase("branch");
    if (const auto branch = git ? git->branch() : std::nullopt) worktree->set("branch", *branch);
  }
  return record;
}

std::vector<WorkspaceInfoDto> with_availability(const std::vector<const WorkspaceInfoDto*>& records,
                                                DirectoryProbe& is_directory) {
  std::vector<WorkspaceInfoDto> answers;
  for (const auto* record : records) answers.push_back(with_availability(*record, is_directory));
  return answers;
}

}  // namespace brask
