// What would be lost when git writes files: it takes those that it ignores for worthless, and puts
// others in their place without a word.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

// Files and folders that no commit has and that would have to give way to new files, by what
// "diff-tree -r -z" tells of the changes. Submodules stay as they are; but where one is to be, git
// opens no repository of a stranger's, nor the one around it.
std::vector<std::string> unknown_in_the_way(const std::string& top, std::string_view changes);

}  // namespace brask
