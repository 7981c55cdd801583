// What a checkpoint knows of single files.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

using FilePaths = std::set<std::string, std::less<>>;  // from the top of the workspace, with "/"

// What a file held then, by its path without links. Nothing when the snapshot can't tell, as of a
// file that git is to ignore. Throws Failure.
std::optional<FileState> file_in_snapshot(const CheckpointSnapshot& snapshot,
                                          const std::filesystem::path& file);

// The same of many files, by their paths from the top: git is asked for all at once. Has only those
// of which the snapshot can tell.
using FileStates = std::map<std::string, FileState>;
FileStates states_in_snapshot(const CheckpointSnapshot& snapshot, FilePaths paths);

// The same for files that may be more than fits into memory: what was committed is put into an
// empty folder, and stays there as `stored_at`. Throws Failure.
struct FilesOfThen {
  FileStates states;
  FilePaths programs = {};
  FilePaths ignored = {};  // git was to ignore these, so nobody knows them
};
FilesOfThen files_of_then(const CheckpointSnapshot& snapshot, FilePaths paths,
                          const std::filesystem::path& folder);

// Those of these paths from the top where there was a file, if the snapshot hasn't left it out.
FilePaths files_among(const CheckpointSnapshot& snapshot, FilePaths paths);

}  // namespace brask
