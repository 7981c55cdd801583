#include "models/wire/rejected_member.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

using Member = std::optional<std::string>;

constexpr std::array kOptionalMembers = {"service_tier",    "stream_options",  "reasoning_effort",
                                         "enable_thinking", "reasoning_split", "thinking",
                                         "reasoning"};

constexpr std::array kLimitNames = {"max_tokens", "max_completion_tokens"};

constexpr std::array<std::string_view, 9> kRejections = {
    "invalid_value",     "literal_error",         "extra_forbidden",
    "unknown_parameter", "invalid_parameter",     "unsupported_value",
    "value_error.extra", "unsupported_parameter", "enum"};

constexpr std::array kPhrases = {"unknown",       "unsupported",   "not supported", "not allowed",
                                 "invalid value", "not permitted", "unrecognized",  "unexpected",
                                 "must be",       "should be"};

Member known(std::string_view name) {
  name = name.substr(0, name.find('.'));
  for (const char* member : kOptionalMembers) {
    if (equal_ignoring_case(name, member)) return member;
  }
  return std::nullopt;
}

Member in_message(std::string_view message) {
  static const std::string kAny = [] {
    std::string any;
    for (const char* member : kOptionalMembers)
      any += (any.empty() ? "" : "|") + std::string(member);
    return any;
  }();
  static const RE2 kMatcher(
      R"re((?i)\b(?:unknown|unrecognized|unexpected|unsupported|invalid|not\s+supported|)re"
      R"re(does\s+not\s+support|extra\s+inputs\s+are\s+not\s+permitted))re"
      R"re((?:\s+(?:the|request|keyword|additional|argument|parameter|param|field|key|value|)re"
      R"re(for|of|supplied|named))*\s*[:=]?\s*['"\x60]?()re" +
      kAny + R"re()\b|\b()re" + kAny +
      R"re()\b['"\x60]?\s*(?:(?:parameter|field|value|is|was|are)\s+)*:?\s*)re"
      R"re((?:unknown|unrecognized|unexpected|unsupported|invalid|)re"
      R"re(not\s+(?:a\s+valid|allowed|supported|permitted)|must\s+be|should\s+be))re");
  std::string after, before;
  if (!RE2::PartialMatch(message, kMatcher, &after, &before)) return std::nullopt;
  return known(before.empty() ? after : before);
}

// Who refuses one name for the limit of an answer, and tells the other, begins with the refused
// one.
Member refused_limit(std::string_view error) {
  const std::size_t older = error.find(kLimitNames[0]);
  const std::size_t newer = error.find(kLimitNames[1]);
  if (older == error.npos || newer == error.npos) return std::nullopt;
  return kLimitNames[older < newer ? 0 : 1];
}

Member in_error(const Json& error) {
  if (const auto text = error.text()) return in_message(*text);
  if (!error.object()) return std::nullopt;
  const std::string_view message = first_member(error, {"message", "msg"}).text().value_or("");

  const Json* name = error.find("param");
  if (const JsonArray* place = error["loc"].array()) {
    const bool in_body = place->size() == 2 && place->front() == "body";
    if (place->size() != 1 && !in_body) return std::nullopt;
    name = &place->back();
  }
  if (!name || !name->text()) return in_message(message);
  const Member member = known(*name->text());
  if (!member) return std::nullopt;

  const std::string code = error_code(error).value_or("");
  const bool rejected = std::ranges::find(kRejections, code) != kRejections.end() ||
                        contains_any(to_lower(message), kPhrases);
  return rejected ? member : std::nullopt;
}

}  // namespace

std::optional<std::uint64_t> shorter_answer(std::string_view error, std::uint64_t asked) {
  constexpr std::uint64_t kLeast = 256;  // smaller numbers belong to the name of a model
  static const RE2 kLimit("(?i)max_?(?:completion_?|output_?)?tokens");
  static const RE2 kTooLarge(
      "(?i)exceed|too (?:large|big|high|long)|less than|below|at most|maximum|up to|range|[<>≤]");
  static const RE2 kNumber(R"((\d[\d,]*))");
  if (!RE2::PartialMatch(error, kLimit) || !RE2::PartialMatch(error, kTooLarge)) return {};
  re2::StringPiece left(error);
  std::uint64_t largest = 0;
  for (std::string digits; RE2::FindAndConsume(&left, kNumber, &digits);) {
    std::erase(digits, ',');
    const std::uint64_t number = json_or_null(digits).natural().value_or(0);
    if (number < asked) largest = std::max(largest, number);
  }
  if (largest < kLeast) largest = asked / 2;
  return largest < kLeast ? std::nullopt : std::optional(largest);
}

const char* other_limit_name(std::string_view name) {
  for (const int at : {0, 1}) {
    if (name == kLimitNames[at]) return kLimitNames[1 - at];
  }
  return nullptr;
}

Member rejected_optional_member(std::string_view text) {
  if (auto limit = refused_limit(text)) return limit;
  const Json reply = json_or_null(text);
  if (reply.is_null()) return in_message(text);
  const Json& error = described_error(reply);

  const Json& detail = error["detail"];
  if (detail.text()) return in_error(detail);
  if (const JsonArray* details = detail.array()) {
    for (const Json& each : *details) {
      if (auto member = in_error(each)) return member;
    }
    return std::nullopt;
  }
  return in_error(error);
}

}  // namespace brask
