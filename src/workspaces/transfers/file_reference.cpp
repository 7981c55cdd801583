/*
 * Takes a scheme, percent codes and the workspace folder mark off a reference, in this order, and
 * refuses what is then empty or holds a null character.
 */
#include "workspaces/transfers/file_reference.h"

#include "base/failure.h"
#include "base/text/percent_decoded.h"
#include "base/text/utf8.h"

namespace brask {

std::string normalize_file_reference(std::string_view reference) {
  if (reference.starts_with("marivex://")) return std::string(reference);
  std::string path(reference);
  for (const std::string_view scheme : {"computer://", "file://", "file:"}) {
    if (!reference.starts_with(scheme)) continue;
    path = percent_decoded(reference.substr(scheme.size()));
    if (!is_utf8(path)) throw Failure("Invalid encoded file reference");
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
