// What a shared secret is good for besides hiding a text: telling who sent one, and making keys.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace brask {

// The 32 bytes that only those who know the key can make of a text.
std::string hmac_sha256(std::string_view key, std::string_view text);

// A key made of a secret that needn't look random, such as one that two devices have agreed on.
// `info` says what the key is for: another text gives another key. Not more than 8160 bytes.
std::string hkdf_sha256(std::string_view secret, std::string_view salt, std::string_view info,
                        std::size_t size = 32);

// For tokens and codes that a stranger sends: the time that this takes doesn't tell where his text
// differs from ours.
bool is_same_secret(std::string_view ours, std::string_view sent);

}  // namespace brask
