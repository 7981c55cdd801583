// place_for_programs: where we put what is to be run, and goes again.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>

namespace brask {

// The directory for temporary files, or on machines that run nothing from there another one that
// is the user's to write. `longest` is for who needs short paths.
std::filesystem::path place_for_programs(std::size_t longest = std::string::npos);

}  // namespace brask
