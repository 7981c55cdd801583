// What the turns that go may have done to files of which nothing was kept.
#pragma once

#include <filesystem>

#include "changes/rewind/retired_work.h"

namespace brask {

// Files whose last text by somebody else such a tool has removed before anything could keep it. An
// older one may come back.
FilePaths lost_texts(const RetiredWork& work);

// Files that may have changed while those tools ran, or since, and of which there is no checkpoint.
FilePaths unseen_changes(const RetiredWork& work);

// The Sparks in the folder `all` that may have changed while those tools ran, by their own folders.
// They have a way back of their own.
FilePaths changed_sparks(const RetiredWork& work, const std::filesystem::path& all);

}  // namespace brask
