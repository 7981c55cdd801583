// What the desktop shell feels of the daemon.
#include <benchmark/benchmark.h>

#include "running_daemon.h"

namespace brask {
namespace {

void BM_Ping(benchmark::State& state) {
  RunningDaemon daemon;
  for (auto _ : state) daemon.result("daemon_ping");
}
BENCHMARK(BM_Ping)->Iterations(10'000)->UseRealTime();

// All sent at once, as a shell does that doesn't wait for each answer.
void BM_PingInBulk(benchmark::State& state) {
  RunningDaemon daemon;
  daemon.next();
  std::string lines;
  for (int i = 0; i < 100; ++i) {
    lines += R"({"jsonrpc":"2.0","id":"1","method":"daemon_ping"})"
             "\n";
  }
  for (auto _ : state) {
    daemon.send(lines);
    for (int i = 0; i < 100; ++i) daemon.next();
  }
  state.SetItemsProcessed(state.iterations() * 100);
}
BENCHMARK(BM_PingInBulk)->UseRealTime();

void BM_CommandOnATask(benchmark::State& state) {
  RunningDaemon daemon;
  for (auto _ : state) daemon.result("get_app_version");
}
BENCHMARK(BM_CommandOnATask)->UseRealTime();

void BM_StartToReady(benchmark::State& state) {
  for (auto _ : state) RunningDaemon().next();
}
BENCHMARK(BM_StartToReady)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
