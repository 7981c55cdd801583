#include "desktop/releases/release_feed.h"

#include <cstdlib>

#include "base/json/record_code.h"
#include "base/net/ask_within.h"
#include "base/net/http_status.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

template struct brask::RecordCode<brask::Release>;

namespace brask {

namespace {

using Kind = ReleaseFeedError::Kind;

constexpr std::size_t kLargestFeed = 32 << 20;

std::string ask(const HttpClient& client, HttpRequest request) {
  try {
    WholeReply answer =
        ask_within(std::chrono::seconds(15), client, std::move(request), kLargestFeed);
    if (answer.is_good()) return std::move(answer.text);
    throw ReleaseFeedError(Kind::status, status_text(answer.status), answer.status);
  } catch (const HttpError& error) {
    throw ReleaseFeedError(Kind::no_reply, error.what());
  }
}

}  // namespace

std::optional<std::string> ReleaseAsset::sha256() const {
  constexpr std::string_view kPrefix = "sha256:";
  if (!digest || !digest->starts_with(kPrefix)) return std::nullopt;
  return digest->substr(kPrefix.size());
}

std::vector<Release> load_releases(const HttpClient& client, const std::string& api,
                                   const std::string& repository, int count,
                                   const std::optional<std::string>& token) {
  const std::string base(without_slashes_at_end(api));
  HttpRequest request{.url = base + "/repos/" + std::string(trim(repository)) +
                             "/releases?per_page=" + std::to_string(count),
                      .headers = {{"Accept", "application/vnd.github+json"}},
                      .follow_redirects = true,
                      .accept_compressed = true};
  if (token) request.headers.emplace_back("Authorization", "Bearer " + *token);
  const std::string text = ask(client, std::move(request));
  try {
    std::vector<Release> releases;
    const Json list = parse_json(text);
    if (!list.array()) throw JsonError("expected a list of releases");
    for (const Json& release : *list.array()) releases.push_back(from_json<Release>(release));
    return releases;
  } catch (const JsonError& error) {
    throw ReleaseFeedError(Kind::unreadable, error.what());
  }
}

std::string address_from_environment(const char* name) {
  const char* const value = std::getenv(name);
  return std::string(without_slashes_at_end(trim(value ? value : "")));
}

}  // namespace brask
