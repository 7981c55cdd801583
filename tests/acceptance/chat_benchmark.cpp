// What a conversation costs, through the whole program.
#include <benchmark/benchmark.h>

#include <fstream>
#include <optional>

#include "base/files/read_file.h"
#include "dialects.h"
#include "running_daemon.h"

namespace brask {
namespace {

struct Chat {
  ModelServer model;
  RunningDaemon daemon;

  explicit Chat(const Dialect& dialect = kDialects[0]) {
    daemon.result("set_config",
                  {{"path", "ai.models"}, {"value", JsonArray{dialect.model(model)}}});
    daemon.result("set_config", {{"path", "ai.max_rounds"}, {"value", 500}});
  }

  void ask() { daemon.call("start_dialog_turn", {{"sessionId", "s"}, {"userInput", "go"}}); }
  void wait_for_end() { daemon.event("agentic://dialog-turn-completed"); }

  // Of the daemon, in megabytes.
  double memory() {
    const std::string status =
        read_file("/proc/" + std::to_string(daemon.id()) + "/status").value();
    return std::stod(status.substr(status.find("VmRSS:") + 6)) / 1024;
  }
};

// From the model's write to the line that the application reads, in each dialect.
void FirstText(benchmark::State& state) {
  const Dialect& dialect = kDialects[state.range(0)];
  state.SetLabel(dialect.provider);
  Chat chat(dialect);
  for (auto _ : state) {
    chat.model.reply(dialect.say({.text = {"word"}}));
    chat.ask();
    chat.daemon.event("agentic://text-chunk");
    const std::chrono::duration<double> took = Clock::now() - chat.model.written("word");
    state.SetIterationTime(took.count());
    chat.wait_for_end();
  }
}
BENCHMARK(FirstText)
    ->DenseRange(0, 3)
    ->UseManualTime()
    ->Iterations(1)
    ->Repetitions(20)
    ->ReportAggregatesOnly();

// A reply in many pieces: the time of each must not grow with their number.
void TextChunks(benchmark::State& state) {
  Chat chat;
  ScriptedReply reply = event_stream();
  std::string events;
  for (int at = 0; at < state.range(0); ++at) {
    events += R"(data: {"choices":[{"index":0,"delta":{"content":"word "}}]})"
              "\n\n";
  }
  reply.chunk(events).finish("stop");
  double heard = 0;
  for (auto _ : state) {
    chat.model.reply(reply);
    chat.ask();
    for (;;) {
      const Json line = chat.daemon.next();
      const auto name = line["params"]["event"].text();
      heard += name == "agentic://text-chunk";
      if (name == "agentic://dialog-turn-completed") break;
    }
  }
  state.counters["heard"] = heard;
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(TextChunks)->Arg(1000)->Arg(10'000)->Arg(100'000)->Iterations(1)->UseRealTime();

// Rounds of one turn, each with a call and its result.
void Rounds(benchmark::State& state) {
  Chat chat;
  for (auto _ : state) {
    for (int turn = 0; turn < state.range(0) / 250; ++turn) {
      for (int round = 0; round < 249; ++round) {
        chat.model.reply(tool_call("c" + std::to_string(round), "Ls", JsonObject()));
      }
      chat.model.reply(text({"done"}));
      chat.ask();
      chat.wait_for_end();
    }
  }
  state.counters["MB"] = chat.memory();
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Rounds)->Arg(250)->Arg(1000)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// From the last words of a turn to the request of the prompt that waited for its end.
void NextQueuedPrompt(benchmark::State& state) {
  Chat chat;
  for (auto _ : state) {
    chat.model.reply(event_stream()
                         .pause(std::chrono::milliseconds(50))
                         .delta({{"content", "first"}})
                         .finish("stop")
                         .end());
    chat.model.reply(text({"second"}));
    chat.ask();
    chat.model.request();
    chat.daemon.result("brask_turn_enqueue_or_steer",
                       {{"sessionId", "s"}, {"content", "next"}, {"mode", "queue"}});
    const std::chrono::duration<double> took =
        chat.model.request().at - chat.model.written("[DONE]");
    state.SetIterationTime(took.count());
    chat.wait_for_end();
    chat.wait_for_end();
  }
}
BENCHMARK(NextQueuedPrompt)
    ->UseManualTime()
    ->Iterations(1)
    ->Repetitions(20)
    ->ReportAggregatesOnly();

// What sessions cost that nobody speaks to, each after one turn.
void IdleSessions(benchmark::State& state) {
  Chat chat;
  const double before = chat.memory();
  for (auto _ : state) {
    for (int at = 0; at < state.range(0); ++at) {
      chat.model.reply(text({"Yes."}));
      chat.daemon.call("start_dialog_turn",
                       {{"sessionId", "s" + std::to_string(at)}, {"userInput", "go"}});
      chat.wait_for_end();
    }
  }
  state.counters["MB"] = chat.memory();
  state.counters["more"] = chat.memory() - before;
}
BENCHMARK(IdleSessions)->Arg(32)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
