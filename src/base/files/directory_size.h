// directory_size: how many bytes all files below a directory hold.
#pragma once

#include <cstdint>
#include <filesystem>

namespace brask {

// Links are left out, and what can't be read is passed over.
std::uint64_t directory_size(const std::filesystem::path& directory);

}  // namespace brask
