#include <benchmark/benchmark.h>

#include "agent/workspace/only_looking.h"
#include "base/process/environment.h"

namespace brask {
namespace {

// Each line that runs unasked waits for that.
void MakeCage(benchmark::State& state, const char* line) {
  for (auto _ : state) {
    Command command{.program = "sh",
                    .arguments = {"-c", line},
                    .directory = "/",
                    .environment = own_environment()};
    only_let_look(command, "/usr");
    benchmark::DoNotOptimize(command.cage);
  }
}
BENCHMARK_CAPTURE(MakeCage, ForAnyLine, "ls")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(MakeCage, ForGit, "git status")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace brask
