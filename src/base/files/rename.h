// Renaming within one file system, in one step and without losing anything.
#pragma once

#include <filesystem>

namespace brask {

// Gives a file or directory a name that nothing has. Throws std::system_error: EEXIST when
// something has it, EXDEV when it would be on another file system.
void rename_to_new(const std::filesystem::path& from, const std::filesystem::path& to);

// Lets two entries change their places. Throws std::system_error.
void exchange_names(const std::filesystem::path& a, const std::filesystem::path& b);

}  // namespace brask
