#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "base/files/temporary_directory.h"
#include "changes/review/change_recorder.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

// One more edit, with as many on record as the argument says.
void RecordEdit(benchmark::State& state) {
  const TemporaryDirectory files;
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  SessionStore sessions(workspaces);
  ReviewStore reviews(sessions);
  const ReviewScope scope{.workspace_id = "w", .workspace_path = "/w"};
  const EventBus events(32);
  const auto edit = [](std::int64_t number) {
    const std::string line = "line " + std::to_string(number) + "\n";
    return Edit{.session_id = "session-" + std::to_string(number / 500),
                .turn_index = static_cast<std::uint64_t>(number / 20),
                .file_path = "/w/src/module/file_" + std::to_string(number % 700) + ".cpp",
                .before = {.exists = true, .content = std::string(10'000, 'x') + "\n"},
                .after = {.exists = true, .content = std::string(10'000, 'x') + "\n" + line}};
  };
  {
    OpenReview review = reviews.open(scope);
    for (std::int64_t number = 0; number < state.range(0); ++number) {
      const Edit made = edit(number);
      SessionEdits& session = review.edit(made.session_id);
      session.operations.push_back({.operation_id = "op-0123456789abcdef0123456789abcdef",
                                    .session_id = made.session_id,
                                    .turn_index = made.turn_index,
                                    .file_path = made.file_path,
                                    .operation_type = "modify",
                                    .tool_name = "Edit",
                                    .before = {true, "blob-0123456789abcdef0123456789abcdef"},
                                    .after = {true, "blob-0123456789abcdef0123456789abcdef"}});
    }
    review.save();
  }
  std::vector<double> times;
  std::int64_t number = state.range(0);
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    OpenReview review = reviews.open(scope);
    record_edit(review, edit(number++), events);
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
            .count());
  }
  std::ranges::sort(times);
  state.counters["p95_ms"] = times[times.size() * 95 / 100];
}
BENCHMARK(RecordEdit)->Arg(0)->Arg(5'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
