/*
 * Runs rg as a child process on the repository and adds up its counts. The two functions share a
 * file under the storage root: exclude_from_ripgrep() writes it, and count_with_ripgrep() names it
 * on the command line, so the first has to run before the second. Failures of rg, and output that
 * is no number, are thrown.
 */
#include "search/bench/ripgrep.h"

#include <string_view>
#include <utility>

#include "base/files/replace_file.h"
#include "base/process/run.h"
#include "base/text/escaped.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

// The line of an ignore file that stands for this path alone.
std::string ignore_line(std::string_view path) { return "/" + escaped(path, "*?[]{}\\ ") + "\n"; }

std::filesystem::path ignore_file(const BuildConfig& build) {
  return build.storage_root / "bench-rg-exclude.ignore";
}

}  // namespace

void exclude_from_ripgrep(const BenchRepo& repo, const std::vector<std::string>& files) {
  std::string lines;
  // The leading slash ties a line to the root: "a" becomes "/a", which doesn't touch "sub/a".
  for (const std::string& file : files) lines += ignore_line(file);
  // Written for an empty list too, so that nothing left out by an earlier run stays so.
  replace_file(ignore_file(repo.build), lines);
}

std::uint64_t count_with_ripgrep(const BenchRepo& repo, const Benchmark& benchmark,
                                 const std::string& pattern) {
  const BuildConfig& build = repo.build;
  // rg takes the patterns of --ignore-file relative to its working directory, which therefore has
  // to be the root.
  brask::Command command{
      .program = "rg",
      .arguments = {"--no-config", "--count", "--no-filename", "--max-filesize",
                    std::to_string(build.max_file_size), "--ignore-file", ignore_file(build)},
      .directory = build.repo_path};
  const auto add = [&](auto... arguments) { (command.arguments.emplace_back(arguments), ...); };
  // This doesn't switch off --ignore-file.
  if (build.corpus_mode == protocol::CorpusModeConfig::no_ignore) add("--no-ignore");
  if (benchmark.case_insensitive) add("-i");
  // After "--", a pattern such as "--first" isn't taken for an option.
  add("--", pattern, repo.target.empty() ? "." : repo.target.string());
  const Output output = run(std::move(command));
  if (!output.status.success() && output.status.code != 1) {  // 1: no match
    throw bad_index(fill_in("rg failed for benchmark {} with status {}: {}", benchmark.name,
                            output.status.describe(), trim(to_utf8(output.errors))));
  }
  std::uint64_t sum = 0;
  // Files without a match print nothing: "2\n1\n" gives 3, and no output 0.
  for (const std::string_view line : split_lines(output.text)) {  // one for each file
    const auto lines = parse_number<std::uint64_t>(line);
    if (!lines) throw bad_index(fill_in("failed to parse rg count output '{}'", to_utf8(line)));
    sum += *lines;
  }
  return sum;
}

}  // namespace brask::search
