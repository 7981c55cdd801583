/*
 * Feeds a single watch with a series of replies and checks after each whether a break is told, and
 * for what reason. The rows build on each other, so their order matters.
 */
#include "agent/turn/prompt_cache_watch.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(PromptCacheWatch, TellsWhatBrokeTheCache) {
  struct Reply {
    const char* prompt;
    const char* tool;
    std::uint64_t cached;
    std::string told;
  };
  const Reply kReplies[] = {
      {"p", "t", 0, ""},
      {"p", "t", 2047, ""},
      {"p", "t", 0, ""},  // too little to care
      {"p", "t", 2048, ""},
      {"p", "t", 1024, ""},  // nearly as much
      {"p", "t", 2048, ""},
      {"p", "t", 1023, "unexpectedly"},
      {"p", "t", 9000, ""},
      {"q", "t", 0, "after system prompt changed"},
      {"q", "u", 0, "after tool schema changed"},  // still less than the 9000
      {"r", "v", 0, "after system prompt and tool schema changed"},
      {"r", "v", 9000, ""},
  };
  PromptCacheWatch watch;
  for (const Reply& reply : kReplies) {
    // The tool is a bare JSON string, which is enough because the watch only compares tools for
    // equality.
    const auto found = watch.observe(reply.prompt, {Json(reply.tool)}, reply.cached);
    const std::string told = found ? found->reason : "";
    // An empty `told` means that nothing may be reported.
    EXPECT_EQ(told, reply.told.empty() ? "" : "prompt cache read tokens dropped " + reply.told);
  }
}

}  // namespace
}  // namespace brask
