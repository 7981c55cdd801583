#include "search/index/index_document.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"

template struct brask::RecordCode<brask::SegmentMeta>;

namespace brask {

std::optional<std::string> language_from_logical_path(std::string_view path) {
  const std::string_view name = file_name_from_logical_path(path);
  const std::size_t dot = name.rfind('.');
  if (dot == std::string_view::npos || dot == 0 || name == "..") return std::nullopt;
  return to_lower(name.substr(dot + 1));
}

std::string_view file_name_from_logical_path(std::string_view path) {
  const std::size_t end = path.find_last_not_of('/');
  if (end == std::string_view::npos) return path;
  const std::string_view trimmed = path.substr(0, end + 1);
  const std::string_view name = trimmed.substr(trimmed.rfind('/') + 1);
  return name == ".." ? path : name;
}

}  // namespace brask
