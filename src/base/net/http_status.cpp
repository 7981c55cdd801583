/*
 * Builds the text for an HTTP status from its number and, when a fixed table knows it, its usual
 * reason phrase. The number is always written first, so a status outside the table still gives a
 * usable text. Nothing is kept between calls.
 */
#include "base/net/http_status.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace brask {

std::string status_text(int status) {
  // The search below goes through this table from the start and doesn't rely on its order; sorting
  // only helps the reader. A status named twice would get the first name.
  constexpr std::pair<int, std::string_view> kReasons[] = {{200, "OK"},
                                                           {301, "Moved Permanently"},
                                                           {302, "Found"},
                                                           {304, "Not Modified"},
                                                           {400, "Bad Request"},
                                                           {401, "Unauthorized"},
                                                           {402, "Payment Required"},
                                                           {403, "Forbidden"},
                                                           {404, "Not Found"},
                                                           {405, "Method Not Allowed"},
                                                           {406, "Not Acceptable"},
                                                           {408, "Request Timeout"},
                                                           {409, "Conflict"},
                                                           {410, "Gone"},
                                                           {418, "I'm a teapot"},
                                                           {422, "Unprocessable Entity"},
                                                           {429, "Too Many Requests"},
                                                           {451, "Unavailable For Legal Reasons"},
                                                           {500, "Internal Server Error"},
                                                           {501, "Not Implemented"},
                                                           {502, "Bad Gateway"},
                                                           {503, "Service Unavailable"},
                                                           {504, "Gateway Timeout"}};
  // The projection compares only the number of each pair. Without a match the result is the end of
  // the table, which must not be dereferenced.
  const auto* found = std::ranges::find(kReasons, status, &std::pair<int, std::string_view>::first);
  std::string text = std::to_string(status);
  // 404 becomes "404" and then "404 Not Found", while 299 isn't in the table and stays "299".
  if (found != std::end(kReasons)) text.append(" ").append(found->second);
  return text;
}

}  // namespace brask
