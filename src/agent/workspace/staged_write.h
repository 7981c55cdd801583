// How the files of a local workspace are written: the new content is made ready beside
// the file and takes its place at once, so that readers see the old file or the new one. Where
// that can't be, the file itself is written; see take_place().
//
// The file keeps its owner and its permissions, and a symbolic link keeps naming it. All
// fail with WorkspaceError or with the std::system_error of what the system refused, and
// the file is then as it was. So it is when they are cancelled.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace brask::staged_write {

// Writes whatever is there now, and makes missing directories. With `expected` it writes
// only a file that has this content; otherwise it gives false. No program of ours can write or
// remove the file between the comparison and the change; see lock_directory().
bool replace(const std::filesystem::path& target, std::string_view content,
             std::optional<std::string_view> expected = {});

// Removes a file, or a link without the file that it names.
void remove(const std::filesystem::path& target);

}  // namespace brask::staged_write
