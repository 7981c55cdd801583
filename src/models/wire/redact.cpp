#include "models/wire/redact.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

constexpr std::string_view kRedacted = "[REDACTED]";
constexpr std::size_t kLongestText = 64 * 1024;

// Values of other headers are too ordinary when they are shorter: "1", "true".
constexpr std::size_t kShortestSecret = 6;

bool names_a_secret(std::string_view header) {
  return contains_any(to_lower(header), {"auth", "key", "token", "secret", "cookie"});
}

bool holds_a_secret(std::string_view member) {
  static constexpr std::array<std::string_view, 10> kNames = {
      "apikey",       "api_key",       "api-key",       "x-api-key",      "access_token",
      "bearer_token", "authorization", "refresh_token", "x-goog-api-key", "proxy-authorization"};
  return std::ranges::find(kNames, to_lower(member)) != kNames.end();
}

// "user:password" of "http://user:password@host".
std::string_view login_of(std::string_view url) {
  if (const auto scheme = url.find("//"); scheme != std::string_view::npos) {
    url.remove_prefix(scheme + 2);
  }
  url = url.substr(0, url.find_first_of("/?#"));
  const auto end = url.rfind('@');
  return end == std::string_view::npos ? "" : url.substr(0, end);
}

bool is_in_word(std::string_view text, std::size_t at) {
  return at < text.size() && is_letter_or_digit(text[at]);
}

// Services of the user's own machine are content with "x" or "local" for a key, which stand in many
// words. So what may be a word or a number itself counts only where it stands alone.
bool may_be_a_word(std::string_view secret) {
  constexpr std::size_t kLong = 8;
  constexpr std::size_t kTooShortToTell = 4;
  return secret.size() < kTooShortToTell ||
         (secret.size() < kLong &&
          (std::ranges::all_of(secret, is_letter) || std::ranges::all_of(secret, is_digit)));
}

void hide(std::string& text, std::string_view secret) {
  const bool is_ordinary = may_be_a_word(secret);
  for (auto at = text.find(secret); at != std::string::npos; at = text.find(secret, at)) {
    const bool is_part =
        is_ordinary && (is_in_word(text, at - 1) || is_in_word(text, at + secret.size()));
    if (!is_part) text.replace(at, secret.size(), kRedacted);
    at += is_part ? 1 : kRedacted.size();
  }
}

std::string redact(std::string_view text, const std::vector<std::string>& secrets) {
  static const RE2 kNamed(
      R"re((?i)((?:\b(?:x-goog-api-key|x-api-key|api[_ -]?key|access[_-]token|refresh[_-]token|authorization)|[?&]key)["']?\s*[:=]\s*["']?)(?:(?:bearer|basic)\s+)?(?:\[REDACTED\]|[^\s"'\\,;&<>}\]]+))re");
  static const RE2 kScheme(
      R"re((?i)(\b(?:bearer|basic)[ \t]+)(?:\[REDACTED\]|[^\s"'\\,;&<>}\]]+))re");
  static const RE2 kKey(R"re(\b(?:sk-[A-Za-z0-9_-]{6,}|AIza[A-Za-z0-9_-]{12,}))re");

  std::string clean(text);
  for (const std::string& secret : secrets) hide(clean, secret);
  RE2::GlobalReplace(&clean, kNamed, "\\1[REDACTED]");
  RE2::GlobalReplace(&clean, kScheme, "\\1[REDACTED]");
  RE2::GlobalReplace(&clean, kKey, "[REDACTED]");
  return clean;
}

Json redact(const Json& value, const std::vector<std::string>& secrets) {
  if (const auto text = value.text()) return redact(*text, secrets);
  if (const JsonArray* items = value.array()) {
    JsonArray clean;
    for (const Json& item : *items) clean.push_back(redact(item, secrets));
    return clean;
  }
  if (const JsonObject* members = value.object()) {
    std::vector<JsonMember> clean;
    for (const auto& [name, member] : *members) {
      clean.push_back({redact(std::string_view(name), secrets),
                       holds_a_secret(name) ? Json(kRedacted) : redact(member, secrets)});
    }
    return JsonObject::of(std::move(clean));
  }
  return value;
}

}  // namespace

std::vector<std::string> secrets_of(const EngineSettings& config,
                                    const std::optional<std::string>& api_key) {
  std::vector<std::string> secrets;
  const auto add = [&](std::string_view secret) {
    secret = trim(secret);
    if (secret.empty()) return;
    secrets.emplace_back(secret);
    // Whoever quotes "Bearer abc" may quote "abc" alone.
    const std::string scheme = to_lower(secret.substr(0, secret.find(' ')));
    if (scheme == "bearer" || scheme == "basic") {
      secrets.emplace_back(trim(secret.substr(scheme.size())));
    }
  };
  add(api_key.value_or(""));
  add(config.proxy_password.value_or(""));
  for (const std::string& url :
       {config.proxy_url.value_or(""), config.request_url.value_or(""), config.api_base}) {
    const std::string_view login = login_of(url);
    add(login);
    add(login.substr(std::min(login.size(), login.find(':') + 1)));
  }
  for (const auto& [name, value] : config.custom_headers) {
    if (names_a_secret(name) || value.size() >= kShortestSecret) add(value);
  }
  std::erase(secrets, "");
  std::ranges::stable_sort(secrets, std::ranges::greater(), &std::string::size);
  return secrets;
}

std::string without_secrets(std::string_view text, const std::vector<std::string>& secrets) {
  if (text.size() > kLongestText) return "oversized provider diagnostic omitted";
  try {
    return write_json(redact(parse_json(text), secrets));
  } catch (const JsonError&) {
    return redact(text, secrets);
  }
}

}  // namespace brask
