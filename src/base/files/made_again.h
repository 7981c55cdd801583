// What programs make anew by themselves, so that nobody misses it for long.
#pragma once

#include <filesystem>

namespace brask {

// A folder with nothing else, whatever project it's in: "node_modules", and what is marked as a
// cache.
bool is_cache(const std::filesystem::path& folder);

// Whether a program has noted in the folder that all there is its own: CMake, or Python in a
// virtual environment.
bool is_marked_by_builds(const std::filesystem::path& folder);

// All these, and what builds leave: folders such as "build", and compiled files. That holds for
// what git ignores. Elsewhere such a folder may have the only copy of a site.
bool is_made_again(const std::filesystem::path& place);

}  // namespace brask
