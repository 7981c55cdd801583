// What the desktop shell feels of the daemon.
#include <benchmark/benchmark.h>

#include "running_daemon.h"

namespace brask {
namespace {

// The daemon starts outside the loop, so that what is timed is one round trip to a process that
// already runs.
void BM_Ping(benchmark::State& state) {
  RunningDaemon daemon;
  for (auto _ : state) daemon.result("daemon_ping");
}
// Measured in real time, as the work is done in another process, whose CPU time this one's doesn't
// include.
BENCHMARK(BM_Ping)->Iterations(10'000)->UseRealTime();

// All sent at once, as a shell does that doesn't wait for each answer.
void BM_PingInBulk(benchmark::State& state) {
  RunningDaemon daemon;
  // The greeting has to go first, or the loop would take it for an answer and stay one line
  // behind.
  daemon.next();
  std::string lines;
  for (int i = 0; i < 100; ++i) {
    lines += R"({"jsonrpc":"2.0","id":"1","method":"daemon_ping"})"
             "\n";
  }
  for (auto _ : state) {
    daemon.send(lines);
    // Answers are counted, not matched, as all the requests have the same id.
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
  // The temporary ends within the iteration, so whatever its destructor does is timed too.
  for (auto _ : state) RunningDaemon().next();
}
BENCHMARK(BM_StartToReady)->UseRealTime()->Unit(benchmark::kMillisecond);

// While a write is under way all the time.
void BM_GetConfigBesideAWriter(benchmark::State& state, const char* path) {
  RunningDaemon daemon;
  JsonArray models;
  // The request bodies alone come to 200 * 500 = 100,000 characters, which "ai.models" has to
  // bring back and "n" doesn't.
  for (int i = 0; i < 200; ++i) {
    models.push_back({{"id", "model-" + std::to_string(i)},
                      {"name", "Model"},
                      {"provider", "openai"},
                      {"base_url", "https://models.example/v1"},
                      {"enabled", true},
                      {"custom_request_body", std::string(500, ' ')}});
  }
  daemon.result("set_config", {{"path", "ai.models"}, {"value", models}});
  std::string write = daemon.call("set_config", {{"path", "n"}, {"value", 0}});
  for (auto _ : state) {
    const std::string id = daemon.call("get_config", {{"path", path}});
    // Reads up to its own answer. If the write's answer comes first, the next write is sent at
    // once; if not, a later iteration finds it, as its id is kept outside the loop.
    for (Json line = daemon.next(); line["id"].text() != id; line = daemon.next()) {
      if (line["id"].text() == write) {
        write = daemon.call("set_config", {{"path", "n"}, {"value", 0}});
      }
    }
  }
}
BENCHMARK_CAPTURE(BM_GetConfigBesideAWriter, one_value, "n")->UseRealTime();
BENCHMARK_CAPTURE(BM_GetConfigBesideAWriter, all_models, "ai.models")->UseRealTime();

}  // namespace
}  // namespace brask
