// What a terminal costs, through the whole program.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "base/files/read_file.h"
#include "dialects.h"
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

void tell_waits(benchmark::State& state, std::vector<std::chrono::duration<double>> waits) {
  std::ranges::sort(waits);
  const auto milliseconds = [&](std::size_t percent) {
    return waits[waits.size() * percent / 100].count() * 1000;
  };
  state.counters["median ms"] = milliseconds(50);
  state.counters["p95 ms"] = milliseconds(95);
}

// From the request with a key to the event that shows it.
void KeyToEcho(benchmark::State& state) {
  Terminal terminal;
  std::vector<std::chrono::duration<double>> waits;
  for (auto _ : state) {
    // Each another one, so that what was shown before isn't taken for it.
    const std::string key(1, static_cast<char>('a' + waits.size() % 26));
    const auto begin = Clock::now();
    terminal.type(key);
    terminal.see(key);
    waits.emplace_back(Clock::now() - begin);
    sleep_for(std::chrono::milliseconds(10));  // nobody types faster
  }
  tell_waits(state, std::move(waits));
}
BENCHMARK(KeyToEcho)->Iterations(300);

// From the model's write to the event that shows it, while a program writes without a pause.
void ChatBesideAFlood(benchmark::State& state) {
  ModelServer model;
  Terminal terminal;
  terminal.daemon.result("set_config",
                         {{"path", "ai.models"}, {"value", JsonArray{kDialects[0].model(model)}}});
  constexpr std::size_t kWords = 100;
  const auto word = [](std::size_t at) { return "<" + std::to_string(at) + ">"; };
  ScriptedReply reply = event_stream();
  for (std::size_t at = 0; at < kWords; ++at) {
    reply.pause(std::chrono::milliseconds(20)).delta({{"content", word(at)}});
  }
  model.reply(reply.finish("stop"));
  std::vector<Clock::time_point> heard;
  for (auto _ : state) {
    terminal.type("tr '\\0' x < /dev/zero\r");
    terminal.see("xxx");
    terminal.daemon.call("start_dialog_turn", {{"sessionId", "s"}, {"userInput", "go"}});
    while (heard.size() < kWords) {
      const Json said = terminal.daemon.event("agentic://text-chunk");
      heard.insert(heard.end(), std::ranges::count(said["text"].text().value_or(""), '>'),
                   Clock::now());
    }
  }
  std::vector<std::chrono::duration<double>> waits;
  for (std::size_t at = 0; at < kWords; ++at)
    waits.emplace_back(heard[at] - model.written(word(at)));
  tell_waits(state, std::move(waits));
}
BENCHMARK(ChatBesideAFlood)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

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
