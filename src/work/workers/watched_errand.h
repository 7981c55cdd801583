// run_watched: an errand that somebody follows while it goes on.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "chat/queues/errands.h"

namespace brask {

// What an ErrandListener hears comes from another task.
struct ErrandWatcher : ErrandListener {
  // The agent has said something.
  std::function<void(std::string_view text)> said;
  // Whether an event of the errand's turns tells of progress.
  std::function<bool(const HostEvent& event)> is_progress = [](const auto&) { return false; };
  // There was progress: at most once in two seconds, and at the end.
  std::function<void()> went_on = [] {};
  // Asked every ten seconds. When it says no, the errand is cancelled.
  std::function<bool()> may_go_on = [] { return true; };
};

// As Errands::run().
TurnResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                       ConversationPrompt prompt, const ErrandWatcher& watcher);

}  // namespace brask
