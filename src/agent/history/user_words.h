// What the user himself has said, without what the program has put in front of it.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "agent/history/session_entry.h"

namespace brask {

struct UserWords {
  std::string text;
  std::vector<Json> images;
};

// Nothing for what others have said, remarks of the program in the user's place among them.
std::optional<UserWords> words_of_user(const WireItem& item);

// The entries whose words must stay when what stands before the entry `kept_from` is summed up: the
// message to which the work answers, with all that the user has said since, and the last images
// that he has shown, but for those in entries `without_images`.
LastingEntries lasting_entries(std::span<const SessionEntry* const> branch,
                               const std::optional<std::string>& kept_from,
                               const std::set<std::string>& without_images = {});

// What the model reads of them. Only huge texts are shortened, to that many tokens together.
UserWords lasting_words(const LastingEntries& entries,
                        const std::function<const SessionEntry*(const std::string&)>& find,
                        std::uint64_t most_tokens);

}  // namespace brask
