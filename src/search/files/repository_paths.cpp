/*
 * Makes paths plain and relates them to a root. All of it works on the text alone, except
 * normalize_path, which resolves links after the text is plain. path_within expects plain paths,
 * so repo_relative_path normalizes both sides first.
 */
#include "search/files/repository_paths.h"

#include <algorithm>

#include "base/files/link_target.h"
#include "base/text/utf8.h"

namespace brask::search {

std::string normalize_lexical_path(std::string_view path) {
  std::string plain;  // each name with a slash before it
  for (std::size_t at = 0; at < path.size();) {
    const std::size_t end = std::min(path.find('/', at), path.size());
    const std::string_view name = path.substr(at, end - at);
    at = end + 1;
    if (name == "..") {
      // "/a/b" becomes "/a". With nothing left, rfind gives npos and the size, 0, is taken
      // instead.
      plain.resize(std::min(plain.rfind('/'), plain.size()));
    } else if (!name.empty() && name != ".") {
      plain.append("/").append(name);
    }
  }
  if (!path.starts_with('/')) return plain.substr(plain.empty() ? 0 : 1);
  return plain.empty() ? "/" : plain;
}

std::string normalize_path(const std::filesystem::path& path, const std::filesystem::path& base) {
  return link_target(resolve_repo_path(base, path)).string();
}

std::string resolve_repo_path(const std::filesystem::path& root,
                              const std::filesystem::path& path) {
  // An absolute path replaces the root when joined, so "/other/./a" gives "/other/a".
  return normalize_lexical_path((root / path).native());
}

std::string repo_relative_path(std::string_view path, std::string_view root) {
  const std::string plain = normalize_lexical_path(path);
  return to_utf8(path_within(normalize_lexical_path(root), plain).value_or(plain));
}

std::optional<std::string_view> path_within(std::string_view directory, std::string_view path) {
  // The root "/" becomes empty, and then every absolute path lies within it.
  if (directory.ends_with('/')) directory.remove_suffix(1);
  if (!path.starts_with(directory)) return std::nullopt;
  path.remove_prefix(directory.size());
  // The match has to end at a whole name: "/repository/a" less "/repo" leaves "sitory/a", which is
  // refused below.
  if (path.starts_with('/')) return path.substr(1);
  if (path.empty() || directory.empty()) return path;
  return std::nullopt;
}

}  // namespace brask::search
