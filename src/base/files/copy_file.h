// copy_file_to: one more file with the same bytes, whatever their number.
#pragma once

#include <filesystem>

namespace brask {

// Shares the blocks on the disk where that can do it, so that it takes neither time nor room. The
// copy is new, for its owner alone, and on the disk then; nothing is left of it when this throws
// std::system_error.
void copy_file_to(const std::filesystem::path& from, const std::filesystem::path& copy);

// The same with one more name of the file itself where both places are on one disk. For a file that
// nobody writes any more.
void keep_file_at(const std::filesystem::path& from, const std::filesystem::path& kept);

}  // namespace brask
