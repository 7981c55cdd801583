#include "models/wire/rejected_member.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(RejectedMember, IsFoundInTheWordsOfEveryService) {
  const std::vector<std::pair<std::string, std::optional<std::string>>> cases = {
      {R"({"detail":[{"loc":["body","model"]},{"loc":["body","service_tier"],
           "type":"extra_forbidden"}]})",
       "service_tier"},
      {R"({"error":{"param":null,"message":"Unrecognized request argument supplied: reasoning_effort"}})",
       "reasoning_effort"},
      {R"([{"error":{"param":"stream_options.include_usage","code":"unknown_parameter"}}])",
       "stream_options"},
      {R"({"error":{"param":"Thinking","message":"This value is not supported"}})", "thinking"},
      {"`enable_thinking` must be a boolean", "enable_thinking"},
      {"extra inputs are not permitted: 'reasoning_split'", "reasoning_split"},
      {R"({"detail":"unknown field \"reasoning\""})", "reasoning"},
      {R"({"error":{"code":"unsupported_parameter","param":"max_tokens","message":
           "'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead."}})",
       "max_tokens"},
      // Something else is wrong, or nothing that can be left out.
      {R"({"error":{"param":"thinking","message":"Your balance is too low"}})", std::nullopt},
      {R"({"error":{"param":"messages","message":"unknown parameter thinking"}})", std::nullopt},
      {R"({"detail":[{"loc":["query","thinking"],"type":"enum"}]})", std::nullopt},
      {R"({"error":{"param":"max_tokens","message":"max_tokens must be below 4096"}})",
       std::nullopt},
      {"The model was thinking for too long", std::nullopt},
  };
  for (const auto& [error, member] : cases) {
    EXPECT_EQ(rejected_optional_member(error), member) << error;
  }
}

TEST(ShorterAnswer, IsWhatTheServiceTakes) {
  struct Case {
    std::string error;
    std::uint64_t asked, shorter;  // 0: the error is about another matter
  };
  const Case kCases[] = {
      {"max_tokens: 128000 > 8192, which is the maximum allowed number of output tokens for "
       "claude-3-5-sonnet-20241022",
       128'000, 8192},
      {"max_tokens is too large: 9000. This model supports at most 4,096 completion tokens", 9000,
       4096},
      {"input length and `max_tokens` exceed context limit: 190000 + 64000 > 200000", 64'000,
       32'000},
      {"`max_tokens` must be below 4096", 4096, 2048},
      {"Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.", 4096, 0},
      {"the prompt is too long: 9000 tokens > 8192 maximum", 128'000, 0},
      {"max_tokens must be less than nothing", 300, 0},
  };
  for (const auto& [error, asked, shorter] : kCases) {
    EXPECT_EQ(shorter_answer(error, asked).value_or(0), shorter) << error;
  }
}

}  // namespace
}  // namespace brask
