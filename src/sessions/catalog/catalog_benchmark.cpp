/*
 * Measures how long it takes to list, rename and search sessions in a store of 2,000 of them,
 * which lies in a temporary directory. The store is made once, when the first benchmark asks for
 * it, and all share it. So none may change what another measures: the only one that writes gives a
 * session the name that it already has.
 */
#include <benchmark/benchmark.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "sessions/catalog/catalog_page.h"
#include "sessions/catalog/content_search.h"
#include "sessions/store/turn_files.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

// A workspace with more sessions than most people ever have: 120 MB in 6,000 turns.
struct Sessions {
  Sessions() {
    DialogTurnData turn{.turn_id = "t"};
    turn.user_message.content = "Why does the build fail on the second machine?";
    turn.model_rounds.resize(4);
    for (ModelRoundData& round : turn.model_rounds) {
      round.text_items = {{.content = "I'll look at what the linker says, and then at the flags."}};
      // These make up the size: 2,000 sessions of 3 turns with 4 rounds of 5,000 characters are
      // 120 MB.
      round.tool_items = {
          {.tool_name = "Read", .tool_result = ToolResultData{.result = std::string(5000, 'x')}}};
    }
    const auto directory = store.catalog({}).directory;
    for (int at = 0; at < 2000; ++at) {
      last = {.session_id = "session-" + std::to_string(at),
              .session_name = "Plan",
              .custom_metadata = Json(std::string(1500, 'x'))};
      std::filesystem::create_directories(session_turns_dir(directory, last.session_id));
      // Written straight to the disk and not through the store, so paths and records must stay as
      // the store reads them.
      std::ofstream(directory / last.session_id / "metadata.json") << write_record(last);
      turn.session_id = last.session_id;
      for (turn.turn_index = 0; turn.turn_index < 3; ++turn.turn_index) {
        std::ofstream(session_turn_path(directory, last.session_id, turn.turn_index))
            << write_record(turn);
      }
    }
  }

  // The order matters: each of the next two is made from the one before, and the directory is
  // removed last.
  const TemporaryDirectory files;
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionMetadata last;
};

Sessions& sessions() {
  static Sessions sessions;
  return sessions;
}

void lists_a_page(benchmark::State& state) {
  Sessions& all = sessions();
  for (auto _ : state) {
    benchmark::DoNotOptimize(catalog_page(all.store.catalog({}), {}, {}, 20));
  }
}
BENCHMARK(lists_a_page)->Unit(benchmark::kMillisecond);

void lists_all_sessions(benchmark::State& state) {
  Sessions& all = sessions();
  for (auto _ : state) benchmark::DoNotOptimize(all.store.list_sessions({}));
}
BENCHMARK(lists_all_sessions)->Unit(benchmark::kMillisecond);

void renames_a_session(benchmark::State& state) {
  Sessions& all = sessions();
  // Once outside the loop, so that work which only the first call has to do isn't measured.
  all.store.rename_session(all.last.session_id, "Plan", {});
  for (auto _ : state) all.store.rename_session(all.last.session_id, "Plan", {});
}
BENCHMARK(renames_a_session)->Unit(benchmark::kMillisecond);

void searches_all_texts(benchmark::State& state, const char* query) {
  Sessions& all = sessions();
  for (auto _ : state) {
    benchmark::DoNotOptimize(search_session_content({all.store.catalog({})}, query, 40, false));
  }
}
// No text has this word, so no match can end the search early. Real time is measured because CPU
// time would leave out waiting and work on other threads.
BENCHMARK_CAPTURE(searches_all_texts, for_what_nobody_said, "nowhere")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
// Every turn has this word, in each of its four rounds.
BENCHMARK_CAPTURE(searches_all_texts, for_what_is_everywhere, "linker")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace brask
