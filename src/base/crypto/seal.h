// Encryption with AES-256-GCM.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

inline constexpr std::size_t kSealKeySize = 32;
inline constexpr std::size_t kSealNonceSize = 12;

// Encrypts under a nonce of its own: the nonce, the ciphertext and its tag of 16
// bytes, one after the other. `key` has kSealKeySize bytes.
std::string seal(std::string_view key, std::string_view secret);

// Nothing when the key is another one or a byte was changed.
std::optional<std::string> unseal(std::string_view key, std::string_view sealed);

// The same for formats that others have made: the nonce travels by itself, and what is sealed is
// the ciphertext and its tag. A nonce must never come twice with one key. `context` isn't part of
// it, but the seal opens with the same context only.
std::string seal_with_nonce(std::string_view key, std::string_view nonce, std::string_view secret,
                            std::string_view context = "");
std::optional<std::string> unseal_with_nonce(std::string_view key, std::string_view nonce,
                                             std::string_view sealed,
                                             std::string_view context = "");

// 12 random bytes.
std::string new_seal_nonce();

}  // namespace brask
