// Gemini: the generateContent format, in which a conversation is a list of contents with
// parts. Results of tools are told by the names of the tools, too.
#pragma once

#include "models/wire/wire_service.h"

namespace brask {

class Gemini final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override;
  // Ids are those of the digest: "Read::call_1".
  Json tool_result(std::string_view call_id, std::string_view output) const override;
  void append_note(WireItems& items, std::string_view model, std::string_view text) const override;
  std::size_t pair_calls(WireItems& items, std::string_view result) const override;
  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override;

  std::string endpoint(const CorvaleConfig& config) const override;
  HttpHeaders headers(const CorvaleConfig& config,
                      const std::optional<std::string>& api_key) const override;
  Json body(const ModelRequest& request) const override;
  std::string_view conversation_member() const override { return "contents"; }
  std::optional<ReportedError> error_in(const Json& event) const override;
  ModelReply read(const Json& reply) const override;
  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override;
};

}  // namespace brask
