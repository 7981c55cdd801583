#include "chat/live/compaction_settings.h"

#include "base/log/log.h"

namespace brask {

CompactionConfig compaction_settings(const Json& ai, const std::optional<SessionMetadata>& session,
                                     const Json& session_config) {
  const Json& settings = ai["compaction"];
  CompactionConfig config;
  try {
    if (!settings.is_null()) config = from_json<CompactionConfig>(settings);
    config.enabled = settings["enabled"].boolean() != false &&
                     (!session || session->allows_automatic_compaction()) &&
                     allows_automatic_compaction(session_config);
  } catch (const JsonError& error) {
    log_warning("chat", std::string("Invalid ai.compaction configuration: ") + error.what() +
                            "; automatic compaction disabled");
  }
  return config;
}

}  // namespace brask
