// SessionCipher: what a phone and this machine say to each other during one connection, under a key
// that only the two know.
#pragma once

#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "phones/frames.h"

namespace brask {

// Never changes, so any number of tasks may use one. What is wrong with a frame or a salt throws
// ProtocolError.
class SessionCipher {
 public:
  // From the secret that both have agreed on, and the salt that travels in the clear.
  SessionCipher(const Secret& shared_secret, std::string_view salt_b64u);

  EncFrame seal(std::string_view text) const;
  std::string open(const EncFrame& frame) const;

 private:
  Secret key_;
};

}  // namespace brask
