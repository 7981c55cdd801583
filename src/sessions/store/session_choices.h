// Where a session works, by its record.
#pragma once

#include <optional>
#include <string>

#include "sessions/records/session_metadata.h"

namespace brask {

// The working tree of its own that a chat was put into, if any.
std::optional<std::string> execution_root(const SessionMetadata& session);

}  // namespace brask
