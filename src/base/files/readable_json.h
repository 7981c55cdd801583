// readable_json: what another program has left in a JSON file, for those who can do without it.
#pragma once

#include <cstddef>
#include <filesystem>
#include <limits>
#include <string>
#include <string_view>

#include "base/files/read_file.h"
#include "base/json/json.h"

namespace brask {

// Null when there is no such file, or none that can be read. Byte order marks don't count.
inline Json readable_json(const std::filesystem::path& file,
                          std::size_t largest = std::numeric_limits<std::size_t>::max()) try {
  const std::string content = readable_file(file, largest).value_or("");
  std::string_view text = content;
  while (text.starts_with("\uFEFF")) text.remove_prefix(3);
  return parse_json(text);
} catch (const JsonError&) {
  return {};
}

}  // namespace brask
