// What goes on in the background: jobs of agents, items, and prompts by the clock.
#include <gmock/gmock.h>
#include <signal.h>

#include <list>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/process/process_group.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Jobs are started by the scripted model, not by the test: its reply calls CallDeferredTool, which
// names job_start.
struct BackgroundWorkTest : ChatTest {
  ScriptedReply start_job(const std::string& command) {
    return tool_call(
        "1", "CallDeferredTool",
        {{"name", "job_start"}, {"arguments", {{"title", "Build"}, {"command", command}}}});
  }
};

TEST_F(BackgroundWorkTest, WakesAnAgentWhenItsJobIsDone) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // The job waits for the file "go", so the first turn is over before it ends. The shell works out
  // the sum, so "finished 42" can come only from the output and not from the text of the command.
  model.reply(start_job("while [ ! -e go ]; do sleep 0.05; done; echo finished $((40 + 2))"));
  model.reply(text({"It runs"}));
  model.reply(text({"It's built"}));
  ask("Build it");
  EXPECT_EQ(final_text(), "It runs");
  write("go", "");
  EXPECT_EQ(final_text(), "It's built");
  // The first two requests belong to the user's turn: the question, then the result of the tool.
  // The third is the one that wakes the agent and carries the job's output.
  model.request();
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("finished 42"));
  EXPECT_EQ(model.requests(), 3U);
}

TEST_F(BackgroundWorkTest, WakesAnAgentFromAnotherWindowWhenItsOwnIsGone) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  model.reply(tool_call("1", "CallDeferredTool",
                        {{"name", "job_start"},
                         {"arguments",
                          {{"title", "Test"},
                           {"command", "sleep 1000"},
                           {"onCompletePrompt", "Say how the tests went"}}}}));
  model.reply(text({"They run"}));
  ask("Test it");
  EXPECT_EQ(final_text(), "They run");
  RunningDaemon other(places());
  // An answer shows that the second window is up before the first one goes.
  other.result("get_config");
  // The job was started by this daemon and would sleep for 1000 seconds, so the waking below can't
  // come from a command that ended by itself.
  daemon.reset();
  model.reply(text({"They were cut off"}));
  EXPECT_EQ(other.event("agentic://dialog-turn-completed")["finalText"], "They were cut off");
  // Two for the turn that started the job and one for the waking.
  EXPECT_EQ(model.requests(), 3U);
}

// The jobs of one chat may run in several windows, and he stops it in any.
TEST_F(BackgroundWorkTest, WakesNoAgentThatTheUserHasStopped) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  const std::string wait = "while [ ! -e go ]; do sleep 0.05; done";
  const auto start_one = [&](RunningDaemon& window, const std::string& title) {
    // Each job leaves a file with its title, by which the test sees that it has run to its end.
    model.reply(start_job(wait + "; touch " + title));
    model.reply(text({"It runs"}));
    window.result("start_dialog_turn", {{"sessionId", session},
                                        {"turnId", title},
                                        {"userInput", "Build it"},
                                        {"workspacePath", workspace.string()}});
    EXPECT_EQ(window.event("agentic://dialog-turn-completed")["finalText"], "It runs");
  };
  start_one(*daemon, "first");
  RunningDaemon other(places());
  start_one(other, "second");
  const auto count_waiting = [&] {
    std::size_t waiting = 0;
    const Json jobs = other.result("brask_bg_job_list");
    // The comparison adds 1 for a job that doesn't wait for the user, so the count falls to 0 once
    // the chat is stopped.
    for (const Json& job : *jobs.array()) waiting += job["waitsForUser"] != true;
    return waiting;
  };
  other.result("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", "first"}});
  EXPECT_EQ(count_waiting(), 2U);  // that turn was over already
  other.result("cancel_session", {{"sessionId", session}});
  EXPECT_EQ(count_waiting(), 0U);
  // The commands themselves go on after cancel_session: both files still appear.
  write("go", "");
  for (const char* title : {"first", "second"}) {
    while (!std::filesystem::exists(workspace / title)) sleep_for(std::chrono::milliseconds(20));
  }
  // A waking would need a moment to reach the model. Two turns with two requests each make 4, so a
  // fifth would be one.
  sleep_for(std::chrono::milliseconds(500));
  EXPECT_EQ(model.requests(), 4U);
}

// That one may be allowed to do what this one isn't.
TEST_F(BackgroundWorkTest, AsksBeforeAJobTellsAnotherSessionWhatToDo) {
  const Json other = daemon->result("create_session", {{"workspacePath", workspace.string()}});
  daemon->result("set_session_permission_mode",
                 {{"sessionId", other["sessionId"]}, {"mode", "full_access"}});
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "read_only"}});
  // The calls differ in the session to wake: `wakeOnComplete` is true only when that isn't the one
  // that calls.
  const auto start_for = [&](const Json& woken) {
    return tool_call("1", "CallDeferredTool",
                     {{"name", "job_start"},
                      {"arguments",
                       {{"title", "Look"},
                        {"command", "pwd"},
                        {"sessionId", woken},
                        {"wakeOnComplete", woken != Json(session)},
                        {"onCompletePrompt", "Write a file"}}}});
  };
  // This first call is refused; the second goes through and makes the one job that is counted at
  // the end.
  model.reply(start_for(other["sessionId"]));
  model.reply(start_for(session));
  model.reply(text({"Done."}));
  ask("Go");
  EXPECT_EQ(final_text(), "Done.");
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("blocked by read-only"));
  EXPECT_EQ(daemon->result("brask_bg_job_list").array()->size(), 1U);
}

TEST_F(BackgroundWorkTest, LeavesNothingBehindOfTheJobsOfADeadDaemon) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // The shell prints its own process id, and exec keeps that id for sleep, so the line names the
  // process that must be gone later.
  model.reply(start_job("echo $$; exec sleep 1000"));
  model.reply(text({"It runs"}));
  ask("Build it");
  EXPECT_EQ(final_text(), "It runs");
  std::string line;
  // Output comes some time after the job has started, so the list is asked until there is a line;
  // without one, std::stoi() below would throw.
  while (line.empty()) {
    const Json jobs = daemon->result("brask_bg_job_list");
    line = (*jobs.array())[0]["lastOutputLine"].text().value_or("");
  }
  start();
  const Json jobs = daemon->result("brask_bg_job_list", {{"sessionId", session}});
  ASSERT_EQ(jobs.array()->size(), 1U);
  const Json& job = (*jobs.array())[0];
  // The job stays in the list as failed, with its output kept, while its process has to end; the
  // last loop waits for that without a limit.
  EXPECT_EQ(job["status"], "failed");
  EXPECT_EQ(daemon->result("brask_bg_job_read", {{"jobId", job["id"]}})["tailLines"],
            JsonArray{line});
  while (is_alive(std::stoi(line))) sleep_for(std::chrono::milliseconds(10));
}

TEST_F(BackgroundWorkTest, SendsPromptsByTheClock) {
  model.reply(text({"All is well"}), "Look around");
  model.reply(text({"It's dry"}), "Is it dry?");
  const Json target = {{"kind", "workspace"},
                       {"workspace", {{"workspacePath", workspace.string()}}}};
  const Json job =
      daemon->result("create_cron_job", {{"name", "Watch"},
                                         {"schedule", {{"kind", "every"}, {"everyMs", 2000}}},
                                         {"payload", {{"text", "Look around"}}},
                                         {"target", target}});
  const Json run = daemon->event("cron://job-executed");
  EXPECT_EQ(run["status"], "ok") << write_json(run);
  // At every 2 seconds it would run again during what follows.
  daemon->result("delete_cron_job", {{"jobId", job["id"]}});
  const Json sessions =
      daemon->result("list_persisted_sessions", {{"workspacePath", workspace.string()}});
  EXPECT_THAT(write_json(sessions), HasSubstr("\"sessionName\":\"Watch\""));

  // One whose time comes while nobody is there.
  const Json item = daemon->result("brask_item_create", {{"title", "Paint"}});
  // Far enough away that it can't come due by itself; the test moves it.
  const Json wait = {{"kind", "wait"}, {"until", "2100-01-01T00:00:00Z"}};
  daemon->result("brask_automations_create", {{"name", "Dry"},
                                              {"prompt", "Is it dry?"},
                                              {"target", target},
                                              {"trigger", {{"kind", "event"}, {"event", wait}}},
                                              {"itemId", item["id"]}});
  // The daemon has to be gone before the file is changed, or it could write its own state over it.
  daemon.reset();
  const auto file = files / "data/data/automations.json";
  Json stored = parse_json(read_file(file).value());
  // 1000 ms after the start of 1970 is long past, so the prompt is due as soon as a daemon looks.
  stored.array("automations")->at(0).set("nextRunAtMs", 1000);
  replace_file(file, write_json(stored));
  start();
  EXPECT_EQ(daemon->event("brask://item-updated")["id"], item["id"]);
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "It's dry");
}

// The user has an agent of another program work for that assistant.
TEST_F(BackgroundWorkTest, HasAnAssistantsOwnAgentDoWhatIsScheduled) {
  add_stub_agent();
  const Json assistant = daemon->result("create_assistant_workspace", {{"name", "Rex"}});
  daemon->result("update_workspace_info",
                 {{"workspaceId", assistant["id"]}, {"harnessType", "stub"}});
  const Json target = {{"kind", "workspace"}, {"workspace", {{"workspaceId", assistant["id"]}}}};
  daemon->result("create_cron_job", {{"name", "Watch"},
                                     {"schedule", {{"kind", "every"}, {"everyMs", 1000}}},
                                     {"payload", {{"text", "say All is well"}}},
                                     {"target", target}});
  // The prompt is "say All is well", and the test scripts no reply of the model, so this text has
  // to come from the stub agent.
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "All is well");
}

TEST_F(BackgroundWorkTest, DoesNothingMoreForWhomTheUserHasDeleted) {
  const Json assistant = daemon->result("create_assistant_workspace", {{"name", "Rex"}});
  const Json his = {{"workspaceId", assistant["id"]}},
             ours = {{"workspacePath", workspace.string()}};
  const auto schedule = [&](const Json& target) {
    daemon->result("create_cron_job", {{"name", "Watch"},
                                       {"schedule", {{"kind", "every"}, {"everyMs", 1000}}},
                                       {"payload", {{"text", "Look around"}}},
                                       {"target", target}});
  };
  // Three targets: the assistant's workspace, one session and the user's own workspace. The first
  // goes with the assistant, the second with the session, and the third has to remain.
  schedule({{"kind", "workspace"}, {"workspace", his}});
  schedule({{"kind", "session"}, {"sessionId", session}, {"workspace", ours}});
  schedule({{"kind", "workspace"}, {"workspace", ours}});
  model.request();  // one of them waits for its answer
  const Json chat = daemon->result(
      "create_session", {{"workspacePath", assistant["rootPath"]}, {"sessionName", "Rex and I"}});
  daemon->result("delete_assistant_workspace", his);
  const Json told = daemon->event("workspace-catalog-changed");
  // The event names the directory and the chats that are left after the assistant is deleted.
  EXPECT_EQ(told["remainingPath"], assistant["rootPath"]);
  EXPECT_THAT(write_json(told["remainingChats"]),
              AllOf(HasSubstr("Rex and I"), HasSubstr(*chat["sessionId"].text())));
  daemon->result("delete_session", {{"sessionId", session}, {"workspacePath", workspace.string()}});
  const Json left = daemon->result("list_cron_jobs");
  ASSERT_EQ(left.array()->size(), 1U) << write_json(left);
  EXPECT_EQ((*left.array())[0]["target"]["workspace"], ours);
}

// Two windows share all schedules, and the one that keeps time dies again and again.
TEST_F(BackgroundWorkTest, RunsEachPromptOnceWhoeverDies) {
  for (int reply = 0; reply < 100; ++reply) model.reply(text({"Done"}));
  for (int job = 0; job < 5; ++job) {
    const Json workspace_target = {{"workspacePath", workspace.string()}};
    daemon->result("create_cron_job",
                   {{"name", "Watch"},
                    {"schedule", {{"kind", "every"}, {"everyMs", 1000}}},
                    {"payload", {{"text", "Look around"}}},
                    {"target", {{"kind", "workspace"}, {"workspace", workspace_target}}}});
  }
  // A list, because its elements stay where they are when others come or go at the ends; the
  // newest is at the back.
  std::list<RunningDaemon> daemons;
  daemons.emplace_back(places());
  for (int run = 0; run < 3; ++run) daemons.front().event("cron://job-executed");
  ::kill(daemon->id(), SIGKILL);
  // Each round waits for three runs, starts a successor and kills the older one with SIGKILL,
  // which leaves it no chance to tidy up or hand over; one window is alive throughout.
  for (int life = 0; life < 2; ++life) {
    for (int run = 0; run < 3; ++run) daemons.front().event("cron://job-executed");
    daemons.emplace_back(places());
    ::kill(daemons.front().id(), SIGKILL);
    daemons.pop_front();
  }
  // The last one ends before the histories are read, so that none is still growing.
  daemons.clear();

  std::size_t runs = 0;
  for (const auto& session : std::filesystem::directory_iterator(files / "data/kernel_sessions")) {
    const std::string history = read_file(session.path() / "session.jsonl").value_or("");
    const std::string_view prompt = "\"content\":\"Look around\"";
    const std::size_t first = history.find(prompt);
    if (first == history.npos) continue;
    // Each run has a session of its own, so a second prompt in one history means a run that was
    // repeated.
    ++runs;
    EXPECT_EQ(history.find(prompt, first + 1), history.npos) << session.path();
  }
  // The second window alone is waited on for six: three before the first kill and three after it.
  EXPECT_GE(runs, 6U);
}

}  // namespace
}  // namespace brask
