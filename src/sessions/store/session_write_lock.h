// The lock of a session that someone is writing. All processes that use a directory of
// sessions find it in the same place.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/files/file_lock.h"

namespace brask {

// Nothing when someone holds it already, in this process or another. Makes `sessions`
// when it is missing. Throws Failure.
std::optional<FileLock> try_lock_session(const std::filesystem::path& sessions,
                                         const std::string& session_id);

// Whether someone holds it. Throws Failure.
bool is_session_locked(const std::filesystem::path& sessions, const std::string& session_id);

}  // namespace brask
