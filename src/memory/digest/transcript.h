// What of a conversation is shown to the model that looks for lasting facts in it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

struct DigestBatch {
  std::uint64_t through_turn = 0;  // the last turn that is in it
  std::string transcript;          // empty when nothing was said
};

// The next finished turns behind `after`, as far as they fit. Without thoughts, without what other
// agents say, and without secrets.
std::optional<DigestBatch> next_batch(const std::vector<DialogTurnData>& turns,
                                      std::optional<std::uint64_t> after);

// All that the user and the agent have said in a turn.
std::string said_in(const DialogTurnData& turn);

// Whether a text seems to hold a key, a password or the like.
bool looks_sensitive(std::string_view text);

}  // namespace brask
