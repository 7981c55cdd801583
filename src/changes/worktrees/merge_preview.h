// MergePreview: what a merge will do to a checkout, known before it touches anything there.
#pragma once

#include <string>
#include <vector>

namespace brask {

struct MergePreview {
  std::vector<std::string> conflicts;  // nothing else is known then
  // Two trees or commits; the merge writes what differs between them.
  std::string before, after;
};
// Of merging one commit into another.
MergePreview preview_merge(const std::string& project, const std::string& target,
                           const std::string& source);

// The files that the merge would write and the user has changed, or keeps without git's knowledge.
// Git itself writes over those that it ignores.
std::vector<std::string> files_in_the_way(const std::string& project, const MergePreview& merge);

// Puts the files right that git has half written when it is killed in the middle, or when the power
// goes: they become what is checked out, be that with the merge or without. What anybody has made
// of these files since stays.
void settle_half_merge(const std::string& project, const MergePreview& merge, bool is_committed);

}  // namespace brask
