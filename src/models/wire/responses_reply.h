// Replies of Responses services, whole and streamed.
#pragma once

#include <map>
#include <set>

#include "models/wire/reply_size.h"
#include "models/wire/wire_service.h"

namespace brask {

// A response object. Throws AttemptError when it is unfinished.
ModelReply read_response(const Json& response);

class StreamedResponse final : public StreamedReply {
 public:
  StreamedResponse(StreamWatchdog& watchdog, const EventSink& on_event)
      : watchdog_(watchdog), on_event_(on_event) {}

  void take(const Json& event) override;
  State state() const override { return response_ ? State::complete : State::open; }
  ModelReply told() const override { return {.model = model_}; }
  ModelReply finish(bool closed) override;

 private:
  void take_text(const Json& event, StreamEvent::Kind kind);
  void begin_item(const Json& item, std::uint64_t place);
  void open_call(std::uint64_t place);
  void end_item(const Json& item, std::uint64_t place);
  void take_arguments(const Json& event, std::uint64_t place);
  void note_arguments(const Json& call, std::uint64_t place);
  void refuse_calls_without_theirs(JsonArray& items);
  void end(const Json& event);

  StreamWatchdog& watchdog_;
  const EventSink& on_event_;
  ReplySize size_;
  std::map<std::uint64_t, Json> items_;  // those that are finished, by their places
  std::set<std::uint64_t> open_calls_;
  std::map<std::uint64_t, std::string> pieces_;  // of the arguments of calls, by their places
  std::set<std::string> arguments_;              // that any call was told to have
  std::string text_;                             // since the last item that is finished
  std::optional<std::string> model_;
  std::optional<Json> response_;
};

}  // namespace brask
