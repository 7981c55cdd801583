// What a crash may leave of a file on its way to its place.
#pragma once

#include <string_view>

namespace brask {

// Whether we give such names to what isn't whole yet, beside the place where it will be.
inline bool is_half_written(std::string_view name) {
  return (name.starts_with(".brask-") || name.starts_with(".marivex-upload-")) &&
         (name.ends_with(".tmp") || name.ends_with(".part"));
}

}  // namespace brask
