/*
 * Derives what a room shows to a relay, makes the signatures a relay is given, and checks relay
 * URLs. Each hash, derived key and signature starts from or includes a label of its own, so that
 * one made for one purpose does not fit another. URL checks come in two forms: one returns the
 * fault as text, the other throws it.
 */
#include "rooms/protocol/relay_access.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/mac.h"
#include "base/net/web_url.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "rooms/protocol/canonical_bytes.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

std::string derive_room_routing_key(std::string_view room_id, std::string_view routing_secret) {
  validate_room_id(room_id);
  // The room id is the salt, so one secret gives a different key for each room.
  return hkdf_sha256(routing_secret, room_id, "brask-collab-v1/room-routing-key");
}

std::string compute_room_auth_tag(std::string_view room_id, std::string_view routing_key) {
  std::string bytes = "brask-collab-v1/room-access-tag\n";
  // Hashes the key, so the tag can be shown without showing the key itself.
  bytes.append(room_id).append("\n").append(routing_key);
  return to_base64url(sha256(bytes));
}

std::string sign_room_relay_auth(const IdentityKeyPair& identity, std::string_view challenge) {
  return identity.sign_b64u("brask-collab-relay-v2\n" + identity.device_id() + "\n" +
                            std::string(challenge));
}

std::string sign_room_auth_rotation(const IdentityKeyPair& identity, std::string_view room_id,
                                    const AuthRotation& rotation) {
  return identity.sign_b64u(CanonicalBytes("brask-collab-rotate-v2")
                                .text(room_id)
                                .number(rotation.seq)
                                .text(rotation.old_tag)
                                .text(rotation.new_tag)
                                .texts(rotation.revoked));
}

std::string_view relay_url_fault(const std::string& url) {
  constexpr std::size_t kLongest = 512;
  // Spaces around a URL are refused, not removed, so the text that was checked is the text that is
  // used. A length of exactly 512 bytes passes.
  if (url.empty() || url.size() > kLongest || trim(url) != url || !is_utf8(url) ||
      has_control_character(url)) {
    return "invalid relay URL format";
  }
  const auto parts = parse_web_url(url);
  if (!parts) return "malformed relay URL";
  const std::string& scheme = parts->scheme;
  if ((scheme != "ws" && scheme != "wss" && scheme != "http" && scheme != "https") ||
      !parts->host) {
    return "unsupported relay URL scheme";
  }
  // Empty means that the URL is fine. The results are all literals, so the view stays valid after
  // the return.
  return "";
}

void validate_relay_urls(const std::vector<std::string>& urls) {
  const auto fail = [](std::string_view why) {
    throw CollabProtocolError("Invalid invite token: " + std::string(why));
  };
  // An empty list passes, and the first bad URL ends the check.
  if (urls.size() > kMostRelays) fail("too many relay URLs");
  for (const std::string& url : urls) {
    if (const auto fault = relay_url_fault(url); !fault.empty()) fail(fault);
  }
}

}  // namespace brask
