/*
 * Serves phones that connect straight to this machine over WebSocket. answer() lets a call through
 * by path, method and a free place among the strangers, then serve() runs the connection: first
 * frame, handshake, session, farewell. LanLine gives the session its view of the socket. All
 * connections watch ending_, which the destructor sets.
 */
#include "phones/lan_listener.h"

#include "base/json/record_code.h"
#include "phones/handshake.h"
#include "phones/phone_session.h"

namespace brask {

namespace {

using std::chrono::seconds;

constexpr std::string_view kPath = "/mobile/v1";
constexpr int kMostStrangers = 64;
constexpr seconds kHandshake(20);
constexpr seconds kFarewell(2);
constexpr int kRefused = 1008;

void put(WebSocket& socket, const ProtocolFrame& frame) { socket.put(write_record(frame)); }

// Text that is no valid frame gives nullopt just as a binary message does, so no JsonError gets
// past here.
std::optional<ProtocolFrame> read_frame(const WebSocket::Message& message) {
  if (message.kind != WebSocket::Kind::text) return std::nullopt;
  try {
    return parse_record<ProtocolFrame>(message.data);
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

// A phone that has the whole connection.
class LanLine : public PhoneLine {
 public:
  explicit LanLine(WebSocket& socket) : socket_(socket) {}

  std::optional<Received> try_take() override {
    const auto message = socket_.incoming().try_take();
    if (!message) return std::nullopt;
    // An empty message inside a filled result means that the phone has left, while an empty result
    // means that nothing has come yet.
    if (!*message) return Received{.has_left = true};
    return Received{.frame = read_frame(**message)};
  }
  Wake wake() override { return socket_.incoming().wake(); }
  void put(const ProtocolFrame& frame) override { brask::put(socket_, frame); }
  WebSocket::Sent sent() const override { return socket_.sent(); }
  Receipt receipt() const override { return {socket_.received()}; }

 private:
  WebSocket& socket_;
};

}  // namespace

LanListener::LanListener(PhoneHost& host, std::uint16_t port)
    : host_(host), strangers_(kMostStrangers) {
  server_.emplace([this](const HttpCall& call) { return answer(call); },
                  HttpServerSettings{.address = "0.0.0.0", .port = port, .most_body = 0});
}

LanListener::~LanListener() {
  // The farewell has to run even when the destroying task was cancelled. ending_ is set before the
  // wait, since it is what makes the connections finish.
  const CancelShield shield;
  ending_.set(true);
  within(kFarewell, [&] { server_->finish(); });
}

HttpAnswer LanListener::answer(const HttpCall& call) {
  if (call.path() != kPath) return {.status = 404};
  if (call.method != "GET") return {.status = 405, .headers = {{"Allow", "GET"}}};
  auto place = strangers_.try_take();
  if (!place) return {.status = 503};
  // Copies of the handler share this one place. The exchange empties it, so that serve() alone
  // holds the place and can give it back.
  const auto stranger = std::make_shared<std::optional<Permit>>(std::move(place));
  return accept_web_socket(call,
                           [this, stranger](WebSocket& socket) {
                             serve(socket, std::exchange(*stranger, std::nullopt));
                           },
                           {.most_message = 2 * 1024 * 1024});
}

void LanListener::serve(WebSocket& socket, std::optional<Permit> stranger) {
  // Index 0 is the end of the listener, 1 the first message, 2 twenty seconds without one.
  const auto first = wait_any(ending_.until(true), socket.incoming(), at(after(kHandshake)));
  if (first.index() == 0) return;
  if (first.index() == 2) return socket.close(kRefused, "handshake_timeout");
  const auto& message = std::get<1>(first);
  if (!message || message->kind != WebSocket::Kind::text) return;
  const auto frame = read_frame(*message);
  if (!frame) {
    put(socket, AuthErrorFrame{AuthErrorCode::invalid_signature, "Invalid handshake JSON frame"});
    return socket.close(0);
  }
  const Handshake handshake = shake_hands(host_, *frame);
  if (!handshake.client) {
    put(socket, handshake.reply);
    return socket.close(0);
  }
  // Given back only after a good handshake, so the 64 places limit strangers and not the phones in
  // session.
  stranger.reset();
  std::optional<std::string> why;
  {
    // Session and line end with this block, before the socket is closed below.
    PhoneSession session(host_, handshake.client);
    LanLine line(socket);
    line.put(handshake.reply);
    why = session.serve(line, ending_);
  }
  if (why) {
    put(socket, AuthErrorFrame{AuthErrorCode::untrusted_device, *why});
    socket.close(kRefused, *why);
  } else if (ending_.get()) {
    socket.close(1000, "gateway_stopped");
  }
}

}  // namespace brask
