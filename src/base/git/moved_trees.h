// Git knows the working trees of a repository by their absolute paths, and no longer finds them
// when somebody moves them, or the first one.
#pragma once

#include <filesystem>
#include <vector>

namespace brask {

struct MovedFolder {
  std::filesystem::path before, now;
};

// Has git find the trees again of all repositories in these folders, submodules included, and these
// folders where they are trees themselves. Never fails.
void mend_moved_trees(const std::vector<MovedFolder>& moved);

}  // namespace brask
