/*
 * Runs real shell commands through BackgroundJobs and checks how their end is recorded, told to
 * the session and shown to agents and the application. In the fixture the first turn of a scripted
 * conversation keeps running, so messages stay in the queue, where notes() reads them. Jobs run in
 * tasks of their own: a test waits with comes_true() or end_of() before it looks, and holds a
 * command back with a file named `go` while something else has to happen. What other processes
 * have left is written straight into a JobStore on the same directory.
 */
#include "work/jobs/background_jobs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/wait.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/process_group.h"
#include "base/rpc/answer_of.h"
#include "base/rpc/json_rpc.h"
#include "chat/queues/scripted_conversation.h"
#include "chat/queues/stepped_conversation.h"
#include "models/engine_settings.h"
#include "work/commands.h"
#include "work/jobs/job_calls.h"
#include "work/jobs/job_tools.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Status = BackgroundJobStatus;

// Members use those declared before them, so their order counts. The jobs go before the errands,
// the queue and the directory, and their destructor stops what a test has left running, such as
// `sleep 1000`.
struct BackgroundJobsTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{1024};
  const WorkspaceStore workspaces{StorageRoots::from_user_root(files / "user")};
  SessionStore sessions{workspaces};
  const std::shared_ptr<ScriptedConversation> chat = std::make_shared<ScriptedConversation>();
  const FindConversation find{[this](auto&, auto&) { return chat; }};
  TurnQueue queue{files / "queue.json", find, events};
  Errands errands{find, queue};
  BackgroundJobs jobs{files / "jobs", sessions, errands, events};
  const std::string session =
      sessions.create_session({.workspace_path = files.path()}, {}, events).session_id;

  // Leaves `caller` empty, so the job belongs to no turn and no errand unless a test sets it, and
  // keeps the default of waking the session.
  NewJob job(const std::string& command) {
    return {.session_id = session,
            .workspace_path = files.path(),
            .title = "Build",
            .command = command,
            .prepared = {command, own_environment()},
            .directory = files.path()};
  }
  // Looks again and again, since a job that is over says so before its session knows.
  template <class Look>
  bool comes_true(Look look) {
    for (const Deadline enough = after(std::chrono::minutes(5)); Clock::now() < enough;) {
      if (look()) return true;
      sleep_for(std::chrono::milliseconds(5));
    }
    return false;
  }
  DaemonBackgroundJobView end_of(const std::string& id) {
    EXPECT_TRUE(comes_true([&] { return !jobs.read(id, 1)->view.is_running(); }));
    return jobs.read(id, 1)->view;
  }
  // What the session is told. The first turn of the conversation still runs.
  std::vector<std::string> notes() {
    std::vector<std::string> all;
    for (const auto& prompt : queue.list(session)) {
      if (prompt.is_active()) all.push_back(prompt.content);
    }
    return all;
  }
};

TEST_F(BackgroundJobsTest, RunsACommandAndWakesItsSessionOnce) {
  // Lines of both streams count, which makes three. They come through two pipes, so their order
  // isn't certain. As the command fails, the instruction is only quoted as what was planned for a
  // success, without the spaces around it.
  NewJob wanted = job("echo one; echo two >&2; echo three; exit 3");
  wanted.on_complete_prompt = " Look at it ";
  const auto begun = jobs.start(wanted);
  const auto ended = end_of(begun.id);
  EXPECT_EQ(ended.status, Status::failed);
  EXPECT_EQ(ended.exit_code, 3);
  EXPECT_EQ(ended.line_count, 3U);
  EXPECT_THAT(jobs.read(begun.id, 9)->tail_lines,
              testing::UnorderedElementsAre("one", "two", "three"));
  ASSERT_TRUE(comes_true([&] { return !notes().empty(); }));
  EXPECT_THAT(notes(), ElementsAre(testing::AllOf(
                           HasSubstr("[Brask Background Job Failed]\n"),
                           HasSubstr("(exit code: 3, duration: "), HasSubstr("\nthree\n"),
                           HasSubstr("For its success this was planned"),
                           HasSubstr("\n> Look at it\n"), Not(HasSubstr("carry out")))));
  // The message still waits behind the running turn, and until the session has heard it the job
  // counts as one it waits for.
  EXPECT_THAT(jobs.active_wake_jobs(session), ElementsAre(begun.id));

  // The session has looked by itself.
  jobs.has_read(ended);
  EXPECT_THAT(notes(), IsEmpty());
  EXPECT_THAT(jobs.active_wake_jobs(session), IsEmpty());
}

TEST_F(BackgroundJobsTest, KeepsTheBeginningAndTheEndOfALongLog) {
  // With 70,000,000 bytes between two short lines the log isn't kept whole. What is dropped has to
  // come from the middle, so that both ends survive.
  const auto ended = end_of(jobs.start(job("echo first; yes | head -c 70000000; echo last")).id);
  EXPECT_TRUE(ended.log_truncated);
  const std::string log = read_file(ended.log_path).value_or("");
  EXPECT_LT(log.size(), 68U << 20);
  EXPECT_TRUE(log.starts_with("first\n"));
  EXPECT_TRUE(log.ends_with("last\n")) << log.substr(log.size() - 100);
}

TEST_F(BackgroundJobsTest, WakesASessionForTheLatestOfEqualJobs) {
  // All three wait for `go`, so the first still runs when the second starts with the same command
  // and takes its place.
  const auto first = jobs.start(job("while [ ! -e go ]; do sleep 0.01; done; echo $$ > last"));
  const auto second = jobs.start(job(first.command));
  NewJob silent = job(first.command);
  silent.wake_on_complete = false;  // takes nobody's place
  jobs.start(silent);
  EXPECT_THAT(jobs.active_wake_jobs(session), ElementsAre(second.id));
  replace_file(files / "go", "");
  // Waits for running() to be 0 as well. run() tells before it takes a job out of live_, so a
  // message from one of the other two would be there by then.
  ASSERT_TRUE(comes_true([&] { return !notes().empty() && jobs.running() == 0; }));
  EXPECT_THAT(notes(), ElementsAre(HasSubstr(second.id)));
}

TEST_F(BackgroundJobsTest, GoesAlongWithARenamedProject) {
  const auto begun = jobs.start(job("while [ ! -e go ]; do sleep 0.01; done"));
  // Only the recorded paths change, so /new needn't exist. The command keeps its working directory
  // and finds `go` in the old place.
  jobs.follow({files.path(), "/new"});
  EXPECT_EQ(jobs.read(begun.id, 1)->view.workspace_path, "/new");
  replace_file(files / "go", "");
  ASSERT_TRUE(comes_true([&] { return jobs.running() == 0; }));
  EXPECT_EQ(end_of(begun.id).cwd, "/new");
  EXPECT_TRUE(comes_true([&] { return !notes().empty(); }));
}

// One that has closed its eyes to all signals, and one that has left the session of the command.
TEST_F(BackgroundJobsTest, EndsWithAllThatItHasStarted) {
  // An ignored signal stays ignored through exec, so SIGTERM doesn't end the first sleep. setsid
  // gives the other a session of its own; the command waits for its pid in `away`, so it can't end
  // too early. Both still hold the output pipe, through which follow() can reach them.
  const auto begun =
      jobs.start(job("(trap '' TERM; echo $BASHPID; exec sleep 1000) & setsid sh -c 'echo $$ > "
                     "away; sleep 1000' & "
                     "while [ ! -s away ]; do sleep 0.01; done; echo done"));
  EXPECT_EQ(end_of(begun.id).status, Status::completed);
  const pid_t away = std::stoi(read_file(files / "away").value());
  EXPECT_TRUE(comes_true([&] { return !is_alive(away); }));
}

TEST_F(BackgroundJobsTest, GoesWithItsTurnAndItsSession) {
  // This is the turn that the errands report as active. Only the first job names the session as
  // its caller and so gets the turn; the other keeps an empty one, and end_turns() passes it by.
  chat->active = "turn";
  NewJob of_turn = job("sleep 1000");
  of_turn.caller = session;
  const std::string gone = jobs.start(of_turn).id, other = jobs.start(job("sleep 1000")).id;
  jobs.end_turns(session, {"turn"});
  EXPECT_EQ(jobs.read(gone, 1)->view.status, Status::cancelled);
  EXPECT_THAT(queue.list(session), IsEmpty());
  EXPECT_TRUE(jobs.runs(other));
  // The other job still runs here. It has to be ended before its files are removed, or its record
  // would come back.
  jobs.forget(session);
  EXPECT_THAT(jobs.all(), IsEmpty());
  EXPECT_TRUE(std::filesystem::is_empty(files / "jobs"));
}

TEST_F(BackgroundJobsTest, TellsASessionWhoseJobSomebodyHasStopped) {
  const auto begun = jobs.start(job("sleep 1000"));
  EXPECT_EQ(jobs.cancel(begun.id)->status, Status::cancelled);
  ASSERT_TRUE(comes_true([&] { return !notes().empty(); }));
  EXPECT_THAT(notes(), ElementsAre(HasSubstr("The job was cancelled before it finished")));
  jobs.has_read(begun);

  // But not when its own agent has done so, or the user has put the job away.
  const auto other = jobs.start(job("sleep 2000"));
  EXPECT_EQ(jobs.cancel(other.id, session)->status, Status::cancelled);
  const auto dismissed = jobs.start(job("sleep 3000"));
  EXPECT_TRUE(jobs.dismiss(dismissed.id)->dismissed);
  EXPECT_EQ(jobs.cancel(dismissed.id)->status, Status::cancelled);
  EXPECT_TRUE(jobs.read(dismissed.id, 1)->view.dismissed);
  // Needs no waiting: cancel() returns after run() has told whom it had to, so a message would
  // already be in the queue.
  EXPECT_THAT(notes(), IsEmpty());
}

// Its errand waits for the job that it has begun itself, and takes only that one with it.
TEST_F(BackgroundJobsTest, BelongToTheErrandThatHasBegunThem) {
  // The turns of this conversation are ended by hand, which lets the test start a job within a
  // certain turn.
  const auto agent = std::make_shared<SteppedConversation>();
  const FindConversation find_agent([&](auto&, auto&) { return agent; });
  TurnQueue its_queue(files / "its_queue.json", find_agent, events);
  Errands its_errands(find_agent, its_queue);
  BackgroundJobs its_jobs(files / "its_jobs", sessions, its_errands, events);
  const auto begin = [&](const std::string& turn) {
    return spawn(
        [&, turn] { return its_errands.run(session, {.turn_id = turn, .input = {turn}}); });
  };
  const auto start = [&](const std::string& command) {
    NewJob wanted = job(command);
    wanted.caller = session;
    return its_jobs.start(wanted).id;
  };
  // Begun before any errand runs, so it belongs to none although the session is its caller.
  const std::string users = start("sleep 1000");
  auto built = begin("build");
  agent->turn(1);
  start("while [ ! -e go ]; do sleep 0.01; done; echo built");
  // The turn ends while its job still runs, and the errand mustn't return yet. The end of the job
  // comes as turn 2, and the answer to that one is the result of the errand.
  agent->end(1, {TurnResult::End::completed, "Started."});
  replace_file(files / "go", "");
  EXPECT_THAT(agent->turn(2).input.text, HasSubstr("\nbuilt\n"));
  agent->end(2, {TurnResult::End::completed, "It's built."});
  EXPECT_EQ(built.join().text, "It's built.");

  auto stopped = begin("test");
  agent->turn(3);
  const std::string its_own = start("sleep 2000");
  agent->end(3, {TurnResult::End::completed, "Started."});
  // Dropping the task cancels the errand, which has its jobs stopped. That includes waiting for
  // their end, so the state can be read at once.
  stopped = {};
  EXPECT_EQ(its_jobs.read(its_own, 1)->view.status, Status::cancelled);
  EXPECT_EQ(its_jobs.read(users, 1)->view.status, Status::running);
}

TEST_F(BackgroundJobsTest, WakesOneWhoseSessionNobodyHasRecorded) {
  const JobCaller caller{files.path(), Hearers::as_chosen(), "bare"};
  const EngineSession engine = sessions.engine_sessions().of("bare");
  std::filesystem::create_directories(engine.directory());
  // An empty history in the engine's directory is all that there is of this session; it was never
  // created in the store.
  replace_file(engine.history(), "");
  // No session has that id, so the agent means his own.
  const Json arguments = {
      {"sessionId", "current"}, {"title", "Build"}, {"command", "[[ a == a ]] && echo built"}};
  EXPECT_EQ(start_job(jobs, caller, arguments)["sessionId"], "bare");
  EXPECT_TRUE(comes_true([&] { return !queue.list("bare").empty(); }));
  // The output also shows that the command ran in a shell that knows `[[`, which a plain POSIX sh
  // needn't.
  EXPECT_THAT(queue.list("bare").at(0).content, HasSubstr("\nbuilt\n"));
  EXPECT_EQ(failure_of([&] {
              start_job(jobs, {files.path(), Hearers::as_chosen()}, arguments);
            }),
            "Session not found: current (pass the active Brask sessionId)");
}

TEST_F(BackgroundJobsTest, LeavesASessionAloneThatTheUserHasStopped) {
  NewJob wanted = job("while [ ! -e go ]; do sleep 0.01; done");
  wanted.on_complete_prompt = "Remove the old files";
  const auto begun = jobs.start(wanted);
  // Reaches let_go() through the functions that the constructor gave to the errands. The job runs
  // on but wakes nobody; tell_news() says once that it still runs, and its end makes it untold
  // again.
  errands.leave_to_user(session);
  EXPECT_THAT(jobs.active_wake_jobs(session), IsEmpty());
  EXPECT_THAT(jobs.tell_news(session), HasSubstr("still runs"));
  EXPECT_EQ(jobs.tell_news(session), "");
  replace_file(files / "go", "");
  ASSERT_TRUE(comes_true([&] { return jobs.running() == 0; }));
  // One whose end was about to be told.
  end_of(jobs.start(job("true")).id);
  ASSERT_TRUE(comes_true([&] { return !notes().empty() && jobs.running() == 0; }));
  // The second job is already over, so the mark goes into its stored record and its message leaves
  // the queue. catch_up() mustn't wake the session for either job, since both now wait for the
  // user.
  errands.leave_to_user(session);
  jobs.catch_up();
  EXPECT_THAT(notes(), IsEmpty());
  const std::string told = jobs.tell_news(session);
  EXPECT_THAT(told, HasSubstr(begun.id + "): completed (exit code: 0)"));
  EXPECT_THAT(told, Not(HasSubstr("Remove the old files")));
  // One line of introduction and one for each of the two jobs.
  EXPECT_EQ(std::ranges::count(told, '\n'), 3);
  EXPECT_EQ(jobs.tell_news(session), "");
}

TEST_F(BackgroundJobsTest, LeavesNoInstructionOutWhenTwoShareATurn) {
  for (const char* then : {"Deploy it", "Write the notes"}) {
    NewJob wanted = job("echo much output");
    wanted.title = wanted.on_complete_prompt.emplace(then);
    end_of(jobs.start(wanted).id);
    ASSERT_TRUE(comes_true([&] { return jobs.running() == 0; }));
  }
  // Both ends go into one message while the first turn runs. The second instruction is waited for,
  // and the first must still be there beside it.
  ASSERT_TRUE(comes_true([&] {
    const auto all = notes();
    return all.size() == 1 &&
           all[0].find("Follow-up instruction:\nWrite the notes\n") != std::string::npos;
  }));
  EXPECT_THAT(notes(), ElementsAre(HasSubstr("Follow-up instruction:\nDeploy it\n")));
}

TEST_F(BackgroundJobsTest, TellsASessionWhoeverElseHasRead) {
  const auto ended = end_of(jobs.start(job("true")).id);
  ASSERT_TRUE(comes_true([&] { return !notes().empty(); }));
  // The argument names the job's session both times; only the reader given to complete() differs.
  // A read by another session leaves the message in the queue, one by the session itself takes it
  // out.
  const auto read_as = [&](const std::string& reader) {
    Json arguments{{"jobId", ended.id}, {"sessionId", session}};
    const JobToolEntry& tool = job_tool_entries()[1];
    tool.complete(arguments, reader);
    EXPECT_EQ(tool.run(jobs, {files.path(), Hearers::as_chosen()}, arguments)["status"],
              "completed");
  };
  read_as("another");
  EXPECT_THAT(notes(), testing::SizeIs(1));
  read_as(session);
  EXPECT_THAT(notes(), IsEmpty());
}

// Nobody waits any more for what an earlier version has left, maybe years ago.
TEST_F(BackgroundJobsTest, WakesNoSessionForWhatAnEarlierVersionHasLeft) {
  // Writes to the directory that `jobs` uses, as an earlier process would have done. The two
  // records differ only in their names and in wakes_late. The one without it brings no message,
  // yet tell_news() reports it at the end.
  const JobStore store(files / "jobs");
  const auto leave = [&](const char* id, bool wakes_late) {
    store.save({.id = id,
                .session_id = session,
                .title = id,
                .started_at = "2025-06-01T08:00:00+00:00",
                .updated_at = "2025-06-01T08:00:00+00:00",
                .log_path = store.log_of(id),
                .on_complete_prompt = "Deploy it",
                .wakes_late = wakes_late});
    jobs.catch_up();
  };
  leave("job_old", false);
  EXPECT_THAT(notes(), IsEmpty());
  leave("job_ours", true);
  EXPECT_THAT(notes(), ElementsAre(HasSubstr("job_ours")));
  EXPECT_THAT(jobs.tell_news(session), HasSubstr("(job_old): Brask has ended while it ran"));
}

TEST_F(BackgroundJobsTest, KnowsTheJobsOfOtherProcesses) {
  const JobStore store(files / "jobs");
  DaemonBackgroundJobView left{.id = "job_left", .status = Status::running};
  left.log_path = store.log_of(left.id);
  store.save(left);
  {
    // The held lock stands for another process that runs the job. Once it is released, the same
    // record reads as failed and has a time for its end.
    const auto alive = store.try_lock(left.id);
    EXPECT_EQ(jobs.all().at(0)->status, Status::running);
    EXPECT_EQ(failure_of([&] { jobs.cancel(left.id); }),
              "Another window of Brask runs the job: job_left");
  }
  EXPECT_EQ(jobs.all().at(0)->status, Status::failed);
  EXPECT_TRUE(jobs.read(left.id, 1)->view.finished_at);
  EXPECT_TRUE(jobs.dismiss(left.id)->dismissed);
  EXPECT_FALSE(jobs.dismiss("job_none"));
  EXPECT_FALSE(std::filesystem::exists(store.log_of("job_none")));

  const auto ours = jobs.start(job("sleep 1000"));
  std::filesystem::remove(files / "jobs" / (ours.id + ".json"));  // as if the disk were full
  // The job that was left, and ours, which has no record now and is known from live_ alone.
  EXPECT_EQ(jobs.all().size(), 2U);
  jobs.cancel(ours.id);
}

// Such commands run without asking.
TEST_F(BackgroundJobsTest, RunsNoForeignProgramWithCommandsThatOnlyRead) {
  const TestRepository project;
  project.write("a.txt", "1\n");
  project.write(".gitattributes", "*.txt diff=mine\n");
  project.commit();
  project.write("a.txt", "2\n");
  // The attribute above has git use the driver `mine` for *.txt. Either of its two settings would
  // run a command from the project's configuration and make the file `pwned`.
  project.git({"config", "diff.mine.command", "touch pwned; true"});
  project.git({"config", "diff.mine.textconv", "touch pwned; cat"});
  const Json begun = start_job(
      jobs, {.workspace = project.path(), .hearers = Hearers::as_chosen(), .unasked = true},
      {{"sessionId", session}, {"title", "Look"}, {"command", "git diff"}});
  const std::string id(*begun["id"].text());
  // The last line of git's own diff from 1 to 2, so the command did run, only without the driver.
  EXPECT_EQ(end_of(id).last_output_line, "+2");
  EXPECT_FALSE(std::filesystem::exists(project / "pwned"));
}

// A directory may be called "docs", and another one " docs".
TEST_F(BackgroundJobsTest, RunsWhereItWasJudged) {
  const TemporaryDirectory project;
  for (const char* name : {"docs", "notes", " notes"}) {
    std::filesystem::create_directory(project / name);
  }
  // There is no " docs", so docs is meant. " notes" does exist and is taken as written, although
  // notes exists too. The directory that was judged and the one that pwd prints have to be the
  // same.
  for (const auto& [written, meant] :
       {std::pair(" docs", "docs"), {" notes", " notes"}, {"notes", "notes"}}) {
    const Json arguments = {
        {"sessionId", session}, {"title", "Look"}, {"command", "pwd"}, {"cwd", written}};
    const auto intents = job_intents(jobs, session, arguments, project.path(), false);
    EXPECT_EQ(intents[0].as<ExecShellIntent>()->workdir, (project / meant).native());
    const Json begun = start_job(jobs, {project.path(), Hearers::as_chosen()}, arguments);
    EXPECT_EQ(end_of(std::string(*begun["id"].text())).last_output_line,
              (project / meant).native());
  }
}

// That an agent may do everything in its own project says nothing of the others.
TEST_F(BackgroundJobsTest, LeaveWhatBelongsToOthersToTheUser) {
  const std::string other =
      sessions.create_session({.workspace_path = files.path()}, {}, events).session_id;
  NewJob foreign = job("sleep 60");
  foreign.session_id = other;
  const std::string running = jobs.start(foreign).id;
  // A caller made here may stop and prompt only in its own session, so whatever touches the other
  // one has to go to the user.
  const auto tools = job_tools(jobs, [&](const auto& workspace, const std::string& own) {
    return JobCaller{.workspace = workspace,
                     .hearers = Hearers::as_chosen(),
                     .session = own,
                     .may_stop = [=](const auto& it) { return it.session_id == own; },
                     .may_prompt = [=](const std::string& it) { return it == own; }};
  });
  EngineSettings config;
  config.workdir = files.path().string();
  const KernelPorts ports;
  ExtensionMountCtx mounted{session, files.path(), config, ports};
  tools->on_mount(mounted);
  const auto needs_user = [&](const char* tool, const Json& arguments) {
    return tools->before_tool_call(tool, "c", arguments).needs_user;
  };
  EXPECT_TRUE(needs_user("job_cancel", {{"jobId", running}}));
  EXPECT_TRUE(needs_user("job_cancel", {{"job_id", running}}));  // which names it as well
  EXPECT_FALSE(needs_user("job_cancel", {{"jobId", jobs.start(job("true")).id}}));
  EXPECT_TRUE(needs_user("job_start", {{"sessionId", other}, {"command", "ls"}}));
  EXPECT_FALSE(needs_user("job_start", {{"sessionId", session}, {"command", "ls"}}));
  EXPECT_FALSE(needs_user("job_start", {{"command", "ls"}}));
}

TEST_F(BackgroundJobsTest, AnswersAgentsAndTheApplication) {
  const JobCaller caller{files.path(), Hearers::as_chosen()};
  // Each row has to fail with exactly this code and text. No session is called "s", yet the faults
  // in title, shell and cwd are the ones reported, so they are found first.
  const struct {
    Json (*run)(BackgroundJobs&, const JobCaller&, const Json&);
    Json arguments;
    int code;
    const char* text;
  } faults[] = {{start_job,
                 {{"session_id", "s"}},
                 -32602,
                 "missing field `sessionId` (pass the active Brask sessionId)"},
                {start_job,
                 {{"sessionId", "s"}, {"title", " "}, {"command", "ls"}},
                 -32602,
                 "title must not be empty"},
                {start_job,
                 {{"sessionId", "s"}, {"title", "t"}, {"command", "ls"}, {"shell", " ZSH "}},
                 -32602,
                 R"(shell must be one of "auto", "powershell", or "bash" (got "zsh"))"},
                {start_job,
                 {{"sessionId", "s"}, {"title", "t"}, {"command", "ls"}, {"cwd", "/none"}},
                 -32602,
                 "cwd does not exist or is not a directory: /none"},
                {job_status, {{"jobId", " x "}}, -32001, "Background job not found: x"}};
  for (const auto& it : faults) {
    try {
      it.run(jobs, caller, it.arguments);
      ADD_FAILURE() << it.text;
    } catch (const JsonRpcError& error) {
      EXPECT_EQ(error.code, it.code);
      EXPECT_STREQ(error.what(), it.text);
    }
  }

  const Json begun = start_job(
      jobs, caller,
      {{"sessionId", session}, {"title", " List "}, {"command", "pwd"}, {"shell", "bash"}});
  EXPECT_EQ(begun["title"], "List");
  EXPECT_EQ(begun["shell"], "bash");
  const std::string id(*begun["id"].text());
  end_of(id);
  ASSERT_TRUE(comes_true([&] { return !notes().empty(); }));
  // Takes job_id and session_id, while job_start above insists on sessionId. The session reads the
  // end of its own job, which removes the message from the queue.
  const Json read = job_status(jobs, caller, {{"job_id", id}, {"session_id", session}});
  EXPECT_EQ(read["tailLines"], JsonArray{files.path().string()});
  EXPECT_THAT(notes(), IsEmpty());

  Router router;
  add_job_commands(router, jobs);
  const auto ask = [&](const std::string& command, const std::string& params) {
    return answer_of(router, "brask_bg_job_" + command, params, events);
  };
  EXPECT_THAT(ask("list", R"({"workspacePath":")" + files.path().string() + R"("})"),
              HasSubstr(id));
  EXPECT_EQ(ask("list", R"({"session_id":"other"})"), "[]");
  EXPECT_EQ(ask("read", "{}"), "Missing 'jobId' parameter");
  EXPECT_EQ(ask("cancel", R"({"jobId":"x"})"), "null");
  // A record that can't be read isn't dismissed, but reading it says what is wrong. The lists
  // below leave it out, so only one job is counted at the end.
  replace_file(files / "jobs" / "broken.json", "{}");
  EXPECT_EQ(ask("dismiss", R"({"jobId":"broken"})"), "null");
  EXPECT_THAT(ask("read", R"({"jobId":"broken"})"), HasSubstr("Invalid job JSON for 'broken': "));
  EXPECT_THAT(ask("dismiss", R"({"jobId":")" + id + R"("})"), HasSubstr(R"("dismissed":true)"));
  EXPECT_EQ(ask("list", "{}"), "[]");
  EXPECT_THAT(list_jobs(jobs, caller, {{"includeDismissed", true}}).array()->size(), 1);
}

TEST_F(BackgroundJobsTest, OfAModelOnThisMachineAreReadByNoOther) {
  const JobCaller here{files.path(), Hearers::here_only(), session};
  const Json begun =
      start_job(jobs, here, {{"sessionId", session}, {"title", "Pay"}, {"command", "true"}});
  const Json which = {{"jobId", begun["id"]}};
  // The list and job_status() have to agree: reading succeeds exactly when the job is listed.
  const auto sees = [&](const JobCaller& caller) {
    const bool is_listed = !list_jobs(jobs, caller, JsonObject()).array()->empty();
    EXPECT_EQ(failure_of([&] { job_status(jobs, caller, which); }).empty(), is_listed);
    return is_listed;
  };
  EXPECT_TRUE(sees(here));
  // Another session sees the job as long as its hearers are here only. With hearers as chosen it
  // doesn't, nor does a caller without a session.
  EXPECT_TRUE(sees({files.path(), Hearers::here_only(), "other"}));
  EXPECT_FALSE(sees({files.path(), Hearers::as_chosen(), "other"}));
  EXPECT_FALSE(sees({files.path(), Hearers::as_chosen()}));
  // The user has given that chat another model.
  EXPECT_TRUE(sees({files.path(), Hearers::as_chosen(), session}));
}

}  // namespace
}  // namespace brask
