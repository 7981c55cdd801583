// Bytes as text: hexadecimal and base64.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// Lower case.
std::string to_hex(std::string_view bytes);

// In either case. Nothing for a text that is anything else.
std::optional<std::string> from_hex(std::string_view text);

// The standard alphabet, padded.
std::string to_base64(std::string_view bytes);

// Strict: the padding has to be there, and unused bits have to be zero. Nothing
// for a text that to_base64() would not give.
std::optional<std::string> from_base64(std::string_view text);

// The same with the alphabet for URLs and names of files ("-" and "_"), and without padding.
std::string to_base64url(std::string_view bytes);
std::optional<std::string> from_base64url(std::string_view text);

}  // namespace brask
