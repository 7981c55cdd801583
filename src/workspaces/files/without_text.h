// What holds no text that anybody has written: directories that tools fill, and pictures, archives
// and programs.
#pragma once

#include <string_view>

namespace brask {

bool is_filled_by_tools(std::string_view directory);

// Whether files with that extension are such, in small letters and without the dot.
bool is_binary_extension(std::string_view extension);

}  // namespace brask
