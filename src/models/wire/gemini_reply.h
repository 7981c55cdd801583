// Replies of services that speak the generateContent format, whole and streamed.
#pragma once

#include "models/wire/reply_size.h"
#include "models/wire/wire_service.h"

namespace brask {

// Throws AttemptError when the reply is unfinished.
ModelReply read_gemini_reply(const Json& reply);

class StreamedGeminiReply final : public StreamedReply {
 public:
  StreamedGeminiReply(StreamWatchdog& watchdog, const EventSink& on_event)
      : watchdog_(watchdog), on_event_(on_event) {}

  void take(const Json& event) override;
  State state() const override { return stop_reason_ ? State::ended : State::open; }
  ModelReply told() const override { return {.usage = usage_, .model = model_}; }
  ModelReply finish(bool closed) override;

 private:
  // Neighbouring pieces of text are one part.
  struct Part {
    Json value;
    std::optional<std::string> text = {};
  };

  void take_part(const Json& part);
  void set_thinking(bool thinking);
  void append(const Json& part);

  StreamWatchdog& watchdog_;
  const EventSink& on_event_;
  ReplySize size_;
  std::vector<Part> parts_;
  std::optional<ReplyUsage> usage_;
  std::optional<std::string> model_;
  std::optional<std::string> stop_reason_;
  bool is_thinking_ = false;
};

}  // namespace brask
