// What the beginning of an image file says about it.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace brask {

struct ImageHeader {
  std::string_view format;  // "png", "jpeg", "gif", "webp" or "bmp"
  // In pixels. Both are 0 when they are unknown.
  std::uint32_t width = 0;
  std::uint32_t height = 0;
};

// Takes the whole file or as much of its beginning as there is. Nothing when it is no
// image of these formats.
std::optional<ImageHeader> read_image_header(std::string_view bytes);

}  // namespace brask
