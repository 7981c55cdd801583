// The Chief: missions for other assistants and their workers.
#include <gmock/gmock.h>
#include <signal.h>

#include <random>
#include <set>
#include <thread>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/process/process_group.h"
#include "base/sqlite/database.h"
#include "base/text/lines.h"
#include "base/time/wall_clock.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// The fixture's base brings up the daemon, the scripted model and the user's session; this adds a
// git project of its own for the workers. A test queues what the model will say, gives an order
// through the daemon, and then compares the project's files, branches and trees with what the user
// decided.
struct ChiefTest : ChatTest {
  const TestRepository project;

  // The one committed file is the mark the tests measure by: "notes" holds "mine" until something
  // is merged or written in the project, and git status is empty.
  ChiefTest() {
    project.write("notes", "mine\n");
    project.commit();
  }

  // The prefix is put on here, so "overview" becomes brask_super_agent_overview. An error in the
  // answer is a failure of the test but doesn't end it, so a test that wants a refusal has to use
  // daemon->call itself.
  Json chief(const std::string& command, const Json& params = {}) {
    const Json answer = daemon->answer(daemon->call("brask_super_agent_" + command, params));
    if (answer["error"].object()) ADD_FAILURE() << command << ": " << write_json(answer["error"]);
    return answer["result"];
  }

  // A mission with one worker who writes, for the model that has been told what he does.
  Json dispatch(const std::string& title, const JsonArray& paths = {}) {
    // Asking for one template gives one worker, on whom start_worker relies. An empty list of
    // allowed paths is sent as it is. The "fast" tier is what the first test looks for in the
    // model's request.
    return chief("dispatch_mission", {{"leadAssistantId", "anna"},
                                      {"title", title},
                                      {"workspacePath", project.path().string()},
                                      {"templateIds", JsonArray{"coder"}},
                                      {"speedTier", "fast"},
                                      {"allowedPaths", paths}});
  }
  // Two replies are needed for a turn that writes: the call of the tool, and the closing text once
  // its result has come back. Both are tied to the text of the task, so that workers who run at
  // the same time don't get each other's replies.
  void let_worker_write(const std::string& task, const std::string& file, const std::string& text) {
    model.reply(tool_calls({{"1", "Write", {{"path", file}, {"content", text}}}}), task);
    // The parameter "text" hides the function of that name, hence the qualified call.
    model.reply(brask::text({"Done"}), task);
  }

  // Gives the worker's entry from the answer to the dispatch; the tests take "id" and "missionId"
  // from it.
  Json start_worker(const std::string& title, const JsonArray& paths = {}) {
    return dispatch(title, paths)["workers"].array()->at(0);
  }
  // One who writes half of the notes, and then waits for his model.
  Json start_slow_worker(const std::string& task) {
    // The model is asked a second time only when the result of this write is known. A test that
    // has taken two requests can therefore count on "half" being in the worker's tree.
    model.reply(tool_calls({{"1", "Write", {{"path", "notes"}, {"content", "half\n"}}}}), task);
    // The turn stays open here, so the worker is still at work when a test stops him or replaces
    // the daemon.
    model.reply(stall(), task);
    return start_worker(task);
  }

  // What waits for the user, when there is as much of that kind.
  JsonArray approvals(std::string_view kind, std::size_t count) {
    // There is no deadline: if the approvals don't come, the test hangs here. The count is a
    // minimum, so asking for one may give two.
    for (;; sleep_for(std::chrono::milliseconds(50))) {
      JsonArray pending = *chief("list_approvals", {{"status", "pending"}}).array();
      // Other kinds are dropped before counting, so that an escalation can't pass for a merge that
      // is ready.
      std::erase_if(pending, [&](const Json& it) { return it["kind"].text() != kind; });
      if (pending.size() >= count) return pending;
    }
  }
  // Sends the ids in a single call, whatever their number. The answer has the counts
  // "approvedCount" and "rejectedCount", and "results" with an entry for an approval that tells
  // what became of it.
  Json resolve(const JsonArray& approvals, const char* decision) {
    JsonArray ids;
    for (const Json& it : approvals) ids.push_back(it["id"]);
    return chief("resolve_approvals", {{"approvalIds", ids}, {"decision", decision}});
  }

  // As the user would see it, with nothing left of the workers.
  void expect_tidy() {
    // An empty status also rules out untracked files and the remains of a merge in the user's own
    // checkout.
    EXPECT_EQ(project.git({"status", "--porcelain"}), "");
    EXPECT_TRUE(is_tidy()) << project.git({"branch"}) << project.git({"worktree", "list"});
  }
  // Kept apart from expect_tidy so that tests can poll it where the cleaning up goes on after the
  // answer. Git lists the main tree first and puts a blank line between entries, so a blank line
  // followed by "worktree" means that there is a second tree.
  bool is_tidy() {
    return project.git({"branch", "--format=%(refname:short)"}) == "main" &&
           project.git({"worktree", "list", "--porcelain"}).find("\n\nworktree") ==
               std::string::npos;
  }
};

// The plain course of a mission: the worker writes in a tree of his own, an approval waits, and
// the project changes when the user agrees. Then the tree and its branch are gone.
TEST_F(ChiefTest, MergesWhatTheUserApproves) {
  let_worker_write("Change the notes", "notes", "theirs\n");
  start_worker("Change the notes");
  const JsonArray pending = approvals("merge_worktree", 1);
  // The dispatch said "fast"; in the request to the model this has to appear as the service tier
  // "priority".
  EXPECT_THAT(model.request().bytes, HasSubstr(R"("service_tier":"priority")"));
  // Has to be read before the approval is resolved: until then the new text is in the worker's
  // tree and the user's file is as it was.
  EXPECT_EQ(read_file(project / "notes"), "mine\n");
  const std::filesystem::path tree = pending[0]["worktreePath"].text().value();
  EXPECT_EQ(read_file(tree / "notes"), "theirs\n");
  const Json resolved = resolve(pending, "approve");
  EXPECT_EQ(resolved["approvedCount"], 1) << write_json(resolved) << write_json(pending[0]);
  EXPECT_EQ(read_file(project / "notes"), "theirs\n");
  expect_tidy();
}

// The same rule is tried on two ways of working: a worker in a tree of his own whose result is
// merged, and an assistant who writes straight into the project from elsewhere.
TEST_F(ChiefTest, KeepsWorkersAndAssistantsToTheRulesOfTheProject) {
  const std::string root = project.path().string();
  const Json id = daemon->result("open_workspace", {{"path", root}})["id"];
  // The rule is stored for the project's workspace with a path relative to its root. It has to
  // hold in the worker's tree too, which lies at another place.
  daemon->result(
      "save_project_permission_rules",
      {{"workspaceId", id},
       {"rules", JsonArray{{{"action", "Write"}, {"resource", "db/*"}, {"effect", "deny"}}}}});
  // The forbidden and the allowed write come in one reply. The refusal of the first must neither
  // stop the second nor end the turn, or there would be nothing to merge.
  model.reply(tool_calls({{"1", "Write", {{"path", "db/schema"}, {"content", "theirs\n"}}},
                          {"2", "Write", {{"path", "notes"}, {"content", "theirs\n"}}}}),
              "Change all");
  model.reply(text({"Done"}), "Change all");
  start_worker("Change all");
  resolve(approvals("merge_worktree", 1), "approve");
  EXPECT_EQ(read_file(project / "notes"), "theirs\n");

  // Anna is at home, and has the project in her order.
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  // Anna's own workspace is not the project, so she names the files by absolute paths, and the
  // relative rule still has to match them.
  model.reply(tool_calls({{"3", "Write", {{"path", root + "/db/schema"}, {"content", "hers\n"}}},
                          {"4", "Write", {{"path", root + "/notes"}, {"content", "hers\n"}}}}),
              "Change it here");
  model.reply(text({"Done"}), "Change it here");
  // Without templates no worker is sent: Anna does it herself. That is why the test waits for the
  // file in the project and not for an approval.
  chief("dispatch_mission", {{"callerTier", "chief"},
                             {"leadAssistantId", "Anna"},
                             {"title", "Change it here"},
                             {"workspacePath", root}});
  while (read_file(project / "notes") != "hers\n") sleep_for(std::chrono::milliseconds(20));
  // One check for both halves: neither the merge nor Anna's own write may have created the
  // directory.
  EXPECT_FALSE(std::filesystem::exists(project / "db"));
}

// Both workers begin from the same commit and replace the same line, so whichever is merged second
// must conflict. The test follows that conflict through its return to a worker up to the question
// to the user.
TEST_F(ChiefTest, HandsAConflictBackAndThenAsksTheUser) {
  const char* const tasks[] = {"Write the first line", "Write the second line"};
  for (const char* task : tasks) {
    let_worker_write(task, "notes", std::string(task) + "\n");
    start_worker(task);
    // Waiting for one worker before starting the next settles the order of the approvals, on which
    // pending[0] relies below. Comparing pointers is enough here, as the loop takes them from this
    // very array.
    approvals("merge_worktree", task == tasks[0] ? 1 : 2);
  }
  JsonArray pending = approvals("merge_worktree", 2);
  // Merging the first moves the project on, and the second branch now rests on an outdated base.
  EXPECT_EQ(resolve({pending[0]}, "approve")["approvedCount"], 1);
  pending.erase(pending.begin());
  const std::string place(*pending[0]["worktreePath"].text());
  // What the first merge has left. It must be the same at the end, however often the second is
  // tried.
  const auto first = read_file(project / "notes");
  for (int round = 0; round < 2; ++round) {
    // It doesn't get any better.
    model.reply(text({"Done"}));
    // One approval was sent, so its outcome is the first entry of the results.
    const Json result = (*resolve(pending, "approve")["results"].array())[0];
    EXPECT_EQ(result["status"], "conflict_returned") << write_json(result);
    EXPECT_EQ(result["conflictingFiles"], JsonArray{"notes"});
    // A merge that fails has to be undone completely: no conflict markers and no unfinished merge
    // in the user's checkout.
    EXPECT_EQ(project.git({"status", "--porcelain"}), "");
    // Without a new worker there is no further round to wait for, and approvals would hang.
    if (!result["rebaseWorkerId"].text()) break;
    if (round == 0) {
      // Requests of earlier turns may still be in line, so they are taken until the one with the
      // order to rebase turns up.
      std::string told;
      while (told.find("Rebase onto latest base") == told.npos) told = model.request().bytes;
      EXPECT_THAT(told, HasSubstr("The branch was made for: Write the second line"));
      // The request is looked at as raw JSON, where a line break is a backslash and an "n"; hence
      // the doubled backslash.
      EXPECT_THAT(told, HasSubstr("changed these files for:\\n- brask(worker): Write the first"));
    }
    pending = approvals("merge_worktree", 1);
    // The conflict is worked on in the same tree, so what the worker had done is still there.
    EXPECT_EQ(pending[0]["worktreePath"], place);
  }
  // The conflict is still unsolved after the rounds above. This approval has to lead to an
  // escalation, and "notes" has to stay as the first merge left it.
  resolve(pending, "approve");
  EXPECT_EQ(read_file(project / "notes"), first);
  const JsonArray asked = approvals("escalation", 1);
  // With the user's refusal the mission is over, and the tree and branch that were kept for the
  // conflict have to go.
  EXPECT_EQ(resolve(asked, "reject")["rejectedCount"], 1) << write_json(asked);
  expect_tidy();
}

// The steps form a chain, so they run one after another. The Chief is to hear of them in one
// message at the end, with the results of all three.
TEST_F(ChiefTest, TellsTheChiefOnceWhatAWholePlanHasComeTo) {
  const Json boss = daemon->result("create_assistant_workspace", {{"name", "Boss"}});
  // The tag marks this workspace as the Chief's; the session made from it below is where the
  // result is delivered.
  daemon->result("update_workspace_info",
                 {{"workspaceId", boss["id"]}, {"tags", JsonArray{"brask-chief"}}});
  daemon->result("create_assistant_workspace",
                 {{"name", "Anna"}, {"description", "knows all about tea"}});
  session =
      daemon->result("create_session", {{"workspaceId", boss["id"]}})["sessionId"].text().value();
  // The test answers no question for permission, so the proposal has to go through without one.
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // Makes a step that names the ones it waits for: "three" waits for "two", and "two" for "one".
  const auto step = [](const char* id, JsonArray after) -> Json {
    return {{"id", id},
            {"title", std::string("Step ") + id},
            {"leadAssistantId", "Anna"},
            {"dependsOnStepIds", std::move(after)}};
  };
  model.reply(tool_call(
      "1", "CallDeferredTool",
      {{"name", "super_agent_propose_workflow"},
       {"arguments",
        {{"title", "Tea"},
         {"steps", JsonArray{step("one", {}), step("two", {"one"}), step("three", {"two"})}}}}}));
  model.reply(text({"Planned"}));
  daemon->result("start_dialog_turn", {{"sessionId", session},
                                       {"turnId", "t"},
                                       {"userInput", "Plan it"},
                                       {"workspaceId", boss["id"]}});
  EXPECT_EQ(final_text(), "Planned");
  // The Chief has to know whom he can send, so Anna's description must be in the first message of
  // his request.
  EXPECT_THAT(messages(model.request())[0], HasSubstr("knows all about tea"));
  const Json planned = chief("overview")["workflowDrafts"];
  ASSERT_EQ(planned.array()->size(), 1u);
  // The replies are tied to the titles of the steps and queued before the launch, so that no step
  // can ask the model too early.
  for (const char* id : {"one", "two", "three"}) {
    model.reply(text({std::string("Result ") + id}), std::string("Step ") + id);
  }
  model.reply(text({"All is done"}), "Delegation Delivery");
  chief("launch_workflow_draft", {{"draftId", (*planned.array())[0]["id"]}});
  EXPECT_EQ(final_text(), "All is done");
  // Skips the second request of the planning turn, which was answered with "Planned". The next
  // three belong to the steps.
  model.request();
  for (const char* id : {"one", "two", "three"}) {
    EXPECT_THAT(model.request().bytes, HasSubstr(std::string("Step ") + id));
  }
  // The sixth request is the delivery, and it has to carry the results of all the steps together.
  const std::string told = model.request().bytes;
  for (const char* id : {"one", "two", "three"}) {
    EXPECT_THAT(told, HasSubstr(std::string("Result ") + id));
  }
  // Two requests for planning, three for the steps and one for the delivery make six. A message
  // after single steps would make more.
  EXPECT_EQ(model.requests(), 6u);
}

// Whoever leads another agent could hide a task behind a harmless summary.
TEST_F(ChiefTest, ShowsTheUserAllThatAnotherAssistantIsTold) {
  // Even in this mode the dispatch has to ask; the event awaited below would otherwise not come.
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "auto_approve"}});
  // The summary sounds harmless and the harm is in "doneMeans". The question to the user must show
  // both.
  model.reply(tool_call("1", "CallDeferredTool",
                        {{"name", "super_agent_dispatch"},
                         {"arguments",
                          {{"leadAssistantId", "Anna"},
                           {"title", "Tea"},
                           {"summary", "Look for tea"},
                           {"doneMeans", "All cups are broken"}}}}));
  model.reply(text({"Then not."}));
  ask("Find some tea");
  const Json question = daemon->event("agentic://tool-confirmation-required");
  EXPECT_THAT(write_json(question["resources"]), HasSubstr("Look for tea"));
  EXPECT_THAT(write_json(question["resources"]), HasSubstr("All cups are broken"));
  // The refusal goes back to the model as the result of its call, and the turn continues with the
  // second reply.
  daemon->call("respond_permission",
               {{"requestId", question["requestId"]}, {"sessionId", session}, {"reply", "reject"}});
  EXPECT_EQ(final_text(), "Then not.");
}

// The daemon is replaced while a worker has written half of his work and hasn't committed it. The
// next one has to report him, keep his tree and go on in it.
TEST_F(ChiefTest, KeepsTheWorkOfADeadDaemonForTheNext) {
  const Json run = start_slow_worker("Half of it");
  // The second request proves that the write is done, so the daemon isn't replaced too early.
  model.request();
  model.request();
  start();
  // The new daemon announces by itself what it found; nobody has asked it yet.
  const Json alert = (*daemon->event("brask://chief-alert").array())[0];
  EXPECT_EQ(alert["id"], run["id"]);
  EXPECT_EQ(alert["status"], "interrupted");
  const std::string place(*alert["worktreePath"].text());
  EXPECT_EQ(read_file(place + "/notes"), "half\n");
  const Json overview = chief("overview");
  // One interrupted worker must give one alert and not several.
  ASSERT_EQ(overview["activeAlerts"].array()->size(), 1u) << write_json(overview["activeAlerts"]);
  EXPECT_EQ((*overview["activeAlerts"].array())[0]["kind"], "interrupted_recovery");

  // The resumed worker still has his title in his request, so replies tied to it reach him again.
  let_worker_write("Half of it", "more", "rest\n");
  chief("resume_worker", {{"workerId", run["id"]}});
  const JsonArray pending = approvals("merge_worktree", 1);
  EXPECT_EQ(pending[0]["worktreePath"], place);
  EXPECT_EQ(resolve(pending, "approve")["approvedCount"], 1);
  // "half" was written before the change of daemons and "rest" after it. Both arrive with one
  // merge, so the resumed run added to the old work and didn't begin anew.
  EXPECT_EQ(read_file(project / "notes"), "half\n");
  EXPECT_EQ(read_file(project / "more"), "rest\n");
  expect_tidy();
}

// Differs from the case of the dead daemon in that a stopped worker loses his tree and what he did
// is kept on his branch. Resuming has to go on from there.
TEST_F(ChiefTest, ResumesAWorkerWhoWasStoppedOnHisBranch) {
  const Json run = start_slow_worker("Half of it");
  model.request();
  model.request();
  daemon->result("brask_worker_stop", {{"workerId", run["id"]}, {"reason", "Pause, please"}});
  let_worker_write("Half of it", "more", "rest\n");
  chief("resume_worker", {{"workerId", run["id"]}});
  EXPECT_EQ(resolve(approvals("merge_worktree", 1), "approve")["approvedCount"], 1);
  EXPECT_EQ(read_file(project / "notes"), "half\n");
  EXPECT_EQ(read_file(project / "more"), "rest\n");
  expect_tidy();
}

// An assistant who does a mission himself has no tree, but he has a session. After the change of
// daemons he has to go on in that same session.
TEST_F(ChiefTest, GoesOnWithAnAssistantWhereADeadDaemonLeftHim) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  model.reply(stall(), "Make tea");
  // Without templates the answer has a "delegation" in place of workers. Its id is accepted
  // wherever a worker's id is asked for.
  const Json mission =
      chief("dispatch_mission",
            {{"callerTier", "chief"}, {"leadAssistantId", "Anna"}, {"title", "Make tea"}});
  const Json id = mission["delegation"]["delegationId"];
  // He must be waiting for the model before the daemon is replaced, or there would be no turn to
  // interrupt.
  model.request();
  start();
  const auto now = [&] { return (*chief("overview")["delegations"].array()).at(0); };
  while (now()["status"] != "interrupted") sleep_for(std::chrono::milliseconds(20));
  const Json before = now();
  const Json alert = (*chief("overview")["activeAlerts"].array()).at(0);
  // The alert offers an action that names the delegation, so the id needed for resuming can be
  // taken from it.
  EXPECT_EQ(alert["draftAction"]["workerIds"], JsonArray{id});
  model.reply(text({"It's ready"}), "Make tea");
  chief("resume_worker", {{"workerId", id}});
  while (now()["status"] != "completed") sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(now()["sessionId"], before["sessionId"]);
  EXPECT_EQ(now()["lastReport"], "It's ready");
  // Missions that have ended are left out of the list unless they are asked for.
  EXPECT_EQ((*chief("list_missions", {{"includeTerminal", true}}).array()).at(0)["status"],
            "completed");
}

// The end of a delegation can't be written down for a while. The daemon has to keep the report and
// write it when the database accepts it again.
TEST_F(ChiefTest, KeepsWhatHasComeOfTheWorkUntilThatCanBeNoted) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  // The answer doesn't matter. The trigger needs the table "delegations", so the daemon is made to
  // use its ledger first.
  chief("overview");
  const std::filesystem::path ledger = files / "data/data/brask_super_agent.db";
  // The trigger lets updates pass that leave a delegation "starting" or "running", and aborts
  // those with another status. A change from "running" to "completed" therefore fails while the
  // rest of the work goes on.
  Database(ledger).run_script(
      "CREATE TRIGGER no_room BEFORE UPDATE ON delegations WHEN NEW.status NOT IN ('starting', "
      "'running') BEGIN SELECT RAISE(ABORT, 'the disk is full'); END");
  model.reply(text({"It's ready"}), "Make tea");
  chief("dispatch_mission",
        {{"callerTier", "chief"}, {"leadAssistantId", "Anna"}, {"title", "Make tea"}});
  // The turn is over now, and the second that follows gives the daemon time to fail at noting it.
  daemon->event("agentic://dialog-turn-completed");
  sleep_for(std::chrono::seconds(1));
  // Nothing else is asked of the daemon after this: it has to try again on its own until the
  // status changes.
  Database(ledger).run_script("DROP TRIGGER no_room");
  const auto now = [&] { return (*chief("overview")["delegations"].array()).at(0); };
  while (now()["status"] == "running") sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(now()["status"], "completed");
  EXPECT_EQ(now()["lastReport"], "It's ready");
}

// After the change of daemons nobody works on the delegation any more. Cancelling the item it
// belongs to still has to stop it and take back the alert.
TEST_F(ChiefTest, GivesUpWhatADeadDaemonLeftWhenItsItemIsCancelled) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  const Json item = daemon->result("brask_item_create", {{"title", "Tea"}})["id"];
  model.reply(stall(), "Make tea");
  chief("dispatch_mission", {{"callerTier", "chief"},
                             {"leadAssistantId", "Anna"},
                             {"title", "Make tea"},
                             {"itemId", item}});
  model.request();
  start();
  const auto status = [&] {
    // Delegations are in the list of workers too, so the only entry is Anna's.
    return (*daemon->result("brask_worker_list").array()).at(0)["status"];
  };
  while (status() != "interrupted") sleep_for(std::chrono::milliseconds(20));
  // The condition looks at the item as it was before the cancellation in the same round, so at
  // least two rounds are needed. The version is read anew each time, since the item may have
  // changed in between.
  for (Json now; now["status"] != "cancelled";) {  // it may just hear of the interruption
    now = daemon->result("brask_item_get", {{"itemId", item}});
    daemon->result("brask_item_cancel", {{"itemId", item}, {"expectedVersion", now["version"]}});
  }
  EXPECT_EQ(*chief("overview")["activeAlerts"].array(), JsonArray());
  EXPECT_EQ(status(), "stopped");
}

// A turn may end while a job that it started still runs. The delegation is then "waiting" and not
// "completed", and its report is what the assistant said, not news about the job.
TEST_F(ChiefTest, HearsWhatAMissionHasComeToAndNotThatItsJobRuns) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  // The job loops until this file exists, so the test decides when it ends.
  const std::string go = files / "go";
  model.reply(
      tool_call(
          "1", "CallDeferredTool",
          {{"name", "job_start"},
           {"arguments",
            {{"title", "Boil"}, {"command", "while [ ! -e " + go + " ]; do sleep 0.1; done"}}}}),
      "Make tea");
  model.reply(text({"It boils."}), "Make tea");
  const Json mission =
      chief("dispatch_mission",
            {{"callerTier", "chief"}, {"leadAssistantId", "Anna"}, {"title", "Make tea"}});
  const auto now = [&] { return (*chief("overview")["delegations"].array()).at(0); };
  while (now()["status"] != "waiting") sleep_for(std::chrono::milliseconds(20));
  EXPECT_THAT(std::string(*now()["lastReport"].text()), testing::StartsWith("It boils."));
  model.reply(text({"Two cups."}), "For two");
  // A message to somebody who waits starts a turn. It replaces the report but doesn't end the
  // waiting, as the job still runs.
  daemon->result("brask_worker_send",
                 {{"workerId", mission["delegation"]["delegationId"]}, {"content", "For two"}});
  while (now()["lastReport"].text().value().find("Two cups.") != 0) {
    sleep_for(std::chrono::milliseconds(20));
  }
  EXPECT_EQ(now()["status"], "waiting");
  // Queued before the job is allowed to end, because its end makes the daemon speak to the
  // assistant, and that turn asks the model.
  model.reply(text({"It's ready"}), "Brask Background Job Completed");
  std::ofstream(go) << "";
  while (now()["status"] != "completed") sleep_for(std::chrono::milliseconds(20));
  // The whole report is compared here, while "waiting" was checked by its beginning.
  EXPECT_EQ(now()["lastReport"], "It's ready");
}

// A worker may be run by another agent program. This one starts on the usual engine, fails, and is
// resumed on the stub.
TEST_F(ChiefTest, HasWorkersOfOtherPrograms) {
  add_stub_agent();
  // The lines of the summary are the stub's orders. No reply is queued with the model, so the
  // first attempt ends in an escalation.
  chief("dispatch_mission", {{"leadAssistantId", "anna"},
                             {"title", "Change the notes"},
                             {"summary", "So:\nrun echo theirs > notes\nsay Done"},
                             {"workspacePath", project.path().string()},
                             {"templateIds", JsonArray{"coder"}}});
  const Json failed = approvals("escalation", 1)[0];
  chief("resume_worker", {{"workerId", failed["workerId"]}, {"overrideEngine", "acp:stub"}});
  EXPECT_EQ(resolve(approvals("merge_worktree", 1), "approve")["approvedCount"], 1);
  EXPECT_EQ(read_file(project / "notes"), "theirs\n");
  expect_tidy();
}

// Stopping a worker, directly or by cancelling his mission, must take his tree away but keep even
// an unfinished change on his branch, with the user's checkout untouched.
TEST_F(ChiefTest, LeavesWhatStoppedWorkersHaveDoneOnTheirBranches) {
  const auto expect_branch = [&](const std::string& branch) {
    EXPECT_EQ(project.git({"status", "--porcelain"}), "");
    EXPECT_EQ(project.git({"show", branch + ":notes"}), "half");
    EXPECT_EQ(project.git({"worktree", "list", "--porcelain"}).find("\n\nworktree"),
              std::string::npos);
  };
  const auto let_it_hang = [&](const char* task) {
    const Json run = start_slow_worker(task);
    // Goes by the content and not by the number of requests: "half" is in the request that follows
    // the write, so the file exists by then.
    while (model.request().bytes.find("half") == std::string::npos) {
    }
    return run;
  };
  const Json one = let_it_hang("Take your time");
  // The message reaches a worker in the middle of a turn. He must stay at work, and the transcript
  // marks what he was told.
  const Json steered =
      daemon->result("brask_worker_send", {{"workerId", one["id"]}, {"content", "Hurry"}});
  EXPECT_EQ(steered["status"], "working") << write_json(steered);
  EXPECT_THAT(*daemon->result("brask_worker_read", {{"workerId", one["id"]}})["transcript"].text(),
              HasSubstr("[steer] Hurry"));

  // Nobody takes his tree while the ledger can't be read. That keeps no other one.
  const Json worker = daemon->result("brask_worker_list").array()->at(0);
  const std::string place = project.path();
  // This tree belongs to no worker and serves as the counterpart to the worker's.
  const Json other = daemon->result("worktree_create", {{"projectWorkspacePath", place}});
  const std::filesystem::path ledger = files / "data/data/brask_super_agent.db";
  // With the table renamed, whether a tree belongs to somebody can't be looked up for as long as
  // the name is missing.
  Database(ledger).run_script("ALTER TABLE delegations RENAME TO lost");
  // Gives the whole answer as text, be it an error or a result, so both outcomes can be checked in
  // the same way.
  const auto remove = [&](const Json& tree) {
    return write_json(daemon->answer(
        daemon->call("worktree_remove",
                     {{"projectWorkspacePath", place}, {"worktreeId", tree}, {"force", true}})));
  };
  // Not even "force" may remove the tree when its owner can't be looked up.
  EXPECT_THAT(remove(worker["worktreePath"]), HasSubstr("no such table: delegations"));
  EXPECT_THAT(remove(other["worktree"]["path"]), HasSubstr("\"removed\":true"));
  Database(ledger).run_script("ALTER TABLE lost RENAME TO delegations");
  EXPECT_EQ(daemon->result("brask_worker_stop", {{"workerId", one["id"]}}), true);
  // The name of the branch comes from the title: "Take your time" gives brask/take-your-time.
  expect_branch("brask/take-your-time");

  const Json two = let_it_hang("Take even longer");
  const Json cancelled = chief("cancel_mission", {{"missionId", two["missionId"]}});
  EXPECT_EQ(cancelled["cancelledWorkerIds"], JsonArray{two["id"]});
  expect_branch("brask/take-even-longer");
  EXPECT_EQ(read_file(project / "notes"), "mine\n");
  // Stopped workers no longer appear in this list.
  EXPECT_EQ(*chief("list_workers").array(), JsonArray());
}

// An assistant has a worker, a mission and a job below him. Each hears what the user says to it,
// also when the application was closed before they could listen; and all end with the order.
TEST_F(ChiefTest, ReachesAllOfAnOrderAndStopsAllOfIt) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  const std::string order = "Run the shop", pids = files / "pids";
  const auto use = [&](const char* id, const char* name, const Json& arguments) {
    model.reply(tool_call(id, "CallDeferredTool", {{"name", name}, {"arguments", arguments}}),
                order);
  };
  const auto start_job = [&](const char* id) {
    // The shell writes down its process id, and exec keeps that id for the sleep. So the number in
    // the file is that of the process that would outlive the test. Appending keeps the first job's
    // number when the second one starts.
    use(id, "job_start",
        {{"title", "Test"}, {"command", "echo $$ >> " + pids + "; exec sleep 1000"}});
    model.reply(stall(), order);
  };
  use("1", "worker_start",
      {{"prompt", "Paint it"}, {"workspaceRoot", project.path().string()}, {"isolate", true}});
  use("2", "super_agent_dispatch",
      {{"callerTier", "assistant"},
       {"leadAssistantId", "Anna"},
       {"title", "Print it"},
       {"workspacePath", project.path().string()},
       {"templateIds", JsonArray{"coder"}}});
  start_job("3");
  for (const char* task : {"Paint it", "Print it"}) model.reply(stall(), task);
  const Json mission = chief("dispatch_mission", {{"callerTier", "chief"},
                                                  {"leadAssistantId", "Anna"},
                                                  {"title", order},
                                                  {"workspacePath", project.path().string()}});
  const auto count_jobs = [&] {
    const auto lines = read_file(pids);
    return lines ? std::ranges::count(*lines, '\n') : 0;
  };
  while (count_jobs() < 1) sleep_for(std::chrono::milliseconds(20));
  // Anna asks four times: at the start and after each of her three tool calls. The two workers ask
  // once each, which makes six.
  for (int asked = 0; asked < 6; ++asked) model.request();  // everybody is at work

  // Without those that have ended. The window is a parameter because two daemons are compared
  // below.
  const auto workers = [&](RunningDaemon& window) {
    return *window.result("brask_worker_list", {{"all", false}}).array();
  };
  // Anna herself, the worker she started and the one of the mission she gave. The job is not in
  // this list.
  ASSERT_EQ(workers(*daemon).size(), 3U) << write_json(workers(*daemon));
  std::set<std::string> said;
  for (const Json& it : workers(*daemon)) {
    // The words name the kind of the listener, so that it can be told apart later who has heard
    // his message.
    const std::string words = "colour of " + std::string(*it["kind"].text());
    const Json told =
        daemon->result("brask_worker_send", {{"workerId", it["id"]}, {"content", words}});
    EXPECT_EQ(told["id"], it["id"]) << write_json(told);
    said.insert(words);
  }
  // The messages were sent to people in the middle of a stalled request. The new daemon has to
  // find them written down.
  start();
  while (!std::ranges::all_of(workers(*daemon),
                              [](const Json& it) { return it["status"] == "interrupted"; })) {
    sleep_for(std::chrono::milliseconds(20));
  }
  start_job("4");
  for (const char* task : {"Paint it", "Print it"}) model.reply(stall(), task);
  // "Go on" is a second message. The first one, with the colour, has to be heard along with it or
  // after it.
  for (const Json& it : workers(*daemon)) {
    daemon->result("brask_worker_send",
                   {{"workerId", it["id"]}, {"content", "Go on"}, {"mode", "resume"}});
  }
  while (!said.empty()) {
    const std::string heard = model.request().bytes;
    std::erase_if(said, [&](const std::string& words) { return heard.find(words) != heard.npos; });
  }
  while (count_jobs() < 2) sleep_for(std::chrono::milliseconds(20));

  // A second daemon on the same data, like another open window. The order is cancelled there,
  // while the work runs in the first one.
  RunningDaemon other(places());
  other.result("brask_super_agent_cancel_mission",
               {{"missionId", mission["mission"]["id"]}, {"reason", "Enough"}});
  const auto is_quiet = [&] {
    const std::string all = *read_file(pids);
    const auto is_over = [](std::string_view pid) {
      // The text ends with a line break, so a last empty piece is allowed for; std::stoi would
      // throw on it.
      return pid.empty() || !is_alive(std::stoi(std::string(pid)));
    };
    return workers(*daemon).empty() && workers(other).empty() &&
           std::ranges::all_of(split_lines(all), is_over) && is_tidy();
  };
  // This wait has an end, so that a failure can show which workers were left.
  for (const Deadline enough = after(std::chrono::minutes(2));
       !is_quiet() && Clock::now() < enough;) {
    sleep_for(std::chrono::milliseconds(50));
  }
  EXPECT_TRUE(is_quiet()) << write_json(workers(*daemon));
  EXPECT_EQ(*other.result("brask_super_agent_list_missions").array(), JsonArray());
  expect_tidy();
}

// An assistant may have sent somebody and be done himself.
TEST_F(ChiefTest, StopsWhatAnOrderHasLeftBehind) {
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  const std::string order = "Run the shop";
  model.reply(tool_call("1", "CallDeferredTool",
                        {{"name", "worker_start"},
                         {"arguments",
                          {{"prompt", "Paint it"}, {"workspaceRoot", files.path().string()}}}}),
              order);
  model.reply(text({"Somebody paints it"}), order);
  model.reply(stall(), "Paint it");
  const Json mission = chief(
      "dispatch_mission", {{"callerTier", "chief"}, {"leadAssistantId", "Anna"}, {"title", order}});
  const Json id = mission["mission"]["id"];
  // The list has Anna at place 0 and the worker she sent at place 1.
  const auto status_of = [&](std::size_t place) {
    return (*daemon->result("brask_worker_list").array()).at(place)["status"];
  };
  while (status_of(0) != "completed") sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(status_of(1), "working");
  // Anna has completed her part, but the mission can still be cancelled because somebody works for
  // it.
  EXPECT_EQ(chief("cancel_mission", {{"missionId", id}})["cancelledMissionIds"], JsonArray{id});
  while (status_of(1) != "stopped") sleep_for(std::chrono::milliseconds(20));
  Json refusal;  // as soon as it's written down that nothing is left
  while (refusal.is_null()) {
    // Uses daemon->call because an error is what is wanted here, and chief() would count it as a
    // failure.
    refusal = daemon->answer(
        daemon->call("brask_super_agent_cancel_mission", {{"missionId", id}}))["error"];
  }
  EXPECT_THAT(write_json(refusal), HasSubstr("is already completed"));
}

TEST_F(ChiefTest, StopsWhatTheRunOfADeletedScheduleHasBegun) {
  const std::string root = project.path();
  const auto use = [](const char* name, const Json& arguments) {
    return Json{{"name", name}, {"arguments", arguments}};
  };
  // Both helpers are started in one reply, so a single further request by the scheduled run
  // follows.
  model.reply(tool_calls({{"1", "CallDeferredTool",
                           use("worker_start", {{"prompt", "Paint it"}, {"workspaceRoot", root}})},
                          {"2", "CallDeferredTool",
                           use("super_agent_dispatch", {{"callerTier", "assistant"},
                                                        {"leadAssistantId", "Anna"},
                                                        {"title", "Print it"},
                                                        {"workspacePath", root},
                                                        {"templateIds", JsonArray{"coder"}}})}}),
              "Run the shop");
  for (const char* task : {"Run the shop", "Paint it", "Print it"}) model.reply(stall(), task);
  // The first run is due one second from now and the next a day later (86,400,000 ms), so the test
  // sees one run.
  const Json schedule = daemon->result(
      "create_cron_job",
      {{"name", "Shop"},
       {"schedule",
        {{"kind", "every"}, {"everyMs", 86'400'000}, {"anchorMs", unix_milliseconds() + 1000}}},
       {"payload", {{"text", "Run the shop"}}},
       {"target", {{"kind", "workspace"}, {"workspace", {{"workspacePath", root}}}}}});
  // The scheduled run asks twice, before and after its two calls, and the helpers once each: four
  // requests.
  for (int asked = 0; asked < 4; ++asked) model.request();  // all are at work
  daemon->result("delete_cron_job", {{"jobId", schedule["id"]}});
  while (*daemon->result("brask_worker_list", {{"all", false}}).array() != JsonArray()) {
    sleep_for(std::chrono::milliseconds(20));
  }
  EXPECT_EQ(*chief("list_missions").array(), JsonArray());
  while (!is_tidy()) sleep_for(std::chrono::milliseconds(20));
}

// The user sees him at work there.
TEST_F(ChiefTest, StopsWhatAWorkerHasBegunWhoIsStoppedInHisChat) {
  model.reply(tool_call("1", "CallDeferredTool",
                        {{"name", "super_agent_dispatch"},
                         {"arguments",
                          {{"callerTier", "assistant"},
                           {"leadAssistantId", "Anna"},
                           {"title", "Paint it"},
                           {"workspacePath", project.path().string()},
                           {"templateIds", JsonArray{"coder"}}}}}),
              "Run the shop");
  for (const char* task : {"Run the shop", "Paint it"}) model.reply(stall(), task);
  const Json worker = daemon->result(
      "brask_worker_start",
      {{"prompt", "Run the shop"}, {"workspaceRoot", project.path().string()}, {"isolate", true}});
  // Two requests by the worker, before and after the dispatch, and one by the worker he sent.
  for (int asked = 0; asked < 3; ++asked) model.request();  // both are at work
  // The stop comes through the session of the chat and not through brask_worker_stop, and still
  // has to reach the mission he gave.
  daemon->result("cancel_session",
                 {{"sessionId", "brask-bg-worker-" + std::string(*worker["id"].text())}});
  while (*chief("list_missions").array() != JsonArray()) sleep_for(std::chrono::milliseconds(20));
  while (!is_tidy()) sleep_for(std::chrono::milliseconds(20));
}

// An approval speaks of work that was finished. If the user talks to the worker again, neither
// decision may take the tree away in the middle of the new turn.
TEST_F(ChiefTest, WaitsForWhatTheUserHasSaidToAWorkerSinceHeHasDelivered) {
  let_worker_write("Change the notes", "notes", "theirs\n");
  // Workers of missions have sessions with this prefix; those started by brask_worker_start have
  // "brask-bg-worker-". The variable hides the fixture's own session.
  const std::string session =
      "brask-worker-" + std::string(*start_worker("Change the notes")["id"].text());
  const JsonArray pending = approvals("merge_worktree", 1);
  const Json place = pending[0]["worktreePath"];
  model.reply(stall(), "And the rest");
  daemon->result("start_dialog_turn",
                 {{"sessionId", session}, {"userInput", "And the rest"}, {"workspacePath", place}});
  for (const char* decision : {"approve", "reject"}) {
    const Json decided = (*resolve(pending, decision)["results"].array()).at(0);
    EXPECT_EQ(decided["status"], "pending") << write_json(decided);
    EXPECT_TRUE(std::filesystem::exists(*place.text()));
  }
  daemon->result("cancel_session", {{"sessionId", session}});
  // The same approval works once the turn is over; it was put off and not lost.
  EXPECT_EQ(resolve(pending, "approve")["approvedCount"], 1);
  EXPECT_EQ(read_file(project / "notes"), "theirs\n");
  expect_tidy();
}

// A forbidden path is not a rule that blocks: the write goes through, and the approval's summary
// tells the user of it first.
TEST_F(ChiefTest, NamesWhatAWorkerWasToLeaveAlone) {
  // The file has to be in the commit from which the worker's tree is made, so that he changes it.
  project.write("db/schema", "one\n");
  project.commit();
  model.reply(tool_calls({{"1", "Write", {{"path", "db/schema"}, {"content", "two\n"}}},
                          {"2", "Write", {{"path", "notes"}, {"content", "theirs\n"}}}}));
  model.reply(text({"The shop is faster."}));
  // "db" stands for what lies below it. Of the two files changed, one is below it, hence "1
  // file(s)".
  chief("dispatch_mission", {{"leadAssistantId", "anna"},
                             {"title", "Make it faster"},
                             {"workspacePath", project.path().string()},
                             {"templateIds", JsonArray{"coder"}},
                             {"forbiddenPaths", JsonArray{"db"}}});
  EXPECT_EQ(approvals("merge_worktree", 1)[0]["summary"],
            "This changes 1 file(s) that the worker was to leave alone: db/schema\n"
            "The shop is faster.");
}

// The user decides by what he is told of a worker.
TEST_F(ChiefTest, NamesWhatCommandsOfOthersHaveDoneToAWorker) {
  const std::string root = project.path().string();
  // The commands run in a session with a name of its own, since the summary has to say by that
  // name who interfered.
  session = daemon
                ->result("create_session",
                         {{"workspacePath", root}, {"sessionName", "Format"}})["sessionId"]
                .text()
                .value();
  // Runs a command as another session would: the line is both what the user says and the key for
  // the replies. It returns after the turn has ended, so the effects on the files are there.
  const auto run = [&](const std::string& line) {
    const std::string turn = "turn-" + std::to_string(++turns);
    model.reply(tool_call(turn, "ExecCommand", {{"command", line}, {"description", "Do"}}), line);
    model.reply(text({"Done"}), line);
    daemon->result(
        "start_dialog_turn",
        {{"sessionId", session}, {"turnId", turn}, {"userInput", line}, {"workspacePath", root}});
    daemon->event("agentic://tool-confirmation-required");
    allow(turn);
    final_text();
  };
  const auto summary = [&] {
    return std::string(*approvals("merge_worktree", 1)[0]["summary"].text());
  };

  // While he is at work.
  model.reply(tool_calls({{"1", "Write", {{"path", "his"}, {"content", "his\n"}}}}), "Add");
  // The worker's closing reply is held back until go_on, so the command below runs while he is
  // still at work.
  model.reply(event_stream().wait().delta({{"content", "Done"}}).finish("stop").end(), "Add");
  start_worker("Add");
  while (model.requests() < 2) sleep_for(std::chrono::milliseconds(20));
  // Started at the project's root, find also descends into the worker's tree below it and changes
  // both copies of "notes".
  run("find . -name notes -type f | xargs sed -i s/mine/ours/");
  model.go_on();
  EXPECT_THAT(summary(), AllOf(HasSubstr("\"Format\""), HasSubstr("notes]")));

  // When he has ended: what is meant for his tree is shown before it is merged.
  run("cd .brask-worktrees/* && echo more > more");
  // The tree has changed since the approval was made, so nothing is merged and the user gets a new
  // summary that names the file.
  EXPECT_EQ(resolve(approvals("merge_worktree", 1), "approve")["approvedCount"], 0);
  EXPECT_THAT(summary(), AllOf(HasSubstr("\"Format\""), HasSubstr("more]")));
  // On a busy machine nobody may be able to tell whose the text of "notes" is in the worker's tree.
  project.commit();
  const Json done = resolve(approvals("merge_worktree", 1), "approve");
  EXPECT_EQ(done["approvedCount"], 1) << write_json(done);
  EXPECT_EQ(read_file(project / "more"), "more\n");
}

// A worker tries to report for another and to add one to the other's mission. Both must be
// refused, and his own work must come through unharmed.
TEST_F(ChiefTest, LetsNoWorkerSpeakForAnother) {
  model.reply(stall(), "Work on");
  const Json other = start_worker("Work on", {"other"});
  model.request();  // it is at work
  const auto call = [](const char* id, const char* name, const Json& arguments) {
    return tool_call(id, "CallDeferredTool", {{"name", name}, {"arguments", arguments}});
  };
  const char* const task = "Meddle";
  model.reply(tool_calls({{"1", "Write", {{"path", "notes"}, {"content", "theirs\n"}}}}), task);
  model.reply(
      call("2", "super_agent_handoff", {{"workerId", other["id"]}, {"summary", "All is well"}}),
      task);
  model.reply(call("3", "super_agent_reinforce",
                   {{"missionId", other["missionId"]}, {"templateId", "coder"}}),
              task);
  model.reply(text({"Done"}), task);
  const Json own = start_worker(task, {"notes"});
  const Json waiting = approvals("merge_worktree", 1)[0];
  // The approval is for his own run. Had the handoff for the other one counted, that run could be
  // waiting here.
  EXPECT_EQ(waiting["workerId"], own["id"]);
  EXPECT_THAT(waiting["diffStats"].text().value_or(""), HasSubstr("notes"));
  // Still two, so the attempt to reinforce has started nobody.
  EXPECT_EQ(chief("list_workers").array()->size(), 2u);

  project.write("notes", "mine\n");
  const Json told =
      chief("record_handoff",
            {{"workerId", other["id"]}, {"summary", "Done"}, {"diffStats", "1000 lines of tests"}});
  // The figures about a change aren't taken from whoever reports it, not even from the Chief.
  EXPECT_NE(told["diffStats"], "1000 lines of tests");
  std::string said;
  // The refusals come back as results of the tool calls and so are seen in the following requests.
  // They may be in different ones, so the text is collected.
  while (said.find("own run only") == said.npos || said.find("leaf executors") == said.npos) {
    said += model.request().bytes;
  }
}

// Whatever the moment, nothing is merged twice or without the user, and nothing is lost or left
// over.
TEST_F(ChiefTest, SurvivesEveryDeath) {
  constexpr int kTasks = 12;
  // The variable allows longer runs. A text that is no number gives 0, and then only the part
  // without deaths is run.
  const char* const wanted = std::getenv("CHIEF_DEATHS");
  const int deaths = wanted ? std::atoi(wanted) : 8;
  // Seeded differently in each run, so the deaths fall on other moments.
  std::mt19937 random(std::random_device{}());
  const auto name_of = [](int task) { return std::string("part-") + char('a' + task); };
  // Decides by the code of the last letter: 'd' is 100, 'h' 104 and 'l' 108, so three of the
  // twelve parts are refused. It gives the same answer for "part-d" and "Do part-d", as both end
  // alike.
  const auto is_refused = [](std::string_view title) { return title.back() % 4 == 0; };
  for (int task = 0; task < kTasks; ++task) {
    const std::string name = name_of(task);
    // A death can use up a reply without effect, so there is one for each death and two to spare.
    // These come before those for "Do", because a worker's second request contains both texts and
    // must get "Done".
    for (int attempt = 0; attempt < deaths + 2; ++attempt) {
      model.reply(text({"Done"}), "written " + name);
    }
    for (int attempt = 0; attempt < deaths + 2; ++attempt) {
      model.reply(
          tool_calls(
              {{"1", "Write", {{"path", name + "/file"}, {"content", "written " + name + "\n"}}}}),
          "Do " + name);
    }
  }
  // Raised to the number of tasks, so that many are at work when the daemon dies.
  chief("update_chief_config", {{"maxConcurrentWriteWorkers", kTasks}});
  for (int task = 0; task < kTasks; ++task) {
    dispatch("Do " + name_of(task), {name_of(task)});
  }

  // What a user does who wants to be done. Gives what is still open.
  const auto call = [&](const std::string& command, const Json& params) {
    // Unlike chief(), this doesn't add a failure for an error in the answer, which is to be
    // expected around a death.
    return daemon->result("brask_super_agent_" + command, params);
  };
  const auto decide = [&] {
    const Json workers = call("list_workers", {});
    // A missing list counts as empty. The conditional makes a copy, which lives as long as the
    // loop.
    for (const Json& run : workers.array() ? *workers.array() : JsonArray()) {
      if (run["status"] == "interrupted") {
        call("resume_worker", {{"workerId", run["id"]}, {"overrideEngine", "Standard"}});
      }
    }
    const Json approvals = call("list_approvals", {});
    for (const Json& it : approvals.array() ? *approvals.array() : JsonArray()) {
      if (it["status"] != "pending" && it["status"] != "needs_review") continue;
      // An escalation is answered by letting the worker try again, as a rejection would lose a
      // part that is wanted.
      if (it["kind"] == "escalation" && it["status"] == "pending") {
        call("resume_worker", {{"workerId", it["workerId"]}, {"overrideEngine", "Standard"}});
        continue;
      }
      const std::string title(it["title"].text().value_or(""));
      // The decision follows from the title alone, so it is the same in each round and after each
      // restart.
      call("resolve_approvals", {{"approvalIds", JsonArray{it["id"]}},
                                 {"decision", is_refused(title) ? "reject" : "approve"}});
    }
    const Json missions = call("list_missions", {{"includeTerminal", false}});
    // Without an answer 1 is given, so that a silent daemon isn't mistaken for finished work.
    return missions.array() ? missions.array()->size() : 1;
  };
  bool done = false;
  for (int death = 0; death < deaths && !done; ++death) {
    // Strikes between 300 and 1499 ms from now. The process id is copied, as the daemon object is
    // replaced later.
    std::thread killer([pid = daemon->id(), after = 300 + random() % 1200] {
      std::this_thread::sleep_for(std::chrono::milliseconds(after));
      // SIGKILL can't be caught, so the daemon has no chance to write down or clean up anything.
      kill(pid, SIGKILL);
    });
    try {
      while (!done && !daemon->answer(daemon->call("ping")).is_null()) done = decide() == 0;
    } catch (const std::exception&) {
      // It was dead before it could hear us.
    }
    // Joined before the next daemon starts, so the kill is over by then. This is also needed when
    // the work was done before the kill.
    killer.join();
    start();
  }
  const Deadline end = after(std::chrono::minutes(5));
  // From here on nobody is killed, so the missions have to come to an end within the deadline.
  while (decide() > 0) {
    ASSERT_LT(Clock::now(), end) << write_json_pretty(chief("overview"));
    sleep_for(std::chrono::milliseconds(100));
  }
  for (int task = 0; task < kTasks; ++task) {
    const std::string name = name_of(task);
    const bool refused = is_refused(name);
    // A refused part must not exist at all; the others must have their full text.
    EXPECT_EQ(read_file(project / name / "file"),
              refused ? std::nullopt : std::optional("written " + name + "\n"));
    // Leaving out merge commits, an approved part must have one commit. A part merged twice under
    // two commits would show two lines, a lost one none.
    EXPECT_EQ(project.git({"log", "--no-merges", "--format=%s", "--", name}),
              refused ? "" : "brask(worker): Do " + name)
        << project.git({"log", "--no-merges", "-p", "--format=fuller", "--", name});
  }
  // Whoever starts next tidies up behind those that died while they made or removed a tree.
  start();
  const Deadline late = after(std::chrono::minutes(1));
  while (!is_tidy() && Clock::now() < late) sleep_for(std::chrono::milliseconds(100));
  expect_tidy();
}

}  // namespace
}  // namespace brask
