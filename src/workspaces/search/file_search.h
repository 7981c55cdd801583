// Searches of files by name or by what is in them, below a directory and without an index. The
// daemon's own directories are left out.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "workspaces/search/search_matcher.h"

namespace brask {

// The application has two kinds of search, which have grown apart.
enum class SearchForm {
  answered,  // the command that asks gets the hits
  streamed,  // events bring them
};

struct FileSearch {
  std::filesystem::path root;
  std::string pattern;
  MatchRules rules;
  std::size_t limit = 1;
  bool with_directories = true;  // when it is for names
  SearchForm form = SearchForm::answered;
};

struct LineHit {
  std::uint64_t number = 0;  // from 1
  std::string text;          // of the line, as far as it is shown
  std::string before;        // as much as is shown around the match
  std::string inside;
  std::string after;
};

struct FileHit {
  std::string path;
  std::string name;
  bool is_directory = false;
  std::vector<LineHit> lines;  // none in a search for names
};

struct FileHits {
  std::vector<FileHit> files;
  bool is_cut_off = false;  // there was more than the limit
  std::size_t files_read = 0;
  // Texts and documents that weren't searched, since they are too large or no UTF-8, and the first.
  std::size_t passed_over = 0;
  std::string first_passed_over;
};

// Both look into a directory before those in it, each in the order of names, and last at what git
// ignores. They end soon after `stop` turns true, with what they have until then. Throw Failure
// when there is no such directory, or the pattern is none.
FileHits search_names(const FileSearch& search, const std::atomic<bool>& stop);

// The limit counts lines. Looks into UTF-8 texts of up to 2 MiB, several at a time.
FileHits search_contents(const FileSearch& search, const std::atomic<bool>& stop);

}  // namespace brask
