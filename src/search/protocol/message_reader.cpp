/*
 * Cuts the bytes of a descriptor into messages. try_take has fill read a bufferful, gather move
 * bytes from there to part_, and end_line or end_message make a message of part_ once it is whole.
 * With headers, lines are read until an empty one sets in_message_, then length_ bytes are counted
 * off, and lines begin again. All progress is kept in members, so a call that returns nothing can
 * be followed by another that goes on from there.
 */
#include "search/protocol/message_reader.h"

#include <algorithm>
#include <utility>

#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask::search::protocol {

namespace {

constexpr std::string_view kLength = "Content-Length";
constexpr std::size_t kLongestHeader = 8 * 1024;

std::size_t read_length(std::string_view text) {
  if (const auto length = parse_number<std::size_t>(text)) return *length;
  const std::string_view digits = text.substr(text.starts_with('+') ? 1 : 0);
  // Digits alone that didn't parse must be too large, as 18446744073709551616 is for 64 bits; a
  // lone "+" leaves no digits and counts as invalid.
  const bool is_number = !digits.empty() && std::ranges::all_of(digits, is_digit);
  throw Failure("protocol error: invalid Content-Length header: " +
                std::string(text.empty() ? "cannot parse integer from empty string"
                            : is_number  ? "number too large to fit in target type"
                                         : "invalid digit found in string"));
}

}  // namespace

std::string framed(std::string_view message, Framing framing) {
  std::string text;
  if (framing != Framing::lines) {
    // The length is in bytes, not characters: "é" is announced as 2.
    text.append(kLength).append(": ").append(std::to_string(message.size())).append("\r\n\r\n");
  }
  text.append(message);
  if (framing == Framing::lines) text += '\n';
  return text;
}

MessageReader::MessageReader(int descriptor, Framing framing, std::size_t limit)
    : descriptor_(descriptor), framing_(framing), limit_(limit), buffer_(64 * 1024) {}

std::optional<MessageReader::Message> MessageReader::try_take() {
  for (;;) {
    // This comes before asking for more bytes, or a message of length 0 would wait for whatever
    // follows it.
    if (in_message_ && part_.size() == *length_) return end_message();
    if (buffered_.empty() && !fill()) break;
    if (in_message_) {
      gather(*length_ - part_.size());
      continue;
    }
    const std::size_t feed = buffered_.find('\n');
    gather(feed);
    const std::size_t most = framing_ == Framing::lines ? limit_ : kLongestHeader;
    // Checked whether or not the newline has come, so an endless line is stopped within one
    // bufferful of the limit. A '\r' before the newline counts too.
    if (part_.size() > most) {
      throw Failure("protocol error: line of more than " + std::to_string(most) + " bytes");
    }
    if (feed == std::string_view::npos) continue;
    buffered_.remove_prefix(1);
    if (auto message = end_line()) return message;
  }
  if (!ended_) return std::nullopt;
  if (in_message_) throw Failure("io error: failed to fill whole buffer");
  if (framing_ == Framing::lines) {
    // The last line needs no newline. It leaves part_ empty, so the next call finds a blank line
    // and returns End.
    if (auto message = end_line()) return message;
  }
  return End();
}

// Reads what is there without waiting; false when there is nothing, for now or for good.
bool MessageReader::fill() {
  if (ended_ || !ready::to_read(descriptor_).try_take()) return false;
  // buffered_ points into buffer_, so this may only run when all of it is taken; otherwise the
  // read would overwrite the rest.
  buffered_ = {buffer_.data(), read_some(descriptor_, buffer_)};
  ended_ = buffered_.empty();
  return !ended_;
}

void MessageReader::gather(std::size_t most) {
  const std::string_view bytes = buffered_.substr(0, most);
  part_ += bytes;
  buffered_.remove_prefix(bytes.size());
}

std::optional<MessageReader::Message> MessageReader::end_line() {
  std::string line = std::exchange(part_, std::string());
  if (line.ends_with('\r')) line.pop_back();
  if (!is_utf8(line)) throw Failure("io error: stream did not contain valid UTF-8");
  if (framing_ == Framing::lines) {
    return is_blank(line) ? std::nullopt : std::optional<Message>(std::move(line));
  }
  if (!line.empty()) {
    read_header(line);
  } else if (length_) {
    in_message_ = true;
  } else {
    throw Failure("protocol error: missing Content-Length header");
  }
  return std::nullopt;
}

void MessageReader::read_header(std::string_view line) {
  const std::size_t colon = line.find(':');
  // The name must match exactly, case included; other lines are passed over. If the header comes
  // twice, the later length holds.
  if (colon == std::string_view::npos || line.substr(0, colon) != kLength) return;
  length_ = read_length(trim(line.substr(colon + 1)));
  if (*length_ > limit_) {
    throw Failure("protocol error: message of " + std::to_string(*length_) + " bytes, more than " +
                  std::to_string(limit_));
  }
}

MessageReader::Message MessageReader::end_message() {
  in_message_ = false;
  // Without this the next message could do without a length of its own and would get this one's.
  length_.reset();
  std::string message = std::exchange(part_, std::string());
  if (trim(message) == "null") return End();
  return message;
}

}  // namespace brask::search::protocol
