// file_digest: the SHA-256 of a file that may be too large for the memory.
#pragma once

#include <filesystem>
#include <string>

namespace brask {

// In hexadecimal digits, of what the descriptor still has to give. Both throw std::system_error.
std::string file_digest(int descriptor);
std::string file_digest(const std::filesystem::path& file);

}  // namespace brask
