/*
 * Decodes the texts of the device protocol and turns every refusal into a ProtocolError with a
 * message of its own. Decoding comes first and the size is checked after it, on the bytes and not
 * on the characters.
 */
#include "base/devices/protocol_text.h"

#include <span>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/crypto/random.h"

namespace brask {

namespace {

// Takes the bytes by value and hands them back, so that decoders can end with it.
std::string require_size(std::string bytes, std::size_t size, std::string_view label) {
  if (bytes.size() == size) return bytes;
  throw ProtocolError("invalid byte length for " + std::string(label) + ": expected " +
                      std::to_string(size) + ", got " + std::to_string(bytes.size()));
}

}  // namespace

std::string b64u_decode(std::string_view text) {
  if (auto bytes = from_base64url(text)) return *std::move(bytes);
  throw ProtocolError("invalid base64url encoding: it is not the canonical unpadded form");
}

std::string b64u_decode_array(std::string_view text, std::size_t size, std::string_view label) {
  return require_size(b64u_decode(text), size, label);
}

std::string hex_decode_array(std::string_view text, std::string_view label) {
  auto bytes = from_hex(text);
  if (!bytes) {
    // The length is looked at first: "abz" is reported as odd although it has a bad character too,
    // and "zz" as an invalid character.
    throw ProtocolError(text.size() % 2 ? "invalid hex encoding: odd number of digits"
                                        : "invalid hex encoding: invalid character");
  }
  return require_size(*std::move(bytes), kDeviceKeySize, label);
}

// `size` counts bytes, not characters: 16 bytes become 22 characters without padding.
std::string random_b64u(std::size_t size) {
  std::string bytes(size, '\0');
  fill_random(std::as_writable_bytes(std::span(bytes)));
  return to_base64url(bytes);
}

}  // namespace brask
