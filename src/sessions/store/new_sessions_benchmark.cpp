// How long workers wait for their sessions when many of them begin at once, each in a working tree
// of its own, and the catalogue knows thousands of older ones.
#include <benchmark/benchmark.h>

#include "base/async/task.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "sessions/records/session_files.h"
#include "sessions/store/session_store.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

void BM_ManyNewSessions(benchmark::State& state) {
  TemporaryDirectory directory;
  const auto roots = StorageRoots::from_user_root(directory.path());
  WorkspaceStore workspaces(roots);
  const EventBus events(16);
  {
    ScopeRegistry known;
    for (int at = 0; at < 5000; ++at) {
      const std::string id = "worktree-" + std::to_string(at);
      const std::string path = "/home/someone/.local/share/worktrees/shop/" + id;
      known.by_id[id] = known.by_path["local:" + path] = "home-someone-" + id;
      known.bucket_ids["home-someone-" + id] = id;
      known.bucket_paths["home-someone-" + id] = path;
    }
    write_json_text(roots.user_root / "sessions" / "scopes.json", write_record_pretty(known));
  }
  SessionStore store(workspaces);
  int next = 0;
  for (auto _ : state) {
    TaskGroup<> workers;
    for (int worker = 0; worker < 50; ++worker) {
      const std::string path = directory.path() / "trees" / std::to_string(next++);
      workers.spawn([&, path] { store.create_session({.workspace_path = path}, {}, events); });
    }
    while (!workers.empty()) wait_for(workers.next()).join();
  }
}
BENCHMARK(BM_ManyNewSessions)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace brask
