// What a crash may leave of a file on its way to its place.
#pragma once

#include <filesystem>
#include <string_view>

namespace brask {

// Whether we give such names to what isn't whole yet, beside the place where it will be.
inline bool is_half_written(std::string_view name) {
  return (name.starts_with(".brask-") || name.starts_with(".marivex-upload-")) &&
         (name.ends_with(".tmp") || name.ends_with(".part"));
}

// Removes a FreshFile with such a name if its writer has died. Nobody else locks one. Never throws.
void remove_if_left(const std::filesystem::path& file);

// The same for all of them in a folder.
void remove_what_is_left_in(const std::filesystem::path& folder);

}  // namespace brask
