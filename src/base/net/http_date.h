// The dates of HTTP headers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace brask {

// "Wed, 21 Oct 2015 07:28:00 GMT" as seconds since the beginning of 1970. Takes the
// older forms too, and other zones. Nothing when it is no date.
std::optional<std::int64_t> parse_http_date(const std::string& text);

}  // namespace brask
