// What was staged of changes that are taken back: it would be in the user's next commit.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"

namespace brask {

// What "HEAD" names; nothing before the first commit. Throws std::system_error when there is no
// git.
std::optional<std::string> current_commit(const std::filesystem::path& directory);

// What git calls a tree without files.
std::string empty_tree(const std::filesystem::path& top);

// The working tree that a file is in, or was. Empty when there is none.
std::filesystem::path top_of(const std::filesystem::path& place);

// A file as it would be staged now, in the form of a CheckpointFileRecord. Throws Failure.
std::string staged_as_it_is(const std::filesystem::path& top, const std::filesystem::path& place);

// What was staged before, as a CheckpointFileRecord has it, by the places of the files.
using StagedBefore = std::map<std::filesystem::path, std::string>;

// Gives the index this of some files, as CheckpointFileRecord::in_index() tells it. Gives the files
// whose conflicts can't come back, since their merge is over. Throws Failure.
std::vector<std::string> stage_exactly(const std::filesystem::path& top,
                                       const std::map<std::string, std::string>& staged);

// The files of which the index has something else than that commit, or than none where it is empty.
// Throws Failure.
std::set<std::string, std::less<>> staged_files(const std::filesystem::path& top,
                                                const std::string& commit);

// What the index has of these files, as git lists it: "{mode} {id} {stage}\t{path}", up to three
// for one that is in conflict. The mode is 000000 where it has none. Throws Failure.
std::vector<std::string> staged_entries(const std::filesystem::path& top,
                                        const std::set<std::string, std::less<>>& paths);
inline std::string_view path_of(std::string_view entry) {
  return entry.substr(entry.find('\t') + 1);
}

// Stages such entries, but for those whose texts git has forgotten. Gives their paths. Throws
// Failure.
std::set<std::string_view> stage_entries(const std::filesystem::path& top,
                                         const std::vector<std::string_view>& entries);

// Where what was taken back is staged, the index gets back what it had before; else what the
// current commit has. During a merge, a rebase and the like it gets the conflict that was settled
// with it, or what the merged branch has brought. Of what else is staged the edits are taken out. A
// file that is gone again isn't deleted where git is to leave it out. Files go by their places,
// wherever their repositories are. Gives those where nobody can do that. Never throws: the files
// are as they should be by then.
struct TakenBack {
  std::vector<FileMutation> edits;
  FileState stood;  // right before they were taken back
};
std::set<std::filesystem::path> unstage(const std::map<std::filesystem::path, TakenBack>& files,
                                        const StagedBefore& before = {});

}  // namespace brask
