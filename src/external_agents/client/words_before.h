// What we tell an agent before the words of the user, in the same prompt. Agents that repeat what
// they were told repeat it as well.
#pragma once

#include <string_view>

namespace brask {

// The prompt without what we have put there. One that has none of it stays as it is.
std::string_view without_words_before(std::string_view prompt);

}  // namespace brask
