// compaction_settings: when a conversation is compacted without being asked for.
#pragma once

#include <optional>

#include "sessions/records/session_metadata.h"
#include "settings/config/compaction_config.h"

namespace brask {

// From the settings, which hold for all conversations. A session may say that it is to stay
// whole, in its metadata or in what was set when it was made.
CompactionConfig compaction_settings(CompactionConfig settings,
                                     const std::optional<SessionMetadata>& session,
                                     const Json& session_config);

}  // namespace brask
