// The bridge: a client that speaks over pipes, as to a server of its own, uses the one that all
// clients of a repository share.
#pragma once

#include "search/protocol/requests.h"

namespace brask::search {

// Messages are framed by headers. The client's greeting is answered at once, and the server
// found or started behind its back. When that fails, every request is refused with the reason.
// When the server is lost, so is what it has left unanswered, and the next request gets another
// server.
//
// Returns when the client has had enough, and all that it asked for is answered; the server
// goes on. Throws Failure for messages that make no sense, and std::system_error when the client
// doesn't listen any more.
void serve_managed_stdio_bridge(const protocol::OpenRepoParams& params, int input, int output);

}  // namespace brask::search
