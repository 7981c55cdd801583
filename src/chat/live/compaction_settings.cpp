/*
 * Narrows the settings for automatic compaction by what a session says.
 */
#include "chat/live/compaction_settings.h"

namespace brask {

CompactionConfig compaction_settings(CompactionConfig settings,
                                     const std::optional<SessionMetadata>& session,
                                     const Json& session_config) {
  // Each side can only switch it off; a missing session doesn't object.
  settings.enabled = settings.enabled && (!session || session->allows_automatic_compaction()) &&
                     allows_automatic_compaction(session_config);
  return settings;
}

}  // namespace brask
