// pack_zip: a file or a directory with all that is in it, as a ZIP archive.
#pragma once

#include <filesystem>

namespace brask {

// Writes the archive to an open file. Links in the directory stay links; what is neither a file, a
// directory nor a link is left out. Throws Failure.
void pack_zip(const std::filesystem::path& source, int file);

}  // namespace brask
