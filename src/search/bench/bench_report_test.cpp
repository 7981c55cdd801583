/*
 * Compares whole texts, so a change to a label, a column or the rounding shows up here. The
 * reports are built by hand from samples with round numbers, and nothing is searched or timed.
 */
#include "search/bench/bench_report.h"

#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask::search {
namespace {

// All samples have 42 candidates, so their average is 42 however many there are.
std::vector<Sample> samples(std::vector<double> seconds, std::uint64_t matches) {
  std::vector<Sample> all;
  for (const double each : seconds) all.push_back({each, 42, matches});
  return all;
}

TEST(BenchReport, TellsTheTimesOfEveryRunner) {
  BenchReport report;
  EXPECT_EQ(render_report(report), "");
  // The double nearest to 1.2345 lies slightly below it, which is why three decimals give 1.234
  // and not 1.235.
  report.builds = {{"linux", "sparse-ngram", 7, 1.2345}};
  EXPECT_EQ(render_report(report), "build linux [sparse-ngram]: 1.234s, docs=7\n");

  // Covers the special cases: a pattern whose one character takes two bytes, which makes the
  // underline one hyphen longer than the title looks; a runner without candidates; one without
  // samples; and single samples, whose deviation is 0.
  report.benchmarks = {
      {"word", "linux", "é", {{Runner::quarrix, samples({3, 1}, 7)}, {Runner::rg, {{.5, {}, 7}}}}},
      {"none", "linux", "a", {{Runner::worktree_build, {}}, {Runner::worktree, samples({2}, 1)}}}};
  EXPECT_EQ(render_report(report), R"(build linux [sparse-ngram]: 1.234s, docs=7

word (target: linux, pattern: é)
---------------------------------
quarrix [daemon-steady-state]  mean=2.000s stddev=1.414s min=1.000s samples=2 candidates=42 matches=7
rg [scan]  mean=0.500s stddev=0.000s min=0.500s samples=1 candidates=- matches=7

none (target: linux, pattern: a)
--------------------------------
quarrix_worktree_build [dirty-first-query]  mean=0.000s stddev=0.000s min=0.000s samples=0 candidates=- matches=0
quarrix_worktree [dirty-cached-query]  mean=2.000s stddev=0.000s min=2.000s samples=1 candidates=42 matches=1
)");
}

TEST(BenchReport, TellsWhereTheRunnersHaventDoneTheSame) {
  // The first runner finds 7 matches in both of its searches, and only the second runner varies.
  const auto faults = [](RunnerSummary other) {
    return find_faults(
        {.benchmarks = {{.benchmark = "word",
                         .runners = {{Runner::quarrix, samples({1, 1}, 7)}, std::move(other)}}}});
  };
  EXPECT_EQ(faults({Runner::rg, samples({1, 1}, 7)}), "");
  EXPECT_EQ(faults({Runner::rg, samples({1, 1}, 8)}), "word: quarrix 7, rg 8\n");
  // Also when it was only one of them.
  EXPECT_EQ(faults({Runner::rg, {{1, {}, 7}, {1, {}, 6}}}), "word: quarrix 7, rg 6\n");
  // A part of the files may have fewer matches.
  EXPECT_EQ(faults({Runner::worktree, samples({1, 1}, 6), true}), "");
  // The counts agree here, so it is the missing index alone that makes the fault. It is the first
  // search that lacks it, and the second isn't reported.
  EXPECT_EQ(faults({Runner::worktree, {{1, 0, 7, false}, {1, 0, 7}}}),
            "word: quarrix 7, quarrix_worktree 7 (without its index)\n");
}

// Reads the file while the writer still has it open, so a line held back in a buffer would be
// missed. The directory `new` doesn't exist before; the constructor has to make it.
TEST(RawWriter, WritesEverySampleAtOnce) {
  const TemporaryDirectory directory;
  const auto path = directory / "new/raw.csv";
  RawWriter raw(path);
  std::string expected =
      "benchmark,corpus,runner,runner_family,runner_mode,iteration,duration_secs,candidate_docs,"
      "match_count\n";
  EXPECT_EQ(read_file(path), expected);
  // Nine decimals round 0.0123456789 up to 0.012345679, and the absent candidates leave two commas
  // in a row.
  raw.write_sample("word", "linux", Runner::rg, 0, {0.0123456789, {}, 7});
  raw.write_sample("word", "linux", Runner::worktree, 1, {2, 42, 7});
  expected += "word,linux,rg,rg,scan,0,0.012345679,,7\n";
  expected += "word,linux,quarrix_worktree,quarrix,dirty_cached_query,1,2.000000000,42,7\n";
  EXPECT_EQ(read_file(path), expected);
}

}  // namespace
}  // namespace brask::search
