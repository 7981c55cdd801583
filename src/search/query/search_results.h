// SearchResults: what a search has found.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace brask::search {

struct LineMatch {
  std::string path;
  std::uint64_t line_number;  // the first line is 1
  bool operator==(const LineMatch&) const = default;
};

struct LineMatchFile {
  std::string path;
  std::vector<std::uint64_t> line_numbers;
  bool operator==(const LineMatchFile&) const = default;
};

struct FileCount {
  std::string path;
  std::uint64_t matched_lines;
  bool operator==(const FileCount&) const = default;
};

struct FileMatchCount {
  std::string path;
  std::uint64_t matched_occurrences;
  bool operator==(const FileMatchCount&) const = default;
};

// The numbers are there in every search mode; of the lists only that of the mode is filled.
// A document without a match is in none.
struct SearchResults {
  std::uint64_t candidate_docs = 0;  // that had to be looked into
  std::uint64_t searches_with_match = 0;
  std::uint64_t bytes_searched = 0;
  std::uint64_t matched_lines = 0;
  std::uint64_t matched_occurrences = 0;

  std::vector<std::string> matched_paths;       // files_with_matches
  std::vector<LineMatch> line_matches;          // for searches by other programs
  std::vector<LineMatchFile> line_match_files;  // line_matches
  std::vector<FileCount> file_counts;           // count_only
  std::vector<FileMatchCount> file_match_counts;
};

}  // namespace brask::search
