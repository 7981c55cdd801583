// The code that a new phone scans: who this machine is, where it is, and a token that proves that
// the user has shown the code.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct PairingEndpoints {
  std::vector<std::string> lan;
  std::optional<std::string> relay;

  static void fields(auto& f, auto& it) {
    f("lan", it.lan);
    f("relay", it.relay);
  }
};

struct PairingQrPayload {
  std::uint8_t v = 1;
  std::string host_id;
  std::string host_name;
  std::string host_x25519;
  std::string pair_token;
  std::int64_t exp = 0;
  PairingEndpoints endpoints;

  static void fields(auto& f, auto& it) {
    f("v", it.v);
    f("hostId", it.host_id);
    f("hostName", it.host_name);
    f("hostX25519", it.host_x25519);
    f("pairToken", it.pair_token);
    f("exp", it.exp);
    f("endpoints", it.endpoints);
  }

  std::string to_uri() const;
};

// What the application shows. Throws Failure when the text is too long for a code.
std::string pairing_svg(const std::string& uri);

}  // namespace brask
