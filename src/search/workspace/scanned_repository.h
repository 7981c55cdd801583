// For tests: a repository whose files keep changing, and what a plain scan of them finds.
#pragma once

#include <array>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <string>
#include <string_view>

#include "base/git/test_repository.h"
#include "search/query/search_results.h"

namespace brask::search {

// The number of matching lines of each file.
using LineCounts = std::map<std::string, std::uint64_t>;

inline LineCounts line_counts(const SearchResults& results) {
  LineCounts counts;
  for (const FileCount& file : results.file_counts) counts[file.path] += file.matched_lines;
  return counts;
}

class ScannedRepository : public TestRepository {
 public:
  // Every file has lines of a few words only, so that each word is in many of them.
  static constexpr std::array<const char*, 5> kWords = {"alpha", "beta", "gamma", "delta", "omega"};

  LineCounts scan(std::string_view word) const {
    namespace fs = std::filesystem;
    LineCounts counts;
    for (fs::recursive_directory_iterator entry(path()), end; entry != end; ++entry) {
      if (entry->path().filename() == ".git") {
        entry.disable_recursion_pending();
      } else if (entry->is_regular_file() && !entry->is_symlink()) {
        std::ifstream file(entry->path());
        const std::string name = entry->path().lexically_relative(path());
        for (std::string line; std::getline(file, line);) {
          if (line.find(word) != line.npos) ++counts[name];
        }
      }
    }
    return counts;
  }

  // Writes, removes or renames a few files.
  void change_files() {
    for (int changes = 1 + pick(4); changes > 0; --changes) {
      const std::string name = any_name();
      switch (pick(4)) {
        case 0:
          std::filesystem::remove(*this / name);
          break;
        case 1:
          if (std::filesystem::exists(*this / name)) {
            std::filesystem::rename(*this / name, (*this / name).replace_filename(file_name()));
          }
          break;
        default:
          write(name, any_text());
      }
    }
  }

  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

 private:
  std::string file_name() { return std::to_string(pick(12)) + ".txt"; }
  std::string any_name() {
    return (pick(2) ? "" : "d" + std::to_string(pick(3)) + "/") + file_name();
  }
  std::string any_text() {
    std::string text;
    for (int lines = pick(6); lines > 0; --lines) {
      for (int words = 1 + pick(3); words > 0; --words) {
        text.append(kWords[static_cast<std::size_t>(pick(kWords.size()))]).append(" ");
      }
      text += "\n";
    }
    return text;
  }

  std::mt19937 random_{1};
};

}  // namespace brask::search
