// Characters that a service has cut in two. JSON writes an emoji as two escapes, and where a
// stream is cut between them, one event ends a text with "\ud83d" and the next begins one with
// "\ude00". Each half by itself reads as U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Whether a text in this JSON ends with the first half of a character.
bool ends_in_character(std::string_view event);

// Moves that half to the next event, if a text there begins with the second.
void join_character(std::string& event, std::string& next);

}  // namespace brask
