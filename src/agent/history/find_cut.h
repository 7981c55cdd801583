// find_cut: where a conversation that has become too long can be cut in two.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "agent/history/session_tree.h"

namespace brask {

// The index of the first item that stays as it is; what stands before it, but for an earlier
// summary, is to be summed up. Keeps at least so many tokens if it can, and never parts a call
// of a tool from its result. When tools have just answered nothing stays but what the user has
// said since, and the index may be the number of the items. So it may be where the end alone has
// more tokens than the model takes: a message that is too long is summed up, whoever has just said
// it. Nothing when there is no place for a cut.
std::optional<std::size_t> find_cut(const ModelContext& context, ProviderKind kind,
                                    std::uint64_t keep_tokens, std::uint64_t most_tokens);

}  // namespace brask
