/*
 * Measures how long a store takes to list the 2000 sessions of one workspace and to rename one of
 * them. Both benchmarks share one set of files, built on first use in a temporary directory.
 */
#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "sessions/store/session_store.h"

namespace brask {
namespace {

// A workspace with more sessions than most people ever have.
struct Sessions {
  Sessions() {
    for (int at = 0; at < 2000; ++at) {
      last = store.create_session(
          {}, {.session_name = "Plan", .custom_metadata = Json(std::string(1500, 'x'))}, events);
    }
  }

  const TemporaryDirectory files;
  const EventBus events{32};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionMetadata last;
};

Sessions& sessions() {
  static Sessions sessions;
  return sessions;
}

void lists_sessions(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(sessions().store.list_sessions({}));
}
BENCHMARK(lists_sessions)->Unit(benchmark::kMillisecond);

void renames_a_session(benchmark::State& state) {
  // The title is the one that the session has already, so that each round starts from the same
  // state.
  for (auto _ : state) sessions().store.rename_session(sessions().last.session_id, "Plan", {});
}
BENCHMARK(renames_a_session)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
