/*
 * Runs from the command line to the selected targets: config_of() has real arguments parsed, and
 * the result goes to check() or select_benchmarks(). Suite makes a temporary directory with just
 * the files a test needs, since the selection looks at whether paths exist and not at what they
 * hold. No search takes place.
 */
#include "search/bench/benchmarks.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask::search {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What the arguments behind `--suite-dir DIRECTORY` make of the options.
BenchConfig config_of(const std::filesystem::path& suite, std::vector<std::string_view> arguments) {
  // Static, so that the lambda can write to it without a capture. Each run assigns the whole
  // object, so nothing is left of the options of an earlier call, and the caller gets a copy.
  static BenchConfig read;
  const Command command =
      search::command<BenchConfig>("bench", [](const BenchConfig& config) { read = config; });
  // The arguments are views, so the string behind this one has to live until the command has run.
  const std::string directory = suite.string();
  arguments.insert(arguments.begin(), {"bench", "--suite-dir", directory});
  // Fails the test if the options can't even be parsed; combinations that don't fit together are
  // still accepted at this point.
  EXPECT_EQ(run_command({.name = "quarrix", .commands = {command}}, "", arguments), 0);
  return read;
}

// Parsing takes all of these, and check() is what refuses them. The last two cases show that a
// sample smaller than the number of changed files matters only when worktrees are compared: 2 and
// 5 pass without `--compare-worktree`.
TEST(BenchConfig, RefusesOptionsThatDontGoTogether) {
  const struct {
    std::vector<std::string_view> arguments;
    std::string failure;
  } cases[] = {
      {{}, ""},
      {{"--warmup-iter", "+0", "--compare-rg", "false"}, ""},
      {{"--cold-hook", "true", "--repo", "/"}, "--cold-hook requires --cache-mode cold"},
      {{"--cold-hook", "true", "--cache-mode", "cold"}, ""},
      {{"--repo", "/"}, "--repo requires at least one --pattern"},
      {{"--pattern", "a"}, "--pattern requires --repo for ad-hoc benchmarks"},
      {{"--worktree-sample-files", "0"}, "--worktree-sample-files must be greater than zero"},
      {{"--worktree-dirty-files", "0"}, "--worktree-dirty-files must be greater than zero"},
      {{"--worktree-sample-files", "2", "--worktree-dirty-files", "5"}, ""},
      {{"--compare-worktree", "--worktree-sample-files", "2", "--worktree-dirty-files", "5"},
       "--worktree-sample-files (2) must be >= --worktree-dirty-files (5)"},
  };
  for (const auto& [arguments, failure] : cases) {
    // The words in front come with the kind of AppError, whatever the message is about.
    const std::string expected = failure.empty() ? "" : "invalid regex pattern: " + failure;
    EXPECT_EQ(failure_of([&] { config_of("/suite", arguments).check(); }), expected);
  }
}

struct Suite : TemporaryDirectory {
  // Makes the directories above each file too. `linux` is a plain file here, which is enough for a
  // check that it exists.
  explicit Suite(const std::vector<std::string>& files) {
    for (const std::string& file : files) {
      std::filesystem::create_directories((path() / file).parent_path());
      std::ofstream(path() / file) << "text";
    }
  }

  // "target: benchmark benchmark" for each.
  std::vector<std::string> selected(std::vector<std::string_view> arguments) const {
    std::vector<std::string> all;
    for (const auto& target : select_benchmarks(config_of(path(), std::move(arguments)))) {
      // The colon is there even if no benchmark follows, so a target that should have been left
      // out would be seen.
      all.push_back(target.name + ":");
      for (const Benchmark& it : target.benchmarks) all.back() += " " + it.name;
    }
    return all;
  }
};

TEST(Benchmarks, AreSelectedByTheirNames) {
  const Suite suite({"linux", "subtitles/en.sample.txt", "subtitles/ru.txt"});
  EXPECT_THAT(
      suite.selected({"--filter", "casei"}),
      ElementsAre("linux: linux_literal_casei linux_unicode_greek_casei linux_alternates_casei",
                  "subtitles-en: subtitles_en_literal_casei subtitles_en_alternate_casei",
                  "subtitles-ru: subtitles_ru_literal_casei subtitles_ru_alternate_casei"));
  std::size_t count = 0;
  for (const BenchTarget& target : select_benchmarks(config_of(suite.path(), {}))) {
    count += target.benchmarks.size();
  }
  // All of the table: 10 for linux and 7 for each of the two subtitles.
  EXPECT_EQ(count, 24u);
  // The filter minds case, so it finds nothing although all three corpora are there.
  EXPECT_EQ(failure_of([&] {
              suite.selected({"--filter", "LINUX"});
            }),
            "invalid regex pattern: no benchmarks matched the provided filter");
}

TEST(Benchmarks, NeedOnlyTheCorporaTheySearch) {
  // Two of the three corpora are missing. The filter below leaves only the Russian one, so nobody
  // asks for the others.
  const Suite suite({"subtitles/ru.txt"});
  EXPECT_THAT(suite.selected({"--filter", "ru_literal_word"}),
              ElementsAre("subtitles-ru: subtitles_ru_literal_word"));
  // Without a filter all are needed, and linux is named because it comes first in the table.
  EXPECT_EQ(failure_of([&] { suite.selected({}); }),
            "unsupported index format: missing benchmark corpus for linux at " +
                (suite / "linux").string());
}

TEST(Benchmarks, OfOnesOwnRepositoryAreNamedAfterIt) {
  const Suite suite({"my app/a"});
  // Has a dot, a detour through `..` and a slash at the end, all of which have to vanish from the
  // name. The arguments refer to this string, so it has to outlive the calls.
  const std::string repo = suite / "./my app/../my app/";
  // Adds `--pattern a` behind the arguments of the caller, so a `b` given there is the first
  // pattern. The target is returned by value, because the vector it comes from is gone after the
  // statement.
  const auto target = [&](std::vector<std::string_view> arguments) {
    arguments.insert(arguments.end(), {"--repo", repo, "--pattern", "a"});
    return select_benchmarks(config_of(suite.path(), std::move(arguments))).front();
  };
  const auto names = [](const BenchTarget& target) {
    std::vector<std::string> all;
    for (const Benchmark& it : target.benchmarks) all.push_back(it.name + " " + it.pattern_text());
    return all;
  };
  EXPECT_THAT(names(target({})), ElementsAre("my app a"));
  // No query mode is given, and the two patterns become one trace.
  EXPECT_THAT(names(target({"--pattern", "b"})), ElementsAre("my app trace[2]"));
  const BenchTarget same = target({"--pattern", "b", "--query-mode", "same", "--name", "x/y",
                                   "--tokenizer", "trigram", "--corpus-mode", "no-ignore"});
  EXPECT_THAT(names(same), ElementsAre("x/y_1 b", "x/y_2 a"));
  // The slash of the name and the space of the directory are hyphens in the key, while the
  // benchmarks above are still called `x/y`.
  EXPECT_EQ(same.storage_root,
            suite / ".quarrix-bench/custom-runtime/my-app-x-y-no-ignore-trigram");
}

TEST(Benchmarks, HaveNamesThatFilesCanHave) {
  const std::pair<const char*, const char*> cases[] = {
      {"My Bench_1", "My-Bench-1"}, {"a..b", "a--b"}, {"__x__", "x"},
      {"....", "custom"},           {"é", "custom"},  {"aéb", "a-b"},
  };
  // Hyphens inside stay, also two in a row, and those at the ends go. If nothing remains, as with
  // `....` or a lone é, the name is `custom`.
  for (const auto& [name, safe] : cases) EXPECT_EQ(sanitize_benchmark_name(name), safe);
}

}  // namespace
}  // namespace brask::search
