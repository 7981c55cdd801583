// MessageReader: the texts of the messages that come through a pipe or a socket.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/async/wait.h"

namespace brask::search::protocol {

// Where one message ends and the next begins.
enum class Framing {
  lines,    // sockets: one message a line; blank lines mean nothing
  headers,  // pipes: each behind "Content-Length: {}" and an empty line
};

// What to write for a message.
std::string framed(std::string_view message, Framing framing);

// A source for wait_any. Half a message survives a wait that something else won.
class MessageReader {
 public:
  struct End {};
  using Message = std::variant<std::string, End>;

  // A message may have `limit` bytes. Memory is taken as they come, not as they are
  // announced.
  MessageReader(int descriptor, Framing framing, std::size_t limit = std::size_t(1) << 30);

  // With headers, the message `null` is an end too. Throws std::system_error, and Failure
  // for what is no message: then nobody can tell any more where the next one begins.
  std::optional<Message> try_take();
  Wake wake() const { return ready::to_read(descriptor_).wake(); }

 private:
  bool fill();
  void gather(std::size_t most);
  std::optional<Message> end_line();
  Message end_message();
  void read_header(std::string_view line);

  const int descriptor_;
  const Framing framing_;
  const std::size_t limit_;
  std::vector<char> buffer_;
  std::string_view buffered_;  // what is not yet taken from the buffer
  bool ended_ = false;
  std::string part_;                   // of the line or message that is being read
  std::optional<std::size_t> length_;  // that the headers gave
  bool in_message_ = false;            // and their empty line has passed
};

}  // namespace brask::search::protocol
