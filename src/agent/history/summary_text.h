// What a model is given to sum up a conversation, and what it sees of the summary later.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "agent/history/branch_facts.h"
#include "agent/history/user_words.h"
#include "models/wire/model_call.h"

namespace brask {

// The conversation as plain text: what was said, and which tools were called with what
// result. Throws Failure when the items can't be read.
std::string serialize_for_summary(const WireItems& items, ProviderKind kind);

// Asks for a summary of the conversation. A summary of what came before it, if there is
// one, is to be brought up to date.
std::string summary_prompt(std::string_view conversation, std::string_view previous_summary);

// Stands in a conversation for all that was summed up. It repeats facts of the manifest of up to
// `most_fact_tokens`, and has what must stay as the user has said it.
Json summary_item(ProviderKind kind, std::string_view summary,
                  const std::optional<CompactionManifest>& manifest, std::uint64_t most_fact_tokens,
                  const UserWords& words = {});

}  // namespace brask
