/*
 * Measures what schedules cost in three places: looking for what is due when nothing is, matching
 * one event against many triggers, and recording a run where there are many already. The first and
 * the last fill their files directly through SavedDocument, then open the stores on them; matching
 * works in memory alone. The preparation stays outside the timed loops.
 */
#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "work/schedules/automations.h"
#include "work/schedules/cron_jobs.h"
#include "work/schedules/event_matching.h"

namespace brask {
namespace {

const CronJobTarget kTarget = WorkspaceTarget{.workspace = {.workspace_path = "/w"}, .launch = {}};

// The next run lies in 2033, so that it isn't due at the time of 1000 asked for below. The long
// prompt makes the file about as heavy as with real texts.
StoredAutomation automation(int number, AutomationTrigger trigger) {
  return {.id = std::to_string(number),
          .input = {.name = "Look",
                    .prompt = std::string(500, 'x'),
                    .target = kTarget,
                    .trigger = std::move(trigger)},
          .next_run_at_ms = 2'000'000'000'000};
}

// What happens every few seconds as long as the daemon runs.
void LookForWhatIsDue(benchmark::State& state) {
  const TemporaryDirectory files;
  // Nobody listens here, so room for one event is enough.
  const EventBus events(1);
  const ItemLedger items(files / "items.db");
  SavedDocument<CronJobsFile>(files / "jobs.json").change([&](CronJobsFile& file) {
    for (int number = 0; number < state.range(0); ++number) {
      file.jobs.push_back({.id = std::to_string(number),
                           .payload = {std::string(500, 'x')},
                           .target = kTarget,
                           .state = {.next_run_at_ms = 2'000'000'000'000}});
    }
  });
  SavedDocument<AutomationsPersistedState>(files / "automations.json").change([&](auto& file) {
    for (int number = 0; number < state.range(0); ++number) {
      file.automations.push_back(
          automation(number, ClockAutomationTrigger{IntervalSchedule{60'000}}));
    }
  });
  const CronJobs jobs(files / "jobs.json", events);
  const Automations automations(files / "automations.json", items, events);
  for (auto _ : state) {
    // With due times of 2'000'000'000'000 nothing is found, so this is the price of looking alone.
    benchmark::DoNotOptimize(jobs.due(1000));
    benchmark::DoNotOptimize(automations.due(1000));
  }
}
// 1000 cron jobs and as many automations.
BENCHMARK(LookForWhatIsDue)->Arg(1000)->Unit(benchmark::kMicrosecond);

void MatchAnEvent(benchmark::State& state) {
  AutomationEvent event{.kind = "webhook", .source = "webhook", .path = "/a"};
  // Far more members than the conditions name, so that finding one among them counts too.
  for (int number = 0; number < 1000; ++number)
    event.payload.set("member" + std::to_string(number), number);
  std::vector<EventTrigger> triggers;
  for (int number = 0; number < state.range(0); ++number) {
    WebhookTrigger trigger{.path = "/a"};
    // Condition n wants member n to equal n, which the event fulfils. No trigger can therefore be
    // ruled out early, and 1000 of them mean 20'000 conditions for one event.
    for (int each = 0; each < 20; ++each) {
      trigger.where.push_back({"body.member" + std::to_string(each), ConditionOp::equal, each});
    }
    triggers.push_back(trigger);
  }
  for (auto _ : state) {
    // Inside the loop, as this preparation is needed once for an event and then serves all
    // triggers.
    const MatchableEvent matchable(event);
    for (const EventTrigger& trigger : triggers)
      benchmark::DoNotOptimize(matchable.matches(trigger));
  }
}
BENCHMARK(MatchAnEvent)->Arg(1000)->Unit(benchmark::kMillisecond);

// With the runs of a long time.
void RecordARun(benchmark::State& state) {
  const TemporaryDirectory files;
  const EventBus events(1);
  const ItemLedger items(files / "items.db");
  SavedDocument<AutomationsPersistedState>(files / "automations.json").change([&](auto& file) {
    for (int number = 0; number < state.range(0); ++number) {
      file.automations.push_back(
          automation(number, ClockAutomationTrigger{IntervalSchedule{60'000}}));
      // For 100 automations this adds 10'000 runs.
      for (int run = 0; run < 100; ++run) {
        AutomationRun next{.automation_id = std::to_string(number),
                           .dedupe_key = "schedule:1",
                           .trigger_kind = "schedule"};
        file.add(next);
      }
    }
  });
  Automations automations(files / "automations.json", items, events);
  for (auto _ : state) {
    // Automation 7 exists, since the argument below makes the numbers 0 to 99. The list is made
    // anew so that each round hands over one fresh run.
    std::vector<AutomationRun> runs{{.automation_id = "7"}};
    automations.record(runs);
  }
}
BENCHMARK(RecordARun)->Arg(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
