// compaction_settings: when a conversation is compacted without being asked for.
#pragma once

#include <optional>

#include "models/engine_config.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// From the settings "ai", which hold for all conversations; a session may have said that it
// is to stay whole.
CompactionConfig compaction_settings(const Json& ai, const std::optional<SessionMetadata>& session);

}  // namespace brask
