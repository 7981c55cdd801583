/*
 * Calls the commands for goals, the control conversation and permission rules by name with JSON
 * text, as a client would, and checks what they answer. Each test adds the handlers it needs to
 * the fixture's router and builds its stores over a temporary directory of its own. The handoff
 * and the trajectory are called directly. Within a test the order of calls matters, as later
 * expectations rest on what earlier calls have saved.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "chat/continuity/control_conversation.h"
#include "chat/continuity/goals.h"
#include "chat/continuity/handoff.h"
#include "chat/continuity/trajectory.h"
#include "chat/requests/project_permissions.h"
#include "sessions/store/session_store.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The handlers refer to stores that are locals of a test's body, so add and call them within that
// body only.
struct Continuity : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{64};
  Router router;

  // Gives the JSON text of the result, or the bare words of the Failure when the command throws
  // one.
  std::string answer(const std::string& method, const std::string& params) {
    return answer_of(router, method, params, events);
  }
  Json result(const std::string& method, const std::string& params) {
    return parse_json(answer(method, params));
  }
};

TEST_F(Continuity, AGoalKeepsItsIdentityUntilItIsCleared) {
  SessionGoals goals(files / "goals.json");
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  SessionStore store(workspaces);
  add_goal_commands(router, goals, store);
  // The id stands between blanks to show that commands trim it: the failure below names 's1'. The
  // brace is left open so that each call can add members.
  const std::string s = R"({"sessionId":" s1 ")";
  EXPECT_EQ(answer("activate_session_goal", s + "}"), "Session not found: s1");
  store.create_session({.workspace_path = "/project"}, {.session_id = "s1"}, events);
  EXPECT_EQ(answer("set_session_thread_goal_status", s + R"(,"status":"done"})"),
            "No active goal for session 's1'");
  // The blank hint still decides: it comes before the objective, so 'x' isn't looked at and the
  // default is taken.
  const Json first = result("activate_session_goal", s + R"(,"userHint":" ","objective":"x"})");
  EXPECT_EQ(first["goal"]["objective"], "Session goal");
  EXPECT_EQ(result("set_session_thread_goal_status", s + R"(,"status":"done"})")["status"], "done");
  // A second activation renews the objective and turns 'done' back into 'active', yet keeps the
  // goal's id.
  const Json again = result("activate_session_goal", s + R"(,"objective":"Ship it"})")["goal"];
  EXPECT_EQ(again["goalId"], first["goal"]["goalId"]);
  EXPECT_EQ(again["status"], "active");
  EXPECT_EQ(result("get_session_thread_goal", s + "}")["goal"], again);
  EXPECT_EQ(answer("clear_session_thread_goal", s + "}"), "null");
  EXPECT_EQ(answer("get_session_thread_goal", s + "}"), R"({"goal":null})");
}

TEST_F(Continuity, AHandoffGoesWithTheFirstMessageOnly) {
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  SessionStore store(workspaces);
  const SessionScope scope{.workspace_path = "/project"};
  for (const char* id : {"handed", "plain"}) {
    store.create_session(scope, {.session_id = id}, events);
  }
  leave_handoff(store, "handed", scope, "Go on with the invoices");
  // Runs the extension on one turn and gives the first text it adds, or an empty one. What holds()
  // answers stands for whether the conversation has begun.
  const auto told = [&](const std::string& session, bool has_begun) {
    const std::string turn, mode, input;
    BeforeTurnCtx start{.session_id = session,
                        .turn_id = turn,
                        .mode_id = mode,
                        .input = input,
                        .holds = [&](std::string_view) { return has_begun; }};
    handoff_extension(store)->before_turn(start);
    return start.extra_context.empty() ? "" : start.extra_context[0];
  };
  EXPECT_THAT(told("handed", false), HasSubstr("not the user's.\n\nGo on with the invoices\n"));
  EXPECT_EQ(told("handed", true), "");
  EXPECT_EQ(told("plain", false), "");
}

TEST_F(Continuity, TheControlConversationIsReplacedByWhoKnowsIt) {
  ControlConversation conversation(files / "control.json");
  Activity activity;
  add_control_conversation_commands(router, conversation, files / "place", activity);
  const std::string first = answer("ensure_control_conversation", "{}");
  EXPECT_EQ(answer("ensure_control_conversation", "{}"), first);
  // The repeated e1 is dropped, so two exchanges remain and two messages are counted.
  for (const char* id : {"e1", "e1", "e2"}) {
    answer("record_voice_exchange",
           R"({"sessionId":"s","transcript":"hi","exchangeId":")" + std::string(id) + "\"}");
  }
  ASSERT_EQ(conversation.get()->exchanges.size(), 2u);
  EXPECT_EQ(activity.messages_processed, 2u);
  EXPECT_EQ(conversation.get()->exchanges[0].user_text, "hi");

  // 'old' isn't the current session, so nothing is replaced and the caller learns which one is
  // current.
  EXPECT_EQ(answer("create_control_conversation", R"({"expectedSessionId":"old"})"), first);
  const std::string known(*parse_json(first)["sessionId"].text());
  EXPECT_NE(answer("create_control_conversation", R"({"expectedSessionId":")" + known + "\"}"),
            first);
  EXPECT_TRUE(conversation.get()->exchanges.empty());
}

TEST_F(Continuity, RulesAreSavedByThoseWhoHaveSeenTheLatest) {
  ProjectPermissions permissions(files / "permissions.json");
  permissions.change([](ProjectPermissionsFile& all) {
    // The grant for 'a' stands there twice, so that removing it can be seen to take both.
    all.projects["w"].grants = {{"w", "edit", "a"}, {"w", "edit", "a"}, {"w", "edit", "b"}};
  });
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  const WorkspaceExtState remote(files / "remote.json");
  const FileRouting projects(workspaces, remote);
  add_project_permission_commands(router, permissions, projects);
  EXPECT_EQ(answer("save_project_permission_rules", R"({"workspaceId":"none","rules":[]})"),
            "Workspace not found: 'none'");
  const auto save = [&](const std::string& more) {
    return answer("save_project_permission_rules", R"({"workspaceId":"w","rules":)" + more + "}");
  };
  // A save that succeeds raises the revision by one; naming an older one, as the next call does
  // with '0', is refused.
  EXPECT_THAT(save(R"([["edit","*","allow"]],"revision":"0")"), HasSubstr(R"("revision":"1")"));
  EXPECT_EQ(save(R"([],"revision":"0")"),
            "Permission rules revision conflict: expected '0', current '1'");
  EXPECT_THAT(save(R"([{"action":"edit"}])"), HasSubstr("Invalid 'rules' payload: missing field"));
  EXPECT_THAT(save(R"([["ExecComand","*","deny"]])"), HasSubstr("There is no tool `ExecComand`"));
  EXPECT_THAT(save(R"([["edit","*","denied"]])"), HasSubstr("can't say `denied`"));
  EXPECT_EQ(answer("remove_project_permission_grant",
                   R"({"projectId":"w","action":"edit","resource":"a"})"),
            "true");
  // Only 'b' is left to clear, as both grants for 'a' went at once.
  EXPECT_EQ(answer("clear_project_permission_grants", R"({"workspaceId":"w"})"), "1");
  // Three records: one save, one removal and one clearing; refused saves leave none. Pages count
  // from 0, so page 1 of size 2 has the third alone.
  const Json audit =
      result("list_project_permission_audit", R"({"workspaceId":"w","pageSize":2,"page":1})");
  EXPECT_EQ(audit["total"], 3);
  EXPECT_EQ(audit["records"].array()->size(), 1u);

  // Once there was such a tool.
  permissions.change([](ProjectPermissionsFile& all) {
    all.projects["w"].rules = {{"ExecComand", "*", "deny"}};
  });
  // A rule that is already saved may stay though its tool is unknown, while the same rule was
  // refused above as a new one. No revision is named, so none is compared, and it goes from 1 to
  // 2.
  EXPECT_THAT(save(R"([["ExecComand","*","deny"],["edit","*","deny"]])"),
              HasSubstr(R"("revision":"2")"));

  // Other projects may have rules in what can't be read any more.
  const std::string damaged = read_file(permissions.path())->substr(0, 100);
  // Cut off after 100 bytes, the file can't be parsed. Saving has to fail with its path and leave
  // the bytes as they are.
  std::ofstream(permissions.path()) << damaged;
  EXPECT_THAT(save("[]"), HasSubstr(permissions.path().string()));
  EXPECT_THAT(answer("get_project_permission_rules", R"({"workspaceId":"w"})"),
              HasSubstr(permissions.path().string()));
  EXPECT_EQ(read_file(permissions.path()), damaged);
}

TEST(Trajectory, SaysWhereATextWasFound) {
  DialogTurnData turn{.turn_id = "t"};
  turn.user_message.content = "Find the GREP";
  ModelRoundData round{.id = "r"};
  round.text_items = {{.id = "a", .content = " "}, {.id = "b", .content = "I look"}};
  round.thinking_items = {{.id = "c", .content = "grep it"}};
  round.tool_items = {{.id = "d", .tool_name = "Grep"},
                      {.id = "e", .tool_name = "Read", .tool_call = {.input = {{"x", "grep"}}}},
                      {.id = "f", .tool_name = "Read"}};
  turn.model_rounds = {round};
  // Writes each node as id:field, with '-' for a node without an item, such as the user's message.
  const auto found = [&](const std::string& query) {
    std::string found;
    for (const Json& node : build_session_trajectory(turn, 0, query)) {
      found += std::string(node["focusItemId"].text().value_or("-")) + ":" +
               std::string(node["matchField"].text().value_or("")) + " ";
    }
    return found;
  };
  // Upper and lower case are the same. Of the items without a match the text 'b' is left out,
  // while the tool 'f' stays with an empty field.
  EXPECT_EQ(found("grep"), "-:content c:content d:name e:parameters f: ");
  // An empty query names no field; the blank text 'a' and the thinking 'c' have no node then.
  EXPECT_EQ(found(""), "-: b: d: e: f: ");
}

}  // namespace
}  // namespace brask
