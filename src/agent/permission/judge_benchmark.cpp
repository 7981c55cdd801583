#include <benchmark/benchmark.h>

#include <fstream>

#include "agent/permission/judge.h"
#include "agent/workspace/local_workspace.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// While somebody waits for what the search finds, each file is compared with each rule.
void SearchLargeProject(benchmark::State& state) {
  const TemporaryDirectory project;
  for (int module = 0; module < 400; ++module) {
    const auto directory = project / "modules" / std::to_string(module) / "src";
    std::filesystem::create_directories(directory);
    for (int file = 0; file < 100; ++file) {
      std::ofstream(directory / ("file" + std::to_string(file) + ".cpp"));
    }
  }
  const PermissionRuleLists rules = {{{"Read", ".env", PermissionEffect::deny},
                                      {"Read", "*.pem", PermissionEffect::ask},
                                      {"Read", "~/private", PermissionEffect::deny}}};
  const auto workspace = std::make_shared<LocalWorkspacePort>(project.path());
  for (auto _ : state) {
    RealPaths paths(workspace);
    benchmark::DoNotOptimize(judge({.mode = DaemonPermissionMode::auto_approve, .rules = rules},
                                   "ExecCommand", {ExecShellIntent{"rg WORD", ""}}, {}, paths));
  }
}
BENCHMARK(SearchLargeProject)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
