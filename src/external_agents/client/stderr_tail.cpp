/*
 * Screens each line of an agent's stderr for credentials and keeps the last few that result. A
 * line passes whole or is replaced whole by a fixed text, never cut. add() does this before it
 * logs or stores, so text() has nothing left to check. The log is written before the lock on the
 * shared lines is taken.
 */
#include "external_agents/client/stderr_tail.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kRedacted = "[credential-bearing diagnostic redacted]";

constexpr std::array<std::string_view, 8> kKeys{"authorization", "apikey", "api_key",  "api-key",
                                                "token",         "secret", "password", "passwd"};
// What the keys of well-known services begin with, in lower case.
constexpr std::array<std::string_view, 14> kKeyBeginnings{
    "sk-",         "sk_",    "ghp_",  "gho_",  "ghs_", "ghu_", "ghr_",
    "github_pat_", "glpat-", "xoxb-", "xoxp-", "aiza", "akia", "asia"};

constexpr bool is_word(char c) { return is_letter_or_digit(c) || c == '_'; }

// A value behind a key's name, which may stand in quotes as JSON has it.
bool names_credential(std::string_view line) {
  // Tries each separator, since the key may stand before a later one: in "url: x token=abc" the
  // name before ":" is no key, but the one before "=" ends with "token". Matching the end also
  // catches "access_token".
  for (std::size_t at = line.find_first_of(":="); at != line.npos;
       at = line.find_first_of(":=", at + 1)) {
    std::string_view name = trim(line.substr(0, at));
    while (name.ends_with('"') || name.ends_with('\'') || name.ends_with('\\'))
      name.remove_suffix(1);
    if (std::ranges::any_of(kKeys, [&](auto key) { return name.ends_with(key); })) return true;
  }
  return false;
}

bool names_scheme(std::string_view line) {
  while (!(line = trim(line)).empty()) {
    const std::size_t end = std::min(line.find_first_of(" \t\r\n\v\f"), line.size());
    std::string_view word = line.substr(0, end);
    line.remove_prefix(end);
    const std::size_t first = word.find_first_not_of("'\":");
    // A word of quotes and colons alone has no first letter, and substr() would throw on npos.
    if (first == word.npos) continue;
    word = word.substr(first, word.find_last_not_of("'\":") + 1 - first);
    if (word == "bearer" || word == "basic") return true;
  }
  return false;
}

bool has_key(std::string_view line) {
  for (const std::string_view prefix : kKeyBeginnings) {
    for (std::size_t at = line.find(prefix); at != line.npos; at = line.find(prefix, at + 1)) {
      const std::size_t next = at + prefix.size();
      // Inside a longer word it is no key: "task-1" holds "sk-", but behind an "a".
      if (at > 0 && is_word(line[at - 1])) continue;
      if (next < line.size() && line[next] != '_' && is_word(line[next])) return true;
    }
  }
  return false;
}

}  // namespace

std::string safe_stderr_line(std::string_view line) {
  if (line.size() > StderrTail::kLongestLine) return std::string(StderrTail::kTooLong);
  const std::string lower = to_lower(line);
  const std::size_t url = lower.find("://");
  // The "@" may stand anywhere behind "://", so some lines without a login are replaced too.
  const bool has_login = url != lower.npos && lower.find('@', url) != lower.npos;
  const bool secret = names_credential(lower) || names_scheme(lower) || has_login || has_key(lower);
  return std::string(secret ? kRedacted : line);
}

void StderrTail::add(const std::string& client_id, std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  std::string safe = safe_stderr_line(to_utf8(line));
  if (trim(safe).empty()) return;
  log_warning("acp", fill_in("ACP client stderr: id={} {}", client_id, safe));
  constexpr std::size_t kMostLines = 20;
  const auto lines = lines_.lock();
  if (lines->size() == kMostLines) lines->pop_front();
  lines->push_back(std::move(safe));
}

std::string StderrTail::text() const {
  constexpr std::size_t kShown = 8;
  const auto lines = lines_.lock();
  return joined(*lines | std::views::drop(lines->size() - std::min(lines->size(), kShown)), "\n");
}

}  // namespace brask
