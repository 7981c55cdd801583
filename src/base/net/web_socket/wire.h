// WebSocketWire: the protocol on one connection, without waits and locks. For web_socket.cpp alone.
#pragma once

#include <wslay/wslay.h>

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/net/web_socket/web_socket.h"

namespace brask {

class WebSocketWire {
 public:
  WebSocketWire(std::unique_ptr<ByteStream> stream, WebSocket::Side side, std::string received,
                const WebSocketSettings& settings);
  WebSocketWire(const WebSocketWire&) = delete;
  WebSocketWire& operator=(const WebSocketWire&) = delete;
  ~WebSocketWire();

  // Sends what it can, and reads until there is a message or nothing has come.
  void exchange();
  // Sends what it can.
  void flush();

  void put(std::string_view data, std::uint8_t opcode);
  // Nothing that comes from then on is a message.
  void close(int code, std::string_view reason);
  std::uint64_t ping();

  std::optional<WebSocket::Message> take();
  // Whether nothing waits to be written, and whether nothing was lost either.
  bool is_idle() const { return written_ == writing_.size() && output_.empty(); }
  bool has_sent_all() const { return is_idle() && !output_fault_; }
  bool was_answered(std::uint64_t ping) const { return answered_ >= ping; }
  bool has_ended() const { return ended_; }
  // Why no more messages can come, and why nothing can go out.
  const std::optional<std::string>& fault() const { return fault_; }
  std::optional<std::string> output_fault() const;

  // Grows with everything that may concern those who wait for something else here.
  std::uint64_t revision() const { return revision_; }
  Wake wake() const;
  Wake output_wake() const;

 private:
  bool refill();
  void read_frames();
  void keep_alive();
  void take_control(const wslay_event_on_msg_recv_arg& frame);
  void fail(const std::string& text);
  void cut_output(const std::string& fault);
  void queue(std::string_view data, std::uint8_t opcode);

  const std::unique_ptr<ByteStream> stream_;
  const WebSocketSettings settings_;
  wslay_event_context_ptr frames_ = nullptr;

  std::string input_;  // read, but not yet looked at
  std::size_t used_ = 0;
  WebSocket::Message message_;  // as much of it as has come
  bool in_message_ = false;     // and not in a ping between its parts
  bool too_large_ = false;
  std::deque<WebSocket::Message> messages_;

  std::string output_;
  std::string writing_;  // stays where it is until it is written
  std::size_t written_ = 0;
  int unread_answers_ = 0;

  Deadline next_ping_;
  Deadline answer_due_ = kNever;  // while we wait for a sign of life
  Deadline output_due_ = kNever;  // while something waits to be taken
  std::uint64_t pings_ = 0;
  std::uint64_t answered_ = 0;

  bool has_heard_goodbye_ = false;
  std::optional<std::string> fault_;
  std::optional<std::string> output_fault_;  // why something was lost
  bool is_cut_ = false;
  bool leaving_ = false;
  bool ended_ = false;
  bool has_more_ = false;  // to read at once
  std::uint64_t revision_ = 0;
};

}  // namespace brask
