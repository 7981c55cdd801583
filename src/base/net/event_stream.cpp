#include "base/net/event_stream.h"

#include <algorithm>
#include <cstdint>

#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace brask {

void EventStreamParser::feed(std::string_view bytes) {
  if (bytes.empty()) return;
  std::size_t at = std::exchange(after_return_, false) && bytes[0] == '\n' ? 1 : 0;
  // Each kind of line end is looked for once, however many lines the other ends.
  std::size_t line_feed = bytes.find('\n', at);
  std::size_t carriage_return = bytes.find('\r', at);
  while (at < bytes.size()) {
    const std::size_t end = std::min(line_feed, carriage_return);
    const std::string_view piece = bytes.substr(at, end - at);
    if (line_.size() + piece.size() + event_.data.size() > kLargestEvent) {
      throw EventStreamError("an event of the stream is too large", true);
    }
    if (end == std::string_view::npos) {
      line_ += piece;
      return;
    }
    if (line_.empty()) {
      end_line(piece);
    } else {
      line_ += piece;
      end_line(std::exchange(line_, {}));
    }
    at = end + 1;
    if (end == carriage_return) {
      after_return_ = at == bytes.size();
      if (line_feed == at) ++at;
      carriage_return = bytes.find('\r', at);
    }
    if (line_feed < at) line_feed = bytes.find('\n', at);
  }
}

void EventStreamParser::end_line(std::string_view line) {
  constexpr std::string_view kByteOrderMark = "\uFEFF";
  if (std::exchange(first_line_, false) && line.starts_with(kByteOrderMark)) {
    line.remove_prefix(kByteOrderMark.size());
  }
  if (line.empty()) return end_event();
  std::string mended;
  if (!is_utf8(line)) {
    if (rules_ == EventStreamRules::strict) throw EventStreamError("invalid UTF-8 in SSE stream");
    line = mended = to_utf8(line);
  }

  const std::string_view field = line.substr(0, line.find(':'));
  std::string_view value = line.substr(std::min(line.size(), field.size() + 1));
  if (value.starts_with(' ')) value.remove_prefix(1);
  if (field == "data") {
    event_.data.append(value) += '\n';
  } else if (field == "event") {
    event_.name = value;
  } else if (field == "id" && value.find('\0') == std::string_view::npos) {
    event_.id = value;
  } else if (field == "retry" && std::ranges::all_of(value, is_digit)) {
    if (const auto time = parse_number<std::uint32_t>(value)) {
      event_.retry = std::chrono::milliseconds(*time);
    }
  }
}

void EventStreamParser::end_event() {
  if (event_.data.size() > 1) {
    event_.data.pop_back();
    if (event_.name.empty()) event_.name = ServerEvent().name;
    events_.push_back(std::move(event_));
    event_.id = events_.back().id;
  }
  event_.data.clear();
  event_.name.clear();
  event_.retry.reset();
}

void EventStreamParser::finish() {
  if (rules_ == EventStreamRules::strict) return;
  if (!line_.empty()) end_line(std::exchange(line_, {}));
  end_event();
}

std::optional<ServerEvent> EventStreamParser::next() {
  if (events_.empty()) return std::nullopt;
  auto event = std::move(events_.front());
  events_.pop_front();
  return event;
}

std::optional<std::optional<ServerEvent>> EventStream::try_take() {
  for (;;) {
    if (auto event = parser_.next()) return std::make_optional(std::move(event));
    throw_if_cancelled();  // some servers never stop to say that they are alive
    const auto piece = body_.try_take();
    if (!piece) return std::nullopt;
    if (*piece) {
      parser_.feed(**piece);
    } else {
      parser_.finish();
      return std::make_optional(parser_.next());
    }
  }
}

}  // namespace brask
