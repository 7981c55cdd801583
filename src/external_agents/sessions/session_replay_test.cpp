/*
 * Replays a history larger than the limit, once with the conversation wanted and once without, and
 * checks that the newest messages and the last usage update remain.
 */
#include "external_agents/sessions/session_replay.h"

#include <gtest/gtest.h>

#include "base/json/memory_of.h"

namespace brask {
namespace {

TEST(SessionReplay, KeepsWhatIsNeededOfALongHistory) {
  const auto update = [](const char* kind, Json what) {
    return Json{{"update", {{"sessionUpdate", kind}, {"what", std::move(what)}}}};
  };
  const std::string much(std::size_t{1} << 20, 'a');
  for (const bool wants_conversation : {true, false}) {
    SessionReplay replay;
    for (int i = 0; i < 100; ++i) {
      replay.take(update("agent_message_chunk", much + std::to_string(i)), wants_conversation);
      replay.take(update("usage_update", i), wants_conversation);
    }
    ASSERT_EQ(replay.state.size(), 1u);
    EXPECT_EQ(replay.state["usage_update"]["update"]["what"], 99);
    if (!wants_conversation) {
      EXPECT_TRUE(replay.conversation.empty());
      continue;
    }
    EXPECT_EQ(replay.conversation.back()["update"]["what"], much + "99");
    // The 100 messages have just over 1 MiB of text each, against a limit of 64 MiB. The bounds
    // leave room for what memory_of() counts besides the text.
    EXPECT_GT(replay.conversation.size(), 50u);
    EXPECT_LT(replay.conversation.size(), 65u);
  }
}

}  // namespace
}  // namespace brask
