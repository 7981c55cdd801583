/*
 * Exchanges sealed messages with the other devices of a relay account. open, seal_answer, call and
 * seal_news run as uses of the session, which retire cancels and waits for before it drops the
 * controller connection. They get the other device's key from peer, which fetches it, has it
 * checked against the known keys and caches what it derives. call asks over the controller
 * connection, where hear reads what comes unasked.
 */
#include "relay/account_session.h"

#include <algorithm>

#include "base/log/log.h"
#include "relay/account_api.h"
#include "relay/device_messages.h"
#include "relay/message_encoding.h"

namespace brask {

AccountSession::AccountSession(RelayAccess access, std::string user_id, const Secret& device_secret,
                               std::filesystem::path known_keys)
    : access_(std::move(access)),
      user_id_(std::move(user_id)),
      key_(device_secret),
      known_keys_(std::move(known_keys)) {}

// The child token lets retire end this work without cancelling the caller as a whole. The check
// and the insertion share one lock, so a use is either refused or seen by retire.
AccountSession::Use::Use(AccountSession& session) : session_(session) {
  const auto uses = session.uses_.lock();
  if (uses->is_retired) throw Failure(kRetired);
  place_ = uses->now.insert(uses->now.end(), CancelToken::current().child());
}

AccountSession::Use::~Use() {
  session_.uses_.lock()->now.erase(place_);
  session_.use_ended_.notify();
}

// Must not be called from work inside while_active: its own use would keep the list from getting
// empty. A second call, as by the destructor, finds nothing left to end.
void AccountSession::retire() {
  std::list<CancelToken> running;
  {
    const auto uses = uses_.lock();
    uses->is_retired = true;
    running = uses->now;
  }
  for (const CancelToken& use : running) use.cancel();
  // It takes each only a moment to notice.
  struct Unused {
    AccountSession& session;
    std::optional<std::monostate> try_take() const {
      if (!session.uses_.lock()->now.empty()) return std::nullopt;
      return std::monostate();
    }
    Wake wake() const { return {.signal = &session.use_ended_}; }
  };
  // A cancelled caller has to wait here too, or the destructor would free what a use is still
  // working with.
  const CancelShield shield;
  wait_for(Unused{*this});
  const auto controller = controller_.lock();
  controller->listener = {};
  controller->client = nullptr;
}

// Looks in the cache again once it has the device's turn: of two tasks that need the same new
// device, the second finds what the first has stored.
std::shared_ptr<AccountSession::Peer> AccountSession::peer(const std::string& device_id) {
  const auto known = [&]() -> std::shared_ptr<Peer> {
    const auto peers = peers_.lock();
    const auto found = peers->find(device_id);
    return found == peers->end() ? nullptr : found->second;
  };
  if (auto peer = known()) return peer;
  const auto turn = fetching_.lock(device_id);
  if (auto peer = known()) return peer;
  const std::string key = fetch_peer_key(access_.relay_url, access_.token, device_id);
  try {
    known_keys_.check(device_id, key);
  } catch (const UntrustedDevice& stranger) {
    // insert tells whether the id is new to told_, so a stranger is announced once, while each
    // attempt throws.
    if (told_.lock()->insert(device_id).second) strangers_.send(stranger);
    throw;
  }
  const auto peer = std::make_shared<Peer>(derive_message_key(key_, key));
  return (*peers_.lock())[device_id] = peer;
}

void AccountSession::remove_device(const std::string& device_id) {
  // Nobody gets to know it, or warns of it, meanwhile.
  const auto turn = fetching_.lock(device_id);
  try {
    // One that has never said anything here is to be known again as well.
    known_keys_.check(device_id, fetch_peer_key(access_.relay_url, access_.token, device_id));
  } catch (const Failure& failure) {
    log_debug("relay", [&] { return std::string("A device is removed: ") + failure.what(); });
  }
  // Reached even when the relay gave no key. Without its entries in told_ and peers_, a returning
  // device is checked again and, if refused, announced again.
  known_keys_.remove(device_id);
  told_.lock()->erase(device_id);
  peers_.lock()->erase(device_id);
}

// The shared pointer keeps the peer alive when forget_peers empties the map meanwhile. A message
// that doesn't open gets one more try with the peer looked up anew; a second Failure goes to the
// caller.
std::string AccountSession::open_with(std::shared_ptr<Peer> peer, const std::string& device_id,
                                      const Json& params, Role role) {
  const auto part = [&](const char* name, const char* what) {
    const auto text = params[name].text();
    if (!text) throw Failure(std::string("RPC response missing ") + what);
    return *text;
  };
  const std::string_view sealed = part("encrypted_data", "encrypted data");
  const std::string_view nonce = part("nonce", "nonce");
  std::string text;
  try {
    text = open_relay_message(peer->key, sealed, nonce);
  } catch (const Failure&) {
    // The user may have removed the other device, and signed in there anew.
    {
      const auto peers = peers_.lock();
      const auto found = peers->find(device_id);
      // Another task may have replaced the entry already: then that one stays, and peer returns it
      // without a fetch.
      if (found != peers->end() && found->second == peer) peers->erase(found);
    }
    peer = this->peer(device_id);
    text = open_relay_message(peer->key, sealed, nonce);
  }
  // Noted only once the message has opened. A device that says yes and later no has both
  // has_accepted and has_declined set, while host_accepts follows its latest word as a host.
  const bool accepts = params["accept_encoding"].text() == kRelayEncoding;
  if (role == Role::host) peer->host_accepts = accepts;
  (accepts ? peer->has_accepted : peer->has_declined) = true;
  return text;
}

std::string AccountSession::open(const std::string& device_id, const Json& params, Role role) {
  return while_active([&] { return open_with(peer(device_id), device_id, params, role); });
}

Json AccountSession::seal_answer(const std::string& device_id, std::string text,
                                 bool accepts_encoding) {
  return while_active([&] {
    return seal_relay_message(peer(device_id)->key, std::move(text), accepts_encoding)
        .envelope(true);
  });
}

std::string AccountSession::call(const std::string& device_id, std::string text,
                                 std::chrono::milliseconds limit) {
  return while_active([&] {
    const auto client = controller();
    const auto other = peer(device_id);
    // host_accepts starts false, so the first call goes out unencoded. If the reply names the
    // encoding, open_with sets the flag, and the next call may use it.
    const auto sealed = seal_relay_message(other->key, std::move(text), other->host_accepts);
    const Json reply = client->connection()->call(device_id, sealed.envelope(true), limit);
    return open_with(other, device_id, reply, Role::host);
  });
}

Json AccountSession::seal_news(const std::string& device_id, std::string text) {
  return while_active([&] {
    const auto other = peer(device_id);
    // No request says here what the device can read. A new peer has accepted nothing yet, so its
    // news goes unencoded.
    return seal_relay_message(other->key, std::move(text),
                              other->has_accepted && !other->has_declined)
        .envelope(true);
  });
}

// The lock is held until client and listener are stored, so tasks that come together share one
// connection.
std::shared_ptr<RelayClient> AccountSession::controller() {
  const auto controller = controller_.lock();
  if (controller->client) return controller->client;
  const auto client = std::make_shared<RelayClient>(access_, false);
  // It is to outlive the call that needed it first.
  const CancelShield shield;
  controller->listener = spawn([this, client] { hear(*client); });
  controller->client = client;
  return client;
}

// Devices that we control tell us when there is something new to read.
void AccountSession::hear(RelayClient& client) {
  std::set<std::string> online;
  hints_.send(std::nullopt);
  while (const auto event = client.events().take()) {
    if (std::holds_alternative<RelayConnected>(*event)) {
      forget_peers();
      hints_.send(std::nullopt);
    } else if (const auto* presence = std::get_if<RelayPresence>(&*event)) {
      forget_peers();
      std::set<std::string> now;
      for (const auto& device : presence->devices) now.insert(device.device_id);
      // A device that was away doesn't know any more whom to tell.
      if (!std::ranges::includes(online, now)) hints_.send(std::nullopt);
      // From {A, B} to {A} nobody is new and no hint goes out; from {A} to {A, C} the C makes
      // includes false, and one does.
      online = std::move(now);
    } else if (const auto* message = std::get_if<DeviceMessage>(&*event)) {
      if (message->is_request()) continue;
      try {
        const Json said = parse_json(open(message->source(), message->params(), Role::host));
        const auto name = said["event"].text();
        if (said["cmd"].text() == "device_event" && name) {
          deliver_device_event(message->source(), *name, said["payload"]);
        }
      } catch (const Failure& failure) {
        log_debug("relay", [&] {
          return "Dropped a message from " + message->source() + ": " + failure.what();
        });
      }
    }
  }
}

bool AccountSession::deliver_device_event(const std::string& source, std::string_view name,
                                          const Json& payload) {
  // For a message that hear has opened, open_with has noted accept_encoding already, so nothing is
  // left to do.
  if (name == "relay-message-encoding") return true;
  if (name != "host-stream-changed") return false;
  const auto stream = payload["stream_id"].text();
  const auto epoch = payload["epoch"].natural();
  const auto cursor = payload["cursor"].natural();
  if (stream && epoch && cursor) {
    hints_.send(StreamHint{source, std::string(*stream), *epoch, *cursor});
  }
  return true;
}

}  // namespace brask
