// What was planned for another moment than the one that has come: words that have waited behind a
// turn which hasn't done its work, or a plan for the success of something that has failed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace brask {

// Ends a sentence about that plan.
inline constexpr std::string_view kLookFirst =
    "may not be done now without looking first whether it still makes sense";

// The member of a message's metadata that has what windows show beside it, such as told_late().
inline constexpr std::string_view kLateNotice = "lateNotice";

// What the model is told before such words, and the user beside them. `end` is how the turn before
// has ended: "has failed". The moments are in milliseconds since 1970.
std::string told_late(std::string_view end, std::uint64_t ended_at, std::uint64_t written_at);

}  // namespace brask
