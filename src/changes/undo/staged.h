// Who takes something back from files takes it from git's index as well, and whoever undoes that
// gives it back. Commands may have staged any file, as by "git add -A".
//
//   Staged before = staged_before(index, moments, whose, edits, unclear);
//   unclear.merge(unstage(index, edits, std::move(before), directory_of_the_undo));
//   exchange_staged(directory_of_the_undo, of_the_next, {});    // and back
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/staged_files.h"

namespace brask {

using EditsOfFiles = std::map<std::string, std::vector<FileMutation>, std::less<>>;

// Whose doing something is: of those whose work is taken back, or of others.
enum class Whose { turns, others, unclear };
// Who has staged something of a file between these times. What somebody has staged by its name
// stays his, whatever commands have staged before.
using WhoStaged = std::function<Whose(const std::filesystem::path& place, std::uint64_t begin,
                                      std::uint64_t end)>;

// What the index had of files before the turns have staged something else of them, or nothing. To
// be asked once the files are back. `moments` are those since the first of the turns began; of
// other trees they tell nothing. What others have put away, as by "git stash", stays there. Adds to
// `unclear` where nobody can tell. Forgets those of the `edits` that can't be in the index, since
// it was staged before. Throws Failure.
Staged staged_before(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                     const WhoStaged& whose, EditsOfFiles& edits, std::set<std::string>& unclear);

// Files get the same treatment in the index as on the disk: the edits are taken out of what is
// staged of them, and all else stays, but for the files of which `before` says what the index had
// then. A conflict that was settled with the edits is one again. Notes what that changes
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
