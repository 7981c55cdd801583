#include "search/bench/dirty_worktree.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/repositories/tree_search.h"
#include "search/text/matcher.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kFixtures = ".quarrix-bench-worktrees";

std::vector<Matcher> matchers_of(const std::vector<Benchmark>& benchmarks) {
  std::vector<Matcher> matchers;
  for (const Benchmark& benchmark : benchmarks) {
    for (const std::string& pattern : benchmark.patterns) {
      matchers.emplace_back(pattern, MatchOptions{.ignore_case = benchmark.case_insensitive});
    }
  }
  return matchers;
}

struct ChosenFiles {
  std::vector<std::string> paths;  // in the repository
  std::size_t required = 0;        // so many of them are the first that a pattern matches
};

// Text files: first one for every pattern, then others, `count` of them if there are so many.
ChosenFiles choose_files(const BenchRepo& repo, const std::vector<Benchmark>& benchmarks,
                         std::size_t count) {
  // What is searched comes first.
  std::vector<fs::path> roots = {repo.build.repo_path};
  if (!repo.target.empty()) roots.insert(roots.begin(), repo.build.repo_path / repo.target);

  std::vector<Matcher> matchers = matchers_of(benchmarks);
  std::vector<std::string> first(matchers.size());
  std::vector<std::string> others;
  for (const RepositoryFile& file : scan_paths(roots, files_of(repo.build))) {
    const auto text = read_text_file(file.path);
    if (!text) continue;
    if (others.size() < count) others.push_back(file.path);
    for (std::size_t i = 0; i < matchers.size(); ++i) {
      if (first[i].empty() && matchers[i].next_line(*text, 0)) first[i] = file.path;
    }
    if (others.size() == count && std::ranges::count(first, "") == 0) break;
  }

  ChosenFiles chosen;
  std::unordered_set<std::string_view> taken = {""};
  const auto take = [&](const std::string& path) {
    if (!taken.insert(path).second) return;
    chosen.paths.push_back(repo_relative_path(path, repo.build.repo_path.native()));
  };
  std::ranges::for_each(first, take);
  chosen.required = chosen.paths.size();
  for (const std::string& path : others) {
    if (chosen.paths.size() < count) take(path);
  }
  return chosen;
}

ChosenFiles choose_files(const BenchConfig& config, const BenchTarget& target,
                         const BenchRepo& repo) {
  const std::uint64_t dirty = config.worktree_dirty_files;
  const auto sample = config.worktree_sample_files;
  ChosenFiles chosen = choose_files(repo, target.benchmarks, sample.value_or(dirty));
  if (chosen.paths.empty()) throw bad_index("no text file available for worktree benchmark");
  if (sample && *sample < chosen.required) {
    throw bad_index(fill_in("worktree sample limit {} is too small for {} required benchmark files",
                            *sample, chosen.required));
  }
  if (chosen.paths.size() < dirty) {
    throw bad_index(fill_in("failed to materialize {} dirty benchmark files{}", dirty,
                            sample ? " from sampled fixture" : ""));
  }
  return chosen;
}

void copy_files(const fs::path& from, const fs::path& to, const std::vector<std::string>& paths) {
  for (const std::string& path : paths) {
    fs::create_directories((to / path).parent_path());
    fs::copy_file(from / path, to / path);
  }
}

// Without the repository's history, and without what benchmarks have left. Links stay links.
void copy_tree(const fs::path& from, const fs::path& to) {
  fs::create_directories(to);
  for (fs::recursive_directory_iterator entry(from), end; entry != end; ++entry) {
    const fs::path& path = entry->path();
    const fs::path name = path.filename();
    const fs::path target = to / path.lexically_relative(from);
    if ((name == ".git" && entry.depth() == 0) || name == kFixtures ||
        is_workspace_internal_path(name.native())) {
      entry.disable_recursion_pending();
    } else if (entry->is_symlink()) {
      fs::copy_symlink(path, target);
    } else if (entry->is_directory()) {
      fs::create_directory(target);
    } else if (entry->is_regular_file()) {
      fs::copy_file(path, target);
    } else {
      throw bad_index(
          "the source path is neither a regular file nor a symlink to a regular file: " +
          path.string());
    }
  }
}

void commit_all(const fs::path& worktree) {
  const std::vector<std::vector<std::string>> commands = {
      {"init", "-q"},
      {"add", "."},
      {"-c", "user.name=Test User", "-c", "user.email=bench@example.invalid", "-c",
       "commit.gpgSign=false", "commit", "--no-verify", "--allow-empty", "-qm", "initial"}};
  for (const auto& command : commands) git_text(worktree, command, {.changes = true});
}

}  // namespace

BenchRepo prepare_dirty_worktree(const BenchConfig& config, const BenchTarget& target,
                                 const BenchRepo& repo) {
  std::string name = sanitize_benchmark_name(target.fixture);
  if (config.worktree_sample_files) name += fill_in("-sample-{}", *config.worktree_sample_files);
  name += fill_in("-dirty-{}", config.worktree_dirty_files);
  const fs::path fixture = config.suite_dir / kFixtures / "worktrees" / name;
  const fs::path worktree = fixture / "repo";

  ChosenFiles chosen = choose_files(config, target, repo);
  fs::remove_all(fixture);
  if (config.worktree_sample_files) {
    copy_files(repo.build.repo_path, worktree, chosen.paths);
  } else {
    copy_tree(repo.build.repo_path, worktree);
  }

  // Git compares contents, so the commit gets another one: it has an empty line more.
  chosen.paths.resize(config.worktree_dirty_files);
  for (const std::string& path : chosen.paths) {
    std::ofstream file(worktree / path, std::ios::app);
    file.exceptions(std::ios::failbit | std::ios::badbit);
    file << '\n' << std::flush;
  }
  commit_all(worktree);
  BenchRepo copy{.build = config.build_config(worktree, fixture / "index"),
                 .target = repo.target,
                 .is_sample = config.worktree_sample_files.has_value()};
  base_index(copy.build).build({.force_rebuild = true});
  for (const std::string& path : chosen.paths) {
    fs::resize_file(worktree / path, fs::file_size(worktree / path) - 1);
  }
  if (config.cache_mode == BenchCacheArg::cold) {
    copy.cache_paths = collect_cache_paths(copy.build, target.fixture);
  }
  return copy;
}

}  // namespace brask::search
