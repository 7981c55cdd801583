// What git's index says of its files, read without git.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

namespace brask {

struct IndexedFile {
  std::string name;
  std::uint32_t mode;
  std::uint32_t changed_seconds, changed_nanoseconds;  // when it was last changed in any way

  bool is_submodule() const { return (mode & 0xF000) == 0xE000; }
};

// Of the index in that directory of a repository, if there is one, and of those from which git
// takes a part of it. `visit` says whether to go on. Gives whether it has seen all: what can't be
// read as an index may have any files for git.
bool visit_index(const std::filesystem::path& own,
                 const std::function<bool(const IndexedFile&)>& visit);

}  // namespace brask
