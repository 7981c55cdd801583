/*
 * Finds the rooms on disk, and reads or makes the files that those rooms depend on. read_or_make
 * looks for the file, takes the lock of the directory, looks again, and makes the file only if no
 * room that room_ids lists needs the lost one.
 */
#include "rooms/store/lasting_files.h"

#include <algorithm>
#include <optional>

#include "base/failure.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/room_error.h"

namespace brask {

namespace {

// Nothing when the file is lost: a power failure may leave its size, and zeros in it.
std::optional<std::string> content_of(const std::filesystem::path& path) {
  auto content = read_file(path);
  // An empty file counts as lost too: the search finds nothing but zeros in it.
  if (content && content->find_first_not_of('\0') == std::string::npos) content.reset();
  return content;
}

}  // namespace

std::vector<std::string> room_ids(const std::filesystem::path& directory) {
  std::vector<std::string> ids;
  std::error_code error;
  const auto rooms = directory / "rooms";
  // Before the first room there is no such directory, and the iterator would throw.
  if (!std::filesystem::exists(rooms)) return ids;
  for (const auto& entry : std::filesystem::directory_iterator(rooms)) {
    std::string name = entry.path().filename();
    // The error code keeps an unreadable entry from ending the search: it is passed over.
    if (is_id(name, 3, 96) &&
        std::filesystem::is_regular_file(entry.path() / "journal.sqlite3", error)) {
      ids.push_back(std::move(name));
    }
  }
  return ids;
}

std::string read_or_make(const std::filesystem::path& directory, const std::string& name,
                         const std::function<std::string()>& make,
                         const std::function<bool(const std::string& room)>& is_needed) {
  const auto path = directory / name;
  if (auto content = content_of(path)) return *std::move(content);
  std::filesystem::create_directories(directory);
  // Another process may make it just now, and a room with it.
  const auto lock = lock_directory(directory);
  if (auto content = content_of(path)) return *std::move(content);
  if (std::ranges::any_of(room_ids(directory), is_needed)) {
    throw RoomError(RoomError::Kind::invalid_state,
                    path.string() +
                        " is missing or empty, and no room can be opened without it. Restore it "
                        "from a backup: the rooms come back with it. To begin anew without them, "
                        "move the directory 'rooms' beside it away");
  }
  // What stands here now is empty or all zeros. Without the lock it stays, as another process may
  // have filled it since.
  if (lock) std::filesystem::remove(path);
  create_file(path, make(), kOwnerOnly);
  // The answer is what can be read back, not what make() gave.
  auto content = content_of(path);
  if (!content) throw Failure("Can't keep " + path.string());
  return *std::move(content);
}

}  // namespace brask
