// Somebody has renamed or moved the folder of a project, and its data lie where the old path says.
// What can't be moved stays where it is, and none of what moves anything fails.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "settings/storage_roots.h"

namespace brask {

struct ProjectMove;

// Notes which directory a project is, if it has data, so that it is known again.
void note_directory(const StorageRoots& roots, const std::filesystem::path& project);

// Whether the directory at that path is known to be the project that was there before.
bool is_in_its_place(const StorageRoots& roots, const std::filesystem::path& project);
// Whether the project that was at `before` may be the one at `root`, where a link leads from there.
// False when it is known that this is another one, such as when the first was renamed and the link
// has its old name.
bool may_have_moved(const StorageRoots& roots, const std::filesystem::path& before,
                    const std::filesystem::path& root);
// Which of the projects at these paths is the directory `now`, and isn't found there any more: the
// very same one, or on another disk one with its mark that isn't known as a project yet. While the
// disk is away that it was on, nobody can tell.
std::optional<std::string> renamed_project(const StorageRoots& roots,
                                           const std::vector<std::string>& projects,
                                           const std::filesystem::path& now);
// Where the directory of a project is that has another name beside its old place, whatever there is
// at that place now.
std::optional<std::string> renamed_beside(const StorageRoots& roots,
                                          const std::filesystem::path& before);
// Where projects were that may be the directory `now`, by what their chats say. Somebody may have
// worked there and never have opened the folder. What an earlier version has left of one is noted
// as the directory's.
std::vector<std::string> places_in_chats(const StorageRoots& roots,
                                         const std::filesystem::path& now);

// If a link leads to `root` from where the project was, its data go along. Where `root` has
// sessions already, it gets the others as well.
void follow_project(const StorageRoots& roots, const std::filesystem::path& before,
                    const std::filesystem::path& root);
// The same for a project whose folder was renamed. Its sessions say then where it is.
void take_along(const StorageRoots& roots, const ProjectMove& move);
// Has the sessions of all projects say where something is that they name, such as a working tree of
// their own in our data.
void follow_in_all_sessions(const StorageRoots& roots, const ProjectMove& move);

}  // namespace brask
