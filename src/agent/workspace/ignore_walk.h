// ignore_walk: the files below a directory that are worth searching.
#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace brask {

struct WalkedFile {
  std::string path;        // absolute and without links
  std::string_view below;  // its end: the path from where the walk began
};

// False ends the whole walk.
using FileVisitor = std::function<bool(const WalkedFile&)>;

// Gives every regular file below `start` to one of the visitors, except what is ignored (see
// ignore_rules.h) and what version control and builds keep for themselves. Hidden files are
// included; links are not followed, and what can't be read is passed over. `start` itself
// may be a link, and is never ignored; when it is a file, that is the only one, and `below`
// its name.
//
// A single visitor is called right here, with the files of a directory by name, before
// those of the directories in it. Several have a task each. Throws std::system_error when
// nothing is at `start`, and Cancelled at the next file when cancelled.
void walk_files(const std::filesystem::path& start, std::span<const FileVisitor> visitors);

}  // namespace brask
