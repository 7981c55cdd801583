/*
 * Runs real worker processes on Sparks that are saved in a temporary directory, and checks what
 * callers get back and what the event bus tells. A test saves a Spark, makes a spec of it and
 * calls methods by name. Many of them tell from a counter in the worker's memory which process has
 * answered: 1 means a new one, a higher number the same as before. Events serve as signals too, so
 * that a test can stop, replace or cancel a worker in the middle of a call. Other windows are
 * played by a second `SparkWorkers` on the same store. Two tests go to the pool and to the search
 * for a runtime directly.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/process_group.h"
#include "base/process/tools.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/workers/spark_workers.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// `count` lives in memory and is lost with the process, whereas files in the working directory
// stay. `hang` and `slow` emit an event first, so that a test knows when the call has reached the
// worker. `hang` never answers: it can end only with its worker.
constexpr std::string_view kWorker = R"(
let count = 0;
module.exports = {
  count: () => ++count,
  pid: () => process.pid,
  fail: () => { throw new Error('broken pipe'); },
  nothing() {},
  hang() {
    rpcEmit('begun');
    return new Promise(() => {});
  },
  slow() {
    rpcEmit('begun');
    return new Promise((resolve) => setTimeout(() => resolve('done'), 300));
  },
  // Dies once, and remembers that.
  async 'crash.once'() {
    const fs = require('fs');
    if (fs.existsSync('crashed')) return 'well';
    fs.writeFileSync('crashed', '');
    process.kill(process.pid, 'SIGKILL');
  },
  chatter() {
    for (let i = 0; i < 800; ++i) rpcEmit('word', i);
  },
  log(words) {
    console.error(words);
    return ++count;
  },
  say: (words) => { rpcEmit('said', words); console.log('lost'); return null; },
};
)";

class Workers : public testing::Test {
 protected:
  // Saves the Spark with this code and gives the spec for it. Each use begins another version that
  // asks for a new worker, even with the same code, so a test that wants to keep its worker must
  // keep its spec.
  SparkWorkerSpec spec(const std::string& id, std::string_view code = kWorker) {
    const auto turn = store.lock(id);  // a worker that starts changes the record as well
    SparkRecord spark = {.id = id, .name = id, .version = 0};
    // What a test has saved before, such as permissions, stays when it asks for the next spec.
    if (fs::exists(store.root() / id)) spark = store.load(id);
    spark.source.worker_js = code;
    begin_next_version(spark, nullptr, true);
    spark.compiled_html = "<p>";
    store.save(spark);
    return worker_spec(store, spark, std::nullopt);
  }
  // The reasons of the events so far.
  std::vector<std::string> heard() {
    // This empties the queue as well, so a test calls it to forget what came before. An event
    // without a reason is given by its name.
    std::vector<std::string> reasons;
    while (auto event = listener.try_take()) {
      const HostEvent& heard = *std::get<0>(*event);
      reasons.emplace_back(heard.payload["reason"].text().value_or(heard.name));
    }
    return reasons;
  }

  std::string wait_for_event() { return std::get<0>(wait_for(listener))->name; }

  // The order counts: members are destroyed from the last to the first, so the workers go before
  // the bus, the store and the directory that they use. The listener subscribes before there are
  // any workers and misses none of their events.
  const TemporaryDirectory directory;
  const SparkStore store{directory.path()};
  const EventBus events{64};
  EventBus::Receiver listener = events.subscribe();
  SparkWorkers workers{store, events};
};

TEST_F(Workers, KeepTheirStateFromCallToCall) {
  const SparkWorkerSpec it = spec("a");
  EXPECT_EQ(workers.call(it, "count", {}), Json(1));
  EXPECT_EQ(workers.call(it, "count", {}), Json(2));
  // What returns undefined arrives as null, not as a failure.
  EXPECT_EQ(workers.call(it, "nothing", {}), Json());
  EXPECT_EQ(failure_of([&] { workers.call(it, "fail", {}); }), "broken pipe");
  EXPECT_EQ(failure_of([&] { workers.call(it, "none", {}); }), "Unknown method: none");
  EXPECT_EQ(workers.call(it, "count", {}), Json(3)) << "a fault in a method is no crash";
  // One start for six calls, two of which failed.
  EXPECT_THAT(heard(), ElementsAre("runtime-restart"));
  EXPECT_FALSE(store.load("a").runtime->worker_restart_required);
}

TEST_F(Workers, MayRunProgramsThatShowTheirProgress) {
  // execSync passes on what the program writes to stderr. The text ends with a carriage return and
  // no newline, so whatever the worker writes there next continues an unfinished line. The answer
  // has to arrive all the same.
  const SparkWorkerSpec it = spec("a", R"(
    exports.convert = () => {
      require('child_process').execSync("printf 'frame=1\\r' >&2");
      return 'done';
    };)");
  EXPECT_EQ(workers.call(it, "convert", {}), Json("done"));
}

TEST_F(Workers, MayExportAnObjectOfAClass) {
  // `name` is found two steps up, on the prototype of `Base`, and needs the object as `this` to
  // read `mine`. The search must stop before `Object.prototype`, or `toString` could be called as
  // well.
  const SparkWorkerSpec it = spec("a", R"(
    class Base { name() { return this.mine; } }
    class Backend extends Base { mine = 7; }
    module.exports = new Backend();)");
  EXPECT_EQ(workers.call(it, "name", {}), Json(7));
  EXPECT_EQ(failure_of([&] { workers.call(it, "toString", {}); }), "Unknown method: toString");
}

TEST_F(Workers, WaitForTheUserWhenTheyWereImported) {
  spec("a");
  save_customization(store.directory("a"), {.origin = {.kind = SparkOriginKind::imported}});
  // The spec is made anew for each call and so has the rights that are stored by then. An empty
  // text from `failure_of` means that nothing was thrown.
  const auto call = [&] { return failure_of([&] { workers.call(spec("a"), "count", {}); }); };
  EXPECT_EQ(call(), "Node worker permission is disabled");
  SparkRecord spark = store.load("a");
  spark.permissions = {{"node", {{"enabled", true}}}};
  store.save(spark);
  EXPECT_EQ(call(), "");
}

TEST_F(Workers, StartNoMoreForACallOfBeforeTheyWereForbidden) {
  const SparkWorkerSpec it = spec("a");
  workers.call(it, "count", {});
  SparkRecord spark = store.load("a");
  spark.permissions = {{"node", {{"enabled", false}}}};
  store.save(spark);
  workers.stop("a", "pending-restart");
  // The spec still carries the rights from before, so the refusal has to come from the stored
  // record. The stop matters: this call would have to start a worker.
  EXPECT_EQ(failure_of([&] { workers.call(it, "count", {}); }),
            "Node worker permission is disabled");
}

TEST_F(Workers, KeepTheirWorkspaceWhoeverCalls) {
  SparkRecord spark = {.id = "a", .name = "a"};
  spark.permissions = {{"fs", {{"read", JsonArray{"{workspace}"}}}},
                       {"node", {{"enabled", true}, {"max_memory_mb", 40}}}};
  spark.source.worker_js = R"(
    let count = 0;
    exports.count = () => ++count;
    exports.rights = () => process.argv[2];
    exports.limit = () => require('v8').getHeapStatistics().heap_size_limit >> 20;)";
  spark.compiled_html = "<p>";
  store.save(spark);
  // Three callers of one Spark, who differ only in the workspace that they can offer.
  const SparkWorkerSpec page = worker_spec(store, spark, "/home");
  const SparkWorkerSpec other_window = worker_spec(store, spark, "/tmp");
  const SparkWorkerSpec schedule = worker_spec(store, spark, std::nullopt);
  // Without a workspace the placeholder in the permissions stands for nothing, and the worker is
  // told of no rights.
  EXPECT_EQ(workers.call(schedule, "rights", {}), Json("{}"));
  // The worker that knows no workspace gives way to one that is told "/home". The counts 1, 2 and
  // 3 show that all three callers then share it, and the rights below that neither the missing
  // workspace nor "/tmp" has replaced "/home".
  EXPECT_EQ(workers.call(page, "count", {}), Json(1)) << "this one has more to offer";
  EXPECT_EQ(workers.call(schedule, "count", {}), Json(2));
  EXPECT_EQ(workers.call(other_window, "count", {}), Json(3));
  EXPECT_THAT(*workers.call(page, "rights", {}).text(), HasSubstr("/home"));
  // The shift turns bytes into MiB. The limit of the heap is somewhat above the 40 that were asked
  // for, hence the wider bound.
  EXPECT_LT(workers.call(page, "limit", {}).integer(), 100);

  // The Spark's own directory goes before that of the caller, so "/usr" wins over "/tmp". The stop
  // is needed because a worker that runs keeps the workspace it was started with.
  spark.workspace_dir = "/usr";
  workers.stop("a", "");
  EXPECT_THAT(*workers.call(worker_spec(store, spark, "/tmp"), "rights", {}).text(),
              HasSubstr("/usr"));
}

// Many answer first, and write their file a moment later.
TEST_F(Workers, SaveWhatTheyHaveAnswered) {
  // Each entry is written after its call has been answered: "3" after a second, the others after
  // 200 milliseconds. What the file holds in the end tells which workers were given that time.
  const std::string code = R"(
    const fs = require('fs');
    exports.saved = () => fs.existsSync('list') ? fs.readFileSync('list', 'utf8') : '';
    exports.add = (entry) => {
      setTimeout(() => fs.appendFileSync('list', entry), entry === '3' ? 1000 : 200);
      if (entry === '4') setInterval(() => {}, 1000);  // so this one never ends by itself
    };)";
  const auto add = [&](const char* entry, const std::string& more) {
    const SparkWorkerSpec it = spec("a", code + more);
    workers.call(it, "add", entry);
    return it;
  };
  add("1", "");
  // The longer code takes the place of the former worker, which may write its "1" before it goes.
  EXPECT_EQ(workers.call(spec("a", code + "//"), "saved", {}), Json("1"));
  const SparkWorkerSpec it = add("2", "//");
  // With `may_finish` the "2" still gets into the file.
  workers.stop("a", "pending-restart", true);
  EXPECT_EQ(workers.call(it, "saved", {}), Json("12"));
  add("3", "//");
  // Without it the worker ends at once, long before the second is over, and "3" is lost.
  workers.stop("a", "forbidden");
  EXPECT_EQ(workers.call(it, "saved", {}), Json("12"));
  add("4", "//");
  // The interval keeps this worker alive, so closing can't just wait for it to end. It has to
  // leave time for "4" and then end the worker itself.
  workers.close();
  EXPECT_EQ(read_file(store.directory("a") / "list"), "124");
}

TEST(WorkerPool, EndsWorkersWhoseSparkWasDeletedOrForbiddenElsewhere) {
  const TemporaryDirectory files;
  const fs::path script = files / "host.js";
  // This script answers no calls and merely stays alive, which is enough for a pool that is never
  // asked to call anything.
  replace_file(script, "setInterval(() => {}, 1000)");
  WorkerPool pool([](const std::string& key) { return key != "forbidden"; });
  for (const char* id : {"a", "b", "forbidden"}) {
    fs::create_directory(files / id);
    pool.take(id, "1",
              {.runtime = *find_tool("node"), .host_script = script, .directory = files / id});
  }
  // The name "a" is there again in the end, but as another directory, so looking for the path
  // alone would keep the worker of the deleted Spark.
  fs::remove(files / "a");
  fs::create_directory(files / "c");
  fs::rename(files / "c", files / "a");  // a new one of that name
  pool.end_unused();
  // "a" has lost its directory and "forbidden" may not run. "b" was just started and is far from
  // the idle limit.
  EXPECT_THAT(pool.running(), ElementsAre("b"));
}

TEST_F(Workers, GetASecondChanceAfterACrash) {
  const SparkWorkerSpec it = spec("a");
  workers.call(it, "count", {});
  // The first process leaves a file and kills itself; the second one finds the file and answers.
  // The caller sees nothing but the answer, while the events tell of the crash and the recovery.
  EXPECT_EQ(workers.call(it, "crash.once", {}), Json("well"));
  EXPECT_THAT(heard(), ElementsAre("runtime-restart", "crash-detected", "crash-recovery"));
}

// It may have noted a payment before.
TEST_F(Workers, AreNotAskedAgainWhenTheyEndByThemselves) {
  const SparkWorkerSpec it = spec("a", R"(
    const fs = require('fs');
    exports.pay = () => {
      fs.appendFileSync('paid', 'x');
      setTimeout(() => { throw new Error('no money'); }, 1);
      return new Promise(() => {});
    };
    exports.paid = () => fs.readFileSync('paid', 'utf8');)");
  // Shows that nothing has been paid yet, so that the single "x" below can only come from `pay`.
  EXPECT_EQ(failure_of([&] { workers.call(it, "paid", {}); }).substr(0, 6), "ENOENT");
  // The error is thrown from a timer, outside the call, and so ends the whole process. The failure
  // has to give both the exit status and what was written about it.
  EXPECT_THAT(failure_of([&] { workers.call(it, "pay", {}); }),
              testing::AllOf(HasSubstr("exit status: 1"), HasSubstr("Error: no money")));
  // A second attempt would have made this "xx".
  EXPECT_EQ(workers.call(it, "paid", {}), Json("x"));
}

TEST_F(Workers, AreLeftAloneWhenOnlyThePageHasChanged) {
  const SparkWorkerSpec first = spec("a");
  const SparkRecord before = store.load("a");
  const auto call = [&](const SparkRecord& spark) {
    return workers.call(worker_spec(store, spark, std::nullopt), "count", {});
  };
  const auto begin = [&](const char* method) {
    // Old events go first, and others than those of the worker are skipped, so the loop ends when
    // this very call has emitted "begun".
    heard();
    auto task = spawn([&, method] { return workers.call(first, method, {}); });
    while (wait_for_event() != "spark://worker-event:a") {
    }
    return task;
  };
  auto slow = begin("slow");
  SparkRecord now = before;
  now.source.html = "<b>";
  // The Spark gets a new version here, but `needs_new_worker` compares the records and finds only
  // the page changed.
  begin_next_version(now, &before.source, needs_new_worker(before, now));
  workers.follow(before, now);
  // The specs of both versions reach the same process, as 1 and 2 show, and the slow call that was
  // going on isn't cut off.
  EXPECT_EQ(call(now), Json(1));
  EXPECT_EQ(call(before), Json(2));
  EXPECT_EQ(slow.join(), Json("done"));

  // Other code takes its place once a call has ended; less rights do so at once.
  slow = begin("slow");
  SparkRecord newer = now;
  newer.source.worker_js += "\n";
  workers.follow(now, newer);
  EXPECT_EQ(slow.join(), Json("done"));
  // This call never answers, so `join` returns only if `follow` ends the worker without waiting
  // for it.
  slow = begin("hang");
  now = newer;
  now.permissions = {{"node", {{"enabled", false}}}};
  workers.follow(newer, now);
  EXPECT_EQ(failure_of([&] { slow.join(); }), "Worker dropped response");
}

// A program of the Spark may take its time to end.
TEST_F(Workers, LoseTheirRightsBeforeTheirProgramsHaveEnded) {
  spec("a");
  // `follow` is called below with these two the other way round: the Spark goes from having the
  // shell to not having it.
  const SparkRecord before = store.load("a");
  SparkRecord now = before;
  now.permissions = {{"shell", {{"allow", JsonArray{"sh"}}}}};
  const SparkWorkerSpec it = worker_spec(store, now, std::nullopt);
  workers.call(it, "count", {});
  const auto program = spawn([&] {
    // When asked to end, the program makes the file "asked" and stays until there is a file "go".
    // In between, the test can look at the workers while the program still runs.
    const char* line =
        "trap '>asked; while [ ! -e go ]; do sleep 0.01; done; exit 1' TERM;"
        "touch begun; while :; do sleep 0.01; done";
    failure_of([&] { workers.call(it, "shell.exec", {{"args", JsonArray{"sh", "-c", line}}}); });
  });
  const auto wait_for_file = [&](const char* name) {
    // The loop also ends with the program, or a file that never comes would hold the test up for
    // good.
    while (!fs::exists(it.host.directory / name) && !program.finished()) {
      sleep_for(std::chrono::milliseconds(5));
    }
  };
  wait_for_file("begun");
  // In a task of its own, because `follow` may wait for the program, which in turn waits for "go".
  const auto change = spawn([&] { workers.follow(now, before); });
  wait_for_file("asked");  // on a very busy machine it is killed before
  // The worker has to be gone already, though the program may still be in its trap.
  EXPECT_THAT(workers.running(), IsEmpty());
  replace_file(it.host.directory / "go", "");
}

// Each keeps in memory what it has read from its files.
TEST_F(Workers, AreThereOnceForAllWindows) {
  SparkWorkers others(store, events);
  // Joins two windows directly, without a connection between daemons. A request is carried out
  // only if the other one `has` what it asks for; nothing tells the caller to start its own
  // worker.
  const auto reach = [&](SparkWorkers& from, SparkWorkers& to) {
    from.reach_others_with([this, &to](const Json& params) -> std::optional<Json> {
      const std::string id(*params["sparkId"].text());
      if (!to.has(params)) return std::nullopt;
      if (params["op"] == "draftStopHere") {
        to.stop_draft_here(id, std::string(*params["draftId"].text()));
        return Json();
      }
      if (params["op"] == "stop") {
        to.stop(id, "there");
        return Json();
      }
      const SparkWorkerSpec it = worker_spec(store, store.load(id), std::nullopt);
      return Json{{"answer", to.call(it, std::string(*params["method"].text()), {})}};
    });
  };
  reach(workers, others);
  reach(others, workers);
  const SparkWorkerSpec it = spec("a");
  EXPECT_EQ(workers.call(it, "count", {}), Json(1));
  // The 2 comes from the worker of the first window, and `others` runs none.
  EXPECT_EQ(others.call(it, "count", {}), Json(2));
  EXPECT_THAT(others.running(), IsEmpty());
  others.stop("a", "here");
  EXPECT_THAT(workers.running(), IsEmpty());
  // After the stop the roles change: `others` starts the worker and gets 1, and the first window
  // is handed over to it and gets 2.
  EXPECT_EQ(others.call(it, "count", {}), Json(1));
  EXPECT_EQ(workers.call(it, "count", {}), Json(2));

  // Drafts have a worker in each window, and lose with the Spark what the user takes from it.
  std::string draft;
  {
    const auto turn = store.lock("a");
    draft = create_draft(store.directory("a"), store.load("a")).draft_id;
  }
  const SparkWorkerSpec of_draft = draft_worker_spec(store, "a", draft, std::nullopt);
  const auto call_draft = [&] { return workers.call(of_draft, "count", {}); };
  EXPECT_EQ(call_draft(), Json(1));
  // Names another draft, so the worker of this one keeps its count.
  others.stop_draft("a", "another");
  EXPECT_EQ(call_draft(), Json(2));
  const SparkRecord before = store.load("a");
  SparkRecord now = before;
  now.permissions = {{"node", {{"enabled", false}}}};
  store.save(now);
  // The right is taken away in one window, but the draft runs in the other. It has to end there
  // too.
  others.follow(before, now);
  EXPECT_THAT(workers.running(), IsEmpty());
  EXPECT_EQ(failure_of(call_draft), "Node worker permission is disabled") << "asked for before";
  store.save(before);

  // Closing gives up the Spark, so the first window can start a worker itself and counts from 1
  // again.
  others.close();
  EXPECT_EQ(workers.call(it, "count", {}), Json(1));
}

// Though it comes by another way, which may take longer.
TEST_F(Workers, TellOtherWindowsAllBeforeTheyAnswer) {
  // The second window has a bus of its own, to which events are passed on 50 milliseconds late.
  // The answer takes a direct way and would overtake them if nobody waited.
  const EventBus there{64};
  SparkWorkers others(store, there);
  const SparkWorkerSpec it = spec("a");
  EXPECT_EQ(workers.call(it, "count", {}), Json(1));
  others.reach_others_with([&](const Json& params) -> std::optional<Json> {
    return workers.call_for_window(it, std::string(*params["method"].text()), params["params"]);
  });
  // The subscription is made in the capture, before the task starts, so no event falls in between.
  // It comes after the first call and leaves out what that one told.
  const auto passing_on = spawn([&, heard = events.subscribe()]() mutable {
    for (;;) {
      const auto event = std::get<0>(wait_for(heard));
      sleep_for(std::chrono::milliseconds(50));
      there.emit(event->name, event->payload);
    }
  });
  auto heard_there = there.subscribe();
  others.call(it, "say", "hello");
  // Taken without waiting: the event must be there by the time the call returns.
  const auto event = heard_there.try_take();
  ASSERT_TRUE(event) << "the page would hear it after the end";
  EXPECT_EQ(std::get<0>(*event)->payload["data"], Json("hello"));
}

// The user may take a right away in another window just then.
TEST_F(Workers, AreStoppedAtOnceAlsoWhenTheirWindowCloses) {
  const SparkWorkerSpec it = spec("a");
  auto hanging = spawn([&] { workers.call(it, "hang", {}); });
  wait_for(listener);
  // No more calls begin from here on, but the window must still answer for the worker that it has,
  // and stop it when another one asks.
  workers.take_no_more();
  ASSERT_TRUE(workers.has({{"op", "stop"}, {"sparkId", "a"}}));
  workers.stop("a", "pending-restart");
  EXPECT_EQ(failure_of([&] { hanging.join(); }), "Worker dropped response");
}

TEST_F(Workers, EndWithACallThatNobodyWaitsFor) {
  const SparkWorkerSpec it = spec("a");
  const auto pid = static_cast<pid_t>(*workers.call(it, "pid", {}).integer());
  // The worker runs already and its start is forgotten here, so the next event can only be that of
  // `hang`.
  heard();
  auto hanging = spawn([&] { workers.call(it, "hang", {}); });
  wait_for(listener);  // it has begun
  hanging.cancel();
  EXPECT_THROW(hanging.join(), TaskCancelled);
  // The process is gone as soon as `join` returns, not some time later.
  EXPECT_FALSE(is_alive(pid));
  EXPECT_NE(workers.call(it, "pid", {}), Json(pid));
}

TEST_F(Workers, AreReplacedWhenTheyHaveFinished) {
  const SparkWorkerSpec before = spec("a");
  auto slow = spawn([&] { return workers.call(before, "slow", {}); });
  wait_for(listener);
  const SparkWorkerSpec after = spec("a", "exports.count = () => 'new'");
  // The new code has to wait for its place until the slow call has ended, so both callers get
  // their answer.
  EXPECT_EQ(workers.call(after, "count", {}), Json("new"));
  EXPECT_EQ(slow.join(), Json("done"));
}

// Others want another version of the worker just when its call begins.
TEST_F(Workers, AreTakenFromNobodyInTheMiddleOfACall) {
  // Two versions of the same code, whose callers keep replacing each other's worker. Each of the
  // eight calls must be answered; a failure in the task comes out at `join`.
  const SparkWorkerSpec before = spec("a"), after = spec("a");
  const auto ask = [&](const SparkWorkerSpec& it) {
    for (int round = 0; round < 4; ++round) workers.call(it, "pid", {});
  };
  auto others = spawn([&] { ask(before); });
  ask(after);
  others.join();
}

TEST_F(Workers, KnowTheWorkspace) {
  const std::string workspace = " /home/somebody/projects/a long name ";
  spec("a");
  // Blanks around the path are cut off, those within it stay.
  EXPECT_EQ(worker_spec(store, store.load("a"), workspace).host.workspace,
            "/home/somebody/projects/a long name");
}

TEST_F(Workers, ShareTheStorageAndTellEvents) {
  const SparkWorkerSpec it = spec("a");
  // What is written here is read by the worker's call, and below the other way round: both work on
  // the same stored values.
  save_app_storage(store.directory("a"), "x", Json(7));
  EXPECT_EQ(workers.call(it, "storage.get", {{"key", "x"}}), Json(7));
  workers.call(it, "storage.set", {{"key", "y"}, {"value", "z"}});
  EXPECT_EQ(*load_app_storage(store.directory("a")).find("y"), Json("z"));
  heard();
  workers.call(it, "say", "hello");
  // What `say` prints with console.log makes no event, so there is just the one that it emitted.
  EXPECT_THAT(heard(), ElementsAre("spark://worker-event:a"));
}

// It goes the way of the answers.
TEST_F(Workers, MayLogWhateverTheyLike) {
  const SparkWorkerSpec it = spec("a");
  int calls = 0;
  // Each text looks like something else on that way: a bare number, a list, an event, a request to
  // the host, and half of a surrogate pair. The count goes on from 1 to 5, so none of them has
  // cost the worker its life or been taken for the answer.
  for (const char* logged : {"7", R"(["x"])", R"({"event":"a name that is long enough"})",
                             R"({"hostRequest":7,"id":7})", R"("cut \ud83d")"}) {
    EXPECT_EQ(workers.call(it, "log", logged), Json(++calls)) << logged;
  }
}

TEST_F(Workers, DrownNobodysWords) {
  const SparkWorkerSpec it = spec("a");
  // 800 words go over a bus of 256, to a reader that rests a millisecond after each. None may be
  // lost, so the sender has to go at the reader's pace.
  const EventBus large(256);
  SparkWorkers loud(store, large);
  auto reader = spawn([others = large.subscribe()]() mutable {
    for (int words = 0;;) {
      const auto received = wait_for(others);
      const auto* event = std::get_if<0>(&received);
      if (!event) return -1;  // some were lost
      sleep_for(std::chrono::milliseconds(1));
      // The bus also tells of the start, which doesn't count as a word.
      if ((*event)->name == "spark://worker-event:a" && ++words == 800) return words;
    }
  });
  loud.call(it, "chatter", {});
  EXPECT_EQ(reader.join(), 800);
}

TEST_F(Workers, MakeRoomForOthers) {
  for (const auto id : {"a", "b", "c", "d", "e", "f"}) workers.call(spec(id), "count", {});
  // Six Sparks for five places: "a" was used longest ago and makes room for "f". The keys come
  // from a map and so are sorted.
  EXPECT_THAT(workers.running(), ElementsAre("b", "c", "d", "e", "f"));
  workers.close();
  EXPECT_THAT(workers.running(), IsEmpty());
  EXPECT_EQ(failure_of([&] { workers.call(spec("a"), "count", {}); }), "Worker stopped");
}

TEST_F(Workers, LeaveRoomWhenTheyEndByThemselves) {
  workers.call(spec("a", "exports.end = () => { setTimeout(() => process.exit(), 1); }"), "end",
               {});
  while (!workers.running().empty()) sleep_for(std::chrono::milliseconds(5));
  // The worker that left by itself takes no place and doesn't hinder the next start.
  EXPECT_EQ(workers.call(spec("b"), "count", {}), Json(1));
}

TEST_F(Workers, DoNothingForSparksThatMayNot) {
  SparkWorkerSpec it = spec("a");
  // Changed in the spec alone, while the stored record still allows it: either of them is enough
  // to refuse. The malformed timeout beside it must not undo the "false".
  it.host.permissions =
      read_permissions(parse_json(R"({"node":{"enabled":false,"timeout_ms":"x"}})"));
  EXPECT_EQ(failure_of([&] { workers.call(it, "count", {}); }),
            "Node worker permission is disabled");
  EXPECT_EQ(failure_of([&] { workers.install(it); }), "Node worker permission is disabled");
  // The former refusal is taken back first, so that the next one can only be due to the isolation.
  it.host.permissions = {};
  it.host.is_isolated = true;
  EXPECT_EQ(failure_of([&] { workers.call(it, "os.info", {}); }),
            "Isolated Sparks cannot start a Node/Bun worker.");
}

// As "npm install -g bun" leaves it, which only shells with a terminal know of.
TEST(JsRuntime, IsFoundInTheUsersHomeWithItsPackageManagers) {
  if (find_tool("bun")) GTEST_SKIP() << "this machine has one for everybody, which goes first";
  const TemporaryDirectory home;
  const fs::path versions = home / ".nvm/versions/node";
  const auto add_program = [&](const fs::path& path, const std::string& script) {
    fs::create_directories(path.parent_path());
    replace_file(path, "#!/bin/sh\n" + script, {.mode = 0755});
  };
  // As text "v9" would come after "v20", so the versions have to be compared as numbers. Each
  // program just prints its own, which shows which one was chosen.
  add_program(versions / "v9.0.0/bin/bun", "echo 9");
  add_program(versions / "v20.1.0/bin/bun", "echo 20");
  const std::string former = std::getenv("HOME");
  ::setenv("HOME", home.path().c_str(), 1);
  const auto found = find_js_runtime();
  ::setenv("HOME", former.c_str(), 1);
  ASSERT_TRUE(found);
  EXPECT_EQ(found->version, "20");

  // This pnpm prints what it is called with, so the output is the command line itself. There is no
  // node at the path given below; it only tells in which directory to look for the package
  // manager.
  add_program(versions / "v20.1.0/bin/pnpm", "echo \"$@\"");
  replace_file(home / "package.json", "{}");
  const JsRuntime node = {versions / "v20.1.0/bin/node", "20", JsRuntime::Kind::node};
  EXPECT_EQ(install_packages(node, home.path()).output, "install --prod\n");
}

}  // namespace
}  // namespace brask
