/*
 * Checks the estimates for images, text and JSON, and the threshold for various settings, against
 * fixed numbers. png() makes just the beginning of an image, up to its width and height.
 * estimate() puts a prompt and items into a request with default settings and no tools, so that
 * two requests differ in nothing else; the test of the service's count relies on that.
 */
#include "agent/history/context_size.h"

#include <gtest/gtest.h>

#include "agent/history/image_tokens.h"
#include "base/crypto/encoding.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

std::string png(std::uint32_t width, std::uint32_t height) {
  // The length is given because a zero byte would end the text otherwise: 8 bytes of signature, 4
  // of length, 4 of the chunk's name.
  std::string bytes("\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR", 16);
  for (const std::uint32_t side : {width, height}) {
    // Highest byte first, as PNG wants it: 1000 becomes 00 00 03 E8.
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(side >> shift);
  }
  return to_base64(bytes);
}

TEST(ImageTokens, FollowTheRulesOfEachService) {
  struct Case {
    std::uint32_t width, height;
    std::uint64_t openai, anthropic, gemini;
  };
  constexpr Case kCases[] = {{1000, 1000, 765, 1334, 1032},
                             {300, 300, 255, 120, 258},
                             {1920, 1080, 1105, 1534, 1548},
                             {100, 100, 255, 85, 258}};
  for (const Case& it : kCases) {
    // One image in the forms of four formats. Both OpenAI forms must cost the same, whether the
    // URL stands in the part itself or in an object below it.
    const std::string data = png(it.width, it.height);
    const std::string url = "data:image/png;base64," + data;
    const Json input{{"type", "input_image"}, {"image_url", url}};
    const Json chat{{"type", "image_url"}, {"image_url", {{"url", url}}}};
    const Json anthropic{{"type", "image"}, {"source", {{"type", "base64"}, {"data", data}}}};
    const Json gemini{{"inlineData", {{"mimeType", "image/png"}, {"data", data}}}};
    EXPECT_EQ(estimate_image_tokens(input, ProviderKind::openai_responses), it.openai);
    EXPECT_EQ(estimate_image_tokens(chat, ProviderKind::openai_chat), it.openai);
    EXPECT_EQ(estimate_image_tokens(anthropic, ProviderKind::anthropic), it.anthropic);
    EXPECT_EQ(estimate_image_tokens(gemini, ProviderKind::gemini), it.gemini);
  }
  const Json far{{"type", "input_image"}, {"image_url", "https://example.org/a.png"}};
  EXPECT_EQ(estimate_image_tokens(far, ProviderKind::openai_chat), 1500u);
  // "Low" has a capital and the URL holds no image, yet the 85 of low detail are expected.
  const Json low{{"type", "image_url"}, {"image_url", {{"url", "data:"}, {"detail", "Low"}}}};
  EXPECT_EQ(estimate_image_tokens(low, ProviderKind::openai_chat), 85u);
}

std::uint64_t estimate(const std::string& prompt, const WireItems& items,
                       const std::optional<CompactionUsageCheckpoint>& last = std::nullopt) {
  const EngineSettings config;
  const std::vector<Json> tools;
  return estimate_context_tokens(
      {.config = config, .instructions = prompt, .input = items, .tools = tools}, last);
}

TEST(ContextSize, IsEstimatedFromTheText) {
  EXPECT_EQ(estimate("word", {}), 1u);
  EXPECT_EQ(estimate("a" + std::string(100, ' '), {}), 8u);  // indentation is cheap
  EXPECT_EQ(estimate("€€", {}), 3u);
  // As an item the word costs 8 units more than as a prompt, hence 2 tokens instead of 1.
  EXPECT_EQ(estimate("", {"word"}), 2u);
  // The signature is free, so only the object's own 8 units remain, rounded up.
  EXPECT_EQ(estimate("", {{{"signature", std::string(1000, 'x')}}}), 1u);
  const Json image{{"type", "input_image"}, {"image_url", "https://example.org/a.png"}};
  EXPECT_EQ(estimate("", {image}), 1500u);
}

TEST(ContextSize, BuildsOnWhatTheServiceHasCounted) {
  const EngineSettings config;
  const std::vector<Json> tools;
  const WireItems items = {"one", "two"};
  // Needs the same prompt, settings and empty tools as estimate() uses, or the digests of the
  // frame would differ.
  const auto last = CompactionUsageCheckpoint::of(
      {.config = config, .instructions = "prompt", .input = items, .tools = tools}, 5000);
  EXPECT_EQ(estimate("prompt", {"one", "two"}, last), 5000u);
  EXPECT_EQ(estimate("prompt", {"one", "two", "word"}, last), 5002u);
  // A changed item, a missing one or another prompt each make the count useless, and the small
  // estimate of the whole comes back.
  EXPECT_LT(estimate("prompt", {"one", "2", "word"}, last), 100u);
  EXPECT_LT(estimate("prompt", {"one"}, last), 100u);
  EXPECT_LT(estimate("other", {"one", "two", "word"}, last), 100u);
}

TEST(ContextSize, LeavesRoomForTheReply) {
  struct Case {
    const char* config;
    std::uint64_t threshold;
  };
  // For 8192 no usual reply fits: 8192 - 1024 - 819 = 6349. At 400'000 the reply doubles to
  // 64'000, so less is left than at 399'999. With a reply of 4096 the reserve decides instead, and
  // one of 1'000'000 is cut to half the window. A model's own threshold is found only if its name
  // matches in case.
  constexpr Case kCases[] = {
      {R"({})", 86'000},
      {R"({"context_window":0})", 86'000},
      {R"({"context_window":8192})", 6'349},
      {R"({"context_window":16384})", 12'698},
      {R"({"context_window":399999})", 357'999},
      {R"({"context_window":400000})", 326'000},
      {R"({"max_output_tokens":4096})", 111'616},
      {R"({"max_output_tokens":4000000})", 1},
      {R"({"compaction":{"reserve_tokens":1000000}})", 64'000},
      {R"({"compaction":{"threshold_tokens":50000}})", 50'000},
      {R"({"compaction":{"threshold_tokens":0}})", 86'000},
      {R"({"compaction":{"threshold_tokens":100000}})", 86'000},
      {R"({"provider":"anthropic","model":"m","compaction":{"threshold_tokens":50000,
           "model_overrides":{"anthropic/m":{"threshold_tokens":7}}}})",
       7},
      {R"({"provider":"anthropic","model":"M","compaction":{"threshold_tokens":50000,
           "model_overrides":{"anthropic/m":{"threshold_tokens":7}}}})",
       50'000},
  };
  for (const Case& it : kCases) {
    EXPECT_EQ(effective_threshold(from_json<EngineSettings>(parse_json(it.config))), it.threshold)
        << it.config;
  }
}

}  // namespace
}  // namespace brask
