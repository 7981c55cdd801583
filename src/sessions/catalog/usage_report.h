// What one session has used up: its tokens by the ledger of all requests, and all else as its
// stored turns tell.
#pragma once

#include <cstdint>
#include <vector>

#include "sessions/records/dialog_turn.h"
#include "sessions/store/session_store.h"

namespace brask {

// The scope says where the session belongs, as far as it doesn't know itself. Where the ledger
// knows nothing of the session, the turns have to do for its tokens as well.
Json usage_report(const SessionMetadata& session, const std::vector<DialogTurnData>& turns,
                  const Json& ledger, const SessionScope& scope, bool includes_subagents,
                  std::uint64_t now);

}  // namespace brask
