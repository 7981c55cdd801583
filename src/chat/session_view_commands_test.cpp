/*
 * Sends the session view commands through a Router, as a window would, and checks the answers
 * against sessions set up in the stores of TestSessions. The fixture registers the commands and
 * fills session "s" with 30 turns. The tests then cover the restored tail, an external agent's
 * turns both stored and live, and the window around one turn.
 */
#include <gtest/gtest.h>

#include "base/rpc/answer_of.h"
#include "chat/commands.h"
#include "chat/live/conversation.h"
#include "chat/live/test_sessions.h"
#include "sessions/store/session_branch.h"

namespace brask {
namespace {

struct SessionViewCommands : testing::Test, TestSessions {
  Router router;

  SessionViewCommands() {
    add_session_view_commands(router, sessions, engine_conversations(sessions, store, events),
                              store, turns);
    // Turns t0 to t29, so an id tells the index, which the tests use to see where a window starts.
    for (std::uint64_t index = 0; index < 30; ++index) {
      DialogTurnData turn{
          .turn_id = "t" + std::to_string(index), .turn_index = index, .session_id = "s"};
      turn.user_message.content = " Question ";
      turns.save(std::move(turn), {.workspace_path = "/project"}, events);
    }
  }

  // A failure comes back as its message, so tests compare it like any other answer.
  Json answer(const std::string& method, const Json& params) {
    const Reply reply = router.dispatch(method, params, events);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? Json(error->message) : std::get<Json>(reply);
  }
};

TEST_F(SessionViewCommands, RestoreTheLastTurnsAndTellOfAll) {
  // The blanks around the id have to be ignored. A tail of 2 out of 30 gives t28 and t29.
  const Json view = answer("restore_session_view", {{"sessionId", " s "}, {"tailTurnCount", 2}});
  EXPECT_EQ(view["loadedTurnCount"], 2);
  EXPECT_EQ(view["isPartial"], true);
  EXPECT_EQ((*view["turns"].array())[0]["turnId"], "t28");
  // The catalog lists every turn, although only two are loaded.
  EXPECT_EQ(view["turnCatalog"]["entries"].array()->size(), 30u);
  EXPECT_EQ(view["session"]["state"], "Idle");
  // Without a count all 30 turns are loaded, so nothing is left out.
  EXPECT_EQ(answer("restore_session_view", {{"sessionId", "s"}})["isPartial"], false);
  EXPECT_EQ(answer("restore_session_view", {{"sessionId", "other"}}),
            "Session metadata not found: other");

  // A cursor of another daemon is of no use.
  const Json& running = view["runtimeEventSnapshot"];
  // Nothing was recorded for this session, so the cursor is still at its start.
  EXPECT_EQ(running["cursor"], 0);
  EXPECT_EQ(answer("load_session_event_backfill", {{"sessionId", "s"}, {"streamId", "old"}}),
            Json({{"kind", "snapshotRequired"}}));
  // The capital letter is on purpose: the prefix counts in any such spelling.
  EXPECT_EQ(answer("load_session_event_backfill", {{"sessionId", "Collab_1"}}),
            "collab-isolated sessions cannot be accessed via ordinary event backfill");
}

TEST_F(SessionViewCommands, ShowAnExternalAgentsTurnsAsTheyWereToldLive) {
  const SessionScope scope{.workspace_path = "/project"};
  // This turn is never saved as one. It is only in the metadata, under `acpPendingTurn`.
  DialogTurnData unsent{.turn_id = "lost", .session_id = "chat", .status = TurnStatus::inprogress};
  unsent.user_message.content = "Are you there?";
  SessionMetadata chat{.session_id = "chat", .agent_type = "acp:stub"};
  chat.custom_metadata = Json{{"acpPendingTurn", to_json(unsent)}};
  store.create_session(scope, chat, events);
  // The one stored turn. Together with the pending one it makes the total of 2 expected below.
  turns.save({.turn_id = "first", .session_id = "chat", .status = TurnStatus::completed}, scope,
             events);
  const auto journal = sessions.journals().get_or_create("chat");
  for (const char* name : {"agentic://dialog-turn-started", "agentic://model-round-started"}) {
    // One payload serves both events and holds the fields of either. Its index of 4 must not reach
    // the window with the first event.
    Json payload{{"sessionId", "chat"}, {"turnId", "next"},     {"turnIndex", 4},
                 {"userInput", "Hi"},   {"roundId", "round_1"}, {"roundIndex", 0}};
    payload.set("renderHints", {{"disableExploreGrouping", true}});
    journal->record(name, payload);
  }

  const Json view = answer("restore_session_view", {{"sessionId", "chat"}, {"tailTurnCount", 1}});
  EXPECT_EQ(view["executionProjection"], "acp");
  EXPECT_EQ(view["totalTurnCount"], 2);
  // The pending turn is placed after the stored one, at index 1, and shown as failed although its
  // status was still in progress.
  const Json& last = view["turns"].array()->back();
  EXPECT_EQ(last["userMessage"]["content"], "Are you there?");
  EXPECT_EQ(last["turnIndex"], 1);
  EXPECT_EQ(last["status"], "error");
  // A branch has to take the pending turn along, and there it can be loaded like the others.
  const SessionMetadata copy = branch_session(store, turns, "chat", scope, {}, events);
  EXPECT_EQ(turns.load(copy.session_id, scope).back().user_message.content, "Are you there?");

  const Json& running = view["runtimeEventSnapshot"];
  // Without a cursor the backfill starts from 0, so it has to give the same two events as the
  // restored view. The loop holds both answers to the same checks.
  const Json missed = answer("load_session_event_backfill",
                             {{"sessionId", "chat"}, {"streamId", running["streamId"]}});
  for (const Json* told : {&running, &missed}) {
    const JsonArray& heard = *(*told)["events"].array();
    ASSERT_EQ(heard.size(), 2u) << write_json(*told);
    EXPECT_TRUE(heard[0]["payload"]["turnIndex"].is_null());
    EXPECT_EQ(heard[1]["payload"]["renderHints"]["disableExploreGrouping"], true);
  }
}

TEST_F(SessionViewCommands, LoadTheTurnsAroundOne) {
  // A request without an index asks for turn 0, which exists, so the answer is "ready" and has a
  // revision.
  const std::string revision(
      answer("load_session_turn_window", {{"sessionId", "s"}})["catalogRevision"].text().value());
  struct Case {
    Json more;
    const char* status;
    int start = 0;
    int end = 0;
  };
  // The second case is cut off at the last turn: 29 + 12 would go beyond it, so the end is 30. In
  // the third, -1 is no natural number and gives the default of 4, which is cut off at 0, while an
  // `after` of 0 is kept and ends the window at 2.
  const Case cases[] = {
      {{{"targetStorageTurnIndex", 10}}, "ready", 6, 23},
      {{{"targetStorageTurnIndex", 29}, {"expectedCatalogRevision", revision}}, "ready", 25, 30},
      {{{"target_storage_turn_index", 1}, {"before", -1}, {"after", 0}}, "ready", 0, 2},
      {{{"targetStorageTurnIndex", 30}}, "not-found"},
      {{{"expectedCatalogRevision", "old"}}, "stale"},
      {{{"sessionId", "other"}}, "not-found"},
  };
  for (const Case& it : cases) {
    Json params = it.more;
    if (!params.find("sessionId")) params.set("sessionId", "s");
    SCOPED_TRACE(write_json(params));
    const Json window = answer("load_session_turn_window", params);
    EXPECT_EQ(window["status"], it.status);
    // Cases without an end expect no window, only a status.
    if (it.end == 0) continue;
    EXPECT_EQ(window["startOrdinal"], it.start);
    EXPECT_EQ(window["endOrdinalExclusive"], it.end);
    EXPECT_EQ((*window["turns"].array())[0]["turnId"], "t" + std::to_string(it.start));
  }
}

}  // namespace
}  // namespace brask
