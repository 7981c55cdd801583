// Files that the turns have changed, or may have, and that nobody can bring back: the user hears of
// them by name.
#pragma once

#include <filesystem>

#include "changes/rewind/retired_work.h"

namespace brask {

// Those whose last text by somebody else a tool of the turns has removed before anything could keep
// it. An older one may come back.
FilePaths lost_texts(const RetiredWork& work);

// Those that may have changed while such tools ran, or since, and of which there is no checkpoint.
FilePaths unseen_changes(const RetiredWork& work);

// The Sparks in the folder `all` that may have changed while those tools ran, by their own folders.
// They have a way back of their own.
FilePaths changed_sparks(const RetiredWork& work, const std::filesystem::path& all);

}  // namespace brask
