/*
 * Measures two ledger operations against prepared test stores, with the setup outside the timed
 * loop so that only reading or claiming counts. The first benchmark fills one store with 10,000
 * missions of five runs each, 50,000 runs in all, and reads the pool's numbers and the overview in
 * one look. The second spreads 50 runs over ten repositories and repeats the claim on the same
 * store.
 */
#include <benchmark/benchmark.h>

#include "base/git/test_repository.h"
#include "work/chief/ledger/overview_ledger.h"
#include "work/chief/ledger/test_ledger.h"
#include "work/chief/ledger/worker_claims.h"

namespace brask {
namespace {

// As the application shows it whenever something has happened.
void ShowTheOverview(benchmark::State& state) {
  constexpr int kRuns = 5;
  TestLedger test;
  test.store.change([&](Database& database) {
    for (int number = 0; number < state.range(0); ++number) {
      auto mission = test.mission("m" + std::to_string(number));
      // Numbers 0, 100, 200 and so on keep the status of the test mission: of 10,000 missions 100
      // keep it and 9,900 are completed.
      if (number % 100 != 0) mission.status = MissionStatus::completed;
      mission.summary = std::string(500, 'x');
      std::vector<WorkerRunRecord> runs;
      for (int run = 0; run < kRuns; ++run) {
        runs.push_back(test.run(mission.id + "-" + std::to_string(run), mission.id,
                                WorkerRunStatus::completed));
        runs.back().mandate.summary = mission.summary;
      }
      ledger::insert_mission(database, mission, runs, std::nullopt);
    }
  });
  for (auto _ : state) {
    benchmark::DoNotOptimize(test.store.look([](Database& database) {
      ledger::read_pool_stats(database);
      return ledger::read_overview(database, std::nullopt);
    }));
  }
}
BENCHMARK(ShowTheOverview)->Arg(10'000)->Unit(benchmark::kMillisecond);

// Happens after each change, and mostly there is no place for anybody.
void LookWhoMayBegin(benchmark::State& state) {
  constexpr int kPlaces = 10;
  TestLedger test;
  const std::vector<TestRepository> places(kPlaces);
  for (int place = 0; place < kPlaces; ++place) {
    places[place].commit();
    auto mission = test.mission("m" + std::to_string(place));
    mission.workspace_path = places[place].path();
    std::vector<WorkerRunRecord> runs;
    for (int run = 0; run < state.range(0) / kPlaces; ++run) {
      runs.push_back(test.run(mission.id + "-" + std::to_string(run), mission.id));
      runs.back().uses_worktree = true;
      runs.back().mandate.allowed_paths = {"src"};
    }
    test.add(mission, runs);
  }
  // One claim goes ahead untimed, so that the loop doesn't measure the first claim on a fresh
  // store.
  claim_runnable_workers(test.store);
  for (auto _ : state) benchmark::DoNotOptimize(claim_runnable_workers(test.store));
}
BENCHMARK(LookWhoMayBegin)->Arg(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
