/*
 * Serves one phone in a single loop that waits for whatever comes next: a reason to close, the
 * end, a check of trust, room on the line, an answer, a receipt, a frame or an event. Requests run
 * as background tasks and send their answers back through the client's channel, so only the loop
 * writes to the line. is_full holds answers and events back until there is room, and running_
 * holds frames back while too many lack an answer.
 */
#include "phones/phone_session.h"

#include <algorithm>

#include "base/async/ticker.h"
#include "phones/phone_methods.h"

namespace brask {

namespace {

// Each has a thread.
constexpr int kMostRunning = 16;
// A phone that has said more has to prove again who it is: its nonces are kept until then.
constexpr std::size_t kMostFrames = 50'000;
// The user may revoke it with another daemon.
constexpr auto kTrustCheck = std::chrono::seconds(2);

// A source that has nothing to give while it is closed.
template <class Source>
struct OnlyIf {
  bool open;
  Source source;

  auto try_take() { return open ? source.try_take() : std::nullopt; }
  Wake wake() { return open ? source.wake() : Wake(); }
};
// A named source is held by reference, so things are taken from the source itself; a temporary
// such as line.sent() is moved in and lives as long as the wait.
template <class Source>
OnlyIf(bool, Source&) -> OnlyIf<Source&>;
template <class Source>
OnlyIf(bool, Source&&) -> OnlyIf<Source>;

// The same for the first of several.
template <class Told>
struct FirstReceipt {
  const std::deque<Told>& told;

  auto try_take() const { return told.empty() ? std::nullopt : told.front().receipt.try_take(); }
  Wake wake() const { return told.empty() ? Wake() : told.front().receipt.wake(); }
};

}  // namespace

PhoneSession::PhoneSession(PhoneHost& host, std::shared_ptr<ActiveClient> client)
    : host_(host), client_(std::move(client)), events_(host.hub.subscribe()) {
  // events_ is subscribed already, so nothing is missed from the moment when the phone counts as
  // connected.
  host_.admit(client_);
}

PhoneSession::~PhoneSession() {
  client_->replies.close();
  host_.release(*client_);
}

std::optional<std::string> PhoneSession::serve(PhoneLine& line, const Watched<bool>& ending) {
  bool is_full = true;  // until the answer to the handshake is taken
  Ticker trust_check(kTrustCheck);
  for (;;) {
    auto won = wait_any(client_->closing.until([](const std::string& why) { return !why.empty(); }),
                        ending.until(true), trust_check, OnlyIf{is_full, line.sent()},
                        OnlyIf{!is_full, client_->replies}, FirstReceipt{told_},
                        OnlyIf{running_ < kMostRunning, line}, OnlyIf{!is_full, events_});
    switch (won.index()) {
      case 0:
        return std::get<0>(won);
      case 1:
        return std::nullopt;
      case 2:
        if (!host_.store.is_trusted(client_->client_id)) return "device_revoked";
        break;
      case 3:
        is_full = false;
        break;
      case 4: {
        // hear counts a frame up, and a request without an answer sends an empty Reply, so that
        // the count comes down here.
        --running_;
        const auto& reply = *std::get<4>(won);
        if (reply.frame) line.put(*reply.frame);
        await_receipt(line, reply.seq);
        is_full = reply.frame.has_value();
        break;
      }
      case 5:  // before whatever it says after that
        *client_->seen = std::max(client_->seen->load(), told_.front().seq);
        told_.pop_front();
        break;
      case 6: {
        const auto& received = std::get<6>(won);
        if (received.has_left || nonces_.size() >= kMostFrames) return std::nullopt;
        if (received.frame) hear(*received.frame);
        break;
      }
      case 7: {
        const auto* event = std::get_if<Broadcast<SequencedMobileEvent>::Value>(&std::get<7>(won));
        if (!event) return std::nullopt;
        if (!wants(**event)) break;
        line.put(client_->cipher.seal((*event)->notification));
        // Pieces of text get no receipt, so `seen` moves on only with other events and with
        // answers.
        if ((*event)->kind != MobileEventKind::chat_delta) await_receipt(line, (*event)->seq);
        is_full = true;
      }
    }
  }
}

void PhoneSession::await_receipt(const PhoneLine& line, std::uint64_t seq) {
  constexpr std::size_t kMost = 64;
  // 0 means that the answer tells of no event. With 64 waiting, a further one isn't noted: the
  // phone then counts as knowing less than it does, not more.
  if (seq > 0 && told_.size() < kMost) told_.push_back({seq, line.receipt()});
}

// Only texts are kept from those who look at something else.
bool PhoneSession::wants(const SequencedMobileEvent& event) const {
  if (event.kind != MobileEventKind::chat_delta) return true;
  const auto subscription = client_->subscription.lock();
  if (!*subscription) return false;
  const MobileSessionSubscribeParams& wanted = **subscription;
  // A chat that the phone has named decides alone. Otherwise its assistant does, and text without
  // an assistant reaches whoever has subscribed.
  if (wanted.session_id) return event.topic.session_id == wanted.session_id;
  return !event.topic.assistant_id || event.topic.assistant_id == wanted.assistant_id;
}

void PhoneSession::hear(const ProtocolFrame& frame) {
  if (const auto* ping = frame.as<PingFrame>()) {
    // Counted like a request, because its answer goes through `replies`, where serve counts each
    // one down.
    ++running_;
    client_->replies.send({PongFrame{ping->ts}});
    return;
  }
  const auto* sealed = frame.as<EncFrame>();
  if (!sealed) return;
  Json request;
  try {
    request = parse_json(client_->cipher.open(*sealed));
  } catch (const std::exception& error) {
    log_warning("phones", "Failed to decrypt/parse mobile RPC from client " + client_->client_id +
                              ": " + error.what());
    return;
  }
  // Whoever listens to the network can say it again.
  if (!nonces_.insert(sealed->n).second) return;
  // Comes after the returns above, which send no reply: counted earlier, those frames would use up
  // places for good.
  ++running_;
  // The place is taken here, as frames arrive. Within the task it would depend on which thread
  // starts first.
  auto turn = line_up(host_, request);
  // The task may outlive this session, so it holds the client and the host but not `this`. `seen`
  // is read now, since it has to be what the phone knew when it asked.
  host_.requests.start([&host = host_, client = client_, request = std::move(request),
                        seen = client_->seen->load(), turn = std::move(turn)]() mutable {
    const auto answer = answer_phone(host, *client, request, seen, std::move(turn));
    client->replies.send(answer
                             ? ActiveClient::Reply{client->cipher.seal(answer->text), answer->seq}
                             : ActiveClient::Reply());
  });
}

}  // namespace brask
