// Pictures and files that the user drops or pastes into the application.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"
#include "settings/activity.h"

namespace brask {

// Pictures are kept as files in the directory.
void add_attachment_commands(Router& router, const std::filesystem::path& directory,
                             Activity& activity);

}  // namespace brask
