// Texts in other encodings than ours.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// In UTF-8, from an encoding that iconv(3) knows by that name; else, and for what is valid UTF-8
// already, as to_utf8() has it. What is no character there becomes U+FFFD.
std::string to_utf8(std::string_view bytes, const std::string& charset);

// From GBK or Big5, whichever the text makes sense in. Nothing for what is in neither.
std::optional<std::string> from_chinese(std::string_view bytes);

// A file in UTF-8, for people to look at: its encoding is guessed. Nothing for what is no text.
std::optional<std::string> legible(std::string_view file);

}  // namespace brask
