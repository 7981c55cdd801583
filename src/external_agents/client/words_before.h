// What we tell an agent before the words of the user, in the same prompt. Agents that repeat what
// they were told repeat it as well.
#pragma once

#include <string_view>

namespace brask {

inline constexpr std::string_view kContextTag = "brask_session_context";
inline constexpr std::string_view kPriorHistoryTag = "brask_prior_conversation_history";

// The prompt without that. One that has none of it stays as it is.
std::string_view without_words_before(std::string_view prompt);

}  // namespace brask
