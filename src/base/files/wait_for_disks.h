// wait_for_disks: what stands between "written" and "there, whatever becomes of the power".
#pragma once

#include <filesystem>
#include <vector>

namespace brask {

// Ends when all is on the disks of these places that anybody has written there before. Passes over
// places that are gone. Throws std::system_error when a disk has failed to take something.
void wait_for_disks(const std::vector<std::filesystem::path>& places);

// The same for one file, or for the names in a directory, and nothing else.
void wait_for_disk(const std::filesystem::path& path);

// The same for many of them, which a disk takes together.
void wait_for_each(const std::vector<std::filesystem::path>& paths);

}  // namespace brask
