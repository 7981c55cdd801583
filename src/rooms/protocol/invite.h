// How somebody gets into a room: an invitation that its founder signs, and the request that answers
// it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/devices/device_identity.h"
#include "base/json/record.h"

namespace brask {

// Whoever has its text can answer it, unless it is meant for one device.
struct CollabInviteToken {
  std::uint32_t v = 1;
  std::string room_id;
  std::string room_name;
  std::vector<std::string> relay_urls;
  std::string inviter_device_id;
  std::string inviter_x25519;
  std::string routing_key;
  std::string invite_id;
  std::string invite_secret;
  std::optional<std::string> target_device_id;
  std::int64_t expires_at = 0;  // in seconds since 1970
  std::string sig;

  // Fills in the ids and keys that are missing in `token`, and signs it. `routing_key` has 32
  // bytes. These all throw CollabProtocolError or ProtocolError.
  static CollabInviteToken create_signed(const IdentityKeyPair& inviter, CollabInviteToken token,
                                         std::string_view routing_key);
  void verify(std::int64_t now) const;

  std::string encode_uri() const;
  static CollabInviteToken decode_uri(std::string_view text);

  static void fields(auto& f, auto& it) {
    f("v", it.v);
    f("roomId", it.room_id, required);
    f("roomName", it.room_name);
    f("relayUrls", it.relay_urls);
    f("inviterDeviceId", it.inviter_device_id, required);
    f("inviterX25519", it.inviter_x25519, required);
    f("routingKey", it.routing_key, required);
    f("inviteId", it.invite_id, required, alias("inviteNonce"));
    f("inviteSecret", it.invite_secret, required);
    f("targetDeviceId", it.target_device_id);
    f("expiresAt", it.expires_at, required);
    f("sig", it.sig, required);
  }
};

struct JoinRequest {
  std::string room_id;
  std::string invite_id;
  std::string inviter_device_id;
  std::string joiner_device_id;
  std::string joiner_x25519;
  std::string display_name;
  std::string joiner_nonce;
  std::string join_proof;  // that the joiner knows the secret of the invitation
  std::int64_t ts = 0;
  std::string sig;

  static JoinRequest create_signed(const IdentityKeyPair& joiner, const CollabInviteToken& token,
                                   const std::string& display_name);
  void verify() const;
  // Whether its sender has the invitation with that secret, which has 32 bytes.
  bool proves(std::string_view invite_secret) const;

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("inviteId", it.invite_id, required, alias("inviteNonce"));
    f("inviterDeviceId", it.inviter_device_id, required);
    f("joinerDeviceId", it.joiner_device_id, required);
    f("joinerX25519", it.joiner_x25519, required);
    f("displayName", it.display_name, required);
    f("joinerNonce", it.joiner_nonce, required);
    f("joinProof", it.join_proof, required);
    f("ts", it.ts, required);
    f("sig", it.sig, required);
  }
  bool operator==(const JoinRequest&) const = default;
};

}  // namespace brask
