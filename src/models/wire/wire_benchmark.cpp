/*
 * Measures how fast call_model reads a streamed chat reply of 100,000 small events from a local
 * server, reported as events per second.
 */
#include <benchmark/benchmark.h>

#include "models/engine_settings.h"
#include "models/wire/model_call.h"
#include "models/wire/test_model.h"

namespace brask {
namespace {

// A long reply, word by word. The server's side of the work runs on another core.
void BM_TextDeltas(benchmark::State& state) {
  constexpr int kDeltas = 100'000;
  std::string stream;
  for (int i = 0; i < kDeltas; ++i) {
    stream += TestModel::event(
        R"({"id":"chatcmpl-1","object":"chat.completion.chunk","created":1700000000,"model":"m",)"
        R"("choices":[{"index":0,"delta":{"content":" word"},"finish_reason":null}]})");
  }
  // Built once, outside the measured loop. Its single answer is also the last one, so it serves
  // the request of each round.
  TestModel model({TestModel::streams(stream + TestModel::end())});
  const EngineSettings config = model.config();
  std::size_t heard = 0;
  for (auto _ : state) {
    call_model({.config = config, .input = {}, .tools = {}, .on_event = [&](const auto& event) {
                  heard += event.text.size();
                }});
  }
  benchmark::DoNotOptimize(heard);
  state.SetItemsProcessed(kDeltas * state.iterations());
}
// Real time, since the measured thread also waits for the server, and its processor time would
// leave that out.
BENCHMARK(BM_TextDeltas)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
