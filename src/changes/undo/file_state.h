// What stands at a path itself. Whoever compares files, or takes a change out of one, does it here.
#pragma once

#include <algorithm>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <system_error>

#include "agent/tool.h"
#include "base/async/parallel.h"
#include "workspaces/files/remote_host.h"

namespace brask {

// No link is followed: one that stands there is what there is. A folder is no file.
FileState look(const std::filesystem::path& place);
// The same but for the content.
FileState glance(const std::filesystem::path& place);
// The same, but a large file isn't read: for a state that nobody needs any more once another one
// may be there.
FileState look_in_place(const std::filesystem::path& place);
// The same on another machine, if there is one. It follows a link.
FileState look(const RemoteHost* machine, const std::filesystem::path& place);

// The path of a file as it is put on record: with the root as it is named, and without links below.
std::filesystem::path resolved_path(const std::filesystem::path& root,
                                    const std::filesystem::path& told);

// Where a path leads in the end; what isn't there has its name.
inline std::filesystem::path without_links(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::weakly_canonical(path, error);
}

// Whether a path leads to a file of exactly that name below the root, however that is named: no
// link has taken the place of a folder.
bool is_itself(const std::filesystem::path& root, const std::filesystem::path& path);

// What isn't known of one of them is no difference, but for what they hold.
bool is_same(const FileState& a, const FileState& b);
bool has_same_content(const FileState& a, const FileState& b);

// Nothing where there is no file, and "?" where nobody knows what it holds. A large file isn't read
// again while it is the same.
std::string digest_of(const FileState& state);
inline std::string digest_at(const std::filesystem::path& place) {
  return digest_of(glance(place));
}

// Puts a state in the place of the one that is expected there, on another machine. False, and
// nothing done, when something else is there by now. Throws Failure.
bool put(const RemoteHost& machine, const std::filesystem::path& place, const FileState& wanted,
         const FileState& expected);

// Whether a text has the marks that git leaves around lines in conflict.
bool has_marks(std::string_view text);

// The file without these edits, but with what others have written. Nothing where something else
// than text has changed since, nor where others have changed the same lines; or these stay as they
// are, if `has_collisions` is there to tell of it.
std::optional<FileState> without(FileState now, std::span<const FileMutation> edits,
                                 bool* has_collisions = nullptr);
// Whether a file has anything of these edits, and so would be another one without them. Nothing
// where others have changed the same lines.
std::optional<bool> has_any(const FileState& state, std::span<const FileMutation> edits);

}  // namespace brask
