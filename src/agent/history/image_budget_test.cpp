/*
 * Covers both ways in which images leave a request: those that a service refused, and those for
 * which there is no room. The first tests compare items before and after. The budget test spells a
 * conversation as letters, fills the context up to a chosen number of free tokens, and turns the
 * result back into letters. The last one goes by the size of the request in bytes.
 */
#include "agent/history/image_budget.h"

#include <gtest/gtest.h>

#include <span>

#include "models/engine_settings.h"

namespace brask {
namespace {

constexpr std::string_view kRefused =
    "[image that the model service has refused; you have not seen it]";
constexpr std::string_view kOmitted =
    "[image omitted to fit context window budget; reattach or inspect in smaller batches if "
    "needed]";

Json remark(std::string_view type, std::string_view text = kRefused) {
  return {{"type", type}, {"text", text}};
}

TEST(LeaveOutRefusedImages, ReplacesThoseOfAnyFormat) {
  const Json input{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}};
  const Json chat{{"type", "image_url"}, {"image_url", {{"url", "data:image/png;base64,AAAA"}}}};
  const Json block{{"type", "image"}, {"source", {{"type", "base64"}, {"data", "AAAA"}}}};
  const Json blob{{"inlineData", {{"mimeType", "image/png"}, {"data", "AAAA"}}}};
  // The same kind of part as `blob` but no image by its type, so it must stay.
  const Json pdf{{"inlineData", {{"mimeType", "application/pdf"}, {"data", "AAAA"}}}};
  const auto says = [](std::string_view role, const JsonArray& parts) {
    return Json{{"role", role}, {"content", parts}};
  };
  const auto contents = [](std::string_view role, const JsonArray& parts) {
    return Json{{"role", role}, {"parts", parts}};
  };
  const auto output = [](const JsonArray& parts) {
    return Json{{"type", "function_call_output"}, {"call_id", "c"}, {"output", parts}};
  };
  // Puts a part inside a tool result, so that an image one level deeper has to be found too.
  const auto result = [&](const Json& part) {
    return Json{{"type", "tool_result"}, {"tool_use_id", "c"}, {"content", JsonArray{part}}};
  };
  const Json call{{"type", "function_call"}, {"call_id", "c"}};
  const Json text = remark("text", "hello");

  struct Case {
    ProviderKind kind;
    // How many items from the front go through the function; images behind them must stay.
    std::size_t earlier;
    WireItems items, left;
  };
  const Case kCases[] = {
      {ProviderKind::openai_responses,
       2,
       {says("user", {input}), output({input}), call, output({input}), says("user", {input})},
       {says("user", {remark("input_text")}), output({remark("input_text")}), call, output({input}),
        says("user", {input})}},
      {ProviderKind::openai_chat,
       2,
       {says("user", {text, chat}), says("assistant", {text}), says("user", {chat})},
       {says("user", {text, remark("text")}), says("assistant", {text}), says("user", {chat})}},
      {ProviderKind::anthropic,
       2,
       {says("user", {block, result(block)}), says("assistant", {text}),
        says("user", {result(block)})},
       {says("user", {remark("text"), result(remark("text"))}), says("assistant", {text}),
        says("user", {result(block)})}},
      {ProviderKind::gemini,
       1,
       {contents("user", {blob, pdf}), contents("user", {blob})},
       {contents("user", {{{"text", kRefused}}, pdf}), contents("user", {blob})}}};
  for (const Case& it : kCases) {
    WireItems items = it.items;
    for (Json& item : std::span(items).first(it.earlier)) leave_out_refused_images(item, it.kind);
    EXPECT_EQ(items, it.left) << to_word(it.kind);
  }
}

TEST(LeaveOutRefusedImages, SaysWhereTheImageIs) {
  struct Case {
    const char* image;
    const char* source;
  };
  constexpr Case kCases[] = {
      {R"({"type":"image","path":" a b.png ","source":{"url":"https://x.org/a"}})",
       " (path: a b.png)"},
      {R"({"type":"image","path":" ","source":{"url":"https://x.org/a"}})",
       " (url: https://x.org/a)"},
      {R"({"type":"input_image","image_url":"http://x.org/a"})", " (url: http://x.org/a)"},
      {R"({"type":"image_url","image_url":{"url":"https://x.org/a"}})", " (url: https://x.org/a)"},
      {R"({"type":"image_url","image_url":{"url":"file:///a"}})", ""}};
  for (const Case& it : kCases) {
    Json image = parse_json(it.image);
    // The cache mark sits on the image and must pass to the remark.
    image.set("cache_control", "mark");
    WireItems items = {{{"role", "user"}, {"content", JsonArray{image}}}};
    leave_out_refused_images(items[0], ProviderKind::anthropic);
    Json left = remark("text", "[image that the model service has refused" +
                                   std::string(it.source) + "; you have not seen it]");
    left.set("cache_control", "mark");
    EXPECT_EQ(std::as_const(items[0])["content"], JsonArray{left}) << it.image;
  }
}

// Each letter is an image: a large one of 1500 tokens, or a small one of 85. What is omitted
// becomes a dot. A bar is something that the model has said.
TEST(EnforceImageBudget, LeavesOutTheOlderHalfWhenThereIsNoRoom) {
  struct Case {
    std::uint64_t budget;
    std::string images, left;
    std::uint64_t left_out = 0;  // before
  };
  const std::string s5(5, 's'), s10(10, 's'), dots(10, '.');
  // With 9010 tokens free and seven images of 1500, the six newest need 9000 and fit, the oldest
  // doesn't. Then not one but half of the seven, rounded up to four, go at once. With 21 small
  // ones the limit of 20 is passed by one, and 11 go. In the last row, 27 images exceed the limit
  // by seven: the step of 14 stops at the five that have been answered, and two more go because
  // they must.
  const Case kCases[] = {{0, "LLL|L", "LLL|L"},  // a summary makes room for so few
                         {0, "LLLL|L", "...L|L"},
                         {7510, "LLLL|L", "LLLL|L"},
                         {7490, "LLLL|L", "...L|L"},
                         {9010, "LLLLLL|L", "....LL|L"},
                         {3200, "sL|sL|", "sL|sL|", 9},  // the history was another one
                         {3200, "sL|sL|", ".L|sL|", 1},
                         {80'000, s10 + "|" + s10 + "|", s10 + "|" + s10 + "|"},
                         {80'000, s10 + "|" + s10 + "|s", dots + "|.sssssssss|s"},
                         {80'000, s10 + "|" + s10 + "|ss", dots + "|.sssssssss|ss", 11},
                         // What the model hasn't seen yet stays as long as it can.
                         {80'000, s5 + "|" + s10 + s10, ".....|" + s10 + s10},
                         {80'000, s5 + "|" + s10 + s10 + "ss", ".....|.." + s10 + s10}};
  const Json large{{"type", "input_image"}, {"image_url", "https://x.org/a"}};
  const Json small{{"type", "input_image"}, {"detail", "low"}};
  // 1000 tokens as instructions. The same text stands under `signature` in the first item, where
  // it must not count.
  const std::string prompt(4 * 1000, 'x');
  // 4 + 396 characters make the 100 tokens of the tool; the names of members don't count.
  const std::vector<Json> tools = {{{"name", "four"}, {"description", std::string(396, 'x')}}};
  for (const Case& it : kCases) {
    // Of these, 10,000 tokens are always kept free, and 1,100 go to the prompt and the tool.
    EngineSettings config;
    config.context_window = 100'000;
    config.max_output_tokens = 0;
    // Each bar takes three tokens more for the word `assistant`, so 7510 leaves 7507 for five
    // images of 1500.
    const std::string history(4 * (90'000 - 1'100 - it.budget), 'x');
    WireItems items = {{{"content", history}, {"signature", prompt}}};
    for (const char c : it.images) {
      if (c == '|') {
        items.push_back({{"role", "assistant"}, {"content", JsonArray()}});
      } else {
        items.push_back({{"content", JsonArray{c == 'L' ? large : small}}});
      }
    }
    const auto count = enforce_image_budget(items, config, prompt, tools, it.left_out);
    std::string left;
    // The first item is the filler text and has no letter.
    for (const Json& item : std::span(items).subspan(1)) {
      if (item["role"] == "assistant") left += '|';
      for (const Json& part : *item["content"].array()) {
        // A question mark would show a part that is neither an image as given nor the expected
        // remark.
        left += part == large                            ? 'L'
                : part == small                          ? 's'
                : part == remark("input_text", kOmitted) ? '.'
                                                         : '?';
      }
    }
    EXPECT_EQ(left, it.left) << it.images;
    EXPECT_EQ(static_cast<std::uint64_t>(std::ranges::count(left, '.')), count);
  }
}

// Each request carries them all. A large one is better than none.
TEST(EnforceImageBudget, KeepsRequestsSmall) {
  // No item here is a reply, so nothing is halved and just what doesn't fit goes. Eight images of
  // 2.3 MB stay under 19 MB; of those of 9 MB two fit and six go; one of 20 MB is over the limit
  // alone, but the newest is exempt from it.
  for (const auto& [size, left_out] :
       {std::pair(2'300'000, 0u), {9'000'000, 6u}, {20'000'000, 7u}}) {
    WireItems items;
    for (int at = 0; at < 8; ++at) {
      const std::string data = "data:image/png;base64," + std::string(size, 'A');
      items.push_back({{"content", JsonArray{{{"type", "input_image"}, {"image_url", data}}}}});
    }
    EXPECT_EQ(enforce_image_budget(items, {}, "", {}), left_out);
  }
}

}  // namespace
}  // namespace brask
