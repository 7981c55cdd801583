// recover_metadata: a damaged "metadata.json" doesn't cost the chat.
#pragma once

#include <filesystem>
#include <string>

#include "sessions/records/session_metadata.h"

namespace brask {

// What is known of a session whose "metadata.json" can't be understood: what the index of its
// directory says, brought in line with the session's turns, or else what the turns tell. The file
// is written anew, and what it held is kept beside it. `damaged` is that text.
SessionMetadata recover_metadata(const std::filesystem::path& sessions,
                                 const std::string& session_id, const std::string& damaged);

}  // namespace brask
