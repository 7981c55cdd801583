// Packing files into a ZIP archive, and unpacking archives.
#pragma once

#include <filesystem>

namespace brask {

// Packs a file or a directory into a new archive beside it, and gives its path. Throws Failure,
// and leaves no part of an archive then.
std::filesystem::path compress_path(const std::filesystem::path& source);

// Unpacks a ZIP or tar archive, the latter also compressed, into a new directory beside it, and
// gives its path. Throws Failure, and leaves no directory then; so it does for an archive that
// wants to write anywhere else.
std::filesystem::path decompress_path(const std::filesystem::path& archive);

}  // namespace brask
