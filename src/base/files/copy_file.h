// One more file with the same bytes, whatever their number: the only way in which files are copied.
// That of the standard library takes the copy for whole when a full disk has refused its end.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string_view>

namespace brask {

// All of these share the blocks on the disk where that can do it, so that it takes neither time nor
// room. The copy is new; nothing is left of it when they throw std::system_error.

// For its owner alone, and on the disk then. Follows no link.
void copy_file_to(const std::filesystem::path& from, const std::filesystem::path& to);

// With the permissions and the date that the file has. The system decides when it gets to the disk.
void copy_file_like(const std::filesystem::path& from, const std::filesystem::path& to);

// The same with one more name of the file itself where both places are on one disk. For a file that
// nobody writes any more.
void keep_file_at(const std::filesystem::path& from, const std::filesystem::path& kept);

// A new file of these bytes. The system decides when it gets to the disk.
void write_file_at(const std::filesystem::path& place, std::string_view bytes, mode_t mode);

}  // namespace brask
