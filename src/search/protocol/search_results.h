// What a search has found, in three forms.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask::search::protocol {

// Who answered.
enum class SearchBackend {
  indexed_clean,           // the index; the working tree has no changes
  indexed_workspace_view,  // the index, with the changes of the working tree over it
  rg_fallback,             // ripgrep, while the index was in transition
  scan_fallback,           // a scan of the files, when ripgrep failed too
};
constexpr auto words(SearchBackend) {
  return std::array{"indexed_clean", "indexed_workspace_view", "rg_fallback", "scan_fallback"};
}

struct LineMatch {
  std::string path;
  std::uint64_t line_number = 0;  // the first line is 1

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("line_number", it.line_number, required);
  }
};

struct FileCount {
  std::string path;
  std::uint64_t matched_lines = 0;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("matched_lines", it.matched_lines, required);
  }
};

struct FileMatchCount {
  std::string path;
  std::uint64_t matched_occurrences = 0;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("matched_occurrences", it.matched_occurrences, required);
  }
};

struct SearchNumbers {
  std::uint64_t candidate_docs = 0;       // that were looked into
  std::uint64_t searches_with_match = 0;  // and had one
  std::uint64_t bytes_searched = 0;
  std::uint64_t matched_lines = 0;
  std::uint64_t matched_occurrences = 0;
};

// The search mode decides which one of the lists is filled.
struct SearchResults : SearchNumbers {
  std::vector<std::string> matched_paths;
  std::vector<LineMatch> line_matches;
  std::vector<FileCount> file_counts;
  std::vector<FileMatchCount> file_match_counts;

  static void fields(auto& f, auto& it) {
    f("candidate_docs", it.candidate_docs, required);
    f("searches_with_match", it.searches_with_match, required);
    f("bytes_searched", it.bytes_searched, required);
    f("matched_lines", it.matched_lines, required);
    f("matched_occurrences", it.matched_occurrences, required);
    f("matched_paths", it.matched_paths);
    f("line_matches", it.line_matches);
    f("file_counts", it.file_counts);
    f("file_match_counts", it.file_match_counts);
  }
};

struct LineMatchFileSummary : FileCount {};

struct LineMatchSummary {
  std::uint64_t files_with_matches = 0;
  std::vector<LineMatchFileSummary> top_files;  // the most matching lines first, at most 10

  static void fields(auto& f, auto& it) {
    f("files_with_matches", it.files_with_matches, required);
    f("top_files", it.top_files);
  }
};

// ["lib/util.txt",[12,40]]
struct LineMatchFile {
  static constexpr bool array_only = true;
  std::string path;
  std::vector<std::uint64_t> line_numbers;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("line_numbers", it.line_numbers, required);
  }
};

struct LineMatchResults : SearchNumbers {
  bool limit_reached = false;
  LineMatchSummary summary;
  std::vector<LineMatchFile> files;

 protected:
  using Names = std::array<std::string_view, 8>;
  static void fields_named(const Names& names, auto& f, auto& it) {
    f(names[0], it.candidate_docs, required);
    f(names[1], it.searches_with_match, required);
    f(names[2], it.bytes_searched, required);
    f(names[3], it.matched_lines, required);
    f(names[4], it.matched_occurrences, required);
    f(names[5], it.limit_reached);
    f(names[6], it.summary);
    f(names[7], it.files);
  }
};

struct GroupedLineMatchResults : LineMatchResults {
  static void fields(auto& f, auto& it) {
    fields_named({"candidate_docs", "searches_with_match", "bytes_searched", "matched_lines",
                  "matched_occurrences", "limit_reached", "summary", "files"},
                 f, it);
  }
};

struct CompactLineMatchResults : LineMatchResults {
  static void fields(auto& f, auto& it) {
    fields_named({"c", "s", "b", "l", "o", "t", "u", "f"}, f, it);
  }
};

}  // namespace brask::search::protocol
