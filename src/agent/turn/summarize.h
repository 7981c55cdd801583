// summarize: what a model makes of a conversation that has become too long for it.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "models/wire/model_call.h"

namespace brask {

struct SummaryRequest {
  const EngineSettings& config;  // of the session
  std::string_view conversation;
  std::string_view previous_summary;  // of what came before it
  std::string_view guidance;          // what it should mind besides
  std::string_view session_id;
  RejectedMembers* rejected;
  // Each costs the user something.
  std::function<void(const ModelReply&, const ModelRequest& asked)> on_reply;
  std::function<void(const SentRequest&)> on_send;
  std::function<void(const ModelRetry&)> on_retry;
};

// Whether one request is enough for it.
bool fits_into_summary_request(const EngineSettings& config, std::string_view conversation);

// Asks several times when the conversation doesn't fit into one request: each part brings
// the summary of those before it up to date. Throws ModelError and Failure, when the summary
// isn't whole too, and Cancelled at any moment.
std::string summarize(const SummaryRequest& request);

}  // namespace brask
