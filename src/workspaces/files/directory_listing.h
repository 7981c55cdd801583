// DirectoryListing: the names in a directory, read in one go.
#pragma once

#include <dirent.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace brask {

// Throws Failure when there is none.
void check_directory(const std::filesystem::path& directory);

struct ListedEntry {
  std::string name;
  std::string folded;  // the same without capital letters, to sort by
  bool is_directory;   // also when it is a link to one
  bool is_link;
};

struct DirectoryListing {
  // Costs no look at the single files, unless they are links. Throws Failure.
  static DirectoryListing read(const std::filesystem::path& directory);

  std::string path;
  std::unique_ptr<DIR, int (*)(DIR*)> open;  // so that nobody has to find the way to each file
  std::vector<ListedEntry> entries;          // in any order
};

}  // namespace brask
