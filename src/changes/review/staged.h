// What git's index has other than the current commit: it would be in the user's next one. Who takes
// something back from files takes it from there as well, and whoever undoes that gives it back.
//
//   const Index index(top);                                     // one look for all of it
//   unclear = unstage(index, edits, {}, directory_of_the_undo);
//   exchange_staged(directory_of_the_undo, of_the_next, {});    // and back
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/review/turn_steps.h"

namespace brask {

// What "HEAD" names; nothing before the first commit. Throws std::system_error when there is no
// git.
std::optional<std::string> current_commit(const std::filesystem::path& directory);

// What git calls a tree without files.
std::string empty_tree(const std::filesystem::path& top);

// The working tree that a file is in, or was. Empty when there is none.
std::filesystem::path top_of(const std::filesystem::path& place);

// By paths from the top of a working tree, as CheckpointFileRecord::in_index() tells it: empty
// where the index has what the current commit has.
using Staged = std::map<std::string, std::string, std::less<>>;

// Throws Failure.
struct Index {
  explicit Index(std::filesystem::path tree);

  std::string of(std::string_view path) const;

  std::filesystem::path top;
  std::string head;          // the current commit, or a tree without files before the first one
  Staged staged, committed;  // of the files that differ, and of those that were in conflict
  // The conflicts that somebody has settled, as git lists them, until they are committed.
  std::map<std::string, std::vector<std::string>, std::less<>> settled = {};
};

using EditsOfFiles = std::map<std::string, std::vector<FileMutation>, std::less<>>;

// Who may have staged any file meanwhile, or one in a folder; or has staged one, if that is named.
struct Stager {
  AtWork when;
  // Whether what it has staged of a file is taken back; null for others.
  std::function<bool(const std::string& path)> goes = {};
};

// What the index had of files before those whose doing goes have staged something else of them, or
// nothing; and of which nobody can tell.
struct StagedThen {
  Staged files = {};
  std::set<std::string> unclear = {};
  // What the same have taken from the index and the file, and isn't back in that.
  std::set<std::string> lost = {};
};

// Answers for who rejects edits as for who goes back, once the files are back. `moments` are those
// since the first of the turns began. What others have staged since stays, and what they have put
// away, as by "git stash". Forgets those of the `edits` that can't be in the index, since it was
// staged before. Throws Failure.
StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits);

// Files get the same treatment in the index as on the disk: the edits are taken out of what is
// staged of them, and all else stays. Where commands have staged files, `before` says what the
// index had then. A conflict that was settled with the edits is one again. Notes what that changes
// for exchange_staged() in the directory `undo`. Gives those of which something may be left. Throws
// Failure.
std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const std::filesystem::path& undo);

// Gives the index what it had before that, where it still has what that has left, but for files
// that `stay` as they are. Notes the same in the directory `other`.
void exchange_staged(const std::filesystem::path& undo, const std::filesystem::path& other,
                     const std::set<std::filesystem::path>& stay);

}  // namespace brask
