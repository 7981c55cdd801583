// walk_files: the files below a directory that are worth searching.
#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace brask::search {

struct WalkedFile {
  std::string path;        // absolute and without links
  std::string_view below;  // its end: the path from where the walk began
};

// False ends the whole walk.
using FileVisitor = std::function<bool(const WalkedFile&)>;

struct WalkOptions {
  bool respect_ignore = true;  // see ignore_rules.h
  bool hidden = true;          // also names that begin with a dot
  bool links = false;          // also gives symbolic links, whatever they lead to
  // Asked for every file and directory below `start`, from several tasks at once. True leaves
  // it out, with all that is below it.
  std::function<bool(const WalkedFile&, bool is_directory)> leaves_out;
  // A directory that can't be read is a std::system_error, and not passed over.
  bool must_read_all = false;
};

// Gives every regular file below `start` to one of the visitors. Links are not followed.
// `start` itself may be a link, and is never left out; when it is a file, that is the only
// one, and `below` its name.
//
// A single visitor is called right here, with the files of a directory by name, before
// those of the directories in it. Several have a task each. What a visitor throws ends the
// walk and comes out here. Throws std::system_error when nothing is at `start`, and Cancelled
// at the next file when cancelled.
void walk_files(const std::filesystem::path& start, std::span<const FileVisitor> visitors,
                const WalkOptions& options = {});

// How many visitors make a walk as fast as it gets on this machine.
std::size_t useful_visitors();

}  // namespace brask::search
