/*
 * Turns what a service said when it refused a request into one readable line, and answers
 * questions about the refusal. The raw body is parsed as JSON where it can be: readable_refusal
 * looks for the words and code_in for the code, both in the first error if there is a list.
 * ModelError gives the readable line to Failure but keeps the raw message, which its predicates
 * search.
 */
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/ai_error.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

constexpr std::size_t kMostCharacters = 2000;

std::string sentence(std::uint16_t status, const std::string& message) {
  // A good status says nothing of what went wrong after it.
  const bool is_telling = status != 0 && status / 100 != 2;
  // With 429 and {"error": {"message": "Slow down", "code": "busy"}} the sentence is "HTTP 429:
  // Slow down (busy)"; with 0 or 200 it has no prefix.
  const std::string prefix = is_telling ? "HTTP " + std::to_string(status) + ": " : "";
  return prefix + std::string(first_characters(readable_refusal(message), kMostCharacters));
}

// Some services answer with a list of errors.
const Json& first_of(const Json& answer) {
  const JsonArray* several = answer.array();
  return several && !several->empty() ? several->front() : answer;
}

std::optional<std::string> code_in(const Json& reply) {
  const Json& first = first_of(reply);
  // The code may stand inside "error" or beside it; the one inside wins.
  const auto code = error_code(first["error"]);
  return code ? code : error_code(first);
}

}  // namespace

const Json& described_error(const Json& answer) {
  const Json& first = first_of(answer);
  const Json* nested = first.find("error");
  return nested ? *nested : first;
}

std::optional<std::string> error_code(const Json& error) {
  // A code that is there, but no text, hides the type.
  return std::optional<std::string>(first_member(error, {"code", "type"}).text());
}

std::string readable_refusal(std::string_view text) {
  const Json reply = json_or_null(trim(text));
  const Json& error = described_error(reply);
  const auto sentence = error.text()
                            ? trimmed_text(error)
                            : first_text(error, {"message", "detail", "error_description"});
  if (!sentence) return std::string(text);
  const auto code = code_in(reply);
  const bool is_new = code && sentence->find(*code) == std::string::npos;
  return is_new ? *sentence + " (" + *code + ")" : *sentence;
}

ModelError::ModelError(std::uint16_t status, const std::string& message,
                       std::optional<std::string> code)
    : Failure(sentence(status, message)),
      message(message),
      code(code ? std::move(code) : code_in(json_or_null(trim(message)))),
      status(status) {}

bool ModelError::exceeds_account() const {
  return status != 413 && message.find("Request too large") != std::string::npos;
}

bool ModelError::is_context_overflow() const {
  return status == 413 || code == "context_length_exceeded" || exceeds_account() ||
         (status != 429 && says_context_overflow(message));
}

}  // namespace brask
