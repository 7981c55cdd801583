// read_file: the whole content of a regular file.
#pragma once

#include <cstddef>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>

namespace brask {

// Anybody may have packed a project with a file that is large and holds nothing: to read it would
// end us. Only who has made a file himself, or knows how large it is, reads one of any size.
inline constexpr std::size_t kUsualLargest = 256 << 20;
inline constexpr std::size_t kAnySize = std::numeric_limits<std::size_t>::max();

// Nothing when there is no such file. Every other failure is a std::system_error:
// "Can't read {path}: {the system's text}". One is that the file is larger than `largest`, or no
// regular file, at the end of all links: a device may have no end.
std::optional<std::string> read_file(const std::filesystem::path& path,
                                     std::size_t largest = kUsualLargest);

// The same for those who can do without the file: nothing for all that read_file() refuses.
std::optional<std::string> readable_file(const std::filesystem::path& path,
                                         std::size_t largest = kUsualLargest);

}  // namespace brask
