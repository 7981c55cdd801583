// HTML as plain text.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// "&lt;" and the like as the characters they stand for, once. What is no entity stays.
std::string decode_html_entities(std::string_view text);

// The other way, as far as it takes to get the same text back.
std::string encode_html_entities(std::string_view text);

// A fragment as one line, without its tags.
std::string strip_tags_inline(std::string_view fragment);

// The value of an attribute in the text of one tag. Nothing when it is missing or empty.
std::optional<std::string> html_attr_value(std::string_view tag, std::string_view name);

}  // namespace brask
