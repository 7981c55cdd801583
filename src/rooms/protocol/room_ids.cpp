/*
 * Checks the form of ids and the signatures of devices. Misfits found here become
 * CollabProtocolError, while the decoders of keys and signatures throw ProtocolError, which
 * room_route_owner turns into no owner.
 */
#include "rooms/protocol/room_ids.h"

#include "base/devices/device_identity.h"
#include "base/text/letters.h"

namespace brask {

void fail_signature(std::string_view of) {
  throw CollabProtocolError("Invalid signature for " + std::string(of));
}

bool is_id(std::string_view text, std::size_t least, std::size_t most) {
  return text.size() >= least && text.size() <= most && is_plain_word(text, "-_");
}

void validate_room_id(std::string_view room_id) {
  if (!is_id(room_id, 3, 96)) {
    throw CollabProtocolError("Invalid room id: " + std::string(room_id));
  }
}

std::optional<std::string_view> room_route_owner(std::string_view room_id) {
  // "rm_" has 3 letters, the owner 43, the second "_" 1 and the nonce 22, which makes 69. In
  // base64url without padding, a key of 32 bytes takes 43 letters and 16 bytes take 22.
  constexpr std::size_t kStart = 3, kOwner = 43, kSize = 69, kNonce = 16;
  // The size is tested first, so that the index stays within the text.
  if (room_id.size() != kSize || !room_id.starts_with("rm_") || room_id[kStart + kOwner] != '_') {
    return std::nullopt;
  }
  const std::string_view owner = room_id.substr(kStart, kOwner);
  try {
    if (is_weak_signing_key(validate_device_id(owner))) return std::nullopt;
    b64u_decode_array(room_id.substr(kStart + kOwner + 1), kNonce, "room_nonce");
  } catch (const ProtocolError&) {
    return std::nullopt;
  }
  // A view into room_id, valid only as long as the caller's text.
  return owner;
}

void verify_ed25519_strict(std::string_view device_id, std::string_view message,
                           std::string_view signature, std::string_view context) {
  const std::string key = b64u_decode_array(device_id, kDeviceKeySize, "device_id");
  if (!is_signed_by(key, message, b64u_decode_array(signature, 64, "signature"))) {
    fail_signature(context);
  }
}

}  // namespace brask
