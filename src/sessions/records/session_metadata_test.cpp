/*
 * Checks what session records promise their readers: missing members get defaults, unknown ones
 * survive a rewrite, bad values fail with a message that names the cause, and normalize() brings
 * older wording in line. Records are made from JSON text through session(), and failures are
 * caught as text by failure_of(). The last two tests need no record: they check which session ids
 * may name a directory and which belong to the daemon itself.
 */
#include "sessions/records/session_metadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "sessions/records/session_files.h"
#include "sessions/records/session_id.h"

namespace brask {
namespace {

SessionMetadata session(const std::string& text) { return parse_record<SessionMetadata>(text); }

TEST(SessionMetadata, FillsInWhatIsMissing) {
  // The id is read by its old name and written by the new one. An optional member that is null is
  // left out again, while plain members are written even when they are zero or empty.
  EXPECT_EQ(write_record(session(R"({"session_id":"s1","lastTurn":null,"relationship":null})")),
            R"({"sessionId":"s1","sessionName":"","agentType":"Standard","sessionKind":"standard",)"
            R"("modelName":"","createdAt":0,"lastActiveAt":0,"turnCount":0,"messageCount":0,)"
            R"("toolCallCount":0,"status":"active","tags":[]})");
}

// Several programs write these files, each with members of its own.
TEST(SessionMetadata, LosesNothingWhenItIsRewritten) {
  // The time is the largest number that 64 bits hold, which a detour through a double would
  // change. Unknown members stand at three depths, and one of them is null, which must not be
  // taken for absent.
  const Json file = parse_json(R"({"schema_version":2,"sessionId":"s1","sessionName":"Plan",
    "agentType":"Standard","sessionKind":"standard","modelName":"m","createdAt":1,
    "lastActiveAt":18446744073709551615,"turnCount":1,"messageCount":2,"toolCallCount":3,
    "status":"archived","tags":["a"],"remoteConnectionId":"ssh-1","remoteSshHost":"box",
    "memoryMode":"polluted","executionTarget":{"kind":"worktree","rootPath":"/w"},
    "relationship":{"kind":"review","parentSessionId":"p1","later":[1]},
    "lastTurn":{"turnId":"t1","turnIndex":0,"status":"error","later":true},
    "customMetadata":{"z":null,"a":{"deep":1.5}},"later":null,"autoCompact":false})");
  EXPECT_EQ(to_json(from_json<StoredSessionMetadataFile>(file)), file);
}

TEST(SessionMetadata, RefusesWhatItCouldOnlyMisread) {
  // A member given under both its name and its alias counts as given twice, even with equal
  // values. Null is fine for an optional member but not for a plain one such as tags.
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", "missing field `sessionId`"},
      {R"({"sessionId":"s","sessionName":"a","session_name":"a"})",
       "duplicate field `sessionName`"},
      {R"({"sessionId":"s","turnCount":-1})", "invalid value: integer `-1`, expected u64"},
      {R"({"sessionId":"s","status":"Archived"})",
       "unknown variant `Archived`, expected one of `active`, `archived`, `completed`"},
      {R"({"sessionId":"s","tags":null})", "invalid type: null, expected a sequence"},
  };
  for (const auto& [text, fault] : cases) {
    EXPECT_THAT(failure_of([&, text = text] { session(text); }), testing::StartsWith(fault))
        << text;
  }
}

TEST(SessionMetadata, ReadsWhatOlderVersionsWroteAsTheyMeantIt) {
  struct Case {
    const char* stored;
    const char* agent;
    const char* model;
  };
  // An imported "primary" becomes "Standard", but not in a subagent session. "auto" becomes
  // "primary" only where our own models answer: with an ACP agent or another provider it stays,
  // unless the session options name a current model.
  const Case cases[] = {
      {R"("agentType":"agentic","modelName":"auto")", "Standard", "primary"},
      {R"("agentType":"primary","modelName":"m","customMetadata":
          {"importedFrom":"codex","sourceSessionId":"x"})",
       "Standard", "m"},
      {R"("agentType":"primary","sessionKind":"subagent","modelName":"m","customMetadata":
          {"importedFrom":"codex","sourceSessionId":"x"})",
       "primary", "m"},
      {R"("agentType":" acp:c1 ","modelName":"auto")", "acp:c1", "auto"},
      {R"("agentType":"","modelName":"primary","customMetadata":
          {"acpClientId":" c1 ","acpSessionOptions":{"currentModelId":" m1 "}})",
       "acp:c1", "m1"},
      {R"("agentType":"coder","modelName":"auto","customMetadata":{"provider":"x"})", "coder",
       "auto"},
  };
  for (const Case& it : cases) {
    auto read = session(std::string(R"({"sessionId":"s",)") + it.stored + "}");
    read.normalize();
    EXPECT_EQ(read.agent_type, it.agent) << it.stored;
    EXPECT_EQ(read.model_name, it.model) << it.stored;
  }
}

TEST(SessionMetadata, KnowsWhichSessionsUsersGetToSee) {
  struct Case {
    const char* stored;
    bool hidden;
    bool draft;
  };
  const Case cases[] = {
      {R"("sessionName":" New Session ")", false, true},
      {R"("sessionName":"新会话","todos":[],"executionTarget":{"kind":"local"})", false, true},
      {R"("sessionName":"New Session","customMetadata":{"titleUserEdited":true})", false, false},
      {R"("sessionName":"Plan")", false, false},
      {R"("turnCount":1)", false, false},
      {R"("executionTarget":{"kind":"worktree"})", false, false},
      {R"("customMetadata":{"importedFrom":"codex"})", false, false},
      {R"("relationship":{"kind":"btw"})", false, false},
      {R"("relationship":{"kind":"subagent"})", true, false},
      {R"("sessionName":"Plan","hidden":true)", true, false},
      {R"("sessionName":"Subagent: look","createdBy":"session-1")", true, false},
  };
  for (const Case& it : cases) {
    const auto read = session(std::string(R"({"sessionId":"s",)") + it.stored + "}");
    EXPECT_EQ(read.is_hidden_from_user_lists(), it.hidden) << it.stored;
    EXPECT_EQ(read.is_unpublished_draft(), it.draft) << it.stored;
  }
}

TEST(SessionId, NamesADirectoryAndNothingElse) {
  // An empty fault means that the id is accepted. A letter before the colon makes a drive, so
  // "c:a" is refused and "1:a" is not. U+0085 takes two bytes in UTF-8, so looking at single bytes
  // below 0x20 would miss it.
  const std::pair<std::string, std::string> cases[] = {
      {"session-1 b", ""},
      {"é...", ""},
      {"1:a", ""},
      {"", "session_id cannot be empty"},
      {"..", "session_id cannot be '.' or '..'"},
      {"a/../../b", "session_id cannot contain path separators"},
      {"a\\b", "session_id cannot contain path separators"},
      {"a\x7F", "session_id cannot contain control characters"},
      {"a\u0085", "session_id cannot contain control characters"},
      {std::string(300, 'a'), "session_id is too long"},
      {"c:a", "session_id cannot use a drive-relative path prefix"},
      {" Collab_room", "Reserved collab session ID"},
  };
  for (const auto& [id, fault] : cases) {
    EXPECT_EQ(failure_of([&, id = id] { validate_session_id(id); }), fault) << id;
  }
  EXPECT_EQ(failure_of([] { validate_session_id(new_session_id()); }), "");
}

TEST(SessionId, TellsSessionsOfTheDaemonItself) {
  const std::string hex(32, 'a');
  for (const auto& id : {"brask-subagent-" + hex, std::string("sub_explore_0123abcd"),
                         "brask-worker-wrk_" + std::string(32, 'F'),
                         std::string("brask-bg-worker-1"), std::string("collab_1")}) {
    EXPECT_TRUE(is_internal_session_id(id)) << id;
  }
  // Each of these misses by little: capital digits after "brask-subagent-", no name or a capital
  // in it after "sub_", 31 digits instead of 32, and no number at the end.
  for (const auto& id : {new_session_id(), "brask-subagent-" + std::string(32, 'A'),
                         std::string("sub_0123abcd"), std::string("sub_Explore_0123abcd"),
                         "brask-worker-wrk_" + hex.substr(1), std::string("brask-bg-worker-")}) {
    EXPECT_FALSE(is_internal_session_id(id)) << id;
  }
}

}  // namespace
}  // namespace brask
