// canonical_text: a path as applications are told of it.
#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "base/text/utf8.h"

namespace brask {

// Without links, if something is there; in UTF-8 in any case.
inline std::string canonical_text(const std::filesystem::path& path) {
  std::error_code error;
  const std::filesystem::path resolved = std::filesystem::canonical(path, error);
  return to_utf8(error ? path.native() : resolved.native());
}

}  // namespace brask
