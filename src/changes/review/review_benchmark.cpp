/*
 * Measures how long it takes to open the records and add one edit, with none or 5,000 edits there
 * already. The records are filled directly and saved once, outside the timed loop, and each round
 * then adds a further edit through record_edit.
 */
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
  // It comes first so that it is destroyed last, after the stores that work in it.
  const TemporaryDirectory files;
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  SessionStore sessions(workspaces);
  ReviewStore reviews(sessions);
  const ReviewScope scope{.workspace_id = "w", .workspace_path = "/w"};
  const EventBus events(32);
  // Spreads the edits over sessions, turns and files: number 1234 falls into session-2, turn 61
  // and file_534.
  const auto edit = [](std::int64_t number) {
    return OperationRecord{
        .session_id = "session-" + std::to_string(number / 500),
        .turn_index = static_cast<std::uint64_t>(number / 20),
        .file_path = "/w/src/module/file_" + std::to_string(number % 700) + ".cpp"};
  };
  {
    OpenReview review = reviews.open(scope);
    for (std::int64_t number = 0; number < state.range(0); ++number) {
      OperationRecord made = edit(number);
      made.operation_id = "op-0123456789abcdef0123456789abcdef";
      made.operation_type = "modify";
      made.tool_name = "Edit";
      made.before = made.after = {true, "blob-0123456789abcdef0123456789abcdef"};
      review.edit(made.session_id).operations.push_back(std::move(made));
    }
    review.save();
  }
  std::vector<double> times;
  // Goes on where the filling ended: with 5,000 on record the first timed edit opens session-10.
  std::int64_t number = state.range(0);
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    OpenReview review = reviews.open(scope);
    FileState before{.exists = true, .content = std::string(10'000, 'x') + "\n"}, after = before;
    *after.content += "line " + std::to_string(number) + "\n";
    record_edit(review, edit(number++), before, after, events);
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
            .count());
  }
  std::ranges::sort(times);
  // The index stays below the size: 200 times give 190, a single one gives 0.
  state.counters["p95_ms"] = times[times.size() * 95 / 100];
}
BENCHMARK(RecordEdit)->Arg(0)->Arg(5'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
