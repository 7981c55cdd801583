// Paths of a repository's files: made plain, whole, or relative to its root.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace brask::search {

// Without ".", "..", and doubled or last slashes, by the text alone. A ".." that has nothing
// before it disappears.
std::string normalize_lexical_path(std::string_view path);

// The place of a path that is seen from `base`: without links, if it exists.
std::string normalize_path(const std::filesystem::path& path, const std::filesystem::path& base);
// The same for one that is seen from the current directory. That may be gone by now, which matters
// to relative paths only.
inline std::string normalize_path(const std::filesystem::path& path) {
  return normalize_path(path, path.is_absolute() ? "/" : std::filesystem::current_path());
}

// The place of a repository's file. Links stay.
std::string resolve_repo_path(const std::filesystem::path& root, const std::filesystem::path& path);

// As UTF-8: "src/main.rs", "" for the root itself, and the whole path when it lies elsewhere.
std::string repo_relative_path(std::string_view path, std::string_view root);

// The rest of a path that is `directory` or lies below it. Both have to be plain.
std::optional<std::string_view> path_within(std::string_view directory, std::string_view path);

}  // namespace brask::search
