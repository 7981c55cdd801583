// The sessions in which an agent waits for the user, as his other devices hear of them.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "remote/host/host_commands.h"

namespace brask {

struct WaitingSession {
  static constexpr const char* kEvent = "session-interaction-changed";

  std::string session;
  std::string what;  // how other devices call the revision of what it waits for

  Json news(std::uint64_t revision) const { return {{"sessionId", session}, {what, revision}}; }
  auto operator<=>(const WaitingSession&) const = default;
};

// With their revisions. Those of all windows.
using WaitingSessions = std::map<WaitingSession, std::uint64_t>;
WaitingSessions waiting_sessions(const PeerHost& host);

}  // namespace brask
