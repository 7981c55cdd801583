#include "base/net/event_stream.h"

#include <algorithm>
#include <cstdint>

#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace brask {

void EventStreamParser::feed(std::string_view bytes) {
  while (!bytes.empty()) {
    if (std::exchange(after_return_, false) && bytes[0] == '\n') bytes.remove_prefix(1);
    const std::size_t end = bytes.find_first_of("\r\n");
    line_.append(bytes.substr(0, end));
    if (line_.size() + event_.data.size() > kLargestEvent) {
      throw EventStreamError("an event of the stream is too large");
    }
    if (end == std::string_view::npos) return;
    after_return_ = bytes[end] == '\r';
    bytes.remove_prefix(end + 1);
    end_line();
  }
}

void EventStreamParser::end_line() {
  std::string_view line = line_;
  constexpr std::string_view kByteOrderMark = "\uFEFF";
  if (std::exchange(first_line_, false) && line.starts_with(kByteOrderMark)) {
    line.remove_prefix(kByteOrderMark.size());
  }
  if (!is_utf8(line)) throw EventStreamError("invalid UTF-8 in the event stream");
  if (line.empty()) end_event();

  const std::string_view field = line.substr(0, line.find(':'));
  std::string_view value = line.substr(std::min(line.size(), field.size() + 1));
  if (value.starts_with(' ')) value.remove_prefix(1);
  if (field == "data") {
    event_.data.append(value) += '\n';
  } else if (field == "event") {
    event_.name = value;
  } else if (field == "id" && value.find('\0') == std::string_view::npos) {
    event_.id = value;
  } else if (field == "retry" &&
             std::ranges::all_of(value, [](char c) { return c >= '0' && c <= '9'; })) {
    if (const auto time = parse_number<std::uint32_t>(value)) {
      event_.retry = std::chrono::milliseconds(*time);
    }
  }
  line_.clear();
}

void EventStreamParser::end_event() {
  ServerEvent next{.id = event_.id};
  if (event_.data.size() > 1) {
    event_.data.pop_back();
    if (event_.name.empty()) event_.name = next.name;
    events_.push_back(std::move(event_));
  }
  event_ = std::move(next);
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
    const auto piece = body_.try_take();
    if (!piece) return std::nullopt;
    if (!*piece) return std::make_optional<std::optional<ServerEvent>>(std::nullopt);
    parser_.feed(**piece);
  }
}

}  // namespace brask
