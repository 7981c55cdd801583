/*
 * Measures in wall time how long it takes to add 1 or 1000 documents of 16 KiB and commit them.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "base/files/temporary_directory.h"
#include "search/index/index_engine.h"

namespace brask::search {
namespace {

void commits_changed_documents(benchmark::State& state) {
  const TemporaryDirectory directory;
  IndexEngine engine({.index_dir = directory.path()});
  const auto text = std::make_shared<const std::string>(16 << 10, 'x');
  for (auto _ : state) {
    for (int file = 0; file < state.range(0); ++file) {
      engine.writer().add_document({{"repository", std::to_string(file)}, text, {}});
    }
    engine.writer().commit();
    state.PauseTiming();
    // Untimed, and needed so that segments don't pile up from one round to the next.
    engine.force_merge(1);
    state.ResumeTiming();
  }
}
BENCHMARK(commits_changed_documents)->Arg(1)->Arg(1000)->UseRealTime();

}  // namespace
}  // namespace brask::search
