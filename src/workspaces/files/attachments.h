// Pictures and files that the user drops or pastes into the application.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

#include "base/rpc/router.h"
#include "settings/activity.h"
#include "settings/storage_roots.h"

namespace brask {

// Where the pictures of a message are kept, until it's sent and for sending it again.
std::filesystem::path pictures_directory(const StorageRoots& roots);
// The file there that a picture of a message came from, which was sent at that time and has it as a
// data URL. Nothing when it came from elsewhere.
std::optional<std::filesystem::path> find_picture(const std::filesystem::path& directory,
                                                  std::string_view url, std::uint64_t sent_at_ms);

// Pictures are kept as files in the directory.
void add_attachment_commands(Router& router, const std::filesystem::path& directory,
                             Activity& activity);

}  // namespace brask
