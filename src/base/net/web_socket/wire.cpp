/*
 * Speaks the WebSocket protocol over a byte stream, with wslay doing the framing on strings in
 * memory. Bytes come from the stream into input_, pass through wslay's callbacks into message_,
 * and wait as whole messages in messages_ until take() fetches them. Frames to send go the other
 * way, through output_ and writing_ to the stream. exchange() drives both directions and keeps the
 * connection alive, while put(), close() and ping() queue a frame and try to write at once.
 * Reading and writing have faults of their own, so what has arrived can still be read when nothing
 * can go out.
 */
#include "base/net/web_socket/wire.h"

#include <algorithm>
#include <new>
#include <span>

#include "base/crypto/random.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

const std::string kLost = "The connection is lost: ";
const std::string kLeft = "The connection is closed";

// With 64 such pieces, one call of exchange() takes up to 1 MiB from the stream.
constexpr std::size_t kPiece = 16 * 1024;
// So many pieces are read before anybody else has his turn.
constexpr int kMostPieces = 64;
// So many pings are answered while the other side takes nothing: each answer stays in memory.
constexpr int kMostUnreadAnswers = 1000;

std::string_view text_of(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

WebSocketWire& wire_of(void* it) { return *static_cast<WebSocketWire*>(it); }

std::string explain(int close_code) {
  switch (close_code) {
    case WSLAY_CODE_MESSAGE_TOO_BIG:
      return "the message is too large";
    case WSLAY_CODE_INVALID_FRAME_PAYLOAD_DATA:
      return "the message is no valid text";
    default:
      return "the other side doesn't keep to the protocol";
  }
}

}  // namespace

WebSocketWire::WebSocketWire(std::unique_ptr<ByteStream> stream, WebSocket::Side side,
                             std::string received, const WebSocketSettings& settings)
    : stream_(std::move(stream)),
      settings_(settings),
      input_(std::move(received)),
      next_ping_(after(settings.ping_every)) {
  const wslay_event_callbacks callbacks = {
      .recv_callback =
          [](auto* frames, std::uint8_t* into, std::size_t size, int, void* it) {
            WebSocketWire& wire = wire_of(it);
            // used_ may not go beyond the end of input_, or copy() would throw. At the end it
            // copies nothing, and the size is 0.
            size = wire.input_.copy(reinterpret_cast<char*>(into), size, wire.used_);
            wire.used_ += size;
            if (size > 0) return static_cast<ssize_t>(size);
            // Tells wslay that the input has run out for now. Without this the -1 would count as a
            // failure.
            wslay_event_set_error(frames, WSLAY_ERR_WOULDBLOCK);
            return ssize_t{-1};
          },
      .send_callback =
          [](auto*, const std::uint8_t* bytes, std::size_t size, int, void* it) {
            // After a cut the bytes are dropped but still reported as sent, so wslay keeps nothing
            // back and is_idle() stays true.
            if (!wire_of(it).is_cut_) wire_of(it).output_ += text_of(bytes, size);
            return static_cast<ssize_t>(size);
          },
      .genmask_callback =
          [](auto*, std::uint8_t* into, std::size_t size, void*) {
            fill_random(std::as_writable_bytes(std::span(into, size)));
            return 0;
          },
      .on_frame_recv_start_callback =
          [](auto*, const auto* frame, void* it) {
            WebSocketWire& wire = wire_of(it);
            // A ping may come between two frames of one message, and its data must not get into
            // message_. Continuation frames match neither opcode below, so the kind from the first
            // frame stays.
            wire.in_message_ = !wslay_is_ctrl_frame(frame->opcode);
            if (frame->opcode == WSLAY_TEXT_FRAME) wire.message_.kind = WebSocket::Kind::text;
            if (frame->opcode == WSLAY_BINARY_FRAME) wire.message_.kind = WebSocket::Kind::binary;
          },
      .on_frame_recv_chunk_callback =
          [](auto*, const auto* piece, void* it) {
            WebSocketWire& wire = wire_of(it);
            if (!wire.in_message_ || wire.too_large_) return;
            std::string& data = wire.message_.data;
            // The subtraction can't wrap, since data grows only by pieces that fit. With a limit
            // of 100 and 90 bytes held, a piece of 10 still fits and one of 11 is too large.
            wire.too_large_ = piece->data_length > wire.settings_.most_message - data.size();
            if (!wire.too_large_) data += text_of(piece->data, piece->data_length);
          },
      .on_frame_recv_end_callback = nullptr,
      .on_msg_recv_callback =
          [](auto*, const auto* message, void* it) {
            WebSocketWire& wire = wire_of(it);
            if (wslay_is_ctrl_frame(message->opcode)) return wire.take_control(*message);
            // The message is taken out even if it is then dropped, so that the next one starts
            // empty.
            auto whole = std::exchange(wire.message_, {});
            if (!wire.too_large_ && !wire.leaving_) wire.messages_.push_back(std::move(whole));
          }};
  const auto begin = side == WebSocket::Side::client ? wslay_event_context_client_init
                                                     : wslay_event_context_server_init;
  if (begin(&frames_, &callbacks, this) != 0) throw std::bad_alloc();
  // The library would put every little piece of a message into memory of its own.
  wslay_event_config_set_no_buffering(frames_, 1);
  wslay_event_config_set_max_recv_msg_length(frames_, settings.most_message);
}

WebSocketWire::~WebSocketWire() { wslay_event_context_free(frames_); }

void WebSocketWire::exchange() {
  flush();
  int pieces = 0;
  // Stops at the first messages, so that they don't pile up while nobody takes them.
  while (messages_.empty() && pieces < kMostPieces && refill()) {
    read_frames();
    flush();
    ++pieces;
  }
  // The loop may have stopped with bytes still to read, so wake() then asks for another turn at
  // once.
  has_more_ = pieces == kMostPieces;
  if (messages_.empty()) keep_alive();
}

// False when there is nothing to look at.
bool WebSocketWire::refill() {
  if (ended_) return false;
  // What the constructor was given is looked at before the stream is read.
  if (used_ < input_.size()) return true;
  input_.resize(kPiece);
  used_ = 0;
  // Three outcomes are told apart: some bytes, nothing for now (nullopt), and 0 for the end. It
  // starts at 0 so that an exception counts as the end too; fail() has run by then, as it keeps no
  // fault once ended_ is set.
  std::optional<std::size_t> size = 0;
  try {
    size = stream_->read(input_);
  } catch (const std::exception& error) {
    fail(error.what());
  }
  input_.resize(size.value_or(0));
  if (size == 0u) {
    ended_ = true;
    ++revision_;
  }
  // Whatever arrives is a sign of life, not just a pong.
  if (!input_.empty()) answer_due_ = kNever;
  return !input_.empty();
}

void WebSocketWire::read_frames() {
  if (fault_) {  // the rest is only read so that the other side can hear why
    used_ = input_.size();
    return;
  }
  wslay_event_recv(frames_);
  if (too_large_) {
    // wslay doesn't know that the callback has given up on the message, so the close frame is
    // queued and reading is stopped by hand.
    wslay_event_queue_close(frames_, WSLAY_CODE_MESSAGE_TOO_BIG, nullptr, 0);
    wslay_event_shutdown_read(frames_);
  }
  // Lets wslay write what it has queued itself, such as pongs and close frames. This comes before
  // the checks below, because the code sent is known only afterwards, and a goodbye should be
  // answered before the end.
  queue({}, 0);
  if (has_heard_goodbye_) {
    ended_ = true;
    ++revision_;
  } else if (!wslay_event_get_read_enabled(frames_)) {
    fail(explain(wslay_event_get_status_code_sent(frames_)));
  }
}

void WebSocketWire::take_control(const wslay_event_on_msg_recv_arg& frame) {
  const std::string_view data = text_of(frame.msg, frame.msg_length);
  if (frame.opcode == WSLAY_CONNECTION_CLOSE) {
    has_heard_goodbye_ = true;
  } else if (frame.opcode == WSLAY_PONG) {
    // A pong may name a number that was not sent, or come late. After 3 pings, "7" counts as 3,
    // and a "2" after that changes nothing.
    answered_ =
        std::max(answered_, std::min(pings_, parse_number<std::uint64_t>(data).value_or(0)));
    ++revision_;
  } else if (!is_idle() && ++unread_answers_ > kMostUnreadAnswers) {
    fail("the other side asks, and takes no answer");
  }
}

// Gives to the output what the library has to say, and the data with it.
void WebSocketWire::queue(std::string_view data, std::uint8_t opcode) {
  if (opcode != 0) {
    const wslay_event_msg message = {.opcode = opcode,
                                     .msg = reinterpret_cast<const std::uint8_t*>(data.data()),
                                     .msg_length = data.size()};
    const bool taken = wslay_event_queue_msg(frames_, &message) == 0;
    // wslay takes no more messages once a close frame is queued. The first reason is kept.
    if (!taken && !output_fault_) output_fault_ = fault_.value_or(kLeft);
  }
  const bool idle = is_idle();
  wslay_event_send(frames_);
  // The deadline starts when output begins to wait. Adding more to waiting output doesn't put it
  // off.
  if (idle && !is_idle()) output_due_ = after(settings_.patience);
}

void WebSocketWire::put(std::string_view data, std::uint8_t opcode) {
  queue(data, opcode);
  flush();
  if (!is_idle()) ++revision_;  // whoever waits here has to write as well
}

void WebSocketWire::close(int code, std::string_view reason) {
  // Messages already in messages_ can still be taken.
  leaving_ = true;
  wslay_event_queue_close(frames_, static_cast<std::uint16_t>(code),
                          reinterpret_cast<const std::uint8_t*>(reason.data()), reason.size());
  put({}, 0);
}

std::uint64_t WebSocketWire::ping() {
  // The pong brings the number back, so an answer to ping 5 also settles 1 to 4.
  put(std::to_string(++pings_), WSLAY_PING);
  return pings_;
}

void WebSocketWire::flush() {
  if (is_idle()) return;
  try {
    while (!is_idle()) {
      // writing_ is replaced only when it is fully written; frames queued meanwhile gather in
      // output_.
      if (written_ == writing_.size()) {
        writing_ = std::exchange(output_, {});
        written_ = 0;
      }
      const auto taken = stream_->write(std::string_view(writing_).substr(written_));
      if (!taken) break;
      written_ += *taken;
      output_due_ = after(settings_.patience);
    }
    if (Clock::now() >= output_due_) {
      // Here reading gets a fault as well, while an error in writing, below, cuts off the output
      // alone.
      fail("the other side takes nothing any more");
      cut_output(kLost + "the other side takes nothing any more");
    }
  } catch (const std::exception& error) {
    // What the other side has said before it left can still be read.
    cut_output(kLost + error.what());
  }
  if (!is_idle()) return;
  writing_ = {};
  written_ = 0;
  unread_answers_ = 0;
  output_due_ = kNever;
  ++revision_;
}

// Nothing can be written any more.
void WebSocketWire::cut_output(const std::string& fault) {
  // Counting everything as written makes is_idle() true, so nobody waits to write; has_sent_all()
  // stays false through output_fault_.
  if (!output_fault_) output_fault_ = fault;
  is_cut_ = true;
  output_.clear();
  written_ = writing_.size();
}

void WebSocketWire::keep_alive() {
  if (ended_ || fault_) return;
  const Deadline now = Clock::now();
  if (now >= answer_due_) return fail("the other side doesn't answer any more");
  if (now < next_ping_) return;
  next_ping_ = after(settings_.ping_every);
  // A later ping doesn't move the deadline of one still unanswered. With pings every 20 s and a
  // patience of 30 s, the ping at 20 sets it to 50 and the ping at 40 leaves it there.
  if (answer_due_ == kNever) answer_due_ = after(settings_.patience);
  put({}, WSLAY_PING);
}

std::optional<WebSocket::Message> WebSocketWire::take() {
  if (messages_.empty()) return std::nullopt;
  auto message = std::move(messages_.front());
  messages_.pop_front();
  return message;
}

void WebSocketWire::fail(const std::string& text) {
  // The first fault stays, and a connection that has ended gets none.
  if (!fault_ && !ended_) fault_ = kLost + text;
  ++revision_;
}

std::optional<std::string> WebSocketWire::output_fault() const {
  // The reason for lost output goes first, then a regular end, then the fault in reading.
  if (output_fault_) return output_fault_;
  if (!fault_ && ended_) return kLeft;
  return fault_;
}

Wake WebSocketWire::output_wake() const {
  return {.signal = nullptr,
          .at = output_due_,
          .descriptor = is_idle() ? -1 : stream_->descriptor(),
          .events = POLLOUT};
}

Wake WebSocketWire::wake() const {
  Wake wake = output_wake();
  if (ended_) return wake;
  wake.descriptor = stream_->descriptor();
  wake.events = static_cast<short>(is_idle() ? POLLIN : POLLIN | POLLOUT);
  // After a fault keep_alive() does nothing, so its deadlines would wake somebody in vain.
  if (!fault_) wake.at = std::min({output_due_, next_ping_, answer_due_});
  if (has_more_) wake.at = Clock::now();
  return wake;
}

}  // namespace brask
