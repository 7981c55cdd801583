// The names of what an index keeps in its directories.
#pragma once

#include <filesystem>
#include <string>

namespace brask::search {

// The place of a segment, delete segment or manifest in its directory. Throws AppError
// when the id is no name, or the directory a link: what is read from a damaged file, or has come
// with a pull, must not lead elsewhere.
std::filesystem::path artifact_path(const std::filesystem::path& directory, const std::string& id,
                                    const char* extension = "");

}  // namespace brask::search
