// EngineStories: what the engine's histories tell of sessions, read again only when it has changed.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>

#include "agent/engine_session.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/json_file.h"
#include "sessions/store/compaction_cards.h"

namespace brask {

// For any task.
class EngineStories {
 public:
  explicit EngineStories(EngineSessions sessions) : sessions_(std::move(sessions)) {}

  // Throws Failure when there is a history that can't be read.
  std::shared_ptr<const EngineStory> of(const SessionMetadata& session);

 private:
  // What was read of the engine's files when they had these stamps.
  struct Known {
    std::array<std::optional<JsonFileStamp>, 2> stamps;
    std::shared_ptr<const EngineStory> story;
  };
  using Stories = BoundedLruMap<std::string, Known>;

  const EngineSessions sessions_;
  Guarded<Stories> known_{Stories(16)};
};

}  // namespace brask
