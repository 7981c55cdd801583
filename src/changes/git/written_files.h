// Which files git is about to write, and what would be lost by that: it takes files that it ignores
// for worthless, and puts others in their place without a word.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct WrittenFile {
  std::string path;  // from the top of the working tree
  bool is_new = false;
  std::string id;  // of what git writes
};

// What "diff-tree -r -z" has told, but for submodules, which git leaves as they are.
std::vector<WrittenFile> written_files(std::string_view differences);

// Files and folders that no commit has and that would have to give way to new files.
std::vector<std::string> unknown_in_the_way(const std::string& top,
                                            const std::vector<WrittenFile>& files);

}  // namespace brask
