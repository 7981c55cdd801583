/*
 * Makes a repository whose files differ from its only commit, though their content is that of the
 * original. The order brings this about: chosen files are copied, some get one more line,
 * everything is committed and indexed, and then that line is cut off again. choose_files() puts
 * files in front in which the benchmarks find something, because the changed files are taken from
 * the front.
 */
#include "search/bench/dirty_worktree.h"

#include <algorithm>
#include <fstream>

#include "base/async/cancel.h"
#include "base/files/copy_file.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/text/matcher.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;
using Files = std::vector<std::string>;

// For every pattern the first file that has a match, in the order of the patterns.
Files required_match_files(const fs::path& repo, const Files& files,
                           const std::vector<Benchmark>& benchmarks) {
  // One for each pattern across all benchmarks. Place i in `first` belongs to matcher i, and an
  // empty string there means that no file was found yet.
  std::vector<Matcher> matchers;
  for (const Benchmark& benchmark : benchmarks) {
    for (const std::string& pattern : benchmark.patterns) {
      matchers.emplace_back(pattern, MatchOptions{.ignore_case = benchmark.case_insensitive});
    }
  }
  Files first(matchers.size());
  for (const std::string& file : files) {
    // Saves reading the rest of the repository once every pattern has its file. A pattern without
    // any match makes the loop go through all files.
    if (std::ranges::count(first, "") == 0) break;
    const auto text = read_text_file(repo / file);
    for (std::size_t i = 0; text && i < matchers.size(); ++i) {
      if (first[i].empty() && matchers[i].next_line(*text, 0)) first[i] = file;
    }
  }
  Files required;
  for (const std::string& file : first) {
    // One file may be the first for several patterns and is listed once; patterns that match
    // nowhere are left out. If the first two of three patterns are found in x and the third
    // nowhere, the result is just x.
    if (!file.empty() && std::ranges::count(required, file) == 0) required.push_back(file);
  }
  return required;
}

// Puts the files first that are to differ, and leaves no more than the sample has.
void choose_files(const BenchConfig& config, const BenchTarget& target, const BenchRepo& repo,
                  Files& files) {
  if (files.empty()) throw bad_index("no text file available for worktree benchmark");
  // Files inside the target come first, so the search for matches below prefers them. Being
  // stable, it keeps the order within both groups, and the same input gives the same choice.
  std::ranges::stable_partition(files, [&](const std::string& file) {
    return path_within(repo.target.native(), file).has_value();
  });
  const Files required = required_match_files(repo.build.repo_path, files, target.benchmarks);
  // Taken out before they are put in front, or they would be in the list twice.
  std::erase_if(files, [&](const auto& file) { return std::ranges::count(required, file) > 0; });
  files.insert(files.begin(), required.begin(), required.end());

  const auto sample = config.worktree_sample_files;
  // Cutting the list to this size would drop files that the benchmarks need.
  if (sample && *sample < required.size()) {
    throw bad_index(fill_in("worktree sample limit {} is too small for {} required benchmark files",
                            *sample, required.size()));
  }
  // Cuts from the end, where the required files aren't: with a sample of 5 and 3 required ones,
  // the next 2 are kept as well. A sample larger than the list changes nothing.
  if (sample && *sample < files.size()) files.resize(*sample);
  if (files.size() < config.worktree_dirty_files) {
    throw bad_index(fill_in("failed to materialize {} dirty benchmark files{}",
                            config.worktree_dirty_files, sample ? " from sampled fixture" : ""));
  }
}

// Doesn't depend on the settings of the machine: the identity is passed along, and signing and the
// commit hooks are off. `--force` also adds files that an ignore rule would leave out, so the
// commit has every copied file.
void commit_all(const fs::path& worktree) {
  const std::vector<Files> commands = {
      {"init", "-q"},
      {"add", "--force", "."},
      {"-c", "user.name=Test User", "-c", "user.email=bench@example.invalid", "-c",
       "commit.gpgSign=false", "commit", "--no-verify", "-qm", "initial"}};
  for (const Files& command : commands) git_text(worktree, command, {.changes = true});
}

}  // namespace

BenchRepo prepare_dirty_worktree(const BenchConfig& config, const BenchTarget& target,
                                 const BenchRepo& repo, Files searched) {
  // The numbers are part of the name, so runs with different ones have separate copies: `x/y` with
  // a sample of 5 and 2 changed files gives `x-y-sample-5-dirty-2`.
  std::string name = sanitize_benchmark_name(target.fixture);
  if (config.worktree_sample_files) name += fill_in("-sample-{}", *config.worktree_sample_files);
  name += fill_in("-dirty-{}", config.worktree_dirty_files);
  const fs::path fixture = config.suite_dir / ".quarrix-bench-worktrees" / "worktrees" / name;
  const fs::path worktree = fixture / "repo";

  // Before the removal, so that an earlier copy is still there if the choice fails.
  choose_files(config, target, repo, searched);
  fs::remove_all(fixture);
  for (const std::string& file : searched) {
    // Copying a large repository takes long, and this lets it stop between two files.
    throw_if_cancelled();
    fs::create_directories((worktree / file).parent_path());
    copy_file_like(repo.build.repo_path / file, worktree / file);
  }

  // Git compares contents, so some files have an empty line more when they are committed.
  const Files differing(searched.begin(), searched.begin() + static_cast<std::ptrdiff_t>(
                                                                 config.worktree_dirty_files));
  for (const std::string& file : differing) {
    std::ofstream text(worktree / file, std::ios::app);
    // Throws at once if the file couldn't be opened, since the stream is in a failed state by
    // then. The flush below makes a failed write throw too; the destructor would hide it.
    text.exceptions(std::ios::failbit | std::ios::badbit);
    text << '\n' << std::flush;
  }
  commit_all(worktree);
  // The index lies next to the working tree and not in it, where Git would take it for new files.
  BenchRepo copy{.build = config.build_config(worktree, fixture / "index"),
                 .target = repo.target,
                 .is_sample = config.worktree_sample_files.has_value()};
  // Has to come after the commit and before the lines are cut off, while the working tree still
  // equals the commit.
  base_index(copy.build).build({.force_rebuild = true});
  for (const std::string& file : differing) {
    // Removes just the byte appended above. The size then differs from the one Git recorded when
    // the file was added, so the change is noticed even if the times are the same.
    fs::resize_file(worktree / file, fs::file_size(worktree / file) - 1);
  }
  // Comes last, when the files and the index are no longer written to.
  if (config.cache_mode == BenchCacheArg::cold) search_cold(copy, searched, target.name);
  return copy;
}

}  // namespace brask::search
