/*
 * Finds a header by its name and tells whether one fits in its line of a message.
 */
#include "base/net/http_headers.h"

#include "base/text/ascii.h"

namespace brask {

std::optional<std::string_view> find_header(const HttpHeaders& headers, std::string_view name) {
  for (const auto& [key, value] : headers) {
    if (equal_ignoring_case(key, name)) return value;
  }
  return std::nullopt;
}

bool is_one_line(std::string_view text) {
  // The length is given because the text holds a NUL, at which a bare literal would end.
  return text.find_first_of(std::string_view("\r\n\0", 3)) == std::string_view::npos;
}

bool is_header(const HttpHeaders::value_type& header) {
  const auto& [name, value] = header;
  return !name.empty() && name.find_first_of(":; ") == std::string::npos && is_one_line(name) &&
         is_one_line(value);
}

}  // namespace brask
