// Who takes something back from files takes it from git's index as well, and whoever undoes that
// gives it back.
//
//   unclear = unstage(Index(top), edits, {}, directory_of_the_undo);
//   exchange_staged(directory_of_the_undo, of_the_next, {});    // and back
#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/staged_files.h"

namespace brask {

using EditsOfFiles = std::map<std::string, std::vector<FileMutation>, std::less<>>;

// Files get the same treatment in the index as on the disk: the edits are taken out of what is
// staged of them, and all else stays. Where commands have staged files, `before` says what the
// index had then. A conflict that was settled with the edits is one again. Notes what that changes
// for exchange_staged() in the directory `undo`. Gives those of which something may be left. Throws
// Failure.
std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const std::filesystem::path& undo);

// Gives the index what it had before that, where it still has what that has left, but for files
// that `stay` as they are. Notes the same in the directory `other`. Throws Failure; it can be done
// again then.
void exchange_staged(const std::filesystem::path& undo, const std::filesystem::path& other,
                     const std::set<std::filesystem::path>& stay);

}  // namespace brask
