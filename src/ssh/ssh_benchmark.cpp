/*
 * Measures reads over a connection to a test machine: one file of 4000 bytes again and again, and
 * a command that puts out 60 million bytes. Connecting and writing the file happen before the
 * loops and aren't timed.
 */
#include <benchmark/benchmark.h>

#include "ssh/remote_files.h"
#include "ssh/test_machine.h"

namespace brask {
namespace {

// Small files, one after the other, as an agent reads them.
void read_small_files(benchmark::State& state) {
  const TestMachine machine;
  SshConnections connections(StorageRoots::from_user_root(machine.files.path()));
  machine.connect(connections);
  const RemoteFiles files(connections.target("c1"));
  files.write(machine.files / "small", std::string(4000, 'x'));
  for (auto _ : state) benchmark::DoNotOptimize(files.read(machine.files / "small"));
}
BENCHMARK(read_small_files)->Unit(benchmark::kMillisecond);

void read_60_megabytes(benchmark::State& state) {
  const TestMachine machine;
  // The storage lies in the machine's own directory, so the machine is declared first and
  // destroyed last.
  SshConnections connections(StorageRoots::from_user_root(machine.files.path()));
  machine.connect(connections);
  const CommandTarget there = connections.target("c1");
  for (auto _ : state) {
    benchmark::DoNotOptimize(there.run("head -c 60000000 /dev/zero").text.size());
  }
}
BENCHMARK(read_60_megabytes)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
