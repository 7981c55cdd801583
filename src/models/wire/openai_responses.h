// OpenAiResponses: the Responses format, in which every call, result and thought of a
// conversation is an item of its own.
#pragma once

#include "models/wire/wire_service.h"

namespace brask {

// Declares no data of its own, and its methods are const. The conversation that append_note and
// pair_calls change belongs to the caller, who passes it in by reference.
class OpenAiResponses final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override;
  Json tool_result(std::string_view call_id, std::string_view output) const override;
  void append_note(WireItems& items, std::string_view model, std::string_view text) const override;
  // Changes the items in place and returns a count. The given text stands in as the result of
  // calls that have none.
  std::size_t pair_calls(WireItems& items, std::string_view result) const override;
  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override;

  std::string endpoint(const CorvaleConfig& config) const override;
  HttpHeaders headers(const CorvaleConfig& config,
                      const std::optional<std::string>& api_key) const override;
  // An empty optional means that no such header is to be sent.
  std::optional<std::string> session_header(const CorvaleConfig& config,
                                            const std::string& endpoint) const override;
  Json body(const ModelRequest& request) const override;
  // The name of the body member that holds the conversation, here "input".
  std::string_view conversation_member() const override { return "input"; }
  std::optional<std::string> rejected_member(std::string_view error) const override;
  std::optional<ReportedError> error_in(const Json& event) const override;
  ModelReply read(const Json& reply) const override;
  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override;
};

}  // namespace brask
