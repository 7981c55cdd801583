/*
 * Measures the bare walk with one visitor and with as many as useful, and a whole scan of the same
 * tree, which also asks for the size of each file.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>

#include "search/files/repository_files.h"
#include "search/files/walk_files.h"

namespace brask::search {
namespace {

// WALK names the tree, such as a kernel's source.
const char* tree() {
  const char* named = std::getenv("WALK");
  return named ? named : ".";
}

void walk(benchmark::State& state) {
  std::atomic<std::size_t> files = 0;
  // All copies share one counter, and the result is always true, so no walk ends early.
  const std::vector<FileVisitor> visitors(static_cast<std::size_t>(state.range(0)),
                                          [&](const WalkedFile&) { return ++files > 0; });
  for (auto _ : state) walk_files(tree(), visitors, {.hidden = false});
  // The total over all iterations, divided by their number: the files of one walk.
  state.counters["files"] =
      benchmark::Counter(static_cast<double>(files), benchmark::Counter::kAvgIterations);
}
BENCHMARK(walk)
    ->Arg(1)
    ->Arg(static_cast<int>(useful_visitors()))
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void scan(benchmark::State& state) {
  const std::filesystem::path root = tree();
  for (auto _ : state) {
    benchmark::DoNotOptimize(scan_paths({&root, 1}, {.max_file_size = 1 << 20}));
  }
}
BENCHMARK(scan)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask::search
