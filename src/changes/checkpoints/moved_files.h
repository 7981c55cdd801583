// Where files stand now that somebody has renamed or moved since they were edited, with whatever
// program. Who takes an edit back looks there for it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>

namespace brask {

// The file that stands at a path, as its disk knows it under any name. Empty where there is none.
std::string file_identity(const std::filesystem::path& place);
// When that file or folder was made, in Unix milliseconds. Where the disk doesn't tell, when it was
// changed.
std::uint64_t born_at(const std::filesystem::path& place);

// Where files are now below `root`, by the places where they were. These are known by what
// file_identity() has told there, at that moment or later. Looks at all files but for those of
// other repositories and working trees.
std::map<std::filesystem::path, std::filesystem::path> find_moved(
    const std::filesystem::path& root, const std::map<std::string, std::filesystem::path>& known,
    std::uint64_t since_ms);

}  // namespace brask
