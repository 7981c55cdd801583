// What is in a directory, as the explorer of the application shows it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

// One file or directory. Links count as what they name.
struct ExplorerNodeDto {
  std::string path;
  std::string name;
  bool is_directory = false;
  std::optional<std::uint64_t> size;
  std::optional<std::string> extension;
  std::optional<std::int64_t> last_modified;             // seconds since 1970
  std::optional<std::vector<ExplorerNodeDto>> children;  // in trees, as far as they go

  static void fields(auto& f, auto& it) {
    f("children", it.children);
    f("extension", it.extension, null_when_absent);
    f("isDirectory", it.is_directory);
    f("lastModified", it.last_modified, null_when_absent);
    f("name", it.name);
    f("path", it.path);
    f("size", it.size, null_when_absent);
  }
};

struct DirectoryPage {
  std::vector<ExplorerNodeDto> children;
  std::size_t total = 0;  // in the whole directory
};

// What a request wants of a directory, by its "offset" and "limit".
struct PageRange {
  std::uint64_t offset = 0;
  std::uint64_t limit = 100;

  static PageRange of(const Json& request);
};

// A page as the explorer gets it.
Json to_json(const DirectoryPage& page, PageRange range);

// What stands behind the last dot of a name, if there is one behind its beginning.
std::optional<std::string> file_extension(std::string_view name);

// Directories first, then by name whatever the case of letters. Throws Failure when it is no
// directory or can't be read.
DirectoryPage list_directory(const std::filesystem::path& directory, std::uint64_t offset = 0,
                             std::uint64_t limit = UINT64_MAX);

// The directory itself with all that is in it, `depth` levels deep and up to 20,000 nodes. What
// version control keeps is left out. Links are not followed.
ExplorerNodeDto build_file_tree(const std::filesystem::path& root, std::uint64_t depth);

// The names of the files in a directory, if it is there; only those with one of the extensions
// unless there are none.
std::vector<std::string> list_directory_files(const std::filesystem::path& directory,
                                              const std::vector<std::string>& extensions);

}  // namespace brask
