// handoff: what an agent leaves for the one that goes on in a new chat. It goes with the chat's
// first message, as the words of another agent and not of the user.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "agent/turn/kernel_extension.h"
#include "sessions/store/session_store.h"

namespace brask {

// Gives the file that has it. Throws Failure when the chat is gone.
std::filesystem::path leave_handoff(SessionStore& store, const std::string& session_id,
                                    const SessionScope& scope, const std::string& text);
// As the agent reads it; nothing when there is none.
std::optional<std::string> handoff_for(SessionStore& store, const std::string& session_id,
                                       const SessionScope& scope);

// Tells it the agents of our own. The store has to outlive what comes back.
std::shared_ptr<KernelExtension> handoff_extension(SessionStore& store);

}  // namespace brask
