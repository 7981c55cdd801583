// serve_connection: one client, from its first request to its last answer.
#pragma once

#include "search/index/app_error.h"
#include "search/protocol/message_reader.h"
#include "search/server/daemon_service.h"

namespace brask::search {

// The client has hung up before all was written.
struct ClientGone : AppError {
  ClientGone();
};

// Searches and globs run side by side and are answered as they end. Everything else waits for
// them, and is answered before the next request is read.
//
// Returns when the client sends no more, or the service is ending, and all answers are written.
// Throws std::system_error or Failure for what is no request, also when all before it is
// answered; and at once when nobody reads the answers, which ends the searches.
void serve_connection(DaemonService& service, int input, int output, protocol::Framing framing);

}  // namespace brask::search
