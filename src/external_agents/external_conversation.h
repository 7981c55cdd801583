// Chats with the agents of other programs, for all who speak with a Conversation: queues, windows,
// workers, schedules.
#pragma once

#include "chat/live/conversation.h"
#include "external_agents/external_sessions.h"

namespace brask {

// For FindConversation::add(). Both have to outlive it.
FindConversation::Find external_conversations(ExternalSessions& sessions, SessionStore& store);

}  // namespace brask
