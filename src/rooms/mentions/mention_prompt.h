// What an agent in a room gets to read, and what others get to read of its answer.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "rooms/messages/mention_jobs.h"
#include "rooms/store/rooms.h"

namespace brask {

// A text of another member between marks that he can't know, so that the agent can tell it from
// what it is told to do.
std::string wrap_untrusted_peer_message(std::string_view room_id, std::string_view sender_device_id,
                                        std::string_view sender_name, SenderRole claimed_role,
                                        std::string_view body);

// The message that mentions the agent, with what was said before it in its thread.
std::string mention_prompt(Rooms& rooms, const TriggeredMention& mention);

// An agent's answer without the session's id, and without paths of this machine.
std::string scrub_agent_reply(std::string text, const std::string& session_id,
                              const std::vector<std::filesystem::path>& paths);

// Each `what` becomes `with`.
void replace_all(std::string& text, std::string_view what, std::string_view with);

}  // namespace brask
