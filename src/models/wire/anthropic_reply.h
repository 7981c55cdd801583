// Replies of services that speak the Messages format, whole and streamed.
#pragma once

#include <map>

#include "models/wire/reply_size.h"
#include "models/wire/wire_service.h"

namespace brask {

// A whole message. Throws AttemptError when it is unfinished.
ModelReply read_anthropic_message(const Json& message);

class StreamedAnthropicMessage final : public StreamedReply {
 public:
  StreamedAnthropicMessage(StreamWatchdog& watchdog, const EventSink& on_event)
      : watchdog_(watchdog), on_event_(on_event) {}

  void take(const Json& event) override;
  State state() const override { return stopped_ ? State::complete : State::open; }
  ModelReply told() const override;
  ModelReply finish(bool closed) override;

 private:
  struct Block {
    Json value;
    std::map<std::string, std::string> texts = {};  // that grow, by the names of their members
    std::optional<std::string> input = {};          // of a tool, while it is being written
  };

  void take_message(const Json& message);
  void begin_block(const Json& event, std::uint64_t place);
  void take_delta(const Json& delta, std::uint64_t place);
  void take_input(const Json& piece, std::uint64_t place);
  void end_block(std::uint64_t place);
  void stop();

  StreamWatchdog& watchdog_;
  const EventSink& on_event_;
  ReplySize size_;
  JsonObject message_;  // without its usage
  std::optional<ReplyUsage> usage_;
  std::map<std::uint64_t, Block> blocks_;
  bool stopped_ = false;
};

}  // namespace brask
