// lock_tree: keeps git from replacing the files of a working tree while somebody saves one of them,
// in whatever window.
#pragma once

#include <filesystem>
#include <optional>

#include "base/files/file_lock.h"

namespace brask {

// Whoever saves shares the lock with others who do so; a checkout is alone with the files of its
// working tree. Throws Failure with `refusal` when others keep the lock for too long. Nothing where
// no repository is, or none that can be locked.
[[nodiscard]] std::optional<FileLock> lock_tree(const std::filesystem::path& inside,
                                                FileLockMode mode, const char* refusal);

}  // namespace brask
