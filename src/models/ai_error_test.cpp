/*
 * Checks how the errors of AI providers are sorted into categories: from the text alone, then with
 * a code and an HTTP status beside it. The tables pair an input with the category it has to get,
 * and both sides go through to_word() so that a failure prints words. The other tests cover the
 * details read out of a text and whether a retry is offered.
 */
#include "models/ai_error.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using enum ErrorCategory;

// Numbers count only when they stand alone: "Error 429" is a rate limit, while "error 4290" and
// "code=13021" stay model_error.
TEST(AiError, TheTextTellsTheCategory) {
  const std::pair<const char*, ErrorCategory> cases[] = {
      {"", model_error},
      {"Rate limit: insufficient_quota", provider_quota},
      {"余额不足", provider_quota},
      {"error 4290", model_error},
      {"Error 429", rate_limit},
      {" 429 slow down", rate_limit},
      {" 1302 ", rate_limit},
      {"Too many tokens, please wait before trying again.", rate_limit},
      {"Too many tokens in the prompt", context_overflow},
      {"code=13021", model_error},
      {R"({"code":1309})", provider_billing},
      {"401 status code", auth},
      {"The input token count exceeds the maximum", context_overflow},
      {"prompt token limit, max_output_tokens", model_error},
      {"This prompt has 9 tokens of the configured context size", context_overflow},
      {"Payload too large", invalid_request},
      {"operation timed out", timeout},
      {"Connection reset by peer", network},
  };
  for (const auto& [message, category] : cases) {
    EXPECT_EQ(to_word(classify_ai_error(message)), to_word(category)) << message;
  }
}

// An exact text outranks a general status, so a 429 about used-up quota is provider_quota, yet a
// 503 wins over "rate limit".
TEST(AiError, StatusAndCodeTellMore) {
  struct Case {
    const char* message;
    std::optional<std::string> code;
    std::optional<std::uint16_t> status;
    ErrorCategory category;
  };
  const Case cases[] = {
      {"", {}, 429, rate_limit},
      {"额度已用完", {}, 429, provider_quota},
      {"", " Usage_Not_Included ", 429, provider_billing},
      {"rate limit", {}, 503, provider_unavailable},
      {"", "context_length_exceeded", 413, context_overflow},
      {"prompt is too long", {}, 413, context_overflow},
      {"timed out", "invalid_prompt", {}, timeout},
      {"odd", "invalid_prompt", {}, invalid_request},
      {"odd", {}, 404, invalid_request},
      {"odd", {}, {}, model_error},
  };
  for (const auto& [message, code, status, category] : cases) {
    EXPECT_EQ(to_word(AiProviderError::from_parts(message, {}, code, status).category),
              to_word(category))
        << message << code.value_or("") << status.value_or(0);
  }
  EXPECT_TRUE(
      AiProviderError::from_parts("x", {}, {}, 413).message.starts_with("The request body"));
}

// The empty `request_id=` must not hide the later "r-1", and 70000 is passed over for the 404
// after it.
TEST(AiError, FindsWhatATextSays) {
  const auto detail = ai_error_detail(
      R"(HTTP 503 provider="acme" ; request_id=, {"request_id": "r-1", "code": 7})", network);
  EXPECT_EQ(detail.provider, "acme");
  EXPECT_EQ(detail.request_id, "r-1");
  EXPECT_EQ(detail.provider_code, "7");
  EXPECT_EQ(detail.http_status, 503);
  EXPECT_EQ(detail.provider_message, std::nullopt);
  EXPECT_EQ(ai_error_detail("error 70000, status 404", network).http_status, 404);
}

// The same 429 stops being retryable once delivery is uncertain, since a second send could repeat
// the request.
TEST(AiError, DoesNotRetryWhatMayHaveArrived) {
  AiProviderError limit = AiProviderError::from_parts("Slow down", {}, {}, 429);
  EXPECT_EQ(limit.detail().retryable, true);
  limit.delivery_uncertain = true;
  EXPECT_EQ(limit.detail().retryable, false);
  EXPECT_EQ(error_detail(Failure("Session error: gone")).category, unknown);
}

}  // namespace
}  // namespace brask
