/*
 * Measures what tasks and the ways between them cost: the memory of a sleeping task, starting and
 * joining, round trips through channels and pipes, a wait that needn't sleep, and waking many
 * receivers. In the round trips an echo task sends back what the timed loop sends, until the way
 * there is closed. It is declared after its channels or pipes, and so ends before they go.
 */
#include <benchmark/benchmark.h>

#include <fstream>
#include <string>

#include "base/async/broadcast.h"
#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {
namespace {

// The process's resident memory in KiB.
double resident() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    // The line looks like "VmRSS:   5120 kB"; stod() skips the blanks and stops at the unit.
    if (line.starts_with("VmRSS:")) return std::stod(line.substr(6));
  }
  return 0;
}

// First of all, while no idle threads are left from others.
void BM_MemoryOfParkedTasks(benchmark::State& state) {
  constexpr int kTasks = 300;
  for (auto _ : state) {
    const double before = resident();
    TaskGroup<> tasks;
    Watched<int> parked;
    for (int i = 0; i < kTasks; ++i) {
      tasks.spawn([&] {
        parked.update([](int& count) { ++count; });
        sleep_for(Duration::max());
      });
    }
    // Memory is read only once all 300 have run and been counted; a growth of 6000 KiB then gives
    // 20 for each.
    wait_for(parked.until(kTasks));
    state.counters["KiB_each"] = (resident() - before) / kTasks;
  }
}
BENCHMARK(BM_MemoryOfParkedTasks)->Iterations(1)->Unit(benchmark::kMillisecond);

void BM_SpawnAndJoin(benchmark::State& state) {
  for (auto _ : state) spawn([] {}).join();
}
// Much of the work is done in another thread, which the CPU time of this one would leave out.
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

void BM_PipeRoundTrip(benchmark::State& state) {
  auto there = make_pipe(), back = make_pipe();
  char byte = 'x';
  const auto task = spawn([&] {
    char got;
    while (read_some(there.read.get(), {&got, 1}) == 1) write_all(back.write.get(), {&got, 1});
  });
  for (auto _ : state) {
    write_all(there.write.get(), {&byte, 1});
    read_some(back.read.get(), {&byte, 1});
  }
  // Without a writer the pipe is at its end: the echo task reads no byte, and its loop stops.
  there.write.close();
}
BENCHMARK(BM_PipeRoundTrip)->UseRealTime();

void BM_WaitThatIsReady(benchmark::State& state) {
  Channel<int> first, second;
  for (auto _ : state) {
    // Sent before the wait, which so finds a value and needn't sleep.
    second.send(1);
    benchmark::DoNotOptimize(wait_any(first, second));
  }
}
BENCHMARK(BM_WaitThatIsReady);

// Receivers that sleep between the values, as most do.
void BM_BroadcastSend(benchmark::State& state) {
  const Broadcast<int> sender(4096);
  TaskGroup<> receivers;
  for (int i = 0; i < state.range(0); ++i) {
    receivers.spawn([receiver = sender.subscribe()]() mutable {
      // Doesn't look for Closed: the sender is declared before the group and outlives these tasks.
      for (;;) wait_for(receiver);
    });
  }
  for (auto _ : state) sender.send(1);
}
BENCHMARK(BM_BroadcastSend)->Arg(0)->Arg(1)->Arg(5)->UseRealTime();

// One value that 300 tasks wait for, until all have seen it.
void BM_WakeACrowd(benchmark::State& state) {
  constexpr int kCrowd = 300;
  Watched<int> round, seen;
  TaskGroup<> crowd;
  for (int i = 0; i < kCrowd; ++i) {
    crowd.spawn([&] {
      for (int last = 0;;) {
        // Each task remembers the round it saw last and so counts once for each: seen goes to 300,
        // 600, 900.
        last = wait_for(round.until([last](int now) { return now > last; }));
        seen.update([](int& count) { ++count; });
      }
    });
  }
  int expected = 0;
  for (auto _ : state) {
    round.update([](int& now) { ++now; });
    expected += kCrowd;
    wait_for(seen.until(expected));
  }
}
BENCHMARK(BM_WakeACrowd)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace brask
