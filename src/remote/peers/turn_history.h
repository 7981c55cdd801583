// read_history_page: a part of another device's session, which never begins in the middle of a
// turn.
#pragma once

#include <functional>

#include "remote/protocol/stream_records.h"

namespace brask {

// Reads one page of that device's stream.
using ReadStreamPage = std::function<StreamPage(const StreamReadRequest&)>;

// As much as it takes to have the oldest turn whole. A host that knows turns sends one at a time,
// and each part of it is checked against the others. `knows_turns` says that it did so before. A
// page of another epoch than the request's is given back as it is. Throws Failure.
StreamPage read_history_page(const ReadStreamPage& read, const StreamReadRequest& request,
                             bool knows_turns);

// For the newest turn, or the one to which `before_turn` leads.
TurnHistoryRequest turn_request(std::optional<std::uint64_t> before_turn = std::nullopt);

}  // namespace brask
