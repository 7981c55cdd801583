/*
 * Sends commands with JSON parameters through a router and compares what comes back, over a real
 * store in a temporary directory. The tests start from the fixture's two sessions in workspace w1,
 * plan and its child, with turn t9 going on in the child. Turns and usage records that a test
 * needs beyond that are saved through the same objects that the handlers refer to.
 */
#include <gtest/gtest.h>

#include <optional>
#include <string>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "sessions/commands.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"

namespace brask {
namespace {

class CatalogCommands : public testing::Test {
 protected:
  CatalogCommands() {
    add_session_catalog_commands(router, store, turns, usage, [](const std::string& id) {
      return id == "child" ? std::optional<std::string>("t9") : std::nullopt;
    });
    store.create_session(scope, {.session_id = "plan", .session_name = "Plan"}, events);
    SessionMetadata child{.session_id = "child", .session_name = "Review"};
    child.relationship.emplace();
    child.relationship->kind = SessionRelationshipKind::review;
    child.relationship->parent_session_id = "plan";
    child.relationship->parent_tool_call_id = "call";
    store.create_session(scope, child, events);
  }

  // A failure comes back as bare text, which isn't JSON, so whatever isn't an object, an array or
  // null is wrapped as a string. That lets EXPECT_EQ compare error messages like any other answer.
  Json answer(const std::string& method, const std::string& params) {
    const std::string text = answer_of(router, method, params, events);
    return text.starts_with('{') || text.starts_with('[') || text == "null" ? parse_json(text)
                                                                            : Json(text);
  }

  // Members are built in this order, the store from the workspaces and the turns from the store.
  // The router comes last and so is destroyed first, while what its handlers refer to is still
  // there.
  const TemporaryDirectory files;
  const EventBus events{32};
  const SessionScope scope{.workspace_id = "w1"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionTurns turns{store};
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  Router router;
};

TEST_F(CatalogCommands, TellWhatSessionsAreDoing) {
  const Json page = answer("list_persisted_sessions_page",
                           R"({"workspaceId":"w1","query":{"workspace_id":"w1",
                           "ordering":"created","source":"all"}})");
  // Only plan stands at the top, though the page has activities for both sessions.
  EXPECT_EQ(page["totalTopLevelCount"], Json(1));
  EXPECT_EQ(page["hasMore"], Json(false));
  // The query was sent with workspace_id, an alias that is only read; it is written as
  // workspaceId, and the empty sources and sortTimestamps are left out.
  EXPECT_EQ(page["catalogQuery"],
            parse_json(R"({"workspaceId":"w1","ordering":"created","source":"all"})"));
  ASSERT_EQ(page["activities"].array()->size(), 2u);
  const Json child = parse_json(R"({"sessionId":"child","execution":"running",
      "activeTurnId":"t9","pendingApprovals":0,"pendingQuestions":0})");
  // Compares the whole object, so it also checks that lastTurn, unreadCompletion and unreadTurn
  // are missing while the zeros stay.
  EXPECT_EQ(page["activities"].array()->at(1), child);

  const Json polled = answer("list_persisted_sessions_page",
                             R"({"workspaceId":"w1","sessionIds":["child","gone","../x"]})");
  EXPECT_EQ(polled["activities"], Json(JsonArray{child}));
  EXPECT_EQ(polled["totalTopLevelCount"], Json(1));
  EXPECT_EQ(answer("list_persisted_sessions_page", R"({"sessionIds":[7]})"),
            "Invalid 'session_ids' parameter: expected an array of strings");
}

TEST_F(CatalogCommands, TellWhereASessionComesFrom) {
  const Json family = answer("get_session_lineage", R"({"session_id":"child"})");
  EXPECT_EQ(family["rootSessionId"], Json("plan"));
  ASSERT_EQ(family["sessions"].array()->size(), 2u);
  const Json& child = family["sessions"].array()->at(1);
  EXPECT_EQ(child["parentSessionId"], Json("plan"));
  EXPECT_EQ(child["parentToolCallId"], Json("call"));
  EXPECT_EQ(answer("get_session_lineage", R"({"session_id":"gone"})"), Json());
  EXPECT_EQ(answer("reveal_session_storage_directory", "{}"), "Workspace ID is required");
  // No session has been stored in this workspace; asking for its directory is enough to create it,
  // as the next check shows.
  EXPECT_EQ(answer("reveal_session_storage_directory", R"({"workspaceId":"new"})"), Json());
  EXPECT_TRUE(std::filesystem::is_directory(files / "sessions/workspaces/id-new"));
}

TEST_F(CatalogCommands, ReportWhatASessionHasUsedUp) {
  const auto save = [&](const char* turn) {
    turns.save(parse_record<DialogTurnData>(turn), scope, events);
  };
  save(R"({"turnId":"a","sessionId":"plan","startTime":1000,"endTime":1500,
      "tokenUsage":{"inputTokens":100,"outputTokens":7,"cachedTokens":25,"totalTokens":107},
      "modelRounds":[{"effectiveModelName":"m1","durationMs":5,"toolItems":[
        {"toolName":"Read","toolResult":{"success":true}},
        {"toolName":"Read","toolResult":{"success":false},"durationMs":3},
        {"toolName":"Read"}]},{}]})");
  save(R"({"turnId":"b","turnIndex":1,"sessionId":"plan","startTime":9,"durationMs":40,
      "status":"error","kind":"manual_compaction"})");
  const Json report =
      answer("get_session_usage_report", R"({"session_id":"plan","includeHiddenSubagents":false})");
  // Turn a gives 1500 - 1000 = 500, and turn b its durationMs of 40.
  EXPECT_EQ(report["time"]["activeTurnMs"], Json(540));
  // 25 cached of 100 input tokens.
  EXPECT_EQ(report["tokens"]["cacheHitRate"], Json(0.25));
  EXPECT_EQ(report["coverage"]["available"], Json(JsonArray{"turns", "tokens", "tools"}));
  EXPECT_EQ(report["scope"]["toTurnId"], Json("b"));
  EXPECT_EQ(report["scope"]["includesSubagents"], Json(false));
  // One is the failed Read, the other turn b, whose status is error. The Read without a result
  // isn't an error: it is among the two successes below.
  EXPECT_EQ(report["errors"]["totalErrors"], Json(2));
  EXPECT_EQ(report["compression"]["compactionCount"], Json(0));  // it failed
  // One is m1, the other stands for the second round of turn a, which names no model.
  EXPECT_EQ(report["models"].array()->size(), 2u);
  EXPECT_EQ(report["tools"], parse_json(R"([{"toolName":"Read","callCount":3,"successCount":2,
      "errorCount":1,"durationMs":3,"redacted":false}])"));
  // The ledger knows better, since it has what windows haven't seen.
  EXPECT_EQ(report["coverage"]["level"], "partial");
  for (const bool is_subagent : {false, true}) {
    StoredTokenUsageRecord record;
    record.session_id = "plan";
    record.timestamp = std::chrono::system_clock::now();
    record.is_subagent = is_subagent;
    record.effective_model_name = "m2";
    record.input_tokens = record.total_tokens = 1000;
    usage.record(record, events);
  }
  // With subagents left to the default, both records count: 2 x 1000. The 107 tokens of turn a
  // aren't added on top.
  const Json counted = answer("get_session_usage_report", R"({"session_id":"plan"})");
  EXPECT_EQ(counted["tokens"]["totalTokens"], Json(2000));
  EXPECT_EQ(counted["coverage"]["level"], "complete");
  EXPECT_EQ(counted["models"].array()->at(1)["modelId"], "m2") << "no window has noted it";
  EXPECT_EQ(answer("get_session_usage_report", R"({"session_id":"gone"})"),
            "Session not found: 'gone'");
}

}  // namespace
}  // namespace brask
