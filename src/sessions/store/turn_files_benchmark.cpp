// Writing and reading the history of a long session: 100 MB in 200 turns.
#include <benchmark/benchmark.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/store/turn_files.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

// Each round has about 8,000 + 6,000 + 800 + 400 bytes of text, so 30 of them make some 456,000. A
// result stays below 128 KiB and the turn below 2 MiB: the limits are measured on every write, but
// nothing is cut. The umlauts and quotation marks make the JSON writer and reader work on more
// than plain letters.
DialogTurnData long_turn(std::uint64_t index) {
  std::string source;
  while (source.size() < 8000) source += "  if (path.empty()) return \"größer\";\n";
  DialogTurnData turn{.turn_id = "turn", .turn_index = index, .session_id = "s"};
  turn.model_rounds.resize(30);
  for (ModelRoundData& round : turn.model_rounds) {
    round = {.id = "round", .turn_id = "turn", .status = "completed"};
    round.thinking_items = {{.id = "thought", .content = source.substr(0, 800)}};
    round.text_items = {{.id = "text", .content = source.substr(0, 400)}};
    ToolItemData item{.id = "call", .tool_name = "Read"};
    item.tool_call.input = {{"path", "src/main.cpp"}, {"offset", 1}};
    item.tool_result = ToolResultData{.result = {{"content", source}, {"lines", 230}},
                                      .success = true,
                                      .result_for_assistant = source.substr(0, 6000)};
    round.tool_items = {item};
  }
  return turn;
}

// Writes all turns once, so that the files exist before anything is timed, and adds up their sizes
// for the rates.
struct Session {
  Session() {
    for (std::uint64_t index = 0; index < 200; ++index) {
      turns.push_back(long_turn(index));
      write_session_turn(directory.path(), turns.back());
      bytes += std::filesystem::file_size(session_turn_path(directory.path(), "s", index));
    }
  }
  TemporaryDirectory directory;
  std::vector<DialogTurnData> turns;
  std::uintmax_t bytes = 0;
};

Session& session() {
  // The library may call a benchmark several times to find the number of iterations. Being static,
  // the history is built once and shared by writing and reading.
  static Session session;
  return session;
}

void BM_WriteHistory(benchmark::State& state) {
  Session& it = session();
  for (auto _ : state) {
    // The usual path of each turn exists by now, so no directory is searched for another name.
    // Each turn is handed back by the call and can be written again.
    for (DialogTurnData& turn : it.turns) write_session_turn(it.directory.path(), turn);
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * it.bytes));
}
// Waiting for the disk takes no processor time, so the rate has to come from the clock.
BENCHMARK(BM_WriteHistory)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_ReadHistory(benchmark::State& state) {
  const Session& it = session();
  for (auto _ : state) {
    benchmark::DoNotOptimize(read_all_session_turns(it.directory.path(), "s"));
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * it.bytes));
}
BENCHMARK(BM_ReadHistory)->Unit(benchmark::kMillisecond)->UseRealTime();

// What a window needs that opens a session: 20 turns of 2,000.
void BM_OpenSession(benchmark::State& state) {
  const TemporaryDirectory directory;
  const WorkspaceStore workspaces(StorageRoots::from_user_root(directory.path()));
  SessionStore store(workspaces);
  SessionTurns turns(store);
  const EventBus events{64};
  DialogTurnData turn{.turn_id = "first", .session_id = "s"};
  // Saving one turn creates the session, whose directory the lines below need.
  turns.save(turn, {}, events);
  const auto sessions = *store.find_directory("s", {});
  turn = long_turn(0);
  turn.model_rounds.resize(2);
  for (turn.turn_index = 1; turn.turn_index < 2000; ++turn.turn_index) {
    turn.turn_id = std::to_string(turn.turn_index);
    // These files are only preparation, so they do without the search and the atomic replacement
    // of write_session_turn().
    std::ofstream(session_turn_path(sessions, "s", turn.turn_index)) << write_record(turn);
  }
  // The first call stays outside the timing, which therefore shows what a repeated one costs.
  turns.load_window("s", {}, LastTurns{20});
  for (auto _ : state) {
    benchmark::DoNotOptimize(turns.load_window("s", {}, LastTurns{20}));
  }
}
BENCHMARK(BM_OpenSession)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace brask
