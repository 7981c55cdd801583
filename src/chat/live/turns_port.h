// DaemonTurnsPort: has the turns of a chat stored as the user sees them.
#pragma once

#include <memory>
#include <string>

#include "agent/turn/kernel_ports.h"
#include "base/rpc/event_bus.h"
#include "chat/events/event_bridge.h"
#include "sessions/store/session_turns.h"

namespace brask {

class DaemonTurnsPort : public TurnsPort {
 public:
  // `bridge` knows what the application has said about a turn. The turns have to outlive this.
  DaemonTurnsPort(SessionTurns& turns, std::string session_id, SessionScope scope, EventBus events,
                  std::shared_ptr<const DaemonEventBridge> bridge)
      : turns_(turns),
        session_id_(std::move(session_id)),
        scope_(std::move(scope)),
        events_(std::move(events)),
        bridge_(std::move(bridge)) {}

  std::optional<std::uint64_t> begin(const kernel::TurnStarted& turn,
                                     const SessionTree& history) override;
  void end(const TurnReceipt& turn, const SessionTree& history) override;

 private:
  SessionTurns& turns_;
  const std::string session_id_;
  const SessionScope scope_;
  const EventBus events_;
  const std::shared_ptr<const DaemonEventBridge> bridge_;
};

}  // namespace brask
