// The frames between this machine and a relay, which carries those of phones that aren't in the
// same network.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "base/devices/device_identity.h"
#include "base/json/record.h"

namespace brask {

struct RelayChallengeFrame {
  static constexpr std::string_view tag = "relay_challenge";

  std::string challenge;

  static void fields(auto& f, auto& it) { f("challenge", it.challenge, required); }
};

struct RelayAuthFrame {
  static constexpr std::string_view tag = "relay_auth";

  std::string sig;

  // Proves to the relay that this is the host with that identity.
  static RelayAuthFrame answer_to(const RelayChallengeFrame& challenge,
                                  const IdentityKeyPair& identity);

  static void fields(auto& f, auto& it) { f("sig", it.sig, required); }
};

struct RelayReadyFrame {
  static constexpr std::string_view tag = "relay_ready";

  bool peer_online = false;

  static void fields(auto& f, auto& it) { f("peerOnline", it.peer_online, required); }
};

enum class RelayErrorCode {
  auth_failed,
  host_offline,
  client_offline,
  invalid_frame,
  frame_too_large,
  bad_request
};
constexpr auto words(RelayErrorCode) {
  return std::array{"auth_failed",   "host_offline",    "client_offline",
                    "invalid_frame", "frame_too_large", "bad_request"};
}

struct RelayErrorFrame {
  static constexpr std::string_view tag = "relay_error";

  RelayErrorCode code = RelayErrorCode::auth_failed;
  std::string message;

  static void fields(auto& f, auto& it) {
    f("code", it.code, required);
    f("message", it.message, required);
  }
};

struct RelayPeerStatusFrame {
  static constexpr std::string_view tag = "relay_peer_status";

  std::string peer_id;  // the client id of a phone
  bool online = false;

  static void fields(auto& f, auto& it) {
    f("peerId", it.peer_id, required);
    f("online", it.online, required);
  }
};

// Carries a frame from a phone, or to one.
struct RelayForwardFrame {
  static constexpr std::string_view tag = "relay_fwd";

  std::optional<std::string> from;
  std::optional<std::string> to;
  Json frame;

  static void fields(auto& f, auto& it) {
    f("from", it.from);
    f("to", it.to);
    f("frame", it.frame, required);
  }
};

struct RelayFrame : Tagged<"t", RelayChallengeFrame, RelayAuthFrame, RelayReadyFrame,
                           RelayErrorFrame, RelayPeerStatusFrame, RelayForwardFrame> {
  using Tagged::Tagged;
};

// For people: "Ready { peer_online: true }".
std::string describe(const RelayFrame& frame);
// "AuthFailed"
std::string describe(RelayErrorCode code);

}  // namespace brask
