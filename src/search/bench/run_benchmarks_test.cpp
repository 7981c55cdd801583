/*
 * Runs the whole suite on a small repository and compares the counts of all runners, the files
 * left behind and the messages of failures. Each test makes a Corpus, takes its configuration and
 * changes a few settings. Several runs within a test share the suite directory, so later ones find
 * the index of the first.
 */
#include "search/bench/run_benchmarks.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "search/bench/bench_command.h"

namespace brask::search {
namespace {

using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::SizeIs;

namespace fs = std::filesystem;

// Has all that ripgrep and an index could take for different things: in each file there is a
// line with the word.
struct Corpus : TestRepository {
  // By default "a word" is on 8 lines: one each in a, "sub/c d", "sub/[e]", index/f, new and
  // nested/g, and two in b. The hidden file, the binary one and the links add nothing.
  Corpus() {
    write(".gitignore", "ignored\n");
    for (const char* name : {"a", "b", "sub/c d", "sub/[e]", "sub/.hidden", "index/f"}) {
      write(name, "first\na word\n");
    }
    // The length is given because a plain C string would end before the zero byte that makes the
    // file binary.
    write("binary", std::string_view("a word\n\0", 8));
    fs::create_symlink("a", path() / "link");
    // Leads back to the root, so a walk that follows links would go in circles.
    fs::create_symlink("..", path() / "sub/up");
    commit();
    // From here on nothing is committed: the working tree differs from the last commit by new
    // files and a changed one.
    write("ignored", "a word\n");
    write("new", "a word\n");
    write("b", "a word\nand a word\n");
    write("nested/g", "a word\n");
    // Makes the directory a repository of its own within the outer one.
    git({"-C", "nested", "init", "-q"});
  }

  BenchConfig config() const {
    return {.suite_dir = suite.path(), .repo = path(), .patterns = {"a word"}, .bench_iter = 2};
  }

  // In the order of benchmarks, then runners, then samples, which ElementsAre() below relies on.
  std::vector<std::uint64_t> counts(const BenchReport& report) const {
    std::vector<std::uint64_t> all;
    for (const BenchSummary& benchmark : report.benchmarks) {
      for (const RunnerSummary& runner : benchmark.runners) {
        for (const Sample& sample : runner.samples) all.push_back(sample.match_count);
      }
    }
    return all;
  }

  TemporaryDirectory suite;
};

// On a busy machine git may take longer than a search waits for it, which does without its index
// then.
BenchReport run_until_quiet(const BenchConfig& config) {
  // The first run is the one that builds; its records are put back after each repetition, whose
  // own list would be empty. There are at most five runs, and the last report is returned even if
  // it still has the fault.
  BenchReport report = run_benchmarks(config);
  const auto builds = report.builds;
  for (int more = 4; more > 0 && find_faults(report).find("without its index") != std::string::npos;
       --more) {
    report = run_benchmarks(config);
    report.builds = builds;  // the index is there by now
  }
  return report;
}

TEST(Bench, FindsTheSameInEveryWay) {
  const Corpus corpus;
  BenchConfig config = corpus.config();
  config.compare_worktree = true;
  config.worktree_dirty_files = 3;
  config.raw_output = corpus.suite / "raw.csv";
  const BenchReport report = run_until_quiet(config);
  EXPECT_EQ(find_faults(report), "");
  EXPECT_THAT(report.builds, SizeIs(1));
  // Four runners with two samples each make 8 numbers, and each of them is 8.
  EXPECT_THAT(corpus.counts(report), AllOf(SizeIs(8), Each(8u)));
  EXPECT_THAT(*read_file(*config.raw_output), HasSubstr("quarrix_worktree_build"));

  // The index is used again.
  config.corpus_mode = CorpusArg::ignore;
  EXPECT_THAT(run_benchmarks(config).builds, SizeIs(0));
}

TEST(Bench, SearchesWhatPeopleAskFor) {
  const Corpus corpus;
  BenchConfig config = corpus.config();
  config.patterns = {"A WORD", "--first"};
  config.case_insensitive = true;
  config.bench_iter = 3;
  const BenchReport trace = run_benchmarks(config);
  EXPECT_EQ(find_faults(trace), "");
  // Three samples for each of two runners. The patterns alternate, so each runner gives 8, 0, 8;
  // "--first" is in no file, and has to arrive as a pattern, not as an option.
  EXPECT_THAT(corpus.counts(trace), ElementsAre(8, 0, 8, 8, 0, 8));

  config.corpus_mode = CorpusArg::no_ignore;
  config.patterns = {"a word"};
  config.cache_mode = BenchCacheArg::cold;
  config.cold_hook = "echo >> " + (corpus.suite / "hooks").string();
  const BenchReport all = run_benchmarks(config);
  EXPECT_EQ(find_faults(all), "");
  // The ignored file adds its line to the 8.
  EXPECT_THAT(corpus.counts(all), Each(9u));
  // One newline for each search: two runners, with one warmup and three samples.
  EXPECT_EQ(read_file(corpus.suite / "hooks"), std::string(8, '\n'));

  config.repo = corpus / "sub";
  // Only "c d" and "[e]" count; .hidden stays out even without ignore files.
  EXPECT_THAT(corpus.counts(run_benchmarks(config)), Each(2u));
  // What the hook prints to standard output isn't part of the message, only "because" is.
  config.cold_hook = "echo no; echo because >&2; false";
  EXPECT_EQ(failure_of([&] { run_benchmarks(config); }),
            "unsupported index format: the cold hook failed: because");
}

// As the last benchmark has left it.
TEST(Bench, ChangesFilesOfACopyOnly) {
  const Corpus corpus;
  BenchConfig config = corpus.config();
  config.patterns = {"and a word", "a word"};
  config.compare_worktree = true;
  config.worktree_dirty_files = 2;
  config.worktree_sample_files = 3;
  EXPECT_EQ(find_faults(run_until_quiet(config)), "");
  const fs::path fixtures = corpus.suite / ".quarrix-bench-worktrees/worktrees";
  const fs::path copy = fixtures / "repository-sample-3-dirty-2/repo";
  // First those that the patterns find.
  EXPECT_EQ(corpus.git({"-C", copy, "status", "--short"}), "M a\n M b");
  // Both have the two lines of the working tree, not the committed text.
  EXPECT_EQ(read_file(copy / "b"), read_file(corpus / "b"));
  EXPECT_TRUE(fs::exists(copy / "index/f"));
  EXPECT_FALSE(fs::exists(copy / "new"));

  config.worktree_sample_files = std::nullopt;
  // More than the corpus has files, so the copy can't be made.
  config.worktree_dirty_files = 100;
  EXPECT_EQ(failure_of([&] { run_benchmarks(config); }),
            "unsupported index format: failed to materialize 100 dirty benchmark files");
}

}  // namespace
}  // namespace brask::search
