// What an agent in a room remembers: what belongs to the room, and with its owner's permission what
// belongs to the project. It can't write there.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "agent/turn/kernel_extension.h"

namespace brask {

// For one session. `project` is the workspace whose memories the room may read, if any.
std::shared_ptr<KernelExtension> room_memory_extension(
    std::filesystem::path room_memory, std::optional<std::filesystem::path> project);

}  // namespace brask
