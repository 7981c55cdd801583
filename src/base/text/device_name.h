// is_device_name: for files that may come to any system.
#pragma once

#include <string_view>

namespace brask {

// Whether some systems keep that name for a device, whatever follows its first dot: "con",
// "Aux.txt", "lpt1".
bool is_device_name(std::string_view file_name);

}  // namespace brask
