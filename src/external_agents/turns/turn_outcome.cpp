/*
 * Turns what an agent says about a failed prompt, a failed turn or a compaction into exceptions or
 * token counts. Its three entry points are independent and share only constant tables and small
 * helpers. An error that answers the prompt is read member by member for a provider's code and
 * status. The last words of a turn are stripped of warning marks and searched for known
 * complaints, with checks that keep ordinary answers from matching. The answer to a compaction is
 * parsed strictly, and what doesn't fit throws.
 */
#include "external_agents/turns/turn_outcome.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "external_agents/client/agent_failure.h"
#include "external_agents/sessions/refusal.h"
#include "models/ai_error.h"

namespace brask {

namespace {

// All in lower case.
constexpr std::array<std::string_view, 9> kMarks{
    "⚠️", "⚠", "❌", "error:", "fatal:", "api error:", "provider error:", "[error]", "warning:"};
// A complaint begins with such a phrase. In a message that is marked as one it may stand anywhere.
enum Place { kBoth, kFirst, kMarked };
// kFirst counts only at the very start, even in a marked message. kMarked needs a mark but may
// stand anywhere, and kBoth counts at the start or, with a mark, anywhere.
struct Phrase {
  std::string_view text;
  Place place = kBoth;
};
// These are compared with a lowered message, so an entry with a capital would never match. The
// short kMarked forms catch what the kFirst ones miss behind other words, as in "error: sorry,
// you've hit your limit".
constexpr Phrase kComplaints[] = {
    {"individual quota reached"},
    {"quota reached"},
    {"quota exceeded"},
    {"insufficient_quota"},
    {"insufficient quota"},
    {"you have exceeded your current quota", kFirst},
    {"you've exceeded your current quota", kFirst},
    {"you have exceeded your usage limit", kFirst},
    {"you've hit your limit", kFirst},
    {"you have hit your limit", kFirst},
    {"usage limit reached"},
    {"daily limit reached"},
    {"weekly limit reached"},
    {"rate limit exceeded"},
    {"rate_limit_exceeded"},
    {"too many requests", kFirst},
    {"out of quota"},
    {"credits exhausted"},
    {"your credit balance is too low", kFirst},
    {"credit balance is too low"},
    {"no credit or quota left"},
    {"authentication failed"},
    {"invalid api key"},
    {"invalid_api_key"},
    {"account suspended"},
    {"account disabled"},
    {"not authenticated"},
    {"not logged in", kFirst},
    {"please sign in", kFirst},
    {"please log in", kFirst},
    {"login required"},
    {"subscription required", kFirst},
    {"plan model not specified"},
    {"http 401", kFirst},
    {"http 402", kFirst},
    {"http 403", kFirst},
    {"http 429", kFirst},
    {"exceeded your current quota", kMarked},
    {"exceeded your usage limit", kMarked},
    {"hit your limit", kMarked},
};

// Those about the user's own limit are no part of an answer, whatever comes behind them.
constexpr std::array<std::string_view, 4> kOwnLimit{"exceeded your current quota",
                                                    "exceeded your usage limit", "hit your limit",
                                                    "credit balance is too low"};
// With these a complaint goes on; the last are names of what "http 401" and the others mean.
constexpr std::array<std::string_view, 8> kGoingOn{"for",          "from",
                                                   "to",           "provided",
                                                   "unauthorized", "payment required",
                                                   "forbidden",    "too many requests"};

// Whether a complaint may go on like that behind its phrase. An answer may use the same words, as
// in "Login required pages now redirect to /login."
bool may_follow(std::string_view rest) {
  constexpr std::string_view kQuotes = "\"'`";
  constexpr std::string_view kOtherMarks[] = {"·",  "•",  "–",  "—",  "…",  "。", "，",
                                              "、", "！", "：", "；", "（", "）"};
  // The min() turns npos into the size, so a blank rest gives an empty view instead of an
  // exception. A line break isn't skipped: it ends the complaint like punctuation.
  const std::string_view next = rest.substr(std::min(rest.find_first_not_of(" \t"), rest.size()));
  // Matches whole words only: "for" goes on a complaint, "format" doesn't.
  const auto begins = [&](std::string_view word) {
    return next.starts_with(word) &&
           (next.size() == word.size() || !is_letter_or_digit(next[word.size()]));
  };
  if (next.empty()) return true;
  const bool is_attached = next.size() == rest.size();
  // A letter or digit right behind the phrase makes it another word, as in "http 4031". Behind a
  // space, only the words of kGoingOn will do.
  if (is_letter_or_digit(next[0])) return !is_attached && std::ranges::any_of(kGoingOn, begins);
  // Beyond ASCII only the listed punctuation passes; a letter of another script counts as the
  // answer going on.
  if (static_cast<unsigned char>(next[0]) >= 0x80) {
    return std::ranges::any_of(kOtherMarks, [&](auto mark) { return next.starts_with(mark); });
  }
  // "HTTP 403-like answers"
  const bool is_joined = is_attached && next.size() > 1 && is_letter_or_digit(next[1]) &&
                         (next[0] == '-' || next[0] == '_' || next[0] == '/');
  // A quote behind the phrase suggests that an answer is citing it, as in: pages with "login
  // required" have no test.
  return !is_joined && kQuotes.find(next[0]) == kQuotes.npos;
}

// The phrase itself is searched for an own-limit wording, so longer entries such as "you've hit
// your limit" are covered too. Hence "You've hit your limit today" counts, though "today" is not
// in kGoingOn.
bool is_complaint(std::string_view phrase, std::string_view rest) {
  return contains_any(phrase, kOwnLimit) || may_follow(rest);
}

bool says_complaint(std::string_view text, bool is_marked) {
  return std::ranges::any_of(kComplaints, [&](const Phrase& it) {
    // Goes on past an occurrence that doesn't count, since a later one in a marked message still
    // may.
    for (std::size_t at = 0; (at = text.find(it.text, at)) != text.npos; at += it.text.size()) {
      const bool counts = (at == 0 && it.place != kMarked) || (is_marked && it.place != kFirst);
      if (counts && is_complaint(it.text, text.substr(at + it.text.size()))) return true;
    }
    return false;
  });
}

std::ptrdiff_t filled_lines(std::string_view text) {
  return std::ranges::count_if(split_lines(text), std::not_fn(is_blank));
}

AiFailure provider_failure(const std::string& message, const std::string& client_id,
                           std::optional<std::string> code, std::optional<std::uint16_t> status) {
  return AiFailure::provider(
      AiProviderError::from_parts(message, "acp:" + client_id, std::move(code), status));
}

// Lets the same member hold either kind of number: 503 is taken as a status, while a JSON-RPC code
// such as -32603 is not.
std::optional<std::uint16_t> http_error(const Json& value) {
  const auto status = value.natural();
  if (!status || *status < 400 || *status > 599) return std::nullopt;
  return static_cast<std::uint16_t>(*status);
}

}  // namespace

void throw_prompt_failure(const JsonRpcError& error, const std::string& client_id,
                          const std::vector<acp::AuthMethod>& sign_ins) {
  const Json data = error.data.value_or(Json());
  Json payload = data;
  // The details may be nested. If several of these members are objects, the last name in the list
  // wins.
  for (const char* name : {"error", "errorDetail", "providerError"}) {
    if (data[name].object()) payload = data[name];
  }
  std::optional<AiProviderError> known;
  try {
    if (payload.object()) known = from_json<AiProviderError>(payload);
  } catch (const JsonError&) {
    // It says so in another way.
  }
  if (known) {
    known->provider = "acp:" + client_id;
    throw AiFailure::provider(*known);
  }

  std::optional<std::string> code;
  // A later name overrides an earlier one, so providerCode is strongest. Numbers are no text and
  // are left to the status below.
  for (const char* name : {"code", "status", "providerCode"}) {
    if (const auto text = payload[name].text()) code = std::string(*text);
  }
  // The error's own code is the weakest source; a status in the payload replaces it, httpStatus
  // last.
  std::optional<std::uint16_t> status = http_error(error.code);
  for (const char* name : {"code", "status", "httpStatus"}) {
    if (const auto found = http_error(payload[name])) status = found;
  }
  if (!status && client_id == "antigravity" && code == "NOT_FOUND") status = 404;
  // Without a status or a providerCode nothing shows that the provider is speaking. A bare text in
  // "code" is not enough.
  if (!status && !payload["providerCode"].text()) throw_refusal(error, client_id, sign_ins);
  // The text of error.what() stands in when the chosen member holds no text.
  const Json* said = payload.find("providerMessage");
  const auto message = said ? said->text() : payload["message"].text();
  throw provider_failure(std::string(message.value_or(error.what())), client_id, std::move(code),
                         status);
}

void refuse_told_failure(std::string_view last_words, const std::string& client_id) {
  const std::string_view said = trim(last_words);
  if (client_id == "antigravity") {
    std::string_view plain = said;
    // The longer mark must come first: the shorter one is its beginning and would leave an
    // invisible character behind, so the comparison below would fail. kMarks keeps the same order.
    for (const std::string_view mark : {"⚠️", "⚠"}) {
      if (!plain.starts_with(mark)) continue;
      plain = trim(plain.substr(mark.size()));
      break;
    }
    if (plain == "NOT_FOUND (code 404): Requested entity was not found.") {
      throw provider_failure(std::string(said), client_id, "NOT_FOUND", std::uint16_t(404));
    }
  }
  // A complaint is short. Above 500 characters or four filled lines the text is taken for an
  // answer, whatever it says.
  if (said.empty() || first_characters(said, 500).size() < said.size() || filled_lines(said) > 4) {
    return;
  }
  const std::string lower = to_lower(said);
  std::string_view text = lower;
  bool marked = false;
  // Marks may be stacked: "⚠️ Error: quota reached" loses two of them in two rounds, and the third
  // finds none and ends the loop. Trimming each round brings the phrase to position 0, where
  // says_complaint() expects it.
  for (bool found = true; found;) {
    text = trim(text);
    const auto mark =
        std::ranges::find_if(kMarks, [&](auto mark) { return text.starts_with(mark); });
    found = mark != kMarks.end();
    if (found) text.remove_prefix(mark->size());
    marked |= found;
  }
  if (says_complaint(text, marked)) throw AgentFailure(AgentFault::service, std::string(said));
}

std::optional<CompactionCounts> read_compaction(std::string_view answer) {
  constexpr std::string_view kDone = "Compaction complete.";
  constexpr std::string_view kTokens = " Tokens: ";
  constexpr std::string_view kArrow = " -> ";
  std::string_view text = trim(answer);
  // Nothing returned still means success, only without counts.
  if (text == kDone) return std::nullopt;
  const bool is_failure = text.starts_with("Compaction failed:") || text.starts_with("/compact ");
  // Made ahead because each check below throws the same failure. It keeps the agent's own words
  // only where they tell of a failure.
  const AgentFailure unconfirmed(
      AgentFault::service,
      is_failure ? std::string(text)
                 : "OMP did not confirm that /compact ran; check the external agent output");
  if (!text.starts_with(kDone)) throw unconfirmed;
  text.remove_prefix(kDone.size());
  const std::size_t arrow = text.find(kArrow);
  const std::size_t end = text.find(" (saved ");
  if (!text.starts_with(kTokens) || arrow == text.npos || end == text.npos || end < arrow) {
    throw unconfirmed;
  }
  // With " Tokens: 1200 -> 300 (saved 900)" the arrow is at 13 and the end at 20, so the counts
  // are the 4 characters from 9 and the 3 from 17. The saved figure isn't compared with them.
  const auto between = [&](std::size_t from, std::size_t to) {
    return parse_number<std::uint64_t>(text.substr(from, to - from));
  };
  const auto before = between(kTokens.size(), arrow);
  const auto after = between(arrow + kArrow.size(), end);
  if (!before || !after) throw unconfirmed;
  return CompactionCounts{*before, *after};
}

}  // namespace brask
