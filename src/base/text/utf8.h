// UTF-8: is it, and making it so.
#pragma once

#include <string>
#include <string_view>

namespace brask {

bool is_utf8(std::string_view bytes);

// Each invalid sequence becomes one U+FFFD; valid text stays as it is.
std::string to_utf8(std::string_view bytes);

// How many bytes at the end begin a character whose rest may still come.
std::size_t unfinished_end(std::string_view bytes);

// Whether there is one from U+0000 to U+001F, or from U+007F to U+009F. The text has to be valid.
bool has_control_character(std::string_view text);

// Characters are counted as code points; the text has to be valid.
std::size_t count_characters(std::string_view text);
// As much of the text's beginning, or end, as holds that many characters.
std::string_view first_characters(std::string_view text, std::size_t count);
std::string_view last_characters(std::string_view text, std::size_t count);

// The code points of a valid text.
std::u32string characters_of(std::string_view text);

// Appends one character. `code` is at most 0x10FFFF and no surrogate.
void append_utf8(std::string& out, char32_t code);

}  // namespace brask
