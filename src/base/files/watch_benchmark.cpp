/*
 * Measures how long a WatchTree needs until it has nothing more to tell of a fresh tree, and, once
 * settled outside the timed loop, what one take() costs with and without a write before it.
 */
#include <benchmark/benchmark.h>

#include <chrono>
#include <fstream>
#include <string>

#include "base/async/wait.h"
#include "base/files/temporary_directory.h"
#include "base/files/watch.h"

namespace brask {
namespace {

// Ten files in each directory.
class Tree {
 public:
  explicit Tree(std::int64_t directories) {
    for (std::int64_t i = 0; i < directories; ++i) {
      // Spreads the directories over three levels: 1234 becomes 1/8/1234, since 1234 / 30 is 41
      // and 41 % 33 is 8.
      const auto path =
          top_ / std::to_string(i / 1000) / std::to_string(i / 30 % 33) / std::to_string(i);
      std::filesystem::create_directories(path);
      for (int file = 0; file < 10; ++file) std::ofstream(path / std::to_string(file));
    }
  }
  std::string path() const { return std::filesystem::canonical(top_.path()); }

 private:
  const TemporaryDirectory top_;
};

void settle(WatchTree& tree) {
  while (!tree.take().empty()) sleep_for(std::chrono::milliseconds(1));
}

void starts(benchmark::State& state) {
  const Tree files(state.range(0));
  for (auto _ : state) {
    WatchTree tree({files.path()});
    settle(tree);
  }
}
// Real time, since settle() sleeps between its looks and CPU time would leave that out.
BENCHMARK(starts)->Arg(1000)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void takes_nothing(benchmark::State& state) {
  const Tree files(1000);
  WatchTree tree({files.path()});
  settle(tree);
  for (auto _ : state) benchmark::DoNotOptimize(tree.take());
}
BENCHMARK(takes_nothing);

void takes_a_written_file(benchmark::State& state) {
  const Tree files(1000);
  WatchTree tree({files.path()});
  settle(tree);
  std::ofstream file(files.path() + "/file");
  for (auto _ : state) {
    // Unflushed, the line would stay in the stream's buffer.
    file << "line" << std::flush;
    benchmark::DoNotOptimize(tree.take());
  }
}
BENCHMARK(takes_a_written_file);

}  // namespace
}  // namespace brask
