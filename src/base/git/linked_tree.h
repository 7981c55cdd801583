// A working tree that git has linked to the first one of its repository, such as a worker's.
#pragma once

#include <filesystem>
#include <optional>

namespace brask {

struct LinkedTree {
  std::filesystem::path top;
  std::filesystem::path main;  // the top of the first one
};

// The linked tree that an absolute directory is in, found without running git. Nothing in the first
// tree itself, in a submodule and in a repository without one.
std::optional<LinkedTree> linked_tree_around(const std::filesystem::path& directory);

}  // namespace brask
