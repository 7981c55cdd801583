// find_cut: where a conversation that has become too long can be cut in two.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "agent/history/session_tree.h"

namespace brask {

// The index of the first item that stays as it is; what stands before it, but for an earlier
// summary, is to be summed up. At least `keep_tokens` stay if that can be, and no call of a tool is
// parted from its result.
//
// What tools have answered since the last reply stays with that: no model has seen it yet. A last
// message of more than `most_tokens` doesn't stay, whoever has said it. So the index may be the
// number of the items. Nothing when there is no place for a cut.
std::optional<std::size_t> find_cut(const ModelContext& context, ProviderKind kind,
                                    std::uint64_t keep_tokens, std::uint64_t most_tokens);

}  // namespace brask
