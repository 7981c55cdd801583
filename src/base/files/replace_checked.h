// replace_checked: for who replaces a file only while it holds what he has read.
#pragma once

#include <functional>

#include "base/files/replace_file.h"

namespace brask {

// As replace_file(), with a last look right before the new content takes its place: what `check`
// throws leaves the file as it was. lock_directory() keeps others out from then on, and not for the
// time that the disk takes. `mode` is for a new file; one that is there keeps what it has beside
// its content, as take_place() promises.
void replace_checked(const std::filesystem::path& path, std::string_view bytes,
                     std::optional<mode_t> mode, const std::function<void()>& check);

}  // namespace brask
