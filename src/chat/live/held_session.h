// LiveSessionHold: what keeps turns out of the conversations while they are put back.
#pragma once

#include "changes/rewind/session_hold.h"
#include "chat/live/live_sessions.h"

namespace brask {

class LiveSessionHold : public SessionHold {
 public:
  // Whether anything waits for its turn in the session, besides what the session itself knows of.
  using HasWaiting = std::function<bool(const std::string& session_id)>;

  // Both have to outlive it. `engine_sessions` has a directory for each session.
  LiveSessionHold(LiveSessions& sessions, const std::filesystem::path& engine_sessions,
                  HasWaiting has_waiting)
      : sessions_(sessions),
        engine_sessions_(engine_sessions),
        has_waiting_(std::move(has_waiting)) {}

  std::unique_ptr<Held> try_hold(const std::string& session_id) override;

 private:
  LiveSessions& sessions_;
  const std::filesystem::path& engine_sessions_;
  const HasWaiting has_waiting_;
};

}  // namespace brask
