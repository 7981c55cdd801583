/*
 * Measures how fast a GitBlobReaderPool hands out the files of one commit to 1, 4 or 8 tasks at
 * once. The repository is made once, outside the timed loop.
 */
#include <benchmark/benchmark.h>

#include "base/async/task.h"
#include "base/git/test_repository.h"
#include "search/workspace/git_blob_reader.h"

namespace brask::search {
namespace {

// 10,000 files of 4 KB through one pool, by so many tasks.
void read_blobs(benchmark::State& state) {
  constexpr int kFiles = 10'000;
  const TestRepository repository;
  for (int i = 0; i < kFiles; ++i) {
    repository.write(std::to_string(i % 100) + "/" + std::to_string(i),
                     std::string(4000, 'x') + std::to_string(i));
  }
  const std::string commit = repository.commit();
  const int tasks = static_cast<int>(state.range(0));
  for (auto _ : state) {
    // A new pool for each round, so starting its gits is part of the time.
    GitBlobReaderPool pool(repository.path());
    TaskGroup<> group;
    for (int task = 0; task < tasks; ++task) {
      group.spawn([&, task] {
        // Of 4 tasks, task 1 reads files 1, 5, 9 and so on; together they read each file once.
        for (int i = task; i < kFiles; i += tasks) {
          pool.read_blob(commit, std::to_string(i % 100) + "/" + std::to_string(i));
        }
      });
    }
    while (!group.empty()) wait_for(group.next()).join();
  }
  state.SetItemsProcessed(state.iterations() * kFiles);
}
// Real time, as this process's CPU time would miss the work done by git.
BENCHMARK(read_blobs)->Arg(1)->Arg(4)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace brask::search
