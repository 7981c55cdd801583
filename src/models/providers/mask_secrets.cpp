#include "models/providers/mask_secrets.h"

#include <re2/re2.h>

#include "base/json/json.h"
#include "base/text/address_logins.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kMask = "••••";

bool is_masked(std::string_view value) { return value.find("•") != value.npos; }

std::string mask_of(std::string_view secret) {
  constexpr std::size_t kLongEnough = 9;
  if (count_characters(secret) < kLongEnough) return std::string(kMask);
  return std::string(first_characters(secret, 2)) + std::string(kMask) +
         std::string(last_characters(secret, 2));
}

void replace_all(std::string& text, std::string_view from, std::string_view to) {
  for (auto at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
    text.replace(at, from.size(), to);
  }
}

// The pattern has two groups: what stays, and what is masked.
std::string mask_matches(const std::string& text, const RE2& pattern) {
  std::string masked;
  std::size_t done = 0;
  re2::StringPiece groups[3];
  while (pattern.Match(text, done, text.size(), RE2::UNANCHORED, groups, 3)) {
    const auto begin = static_cast<std::size_t>(groups[2].data() - text.data());
    masked.append(text, done, begin - done);
    masked += is_masked({groups[2].data(), groups[2].size()}) ? std::string(groups[2]) : kMask;
    done = begin + groups[2].size();
  }
  return masked.append(text, done);
}

// Where the text that begins with a quote ends, if it does so on its line.
std::size_t closing_quote(std::string_view text) {
  for (std::size_t at = 1; at < text.size() && text[at] != '\n'; ++at) {
    if (text[at] == text[0]) return at;
    if (text[at] == '\\') ++at;
  }
  return text.npos;
}

// The credential in what stands behind a name: a part of it, which may be empty.
std::string_view credential_in(std::string_view value) {
  if (value.starts_with('"') || value.starts_with('\'')) {
    const std::size_t end = closing_quote(value);
    if (end != value.npos) {
      const std::string_view inside = value.substr(1, end - 1);
      return inside == "$" ? "" : inside;
    }
  }
  if (value.starts_with('{') || value.starts_with('[')) return "";
  value = trim(value.substr(0, value.find_first_of("#&,}\r\n")));
  static const RE2 kScheme("(?i)(?:bearer|basic|token) +");
  re2::StringPiece rest(value.data(), value.size());
  RE2::Consume(&rest, kScheme);
  value = {rest.data(), rest.size()};
  return value == "$" || value == "null" ? "" : value;
}

// Values of members that are called like a credential, in the notations of settings files.
std::string mask_named(const std::string& text) {
  static const RE2 kName(
      R"re((?im)(?:^|[{,])[ \t]*["']*(?:token|apikey|secret|api[_-]key|password|x-api-key|)re"
      R"re(auth[_-]?token|access[_-]?token|refresh[_-]?token|authorization|x-goog-api-key|)re"
      R"re(anthropic_auth_token|experimental_bearer_token)["']*[ \t]*[:=][ \t]*)re");
  std::string masked;
  std::size_t done = 0;
  re2::StringPiece name;
  while (kName.Match(text, done, text.size(), RE2::UNANCHORED, &name, 1)) {
    const std::size_t value = static_cast<std::size_t>(name.data() - text.data()) + name.size();
    const std::string_view secret = credential_in(std::string_view(text).substr(value));
    if (!secret.empty() && !is_masked(secret)) {
      const auto begin = static_cast<std::size_t>(secret.data() - text.data());
      masked.append(text, done, begin - done);
      masked += kMask;
      done = begin + secret.size();
    } else {
      masked.append(text, done, value - done);
      done = value;
    }
  }
  return masked.append(text, done);
}

std::string mask_passwords(const std::string& text) {
  std::string masked;
  std::size_t done = 0;
  for (const std::string_view password : passwords_in(text)) {
    if (is_masked(password)) continue;
    const auto begin = static_cast<std::size_t>(password.data() - text.data());
    masked.append(text, done, begin - done);
    masked += kMask;
    done = begin + password.size();
  }
  return masked.append(text, done);
}

}  // namespace

std::string mask_secrets(std::string_view text, const std::vector<std::string>& secrets,
                         bool shows_ends) {
  static const RE2 kQuery(R"re((?i)([?&](?:key|api_key|token|access_token)=)([^\s&"']+))re");
  static const RE2 kBearer(R"re((?i)(bearer )([^\s"',}]+))re");
  static const RE2 kKey(R"re((\bsk-)([A-Za-z0-9_-]{8,}))re");
  static const RE2 kGitHubToken(R"re((\bghp_)([A-Za-z0-9_-]{16,}))re");
  // A private key in one line, as settings have it, and lines of one, whatever diffs and quotes put
  // around them: a long one, and the shorter ones behind it.
  static const RE2 kQuotedKey(
      R"re((-----BEGIN [A-Z0-9 ]*PRIVATE KEY[A-Z ]*-----)((?: ?[\w+/=\\]{40,})+(?: [\w+/=\\]+)?))re");
  static const RE2 kKeyLines(
      R"re((?m)^([^\w\n]*)([A-Za-z0-9][A-Za-z0-9+/]{59,}={0,2}(?:\\[nr])*[^\w\n]*)re"
      R"re((?:\n[^\w\n]*[\w+/=]+(?:\\[nr])*[^\w\n]*)*)$)re");

  std::string masked(text);
  for (const std::string& written : secrets) {
    const std::string_view secret = trim(written);
    constexpr std::size_t kTooOrdinary = 3;
    if (secret.size() <= kTooOrdinary) continue;
    const std::string mask = shows_ends ? mask_of(secret) : std::string(kMask);
    replace_all(masked, secret, mask);
    const std::string quoted = write_json(secret);  // as other texts quote it
    replace_all(masked, std::string_view(quoted).substr(1, quoted.size() - 2), mask);
  }
  masked = mask_passwords(mask_named(masked));
  for (const RE2* pattern : {&kQuery, &kBearer, &kKey, &kGitHubToken, &kQuotedKey, &kKeyLines}) {
    masked = mask_matches(masked, *pattern);
  }
  return masked;
}

}  // namespace brask
