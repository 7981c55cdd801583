// Texts that stand in a page without ending the element around them.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// For a style element.
std::string escape_style_body(std::string_view css);

// For a script element. Strings, templates and comments keep their meaning.
std::string escape_script_body(std::string_view script);

// For JSON in a script element.
std::string escape_json(std::string json);

// A text as JavaScript has it, in double quotes.
std::string script_literal(std::string_view text);

}  // namespace brask
