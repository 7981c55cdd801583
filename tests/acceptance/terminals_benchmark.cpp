// What a terminal costs, through the whole program.
#include <benchmark/benchmark.h>

#include "base/files/read_file.h"
#include "running_daemon.h"

namespace brask {
namespace {

struct Terminal {
  RunningDaemon daemon;

  Terminal() {
    daemon.result("terminal_create", {{"sessionId", "t"},
                                      {"shell", "bash"},
                                      {"env", {{"HOME", daemon.files().path().string()}}}});
    type("PS1='ready> '\r");
    see("ready> ");
  }

  void type(const std::string& keys) {
    daemon.call("terminal_write", {{"sessionId", "t"}, {"data", keys}});
  }

  // Gives how much was shown up to a text.
  std::size_t see(std::string_view text) {
    std::size_t shown = 0;
    for (;;) {
      const Json event = daemon.event("terminal_event");
      const auto data = event["payload"]["data"].text().value_or("");
      shown += data.size();
      if (data.find(text) != data.npos) return shown;
    }
  }

  // Of the daemon, in megabytes.
  double memory() {
    const std::string status =
        read_file("/proc/" + std::to_string(daemon.id()) + "/status").value();
    return std::stod(status.substr(status.find("VmRSS:") + 6)) / 1024;
  }
};

// From the request with a key to the event that shows it.
void KeyToEcho(benchmark::State& state) {
  Terminal terminal;
  for (auto _ : state) {
    terminal.type("x");
    terminal.see("x");
  }
}
BENCHMARK(KeyToEcho)->UseRealTime()->Iterations(1)->Repetitions(300)->ReportAggregatesOnly()->Unit(
    benchmark::kMillisecond);

// A hundred megabytes, to an application that reads as fast as it can.
void Flood(benchmark::State& state) {
  Terminal terminal;
  const double before = terminal.memory();
  std::size_t shown = 0;
  for (auto _ : state) {
    terminal.type("head -c 100000000 /dev/zero | tr '\\0' x; echo; echo done=$((1+1))\r");
    shown += terminal.see("done=2");
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(shown));
  state.counters["MB more"] = terminal.memory() - before;
}
BENCHMARK(Flood)->UseRealTime()->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
