// What devices of one user say to each other, so that the relay between them can't read it.
#pragma once

#include <string>
#include <string_view>

#include "base/crypto/device_keys.h"
#include "base/json/json.h"

namespace brask {

// The key for messages between this device and the owner of a public key. Both come to the same
// one, and send it nowhere. Throws Failure for a public key with which anybody could.
Secret derive_message_key(const AgreementKey& ours, std::string_view peer_public_key);

// A public key as the relay tells it. Throws Failure.
std::string parse_public_key(std::string_view text);

struct SealedRelayMessage {
  std::string ciphertext;  // both in base64
  std::string nonce;
  bool encoded = false;  // it was made shorter first

  // As it travels. `offers_encoding` says that the answer may come in that form.
  Json envelope(bool offers_encoding) const;
};

SealedRelayMessage seal_relay_message(std::string_view key, std::string text,
                                      bool accepts_encoding);

// Throws Failure when it isn't from the owner of the key, or was changed.
std::string open_relay_message(std::string_view key, std::string_view ciphertext,
                               std::string_view nonce);

}  // namespace brask
