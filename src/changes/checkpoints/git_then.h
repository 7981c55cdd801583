// What git is at in a working tree: the commit, the branch, what it has under way, such as a merge,
// and what is parked. Files and the index of one moment mean something else at another.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/git/linked_tree.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// Notes all of that in a snapshot as it is now, if its workspace is in git.
void note_git(CheckpointSnapshot& snapshot);
// The same for who has asked git for the commit.
void note_git(CheckpointSnapshot& snapshot, const GitDirectories& git,
              std::optional<std::string> head);
// The same of the branches and tags of its repository, without the tags if there are more.
void note_names(CheckpointSnapshot& snapshot, std::size_t most_tags = SIZE_MAX);
// Notes what is staged in the working tree around a workspace that is only a part of it.
void note_staged(CheckpointSnapshot& snapshot, const std::filesystem::path& top);

// Why files can't become again what they were then, since git would make a wrong commit of them,
// and what helps. Empty where they can.
std::string hindrance_in_git(const CheckpointSnapshot& then);

}  // namespace brask
