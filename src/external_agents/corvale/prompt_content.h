// What a client of Corvale says in a prompt, and what it is told of the cost of the answer.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/session_meta.h"
#include "external_agents/client/acp_turns.h"

namespace brask {

struct PromptContent {
  std::string text;
  std::vector<Json> images;  // as turns of the engine take them
  std::string first_words;   // of the user's own; editors put open files before them

  bool empty() const;
};
// Resources that can't be shown to a model are named; sounds are passed over.
PromptContent read_prompt(const std::vector<acp::ContentBlock>& blocks);

// What Corvale does by itself when the whole prompt asks for it.
enum class CorvaleCommand { compact, status, context };
// Looks behind the context that the application puts before what the user has typed.
std::optional<CorvaleCommand> command_in(std::string_view prompt);
// As clients offer them to the user.
std::vector<acp::AvailableCommand> corvale_commands();

// Tells what the turn has used up, from the counters before and after it.
acp::PromptResponse metered_response(acp::StopReason reason, const SessionMeta& before,
                                     const SessionMeta& after, const std::string& model);

}  // namespace brask
