// "zstd-1": how devices make long messages short before they seal them.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// What another device says when it can read this.
inline constexpr std::string_view kRelayEncoding = "zstd-1";

// The text as it is, unless the other device accepts the encoding and that saves something.
std::string encode_relay_message(std::string text, bool accepts_encoding);

// The text again, of either form. Throws Failure. A message that claims more than 64 MiB, or holds
// more than it claims, costs no memory.
std::string decode_relay_message(std::string bytes);

bool is_encoded_relay_message(std::string_view bytes);

}  // namespace brask
