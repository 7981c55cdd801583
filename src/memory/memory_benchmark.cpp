/*
 * Measures how long the memory engine takes with many entries: for searching, for the first search
 * of a new engine, for listing and for consolidating. All benchmarks share one set of files in a
 * temporary directory, which memories() writes when it is first asked. Each makes its own engine
 * on these files.
 */
#include <benchmark/benchmark.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "memory/memory_engine.h"

namespace brask {
namespace {

constexpr int kEntries = 20'000;

// As many memories as a few years may bring, in fifty topics.
struct Memories {
  Memories() {
    const auto topics = roots.product_home_dir / "memory/topics";
    std::filesystem::create_directories(topics);
    constexpr std::array kWords{"server", "build",  "deploy", "colour", "invoice", "test",
                                "branch", "review", "cache",  "login",  "Friday",  "customer"};
    std::vector<std::string> files(50);
    for (int entry = 0; entry < kEntries; ++entry) {
      std::string text = "Fact " + std::to_string(entry) + " says that";
      // Spreads the words evenly enough without chance, so that each run has the same texts. Entry
      // 1 begins with words 7, 2 and 9: review, deploy, login. Entry 0 has "server" eight times.
      for (int at = 1; at < 9; ++at)
        text.append(" ").append(kWords[entry * at * 7 % kWords.size()]);
      files[entry % files.size()] += write_fact_line({{.id = "mem_" + std::to_string(entry),
                                                       .title = text,
                                                       .text = text,
                                                       .durability = MemoryDurability::episodic,
                                                       .created_at = "2026-01-01T00:00:00.000Z",
                                                       .updated_at = "2026-01-01T00:00:00.000Z"},
                                                      std::nullopt}) +
                                     "\n";
    }
    for (std::size_t at = 0; at < files.size(); ++at) {
      replace_file(topics / (std::to_string(at) + ".md"), files[at]);
    }
  }
  // Has to stand before `roots`, which is made from its path. Both are ready when the
  // constructor's body writes the files.
  TemporaryDirectory directory;
  const StorageRoots roots = StorageRoots::from_user_root(directory.path());
};

const Memories& memories() {
  static const Memories all;
  return all;
}

void search(benchmark::State& state) {
  MemoryEngine engine(memories().roots);
  const auto view = engine.view(engine.roots_for({}), Hearers::as_chosen());
  // Not measured: what only the first search of an engine has to do stays out of the loop.
  view.search({.query = "server"});
  int at = 0;
  for (auto _ : state) {
    // The growing number makes each query of the loop a new one.
    view.search({.query = "customer invoice " + std::to_string(++at)});
  }
}
BENCHMARK(search)->Unit(benchmark::kMillisecond);

void first_search(benchmark::State& state) {
  for (auto _ : state) {
    // Made inside the loop, so that its construction and its end are measured too.
    MemoryEngine engine(memories().roots);
    engine.view(engine.roots_for({}), Hearers::as_chosen()).search({.query = "server cache"});
  }
}
BENCHMARK(first_search)->Unit(benchmark::kMillisecond);

void list(benchmark::State& state) {
  MemoryEngine engine(memories().roots);
  const auto view = engine.view(engine.roots_for({}), Hearers::as_chosen());
  for (auto _ : state) benchmark::DoNotOptimize(view.list(std::nullopt, false));
}
BENCHMARK(list)->Unit(benchmark::kMillisecond);

void consolidate(benchmark::State& state) {
  MemoryEngine engine(memories().roots);
  const auto view = engine.view(engine.roots_for({}), Hearers::as_chosen());
  for (auto _ : state) view.consolidate(MemoryScope::global);
}
// Just one iteration, since a second would start from what the first has left. It is registered
// last because it works on the files that the others read.
BENCHMARK(consolidate)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
}  // namespace brask
