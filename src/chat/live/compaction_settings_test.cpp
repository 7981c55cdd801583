/*
 * Checks that automatic compaction needs the consent of the settings, the metadata and the
 * session's config, and that the other settings pass through unchanged.
 */
#include "chat/live/compaction_settings.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(CompactionSettings, AreOnUnlessTheUserOrTheSessionSaysNo) {
  struct Case {
    bool wanted;
    const char* session;  // other members of its metadata
    bool enabled;
  };
  // Only a real JSON false refuses: the text "false" doesn't count. One refusal is enough, even
  // next to another key that says true.
  for (const Case& it :
       {Case{true, "{}", true}, Case{false, "{}", false},
        Case{true, R"({"autoCompact":"false"})", true},
        Case{true, R"({"autoCompact":false})", false},
        Case{true, R"({"auto_compact":true,"enableContextCompression":false})", false}}) {
    SessionMetadata session;
    session.others = *parse_json(it.session).object();
    EXPECT_EQ(compaction_settings({.enabled = it.wanted}, session, {}).enabled, it.enabled)
        << it.session;
  }
  // Without metadata, the config of the session can still refuse.
  const CompactionConfig wanted{.enabled = true, .keep_recent_tokens = 5};
  EXPECT_EQ(compaction_settings(wanted, std::nullopt, {}), wanted);
  EXPECT_FALSE(compaction_settings(wanted, std::nullopt, {{"auto_compact", false}}).enabled);
}

}  // namespace
}  // namespace brask
