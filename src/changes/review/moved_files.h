// Where files stand now that somebody has renamed or moved since they were edited, with whatever
// program. Who takes an edit back looks there for it.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "agent/tool.h"
#include "changes/review/turn_steps.h"

namespace brask {

// The file that stands at a path, as its disk knows it under any name. Empty where there is none.
std::string file_identity(const std::filesystem::path& place);

struct LostFile {
  TurnStep last;   // the last edit, which has left a file there
  FileState left;  // what that file held
  // False for a file that would be the same without the edits.
  std::function<bool(const FileState&)> may_have_edits;
};

// By the places where they were. Looks at all files below `root` but for those of other
// repositories and working trees. It is the same file, or one that has come since with the same
// text; where it kept its name, most of its words are enough. Those in `made` were there in their
// own right.
std::map<std::filesystem::path, std::filesystem::path> find_moved(
    const std::filesystem::path& root, std::map<std::filesystem::path, LostFile> lost,
    const std::set<std::filesystem::path>& made);

}  // namespace brask
