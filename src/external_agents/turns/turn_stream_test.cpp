#include "external_agents/turns/turn_stream.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace brask {
namespace {

TEST(TurnStream, KeepsALimitedAmountOfText) {
  TurnStream stream({.turn_id = "turn", .session_id = "chat"}, "agent",
                    std::make_shared<SessionEventJournal>(), EventBus(32), nullptr);
  const std::string much(std::size_t{1} << 20, 'a');
  for (int i = 0; i < 40; ++i) {
    const acp::ContentBlock content = acp::TextContent{.text = much};
    if (i % 2) {
      stream.take(acp::MessageChunk{.content = content});
    } else {
      stream.take(acp::ThoughtChunk{.content = content});
    }
  }
  stream.complete();
  const std::string stored = write_json(to_json(stream.turn()));
  EXPECT_LT(stored.size(), 17U << 20);
  EXPECT_NE(stored.find("The rest is left out."), std::string::npos);
}

}  // namespace
}  // namespace brask
