// Absolute paths of directories and what lies in them, for those who watch them.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace brask {

std::string path_in(std::string_view directory, std::string_view name);

bool is_below(std::string_view directory, std::string_view path);

// Of a sorted set or map of paths, the range of those below a directory.
auto all_below(auto& sorted, const std::string& directory) {
  std::string edge = path_in(directory, "");
  const auto first = sorted.lower_bound(edge);
  ++edge.back();
  return std::pair(first, sorted.lower_bound(edge));
}

// Tells each name in a directory. False, with errno, when it can't be read.
bool list_directory(const std::string& directory,
                    const std::function<void(std::string_view name, bool is_directory)>& found);

}  // namespace brask
