// The files of a repository that a search index holds, and which of them are text.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "search/files/path_filter.h"

namespace brask::search {

struct RepositoryFile {
  std::string path;
  std::uint64_t size = 0;
};

struct ScanOptions {
  std::uint64_t max_file_size = 0;
  bool respect_ignore = true;
  bool include_hidden = false;
  bool links = true;                              // also symbolic links to files
  std::optional<std::filesystem::path> excluded;  // a directory that is left out
};

// The regular files at and below the roots, root by root, and by path within each. Links to
// files count, those to directories aren't followed. Leaves out the directories where this
// program keeps its own files. What can't be listed, and a root that isn't there, fail with
// std::system_error.
std::vector<RepositoryFile> scan_paths(std::span<const std::filesystem::path> roots,
                                       const ScanOptions& options,
                                       const PathFilter* filter = nullptr);

// Where the index of a repository lies in it, unless somebody says otherwise.
inline constexpr std::string_view kIndexDirectory = ".quarrix-index-engine";

// Whether one of the names in a path is that of a directory of this program.
bool is_workspace_internal_path(std::string_view path);

// Whether a content may be text: its beginning has no zero byte. The rest isn't looked at.
inline constexpr std::size_t kBeginning = 8192;
bool begins_as_text(std::string_view bytes);

// The same for a file, which is text for a search then and need not be UTF-8. False when it can't
// be read.
bool is_corpus_text_file(const std::filesystem::path& path);

// Nothing unless all of it is UTF-8, and its beginning has no zero byte.
std::optional<std::string> read_text_file(const std::filesystem::path& path);

}  // namespace brask::search
