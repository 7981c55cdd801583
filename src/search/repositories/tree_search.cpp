/*
 * Searches the files themselves, without an index: with ripgrep as a child process, and if that
 * fails, with a scan in this process. search_tree() is the way in. By the search mode,
 * search_with_ripgrep() either reads a stream of JSON events for the matching lines or lets
 * count() read numbers per file. Both ways build their command with ripgrep(), judge its end with
 * check() and pass paths through TreeSearch::path(), where the filter applies. Whatever they throw
 * as a std::exception leads to the scan, so they throw rather than give half a result.
 */
#include "search/repositories/tree_search.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <map>
#include <optional>
#include <utility>

#include "base/crypto/encoding.h"
#include "base/failure.h"
#include "base/json/record_code.h"
#include "base/process/child.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "search/files/repository_paths.h"
#include "search/protocol/message_reader.h"
#include "search/query/document_search.h"
#include "search/query/scan_search.h"
#include "search/text/lines.h"

namespace brask::search {

// What ripgrep says of each match. Other events have other members.
struct RgEvent {
  // What is no UTF-8 comes as base64.
  struct Text {
    std::optional<std::string> text;
    std::optional<std::string> bytes;

    // Gives an empty string if there is neither, or if the base64 can't be read.
    std::string get() const { return text ? *text : from_base64(bytes.value_or("")).value_or(""); }

    static void fields(auto& f, auto& it) {
      f("text", it.text);
      f("bytes", it.bytes);
    }
  };
  struct Submatch {
    std::uint64_t start = 0;  // in the lines

    static void fields(auto& f, auto& it) { f("start", it.start, required); }
  };
  struct Data {
    Text path;
    Text lines;  // several where matches go across them, or may do so and are beside each other
    std::optional<std::uint64_t> line_number;
    std::vector<Submatch> submatches;

    static void fields(auto& f, auto& it) {
      f("path", it.path);
      f("lines", it.lines);
      f("line_number", it.line_number);
      f("submatches", it.submatches);
    }
  };
  std::string type;
  Data data;

  static void fields(auto& f, auto& it) {
    f("type", it.type, required);
    f("data", it.data);
  }
};

}  // namespace brask::search

template struct brask::RecordCode<brask::search::RgEvent>;

namespace brask::search {

namespace {

// What is searched, and where. Globs and types are left to the filter: ripgrep would also look
// into ignored files that they name.
struct TreeSearch {
  // Only refers to what search_tree() was given, so it must not outlive that call. Without a
  // filter every file is wanted.
  const BuildConfig& config;
  const QueryConfig& query;
  const std::vector<std::filesystem::path>& roots;
  const PathFilter* filter;

  // As we tell it; nothing for a file that isn't wanted.
  std::optional<std::string> path(std::string_view path_of_rg) const {
    // The filter sees the path with the bytes it has on disk; only what is told to others is made
    // UTF-8.
    const std::string path = resolve_repo_path(config.repo_path, path_of_rg);
    if (filter && !filter->matches_file(path)) return std::nullopt;
    return to_utf8(path);
  }
};

Command ripgrep(const TreeSearch& search, std::vector<std::string> output_options) {
  const auto& [config, query, roots, filter] = search;
  Command command{.program = "rg",
                  .arguments = std::move(output_options),
                  .directory = config.repo_path,
                  .pipe_output = true,
                  .pipe_errors = true};
  const auto add = [&](auto... arguments) { (command.arguments.emplace_back(arguments), ...); };
  // A configuration file of the user could change what is found or how it is written. Without
  // messages about unreadable files, check() can tell these from a bad pattern. The file name is
  // asked for because ripgrep leaves it out when it searches a single file.
  add("--no-config", "--no-messages", "--color", "never", "--with-filename");
  add("--max-filesize", std::to_string(config.max_file_size));
  if (config.corpus_mode == protocol::CorpusModeConfig::no_ignore) add("--no-ignore");
  if (config.include_hidden) add("--hidden");
  add("-g", "!.git");  // whatever rules say
  const std::string root = config.repo_path.string();
  const std::string storage = config.storage_root.string();
  if (const auto within = path_within(root, storage); within && !within->empty()) {
    add("-g", "!" + std::string(*within) + "/**");
  }
  if (query.case_insensitive) add("--ignore-case");
  // Only where matches may go across lines: it takes longer.
  if (search_for(query).across_lines()) add("--multiline");
  if (query.dot_matches_new_line) add("--multiline-dotall");
  if (query.fixed_strings) add("--fixed-strings");
  if (query.word_regexp) add("--word-regexp");
  if (query.line_regexp) add("--line-regexp");
  // This limit is for each file. The one over all files is kept by those who read the output.
  if (query.max_count) add("-m", std::to_string(*query.max_count));
  // If there are several patterns, `pattern` isn't used. With -e a pattern may begin with a dash.
  if (query.patterns.empty()) add("-e", query.pattern);
  for (const std::string& pattern : query.patterns) add("-e", pattern);
  add("--");
  for (const auto& path : roots) {
    const auto within = path_within(root, path.native());
    // Roots in the repository are given from its folder on: /r/src becomes "src", and /r itself
    // ".".
    add(!within ? path.string() : within->empty() ? "." : std::string(*within));
  }
  // Without any path ripgrep may read its standard input instead of the folder.
  if (roots.empty()) add(".");
  return command;
}

void check(const ExitStatus& status, std::string_view errors) {
  if (status.success() || status.code == 1) return;  // 1: no match
  // There were files that it may not read. Of these it says nothing, but of a bad pattern it does.
  if (status.code == 2 && is_blank(errors)) return;
  throw Failure(fill_in("rg failed with status {}: {}", status.describe(), trim(errors)));
}

SearchResults matching_lines(const TreeSearch& search) {
  std::map<std::string, std::vector<std::uint64_t>> files;
  SearchResults results;
  // `most` is for the lines of one file, `left` for those of all files together.
  const std::uint64_t most = search.query.max_count.value_or(UINT64_MAX);
  Child rg(ripgrep(search, {"--json"}));
  protocol::MessageReader lines_of_rg(rg.output.get(), protocol::Framing::lines);
  // When it has told enough, it is killed.
  for (std::uint64_t left = limit_of(search.query); left > 0;) {
    const auto next = wait_for(lines_of_rg);
    // The output is at its end. The exit status has to be checked even if matches came before, as
    // ripgrep may have failed halfway.
    if (!std::holds_alternative<std::string>(next)) {
      // It writes little there: nothing about files that it can't read.
      std::string errors(4096, '\0');
      errors.resize(read_some(rg.errors.get(), errors));
      check(rg.wait(), errors);
      break;
    }
    const auto event = parse_record<RgEvent>(std::get<std::string>(next));
    if (event.type != "match" || !event.data.line_number) continue;
    const auto path = search.path(event.data.path.get());
    if (!path) continue;
    const std::string lines = event.data.lines.get();
    std::vector<std::uint64_t>& numbers = files[*path];
    std::uint64_t number = *event.data.line_number;
    std::size_t counted = 0;
    for (const auto& [start] : event.data.submatches) {
      const std::size_t at = std::min<std::size_t>(start, lines.size());
      number += count_line_feeds(std::string_view(lines).substr(counted, at - counted));
      counted = at;
      // Asked for each match, since a single event can go past either limit.
      if (left == 0 || numbers.size() == most) break;
      // Several matches in a line give one number, and use up the limit once.
      if (!numbers.empty() && numbers.back() == number) continue;
      numbers.push_back(number);
      --left;
    }
    // Counts the whole event, even if a limit has cut off some of its line numbers.
    results.matched_occurrences += event.data.submatches.size();
    // A last line without a line feed counts too: "ab\ncd" makes 2.
    results.matched_lines += count_line_feeds(lines) + (lines.ends_with('\n') ? 0 : 1);
  }
  results.candidate_docs = results.searches_with_match = files.size();
  for (auto& [path, lines] : files) results.line_match_files.push_back({path, std::move(lines)});
  return results;
}

// How many matches or matching lines each file has, by path, and only the files that have any.
std::vector<std::pair<std::string, std::uint64_t>> count(const TreeSearch& search,
                                                         const char* what) {
  const Output output = run(ripgrep(search, {what, "--null"}));
  check(output.status, output.errors);
  // Part of the counts would look like a full result.
  if (output.text_cut) throw Failure("rg has counted in too many files");
  std::vector<std::pair<std::string, std::uint64_t>> counts;
  for (std::string_view rest = output.text; !rest.empty();) {
    // "path<NUL>12"
    const std::string_view line = rest.substr(0, rest.find('\n', rest.find('\0')));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    // For "a.cc", NUL and "12" the end is 4 and the number 12. Without a NUL it is the last
    // character, so that nothing is left to parse and the line is refused.
    const std::size_t end = std::min(line.find('\0'), line.size() - 1);
    const auto number = parse_number<std::uint64_t>(line.substr(end + 1));
    if (!number) throw Failure("failed to parse rg count output " + std::string(line));
    auto path = search.path(line.substr(0, end));
    if (path && *number > 0) counts.emplace_back(*std::move(path), *number);
  }
  // Sorted before the cut, so that the limit keeps the first files by path, in whatever order
  // ripgrep has told them. Here the limit counts files, not lines.
  std::ranges::sort(counts);
  counts.resize(std::min<std::uint64_t>(counts.size(), limit_of(search.query)));
  return counts;
}

SearchResults search_with_ripgrep(const TreeSearch& search) {
  const QueryConfig& query = search.query;
  if (query.search_mode == SearchMode::line_matches) return matching_lines(search);
  SearchResults results;
  // This counts lines, not matches: a line with two matches gives 1 here and 2 with
  // "--count-matches". That is why the mode count_matches needs a second run.
  for (auto& [path, lines] : count(search, "--count")) {
    ++results.searches_with_match;
    results.matched_lines += lines;
    if (query.search_mode == SearchMode::files_with_matches) results.matched_paths.push_back(path);
    if (query.search_mode == SearchMode::count_only) results.file_counts.push_back({path, lines});
  }
  results.candidate_docs = results.searches_with_match;
  if (query.search_mode == SearchMode::count_matches) {
    for (auto& [path, matches] : count(search, "--count-matches")) {
      results.matched_occurrences += matches;
      results.file_match_counts.push_back({path, matches});
    }
  }
  return results;
}

}  // namespace

// Says for the scan what ripgrep() says with its options. RepoRuntime::glob() lists files by it
// too.
ScanOptions files_of(const BuildConfig& config) {
  return {.max_file_size = config.max_file_size,
          .respect_ignore = config.corpus_mode == protocol::CorpusModeConfig::respect_ignore,
          .include_hidden = config.include_hidden,
          .links = false,
          .excluded = config.storage_root};
}

TreeSearchResult search_tree(const BuildConfig& config, const QueryConfig& query,
                             const std::vector<std::filesystem::path>& roots,
                             const PathFilter* filter) {
  try {
    return {protocol::SearchBackend::rg_fallback,
            search_with_ripgrep({config, query, roots, filter})};
  } catch (const std::exception& error) {
    // It may be missing, or not like a pattern that we understand.
    if (std::getenv("QUARRIX_LOG_TRANSITION_FALLBACKS")) {
      std::clog << fill_in(
          "quarrix[query][debug] rg fallback failed for repo={} pattern=\"{}\": {}\n",
          config.repo_path.string(), query.pattern, error.what());
    }
  }
  std::vector<std::filesystem::path> there = roots;
  std::error_code unseen;
  std::erase_if(there, [&](const auto& root) { return !std::filesystem::exists(root, unseen); });
  // Asks `roots`, not `there`: if all the given roots are gone, the scan gets none, and doesn't
  // turn to the whole repository.
  if (roots.empty()) there.push_back(config.repo_path);
  return {protocol::SearchBackend::scan_fallback,
          scan_search(query, there, files_of(config), filter)};
}

}  // namespace brask::search
