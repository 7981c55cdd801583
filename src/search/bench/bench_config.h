// BenchConfig: what `quarrix bench` measures, and how.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "search/commands/build_command.h"
#include "search/commands/command_line.h"
#include "search/workspace/build_config.h"

namespace brask::search {

enum class BenchCacheArg { warm, cold };
constexpr auto words(BenchCacheArg) { return std::array{"warm", "cold"}; }

enum class BenchQueryArg { same, trace };
constexpr auto words(BenchQueryArg) { return std::array{"same", "trace"}; }

enum class BenchSwitch { on, off };
constexpr auto words(BenchSwitch) { return std::array{"true", "false"}; }

struct BenchConfig {
  std::filesystem::path suite_dir;    // holds the corpora, and gets indexes and fixtures
  std::optional<std::string> filter;  // only benchmarks with this in their names

  // A repository to search instead of the corpora, and what for.
  std::optional<std::filesystem::path> repo;
  std::vector<std::string> patterns;
  std::optional<std::string> name;
  bool case_insensitive = false;

  TokenizerArg tokenizer = TokenizerArg::sparse_ngram;
  CorpusArg corpus_mode = CorpusArg::ignore;
  BenchCacheArg cache_mode = BenchCacheArg::warm;
  BenchQueryArg query_mode = BenchQueryArg::trace;
  std::uint64_t warmup_iter = 1;
  std::uint64_t bench_iter = 3;
  std::uint64_t top_k_tokens = 6;
  BenchSwitch compare_rg = BenchSwitch::on;
  bool compare_worktree = false;                       // also search a copy with changed files
  std::optional<std::uint64_t> worktree_sample_files;  // that it has; without this, all
  std::uint64_t worktree_dirty_files = 1;
  bool rebuild = false;
  std::optional<std::filesystem::path> raw_output;
  std::optional<std::string> cold_hook;  // a shell command to run before each cold search

  void list(OptionList& options);

  // Throws AppError for options that don't go together.
  void check() const;

  // How a repository is indexed for its benchmarks. Both paths become absolute.
  BuildConfig build_config(const std::filesystem::path& repo,
                           const std::filesystem::path& storage_root) const;
};

}  // namespace brask::search
