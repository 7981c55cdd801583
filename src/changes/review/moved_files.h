// Where files stand now that somebody has renamed or moved since they were edited, with whatever
// program. Who takes an edit back looks there for it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// The file that stands at a path, as its disk knows it under any name. Empty where there is none.
std::string file_identity(const std::filesystem::path& place);
// When that file or folder was made, in Unix milliseconds. Where the disk doesn't tell, when it was
// changed.
std::uint64_t born_at(const std::filesystem::path& place);

struct LostFile {
  std::string identity = {};     // see file_identity()
  std::uint64_t seen_at_ms = 0;  // when it was there, as by the last edit that has left it
  // What the edits have done to the file, but for its deletion, if anybody knows that.
  std::optional<std::vector<FileMutation>> edits = {};
};

// By the places where they were.
struct FoundFiles {
  std::map<std::filesystem::path, std::filesystem::path> moved;  // where they stand now
  std::map<std::filesystem::path, FileState> last;               // what others held after the edits
  std::set<std::filesystem::path> removed;                       // those that a commit has removed
};

// Looks at all files below `root` but for those of other repositories and working trees. It is the
// same file, or the one most like it that has come since: what was there already while the lost one
// was is another one, as the moments tell, which are in order. So are those in `made`, and those
// that git is to ignore.
FoundFiles find_lost(const std::filesystem::path& root,
                     std::map<std::filesystem::path, LostFile> lost,
                     const std::set<std::filesystem::path>& made,
                     std::vector<CheckpointSnapshot> moments);

}  // namespace brask
