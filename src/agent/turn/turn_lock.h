// Among all processes, one turn goes on at a time in a session of the engine.
#pragma once

#include <filesystem>
#include <optional>

#include "base/files/file_lock.h"

namespace brask {

// Somebody may have tidied the notes of an open session away, where its locks are as well. Of a
// session that was deleted nothing comes back.
void make_place_for_notes(const std::filesystem::path& session);

// Keeps all turns out of the session in that directory, which has to exist. Nothing while one runs.
std::optional<FileLock> try_lock_turns(const std::filesystem::path& session);
// Whether one runs there, in whatever process. The directory may be missing.
bool has_turn(const std::filesystem::path& session);
// Whether who waits for a turn now comes after somebody else.
bool has_others_first(const std::filesystem::path& session);

// For a turn of that session. Whoever waits is next, so that a process with many turns doesn't go
// on before him again and again.
FileLock wait_for_turn(const std::filesystem::path& session);

}  // namespace brask
