/*
 * Runs the scheduler over real stores in a temporary directory, with conversations faked by
 * Agents, which count turns and finish them at once. A Process is one full set of stores and a
 * scheduler over the same files, so that two of them in a test act as two processes. Tests create
 * jobs, write due times straight into the JSON files, start the scheduler and then wait for its
 * events or look at the stores until they show the result. These waits have no time limit of their
 * own, so what fails to happen hangs the test.
 */
#include "work/schedules/scheduler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "base/files/temporary_directory.h"
#include "base/time/wall_clock.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::Each;
using testing::Pair;
using testing::UnorderedElementsAre;

// What several processes know of sessions. Every turn does at once what it's asked to.
struct Agents {
  // By turn id. A count above 1 means that a run was repeated. It's guarded because turns start in
  // the scheduler's tasks while the test reads it.
  Guarded<std::map<std::string, int>> turns;  // and how often each has begun
  std::string left;                           // was accepted, by a process that is gone
  // While set, any conversation asked says that it's busy with this turn.
  std::optional<std::string> active;

  // Holds no state but the reference, so find() can make a new one for each call and they still
  // agree on what has begun.
  struct Agent : Conversation {
    Agents& all;
    explicit Agent(Agents& all) : all(all) {}

    // Counts before it tells the end, so that a test which has heard of the end finds the turn in
    // the map.
    void start(ConversationPrompt prompt) override {
      ++(*all.turns.lock())[prompt.turn_id];
      TurnReport(prompt.result).tell({TurnResult::End::completed, "Done"});
    }
    // True for a turn that was merely accepted too. Whether that one can still be run is for
    // take_back() to tell.
    bool has_taken(const std::string& turn) override {
      return turn == all.left || all.turns.lock()->contains(turn);
    }
    // Gives back only the turn in `left`, and only if `keep` agrees to its input. For a turn that
    // has begun it returns false, which is how the scheduler can tell the two apart.
    bool take_back(const std::string& turn, const std::function<bool(UserInput)>& keep) override {
      return turn == all.left && keep({"Look around"});
    }
    std::optional<std::string> steer(UserInput, const SessionScope&) override { return {}; }
    DialogCancelStatus cancel(const std::string&) override { return {}; }
    std::optional<std::string> cancel_all() override { return {}; }
    std::optional<std::string> active_turn() const override { return all.active; }
    std::shared_ptr<void> hold() override { return nullptr; }
  };
  // Takes no notice of which conversation is wanted. The result points to this Agents, which has
  // to outlive it.
  FindConversation find() {
    return FindConversation(
        [this](const std::string&, const std::string&) { return std::make_shared<Agent>(*this); });
  }
};

// `files` comes first as the other paths are made from it, and so it also goes last.
struct SchedulerTest : testing::Test {
  const TemporaryDirectory files;
  const WorkspaceStore workspaces{StorageRoots::from_user_root(files / "user")};
  Agents agents;

  // The order of members matters: later ones hold references to earlier ones. `heard` subscribes
  // before there is a store that could emit, and the scheduler goes first, before what it uses.
  struct Process {
    EventBus events{4096};
    EventBus::Receiver heard = events.subscribe();
    SessionStore sessions;
    ItemLedger items;
    CronJobs jobs;
    Automations automations;
    TurnQueue queue;
    Errands errands;
    Scheduler scheduler;

    // Paths depend on the test alone, not on the process. A second Process therefore shares jobs,
    // automations and queue with the first and contends for the same lock.
    explicit Process(SchedulerTest& test)
        : sessions(test.workspaces),
          items(test.files / "items.db"),
          jobs(test.files / "jobs.json", events),
          automations(test.files / "automations.json", items, events),
          queue(test.files / "queue.json", test.agents.find(), events),
          errands(test.agents.find(), queue),
          scheduler(test.files / "lock", jobs, automations, test.agents.find(), errands, sessions,
                    events) {}

    // Drops what comes before the wanted event, so a test has to ask for events in the order in
    // which they are told.
    Json event(std::string_view name) {
      for (;;) {
        const auto received = wait_for(heard);
        const auto* event = std::get_if<0>(&received);
        if (event && (*event)->name == name) return (*event)->payload;
      }
    }
  };

  WorkspaceTarget here() { return {.workspace = {.workspace_path = files.path()}, .launch = {}}; }
  // Returns the job as it was created. A later miss() changes the file, not this copy, so tests
  // use little more of it than the id.
  CronJob job(Process& process, const CronSchedule& schedule) {
    return process.jobs.create(
        {.name = "Look", .schedule = schedule, .payload = {"Look around"}, .target = here()});
  }
  // As if the time of all jobs had come while nobody was there.
  void miss(std::int64_t when) {
    // Goes past CronJobs with a document of its own, as a change by another process would.
    SavedDocument<CronJobsFile>(files / "jobs.json").change([&](CronJobsFile& file) {
      for (CronJob& it : file.jobs) it.state.next_run_at_ms = when;
    });
  }
  // The same for automations that wait.
  void miss_waits() {
    // Sets the trigger's time as well as the next run, so that the two agree. Each automation in
    // the file must have a WaitTrigger, as the result of event() is used unchecked.
    SavedDocument<AutomationsPersistedState>(files / "automations.json").change([](auto& state) {
      for (StoredAutomation& it : state.automations) {
        it.input.trigger.template event<WaitTrigger>()->until = "2000-01-01T00:00:00Z";
        it.next_run_at_ms = 1000;
      }
    });
  }
};

// Both jobs were due at 1000 ms after 1970. The interval of 1000 seconds would have come round a
// great many times since, yet one turn is expected, named by the job's id and the time it was due:
// "brask-cron-<id>-1000".
TEST_F(SchedulerTest, RunsWhatWasMissedOnce) {
  Process process(*this);
  const CronJob once = job(process, OnceSchedule{"2100-01-01T00:00:00Z"});
  const CronJob often = job(process, IntervalSchedule{1'000'000});
  miss(1000);
  process.scheduler.start();
  // One end for each job, in whatever order they come.
  for (int run = 0; run < 2; ++run) EXPECT_EQ(process.event("cron://job-executed")["status"], "ok");
  process.event("cron://job-updated");
  EXPECT_THAT(*agents.turns.lock(),
              UnorderedElementsAre(Pair("brask-cron-" + once.id + "-1000", 1),
                                   Pair("brask-cron-" + often.id + "-1000", 1)));
  process.scheduler.stop();
  // A job that runs once is disabled afterwards and has no next time; the repeated one keeps both.
  for (const CronJob& it : process.jobs.list({})) {
    EXPECT_EQ(it.enabled, it.id == often.id);
    EXPECT_EQ(it.state.next_run_at_ms.has_value(), it.id == often.id);
    EXPECT_EQ(it.state.last_run_status, CronJobRunStatus::ok);
  }
}

// The clock was ahead when this was written, or a newer version has written some of it.
TEST_F(SchedulerTest, GetsOverAWrongClockAndUnknownKinds) {
  Process process(*this);
  const CronJob often = job(process, IntervalSchedule{1'000'000});
  job(process, OnceSchedule{"2100-01-01T00:00:00Z"});
  // In the year 2096: far beyond one interval from now, yet before the time in 2100 of the job
  // that runs once.
  const std::int64_t far = 4'000'000'000'000;
  miss(far);
  // Plain Json, as the typed list leaves such an entry out and couldn't add it.
  SavedDocument<Json> raw(files / "jobs.json");
  const Json weekly = {{"id", "odd"}, {"schedule", {{"kind", "weekly"}}}};
  raw.change([&](Json& file) { file.member("jobs").array()->push_back(weekly); });
  process.jobs.complete();
  const auto jobs = process.jobs.list({});
  ASSERT_EQ(jobs.size(), 2U);
  // The interval allows no time later than now plus 1'000'000 ms, so complete() has to bring this
  // one back. A single time may be that far away, and stays.
  EXPECT_LE(jobs[0].state.next_run_at_ms, unix_milliseconds() + 1'000'000);
  EXPECT_EQ(jobs[1].state.next_run_at_ms, far);
  // What isn't understood isn't listed, but has to survive when the file is written again.
  EXPECT_EQ((*raw.get())["jobs"].array()->back(), weekly);
  EXPECT_ANY_THROW(job(process, OnceSchedule{"2020-01-01T00:00:00Z"}));
}

// A busy chat would have a heap of prompts before it in the morning, and the user one of questions.
TEST_F(SchedulerTest, BeginsNothingBehindARunThatWaits) {
  Process process(*this);
  // Its runs go to an existing chat, which `active` below makes busy. The other job gets a session
  // for each run, and there a question is open. So the two wait for different reasons.
  const CronJob in_chat = process.jobs.create({.name = "Look",
                                               .schedule = IntervalSchedule{1'000'000},
                                               .payload = {"Look around"},
                                               .target = SessionTarget{"chat", here().workspace}});
  const CronJob asks = job(process, IntervalSchedule{1'000'000});
  agents.active = "another turn";
  // The session of a run in a workspace has the same name as the run, hence the id with the due
  // time.
  process.errands.connect_questions([&](const std::string& session) {
    return session == "brask-cron-" + asks.id + "-1000" ? std::optional("Red or blue?")
                                                        : std::nullopt;
  });
  miss(1000);
  // Notes the runs due at 1000 as begun, without a turn for them.
  process.jobs.note_begin(process.jobs.due(2000), 2000);
  std::filesystem::create_directories(files / "lock.runs");
  // As long as the test holds these locks, named by run id, the runs count as alive in another
  // process and aren't taken over.
  std::vector<FileLock> still_wait;
  for (const CronJob& it : {in_chat, asks}) {
    still_wait.push_back(
        *FileLock::try_acquire(files / "lock.runs" / ("brask-cron-" + it.id + "-1000")));
  }
  // Now the jobs are due again, behind runs that still wait.
  miss(3000);
  process.scheduler.start();
  // Both new times have to be counted as coalesced and the next one has to lie ahead. Only then
  // does it mean something that no turn has begun.
  const auto all_wait = [&] {
    return std::ranges::all_of(process.jobs.list({}), [](const CronJob& it) {
      return it.state.coalesced_run_count > 0 && it.state.next_run_at_ms > unix_milliseconds();
    });
  };
  while (!all_wait()) sleep_for(std::chrono::milliseconds(10));
  EXPECT_TRUE(agents.turns.lock()->empty());
}

TEST_F(SchedulerTest, TheListTellsOfTheLatestRun) {
  Process process(*this);
  const CronJob often = job(process, IntervalSchedule{1'000'000});
  // Leaves two runs of one job open, due at 1000 and at 3000.
  for (const std::int64_t time : {1000, 3000}) {
    miss(time);
    process.jobs.note_begin(process.jobs.due(time), time);
  }
  // The later run ends first. When the earlier one ends after it, its "ok" mustn't cover up the
  // newer error.
  process.jobs.finish(often, "late", 3000, CronJobRunStatus::error, "No network");
  process.jobs.finish(often, "early", 1000, CronJobRunStatus::ok, std::nullopt);
  const CronJobState state = process.jobs.list({})[0].state;
  EXPECT_EQ(state.last_run_status, CronJobRunStatus::error);
  EXPECT_EQ(state.last_error, "No network");
}

// One that was killed after a turn had begun, and before it could say so.
TEST_F(SchedulerTest, DoesntRepeatWhatADeadProcessHasBegun) {
  Process process(*this);
  const CronJob begun = job(process, IntervalSchedule{1'000'000});
  const CronJob accepted = job(process, IntervalSchedule{1'000'000});
  miss(1000);
  // This turn is known to have begun but can't be taken back, so nobody can tell how it ended:
  // "cancelled". The accepted one can be taken back and is run, which gives "ok". There is no
  // note_begin() here, so the jobs file still shows both as due.
  agents.turns.lock()->emplace("brask-cron-" + begun.id + "-1000", 1);
  agents.left = "brask-cron-" + accepted.id + "-1000";
  process.scheduler.start();
  for (int run = 0; run < 2; ++run) {
    const Json ended = process.event("cron://job-executed");
    EXPECT_EQ(ended["status"], ended["jobId"] == begun.id ? "cancelled" : "ok");
  }
  // The 1 of the begun job is the one put there above; a repeated run would make it 2.
  EXPECT_THAT(*agents.turns.lock(),
              UnorderedElementsAre(Pair(testing::_, 1), Pair(agents.left, 1)));
  // A cancelled run uses up its time too, or it would be due again at once.
  EXPECT_GT(process.jobs.list({})[0].state.next_run_at_ms, unix_milliseconds());
}

// The chat was busy when its time came, and the process died before it had time.
TEST_F(SchedulerTest, GoesOnWithARunThatADeadProcessHadOnlyAccepted) {
  Process process(*this);
  const CronJob once = job(process, OnceSchedule{"2100-01-01T00:00:00Z"});
  miss(1000);
  // Here, unlike in the test before, the file already tells of the run, and nobody holds its lock.
  // So the new process finds it there rather than among the jobs that are due.
  process.jobs.note_begin(process.jobs.due(2000), 2000);
  agents.left = "brask-cron-" + once.id + "-1000";
  process.scheduler.start();
  EXPECT_EQ(process.event("cron://job-executed")["status"], "ok");
  EXPECT_THAT(*agents.turns.lock(), UnorderedElementsAre(Pair(agents.left, 1)));
  // A turn left here would make the job look as if it still ran.
  EXPECT_EQ(process.jobs.list({})[0].state.active_turn_id, std::nullopt);
}

TEST_F(SchedulerTest, SharesTheWorkWithOtherProcesses) {
  Process first(*this), second(*this);
  for (int count = 0; count < 20; ++count) job(first, IntervalSchedule{1'000'000});
  miss(1000);
  first.scheduler.start();
  second.scheduler.start();
  // Asks the second process alone, which has to see the runs of the first as well, whoever has
  // done the work.
  const auto all_ran = [&] {
    const auto jobs = second.jobs.list({});
    return std::ranges::all_of(
        jobs, [](const CronJob& it) { return it.state.last_run_status == CronJobRunStatus::ok; });
  };
  while (!all_ran()) sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(agents.turns.lock()->size(), 20U);
  EXPECT_THAT(*agents.turns.lock(), Each(Pair(testing::_, 1)));
}

TEST_F(SchedulerTest, TellsAnItemOfItsAutomation) {
  Process process(*this);
  const std::string item = process.items.create({.title = "Paint"}, "owner").item.id;
  // The blanks around "paint" are meant to be gone in the text below.
  AutomationInput input{
      .name = "Dry",
      .prompt = "Is it dry?",
      .target = here(),
      .trigger = EventAutomationTrigger{WaitTrigger{"2100-01-01T00:00:00Z", " paint "}},
      .item_id = item};
  const std::string id = process.automations.create(input).id;
  // The second automation names an item that doesn't exist.
  input.item_id = "gone";
  const std::string homeless = process.automations.create(input).id;
  miss_waits();
  process.scheduler.start();
  // Passes over changes for other reasons, such as the creation, and returns how many runs one
  // event tells of.
  const auto next_runs = [&] {
    for (;;) {
      const Json changed = process.event("brask://automations-changed");
      if (changed["reason"] == "runRecorded") return changed["count"];
    }
  };
  for (int run = 0; run < 2; ++run) EXPECT_EQ(next_runs(), 1);

  EXPECT_EQ(process.items.get(ItemKey(item)).events.back().body,
            "[Automation " + id + "] Wait timer elapsed (paint)\n\nIs it dry?");
  // The missing item doesn't keep the turn from running. It's only noted in the detail of that
  // run.
  EXPECT_EQ(agents.turns.lock()->size(), 2U);
  // A wait is over after one run, so the automation has switched itself off.
  EXPECT_FALSE(process.automations.get(id).input.enabled);
  const auto runs = process.automations.runs(homeless, 9);
  ASSERT_EQ(runs.size(), 1U);
  EXPECT_EQ(runs[0].detail, "wake failed: Item not found: Id(\"gone\")");

  // Its time is over, but the user wants it once more.
  process.automations.set_enabled(id, true);
  EXPECT_EQ(next_runs(), 1);
  EXPECT_EQ(agents.turns.lock()->size(), 3U);
  EXPECT_EQ(process.items.get(ItemKey(item)).events.size(), 3U);
}

// As when summer time ends for who sets his clock by hand.
TEST_F(SchedulerTest, RunsAnAutomationOnceThoughItsTimeComesAgain) {
  Process process(*this);
  process.automations.create({.name = "Dry",
                              .prompt = "Is it dry?",
                              .target = here(),
                              .trigger = ClockAutomationTrigger{IntervalSchedule{1'000'000}}});
  // Sets the same due time of 1000 twice. The first time it also dates the last change to 500,
  // before the time that's due.
  const auto is_nine_o_clock = [&](bool is_first) {
    SavedDocument<AutomationsPersistedState>(files / "automations.json").change([&](auto& state) {
      state.automations[0].next_run_at_ms = 1000;
      if (is_first) state.automations[0].updated_at_ms = 500;
    });
  };
  is_nine_o_clock(true);
  process.scheduler.start();
  // The second round is recorded as well, so the test can wait for it, but it must not begin a
  // second turn.
  for (const bool is_first : {true, false}) {
    while (process.event("brask://automations-changed")["reason"] != "runRecorded") {
    }
    if (is_first) is_nine_o_clock(false);
  }
  EXPECT_THAT(*agents.turns.lock(), UnorderedElementsAre(Pair(testing::_, 1)));
}

}  // namespace
}  // namespace brask
