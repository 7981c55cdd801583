#include "external_agents/client/words_before.h"

#include <string>

#include "base/text/trim.h"

namespace brask {

namespace {

// Cuts a block off the beginning. False when there is none.
bool cut_block(std::string_view& text, std::string_view tag) {
  const std::string name(tag);
  const std::string_view rest = trim_start(text);
  const std::string end = "</" + name + ">";
  const std::size_t at = rest.find(end);
  if (!rest.starts_with("<" + name + ">") || at == rest.npos) return false;
  text = trim_start(rest.substr(at + end.size()));
  // The line that leads from the context to what the user has said.
  if (text.starts_with("Respond directly to the user's message below")) {
    const std::size_t line = text.find('\n');
    text = line == text.npos ? std::string_view() : trim_start(text.substr(line));
  }
  return true;
}

}  // namespace

std::string_view without_words_before(std::string_view prompt) {
  while (cut_block(prompt, "brask_session_context") || cut_block(prompt, "brask_handoff") ||
         cut_block(prompt, "brask_prior_conversation_history")) {
  }
  return prompt;
}

}  // namespace brask
