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

}  // namespace brask
