// named_on_disk, picked_on_disk, spelled_on_disk: which file is meant by a name that somebody has
// typed or seen.
#pragma once

#include <filesystem>

namespace brask {

// The path as it is on the disk. Where a name isn't there, but just one that differs only in how
// its letters are composed, that one is meant: files from a Mac have such names, and no keyboard
// writes them.
std::filesystem::path named_on_disk(const std::filesystem::path& path);

// The same for what a user has picked from a list, where each name is told in UTF-8: those in
// archives from elsewhere may be in another encoding.
std::filesystem::path picked_on_disk(const std::filesystem::path& path);

// The path with the letters that the disk has for each name below the root, where "A.txt" and
// "a.txt" are one file. What isn't there stays as it is written.
std::filesystem::path spelled_on_disk(const std::filesystem::path& root,
                                      const std::filesystem::path& path);

}  // namespace brask
