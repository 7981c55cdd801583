// Server-sent events: the text/event-stream format.
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/deadline.h"
#include "base/failure.h"
#include "base/net/http_client.h"

namespace brask {

struct ServerEvent {
  std::string name = "message";
  std::string data = {};
  std::string id = {};  // of this event or the last one that had any
  std::optional<Duration> retry = {};
};

// The stream is no text, or an event is too large to hold.
struct EventStreamError : Failure {
  explicit EventStreamError(const std::string& text, bool too_large = false)
      : Failure(text), too_large(too_large) {}
  const bool too_large;
};

// What to make of a stream that isn't quite right.
enum class EventStreamRules {
  strict,   // text that isn't UTF-8 is an error, and an event that the end cuts short doesn't count
  lenient,  // such text is mended, and the end of the stream ends its last event
};

// Takes bytes in pieces of any size. Events without data don't count.
class EventStreamParser {
 public:
  static constexpr std::size_t kLargestEvent = 16 * 1024 * 1024;

  explicit EventStreamParser(EventStreamRules rules = EventStreamRules::strict) : rules_(rules) {}

  // Throws EventStreamError.
  void feed(std::string_view bytes);
  // There are no more.
  void finish();

  std::optional<ServerEvent> next();

 private:
  void end_line(std::string_view line);
  void end_event();

  const EventStreamRules rules_;
  std::string line_;  // the beginning of one that the next piece goes on with
  bool first_line_ = true;
  bool after_return_ = false;  // a line feed right after it is part of the same line end
  ServerEvent event_;
  std::deque<ServerEvent> events_;
};

// The events of a reply, as a source: the next one, or nothing at the end. Throws
// HttpError and EventStreamError.
class EventStream {
 public:
  explicit EventStream(const HttpReply& reply, EventStreamRules rules = EventStreamRules::strict)
      : body_(reply.body()), parser_(rules) {}

  std::optional<std::optional<ServerEvent>> try_take();
  Wake wake() const { return body_.wake(); }

 private:
  HttpReply::Body body_;
  EventStreamParser parser_;
};

}  // namespace brask
