/*
 * Puts both moments, as RFC 3339 times in whole seconds, into one fixed sentence after the given
 * end.
 */
#include "agent/turn/late_words.h"

#include "base/text/fill_in.h"
#include "base/time/rfc3339.h"

namespace brask {

std::string told_late(std::string_view end, std::uint64_t ended_at, std::uint64_t written_at) {
  const auto moment = [](std::uint64_t milliseconds) {
    const std::chrono::milliseconds since_1970(milliseconds);
    // Rounds down: 1999 milliseconds become second 1, not 2.
    return to_rfc3339_seconds(std::chrono::sys_seconds(floor<std::chrono::seconds>(since_1970)));
  };
  return fill_in(
      "[harness] The turn before {} at {}, and its work may be half done. The message below was "
      "written before that, at {}: what it asks for {}.",
      end, moment(ended_at), moment(written_at), kLookFirst);
}

}  // namespace brask
