// Locks by which those who change a working tree keep out of each other's way, in whatever window.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "base/files/file_lock.h"
#include "base/process/run_to_its_end.h"

namespace brask {

// Whoever saves shares the lock with others who do so; a checkout is alone with the files of its
// working tree. Throws Failure with `refusal` when others keep the lock for too long. Nothing where
// no repository is, or none that can be locked.
[[nodiscard]] std::optional<FileLock> lock_tree(const std::filesystem::path& inside,
                                                FileLockMode mode, const char* refusal);

// The shared lock of each working tree that any of these places is in, for who saves files there.
// Throws Failure when git replaces files of one for too long.
[[nodiscard]] std::vector<FileLock> lock_to_save(const std::vector<std::filesystem::path>& places);

// For git itself, which is alone with what it keeps for the working tree, and with the files there
// if it replaces any. Throws Failure when others are in the way for too long.
[[nodiscard]] LockedFiles lock_for_git(const std::filesystem::path& inside, bool replaces_files);

}  // namespace brask
