// MergePreview: what a merge will do to a checkout, known before it touches anything there.
#pragma once

#include <string>
#include <vector>

namespace brask {

struct MergePreview {
  std::vector<std::string> conflicts;  // files, which have git's marks then
  // Two trees or commits; the merge writes what differs between them.
  std::string before, after;
};
// Of merging one commit into another.
MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source);

// The files that the merge would write and the user has changed, or keeps without git's knowledge.
// Git itself writes over those that it ignores.
std::vector<std::string> files_in_the_way(const std::string& project, const MergePreview& merge);

}  // namespace brask
