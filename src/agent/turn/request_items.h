// What of a session's history the next request to the model carries, and how much that is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/turn_log.h"

namespace brask {

// The conversation as it is now, without images that the service has refused.
ModelContext visible_context(const SessionCore& session);
// What each of its items says.
std::vector<std::string> visible_texts(const SessionCore& session);
// Whether one of them has the text.
bool is_in(const std::vector<std::string>& texts, std::string_view text);

// Whether the service says that it refuses images, and there are some that it hasn't taken yet.
bool refuses_new_images(const SessionCore& session, const ModelError& error);

// Leaves out from now on the images that the service hasn't taken yet, if the failure may be about
// them: it would refuse every request that has them. False when it has taken all.
bool note_refused_images(const TurnLog& turn, const ModelError& error);

// Whether the service may take the conversation without what it has sealed itself, which is how it
// is sent from now on.
bool drop_refused_seals(SessionCore& session, const ModelError& error);

// The same as a service takes it: every call answered, no more images than it allows, and what
// was folded once still folded.
WireItems items_to_send(SessionCore& session);

// Makes some room in a request without losing anything that was said: shortens what tools have
// answered, but for the last `recent` items. False when there was nothing to shorten.
bool fold_outputs(SessionCore& session, WireItems& items, std::size_t recent = 8);

// In tokens. The last request that the service has counted makes it more exact.
std::uint64_t size_of(const SessionCore& session, const WireItems& items,
                      const std::optional<CompactionUsageCheckpoint>& last = {});

// Takes out images that are too many, or too large, for one request: see enforce_image_budget().
std::uint64_t keep_to_image_budget(const SessionCore& session, WireItems& items,
                                   std::uint64_t left_out);

}  // namespace brask
