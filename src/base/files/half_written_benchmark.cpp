/*
 * Times one HalfWritten from making to dropping, with a record kept, as without one it would write
 * nothing.
 */
#include <benchmark/benchmark.h>

#include "base/files/half_written.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

void notes_what_is_half_written(benchmark::State& state) {
  static const TemporaryDirectory directory;
  record_half_written(directory.path());
  for (auto _ : state) const HalfWritten it(directory / ".brask-write-1.tmp");
}
BENCHMARK(notes_what_is_half_written);

}  // namespace
}  // namespace brask
