// Searching files without an index.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>

#include "base/files/temporary_directory.h"
#include "workspaces/search/file_search.h"

namespace brask {
namespace {

// 10,000 files of 8 KB, or what BRASK_SEARCH_ROOT names.
class Files {
 public:
  // Made before the timing loop, so writing the files isn't measured.
  Files() {
    if (const char* chosen = std::getenv("BRASK_SEARCH_ROOT")) {
      root = chosen;
      // The temporary directory exists by now but stays empty, since `root` no longer points to
      // it.
      return;
    }
    // The line has 53 bytes, so the loop stops after 151 of them, with 8003 bytes.
    std::string text;
    while (text.size() < 8000) text += "  if (value == nullptr) return find_next(value, 17);\n";
    for (int folder = 0; folder < 100; ++folder) {
      std::filesystem::create_directory(made_ / std::to_string(folder));
      for (int at = 0; at < 100; ++at) {
        std::ofstream(made_ / std::to_string(folder) / std::to_string(at)) << text;
      }
    }
  }

 private:
  // Has to stay above `root`, whose initializer calls made_.path(); members are initialized in the
  // order of their declaration.
  const TemporaryDirectory made_;

 public:
  std::filesystem::path root = made_.path();
};

void search(benchmark::State& state, FileHits (*find)(const FileSearch&, const std::atomic<bool>&),
            const char* pattern, MatchRules rules) {
  const Files files;
  const std::atomic<bool> stop = false;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        find({.root = files.root, .pattern = pattern, .rules = rules, .limit = 2000}, stop));
  }
}
// Neither pattern occurs in the names or texts made above, so the limit of 2000 never ends a
// search of them early.
BENCHMARK_CAPTURE(search, names, search_names, "none_of_them", {})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(search, names_by_expression, search_names, "none_\\w+m", {.is_regex = true})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(search, contents, search_contents, "none_of_them", {})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(search, expression, search_contents, "none_\\w+m", {.is_regex = true})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
