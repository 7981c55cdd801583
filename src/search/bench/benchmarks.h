// The benchmarks: searches, grouped by what they search in.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "search/bench/bench_config.h"

namespace brask::search {

struct Benchmark {
  std::string name;
  std::vector<std::string> patterns;  // each search takes the next one
  bool case_insensitive = false;

  std::string pattern_text() const;  // for people
};

struct BenchTarget {
  std::string name;
  std::filesystem::path path;  // of the directory or file that is searched
  std::filesystem::path storage_root;
  std::string fixture;  // what its copy with changed files is called
  std::vector<Benchmark> benchmarks;
};

// Those that the configuration asks for. Throws AppError when there are none, or when
// something to search in is missing.
std::vector<BenchTarget> select_benchmarks(const BenchConfig& config);

// For names of files: anything but ASCII letters and digits becomes a hyphen.
std::string sanitize_benchmark_name(std::string_view name);

}  // namespace brask::search
