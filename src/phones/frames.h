// The frames that a phone and this machine exchange: first signed ones, with which each proves who
// it is, then encrypted ones.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/devices/device_identity.h"
#include "base/json/record.h"

namespace brask {

// A new phone, with the token of a pairing code.
struct PairInitFrame {
  static constexpr std::string_view tag = "pair_init";

  std::string host_id;
  std::string client_id;  // the key that signs
  std::string client_name;
  std::string client_x25519;
  std::string pair_token;
  std::int64_t ts = 0;  // in seconds since 1970, as everywhere here
  std::string sig;

  // Throws ProtocolError unless the owner of the client id has signed all but the name.
  void verify_signature() const;

  static void fields(auto& f, auto& it) {
    f("hostId", it.host_id, required);
    f("clientId", it.client_id, required);
    f("clientName", it.client_name, required);
    f("clientX25519", it.client_x25519, required);
    f("pairToken", it.pair_token, required);
    f("ts", it.ts, required);
    f("sig", it.sig, required);
  }
};

struct PairOkFrame {
  static constexpr std::string_view tag = "pair_ok";

  std::string host_id;
  std::string host_name;
  std::string host_x25519;
  std::string session_salt;
  std::int64_t ts = 0;
  std::string sig;

  static PairOkFrame new_signed(const IdentityKeyPair& identity, std::string_view client_id,
                                std::string host_name, std::string session_salt, std::int64_t ts);

  static void fields(auto& f, auto& it) {
    f("hostId", it.host_id, required);
    f("hostName", it.host_name, required);
    f("hostX25519", it.host_x25519, required);
    f("sessionSalt", it.session_salt, required);
    f("ts", it.ts, required);
    f("sig", it.sig, required);
  }
};

// A phone that was paired before.
struct AuthHelloFrame {
  static constexpr std::string_view tag = "auth_hello";

  std::string host_id;
  std::string client_id;
  std::string client_ephemeral_x25519;
  std::string client_nonce;
  std::int64_t ts = 0;
  std::string sig;

  // As for pairing.
  void verify_signature() const;

  static void fields(auto& f, auto& it) {
    f("hostId", it.host_id, required);
    f("clientId", it.client_id, required);
    f("clientEphemeralX25519", it.client_ephemeral_x25519, required);
    f("clientNonce", it.client_nonce, required);
    f("ts", it.ts, required);
    f("sig", it.sig, required);
  }
};

struct AuthOkFrame {
  static constexpr std::string_view tag = "auth_ok";

  std::string host_id;
  std::string host_name;
  std::string host_ephemeral_x25519;
  std::string client_nonce;
  std::string session_salt;
  std::int64_t ts = 0;
  std::string sig;

  static AuthOkFrame new_signed(const IdentityKeyPair& identity, std::string_view client_id,
                                std::string host_name, std::string host_ephemeral_x25519,
                                std::string client_nonce, std::string session_salt,
                                std::int64_t ts);

  static void fields(auto& f, auto& it) {
    f("hostId", it.host_id, required);
    f("hostName", it.host_name, required);
    f("hostEphemeralX25519", it.host_ephemeral_x25519, required);
    f("clientNonce", it.client_nonce, required);
    f("sessionSalt", it.session_salt, required);
    f("ts", it.ts, required);
    f("sig", it.sig, required);
  }
};

enum class AuthErrorCode {
  invalid_token,
  expired_token,
  untrusted_device,
  invalid_signature,
  clock_skew
};
constexpr auto words(AuthErrorCode) {
  return std::array{"invalid_token", "expired_token", "untrusted_device", "invalid_signature",
                    "clock_skew"};
}

// A handshake is refused, or a connection ended.
struct AuthErrorFrame {
  static constexpr std::string_view tag = "auth_error";

  AuthErrorCode code = AuthErrorCode::invalid_token;
  std::string message;

  static void fields(auto& f, auto& it) {
    f("code", it.code, required);
    f("message", it.message, required);
  }
};

// A message under the key of the connection.
struct EncFrame {
  static constexpr std::string_view tag = "enc";

  std::string n;  // the nonce
  std::string c;  // the ciphertext and its tag

  static void fields(auto& f, auto& it) {
    f("n", it.n, required);
    f("c", it.c, required);
  }
};

struct PingFrame {
  static constexpr std::string_view tag = "ping";

  std::optional<std::int64_t> ts;

  static void fields(auto& f, auto& it) { f("ts", it.ts); }
};

struct PongFrame {
  static constexpr std::string_view tag = "pong";

  std::optional<std::int64_t> ts;

  static void fields(auto& f, auto& it) { f("ts", it.ts); }
};

struct ProtocolFrame : Tagged<"t", PairInitFrame, PairOkFrame, AuthHelloFrame, AuthOkFrame,
                              AuthErrorFrame, EncFrame, PingFrame, PongFrame> {
  using Tagged::Tagged;
};

}  // namespace brask
