/*
 * Compares what stands before the first dot, in lower case and without blanks at its end, with a
 * fixed list and with numbered ports.
 */
#include "base/text/device_name.h"

#include <algorithm>
#include <array>
#include <string>

#include "base/text/ascii.h"

namespace brask {

bool is_device_name(std::string_view file_name) {
  std::string name = to_lower(file_name.substr(0, file_name.find('.')));
  // For nothing but blanks the search gives npos, and adding 1 makes that 0, so all is erased.
  name.erase(name.find_last_not_of(' ') + 1);
  constexpr auto kNames =
      std::to_array<std::string_view>({"con", "prn", "aux", "nul", "conin$", "conout$", "clock$"});
  constexpr auto kNumbers =
      std::to_array<std::string_view>({"1", "2", "3", "4", "5", "6", "7", "8", "9", "¹", "²", "³"});
  const bool is_port = name.starts_with("com") || name.starts_with("lpt");
  // "com1" leaves "1" and matches; "com10" doesn't.
  return std::ranges::count(kNames, name) > 0 ||
         (is_port && std::ranges::count(kNumbers, std::string_view(name).substr(3)) > 0);
}

}  // namespace brask
