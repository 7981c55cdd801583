// What goes with a folder that is deleted, and what of it can come back.
#pragma once

#include <filesystem>
#include <vector>

namespace brask {

struct FolderFiles {
  std::vector<std::filesystem::path> kept;  // links among them
  std::vector<std::filesystem::path> lost;  // more than is kept of one folder, or can't be read
};

// Those below a folder of this machine. None when there is no folder, or a link in its place.
FolderFiles files_in_folder(const std::filesystem::path& folder);

}  // namespace brask
