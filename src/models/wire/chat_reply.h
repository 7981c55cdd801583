// Replies of chat completions services, whole and streamed.
#pragma once

#include <map>

#include "models/wire/reply_size.h"
#include "models/wire/wire_service.h"

namespace brask {

// Nothing when the service tells none.
std::optional<ReplyUsage> parse_chat_usage(const Json& usage);

// A reply that came whole. Throws AttemptError when it is unfinished.
ModelReply read_chat_reply(const Json& reply);

// Entries of a list that comes in pieces. One that names the place of an earlier entry
// continues it.
class StreamedList {
 public:
  void merge(const Json& pieces);
  bool empty() const { return entries_.empty(); }
  JsonArray take();

 private:
  struct Entry {
    Json value;
    // Texts that grow, by the names of their members.
    std::map<std::string, std::string> texts = {};
  };
  std::vector<Entry> entries_;
};

class StreamedChatReply final : public StreamedReply {
 public:
  StreamedChatReply(StreamWatchdog& watchdog, const EventSink& on_event)
      : watchdog_(watchdog), on_event_(on_event) {}

  void take(const Json& event) override;
  State state() const override { return stop_reason_ ? State::ended : State::open; }
  ModelReply told() const override { return {.usage = usage_, .model = model_}; }
  ModelReply finish(bool closed) override;

 private:
  struct ToolCall {
    std::string id;
    std::string name;
    std::string arguments;
    JsonObject others;
  };

  void take_delta(const Json& delta);
  void take_reasoning(const Json& delta);
  void end_reasoning();
  void take_tool_call(const Json& piece, std::uint64_t place);
  ToolCall& call_for(const Json& piece, std::uint64_t place);
  Json message();

  StreamWatchdog& watchdog_;
  const EventSink& on_event_;
  ReplySize size_;
  std::string text_;
  std::string reasoning_;
  bool is_reasoning_ = false;  // it has begun, and nothing else has come since
  StreamedList reasoning_details_;
  // By the index that the service gives; some give the same to several, one after the other.
  std::map<std::pair<std::uint64_t, std::size_t>, ToolCall> calls_;
  std::string refusal_;  // in the model's words
  std::optional<std::string> model_;
  std::optional<std::string> stop_reason_;
  std::optional<ReplyUsage> usage_;
};

}  // namespace brask
