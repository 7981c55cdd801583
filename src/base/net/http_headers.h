// The headers of HTTP messages.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace brask {

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

// The value of the first header of that name, whatever case it is in.
std::optional<std::string_view> find_header(const HttpHeaders& headers, std::string_view name);

// A line break would begin a header, or a message, of its own.
bool is_one_line(std::string_view text);

// Whether it can be sent.
bool is_header(const HttpHeaders::value_type& header);

}  // namespace brask
