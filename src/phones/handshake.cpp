/*
 * Answers the first frame of a phone, either a pairing or a greeting from one already paired. Both
 * ways run check(), then ask for their own proof (a pairing token, or trust and an unused nonce),
 * agree on a secret, and build a client whose cipher comes from that secret and a fresh salt. The
 * signed reply carries the salt, so the phone can derive the same cipher. A Refusal thrown
 * anywhere on the way becomes an AuthErrorFrame without a client.
 */
#include "phones/handshake.h"

#include "base/log/attempt.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr std::int64_t kClockWindow = 300;  // seconds, either way

struct Refusal {
  AuthErrorCode code;
  std::string message;
};

using enum AuthErrorCode;

// What both kinds of frame must pass before anything is used up or stored. The signature comes
// last, after the plain comparisons. A phone that connects directly has no relay_peer, so that
// comparison is skipped for it.
template <class Frame>
void check(const PhoneHost& host, const Frame& frame, const std::optional<std::string>& relay_peer,
           std::int64_t now) {
  const std::string name(Frame::tag);
  if (frame.host_id != host.store.identity()->device_id()) {
    throw Refusal{invalid_signature, "hostId mismatch"};
  }
  if (relay_peer && frame.client_id != *relay_peer) {
    throw Refusal{invalid_signature, name + " clientId does not match authenticated relay peer"};
  }
  // Both ends belong to the window: at now = 1000, the times 700 and 1300 pass, 699 and 1301
  // don't.
  if (frame.ts < now - kClockWindow || frame.ts > now + kClockWindow) {
    throw Refusal{clock_skew, "Handshake timestamp outside +/-300s window"};
  }
  try {
    frame.verify_signature();
  } catch (const ProtocolError&) {
    throw Refusal{invalid_signature, "Invalid " + name + " Ed25519 signature"};
  }
}

// The secret that both sides have agreed on, unless the phone's key is none.
std::optional<Secret> agree(const auto& ours, const std::string& theirs) {
  try {
    // Called with the lasting identity and with an ephemeral key pair; whichever of the two
    // methods the type has is chosen at compile time.
    if constexpr (requires { ours.x25519_diffie_hellman_b64u(theirs); }) {
      return ours.x25519_diffie_hellman_b64u(theirs);
    } else {
      return ours.diffie_hellman_b64u(theirs);
    }
  } catch (const ProtocolError&) {
    return std::nullopt;
  }
}

std::shared_ptr<ActiveClient> new_client(const std::string& id, const Secret& secret,
                                         const std::string& salt, bool by_relay) {
  return std::make_shared<ActiveClient>(
      id, by_relay ? ClientTransportKind::relay : ClientTransportKind::lan,
      SessionCipher(secret, salt));
}

// Whatever can't be kept holds until the daemon ends.
void save_devices(PhoneHost& host) {
  attempt("phones", "Failed to persist trusted mobile device", [&] { host.store.save_devices(); });
}

Handshake answer(PhoneHost& host, const PairInitFrame& frame,
                 const std::optional<std::string>& relay_peer) {
  const std::int64_t now = unix_seconds();
  check(host, frame, relay_peer, now);
  // Only after check(), so that a frame with a wrong signature doesn't use up the token. From here
  // on it is spent, even if the phone's key turns out to be invalid below.
  switch (host.store.consume_pair_token(frame.pair_token, now)) {
    case PairTokenCheck::not_found:
      throw Refusal{invalid_token, "Invalid or already-used pairing token"};
    case PairTokenCheck::expired:
      throw Refusal{expired_token, "Pairing token has expired"};
    case PairTokenCheck::valid:
      break;
  }
  const auto identity = host.store.identity();
  const auto secret = agree(*identity, frame.client_x25519);
  if (!secret) throw Refusal{invalid_signature, "Invalid clientX25519 public key"};
  const std::string salt = random_b64u(32);
  auto client = new_client(frame.client_id, *secret, salt, relay_peer.has_value());
  // Trusted in memory before saving, so the phone can come back in this process even if the file
  // can't be written.
  host.store.trust(frame.client_id, filled(frame.client_name).value_or("Mobile Device"),
                   frame.client_x25519, now);
  save_devices(host);
  return {PairOkFrame::new_signed(*identity, frame.client_id, host.name(), salt, now),
          std::move(client)};
}

Handshake answer(PhoneHost& host, const AuthHelloFrame& frame,
                 const std::optional<std::string>& relay_peer) {
  const std::int64_t now = unix_seconds();
  check(host, frame, relay_peer, now);
  if (!host.store.is_trusted(frame.client_id)) {
    throw Refusal{untrusted_device, "Device is not paired or has been revoked"};
  }
  // A recorded frame would throw out the phone itself.
  if (!host.take_nonce(frame.client_id, frame.client_nonce, frame.ts + kClockWindow, now)) {
    // Refused when take_nonce() doesn't accept the nonce. It matters only until frame.ts + 300:
    // for a frame of 1000, check() itself refuses a repetition from 1301 on.
    throw Refusal{invalid_signature, "Invalid auth_hello Ed25519 signature"};
  }
  // A new key pair for each greeting, unlike pairing, which uses the lasting identity. Its public
  // half goes into the reply, or the phone couldn't reach the same secret.
  const EphemeralX25519KeyPair ephemeral;
  const auto secret = agree(ephemeral, frame.client_ephemeral_x25519);
  if (!secret) throw Refusal{invalid_signature, "Invalid clientEphemeralX25519 public key"};
  const std::string salt = random_b64u(32);
  auto client = new_client(frame.client_id, *secret, salt, relay_peer.has_value());
  host.store.note_seen(frame.client_id, now);
  save_devices(host);
  return {AuthOkFrame::new_signed(*host.store.identity(), frame.client_id, host.name(),
                                  ephemeral.public_b64u(), frame.client_nonce, salt, now),
          std::move(client)};
}

}  // namespace

// Has to name the same frame types as shake_hands(), which refuses all others.
bool begins_handshake(const ProtocolFrame& frame) {
  return frame.as<PairInitFrame>() || frame.as<AuthHelloFrame>();
}

Handshake shake_hands(PhoneHost& host, const ProtocolFrame& frame,
                      const std::optional<std::string>& relay_peer) {
  try {
    if (const auto* pairing = frame.as<PairInitFrame>()) return answer(host, *pairing, relay_peer);
    if (const auto* hello = frame.as<AuthHelloFrame>()) return answer(host, *hello, relay_peer);
    throw Refusal{invalid_signature, "Expected pair_init or auth_hello frame"};
  } catch (const Refusal& refusal) {
    // Only refusals become a reply. Other errors, such as a Failure from identity(), go on to the
    // caller.
    return {AuthErrorFrame{refusal.code, refusal.message}, nullptr};
  }
}

}  // namespace brask
