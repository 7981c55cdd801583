// Every turn waits for two checkpoints.
#include <benchmark/benchmark.h>

#include "base/files/change_time.h"
#include "base/git/test_repository.h"
#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/working_tree.h"

namespace brask {
namespace {

// All benchmarks that need a large tree share this one, since the statics are filled on the first
// call. Each lowest folder gets 100 files and each top folder 20 of those: file 4321 goes to
// 2/43/4321.
const TestRepository& large_tree() {
  static const TestRepository tree;
  static const std::string commit = [] {
    for (int file = 0; file < 78'000; ++file) {
      tree.write(std::to_string(file / 2000) + "/" + std::to_string(file / 100) + "/" +
                     std::to_string(file),
                 std::to_string(file));
    }
    return tree.commit();
  }();
  return tree;
}

void GitStatus(benchmark::State& state) {
  const TestRepository& tree = large_tree();
  for (auto _ : state) tree.git({"status"});
}
BENCHMARK(GitStatus)->Unit(benchmark::kMillisecond)->UseRealTime();

void CaptureCleanTree(benchmark::State& state) {
  const TestRepository& tree = large_tree();
  const TemporaryDirectory data;
  // The data directory outlives the loop, so later passes find the repository that the first one
  // made.
  for (auto _ : state) capture_workspace(tree.path(), data.path(), "s", "1-before");
}
BENCHMARK(CaptureCleanTree)->Unit(benchmark::kMillisecond)->UseRealTime();

// Before each command of an agent, where the one before has changed nothing since.
void SeeThatNothingHasChanged(benchmark::State& state) {
  const TestRepository& tree = large_tree();
  const std::uint64_t now = change_time_from_now() + 1;
  for (auto _ : state) {
    if (!is_unchanged_since(now, tree.path(), {})) state.SkipWithError("It has changed");
  }
}
BENCHMARK(SeeThatNothingHasChanged)->Unit(benchmark::kMillisecond)->UseRealTime();

void CaptureChanges(benchmark::State& state) {
  const TestRepository tree;
  const TemporaryDirectory data;
  // A hundred files of 240 KiB are 24,576,000 bytes, just below the 25 MiB that a snapshot may
  // hold, so none is left out.
  for (int file = 0; file < 100; ++file) {
    tree.write(std::to_string(file), std::string(240 << 10, static_cast<char>('a' + file % 26)));
  }
  for (auto _ : state) capture_workspace(tree.path(), data.path(), "s", "1-before");
}
BENCHMARK(CaptureChanges)->Unit(benchmark::kMillisecond)->UseRealTime();

// A site that git doesn't know yet: all of it is new, or one page since the last checkpoint.
void CaptureNewFiles(benchmark::State& state) {
  const TestRepository tree;
  const TemporaryDirectory data;
  for (int file = 0; file < state.range(0); ++file) {
    tree.write("new/" + std::to_string(file), std::to_string(file) + std::string(2000, 'x'));
  }
  const auto last = capture_workspace(tree.path(), data.path(), "s", "1-before");
  for (auto _ : state) {
    // This write lies within the timed loop, so its cost counts as well.
    tree.write("new/0", std::to_string(state.iterations()));
    capture_workspace(tree.path(), data.path(), "s", "2-before", {}, {},
                      state.range(1) == 0 ? nullptr : &last);
  }
}
// Four runs: 1000 or 5000 files, each without and with the last snapshot to start from. 5000 is
// also the default limit of files, and at about 2 KB each they stay far below the limit of bytes.
BENCHMARK(CaptureNewFiles)
    ->ArgsProduct({{1000, 5000}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace brask
