// What git's index says of its files, read without git.
#pragma once

#include <sys/stat.h>

#include <compare>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct IndexedFile {
  // Of which the index has only so many bits.
  struct Moment {
    std::uint32_t seconds, nanoseconds;
    auto operator<=>(const Moment&) const = default;
  };

  std::string name;
  std::string_view id;  // of its text, as bytes; for as long as somebody visits it
  // As the disk said when git had written or read it.
  Moment changed, written;
  std::uint32_t inode, mode, size;
  // Git was told to take it for unchanged, or to leave it out of the working tree.
  bool is_marked;

  bool is_regular() const { return mode >> 12 == 0x8; }
};

// What the disk says of a file or link; nothing but zeros where there is none.
using Facts = struct statx;
Facts look_at(const std::filesystem::path& place);
IndexedFile::Moment moment_of(const statx_timestamp& time);

// Of the index in that directory of a repository, if there is one, and of those from which git
// takes a part of it. `visit` says whether to go on. Gives whether it has seen all: what can't be
// read as an index may have any files for git.
bool visit_index(const std::filesystem::path& own,
                 const std::function<bool(const IndexedFile&)>& visit);

// The submodules that it names. Git itself is asked: whoever has written an index that we read in
// another way could hide one. Throws Failure.
std::vector<std::string> submodules_in(const std::filesystem::path& own);

}  // namespace brask
