// What the edits of the turns that go have done to files, and where the user has that by now: he
// may have renamed these files, parked them or committed them on another branch.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/rewind/changed_files.h"
#include "changes/rewind/retired_work.h"

namespace brask {

// What the turns have done to each file. `work` stays as it is, and outlives this.
class EditsOfTurns {
 public:
  explicit EditsOfTurns(const RetiredWork& work) : work_(work) {}

  // Nothing when nobody has the texts any more. Git may have to be asked for these, so that happens
  // once for each file.
  const std::optional<std::vector<FileMutation>>& of(const std::string& path);

 private:
  const RetiredWork& work_;
  std::map<std::string, std::optional<std::vector<FileMutation>>> known_;
};

// Those that are left of them in a file that has moved, which is on record as its deletion.
std::optional<std::vector<FileMutation>> edits_where_moved(
    std::optional<std::vector<FileMutation>> edits);

// The edited files that others have renamed, or changed where the turns have moved them, with their
// paths of now. What only the turns have moved isn't among them: it goes back to its old place.
std::map<std::string, std::string> find_renamed(const RetiredWork& work,
                                                const std::map<std::string, RetiredFile>& files,
                                                EditsOfTurns& edits_of_turns);

// What commands of the turns have done to files that others have moved, changed or removed since.
// Has only those of which the checkpoints can tell. Throws GitError.
using DoneEdits = std::map<std::string, std::vector<FileMutation>>;
DoneEdits edits_by_commands(const RetiredWork& work,
                            const std::map<std::string, RetiredFile>& files);

// Where the edits of the turns are, by files that have nothing of them since they were put aside by
// "git stash" or committed on another branch. "git stash pop" doesn't write over a file that is
// back. `elsewhere` is what commands have done to files that aren't in their places any more.
std::map<std::filesystem::path, std::string> find_put_aside(
    const RetiredWork& work, const std::map<std::string, RetiredFile>& files,
    const std::map<std::string, std::string>& renamed, const DoneEdits& elsewhere,
    EditsOfTurns& edits_of_turns);

}  // namespace brask
