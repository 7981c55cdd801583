// run_watched: an errand whose work is followed while it goes on.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "chat/queues/errands.h"
#include "work/chief/records/delegations.h"

namespace brask {

// What an ErrandListener hears comes from another task.
struct TurnListener : ErrandListener {
  // The agent has said something.
  std::function<void(std::string_view text)> said;
  // Something has happened since the last time: at most once in two seconds.
  std::function<void(const DelegationProgress& progress)> active;
  // Asked every ten seconds. When it says no, the errand is cancelled.
  std::function<bool()> may_go_on;
};

// As Errands::run().
TurnResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                       ConversationPrompt prompt, const TurnListener& listener);

// What the events of a turn say of how it goes. Returns whether they say anything new.
bool follow_progress(DelegationProgress& progress, const HostEvent& event, bool is_external);

}  // namespace brask
