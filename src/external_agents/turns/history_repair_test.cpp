#include "external_agents/turns/history_repair.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/sessions/transcript.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

// "A", "B!", "C?" or "D~": what was said in a turn that is complete, was cancelled, was never sent,
// or was yet to be sent when the daemon ended. "B!be" has the beginning of an answer.
DialogTurnData stored_turn(const std::string& words, std::uint64_t index) {
  const std::size_t mark = words.find_first_of("!?~");
  DialogTurnData turn =
      start_turn("chat", "t" + std::to_string(index), index, "stub", words.substr(0, mark), {});
  turn.status = mark == words.npos ? TurnStatus::completed : TurnStatus::cancelled;
  if (mark == words.npos) return turn;
  if (words[mark] == '?') turn.finish_reason = kNotSent;
  if (words[mark] == '~') turn.others.set(kYetToSend, true);
  if (mark + 1 < words.size()) {
    start_round(turn, "r", 0, 1);
    append_chunk(turn.model_rounds[0], words.substr(mark + 1), false, 1);
  }
  return turn;
}

// "A>answer": a message of the user, and the reply. Without ">" the message goes on with the next.
ReplayedUpdates replay(const std::vector<std::string>& told) {
  ReplayedUpdates updates;
  const auto add = [&](const char* kind, std::string_view text) {
    updates.push_back(
        {{"sessionId", "remote"},
         {"update", {{"sessionUpdate", kind}, {"content", {{"type", "text"}, {"text", text}}}}}});
  };
  for (const std::string& each : told) {
    const std::size_t reply = each.find('>');
    add("user_message_chunk", std::string_view(each).substr(0, reply));
    if (reply != each.npos) add("agent_message_chunk", std::string_view(each).substr(reply + 1));
  }
  return updates;
}

TEST(HistoryRepair, CompletesWhatIsStoredWithWhatTheAgentKnows) {
  using enum RepairOutcome;
  const struct {
    std::vector<std::string> stored, told;
    RepairOutcome outcome;
    std::string result;  // all turns afterwards; "!" stands behind a final answer
  } cases[] = {
      {{"A", "B!be"}, {"A>a", "B>better"}, settled, "A: B:better! "},
      {{"A", "B!be"}, {"A>a", "B>other"}, inconclusive, "A: B:be "},
      {{"A", "B"}, {"A>a", "B>b", "C>c"}, settled, "A: B: C:c "},
      {{"A", "B", "C?"}, {"A>a", "B>b", "D>d"}, inconclusive, "A: B: C: "},
      {{"A~", "B!be"}, {"B>better"}, settled, "A: B:better! "},
      // The same was said again: nobody can tell which turn is the one that is stored.
      {{"A", "B"}, {"A>a", "B>b", "B>c"}, unrepairable, "A: B: "},
      // Two prompts that the agent has got as one.
      {{"A", "B!"}, {"A", "B>b", "C>c"}, settled, "A: B:b! C:c "},
      {{"A!", "B"}, {"A", "B>b"}, inconclusive, "A: B: "},
      {{"A"}, {}, inconclusive, "A: "},
      // It has forgotten the beginning.
      {{"A", "B!"}, {"B>b"}, inconclusive, "A: B:b! "},
  };
  for (const auto& [stored, told, outcome, result] : cases) {
    const TemporaryDirectory files;
    const EventBus events(32);
    WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
    SessionStore store(workspaces);
    SessionTurns turns(store);
    const SessionScope scope{.workspace_id = "w", .workspace_path = files / "project"};
    SessionMetadata wanted{.session_id = "chat", .agent_type = "acp:stub"};
    wanted.custom_metadata = Json{{kHistoryGap, true}, {"acpRemoteSessionId", "remote"}};
    store.create_session(scope, wanted, events);
    for (std::size_t at = 0; at < stored.size(); ++at) {
      turns.save_external(stored_turn(stored[at], at), scope);
    }

    const std::string shown = testing::PrintToString(stored) + testing::PrintToString(told);
    const ReplayedHistory history("chat", "stub", false, replay(told));
    EXPECT_EQ(repair_history(store, turns, scope, "chat", history), outcome) << shown;
    std::string now;
    for (const DialogTurnData& turn : turns.load_whole("chat", scope)) {
      now += turn.user_message.content + ':';
      for (const auto& round : turn.model_rounds) {
        for (const auto& item : round.text_items) now += item.content;
      }
      now += turn.has_final_response == true ? "! " : " ";
    }
    EXPECT_EQ(now, result) << shown;
    const auto metadata = store.find_metadata("chat", scope);
    const AgentFields fields(*metadata);
    EXPECT_EQ(fields.has_history_gap(), outcome != settled) << shown;
    EXPECT_EQ(fields.repair_was_tried(), outcome == unrepairable) << shown;
  }
}

// Else no turn would be found again in what the agent repeats.
TEST(HistoryRepair, LeavesOutWhatTheUserHasNotSaid) {
  ReplayedUpdates told = replay({"A", "B"});
  const auto say = [&](std::size_t at, const char* text) {
    told[at].member("update").member("content").set("text", text);
  };
  say(0,
      "<brask_session_context>\n<b>\n</brask_session_context>\n\nRespond directly to the user's "
      "message below.\n\n<brask_prior_conversation_history>\nx\n"
      "</brask_prior_conversation_history>");
  say(1,
      "<brask_session_context>\n</brask_session_context>\n\n<brask_handoff>\nx\n"
      "</brask_handoff>\nfix a.c");
  const ReplayedHistory history("chat", "stub", false, told);
  ASSERT_EQ(history.turns().size(), 1u);
  EXPECT_EQ(history.turns()[0].turn.user_message.content, "fix a.c");
}

}  // namespace
}  // namespace brask
