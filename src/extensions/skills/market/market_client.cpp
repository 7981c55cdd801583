/*
 * Asks a marketplace over HTTP and picks a short description out of a skill's page. Connecting,
 * waiting for the head and reading the body all run under one time limit, and the body is bounded
 * in bytes. The page is searched as plain text rather than parsed as HTML, so only the exact
 * spellings below are found.
 */
#include "extensions/skills/market/market_client.h"

#include <algorithm>

#include "agent/web/html_text.h"
#include "base/async/cancel.h"
#include "base/net/http_client.h"
#include "base/text/ascii.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// What stands between the first of these and the next of those.
std::optional<std::string_view> between(std::string_view text, std::string_view begin,
                                        std::string_view end) {
  const std::size_t first = text.find(begin);
  if (first == text.npos) return std::nullopt;
  text.remove_prefix(first + begin.size());
  const std::size_t last = text.find(end);
  return last == text.npos ? std::nullopt : std::optional(text.substr(0, last));
}

std::string summary_of(std::string_view text) { return shortened(text, 220, "..."); }

std::string read_beginning(HttpReply& reply, std::size_t most) {
  std::string body;
  while (body.size() < most) {
    const auto piece = wait_for(reply.body());
    if (!piece) break;
    body += *piece;
  }
  // The last piece may go past `most`, so the end is cut. The min matters: resize alone would pad
  // a shorter body with zero bytes.
  body.resize(std::min(body.size(), most));
  return body;
}

}  // namespace

WholeReply ask_market(const std::string& url, const std::string& token, Duration limit,
                      std::size_t most, bool may_cut) {
  HttpRequest request{
      .url = url, .follow_redirects = true, .stay_encrypted = true, .accept_compressed = true};
  if (!is_blank(token)) {
    request.headers.push_back({"Authorization", "Bearer " + std::string(trim(token))});
  }
  // The reply lives inside the function, so its body has to be read there, and the 10 seconds for
  // connecting count towards `limit`. The request is moved out, so this can run only once.
  const auto answer = within(limit, [&] {
    HttpReply reply =
        HttpClient({.connect_timeout = std::chrono::seconds(10)}).send(std::move(request));
    WholeReply result{.status = wait_for(reply.head()).status};
    result.text = may_cut ? read_beginning(reply, most) : reply.read_all(most);
    return result;
  });
  if (!answer) throw HttpError(HttpError::Kind::timeout, "the server takes too long");
  return *answer;
}

std::string description_on_page(const std::string& html) {
  // The quote is left open so that a class such as "prose x" is found too. When the first plain
  // paragraph after it has no text, the social description is tried.
  const std::size_t prose = html.find("class=\"prose");
  if (prose != html.npos) {
    const auto paragraph = between(std::string_view(html).substr(prose), "<p>", "</p>");
    const std::string text = strip_tags_inline(paragraph.value_or(""));
    if (!text.empty()) return summary_of(text);
  }
  const auto social = between(html, "<meta name=\"twitter:description\" content=\"", "\"");
  const std::string text = strip_tags_inline(social.value_or(""));
  const std::string lower = to_lower(text);
  // These are on every page.
  if (text.empty() || lower == "discover and install skills for ai agents." ||
      lower.starts_with("install the ")) {
    return "";
  }
  return summary_of(text);
}

}  // namespace brask
