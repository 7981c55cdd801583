#include "phones/relay_tunnel.h"

#include "base/json/record_code.h"
#include "base/net/web_url.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "phones/handshake.h"

namespace brask {

namespace {

using std::chrono::seconds;

constexpr seconds kPatience(15);
constexpr seconds kLongestPause(30);
constexpr seconds kFarewell(3);
// Frames of one phone that nobody has looked at yet. The rest is lost.
constexpr std::size_t kMostUnread = 64;
constexpr auto kUnknown = "Unauthenticated session; send pair_init or auth_hello first";

void put(const WebSocket& relay, const std::string& peer, const ProtocolFrame& frame) {
  relay.put(
      write_record(RelayFrame(RelayForwardFrame{.from = {}, .to = peer, .frame = to_json(frame)})));
}

[[noreturn]] void fail(const std::string& text) { throw Failure(text); }

// The next frame of the relay, while one of that name is due.
RelayFrame next_frame(WebSocket& relay, const std::string& frame, const std::string& phase) {
  for (;;) {
    std::optional<std::optional<WebSocket::Message>> message;
    try {
      auto won = wait_any(relay.incoming(), at(after(kPatience)));
      if (won.index() == 0) message = std::get<0>(std::move(won));
    } catch (const WebSocketError& error) {
      fail("Relay read error during " + phase + ": " + error.what());
    }
    if (!message) fail("Timed out waiting for " + frame);
    if (!*message) {
      fail(phase == "auth" ? "Relay closed during auth" : "Relay closed before challenge");
    }
    if ((*message)->kind != WebSocket::Kind::text) continue;
    try {
      return parse_record<RelayFrame>((*message)->data);
    } catch (const JsonError& error) {
      fail("Invalid " + frame + " JSON: " + error.what());
    }
  }
}

}  // namespace

std::string host_relay_url(const std::string& relay_url, const std::string& host_id) {
  auto url = parse_web_url(trim(relay_url));
  if (!url) fail("Invalid relayUrl '" + relay_url + "': it is no absolute URL");
  const std::string before = url->query && !url->query->empty() ? *url->query + "&" : "";
  url->query = before + "role=host&id=" + host_id;
  url->fragment.reset();
  return url->text();
}

// A phone that shares the connection with all others behind the relay.
class RelayTunnel::Line : public PhoneLine {
 public:
  Line(WebSocket& relay, std::string peer) : relay_(relay), peer_(std::move(peer)) {}

  // What the relay has for the phone's session.
  void hear(ProtocolFrame frame) {
    if (frames_.size() < kMostUnread) frames_.send(std::move(frame));
  }

  std::optional<Received> try_take() override {
    auto frame = frames_.try_take();
    if (!frame) return std::nullopt;
    return Received{.frame = *std::move(frame)};
  }
  Wake wake() override { return frames_.wake(); }
  void put(const ProtocolFrame& frame) override { brask::put(relay_, peer_, frame); }
  WebSocket::Sent sent() const override { return relay_.sent(); }

 private:
  WebSocket& relay_;
  const std::string peer_;
  Channel<ProtocolFrame> frames_;
};

struct RelayTunnel::Peer {
  std::unique_ptr<Line> line;
  Task<> session;
};

RelayTunnel::RelayTunnel(PhoneHost& host, std::string relay_url, Report report)
    : host_(host), relay_url_(std::move(relay_url)), report_(std::move(report)) {
  // It serves phones, and not only the task that it was made in.
  const CancelShield shield;
  task_ = spawn([this] { run(); });
}

RelayTunnel::~RelayTunnel() {
  const CancelShield shield;
  ending_.set(true);
  if (connected_.get()) wait_any(task_.end(), at(after(kFarewell)));
  task_ = {};
}

void RelayTunnel::run() {
  std::string url;
  try {
    url = host_relay_url(relay_url_, host_.store.identity()->device_id());
  } catch (const Failure& failure) {
    return report_(false, failure.what());
  }
  for (seconds pause(1);; pause = std::min(2 * pause, kLongestPause)) {
    try {
      return run_once(url);
    } catch (const std::exception& error) {
      connected_.set(false);
      const std::string text = shortened(to_utf8(error.what()), 500);  // the relay has a say in it
      log_warning("phones", "Mobile relay tunnel disconnected: " + text);
      report_(false, text);
    }
    if (wait_any(ending_.until(true), at(after(pause))).index() == 0) return;
  }
}

void RelayTunnel::run_once(const std::string& url) {
  std::optional<WebSocket> relay;
  try {
    // The relay wraps what phones may say, and that may have two megabytes.
    relay = within(kPatience, [&] {
      return open_web_socket({.url = url, .settings = {.most_message = 4 * 1024 * 1024}});
    });
  } catch (const Failure& failure) {
    fail("Relay WebSocket connect failed: " + std::string(failure.what()));
  }
  if (!relay) fail("Timed out connecting to relay server");
  sign_in(*relay);
  connected_.set(true);
  report_(true, std::nullopt);
  serve(*relay);
  relay->close(0);
}

void RelayTunnel::sign_in(WebSocket& relay) {
  const RelayFrame first = next_frame(relay, "relay_challenge", "challenge");
  if (const auto* error = first.as<RelayErrorFrame>()) {
    fail("Relay rejected connection: " + error->message);
  }
  const auto* challenge = first.as<RelayChallengeFrame>();
  if (!challenge) fail("Unexpected relay frame before auth: " + describe(first));
  relay.put(
      write_record(RelayFrame(RelayAuthFrame::answer_to(*challenge, *host_.store.identity()))));
  for (;;) {
    const RelayFrame next = next_frame(relay, "relay_ready", "auth");
    if (next.as<RelayReadyFrame>()) return;
    if (const auto* error = next.as<RelayErrorFrame>()) {
      fail("Relay auth error (" + describe(error->code) + "): " + error->message);
    }
  }
}

void RelayTunnel::serve(WebSocket& relay) {
  std::map<std::string, Peer> peers;
  for (;;) {
    std::optional<WebSocket::Message> message;
    try {
      auto won = wait_any(ending_.until(true), relay.incoming());
      if (won.index() == 0) break;
      message = std::get<1>(std::move(won));
    } catch (const WebSocketError& error) {
      fail("Relay read error: " + std::string(error.what()));
    }
    if (!message) fail("Relay server closed connection");
    std::optional<RelayFrame> frame;
    try {
      frame = parse_record<RelayFrame>(message->data);
    } catch (const JsonError&) {
      continue;
    }
    if (const auto* forward = frame->as<RelayForwardFrame>()) take(relay, peers, *forward);
    const auto* status = frame->as<RelayPeerStatusFrame>();
    if (status && !status->online) peers.erase(status->peer_id);
  }
  // Those who have to go hear why.
  for (const auto& [id, peer] : peers) wait_any(peer.session.end(), at(after(seconds(1))));
}

void RelayTunnel::take(WebSocket& relay, std::map<std::string, Peer>& peers,
                       const RelayForwardFrame& forward) {
  if (!forward.from) return;
  const std::string& id = *forward.from;
  std::optional<ProtocolFrame> frame;
  try {
    frame = from_json<ProtocolFrame>(forward.frame);
  } catch (const JsonError&) {
    return;
  }
  const auto known = peers.find(id);
  const bool is_served = known != peers.end() && !known->second.session.finished();
  if (!begins_handshake(*frame)) {
    if (is_served) return known->second.line->hear(*std::move(frame));
    return put(relay, id, AuthErrorFrame{AuthErrorCode::untrusted_device, kUnknown});
  }
  Handshake handshake = shake_hands(host_, *frame, id);
  if (!handshake.client) return put(relay, id, handshake.reply);
  // The phone begins anew. Its earlier session ends without a word, which it would take for one
  // about the new session.
  std::erase_if(
      peers, [&](const auto& peer) { return peer.first == id || peer.second.session.finished(); });
  auto line = std::make_unique<Line>(relay, id);
  line->put(handshake.reply);
  Line& own = *line;
  auto session = spawn([this, &relay, &own, id, client = std::move(handshake.client)] {
    std::optional<std::string> why;
    try {
      why = PhoneSession(host_, client).serve(own, ending_);
    } catch (const WebSocketError&) {
      return;  // the tunnel hears of it as well
    }
    if (!why && ending_.get()) return;
    put(relay, id, AuthErrorFrame{AuthErrorCode::untrusted_device, why.value_or(kUnknown)});
  });
  peers.emplace(id, Peer{std::move(line), std::move(session)});
}

}  // namespace brask
