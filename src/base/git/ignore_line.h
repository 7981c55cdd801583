// add_ignore_line: git isn't to see a folder that we make in somebody's repository.
#pragma once

#include <filesystem>
#include <string_view>

namespace brask {

// Appends a line such as "/.cache/" to a file such as "info/exclude" in a directory, which is made
// when it is missing; its own folder must exist. Does nothing when a line for that folder,
// or one that it lies in, is there, with or without slashes around it. Keeps to the line ends of
// the file. Where a link leads to the file it stays as it is, and the log says so: anybody may have
// made that. Throws std::system_error.
void add_ignore_line(const std::filesystem::path& directory, const std::filesystem::path& relative,
                     std::string_view line);

// The same for a folder in the working tree `root`, in the repository's own exclude file, which all
// its working trees share: a line in .gitignore would be a change that keeps the user from pulling,
// and goes away with his next stash. Does nothing where there is no repository.
void ignore_folder(const std::filesystem::path& root, std::string_view line);

}  // namespace brask
