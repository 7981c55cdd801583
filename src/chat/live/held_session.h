// LiveSessionHold: what keeps turns out of the conversations while they are put back.
#pragma once

#include "changes/rewind/session_hold.h"
#include "chat/live/live_sessions.h"

namespace brask {

class LiveSessionHold : public SessionHold {
 public:
  // Both have to outlive it. `engine_sessions` has a directory for each session.
  LiveSessionHold(LiveSessions& sessions, const std::filesystem::path& engine_sessions)
      : sessions_(sessions), engine_sessions_(engine_sessions) {}

  std::unique_ptr<Held> try_hold(const std::string& session_id) override;

 private:
  LiveSessions& sessions_;
  const std::filesystem::path& engine_sessions_;
};

}  // namespace brask
