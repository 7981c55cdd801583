// What an unpacked repository may bring: notes and links by which git would show and change another
// one of the user's.
#pragma once

#include <filesystem>
#include <string>

#include "base/git/linked_tree.h"

namespace brask {

// Whether a ".git" leads to a repository that has its working tree elsewhere, or to what another
// one has staged.
bool is_foreign(const GitDirectories& git);

// Whether a reference of ours, such as "refs/brask/a", and its log would lie in the repository that
// a directory is in.
bool has_room_for(const std::filesystem::path& directory, const std::string& reference);

}  // namespace brask
