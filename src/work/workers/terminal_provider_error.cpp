#include "work/workers/terminal_provider_error.h"

#include <algorithm>
#include <string>

#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kPrefixes[] = {
    "⚠️", "⚠", "❌", "error:", "fatal:", "api error:", "provider error:", "[error]", "warning:"};

constexpr std::string_view kQuota = "provider_quota_reached";
constexpr std::string_view kBanner = "provider_error_banner";

// Where a phrase counts. Agents say such things as well, but only services begin with them, or with
// one of the prefixes.
enum Place { anywhere = 1, beginning = 2, both = 3 };

constexpr struct {
  std::string_view kind, text;
  Place place;
} kPhrases[] = {{kQuota, "individual quota reached", both},
                {kQuota, "quota reached", both},
                {kQuota, "quota exceeded", both},
                {kQuota, "insufficient_quota", both},
                {kQuota, "insufficient quota", both},
                {kQuota, "you have exceeded your current quota", beginning},
                {kQuota, "you've exceeded your current quota", beginning},
                {kQuota, "exceeded your current quota", anywhere},
                {kQuota, "you have exceeded your usage limit", beginning},
                {kQuota, "exceeded your usage limit", anywhere},
                {kQuota, "you've hit your limit", beginning},
                {kQuota, "you have hit your limit", beginning},
                {kQuota, "hit your limit", anywhere},
                {kQuota, "usage limit reached", both},
                {kQuota, "daily limit reached", both},
                {kQuota, "weekly limit reached", both},
                {kQuota, "rate limit exceeded", both},
                {kQuota, "rate_limit_exceeded", both},
                {kQuota, "too many requests", beginning},
                {kQuota, "out of quota", both},
                {kQuota, "credits exhausted", both},
                {kQuota, "your credit balance is too low", beginning},
                {kQuota, "credit balance is too low", both},
                {kQuota, "no credit or quota left", both},
                {kBanner, "authentication failed", both},
                {kBanner, "invalid api key", both},
                {kBanner, "invalid_api_key", both},
                {kBanner, "account suspended", both},
                {kBanner, "account disabled", both},
                {kBanner, "not authenticated", both},
                {kBanner, "not logged in", beginning},
                {kBanner, "please sign in", beginning},
                {kBanner, "please log in", beginning},
                {kBanner, "login required", both},
                {kBanner, "subscription required", beginning},
                {kBanner, "plan model not specified", both},
                {kBanner, "http 401", beginning},
                {kBanner, "http 402", beginning},
                {kBanner, "http 403", beginning},
                {kBanner, "http 429", beginning}};

}  // namespace

std::optional<std::string_view> detect_terminal_provider_error(std::string_view last_words) {
  constexpr std::size_t kLongest = 500;  // characters
  constexpr int kMostLines = 4;
  last_words = trim(last_words);
  if (last_words.empty() || count_characters(last_words) > kLongest) return std::nullopt;
  const auto lines = split_lines(last_words);
  if (std::ranges::count_if(lines, [](auto line) { return !is_blank(line); }) > kMostLines) {
    return std::nullopt;
  }

  const std::string lower = to_lower(last_words);
  std::string_view body = lower;
  bool has_prefix = false;
  for (;;) {
    body = trim(body);
    const auto* const prefix =
        std::ranges::find_if(kPrefixes, [&](auto it) { return body.starts_with(it); });
    if (prefix == std::end(kPrefixes)) break;
    body.remove_prefix(prefix->size());
    has_prefix = true;
  }
  const auto* const phrase = std::ranges::find_if(kPhrases, [&](const auto& it) {
    return ((it.place & beginning) && body.starts_with(it.text)) ||
           ((it.place & anywhere) && has_prefix && body.find(it.text) != body.npos);
  });
  return phrase == std::end(kPhrases) ? std::nullopt : std::optional(phrase->kind);
}

std::optional<std::string_view> detect_terminal_provider_error(std::string_view engine,
                                                               std::string_view last_words) {
  return engine.starts_with("acp:") ? detect_terminal_provider_error(last_words) : std::nullopt;
}

}  // namespace brask
