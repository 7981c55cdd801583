// canonical_text: a path as applications are told of it.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "base/files/alike_name.h"
#include "base/text/utf8.h"

namespace brask {

// Without links, if something is there, also by a name that only looks like it; in UTF-8 in any
// case.
inline std::string canonical_text(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::path resolved = std::filesystem::canonical(path, error);
  if (error) resolved = std::filesystem::canonical(named_on_disk(path), error);
  return to_utf8(error ? path.native() : resolved.native());
}

}  // namespace brask
