// Copies of the settings file from before something drastic.
#pragma once

#include <filesystem>
#include <string>

namespace brask {

// Copies the file into "backups" beside it, for its owner's eyes only, and reads the
// copy back. Gives the path of the copy. Throws Failure, which begins with `aborted`:
// "Reset aborted: cannot read ...".
std::filesystem::path back_up_config(const std::filesystem::path& file, const std::string& reason,
                                     const std::string& aborted);

}  // namespace brask
