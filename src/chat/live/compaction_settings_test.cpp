#include "chat/live/compaction_settings.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(CompactionSettings, AreOnUnlessTheUserOrTheSessionSaysNo) {
  struct Case {
    const char* ai;
    const char* session;  // other members of its metadata
    bool enabled;
  };
  for (const Case& it :
       {Case{"{}", "{}", true}, Case{R"({"compaction":{}})", "{}", true},
        Case{R"({"compaction":{"enabled":false}})", "{}", false},
        Case{R"({"compaction":{"threshold_tokens":-1}})", "{}", false},
        Case{"{}", R"({"autoCompact":"false"})", true},
        Case{"{}", R"({"autoCompact":false})", false},
        Case{"{}", R"({"auto_compact":true,"enableContextCompression":false})", false}}) {
    SessionMetadata session;
    session.others = *parse_json(it.session).object();
    EXPECT_EQ(compaction_settings(parse_json(it.ai), session, {}).enabled, it.enabled)
        << it.ai << it.session;
  }
  const Json ai{{"compaction", {{"keep_recent_tokens", 5}}}};
  EXPECT_EQ(compaction_settings(ai, std::nullopt, {}).keep_recent_tokens, 5u);
  EXPECT_FALSE(compaction_settings(ai, std::nullopt, {{"auto_compact", false}}).enabled);
}

}  // namespace
}  // namespace brask
