/*
 * Turns what the kernel reports of a session into named events for the application, and records
 * them in the journal on the way. order_ is held from before the projection until the events are
 * out, so threads cannot mix their events. A completed turn goes to store_turn_ before its end is
 * told.
 */
#include "chat/event_bridge.h"

#include "base/async/cancel.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"

namespace brask {

void DaemonEventBridge::emit(KernelEvent event) {
  // An event counts also when the work it tells of was cancelled.
  const CancelShield shield;
  const auto in_order = order_.lock();
  const auto* end = std::get_if<kernel::TurnFinished>(&event);
  if (end && end->status == "completed") {
    // Read before the projection gets the event, and its lock is released again before store_turn_
    // runs.
    const std::uint64_t index = projection_.lock()->turn_index();
    try {
      store_turn_(end->turn_id, index, static_cast<std::uint64_t>(unix_milliseconds()));
    } catch (const std::exception& error) {
      // The application still hears of the end when storing fails.
      log_warning("chat", "Cannot persist completion for " + end->turn_id + ": " + error.what());
    }
  }
  publish(projection_.lock()->project(std::move(event)));
}

void DaemonEventBridge::turn_dropped(const std::string& turn_id) {
  const CancelShield shield;
  const auto in_order = order_.lock();
  std::vector<HostEvent> told = {
      {"agentic://dialog-turn-cancelled", {{"sessionId", session_id_}, {"turnId", turn_id}}}};
  {
    const auto projection = projection_.lock();
    // While another turn is active the session must not be shown as idle.
    if (projection->active_turn().empty()) {
      for (HostEvent& it : projection->idle(turn_id)) told.push_back(std::move(it));
    }
  }
  publish(std::move(told));
}

void DaemonEventBridge::publish(std::vector<HostEvent> events) {
  for (HostEvent& event : events) {
    record_and_attach(*journal_, event.name, event.payload);
    events_.emit(event.name, std::move(event.payload));
  }
}

void DaemonEventBridge::expect(std::string turn_id, TurnMetadata metadata) {
  projection_.lock()->expect(std::move(turn_id), std::move(metadata));
}

}  // namespace brask
