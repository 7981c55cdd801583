// The sessions in which an agent waits for the user, as his other devices hear of them.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "chat/live/live_sessions.h"

namespace brask {

struct WaitingSessions {
  static constexpr const char* kEvent = "session-interaction-changed";

  const char* what;  // how other devices call the revision of what the sessions wait for
  std::uint64_t revision = 0;
  std::set<std::string> ids = {};

  static WaitingSessions for_permission(LiveSessions& chats);
  static WaitingSessions for_answers(LiveSessions& chats);

  // Tells other devices of a session that waits, or waits no more.
  Json news_of(const std::string& session) const {
    return {{"sessionId", session}, {what, revision}};
  }
};

}  // namespace brask
