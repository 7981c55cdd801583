/*
 * Reads into a fixed buffer and cuts it at line feeds, gathering an unfinished line in line_ from
 * one call to the next. More is read only when the buffer is used up.
 */
#include "base/rpc/line_reader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/async/descriptor.h"

namespace brask {

LineReader::LineReader(int descriptor, std::size_t limit)
    : descriptor_(descriptor), limit_(limit), buffer_(64 * 1024) {}

std::optional<LineReader::Line> LineReader::try_take() {
  while (begin_ < end_ || fill()) {
    const char* const from = buffer_.data() + begin_;
    const std::size_t available = end_ - begin_;
    const auto* feed = static_cast<const char*>(std::memchr(from, '\n', available));
    const std::size_t length = feed ? static_cast<std::size_t>(feed - from) : available;
    begin_ += length + (feed ? 1 : 0);

    if (skipping_) {
      skipping_ = !feed;
    } else if (line_.size() + length > limit_) {
      // line_ may already hold up to limit_ bytes, so the piece is capped here and the whole is
      // cut again below. With a limit of 8, "1234567" and then "89" gives TooLong.
      line_.append(from, std::min(length, TooLong::kMostBytes));
      skipping_ = !feed;
      return TooLong{std::exchange(line_, std::string()).substr(0, TooLong::kMostBytes)};
    } else {
      line_.append(from, length);
      if (feed) return std::exchange(line_, std::string());
    }
  }
  if (!ended_) return std::nullopt;
  // Handed out once; the next call finds line_ empty and gives End.
  if (!line_.empty()) return std::exchange(line_, std::string());
  return End();
}

// Reads what is there without waiting; false when there is nothing, for now or for good.
bool LineReader::fill() {
  if (ended_ || !ready::to_read(descriptor_).try_take()) return false;
  begin_ = 0;
  end_ = read_some(descriptor_, buffer_);
  ended_ = end_ == 0;
  return !ended_;
}

}  // namespace brask
