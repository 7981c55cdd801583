#include "workspaces/transfers/file_reference.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

std::string percent_decoded(std::string_view text) {
  std::string decoded;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const std::string_view digits = text.substr(at + 1, 2);
    const bool is_code = text[at] == '%' && digits.size() == 2 && !digits.starts_with('+');
    const auto code = is_code ? parse_number<std::uint8_t>(digits, 16) : std::nullopt;
    decoded += code ? static_cast<char>(*code) : text[at];
    if (code) at += 2;
  }
  if (!is_utf8(decoded)) throw Failure("Invalid encoded file reference");
  return decoded;
}

}  // namespace

std::string normalize_file_reference(std::string_view reference) {
  if (reference.starts_with("marivex://")) return std::string(reference);
  std::string path(reference);
  for (const std::string_view scheme : {"computer://", "file://", "file:"}) {
    if (!reference.starts_with(scheme)) continue;
    path = percent_decoded(reference.substr(scheme.size()));
    break;
  }
  constexpr std::string_view kFolder = "{{workspaceFolder}}/";
  if (path.starts_with(kFolder)) path.erase(0, kFolder.size());
  if (path.size() >= 3 && path[0] == '/' && path[2] == ':') path.erase(0, 1);
  if (path.empty() || path.find('\0') != path.npos)
    throw Failure("Empty or invalid file reference");
  return path;
}

}  // namespace brask
