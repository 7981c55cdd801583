// ColumnSeal: keeps the secrets of databases out of their files.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/secret.h"

namespace brask {

// The rooms that this device has in the directory of all rooms.
std::vector<std::string> room_ids(const std::filesystem::path& directory);

// The content of a file in the directory of all rooms that only its owner can read. Whoever comes
// first makes it, and it is never replaced. When it is lost, and a room can't be opened without it,
// that is a RoomError: nothing that was made anew would fit. Also throws std::system_error.
std::string read_or_make(const std::filesystem::path& directory, const std::string& name,
                         const std::function<std::string()>& make,
                         const std::function<bool(const std::string& room)>& is_needed);

class ColumnSeal {
 public:
  // With the key in that directory, which is made when there is none.
  explicit ColumnSeal(const std::filesystem::path& directory);

  // An empty text stays empty.
  std::string seal(std::string_view text) const;
  // Texts that were stored before there was a seal are given as they are. `column` stands in the
  // RoomError when the text is damaged.
  std::string open(std::string_view stored, std::string_view column) const;

 private:
  const Secret key_;
};

}  // namespace brask
