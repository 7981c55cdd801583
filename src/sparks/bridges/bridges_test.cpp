/*
 * Tests what Sparks can ask of their bus, the schedules that run their jobs, the tools that agents
 * have for them and the requests that go to their pages. Apart from the parsing of schedule
 * requests, the tests share a fixture with stores in a temporary directory: they save Sparks with
 * chosen permissions, act through the bus, the schedules or the surfaces, and check results, files
 * and events. The listener subscribes while the fixture is built, so what a test emits can be read
 * afterwards, in order. Reading an event uses it up, along with those passed over before it.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/saved_document.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"
#include "sparks/bridges/spark_bus.h"
#include "sparks/bridges/spark_tools.h"
#include "sparks/bridges/surface_bridge.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(ScheduleRequests, BecomeJobs) {
  const auto job = [](std::string_view text) {
    return read_schedule_request("a", parse_json(text));
  };
  const auto fault = [&](std::string_view text) { return failure_of([&] { job(text); }); };
  const SparkScheduleJob plain = job(R"({"everySecs":60})");
  // Times are in milliseconds: 60 seconds put the first run 60,000 after the creation.
  EXPECT_EQ(*plain.next_run_at, plain.created_at + 60'000);
  EXPECT_EQ(plain.method, "onSchedule");
  EXPECT_EQ(plain.name, plain.id);
  // A blank "cron" does not count as a trigger, so the interval beside it is taken. The id loses
  // its blanks.
  EXPECT_EQ(job(R"({"cron":" ","every_secs":15,"jobId":" x "})").id, "x");
  // A paused job keeps its trigger but has no next run.
  EXPECT_FALSE(job(R"({"cron":"*/15 * * * *","paused":true})").next_run_at);
  // The first spelling present decides, even with a value that is no number: the usable
  // "intervalSecs" does not step in.
  EXPECT_EQ(fault(R"({"everySecs":"x","intervalSecs":30})"),
            "Missing schedule trigger: provide 'everySecs', 'cron', or 'trigger'");
  EXPECT_EQ(fault(R"({"everySecs":9})"), "Schedule interval must be at least 10 seconds");
  EXPECT_EQ(fault(R"({"cron":"0 9 * * *","timezone":"Mars/One"})"),
            "Invalid IANA timezone 'Mars/One'");
  EXPECT_THAT(fault(R"({"trigger":{"kind":"cron","expr":"never"}})"),
              StartsWith("Invalid cron expression 'never': "));
  EXPECT_THAT(fault(R"({"everySecs":60,"id":"a b"})"), HasSubstr("may only contain"));
  EXPECT_EQ(
      failure_of([] {
        // The 300,000 characters are there to exceed the limit on params; the rest of the request
        // is valid.
        read_schedule_request("a", {{"everySecs", 60}, {"params", std::string(300'000, 'x')}});
      }),
      "Schedule params are too large");
  // 09:30 in New York, on the Monday after a Friday evening.
  const SparkCronTrigger workdays = {"0 30 9 * * MON-FRI", "America/New_York"};
  // The start is 23:00 UTC, which is 18:00 in New York and too late for that Friday's run. The
  // result is 14:30 UTC on Monday, 63.5 hours or 228,600,000 ms later.
  EXPECT_EQ(next_run_of(workdays, 1'735'945'200'000), 1'736'173'800'000);
}

class Bridges : public testing::Test {
 protected:
  // Saves a Spark straight into the store. Called again for the same id, it replaces the record,
  // which is how tests take a permission away while the Spark's other files stay.
  void create(const std::string& id, std::string_view worker, std::string_view permissions) {
    SparkRecord spark = {.id = id, .name = id, .version = 0};
    spark.source.worker_js = worker;
    spark.permissions = parse_json(permissions);
    begin_next_version(spark, nullptr, true);
    spark.compiled_html = "<p>";
    store.save(spark);
  }
  // The first one whose name begins like that.
  HostEvent next_of(std::string_view beginning) {
    // Events that do not match are dropped for good, so expectations have to follow the order in
    // which events are sent. The loop has no time limit of its own: an event that never comes
    // leaves the test waiting.
    for (;;) {
      const auto received = wait_for(listener);
      const auto* event = std::get_if<0>(&received);  // others may have been too many to hear
      if (event && (*event)->name.starts_with(beginning)) return **event;
    }
  }
  Json next_event(std::string_view name) { return next_of(name).payload; }
  // One of those that agents have for Sparks.
  std::shared_ptr<const KernelTool> tool_named(std::string_view name) {
    const std::string id = "x";
    BeforeTurnCtx turn{id, id, id, id};
    spark_tools(store, surfaces, events)->before_turn(turn);
    // The result of the search is dereferenced at once, so the name has to be that of an existing
    // tool.
    return *std::ranges::find(*turn.tools, name, [](const auto& it) { return it->name(); });
  }
  // Makes a job due that was to come later.
  void make_due(const std::string& spark, const std::string& job) {
    // Changes the file behind the back of `schedules`. The job has to exist already; 1 is a
    // millisecond after the epoch and thus long past.
    SavedDocument<SparkScheduleFile> file(store.directory(spark) / "schedules.json");
    file.change([&](SparkScheduleFile& all) {
      std::ranges::find(all.jobs, job, &SparkScheduleJob::id)->next_run_at = 1;
    });
  }

  // Members are built in this order and destroyed in reverse. Each is made from those above it, so
  // none may move above what it uses, and the directory goes last, after the stores in it.
  const TemporaryDirectory directory;
  const StorageRoots roots = {.user_root = directory / "home", .user_data_dir = directory / "data"};
  const SparkStore store{directory / "sparks"};
  const EventBus events{256};
  EventBus::Receiver listener = events.subscribe();
  SparkWorkers workers{store, events};
  SparkSchedules schedules{store, workers, events};
  const ItemLedger items{directory / "items.db"};
  const WorkspaceStore workspaces{roots};
  SparkBus bus{store, schedules, items, workspaces, events};
  SurfaceBridge surfaces{store, events};
};

TEST_F(Bridges, FireWhatIsDue) {
  create("a", "exports.tick = ({params}) => ({island: params.n + 1})", R"({"schedule":true})");
  bus.call("a", "bus.schedule.register",
           {{"id", "j"}, {"everySecs", 3600}, {"method", "tick"}, {"params", {{"n", 1}}}});
  // Otherwise the first run would be an hour away.
  make_due("a", "j");
  schedules.start();
  // The params {"n": 1} reach the worker's method, and the 2 it returns arrives as a projection.
  // That event has to come before the tick, since reading in the other order would drop one of
  // them.
  EXPECT_EQ(next_event("spark://surface-projection")["island"], Json(2));
  EXPECT_EQ(next_event("spark://bus-event:a")["type"], Json("schedule.tick"));
  const SparkScheduleJob job = schedules.list("a")[0];
  EXPECT_EQ(job.run_count, 1);
  // The next run counts from the last actual run, not from the time at which the job was due,
  // which was 1 here.
  EXPECT_EQ(*job.next_run_at, *job.last_run_at + 3'600'000);
}

// As pages do whenever they open.
TEST_F(Bridges, KeepTheNextRunOfAJobThatIsRegisteredAgain) {
  create("a", "", R"({"schedule":true})");
  const auto add = [&](Json request) {
    request.set("id", "j");
    return bus.call("a", "bus.schedule.register", request);
  };
  add({{"everySecs", 3600}});
  make_due("a", "j");
  // The trigger is the same, so the due time of 1 survives, although the name changes.
  EXPECT_EQ(add({{"everySecs", 3600}, {"name", "new"}})["nextRunAt"], Json(1));
  // Another interval makes the old due time meaningless, so it is worked out afresh.
  EXPECT_GT(add({{"everySecs", 60}})["nextRunAt"].integer(), 1);
  bus.call("a", "bus.schedule.pause", {{"id", "j"}});
  // A request that says nothing of "paused" leaves the pause in place. It takes an explicit false,
  // as below, to resume the job.
  EXPECT_EQ(add({{"everySecs", 60}})["status"], Json("paused"));
  EXPECT_EQ(schedules.list("a")[0].next_run_at, std::nullopt);
  EXPECT_EQ(add({{"everySecs", 60}, {"paused", false}})["status"], Json("active"));
  EXPECT_TRUE(schedules.list("a")[0].next_run_at);
}

TEST_F(Bridges, RunWhatOthersHaveWrittenIntoTheSchedules) {
  create("a", "", R"({"schedule":true})");
  const std::filesystem::path file = store.directory("a") / "schedules.json";
  const std::string weekly = R"({"id":"w","sparkId":"a","name":"w","trigger":{"kind":"weekly"}})";
  // The first job has a trigger of a kind that cannot be read here, and the second has no time for
  // its next run yet.
  replace_file(file, R"({"jobs":[)" + weekly + R"(,{"id":"j","sparkId":"a","name":"j",
                     "trigger":{"kind":"interval","everySecs":3600}}]})");
  schedules.start();
  // The job at 0 is "j", as the unreadable one before it in the file is left out of the list. Its
  // next run is filled in some time after start(), hence the polling.
  const auto next_run = [&] { return schedules.list("a").at(0).next_run_at; };
  while (!next_run()) sleep_for(std::chrono::milliseconds(5));
  const auto first = next_run();
  // Registering another job rewrites the file. Neither the due time of "j" nor the job that could
  // not be read may get lost in that.
  bus.call("a", "bus.schedule.register", {{"id", "k"}, {"everySecs", 60}});
  EXPECT_EQ(next_run(), first);
  EXPECT_THAT(*read_file(file), HasSubstr("weekly")) << "a newer version needs it";
  // With only the unreadable job left, list() throws instead of passing the schedules off as
  // empty. The job can still be removed by its id.
  replace_file(file, R"({"jobs":[)" + weekly + "]}");
  EXPECT_THAT(failure_of([&] { schedules.list("a"); }),
              StartsWith("Failed to read schedules for spark 'a': "));
  EXPECT_TRUE(schedules.remove("a", "w"));

  const std::string cut = R"({"jobs":[{"id":"j","sparkId")";
  // JSON that breaks off in the middle. Registering has to fail and leave the file byte for byte
  // as it was.
  replace_file(file, cut);
  EXPECT_THAT(failure_of([&] {
                bus.call("a", "bus.schedule.register", {{"id", "k"}, {"everySecs", 60}});
              }),
              StartsWith("Failed to read schedules for spark 'a': "));
  EXPECT_EQ(read_file(file), cut) << "its other jobs are in there";
  // Who wants all of them gone loses none.
  EXPECT_EQ(bus.call("a", "bus.schedule.cancel", {{"all", true}}), Json({{"cancelled", 0}}));
  // Cancelling everything is what makes the broken file usable again: it reports 0 jobs, and the
  // list then reads as empty instead of throwing.
  EXPECT_THAT(schedules.list("a"), testing::IsEmpty());
}

TEST_F(Bridges, RunJobsThatFailNoOftenerThanAsked) {
  create("a", "exports.onSchedule = () => { throw new Error('no') }", R"({"schedule":true})");
  bus.call("a", "bus.schedule.register", {{"id", "j"}, {"everySecs", 3600}});
  // A run asked for by hand passes the worker's error on to the caller, and the job records it as
  // well.
  EXPECT_EQ(failure_of([&] { bus.call("a", "bus.schedule.trigger", {{"jobId", "j"}}); }), "no");
  const SparkScheduleJob job = schedules.list("a")[0];
  EXPECT_EQ(job.last_error, "no");
  EXPECT_EQ(job.consecutive_failures, 1);
  bus.call("a", "bus.schedule.pause", {{"id", "j"}});
  EXPECT_FALSE(schedules.list("a")[0].next_run_at);
  // A paused job is still a job, so it counts among those cancelled.
  EXPECT_EQ(bus.call("a", "bus.schedule.cancel", {{"all", true}}), Json({{"cancelled", 1}}));
  // The right to it may be gone by the time.
  bus.call("a", "bus.schedule.register", {{"id", "j"}, {"everySecs", 3600}});
  // The job outlives this change of permissions, so the right to run it has to be checked at the
  // time of the run.
  create("a", "exports.onSchedule = () => 1", "{}");
  EXPECT_THAT(failure_of([&] { schedules.run("a", "j"); }), StartsWith("Schedule run denied"));
  // Marks the end of what is to be read. Without it, showing that no further event came would mean
  // waiting forever.
  events.emit("spark://bus-event:end", {});
  // This comes from the earlier run that threw. The next event with the prefix is the marker, so
  // the denied run sent none.
  EXPECT_EQ(next_event("spark://bus-event:a")["error"], Json("no"));
  EXPECT_EQ(next_of("spark://bus-event:").name, "spark://bus-event:end") << "not for its page";
}

TEST_F(Bridges, LetASparkSpeakForItselfOnly) {
  create("a", "", R"({"brask.items":true})");
  // The method's name and the title both arrive with blanks around them, and "madeBy" claims
  // another author. The blanks go, and the claim gives way to the calling Spark.
  const Json made =
      bus.call("a", " bus.items.create ", {{"title", " Fix it "}, {"madeBy", "owner"}});
  EXPECT_EQ(made["title"], Json("Fix it"));
  EXPECT_EQ(made["madeBy"]["sparkId"], Json("a"));
  const Json comment =
      bus.call("a", "bus.items.comment", {{"number", made["number"]}, {"body", "hi"}});
  EXPECT_EQ(comment["author"], Json("spark:a"));
  bus.call("a", "bus.items.close", {{"id", made["id"]}});
  // Closed items are left out unless "all" is asked for.
  EXPECT_EQ(bus.call("a", "bus.items.list", {})["items"].array()->size(), 0);
  EXPECT_THAT(failure_of([&] { bus.call("a", "bus.workspace.list", {}); }),
              HasSubstr("capability workspace.read requires permission brask.workspace"));
  // The Spark has the permission for items, so it is the method itself that is refused here.
  EXPECT_THAT(failure_of([&] { bus.call("a", "bus.items.delete", {}); }),
              HasSubstr("unknown brask bus method"));
}

TEST_F(Bridges, TellThoseWhoAskedOfWorkspaces) {
  create("a", "", R"({"brask.workspace":true})");
  bus.start();
  // Neither a blank nor a number is a usable topic, and with none left the subscription falls back
  // to the default one.
  EXPECT_EQ(bus.call("a", "bus.workspace.subscribe", {{"topics", JsonArray{" ", 5}}})["topics"],
            Json(JsonArray{"workspace-identity-changed"}));
  // The bus may not be listening yet when start() returns, so a single event could be missed. It
  // is sent again and again until the other task has heard one.
  for (auto told = spawn([&] { return next_event("spark://bus-event:a"); }); !told.finished();) {
    events.emit("workspace-identity-changed", {{"name", "x"}});
    sleep_for(std::chrono::milliseconds(5));
  }
  EXPECT_EQ(bus.call("a", "bus.workspace.unsubscribe", {}), Json({{"unsubscribed", true}}));
}

TEST_F(Bridges, TellNothingToASparkThatMayNoLongerHearIt) {
  for (const auto spark : {"a", "b"}) {
    create(spark, "", R"({"brask.workspace":true})");
    bus.call(spark, "bus.workspace.subscribe", {});
  }
  // "a" loses its permission after it has subscribed, so the check has to happen on delivery. "b"
  // keeps its own and shows that events do get through.
  create("a", "", "{}");
  bus.start();
  // Takes the first event for whichever Spark, so one that went to "a" first would fail the test.
  auto told = spawn([&] { return next_of("spark://bus-event:").name; });
  while (!told.finished()) {
    events.emit("workspace-identity-changed", {});
    sleep_for(std::chrono::milliseconds(5));
  }
  EXPECT_EQ(told.join(), "spark://bus-event:b");
}

TEST_F(Bridges, AskAgainBeforeASparkRunsOtherCodeOrMayDoMore) {
  const auto tool = tool_named("FinalizeSpark");
  const auto asked_for = [&](const char* member, const Json& value) {
    return tool->permission_intents({{"spark_id", "a"}, {member, value}}, EngineSettings::fresh());
  };
  // Each pair differs in one member only, so equal intents would mean that a change of that member
  // goes unnoticed.
  EXPECT_NE(asked_for("html", "<p>"), asked_for("html", "<b>"));
  EXPECT_NE(asked_for("worker_js", "one()"), asked_for("worker_js", "two()"));
  EXPECT_NE(asked_for("permissions", {{"db", true}}), asked_for("permissions", {{"db", false}}));
}

// However the model spells it, a rule of the user's meets the call that will be made.
TEST_F(Bridges, AskForTheToolThatIsCalled) {
  const auto tool = tool_named("InvokeSparkTool");
  const auto asked_for = [&](const Json& arguments) {
    return tool->permission_intents(arguments, EngineSettings::fresh());
  };
  // The other spellings and the stray blanks below must give these very intents.
  const auto plain = asked_for({{"spark_id", "a"}, {"tool_name", "play"}});
  EXPECT_EQ(asked_for({{"appId", "a"}, {"toolName", "play"}}), plain);
  EXPECT_EQ(asked_for({{"spark_id", " a"}, {"tool_name", "play "}}), plain);
  // Another tool must differ, or the equalities above would prove nothing.
  EXPECT_NE(asked_for({{"appId", "a"}, {"toolName", "stop"}}), plain);
}

TEST_F(Bridges, AskPagesThroughTheApplication) {
  const SurfaceBridge::Invocation next = {.spark = "a", .tool = "next", .timeout_ms = 60'000};
  const auto fault_of = [](auto& task) { return failure_of([&] { task.join(); }); };
  // With no surface ready, the call fails at once instead of waiting out its 60 seconds.
  EXPECT_THAT(failure_of([&] { surfaces.invoke_agent_tool(next); }),
              StartsWith("SURFACE_UNAVAILABLE"));
  surfaces.mark_ready(true);
  // The call blocks until its answer is reported, so it needs a task of its own while the test
  // plays the page.
  auto asked = spawn([&] { return surfaces.invoke_agent_tool(next); });
  const Json question = next_event("agentic://spark-web-request");
  EXPECT_EQ(question["action"], Json("invoke_agent_tool"));
  // The request's id is what joins an answer to the call that waits for it.
  surfaces.report(*question["requestId"].text(), true, "played", std::nullopt);
  EXPECT_EQ(asked.join(), Json("played"));

  auto refused = spawn([&] { return surfaces.list_agent_tools("a"); });
  // With false, the last argument becomes the message of the failure that the caller sees.
  surfaces.report(*next_event("agentic://spark-web-request")["requestId"].text(), false, {},
                  "no page");
  EXPECT_EQ(fault_of(refused), "no page");

  auto forgotten = spawn([&] { return surfaces.list_agent_tools("a"); });
  // Waits until the request is out, so that the surface detaches under a pending call and not
  // before it was made.
  next_event("agentic://spark-web-request");
  surfaces.mark_ready(false);
  EXPECT_EQ(fault_of(forgotten), "SURFACE_UNAVAILABLE: the Web UI Spark surface detached");
}

}  // namespace
}  // namespace brask
