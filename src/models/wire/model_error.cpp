#include <re2/re2.h>

#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

constexpr std::size_t kMostCharacters = 2000;

std::string sentence(std::uint16_t status, const std::string& message) {
  const std::string prefix = status == 0 ? "" : "HTTP " + std::to_string(status) + ": ";
  return prefix + std::string(first_characters(message, kMostCharacters));
}

std::optional<std::string> code_in(std::string_view message) {
  try {
    const Json reply = parse_json(trim(message));
    const JsonArray* several = reply.array();
    const Json& first = several && !several->empty() ? several->front() : reply;
    const auto code = error_code(first["error"]);
    return code ? code : error_code(first);
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

}  // namespace

std::optional<std::string> error_code(const Json& error) {
  // A code that is there, but no text, hides the type.
  return std::optional<std::string>(first_member(error, {"code", "type"}).text());
}

ModelError::ModelError(std::uint16_t status, const std::string& message,
                       std::optional<std::string> code)
    : Failure(sentence(status, message)),
      message(message),
      code(code ? std::move(code) : code_in(message)),
      status(status) {}

bool ModelError::is_context_overflow() const {
  static const RE2 kRateLimit("(?i)rate limit|too many requests|throttl");
  static const RE2 kOverflow(
      "(?i)context[_ ](?:length|window).*(?:exceed|limit)|exceeds.*context (?:window|length)|"
      "maximum context|prompt (?:is )?too long|input (?:is )?too long|"
      "input token count.*exceeds|maximum prompt length|exceeded model token limit|"
      "token limit exceeded|prompt tokens exceed|tokens exceed the maximum|too many tokens|"
      "context window exceeds|reduce the length of the messages|"
      "exceeds the available context size|request exceeds the maximum size|"
      "exceed context limit");
  if (status == 429 || RE2::PartialMatch(message, kRateLimit)) return false;
  return status == 413 || code == "context_length_exceeded" ||
         RE2::PartialMatch(message, kOverflow);
}

}  // namespace brask
