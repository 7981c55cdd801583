/*
 * Keeps the phone transports in line with the settings and the role, and feeds phones with events.
 * The start and configure() both go through apply_config(), which under the lock on the transports
 * either stops everything or adjusts listener and tunnel. Their outcome goes into state_, from
 * which status() and the status event are made. One pump reads the events of this daemon and of
 * the others, while open questions are looked up in tasks of their own. hear_of() has to precede
 * start(), because the pump subscribes to elsewhere_ there.
 */
#include "phones/mobile_gateway.h"

#include <algorithm>
#include <set>
#include <system_error>

#include "base/async/ticker.h"
#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"
#include "phones/lan_addresses.h"
#include "phones/pairing_code.h"

namespace brask {

// role_ takes its file from host_.store, so host_ has to stay declared before it.
MobileGatewayManager::MobileGatewayManager(const std::filesystem::path& data_dir,
                                           std::string version, const Router& router,
                                           const EventBus& events, KnowSession know_session)
    : host_(data_dir, std::move(version), router, events),
      know_session_(std::move(know_session)),
      role_(host_.store.role_file()) {
  host_.changed = [this] { emit_status_changed(); };
}

void MobileGatewayManager::start() {
  // The subscriptions are made in the capture, before the task runs, so that events between the
  // spawn and its first step aren't missed.
  pump_ = spawn(
      [this, events = host_.events.subscribe(), elsewhere = elsewhere_.subscribe()]() mutable {
        run_event_pump(std::move(events), std::move(elsewhere));
      });
  role_.start(
      [this] {
        // The epoch begins before any transport opens, so a phone that gets in finds the new one.
        host_.hub.begin_epoch();
        look_at_questions_soon();
        // The result isn't used, but an identity that can't be read fails here, before phones are
        // let in.
        host_.store.identity();
        if (host_.store.config().enabled) apply_config();
      },
      [this] { stop(*transports_.lock()); });
}

void MobileGatewayManager::close() {
  // Requests close last, since both the pump and the role's callback can start new ones.
  pump_ = {};
  role_.stop();
  host_.requests.close();
}

std::vector<std::string> MobileGatewayManager::lan_urls() const {
  const auto port = state_.lock()->lan_port;
  return discover_lan_urls(port.value_or(0));
}

Json MobileGatewayManager::status() const {
  const MobileGatewayConfig config = host_.store.config();
  // Copied, so that the lock lasts for this line alone.
  const State state = *state_.lock();
  const auto connected = host_.connected();
  const auto urls = discover_lan_urls(state.lan_port.value_or(0));
  JsonArray ids, devices;
  for (const auto& [id, transport] : connected) ids.push_back(id);
  for (const TrustedDeviceRecord& device : host_.store.trusted_devices()) {
    // Trusted phones are matched with the connected ones by client id; one that isn't connected
    // gets a null transport.
    const auto found = connected.find(device.client_id);
    const bool online = found != connected.end();
    devices.push_back({{"clientId", device.client_id},
                       {"clientName", device.client_name},
                       {"pairedAt", device.paired_at},
                       {"lastSeenAt", device.last_seen_at},
                       {"online", online},
                       {"transport", online ? Json(to_word(found->second)) : Json()}});
  }
  // The port is the one really bound, or the configured one while nothing listens. When both
  // transports have failed, only the relay's error is shown.
  return {{"enabled", config.enabled},
          {"lanListening", state.lan_port.has_value()},
          {"lanPort", state.lan_port.value_or(config.lan_port)},
          {"lanUrls", JsonArray(urls.begin(), urls.end())},
          {"relayUrl", config.relay_url},
          {"relayConnected", state.relay_connected},
          {"hostId", host_.store.identity()->device_id()},
          {"hostName", host_.name()},
          {"connectedClientIds", std::move(ids)},
          {"trustedDevices", std::move(devices)},
          {"lastError", state.relay_error ? state.relay_error : state.lan_error}};
}

Json MobileGatewayManager::configure(const ConfigureGatewayRequest& changes) {
  // If this throws, the transports stay as they were.
  host_.store.update_config(changes);
  apply_config();
  return status();
}

void MobileGatewayManager::apply_config() {
  {
    // The settings are read under this lock, so that of two callers at once the last applies the
    // newest.
    const auto transports = transports_.lock();
    const MobileGatewayConfig config = host_.store.config();
    if (!config.enabled || !role_.is_mine()) {
      stop(*transports);
    } else {
      listen(*transports, config.lan_port);
      connect_relay(*transports, config.relay_url.value_or(""));
    }
  }
  emit_status_changed();
}

void MobileGatewayManager::stop(Transports& transports) {
  // Phones are disconnected with their reason while the transports still exist.
  host_.disconnect_all(kByHost);
  transports.lan.reset();
  transports.relay.reset();
  // Otherwise connect_relay() would take the same address for unchanged later on and open no
  // tunnel.
  transports.relay_url.clear();
  *state_.lock() = {};
}

void MobileGatewayManager::listen(Transports& transports, std::uint16_t port) {
  auto& lan = transports.lan;
  // Keeps the listener and its phones when nothing has to change. Listening on 50123, a setting of
  // 0 or 50123 leaves it alone, while 8080 replaces it.
  if (lan && (port == 0 || port == lan->port())) return;
  lan.reset();
  std::optional<std::string> error;
  try {
    lan.emplace(host_, port);
  } catch (const std::system_error& failure) {
    // Kept for the status and not thrown on, so the relay is still tried when the port can't be
    // had.
    error = "Failed to bind mobile LAN listener on 0.0.0.0:" + std::to_string(port) + ": " +
            failure.code().message();
  }
  const auto state = state_.lock();
  state->lan_port = lan ? std::optional(lan->port()) : std::nullopt;
  state->lan_error = error;
}

void MobileGatewayManager::connect_relay(Transports& transports, const std::string& url) {
  if (url == transports.relay_url) return;
  transports.relay.reset();
  transports.relay_url = url;
  {
    // Cleared before the new tunnel exists: done afterwards, it could wipe out what that tunnel
    // has already reported.
    const auto state = state_.lock();
    state->relay_connected = false;
    state->relay_error.reset();
  }
  if (url.empty()) return;
  transports.relay.emplace(
      host_, url, [this](bool connected, const std::optional<std::string>& error) {
        {
          // A repeated report ends here without an event. The lock has to be gone before the event
          // is emitted, since status() takes it again.
          const auto state = state_.lock();
          if (state->relay_connected == connected && state->relay_error == error) return;
          state->relay_connected = connected;
          state->relay_error = error;
        }
        emit_status_changed();
      });
}

Json MobileGatewayManager::create_pairing_qr(std::optional<std::uint64_t> ttl_secs,
                                             bool include_relay) {
  const MobileGatewayConfig config = host_.store.config();
  if (!config.enabled) {
    throw Failure(
        "Mobile gateway is disabled; enable it via mobile_gateway_configure({ enabled: true }) "
        "first");
  }
  const std::int64_t time = unix_seconds();
  // No value gives 300 seconds, 5 becomes 30 and 86400 becomes 3600. Clamping comes before the
  // cast, so a huge unsigned number can't turn negative.
  const auto lifetime =
      static_cast<std::int64_t>(std::clamp<std::uint64_t>(ttl_secs.value_or(300), 30, 3600));
  const auto random = random_value<std::array<char, 32>>();
  // 32 random bytes become 64 hex digits.
  const std::string token = to_hex({random.data(), random.size()});
  const std::int64_t end = time + lifetime;
  const auto urls = lan_urls();
  const auto relay = include_relay ? config.relay_url : std::nullopt;
  // The store knows the token before the code is handed out, so a quick scan can't come too early.
  host_.store.register_pair_token(token, end, time);
  const auto identity = host_.store.identity();
  const PairingQrPayload code{.host_id = identity->device_id(),
                              .host_name = host_.name(),
                              .host_x25519 = identity->x25519_public_b64u(),
                              .pair_token = token,
                              .exp = end,
                              .endpoints = {urls, relay}};
  const std::string uri = code.to_uri();
  return {{"qrUri", uri},
          {"qrSvg", pairing_svg(uri)},
          {"pairToken", token},
          {"expiresAt", end},
          {"lanUrls", JsonArray(urls.begin(), urls.end())},
          {"relayUrl", relay}};
}

bool MobileGatewayManager::revoke_device(const std::string& client_id) {
  const auto id = filled(client_id);
  if (!id) throw Failure("Missing 'clientId' parameter");
  // Asked before the revocation, after which the answer would be lost.
  const bool was_trusted = host_.store.is_trusted(*id);
  // It is gone at once, even when the file can't be written.
  host_.store.revoke(*id);
  host_.disconnect(*id, "device_revoked");
  host_.deeds.take_back(*id, host_.router, host_.events);
  emit_status_changed();
  host_.store.save_devices();
  return was_trusted;
}

void MobileGatewayManager::emit_status_changed() {
  const CancelShield shield;  // it has changed, whoever was cancelled meanwhile
  // status() is read inside this lock; read before it, an older status could be emitted after a
  // newer one.
  const auto turn = telling_.lock();
  attempt("phones", "", [&] { host_.events.emit("mobile-gateway://status-changed", status()); });
}

void MobileGatewayManager::tell_phones(const HostEvent& event) {
  // Looked up once a turn, and not for each word of it.
  if (event.name == "agentic://dialog-turn-started") {
    known_sessions_.erase(std::string(event.payload["sessionId"].text().value_or("")));
  }
  project_host_event(host_.hub, event, [&](const std::string& session) {
    if (const auto* known = known_sessions_.find(session)) return *known;
    // A session pushed out of the bounded map is simply looked up again.
    return known_sessions_.put(session,
                               know_session_ ? know_session_(session) : SessionForPhones());
  });
}

void MobileGatewayManager::hear_of(OtherDaemons& others) {
  others_ = &others;
  elsewhere_ = others.heard();
  // The setting is read at each call of the filter, so a change takes effect without registering
  // anew.
  others.also_tell([this](const HostEvent& event) {
    return tells_phones_of_turn(event) && host_.store.config().enabled;
  });
}

// A turn that goes with its daemon tells no end, but its session does.
void MobileGatewayManager::hear_elsewhere(const HostEvent& event) {
  const std::string session(event.payload["sessionId"].text().value_or(""));
  if (event.name == "agentic://session-state-changed" && event.payload["newState"] == "Idle") {
    // Only a turn still noted here lacks its end. After a start of t7 in s1, an idle s1 gives a
    // cancellation of t7; had the turn ended by an event, the entry would be gone and nothing
    // would be made up.
    if (const auto lost = turns_elsewhere_.extract(session)) {
      tell_phones(
          {"agentic://dialog-turn-cancelled", {{"sessionId", session}, {"turnId", lost.mapped()}}});
      // Questions of the lost turn may have gone with it.
      look_at_questions_soon();
    }
  }
  if (others_->reaches_all(event)) return;  // it is among our own as well
  if (event.name == "agentic://dialog-turn-started") {
    turns_elsewhere_[session] = event.payload["turnId"].text().value_or("");
  } else if (event.name.starts_with("agentic://dialog-turn-")) {
    // Each turn event other than the start counts as an end and removes the note.
    turns_elsewhere_.erase(session);
  }
  tell_phones(event);
}

// Another window may take its time, and phones hear of all else meanwhile.
void MobileGatewayManager::look_at_questions_soon() {
  host_.requests.start([this] {
    while (look_at_questions()) {
    }
  });
}

// Who has asked may be gone without a word, or have asked before this daemon was there. Gives
// whether there was something new, which may have got its answer before it was known here: the next
// look tells.
bool MobileGatewayManager::look_at_questions() {
  MobileEventHub& hub = host_.hub;
  std::set<std::string> over, gone;
  // Taken before the question list is fetched, so one asked meanwhile isn't held to be gone. With
  // a and b pending and b and c open, b is struck from this set, c is new and a remains as gone.
  for (const auto& it : hub.pending_live_approvals()) gone.insert(it.approval_id);
  const Reply reply = host_.router.dispatch("list_open_questions", JsonObject(), host_.events);
  const auto* const open = std::get_if<Json>(&reply);
  // Without a list nothing can be concluded, so all pending questions stay.
  if (!open) return false;
  // Read after the list was fetched, so a question answered meanwhile isn't raised again.
  for (const auto& it : hub.recent_resolved_approvals()) over.insert(it.approval_id);
  bool has_new = false;
  for (const Json& question : elements(*open)) {
    const std::string id(question["id"].text().value_or(""));
    if (gone.erase(id) > 0 || over.contains(id) || hub.lookup_live_approval(id)) continue;
    project_host_event(hub,
                       {std::string(question["event"].text().value_or("")), question["payload"]},
                       know_session_);
    // Counts only what the hub took up. A question that it passes over would look new each time
    // and keep the loop going forever.
    has_new |= hub.lookup_live_approval(id).has_value();  // phones don't hear of all
  }
  if (!gone.empty() && others_ && others_->has_strangers()) return false;  // they may still ask
  // Nobody waits for these any more, so they are closed as denied and phones can't answer them.
  for (const std::string& id : gone) hub.mark_live_approval_resolved(id, PhoneDecision::deny);
  return has_new;
}

void MobileGatewayManager::run_event_pump(EventBus::Receiver host_events,
                                          EventBus::Receiver elsewhere) {
  using Broadcast = Broadcast<HostEvent>;
  Ticker heartbeat(std::chrono::seconds(30));
  for (;;) {
    // This single task handles one event at a time, which is why known_sessions_ and
    // turns_elsewhere_ need no lock.
    const auto won = wait_any(heartbeat, host_events, elsewhere);
    if (won.index() == 0) {
      if (!host_.connected().empty()) {
        host_.hub.publish_heartbeat(host_.store.identity()->device_id());
      }
    } else if (won.index() == 1) {
      const auto& received = std::get<1>(won);
      // Only the end of the daemon's own bus ends the pump; a result that is neither this nor a
      // value is passed over.
      if (std::holds_alternative<Broadcast::Closed>(received)) return;
      if (const auto* event = std::get_if<Broadcast::Value>(&received)) tell_phones(**event);
    } else if (const auto* event = std::get_if<Broadcast::Value>(&std::get<2>(won))) {
      hear_elsewhere(**event);
    }
  }
}

}  // namespace brask
