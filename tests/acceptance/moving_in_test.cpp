/*
 * Starts the daemon on files in older forms and checks through its commands that nothing begins by
 * itself, that chats go on with what was said in them and that settings still hold. The fixture
 * gives each test its own copy of the files and a daemon already started on them. A test that lets
 * a chat go on first puts the model's replies in place, then begins the turn, waits for the event
 * of its end, and looks into the request that the model got. Requests are taken one after the
 * other, so the order of these checks counts.
 */
#include <gmock/gmock.h>

#include <map>
#include <set>
#include <string>

#include "moving_in_fixture.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Goes down through all levels and keeps bare names, those of directories too. A name that lies in
// two places counts once, so comparing two such sets shows what was added or is gone, but not what
// was moved or rewritten.
std::set<std::string> names_in(const fs::path& directory) {
  std::set<std::string> names;
  for (const auto& entry : fs::recursive_directory_iterator(directory)) {
    names.insert(entry.path().filename());
  }
  return names;
}

TEST_F(MovingInTest, BeginsNothingAndShowsAllAsItIs) {
  // Whoever looks after what was left does so every few seconds.
  sleep_for(std::chrono::seconds(7));
  // Together with the next checks this shows that the queued turn was kept and not begun: it is
  // still in the list, and nothing has asked the model.
  EXPECT_EQ(model.requests(), 0U);
  // Only names can be compared, as the texts may differ wherever bring() has filled in a
  // placeholder.
  EXPECT_EQ(names_in(project), names_in(earlier_data / "project"));

  EXPECT_THAT(ask("brask_turn_queue_list", {{"sessionId", "old"}}),
              HasSubstr("Delete the old files"));
  EXPECT_THAT(ask("brask_worker_list"), HasSubstr(R"("lastReport":"Paint the fence")"));
  EXPECT_THAT(ask("list_persisted_sessions", {{"workspaceId", "w1"}}), HasSubstr("\"Old\""));
  EXPECT_THAT(ask("get_acp_clients"), HasSubstr("mine"));

  // What was switched off under an old name is, and can be switched on.
  const Json standard = {{"agentId", "Standard"}};
  // The profile is read, changed in one place and sent back whole, so that the rest of it stays as
  // it was.
  Json profile = daemon->result("get_agent_profile_config", standard);
  EXPECT_THAT(write_json(profile["enabled_tools"]), Not(HasSubstr("WebSearch")));
  EXPECT_THAT(write_json(profile["disabled_user_skills"]), HasSubstr("marivex::tea"));
  profile.set("enabled_tools", profile["default_tools"]);
  EXPECT_THAT(ask("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}}),
              HasSubstr("successfully"));
  profile = daemon->result("get_agent_profile_config", standard);
  // Read anew from the daemon, as the profile at hand would show the change even if it hadn't been
  // kept.
  EXPECT_THAT(write_json(profile["enabled_tools"]), HasSubstr("WebSearch"));
  // Looked up on the disk after the change: a key that the change doesn't concern must still be in
  // the file.
  EXPECT_EQ(saved(data / "config/app.json")["written_by_somebody"], 1);

  // The chat goes on with the user's next words, and hears of the job that nobody has ended.
  for (int turn = 0; turn < 4; ++turn) model.reply(text({"Hello again."}));
  EXPECT_THAT(ask("start_dialog_turn", {{"sessionId", "old"},
                                        {"workspacePath", project.string()},
                                        {"userInput", "Where were we?"}}),
              HasSubstr("true"));
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Hello again.");
  // No request was made before this turn, so the first one taken here belongs to it and has to
  // bring the news of the job.
  EXPECT_THAT(model.request().bytes, HasSubstr("Build (job_1): Brask has ended while it ran"));
}

// The earlier version reads a chat only if it finds all that it has written, each by one name.
void expect_readable(const fs::path& metadata) {
  const Json chat = read_json_file<Json>(metadata).value();
  // On the left is the name that must be there, on the right the spelling that must not. All are
  // in camel case but schema_version, so one rule for all names would break the file.
  for (const auto& [name, other] :
       std::map<const char*, const char*>{{"schema_version", "schemaVersion"},
                                          {"sessionId", "session_id"},
                                          {"sessionName", "session_name"},
                                          {"agentType", "agent_type"},
                                          {"modelName", "model_name"},
                                          {"createdAt", "created_at"},
                                          {"lastActiveAt", "last_active_at"},
                                          {"turnCount", "turn_count"},
                                          {"messageCount", "message_count"},
                                          {"toolCallCount", "tool_call_count"}}) {
    EXPECT_TRUE(chat.find(name)) << metadata << name;
    EXPECT_FALSE(chat.find(other)) << metadata << other;
  }
}

// Each chat is found in the list, gets a new question, must send its old words along to the model,
// and must then show the question among its turns.
TEST_F(MovingInTest, ChatsGoOnFromWhatWasSaid) {
  struct Chat {
    // What is said is a piece of the earlier talk that the next request has to contain. The
    // workspace is w1 unless a row names another, as the one for Anna does.
    const char *id, *name, *agent, *said, *workspace = "w1";
  };
  for (const Chat& chat : {Chat{"away", "Put away", "Standard", "Sold."},
                           {"brought", "Brought along", "Standard", "Painted."},
                           {"letters", "With underscores", "Standard", "There are seven."},
                           {"picture", "What is this?", "Standard", "It is a fence."},
                           {"tree", "Garden", "code", "The garden is twenty feet long."},
                           {"felled", "A tree", "Standard", "Planted."},
                           {"annas", "Of Anna", "Standard", "Watered.", "anna"}}) {
    SCOPED_TRACE(chat.id);
    const Json place = {{"workspaceId", chat.workspace}};
    // The quotation marks make the whole value count: the chat "tree" needs "sessionName":"Garden"
    // and "agentType":"code", and a longer name wouldn't do.
    EXPECT_THAT(ask("list_persisted_sessions", place),
                AllOf(HasSubstr(std::string("\"sessionName\":\"") + chat.name + '"'),
                      HasSubstr(std::string("\"agentType\":\"") + chat.agent + '"')));
    // The id makes the question different for each chat, so that the reply and the request found
    // by it can't be those of another chat.
    const std::string question = std::string("Where were we with ") + chat.id;
    model.reply(text({"Here."}), question);
    Json turn = place;
    turn.set("sessionId", chat.id);
    turn.set("userInput", question);
    EXPECT_THAT(ask("start_dialog_turn", turn), HasSubstr("true"));
    EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Here.");
    // That the old words are in the request shows that the earlier turns were read and passed on,
    // not merely listed.
    EXPECT_THAT(asked(question), AllOf(HasSubstr(chat.said), Not(HasSubstr("Felled."))));
    EXPECT_THAT(ask("load_session_turns", turn), HasSubstr(question));
  }
  // He had gone back there, and the earlier version kept what he might still have wanted.
  EXPECT_THAT(ask("load_session_turns", {{"sessionId", "felled"}, {"workspaceId", "w1"}}),
              AllOf(HasSubstr("Planted."), Not(HasSubstr("Felled."))));
  EXPECT_TRUE(names_in(sessions / "felled").contains("turn-0002.json"));
  // This comes after the loop, when the chats have had their new turns, so that it also covers
  // what this daemon has written.
  for (const auto& entry : fs::recursive_directory_iterator(home)) {
    if (entry.path().filename() == "metadata.json") expect_readable(entry.path());
  }

  // Agents of other programs, and what never was a chat of the user's.
  EXPECT_THAT(ask("list_persisted_sessions", {{"workspaceId", "server"}}), HasSubstr("Far away"));
  EXPECT_THAT(ask("list_persisted_sessions", {{"workspaceId", "w1"}}),
              AllOf(HasSubstr("acp:mine"), Not(HasSubstr("Subagent"))));
  // ask() gives the error in place of the result if there is one, so a "message" in the answer
  // would mean that the turn wasn't accepted.
  EXPECT_THAT(ask("start_acp_dialog_turn", {{"sessionId", "theirs"},
                                            {"clientId", "mine"},
                                            {"workspacePath", project.string()},
                                            {"turnId", "next"},
                                            {"userInput", "say Here"}}),
              Not(HasSubstr("message")));
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Here");
}

TEST_F(MovingInTest, WhatTheUserHasSetHoldsAndCanBeChanged) {
  const Json place = {{"workspacePath", project.string()}};
  struct Row {
    const char* command;
    const char* shown;
    Json parameters = {};
  };
  // These rows only read, and come before the test changes anything, so they show the settings as
  // they were found.
  for (const Row& row : {Row{"get_model_pools", "Both"},
                         {"get_mcp_servers", "notes"},
                         {"get_available_modes", "Painter"},
                         {"list_subagents", "Helper", place},
                         {"list_subagents", "Reader", place},
                         {"get_external_hook_catalog", "PreToolUse", place},
                         {"get_project_permission_rules", "GoneTool", {{"workspaceId", "w1"}}},
                         {"get_web_search_credential_status", "true", {{"provider", "brave"}}},
                         {"get_session_thread_goal", "Finish the fence", {{"sessionId", "old"}}},
                         {"list_subscription_account_instances", "Old Codex"},
                         {"memory_workbench_list", "Jo drinks tea", place}}) {
    EXPECT_THAT(ask(row.command, row.parameters), HasSubstr(row.shown)) << row.command;
  }

  // What he has forbidden under an old name is forbidden, and what he has switched off is off.
  const auto say = [&](const std::string& words) {
    // Replies must be in place before this is called. It returns only after the event of the
    // turn's end, so that the next words don't meet a turn that still runs.
    daemon->result(
        "start_dialog_turn",
        {{"sessionId", "away"}, {"workspacePath", project.string()}, {"userInput", words}});
    daemon->event("agentic://dialog-turn-completed");
  };
  // Two replies for one turn: the first makes the model call the tool, the second ends the turn
  // once it has the tool's answer.
  model.reply(
      tool_call("c1", "read_files", {{"paths", JsonArray{"secrets/key"}}, {"description", "Look"}}),
      "Read the key");
  model.reply(text({"No."}), "Read the key");
  say("Read the key");
  // Each call of asked() takes a request away. This one gets the turn's first, sent before the
  // tool was called, and the next line gets the one after it, which carries the tool's refusal.
  EXPECT_THAT(asked("Read the key"), Not(HasSubstr("Bakes a cake")));
  EXPECT_THAT(asked("Read the key"), HasSubstr("permission denied"));

  const Json cake = {{"modeId", "Standard"},
                     {"skillKey", "project::marivex::cake"},
                     {"disabled", false},
                     {"workspacePath", project.string()}};
  EXPECT_THAT(ask("set_mode_skill_disabled", cake), HasSubstr("successfully"));
  model.reply(text({"A cake."}), "What can you do?");
  say("What can you do?");
  // The same chat as before, so the skill appears because it was switched on, with no new start of
  // the daemon in between.
  EXPECT_THAT(asked("What can you do?"), HasSubstr("Bakes a cake"));
}

}  // namespace
}  // namespace brask
