// file_search: finds files below a directory by their names, and lines by their text.
//
// Both leave out what git ignores, what version control and builds keep for themselves, see
// search/files/walk_files.h, and the daemon's own directories. Results are named from `root` when
// they lie below it, and by their whole path otherwise. `start` is a directory or a single file; a
// missing one fails with std::system_error. Cancelling ends a search at the next file.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agent/workspace_port.h"

namespace brask {

// The path from `root`, without dots and doubled slashes, when it lies below. Links count
// as plain names.
std::optional<std::string> path_below(const std::filesystem::path& root,
                                      const std::filesystem::path& path);

// The files whose path from `start` matches the glob, see search/files/glob.h; a `start` that
// is a file is matched by its name. In the order found: the files of a directory by name,
// and before those of the directories in it.
std::vector<std::string> find_files(const std::filesystem::path& root,
                                    const std::filesystem::path& start, const std::string& pattern,
                                    std::size_t limit);

// The lines that match a regular expression, by path and number. Of more than `limit` it
// gives some. Looks at UTF-8 text of up to 8 MiB a file, and into none of the SecretPlaces.
GrepResult find_lines(const std::filesystem::path& root, const std::filesystem::path& start,
                      const std::string& pattern, std::size_t limit);

}  // namespace brask
