// Files beside the rooms that are made once and needed for ever, such as keys.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace brask {

// The rooms that this device has in the directory of all rooms.
std::vector<std::string> room_ids(const std::filesystem::path& directory);

// The content of a file in the directory of all rooms that only its owner can read. Whoever comes
// first makes it, and it is never replaced. When it is lost, and a room can't be opened without it,
// that is a RoomError: nothing that was made anew would fit. Also throws std::system_error.
std::string read_or_make(const std::filesystem::path& directory, const std::string& name,
                         const std::function<std::string()>& make,
                         const std::function<bool(const std::string& room)>& is_needed);

}  // namespace brask
