#include <benchmark/benchmark.h>

#include <fstream>
#include <string>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

void replaces_a_file(benchmark::State& state) {
  const TemporaryDirectory directory;
  const std::string text(static_cast<std::size_t>(state.range(0)), 'x');
  for (auto _ : state) replace_file(directory / "state.json", text);
}
BENCHMARK(replaces_a_file)->Arg(1 << 10)->Arg(1 << 20)->UseRealTime();

// The same steps without the sync: what a disk that is slow to answer costs.
void renames_without_sync(benchmark::State& state) {
  const TemporaryDirectory directory;
  const std::string text(static_cast<std::size_t>(state.range(0)), 'x');
  for (auto _ : state) {
    std::ofstream(directory / "temporary") << text;
    std::filesystem::rename(directory / "temporary", directory / "state.json");
  }
}
BENCHMARK(renames_without_sync)->Arg(1 << 10)->Arg(1 << 20)->UseRealTime();

}  // namespace
}  // namespace brask
