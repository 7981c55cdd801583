#include "search/bench/ripgrep.h"

#include <span>
#include <unordered_set>

#include "base/files/replace_file.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/repositories/tree_search.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

namespace {

using protocol::CorpusModeConfig;

// Binary files, for instance, and those of repositories within this one are missing.
std::unordered_set<std::string> indexed_files(const BuildConfig& build) {
  std::unordered_set<std::string> files;
  const auto reader = base_index(build).open_committed();
  reader->each_document(
      [&](const DocKeyView& key, const DocMetadata&) { files.emplace(key.logical_path); });
  // A server has these as well.
  const GitBase* const source = git_base_of(reader->manifest());
  if (!source) throw bad_index("no base snapshot for " + build.repo_path.string());
  const bool with_ignored = build.corpus_mode == CorpusModeConfig::no_ignore;
  GitCommitDiff changes =
      probe_worktree(build.repo_path, source->head_commit, with_ignored).changes;
  for (auto* paths : {&changes.added, &changes.modified}) {
    for (std::string& path : *paths) files.insert(std::move(path));
  }
  return files;
}

// The line of an ignore file that stands for this path alone.
std::string ignore_line(std::string_view path) {
  std::string line = "/";
  for (const char c : path) {
    if (std::string_view("*?[]{}\\ ").find(c) != std::string_view::npos) line += '\\';
    line += c;
  }
  return line + "\n";
}

std::filesystem::path ignore_file(const BuildConfig& build) {
  return build.storage_root / "bench-rg-exclude.ignore";
}

std::string shown(const ExitStatus& status) {
  return status.signal ? fill_in("signal: {}", status.signal)
                       : fill_in("exit status: {}", status.code);
}

}  // namespace

void prepare_ripgrep(const BenchRepo& repo) {
  const BuildConfig& build = repo.build;
  const auto indexed = indexed_files(build);
  std::string ignored;
  for (const auto& file : scan_paths(std::span(&build.repo_path, 1), files_of(build))) {
    const std::string path = repo_relative_path(file.path, build.repo_path.native());
    if (!indexed.contains(path)) ignored += ignore_line(path);
  }
  replace_file(ignore_file(build), ignored);
}

std::uint64_t count_with_ripgrep(const BenchRepo& repo, const Benchmark& benchmark,
                                 const std::string& pattern) {
  const BuildConfig& build = repo.build;
  brask::Command command{
      .program = "rg",
      .arguments = {"--no-config", "--count", "--no-filename", "--max-filesize",
                    std::to_string(build.max_file_size), "--ignore-file", ignore_file(build)},
      .directory = build.repo_path};
  const auto add = [&](auto... arguments) { (command.arguments.emplace_back(arguments), ...); };
  if (build.corpus_mode == CorpusModeConfig::no_ignore) add("--no-ignore");
  if (benchmark.case_insensitive) add("-i");
  add("--", pattern, repo.target.empty() ? "." : repo.target.string());
  const Output output = run(std::move(command));
  if (!output.status.success() && output.status.code != 1) {  // 1: no match
    throw bad_index(fill_in("rg failed for benchmark {} with status {}: {}", benchmark.name,
                            shown(output.status), trim(to_utf8(output.errors))));
  }
  std::uint64_t sum = 0;
  for (const std::string_view line : split_lines(output.text)) {  // one for each file
    const auto lines = parse_number<std::uint64_t>(line);
    if (!lines) throw bad_index(fill_in("failed to parse rg count output '{}'", to_utf8(line)));
    sum += *lines;
  }
  return sum;
}

}  // namespace brask::search
