/*
 * Measures each benchmark of each target with every runner that the configuration asks for.
 * prepare() builds or reuses the index and sets up the files; run_benchmark() then makes a
 * BenchmarkRun, whose with_...() methods hand a search to measure(), which does the warmup and
 * takes the time. All targets are prepared before the first measurement, so one that can't be used
 * fails before any time is spent on measuring. Caches are emptied between searches, outside the
 * measured time.
 */
#include "search/bench/run_benchmarks.h"

#include <functional>
#include <utility>

#include "base/async/deadline.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "search/bench/bench_daemon.h"
#include "search/bench/benchmarks.h"
#include "search/bench/dirty_worktree.h"
#include "search/bench/ripgrep.h"
#include "search/index/app_error.h"
#include "search/workspace/git_workspace.h"

namespace brask::search {

namespace {

double seconds_since(Deadline start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// One benchmark on one target. It keeps references, so configuration, target and benchmark have to
// outlive it; raw may be null, and then no samples are written.
class BenchmarkRun {
 public:
  BenchmarkRun(const BenchConfig& config, RawWriter* raw, const BenchTarget& target,
               const Benchmark& benchmark)
      : config_(config), raw_(raw), target_(target), benchmark_(benchmark) {}

  // With a server that has been running.
  RunnerSummary with_server(Runner runner, const BenchRepo& repo) {
    // Serves the warmup and all samples, so its start is in none of the times.
    BenchDaemon server(repo);
    return measure(runner, repo, [&](const std::string& pattern) { return ask(server, pattern); });
  }

  // The time of a search includes that of a server's start and end.
  RunnerSummary with_new_servers(Runner runner, const BenchRepo& repo) {
    return measure(runner, repo, [&](const std::string& pattern) {
      // Lives within the callback: its destructor runs before measure() reads the clock again,
      // which puts start and end into the sample.
      BenchDaemon server(repo);
      return ask(server, pattern);
    });
  }

  RunnerSummary with_ripgrep(const BenchRepo& repo) {
    return measure(Runner::rg, repo, [&](const std::string& pattern) {
      return Sample{.match_count = count_with_ripgrep(repo, benchmark_, pattern)};
    });
  }

 private:
  // Gives everything but the time.
  using Search = std::function<Sample(const std::string& pattern)>;

  Sample ask(BenchDaemon& server, const std::string& pattern) const {
    return server.count(pattern, benchmark_.case_insensitive, config_.top_k_tokens);
  }

  RunnerSummary measure(Runner runner, const BenchRepo& repo, const Search& search) {
    const auto& patterns = benchmark_.patterns;
    // The patterns take turns: with two of them, three rounds use 0, 1, 0. There must be at least
    // one, or the remainder divides by zero. Warmup counts are dropped, but a search that throws
    // here still ends the run.
    for (std::uint64_t i = 0; i < config_.warmup_iter; ++i) {
      prepare_cache(runner, repo);
      search(patterns[i % patterns.size()]);
    }
    RunnerSummary summary{.runner = runner, .is_partial = repo.is_sample};
    // Counts from 0 again, so the first sample has the first pattern, however long the warmup was.
    for (std::uint64_t i = 0; i < config_.bench_iter; ++i) {
      prepare_cache(runner, repo);
      // Started after prepare_cache(), which may run a slow hook.
      const Deadline start = Clock::now();
      Sample sample = search(patterns[i % patterns.size()]);
      sample.seconds = seconds_since(start);
      // Written after the time is taken, so that output doesn't slow a sample.
      if (raw_) raw_->write_sample(benchmark_.name, target_.name, runner, i, sample);
      summary.samples.push_back(sample);
    }
    return summary;
  }

  void prepare_cache(Runner runner, const BenchRepo& repo) const {
    if (config_.cache_mode == BenchCacheArg::warm) return;
    drop_from_cache(repo.cached_files);
    // rg doesn't read the index, so there it can stay in the cache.
    if (runner != Runner::rg) drop_from_cache(repo.cached_index);
    if (!config_.cold_hook) return;
    // Runs before each cold search, warmup included: two runners with one warmup and three samples
    // each make eight runs.
    const Output output = run({.program = "sh", .arguments = {"-c", *config_.cold_hook}});
    if (!output.status.success()) {
      throw bad_index(fill_in("the cold hook failed: {}", trim(output.errors)));
    }
  }

  const BenchConfig& config_;
  RawWriter* const raw_;
  const BenchTarget& target_;
  const Benchmark& benchmark_;
};

// A target whose benchmarks can run.
struct Prepared {
  // Refers to an element of the list in run_benchmarks(), which has to stay where it is while this
  // is in use.
  const BenchTarget& target;
  BenchRepo repo;
  std::optional<BenchRepo> worktree;
};

Prepared prepare(const BenchConfig& config, const BenchTarget& target,
                 std::vector<CorpusBuildRecord>& builds) {
  namespace fs = std::filesystem;
  // Throws when the path doesn't exist. Links are resolved first, since the relative path below is
  // worked out from the text alone.
  const fs::path path = fs::canonical(target.path);
  // A target may be a single file; the search for the repository then begins in its directory.
  const fs::path root =
      GitWorkspace::discover(fs::is_directory(path) ? path : path.parent_path()).repo_root;
  BenchRepo repo{.build = config.build_config(root, target.storage_root)};
  // "/r/sub" in "/r" gives "sub". For the root itself the target stays empty, and
  // count_with_ripgrep() searches ".".
  if (path != root) repo.target = path.lexically_relative(root);

  const Deadline start = Clock::now();
  const auto built = base_index(repo.build).build({.force_rebuild = config.rebuild});
  // Only a real build is recorded, so a reused index leaves no build time in the report.
  if (!built.reused) {
    builds.push_back({.corpus = target.name,
                      .tokenizer = repo.build.tokenizer_name(),
                      .docs = built.document_count,
                      .build_secs = seconds_since(start)});
  }
  BenchFiles files = list_files(repo.build);
  if (config.cache_mode == BenchCacheArg::cold) search_cold(repo, files.searched, target.name);
  exclude_from_ripgrep(repo, files.others);
  // repo is moved from here, so what follows has to use prepared.repo. The list of searched files
  // is given away last, after search_cold() has read it.
  Prepared prepared{target, std::move(repo), {}};
  if (config.compare_worktree) {
    prepared.worktree =
        prepare_dirty_worktree(config, target, prepared.repo, std::move(files.searched));
  }
  return prepared;
}

BenchSummary run_benchmark(const BenchConfig& config, RawWriter* raw, const Prepared& prepared,
                           const Benchmark& benchmark) {
  const auto& [target, repo, worktree] = prepared;
  BenchmarkRun run(config, raw, target, benchmark);
  BenchSummary summary{
      .benchmark = benchmark.name, .target = target.name, .pattern = benchmark.pattern_text()};
  summary.runners.push_back(run.with_server(Runner::quarrix, repo));
  // Concerns the runner just added, so it has to come before the next push_back().
  summary.runners.back().tells_candidates = config.repo.has_value();
  if (config.compare_rg == BenchSwitch::on) summary.runners.push_back(run.with_ripgrep(repo));
  if (worktree) {
    // The first starts a server for each search, the second keeps one for all of them.
    summary.runners.push_back(run.with_new_servers(Runner::worktree_build, *worktree));
    summary.runners.push_back(run.with_server(Runner::worktree, *worktree));
  }
  return summary;
}

}  // namespace

BenchReport run_benchmarks(const BenchConfig& config) {
  config.check();
  return with_io_errors([&] {
    std::optional<RawWriter> raw;
    if (config.raw_output) raw.emplace(*config.raw_output);
    const std::vector<BenchTarget> targets = select_benchmarks(config);
    BenchReport report;
    std::vector<Prepared> prepared;
    for (const BenchTarget& target : targets) {
      prepared.push_back(prepare(config, target, report.builds));
    }
    for (const Prepared& each : prepared) {
      for (const Benchmark& benchmark : each.target.benchmarks) {
        report.benchmarks.push_back(run_benchmark(config, raw ? &*raw : nullptr, each, benchmark));
      }
    }
    return report;
  });
}

}  // namespace brask::search
