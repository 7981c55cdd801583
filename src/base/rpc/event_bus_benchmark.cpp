// What an event costs whoever emits it, and those who hear it.
#include <benchmark/benchmark.h>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"

namespace brask {
namespace {

void BM_Emit(benchmark::State& state) {
  const EventBus bus(4096);
  Watched<bool> stop;
  TaskGroup<> listeners;
  for (int i = 0; i < state.range(0); ++i) {
    // Each listener takes events until `stop` is true, which is index 0 of what it waits for.
    listeners.spawn([events = bus.subscribe(), &stop]() mutable {
      while (wait_any(stop.until(true), events).index() != 0) {
      }
    });
  }
  const Json payload = {{"sessionId", "0f8fad5b-d9cb-469f-a165-70867728950e"}, {"text", "a word "}};
  // The payload goes in by value, so a copy of it is part of the measured time even without
  // listeners.
  for (auto _ : state) bus.emit("agentic://text-chunk", payload);
  state.SetItemsProcessed(state.iterations());
  // Ends the loops, without which the joins below would not return.
  stop.set(true);
  while (!listeners.empty()) wait_for(listeners.next()).join();
}
BENCHMARK(BM_Emit)->Arg(0)->Arg(1)->Arg(5)->UseRealTime();

}  // namespace
}  // namespace brask
