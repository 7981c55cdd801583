/*
 * Times opening a long history from its file, adding one entry to it, and putting together what a
 * request to the model shows. Each benchmark has a temporary directory of its own and fills its
 * history before the timed loop.
 */
#include <benchmark/benchmark.h>

#include "agent/history/session_tree.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

constexpr auto kChat = ProviderKind::openai_chat;

WireItem item(std::size_t size) {
  return {kChat, {{"role", "user"}, {"content", std::string(size, 'x')}}, DisplayHint{}};
}

// A history of 100 MB, as long sessions have.
void OpenHistory(benchmark::State& state) {
  const TemporaryDirectory directory;
  const auto path = directory / "session.jsonl";
  {
    SessionTree tree = SessionTree::open(path, {});
    for (int at = 0; at < 10'000; ++at) tree.append(item(10'000));
  }
  for (auto _ : state) SessionTree::open(path, {});
  // The rate counts the file as it stands on the disk: 10'000 entries of 10'000 characters, and
  // the JSON around each.
  state.SetBytesProcessed(state.iterations() * std::filesystem::file_size(path));
}
BENCHMARK(OpenHistory)->Unit(benchmark::kMillisecond);

void AppendEntry(benchmark::State& state) {
  const TemporaryDirectory directory;
  SessionTree tree = SessionTree::open(directory / "session.jsonl", {});
  // The history grows with each round, so a cost that depends on its length would show here.
  for (auto _ : state) tree.append(item(1000));
}
BENCHMARK(AppendEntry);

// What each request to the model starts with.
void ActiveItems(benchmark::State& state) {
  const TemporaryDirectory directory;
  SessionTree tree = SessionTree::open(directory / "session.jsonl", {});
  for (int at = 0; at < 2000; ++at) tree.append(item(1000));
  for (auto _ : state) benchmark::DoNotOptimize(tree.active_context(kChat));
}
BENCHMARK(ActiveItems)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace brask
