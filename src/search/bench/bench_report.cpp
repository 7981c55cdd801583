/*
 * Turns what was measured into text in three ways. render_report() reduces the samples of each
 * runner to Statistics and prints a line per runner; find_faults() sets the runners side by side,
 * search by search, and compares their match counts; RawWriter puts single samples into a CSV file
 * as they come. What a runner is called in any of them is taken from the one table in names_of().
 */
#include "search/bench/bench_report.h"

#include <fcntl.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <system_error>

#include "base/text/fill_in.h"

namespace brask::search {

namespace {

struct RunnerNames {
  std::string_view name;
  std::string_view family;
  std::string_view mode;
  std::string_view label;  // in the report
};

// The value of the enumerator is the index into the table, so the rows have to keep the order in
// which Runner declares its enumerators, and a new one needs a row at the same place.
const RunnerNames& names_of(Runner runner) {
  static constexpr std::array<RunnerNames, 4> kNames = {{
      {"quarrix", "quarrix", "daemon_steady_state", "quarrix [daemon-steady-state]"},
      {"rg", "rg", "scan", "rg [scan]"},
      {"quarrix_worktree_build", "quarrix", "dirty_first_query",
       "quarrix_worktree_build [dirty-first-query]"},
      {"quarrix_worktree", "quarrix", "dirty_cached_query",
       "quarrix_worktree [dirty-cached-query]"},
  }};
  return kNames[static_cast<std::size_t>(runner)];
}

// Rounds the exact binary value and doesn't depend on the locale. The largest double has 309
// digits before the point, so 400 characters are enough for the 3 and 9 decimals asked for here.
// std::to_chars() writes no terminating zero, hence the string is made from both ends.
std::string decimal(double number, int digits) {
  std::array<char, 400> text;
  const auto end =
      std::to_chars(text.begin(), text.end(), number, std::chars_format::fixed, digits).ptr;
  return {text.data(), end};
}

std::string or_else(const std::optional<std::uint64_t>& number, const char* without) {
  return number ? std::to_string(*number) : without;
}

struct Statistics {
  double mean = 0;
  double stddev = 0;
  double min = 0;
  std::optional<std::uint64_t> candidates;  // these two are those of the average search
  std::uint64_t matches = 0;

  explicit Statistics(const std::vector<Sample>& samples) {
    // Without samples all numbers stay 0 and there are no candidates; the minimum of an empty
    // range and the divisions below would be undefined.
    if (samples.empty()) return;
    min = std::ranges::min(samples, {}, &Sample::seconds).seconds;
    for (const Sample& sample : samples) {
      mean += sample.seconds;
      matches += sample.match_count;
      if (sample.candidate_docs) candidates = candidates.value_or(0) + *sample.candidate_docs;
    }
    mean /= static_cast<double>(samples.size());
    // A division of integers, which rounds down: 7 and 8 matches give 7.
    matches /= samples.size();
    if (candidates) *candidates /= samples.size();
    // One sample has no spread. The divisor below would be 0, and the report would show NaN
    // instead of 0.000.
    if (samples.size() == 1) return;
    double squares = 0;
    for (const Sample& sample : samples) {
      squares += (sample.seconds - mean) * (sample.seconds - mean);
    }
    // Divides by one less than the number of samples, as is usual for a sample of a larger whole.
    // Times of 3 and 1 have the mean 2 and squares of 1 + 1, so the result is the root of 2 / 1,
    // 1.414.
    stddev = std::sqrt(squares / static_cast<double>(samples.size() - 1));
  }
};

}  // namespace

std::string_view name_of(Runner runner) { return names_of(runner).name; }

std::string render_report(const BenchReport& report) {
  std::string text;
  for (const CorpusBuildRecord& build : report.builds) {
    text += fill_in("build {} [{}]: {}s, docs={}\n", build.corpus, build.tokenizer,
                    decimal(build.build_secs, 3), build.docs);
  }
  for (const BenchSummary& summary : report.benchmarks) {
    // Separates blocks, so there is no empty line at the start when no build was recorded.
    if (!text.empty()) text += '\n';
    const std::string title =
        fill_in("{} (target: {}, pattern: {})", summary.benchmark, summary.target, summary.pattern);
    text += title + "\n" + std::string(title.size(), '-') + "\n";
    for (const auto& [runner, samples, is_partial, tells_candidates] : summary.runners) {
      const Statistics it(samples);
      text += fill_in("{}  mean={}s stddev={}s min={}s samples={} candidates={} matches={}\n",
                      names_of(runner).label, decimal(it.mean, 3), decimal(it.stddev, 3),
                      decimal(it.min, 3), samples.size(),
                      tells_candidates ? or_else(it.candidates, "-") : "-", it.matches);
    }
  }
  return text;
}

// Needs at least one runner in each benchmark, and from every runner no fewer samples than the
// first one has, since sample i of each is compared with sample i of the first.
std::string find_faults(const BenchReport& report) {
  std::string faults;
  for (const BenchSummary& summary : report.benchmarks) {
    const std::vector<Sample>& expected = summary.runners.front().samples;
    for (std::size_t i = 0; i < expected.size(); ++i) {
      bool is_fault = false;
      std::string counts;
      for (const auto& [runner, samples, is_partial, tells_candidates] : summary.runners) {
        const auto& [seconds, candidates, matches, used_index] = samples[i];
        // Being partial excuses only a different count. A search that went without its index is a
        // fault for these runners too.
        const bool is_other = !is_partial && matches != expected[i].match_count;
        is_fault = is_fault || is_other || !used_index;
        counts += fill_in("{} {} {}{}", counts.empty() ? "" : ",", name_of(runner), matches,
                          used_index ? "" : " (without its index)");
      }
      if (!is_fault) continue;
      faults += summary.benchmark + ":" + counts + "\n";
      // The first search that went wrong stands for the benchmark, which keeps it to one line.
      // That line has the counts of all runners, also of those that agree.
      break;
    }
  }
  return faults;
}

RawWriter::RawWriter(const std::filesystem::path& path) {
  // A bare file name has no parent, and then there is no directory to make.
  if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
  file_ = Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (!file_) throw std::system_error(errno, std::generic_category(), path);
  // These nine columns have to stay in the order in which write_sample() fills them.
  write_all(file_.get(),
            "benchmark,corpus,runner,runner_family,runner_mode,iteration,duration_secs,"
            "candidate_docs,match_count\n");
}

// Goes straight to the descriptor with no buffer in between, so earlier lines survive if the
// program ends early. An unknown number of candidates leaves its field empty, where the report has
// a hyphen.
void RawWriter::write_sample(const std::string& benchmark, const std::string& corpus, Runner runner,
                             std::uint64_t iteration, const Sample& sample) {
  const auto& [name, family, mode, label] = names_of(runner);
  write_all(file_.get(), fill_in("{},{},{},{},{},{},{},{},{}\n", benchmark, corpus, name, family,
                                 mode, iteration, decimal(sample.seconds, 9),
                                 or_else(sample.candidate_docs, ""), sample.match_count));
}

}  // namespace brask::search
