// run_watched: an unattended turn whose work is followed while it goes on.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "chat/live/unattended_turn.h"
#include "work/chief/records/delegations.h"

namespace brask {

struct TurnListener {
  // The agent has said something.
  std::function<void(std::string_view text)> said;
  // Something has happened since the last time: at most once in two seconds.
  std::function<void(const DelegationProgress& progress)> active;
  // Asked every ten seconds. When it says no, the turn is cancelled.
  std::function<bool()> may_go_on;
};

// As run_unattended().
TurnResult run_watched(const FindConversation& find, const EventBus& events,
                       const std::string& session_id, ConversationPrompt prompt,
                       const TurnListener& listener);

// What the events of a turn say of how it goes. Returns whether they say anything new.
bool follow_progress(DelegationProgress& progress, const HostEvent& event, bool is_external);

}  // namespace brask
