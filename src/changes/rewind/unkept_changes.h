// What commands of the turns that go, and other tools that tell of no file, may have done where
// nothing was kept. So it can't be taken back, but the user has to hear of it.
#pragma once

#include <filesystem>

#include "changes/rewind/retired_work.h"

namespace brask {

// Files that no checkpoint has, and that were written or removed since the first such tool began.
FilePaths unseen_changes(const RetiredWork& work);

// Files in other working trees of the repository that lie in the workspace, such as those of
// workers, if such a tool was the last to write them. Their own agents have them on record else.
FilePaths changed_in_other_trees(const RetiredWork& work);

// The folders of those Sparks in `all` that have changed while such a tool ran. Sparks have a way
// back of their own.
FilePaths changed_sparks(const RetiredWork& work, const std::filesystem::path& all);

}  // namespace brask
