#include "relay/socket_io.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

using std::chrono::milliseconds;

// The first character of a message is Engine.IO's, the next one Socket.IO's.
constexpr char kOpen = '0', kClose = '1', kPing = '2', kMessage = '4';
constexpr std::string_view kPong = "3", kEnter = "40";
constexpr char kEntered = '0', kLeft = '1', kEvent = '2', kAnswer = '3', kRefused = '4';

WebSocket open(std::string url) {
  url += url.find('?') == std::string::npos ? '?' : '&';
  return open_web_socket({.url = url + "EIO=4&transport=websocket"});
}

milliseconds duration(const Json& value, std::uint64_t usual) {
  constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
  return milliseconds(std::min(value.natural().value_or(usual), kDay));
}

// The next text of the server; throws when it leaves.
std::string next_text(const WebSocket& socket) {
  const auto message = wait_for(socket.incoming());
  if (!message) throw WebSocketError("WebSocket stream closed unexpectedly");
  return message->data;
}

// Takes the number that may stand in front of a packet's arguments.
std::optional<std::uint64_t> take_number(std::string_view& packet) {
  const std::size_t end = packet.find_first_not_of("0123456789");
  const auto number = parse_number<std::uint64_t>(packet.substr(0, end));
  packet.remove_prefix(std::min(end, packet.size()));
  return number;
}

}  // namespace

SocketIo::SocketIo(const std::string& url, const Json& auth) : socket_(open(url)) {
  const std::string opening = next_text(socket_);
  if (!opening.starts_with(kOpen)) throw WebSocketError("expected Open packet as first frame");
  const Json handshake = parse_json(std::string_view(opening).substr(1));
  patience_ =
      duration(handshake["pingInterval"], 25'000) + duration(handshake["pingTimeout"], 20'000);
  silent_until_ = after(patience_);
  socket_.put(std::string(kEnter) + write_json(auth));
  for (;;) {
    const std::string message = next_text(socket_);
    const std::string_view packet = std::string_view(message).substr(0, 2);
    if (packet.starts_with(kPing)) socket_.put(std::string(kPong).append(message, 1));
    if (packet == std::string{kMessage, kEntered}) return;
    if (packet == std::string{kMessage, kRefused}) {
      throw SocketIoRefused(parse_json(std::string_view(message).substr(2)));
    }
    if (packet.starts_with(kClose)) throw WebSocketError("The server has closed the connection");
  }
}

std::optional<std::optional<SocketIo::Event>> SocketIo::Incoming::try_take() {
  try {
    while (!io.has_left_) {
      const auto message = io.socket_.incoming().try_take();
      if (!message) {
        if (Clock::now() >= io.silent_until_) throw WebSocketError("heartbeat timeout");
        return std::nullopt;
      }
      if (!*message) break;
      if (auto event = io.read((*message)->data)) return event;
    }
    io.has_left_ = true;
    io.lose();
    return std::optional<Event>();
  } catch (const std::exception&) {
    io.lose();
    throw;
  }
}

Wake SocketIo::Incoming::wake() const {
  Wake wake = io.socket_.incoming().wake();
  wake.at = std::min(wake.at, io.silent_until_);
  return wake;
}

// What an event says; all else is dealt with here.
std::optional<SocketIo::Event> SocketIo::read(std::string_view packet) {
  if (packet.starts_with(kPing)) {
    silent_until_ = after(patience_);
    socket_.put(std::string(kPong).append(packet.substr(1)));
    return std::nullopt;
  }
  if (packet.starts_with(kClose)) has_left_ = true;
  if (!packet.starts_with(kMessage) || packet.size() < 2) return std::nullopt;
  const char kind = packet[1];
  if (kind == kLeft) has_left_ = true;
  if (kind != kEvent && kind != kAnswer) return std::nullopt;
  packet.remove_prefix(2);
  const auto number = take_number(packet);
  Json arguments;
  try {
    arguments = parse_json(packet);
  } catch (const JsonError& error) {
    log_debug("relay", [&] { return std::string("Ignored a malformed packet: ") + error.what(); });
    return std::nullopt;
  }
  const auto* values = arguments.array();
  if (!values) return std::nullopt;
  const auto value = [&](std::size_t at) { return at < values->size() ? (*values)[at] : Json(); };
  if (kind == kAnswer) {
    if (number) answer(*number, value(0));
    return std::nullopt;
  }
  return Event{std::string(value(0).text().value_or("")), value(1), number};
}

void SocketIo::acknowledge(std::uint64_t number, const Json& payload) {
  socket_.put(std::string{kMessage, kAnswer} + std::to_string(number) +
              write_json(JsonArray{payload}));
}

SocketIo::WatchedAnswer SocketIo::call(std::string_view name, const Json& payload) {
  const auto answer = std::make_shared<Watched<Answer>>();
  std::uint64_t number = 0;
  {
    const auto calls = calls_.lock();
    if (calls->is_lost) throw WebSocketError("The connection is lost");
    number = ++calls->last;
    calls->waiting.emplace(number, answer);
  }
  socket_.put(std::string{kMessage, kEvent} + std::to_string(number) +
              write_json(JsonArray{name, payload}));
  return answer;
}

void SocketIo::answer(std::uint64_t number, Json payload) {
  std::shared_ptr<Watched<Answer>> waiting;
  {
    const auto calls = calls_.lock();
    const auto found = calls->waiting.find(number);
    if (found == calls->waiting.end()) return;
    waiting = std::move(found->second);
    calls->waiting.erase(found);
  }
  waiting->set({Answer::arrived, std::move(payload)});
}

void SocketIo::lose() {
  std::map<std::uint64_t, std::shared_ptr<Watched<Answer>>> waiting;
  {
    const auto calls = calls_.lock();
    calls->is_lost = true;
    waiting.swap(calls->waiting);
  }
  for (const auto& [number, answer] : waiting) answer->set({Answer::lost});
}

}  // namespace brask
