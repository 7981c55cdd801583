// Jobs that the user sends somewhere.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/test_file.h"
#include "base/text/lines.h"
#include "chat_fixture.h"
#include "connect.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

// Gives the empty string when the command succeeds, so a comparison with "" checks for success.
std::string error_of(RunningDaemon& daemon, const std::string& method, const Json& params) {
  const Json answer = daemon.answer(daemon.call(method, params));
  return std::string(answer["error"]["message"].text().value_or(""));
}

// A machine with the program that runs jobs.
struct DispatchTest : testing::Test {
  TestMachine machine;
  const fs::path there = machine.files / "jobs";
  const TemporaryDirectory files;
  // Optional, so that `start` can put a new daemon in the place of one that was killed.
  std::optional<RunningDaemon> daemon;

  DispatchTest() {
    fs::create_directories(there);
    fs::create_directories(machine.files / ".local/bin");
    fs::copy_file(test_file("stand_ins/dispatch_client/client.py"),
                  machine.files / ".local/bin/brask");
    // Bash reads this file for commands over ssh too, so the greeting comes out ahead of the
    // client's answer and the daemon has to cope with it.
    std::ofstream(machine.files / ".bashrc") << "echo 'Welcome back!'\n";
    start();
    connect(*daemon, machine, "Big");
  }

  // Both folders stay the same from one start to the next, so a new daemon finds what the last one
  // stored.
  void start() {
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"},
                                                      {"BRASK_HOME_DIR", files / "home"}});
  }

  const Json target{{"kind", "ssh"}, {"connectionId", "c1"}, {"workspacePath", ""}};
  // The job id is fixed: submitting this twice is a repetition of one job, not a second job. Tests
  // change single fields to make it differ.
  Json job_about(const TestRepository& project) const {
    return {{"target", target},
            {"jobId", "job-1"},
            {"sessionId", "s1"},
            {"agentType", "Standard"},
            {"prompt", "Finish it"},
            {"approvalPolicy", "auto"},
            {"sourceWorkspacePath", project.path().string()},
            {"includeUncommitted", true}};
  }

  // What the machine was asked since the last time.
  std::vector<std::string> calls() const {
    // The record is deleted once read, so each list starts where the last one ended. No file means
    // no calls.
    const std::string text = read_file(there / "calls").value_or("");
    fs::remove(there / "calls");
    const auto lines = split_lines(text);
    return {lines.begin(), lines.end()};
  }
};

// Submits one job three times: the upload is refused midway, then the daemon is killed during the
// submission, and the third attempt gets through. The lists of calls show how much of the work is
// taken up again rather than repeated.
TEST_F(DispatchTest, AJobBeginsWithWhatTheUserHasAtWork) {
  const TestRepository project;
  project.write("notes", "one\n");
  std::string noise;
  // The unsigned number wraps at 32 bits and its top byte is used, which gives the same noise in
  // each run. It hardly compresses, so the bundle stays near 200,000 bytes and needs three pieces,
  // at 0, 98304 and 196608.
  for (std::uint32_t at = 0, number = 1; at < 200'000; ++at) {
    noise += static_cast<char>((number = number * 1664525 + 1013904223) >> 24);
  }
  project.write("noise", noise);  // so that it takes several pieces
  project.commit();
  project.write("notes", "two\n");
  project.write("new/idea", "!\n");
  // Holds a changed and an untracked file. The same text at the end shows that the job has left
  // the user's tree and index alone.
  const std::string before = project.git({"status", "--porcelain"});

  Json probe = daemon->result("dispatch_probe_target", {{"target", target}});
  EXPECT_EQ(probe["cliPath"], (machine.files / ".local/bin/brask").string());
  // `find` tells a field that is there and null from one that is missing, which reading it by name
  // wouldn't.
  EXPECT_TRUE(probe.find("protocolError") && probe["protocolError"].is_null()) << write_json(probe);
  // Throws away what the probe has recorded, so that the next list holds only the submission.
  calls();

  // The link breaks after the first piece.
  const Json job = job_about(project);
  // The 1 is how many pieces get through first: the one at 0 is taken and the one at 98304 is
  // refused.
  std::ofstream(there / "refuse-__workspace_bundle_chunk") << 1;
  EXPECT_EQ(error_of(*daemon, "dispatch_submit", job),
            "SSH target 'c1' rejected dispatch __workspace_bundle_chunk (exit 3): not now");
  EXPECT_THAT(calls(), ElementsAre("probe", "workspace_provision", "workspace_bundle_begin",
                                   "workspace_bundle_chunk0", "workspace_bundle_chunk98304"));

  // It goes on there. Then the daemon dies, and nobody knows whether the machine has the job.
  std::ofstream(there / "hold-submit") << "";
  // Not `result`, since no answer will come: the daemon is killed while the machine holds the
  // submission back.
  daemon->call("dispatch_submit", job);
  while (!fs::exists(there / "holding")) sleep_for(std::chrono::milliseconds(20));
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  // The piece at 0 isn't sent again. The upload goes on at 98304, the offset that was refused.
  EXPECT_THAT(calls(), ElementsAre("probe", "workspace_provision", "workspace_bundle_begin",
                                   "workspace_bundle_chunk98304", "workspace_bundle_chunk196608",
                                   "workspace_bundle_commit", "workspace_provision", "submit"));
  fs::remove(there / "hold-submit");
  start();
  EXPECT_EQ(daemon->result("dispatch_submit", job)["state"], "running");
  // The workspace is already there, so neither it nor the bundle is sent again; only the
  // submission is repeated, under the same job id.
  EXPECT_THAT(calls(), ElementsAre("probe", "submit"));

  const Json submitted = *read_json_file(there / "submitted");
  EXPECT_EQ(submitted["agentType"], "agentic");  // as it is called there
  EXPECT_EQ(submitted["prompt"], "Finish it");
  const std::string work(*submitted["workspacePath"].text());
  EXPECT_EQ(read_file(work + "/notes"), "two\n");
  EXPECT_EQ(read_file(work + "/new/idea"), "!\n");
  // With -C git works in the job's tree instead of the project's. The uncommitted changes have
  // become a commit of their own there, on top of the user's.
  EXPECT_EQ(project.git({"-C", work, "log", "-1", "--format=%s by %an"}),
            "Dispatch baseline by Brask Dispatch");
  EXPECT_EQ(project.git({"status", "--porcelain"}), before);

  // What becomes of it.
  EXPECT_EQ(daemon->result("dispatch_status", {{"jobId", "job-1"}})["state"], "succeeded");
  const Json known = daemon->result("dispatch_list_jobs").array()->at(0);
  EXPECT_EQ(known["lastState"], "succeeded");
  EXPECT_EQ(known["target"]["displayName"], "Big");
  EXPECT_EQ(known["workspacePath"], work);
  // A known job id is bound to what was first submitted with it, so the same id with another
  // prompt is an error rather than a new job.
  Json other = job;
  other.set("prompt", "Something else");
  EXPECT_EQ(error_of(*daemon, "dispatch_submit", other),
            "Dispatch jobId conflicts with the original submission");
  // Now prompt and target both differ, and the message about the target is the one that comes.
  other.set("target", {{"kind", "local"}});
  EXPECT_EQ(error_of(*daemon, "dispatch_submit", other),
            "Dispatch jobId already belongs to another session or target; use a new jobId");
}

TEST_F(DispatchTest, ADaemonThatDiesMeanwhileLeavesNoWorkingTree) {
  const TestRepository project;
  project.write("a", "1");
  project.commit();
  const fs::path hook = project / ".git/hooks/post-checkout", held = files / "held";
  // Git runs this hook when it has checked out a new working tree. The file says that the tree
  // exists, and the two seconds leave time to kill the daemon before it gets any further.
  std::ofstream(hook) << "#!/bin/sh\ntouch '" << held.string() << "'\nsleep 2\n";
  fs::permissions(hook, fs::perms::owner_all);
  daemon->result("git_trust_repository", {{"repositoryPath", project.path().native()}});
  daemon->call("dispatch_submit", job_about(project));
  while (!fs::exists(held)) sleep_for(std::chrono::milliseconds(20));
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  // The second attempt makes a working tree too and shouldn't be held up by the hook.
  fs::remove(hook);
  start();
  EXPECT_EQ(daemon->result("dispatch_submit", job_about(project))["state"], "running");
  // One line for the project itself and one for the job that succeeded. A third, here or among the
  // branches, would be left over from the daemon that died.
  EXPECT_EQ(split_lines(project.git({"worktree", "list"})).size(), 2u);
  EXPECT_EQ(split_lines(project.git({"branch"})).size(), 2u);
}

TEST_F(DispatchTest, ARefusalSaysWhatHelps) {
  const TestRepository project;
  Json job = job_about(project);
  // Holds the job by reference, so each call submits it with the changes made up to then.
  const auto refusal = [&] { return error_of(*daemon, "dispatch_submit", job); };
  EXPECT_THAT(refusal(), HasSubstr("The repository has no initial commit"));
  project.write("a", "1\n");
  project.commit();
  job.set("baseRef", "nowhere");
  EXPECT_THAT(refusal(), HasSubstr("Failed to resolve base ref 'nowhere'"));
  // Taken back, or the unknown ref could hide the refusal that is wanted next.
  job.object()->erase("baseRef");

  // Both branches change the one line of `a`, to 2 here and to 3 on main, so the merge below has
  // to stop with a conflict.
  project.git({"switch", "-q", "-c", "other"});
  project.write("a", "2\n");
  project.commit();
  project.git({"switch", "-q", "main"});
  project.write("a", "3\n");
  project.commit();
  project.write("b", "");
  // Git ends with an error on a conflict, hence the exception. The unmerged file it leaves behind
  // is what the next refusal is about.
  EXPECT_THROW(project.git({"merge", "other"}), std::exception);
  EXPECT_THAT(refusal(), HasSubstr("merge conflicts; resolve them first"));

  const std::string clone = files / "clone";
  project.git({"clone", "-q", "--depth=1", "file://" + project.path().string(), clone});
  job.set("sourceWorkspacePath", clone);
  EXPECT_THAT(refusal(), HasSubstr("`git fetch --unshallow`"));
}

// Anybody may have written a repository that was unpacked there.
TEST_F(DispatchTest, AWorkspaceIsLookedAtWithoutItsPrograms) {
  const TestRepository project;
  const fs::path ran = machine.files / "ran";
  // Leaves the file `ran` as a trace and passes its input on. As a filter it would change nothing,
  // so only the trace can give it away.
  project.write("program", "#!/bin/sh\ntouch '" + ran.string() + "'\ncat\n");
  fs::permissions(project / "program", fs::perms::owner_all);
  project.write("file", "a\n");
  project.write(".gitattributes", "file filter=x");
  project.commit();
  // Set after the commit, because the commit would run the programs itself and leave the trace too
  // early.
  for (const char* setting : {"core.fsmonitor", "filter.x.clean"}) {
    project.git({"config", setting, project / "program"});
  }
  // Git now takes a filter that can't run for an error instead of using the content as it is, so
  // the look can't succeed by just letting the filter fail.
  project.git({"config", "filter.x.required", "true"});
  fs::last_write_time(project / "file", fs::file_time_type());  // git has to look into it
  const auto look = [&] {
    const std::string path = project.path();
    const Json place{{"kind", "ssh"}, {"connectionId", "c1"}, {"workspacePath", path}};
    const Json probe = daemon->result("dispatch_probe_target", {{"target", place}});
    return probe["protocol"]["workspace"];
  };
  // Only the time of the file has changed, not its content, so the tree counts as clean.
  const Json clean = look();
  EXPECT_EQ(clean["isGitRepository"], true);
  EXPECT_EQ(clean["dirty"], false);
  project.write("file", "b\n");
  EXPECT_EQ(look()["dirty"], true);

  // What a partial clone lacks would be fetched.
  for (const auto& [setting, value] :
       {std::pair<std::string, std::string>("core.repositoryFormatVersion", "1"),
        {"extensions.partialClone", "origin"},
        {"remote.origin.url", "ssh://nowhere/x"},
        {"remote.origin.promisor", "true"},
        {"core.sshCommand", project / "program"}}) {
    // The remote's ssh command is the same program, so an attempt to fetch a missing object would
    // leave the trace as well.
    project.git({"config", setting, value});
  }
  const std::string tree = project.git({"rev-parse", "HEAD^{tree}"});
  // A loose object lies in a folder named by the first two digits of its hash, under the remaining
  // digits. That the removal succeeds proves that the tree really is missing now.
  ASSERT_TRUE(fs::remove(project / ".git/objects" / tree.substr(0, 2) / tree.substr(2)));
  EXPECT_EQ(look()["isGitRepository"], true);
  // Covers all three looks, since nothing has removed the trace in between.
  EXPECT_FALSE(fs::exists(ran));
}

TEST_F(DispatchTest, AJobThatNobodyHasConfirmedCanBeGivenUp) {
  const TestRepository project;
  project.write("a", "1");
  project.commit();
  Json job = job_about(project);
  // With 0 the very first submission is refused.
  std::ofstream(there / "refuse-submit") << 0;
  EXPECT_THAT(error_of(*daemon, "dispatch_submit", job), HasSubstr("retry with the same jobId"));
  // While the machine may still have the job, its id can't be used for a local one; otherwise the
  // work could be done twice.
  job.set("target", {{"kind", "local"}});
  EXPECT_THAT(error_of(*daemon, "dispatch_submit", job), HasSubstr("reserved for a remote"));
  calls();
  const Json id{{"jobId", "job-1"}};
  EXPECT_EQ(daemon->result("dispatch_cancel", id), (Json{{"cancelled", false}}));
  // The first cancellation asks the machine. The second one no longer does, as the job has been
  // given up by then.
  EXPECT_THAT(calls(), ElementsAre("cancel"));
  EXPECT_EQ(daemon->result("dispatch_cancel", id), (Json{{"cancelled", false}}));
  EXPECT_THAT(calls(), ElementsAre());
  job.set("target", target);
  // Another prompt under the same id would be a conflict for a job that is still known. That it
  // runs shows that the id is free again.
  job.set("prompt", "Something else");
  EXPECT_EQ(daemon->result("dispatch_submit", job)["state"], "running");
}

TEST_F(DispatchTest, ModelsAreAllThatChangesInTheSettingsThere) {
  const Json models = JsonArray{{{"id", "m1"}, {"api_key", "secret"}}};
  daemon->result("set_config", {{"path", "ai.models"}, {"value", models}});
  const fs::path settings = machine.files / ".config/brask/config/app.json";
  const auto sync = [&] {
    return error_of(*daemon, "dispatch_sync_model_config", {{"connectionId", "c1"}});
  };
  EXPECT_EQ(sync(), "");
  // There were no settings on the machine before, so the new file holds the models and nothing
  // else.
  EXPECT_EQ(read_json_file(settings), (Json{{"ai", {{"models", models}}}}));

  // The language and the proxy, which stands right beside the models, have to survive; only the
  // list is replaced.
  write_json_file(settings, Json{{"app", {{"language", "de"}}},
                                 {"ai", {{"proxy", "p"}, {"models", JsonArray()}}}});
  // Readable by everybody at first. The models bring API keys with them, so afterwards only the
  // owner may read the file.
  fs::permissions(settings, fs::perms(0644));
  EXPECT_EQ(sync(), "");
  EXPECT_EQ(read_json_file(settings),
            (Json{{"app", {{"language", "de"}}}, {"ai", {{"proxy", "p"}, {"models", models}}}}));
  EXPECT_EQ(fs::status(settings).permissions(), fs::perms(0600));

  // Not valid JSON, so nothing could be merged into it. The file has to stay as it is, to the last
  // byte.
  std::ofstream(settings) << "{ mine";
  EXPECT_THAT(sync(), HasSubstr("refusing to overwrite it"));
  EXPECT_EQ(read_file(settings), "{ mine");
}

// For this machine, whose own agent does it.
Json local_job(const fs::path& workspace) {
  // With the policy "remote" the job's requests for permission wait in its status until somebody
  // answers them with `dispatch_answer`.
  return {{"target", {{"kind", "local"}}},
          {"jobId", "here"},
          {"sessionId", "job-session"},
          {"agentType", "Standard"},
          {"prompt", "Write it down"},
          {"approvalPolicy", "remote"},
          {"model", "m1"},
          {"title", "Notes"},
          {"sourceWorkspacePath", workspace.string()}};
}

TEST_F(ChatTest, JobsRunHereAsWell) {
  // Skips updates until the wanted state comes, and gives the id of the job it was told for.
  // Skipped updates are gone, so states have to be awaited in the order in which they occur.
  const auto state = [&](const std::string& wanted) {
    for (;;) {
      const Json told = daemon->event("dispatch://job-updated");
      if (told["state"] == wanted) return told["jobId"];
    }
  };
  const Json id{{"jobId", "here"}};
  model.reply(tool_call("call_1", "Write", {{"path", "notes"}, {"content", "done\n"}}));
  model.reply(text({"Written."}));
  EXPECT_EQ(daemon->result("dispatch_submit", local_job(workspace))["state"], "queued");
  Json asked;
  // The job starts after the submission has been answered, so the list may be missing or empty at
  // first and is asked for again until a request is in it.
  while (!asked.array() || asked.array()->empty()) {
    asked = daemon->result("dispatch_status", id)["pendingPermissions"];
  }
  const Json request = asked.array()->front()["requestId"];
  EXPECT_EQ(daemon->result("dispatch_answer",
                           {{"jobId", "here"}, {"requestId", request}, {"reply", "once"}}),
            (Json{{"resolved", true}}));
  EXPECT_EQ(state("succeeded"), "here");
  EXPECT_EQ(
      daemon->result("dispatch_query",
                     {{"jobId", "here"}, {"kind", "readFile"}, {"filePath", "notes"}})["content"],
      "done\n");

  // What goes wrong is told as well, and the user can go on.
  model.reply(status(400, {}, R"({"error":{"message":"No such model"}})"));
  daemon->result("dispatch_continue", {{"jobId", "here"}, {"turnId", "t2"}, {"prompt", "More"}});
  EXPECT_EQ(state("failed"), "here");
  const Json failed = daemon->result("dispatch_status", id);
  EXPECT_THAT(std::string(failed["lastError"].text().value_or("")), HasSubstr("No such model"));
  std::vector<std::string> states;
  // Events without a state are left out. What remains is the whole life of the job: two turns with
  // three states each.
  for (const Json& event : *failed["events"].array()) {
    if (const auto name = event["state"].text()) states.emplace_back(*name);
  }
  EXPECT_THAT(states, ElementsAre("queued", "running", "succeeded", "queued", "running", "failed"));

  // One that is under way when the daemon dies has failed, and isn't begun again behind his back.
  model.reply(tool_call("call_2", "Write", {{"path", "more"}, {"content", "x"}}));
  daemon->result("dispatch_continue", {{"jobId", "here"}, {"turnId", "t3"}, {"prompt", "Again"}});
  // Waits until the turn has begun, so that the kill hits a running job and not a queued one.
  EXPECT_EQ(state("running"), "here");
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  start();
  // The start value makes the loop ask at least once, and it goes on asking while the new daemon
  // still reports the old state.
  Json left = "running";
  while (left == "running") left = daemon->result("dispatch_status", id)["state"];
  EXPECT_EQ(left, "failed");
}

TEST_F(ChatTest, JobsThatAreToAskNobodyWaitForNobody) {
  const auto wait_until = [&](const std::string& state) {
    while (daemon->event("dispatch://job-updated")["state"] != state) continue;
  };
  const fs::path keys = fs::path(std::getenv("HOME")) / ".npmrc";
  for (const std::string policy : {"auto", "reject-and-report"}) {
    // A question, a read and a write in a row. Nobody answers anything in this test, so a call
    // that waited for an answer would keep the job from ever succeeding.
    model.reply(tool_call("call_1", "AskUserQuestion",
                          {{"questions", JsonArray{{{"question", "Shall I?"}}}}}));
    model.reply(tool_call("call_2", "Read", {{"path", keys.string()}}));
    model.reply(tool_call("call_3", "Write", {{"path", "new"}, {"content", "x"}}));
    model.reply(text({"Done."}));
    Json job = local_job(workspace);
    // The blanks have to be trimmed, since the status is asked for below with the bare name.
    job.set("jobId", " " + policy + " ");
    job.set("approvalPolicy", policy);
    daemon->result("dispatch_submit", job);
    wait_until("succeeded");
    // Reads the model's requests until one holds this sentence: the model has to be told that its
    // question can't be put to anybody.
    while (model.request().bytes.find("unavailable in this headless session") == std::string::npos)
      continue;
    // What wasn't done is told all the same.
    const bool is_refused = policy == "reject-and-report";
    EXPECT_EQ(std::filesystem::exists(workspace / "new"), !is_refused);
    // "auto" has written the file. It has to go before the next round, which expects that it isn't
    // there.
    std::filesystem::remove(workspace / "new");
    const Json log = daemon->result("dispatch_status", {{"jobId", policy}})["events"];
    // After a refusal the last event names the tool and its arguments; under "auto" it has no
    // message. The read isn't mentioned in either case.
    EXPECT_EQ(log.array()->back()["message"], is_refused
                                                  ? Json("Refused, since nobody was to be asked:\n"
                                                         R"(Write {"content":"x","path":"new"})")
                                                  : Json());
  }

  // Who hasn't heard that his words have arrived says them again.
  for (const auto& [command, words] :
       {std::pair<const char*, Json>("dispatch_continue",
                                     {{"jobId", "auto"}, {"turnId", "t2"}, {"prompt", "More"}}),
        {"dispatch_append", {{"jobId", "auto"}, {"messageId", "m"}, {"content", "And more"}}}}) {
    // One reply for two identical commands: the second has to be known by its turn or message id
    // and get the first receipt again, without a new turn.
    model.reply(text({"More."}));
    const Json receipt = daemon->result(command, words);
    wait_until("succeeded");
    EXPECT_EQ(daemon->result(command, words), receipt);
    EXPECT_EQ(daemon->result("dispatch_status", {{"jobId", "auto"}})["state"], "succeeded");
  }
}

TEST_F(ChatTest, JobsHearThingsInTheirOrder) {
  // Stops behind "Well" until `go_on`, so the first turn is still under way while the three other
  // messages arrive.
  model.reply(event_stream().delta({{"content", "Well"}}).wait().finish("stop").end());
  for (int turns = 0; turns < 3; ++turns) model.reply(text({"Done."}));
  const auto wait_until = [&](const std::string& state) {
    while (daemon->event("dispatch://job-updated")["state"] != state) continue;
  };
  daemon->result("dispatch_submit", local_job(workspace));
  wait_until("running");
  const auto go_on_with = [&](const std::string& words) {
    // The words serve as turn id too, which makes each id different.
    daemon->result("dispatch_continue", {{"jobId", "here"}, {"turnId", words}, {"prompt", words}});
    wait_until("running");
  };
  go_on_with("first");
  daemon->result("dispatch_append", {{"jobId", "here"}, {"messageId", "m"}, {"content", "second"}});
  go_on_with("third");
  // Only now can the first turn end and the waiting ones begin, in the order in which they were
  // sent and whether they were continued or appended.
  model.go_on();
  std::vector<std::string> said;
  while (said.size() < 3) {
    said.emplace_back(*daemon->event("agentic://dialog-turn-started")["userInput"].text());
  }
  EXPECT_THAT(said, ElementsAre("first", "second", "third"));
}

// The agent takes one turn at a time.
TEST_F(ChatTest, JobsHearOneThingAfterTheOther) {
  const Json agent{
      {"command", "python3"},
      {"args", JsonArray{test_file("stand_ins/agent/agent.py"), "--without", "steering"}}};
  daemon->result("set_config", {{"path", "acp_clients"}, {"value", {{"stub", agent}}}});
  Json job = local_job(workspace);
  job.object()->erase("model");
  // The part behind "acp:" is the key under which the agent was set in `acp_clients`.
  job.set("agentType", "acp:stub");
  // Keeps the agent busy for a second, so that the next four messages have to wait.
  job.set("prompt", "sleep 1");
  daemon->result("dispatch_submit", job);
  const auto heard = [&] { return daemon->event("agentic://dialog-turn-started")["userInput"]; };
  EXPECT_EQ(heard(), "sleep 1");
  const Json id{{"jobId", "here"}};
  // `words` is the name of the field for the text: "content" when appending, "prompt" when
  // continuing. The answer isn't awaited, so all four go out in quick succession.
  const auto say = [&](const char* command, const char* words, const std::string& text) {
    Json said = id;
    said.set(words, text);
    said.set("turnId", text);
    return daemon->call(command, said);
  };
  say("dispatch_append", "content", "say 1");
  say("dispatch_continue", "prompt", "say 2");
  say("dispatch_append", "content", "say 3");
  say("dispatch_continue", "prompt", "say 4");
  // Both commands feed one queue: the order is that of sending, though they take turns.
  for (const char* text : {"say 1", "say 2", "say 3", "say 4"}) EXPECT_EQ(heard(), text);
  while (daemon->result("dispatch_status", id)["state"] != "succeeded") continue;
}

// One window has a job that the user looks after in another.
TEST_F(ChatTest, JobsObeyAnotherWindow) {
  // A second daemon on the same folders. It hasn't started the job and can know of it only through
  // what the two share.
  RunningDaemon other({{"BRASK_DATA_DIR", files / "data"}, {"BRASK_HOME_DIR", files / "home"}});
  const Json id{{"jobId", "here"}};
  // Asks the other daemon again and again until a request is waiting, and gives the id of the
  // first one.
  const auto wait_for_question = [&] {
    for (;;) {
      const Json asked = other.result("dispatch_status", id)["pendingPermissions"];
      if (asked.array() && !asked.array()->empty()) return asked.array()->front()["requestId"];
    }
  };
  model.reply(tool_call("call_1", "Write", {{"path", "one"}, {"content", "x"}}));
  model.reply(tool_call("call_2", "Write", {{"path", "two"}, {"content", "x"}}));
  daemon->result("dispatch_submit", local_job(workspace));
  const Json request = wait_for_question();
  const Json answer{{"jobId", "here"}, {"requestId", request}, {"reply", "once"}};
  EXPECT_EQ(other.result("dispatch_answer", answer), (Json{{"resolved", true}}));
  while (wait_for_question() == request) continue;
  // The second request is there by now, and it comes only after the first write is done.
  EXPECT_TRUE(fs::exists(workspace / "one"));
  EXPECT_EQ(other.result("dispatch_cancel", id), (Json{{"cancelled", true}}));
  // The cancellation was given to one daemon and is heard from the other, which runs the job. The
  // second write was never allowed, so its file must not exist.
  EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["sessionId"], "job-session");
  EXPECT_FALSE(fs::exists(workspace / "two"));
}

}  // namespace
}  // namespace brask
