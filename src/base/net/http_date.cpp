/*
 * Has libcurl parse the date and maps its failure value to nothing.
 */
#include "base/net/http_date.h"

#include <curl/curl.h>

namespace brask {

std::optional<std::int64_t> parse_http_date(const std::string& text) {
  const std::int64_t seconds = curl_getdate(text.c_str(), nullptr);
  // Only -1 means failure; 0 is the beginning of 1970.
  if (seconds == -1) return std::nullopt;
  return seconds;
}

}  // namespace brask
