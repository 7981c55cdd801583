#include <benchmark/benchmark.h>

#include "base/async/channel.h"
#include "base/async/task.h"

namespace brask {
namespace {

void BM_SpawnAndJoin(benchmark::State& state) {
  for (auto _ : state) spawn([] {}).join();
}
BENCHMARK(BM_SpawnAndJoin)->UseRealTime();

// There and back between two tasks.
void BM_ChannelRoundTrip(benchmark::State& state) {
  Channel<int> there, back;
  const auto task = spawn([&] {
    while (const auto value = there.take()) back.send(*value);
  });
  for (auto _ : state) {
    there.send(1);
    benchmark::DoNotOptimize(back.take());
  }
  there.close();
}
BENCHMARK(BM_ChannelRoundTrip)->UseRealTime();

void BM_WaitThatIsReady(benchmark::State& state) {
  Channel<int> first, second;
  for (auto _ : state) {
    second.send(1);
    benchmark::DoNotOptimize(wait_any(first, second));
  }
}
BENCHMARK(BM_WaitThatIsReady);

}  // namespace
}  // namespace brask
