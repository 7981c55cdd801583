// What the benchmarks have measured: a report for people, and every single search as CSV.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/descriptor.h"

namespace brask::search {

// Who searches, in the order of the report.
enum class Runner {
  quarrix,         // a server that has been running
  rg,              // ripgrep
  worktree_build,  // a server that is started for each search, in a copy with changed files
  worktree,        // one that has been running there
};
std::string_view name_of(Runner runner);

struct Sample {
  double seconds = 0;
  std::optional<std::uint64_t> candidate_docs;  // that a server looked into
  std::uint64_t match_count = 0;                // lines
  bool used_index = true;                       // or the server had to look into all files
};

struct RunnerSummary {
  Runner runner{};
  std::vector<Sample> samples;
  bool is_partial = false;  // had only some of the files, and may find less
  bool tells_candidates = true;
};

struct BenchSummary {
  std::string benchmark;
  std::string target;
  std::string pattern;
  std::vector<RunnerSummary> runners;
};

struct CorpusBuildRecord {
  std::string corpus;
  std::string tokenizer;
  std::uint64_t docs = 0;
  double build_secs = 0;
};

struct BenchReport {
  std::vector<CorpusBuildRecord> builds;
  std::vector<BenchSummary> benchmarks;
};

std::string render_report(const BenchReport& report);

// Times mean nothing unless everybody has found the same, and the index was used. A line for
// every benchmark where that isn't so.
std::string find_faults(const BenchReport& report);

// Each sample is in the file when write_sample() returns. Throws std::system_error.
class RawWriter {
 public:
  // Replaces the file, and makes its directory.
  explicit RawWriter(const std::filesystem::path& path);

  void write_sample(const std::string& benchmark, const std::string& corpus, Runner runner,
                    std::uint64_t iteration, const Sample& sample);

 private:
  Descriptor file_;
};

}  // namespace brask::search
