// take_place: new content for a file that belongs to people, and maybe not to us alone.
#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "base/files/fresh_file.h"

namespace brask {

// The content under the name `staged`, for its owner alone; nothing where the directory takes no
// new files. Throws std::system_error.
std::unique_ptr<FreshFile> stage(const std::filesystem::path& staged, std::string_view bytes);

// Gives one file what another has beside its content: owner, permissions, extended attributes.
// False when the system doesn't allow it all.
bool copy_attributes(const std::filesystem::path& from, const std::filesystem::path& to);

// Gives an existing file `bytes`, of which `staged` is a copy beside it. The file keeps its owner,
// its permissions and its extended attributes. Readers see the old content or the new, unless no
// other file can take its place: one of another owner, a single file that was mounted, or one in a
// directory that only others may write. Then the content is written into the file itself. Throws
// std::system_error; the file is then as it was.
void take_place(std::unique_ptr<FreshFile> staged, const std::filesystem::path& file,
                std::string_view bytes);

}  // namespace brask
