// What the explorer waits for.
#include <benchmark/benchmark.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "workspaces/files/file_catalog.h"
#include "workspaces/files/list_directory.h"

namespace brask {
namespace {

// Times resolving one request against a catalog of 200 projects, reading the first page of a
// directory with 50,000 files, and building a file tree that reaches its limit. Each benchmark
// prepares its data before its loop, so that only the work inside the loop is measured.
void route_one_request(benchmark::State& state) {
  FileCatalog catalog;
  for (int at = 0; at < 200; ++at) {
    const std::string name = "project-" + std::to_string(at);
    catalog.add(name, {{"rootPath", "/home/user/projects/" + name}, {"workspaceKind", "normal"}},
                false);
  }
  const Json request = {{"path", "/home/user/projects/project-77/src/main.cpp"}};
  for (auto _ : state) benchmark::DoNotOptimize(catalog.resolve(request));
}
BENCHMARK(route_one_request)->Unit(benchmark::kMicrosecond);

void page_of_a_large_directory(benchmark::State& state) {
  const TemporaryDirectory files;
  for (int at = 0; at < 50'000; ++at) std::ofstream(files / std::to_string(at));
  for (auto _ : state) benchmark::DoNotOptimize(list_directory(files.path(), 0, 100));
}
BENCHMARK(page_of_a_large_directory)->Unit(benchmark::kMillisecond);

void tree_of_20000_files(benchmark::State& state) {
  const TemporaryDirectory files;
  for (int folder = 0; folder < 200; ++folder) {
    const auto directory = files / std::to_string(folder);
    std::filesystem::create_directory(directory);
    for (int at = 0; at < 100; ++at) std::ofstream(directory / std::to_string(at));
  }
  // The 200 folders are counted first, which leaves 19,800 of the 20,000 nodes for files. So 198
  // folders are filled, and the last two stay without children.
  for (auto _ : state) benchmark::DoNotOptimize(to_json(build_file_tree(files.path(), 8)));
}
BENCHMARK(tree_of_20000_files)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
