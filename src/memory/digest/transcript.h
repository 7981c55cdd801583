// What of a conversation is shown to the model that looks for lasting facts in it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "memory/records/withdrawn_fact.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

struct DigestBatch {
  std::uint64_t through_turn = 0;             // the last turn that is in it
  std::string transcript;                     // empty when nothing was said
  std::vector<WithdrawnFact> withdrawn = {};  // what it was to be without
  std::vector<std::pair<std::string, WordMarks>> turns =
      {};  // the ids of those in it, and their words

  // The first that has most of its words.
  std::string turn_that_tells(std::string_view fact) const;
};

// The next finished turns behind `after`, as far as they fit. Without thoughts, without what other
// agents say, without secrets, and without what holds no longer.
std::optional<DigestBatch> next_batch(const std::vector<DialogTurnData>& turns,
                                      std::optional<std::uint64_t> after,
                                      const std::vector<WithdrawnFact>& withdrawn = {});

// Without those that the user has told anew since.
std::vector<WithdrawnFact> still_withdrawn(std::vector<WithdrawnFact> facts,
                                           const std::vector<DialogTurnData>& turns);

// Whether a text seems to hold a key, a password or the like.
bool looks_sensitive(std::string_view text);

}  // namespace brask
