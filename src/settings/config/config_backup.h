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

// Keys that the user has removed since stand in the copies. So only the latest few of a settings
// file stay, for four weeks. Never fails.
void remove_old_backups(const std::filesystem::path& file);

}  // namespace brask
