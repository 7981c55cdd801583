// TurnOutlines: the turns of a session without what makes them long, for those who have to know
// of all and show a few.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/json_file.h"
#include "sessions/store/turn_files.h"

namespace brask {

// For any task.
class TurnOutlines {
 public:
  // All turns in their order, as read_session_turn_files() has them, with the beginning of what
  // the user said and with the cards of compactions. Files that haven't changed since the last
  // time aren't opened again.
  std::vector<ViewTurn> read(const std::filesystem::path& sessions, const std::string& session_id);

 private:
  struct Known {
    JsonFileStamp stamp;
    std::shared_ptr<const ViewTurn> turn;  // null when it can't be read
  };
  using Turns = std::unordered_map<std::string, Known>;  // by the name of the file

  using Sessions = BoundedLruMap<std::filesystem::path, std::shared_ptr<const Turns>>;
  Guarded<Sessions> known_{Sessions(16)};
};

// Reads what the outlines leave out. One whose file is gone stays as it is.
void read_whole_turns(std::vector<ViewTurn>& outlines);

}  // namespace brask
