// The names by which git keeps the commits of checkpoints. They are no branches, and in nobody's
// log.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// Where the commit of a snapshot is. Earlier versions put it into the project.
const std::string& place_of(const CheckpointSnapshot& snapshot);

std::string ref_name(const std::string& session_id, const std::string& checkpoint_id);
// Keeps the commit of a snapshot by that name as well. False when it is gone.
bool add_ref(const std::string& ref, const CheckpointSnapshot& snapshot);

// Gives the tree of the user's commit, and has git spare it when he replaces that. A reference to
// the commit itself would be in his logs.
std::string keep_tree(const std::filesystem::path& workspace, const std::string& session_id,
                      const std::string& head);

// These let git forget the commits in time, of some snapshots or of all of deleted sessions in a
// workspace or a repository, ours or the user's. From ours the latter go with the next
// tidy_own_repositories(). What can't be removed stays, and the log says so.
void release_snapshots(const std::vector<CheckpointSnapshot>& snapshots);
void release_snapshots(const std::string& place, const std::vector<std::string>& session_ids,
                       bool is_ours);

}  // namespace brask
