#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "work/jobs/job_output.h"
#include "work/jobs/job_store.h"

namespace brask {
namespace {

void FollowOutput(benchmark::State& state) {
  std::string piece;
  while (piece.size() < 64 * 1024)
    piece += "compiling file number " + std::to_string(piece.size()) + "\n";
  JobLines lines;
  for (auto _ : state) lines.add(JobLines::output, piece);
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(piece.size()));
}
BENCHMARK(FollowOutput);

void ListOldJobs(benchmark::State& state) {
  const TemporaryDirectory files;
  const JobStore store(files.path());
  for (int number = 0; number < state.range(0); ++number) {
    store.save({.id = "job_" + std::to_string(number),
                .command = std::string(200, 'x'),
                .status = BackgroundJobStatus::completed},
               true);
  }
  store.all();
  for (auto _ : state) benchmark::DoNotOptimize(store.all());
}
BENCHMARK(ListOldJobs)->Arg(5000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
