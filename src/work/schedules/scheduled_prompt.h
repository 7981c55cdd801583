// ScheduledPrompt: a prompt that is sent by itself, on its way to an agent.
#pragma once

#include <string>

#include "chat/live/conversation.h"
#include "sessions/store/session_store.h"
#include "work/schedules/prompt_target.h"

namespace brask {

struct ScheduledPrompt {
  std::string run_id;  // the same whoever starts the run, and however often he tries
  std::string name;    // for people
  std::string text;
  CronJobTarget target;
};

struct AddressedPrompt {
  std::string session_id;
  ConversationPrompt prompt;
};

// Finds the session that is meant, or makes a new one. The turn has the id of the run. The agent
// may do there what it likes, in that turn alone, since nobody is there to be asked. Throws
// Failure.
AddressedPrompt address(const ScheduledPrompt& prompt, SessionStore& sessions,
                        const EventBus& events);

}  // namespace brask
